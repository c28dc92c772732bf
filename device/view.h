// From view coordinates to those of a device, whose depth is 1 at the eye and 0 at the far end. The picture has them
// layer by layer, each with a part for itself.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "base/vec.h"
#include "device/table.h"

namespace device {

// As the shaders have it (binding 0).
struct alignas(16) View {
  float projection[16];  // by columns
  float viewport[4];     // corner and size
  float depth[4] = {};   // of a parallel one: how it comes about; from where on its layer has depths, and how many
  uint32_t mirrored = 0;
  bool operator==(const View&) const = default;
  bool isParallel() const { return projection[11] == 0; }
  float depthOf(float z) const {
    return isParallel() ? depth[0] * z + 1 - depth[1] : z < 0 ? (projection[10] * z + projection[14]) / -z : 1;
  }
};

struct Projector {
  const float* matrix = nullptr;  // 16 floats, as the views have them
  bool perspective = false, mirrored = false;
  float far = 0;              // as a distance
  int layer = 0;              // of RDGlib
  gpu::Area whole, viewport;  // the part of the view that the device is given

  // Faces lie where the software back end has them.
  View view() const;
};

// The pixels that a box in the view can cover: all of the viewport where it reaches behind the eye.
gpu::Area pixelsOf(const View& view, const Vec3f& low, const Vec3f& high);
inline bool meet(const gpu::Area& a, const gpu::Area& b) {
  return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

inline gpu::Area around(const gpu::Area& a, const gpu::Area& b) {
  const int32_t x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

// Where points lie on the screen, the middles of pixels at whole numbers; those behind the eye infinitely far away.
std::vector<Vec2f> onScreen(const View& view, std::span<const Vec3f> points);

// How a depth of Kelvor becomes one of the device.
struct DepthOfLines {
  float base = 0, scale = 1;
  float operator()(float z) const { return base + scale * z; }
};

// Brings pixels back into the view.
Entry inverseOf(const Projector& projector);

}  // namespace device
