// What faces that share a draw have in common.
#pragma once

#include <cstdint>
#include <optional>

#include "device/clip_areas.h"
#include "device/textures.h"
#include "draw/painting_order.h"

namespace device {

// The lights of a view, where the shaders read them.
struct Lights {
  bool correctsGamma = false;
  gpu::Slice block, aims;  // as in light.glsl
  bool operator==(const Lights&) const = default;
};

struct DrawKind {
  Pass pass = Pass::Solid;
  bool colour = true;       // else they leave marks and depths alone
  bool overLines = false;   // those that came before show through
  uint32_t projection = 0;  // of device::View
  gpu::Area viewport;
  std::optional<gpu::Area> scissor;
  gpu::DepthStencil depth;
  gpu::Blend blend = gpu::Blend::Off;
  Reading texture;
  float alphaScale = 1, alphaLimit = -1;  // texels whose alpha is not above the limit are cut out
  Lights lights;
  ClipAreas::Area area;  // outside of which they do not show, or null
  bool operator==(const DrawKind&) const = default;

  // Whether depths decide what is seen of both, but for faces in one plane: then their draws may change their order.
  bool mayWaitBeside(const DrawKind& other) const {
    return depthsDecide() && other.depthsDecide() && pass == other.pass && projection == other.projection;
  }

 private:
  bool depthsDecide() const {
    const bool marks = depth.stencil && depth.writeMask;
    return !marks && (pass == Pass::Glass || (pass == Pass::Solid && blend == gpu::Blend::Off && depth.write));
  }
};

}  // namespace device
