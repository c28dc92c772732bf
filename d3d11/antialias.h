// Scene antialiasing: each layer notes where its surfaces end or bend, and the finished picture is softened there.
#pragma once

#include <vector>

#include "device/turns.h"
#include "platform/gpu/families.h"

struct DeviceFrame;

namespace d3d11 {

class Antialias {
 public:
  explicit Antialias(const device::Turn& device) : device_(device) {}

  void set(bool on) { on_ = on; }
  bool isOn() const { return on_; }
  static void addFamilies(std::vector<gpu::DrawFamily>& all);
  // Before a layer is given up, of faces or of glass, which changed this area of its viewport.
  void measure(DeviceFrame& frame, bool glass, const gpu::Area& viewport, const gpu::Area& area);
  // Softens what was measured since the last time.
  void soften(DeviceFrame& frame);

 private:
  struct Part {
    gpu::Area viewport, area;
  };
  // Over a part of a picture.
  void draw(const Part& part, const gpu::Shader& shader, std::span<const gpu::Bound> read, gpu::Texture& to,
            gpu::Blend blend);

  const device::Turn device_;
  bool on_ = false;
  std::vector<Part> parts_;
};

}  // namespace d3d11
