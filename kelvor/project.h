// View coordinates to the raster, or to undivided coordinates with clip codes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "base/vec.h"
#include "kelvor/raster/plane.h"
#include "kelvor/view_input.h"

namespace kelvor {

// Where a vertex lies outside the view: the bits 1, 2, 4 and 8 are the sides.
namespace ClipCode {
enum : uint8_t { Sides = 0xF, Near = 0x10, Far = 0x20, NotFinite = 0x40 };
}

struct Projection {
  // A matrix of 16 floats, and the viewport. Most draws have those of the one before.
  void define(const KelvorView& view, const float* matrix, const Rect& viewport);

  // Raster coordinates of vertices; false as soon as one lies outside the view.
  bool project(size_t count, const Vec3f* points, Vec3f* out) const;
  // Parallel: raster coordinates; perspective: x, y and w. Each vertex gets its clip code.
  void clip(size_t count, const Vec3f* points, Vec3f* out, uint8_t* codes) const;
  // How far a direction leads there, in the form that `clip` gives.
  Vec3f along(const Vec3f& d) const {
    if (perspective) return {m_[0] * d.x + m_[4] * d.y - m_[8] * d.z, -(m_[1] * d.x + m_[5] * d.y - m_[9] * d.z), -d.z};
    return {ax_ * d.x + bx_ * d.y - ex_ * d.z, ay_ * d.x + by_ * d.y - ey_ * d.z, m_[10] * d.z};
  }
  // The depth on the raster of what has this z in the view.
  float depthOf(float z) const { return perspective ? depthScale / std::max(-z, depthScale) : m_[10] * z + 1 - m_[14]; }
  // The point in the view that a place on the raster shows.
  Vec3f inView(const Vec3f& place) const;
  // Raster coordinates from x, y and w.
  Vec3f divide(const Vec3f& p) const { return divided(*this, p.x, p.y, p.z); }

  bool operator==(const Projection&) const = default;

  bool perspective = false;
  bool mirrored = false;
  float centreX = 0, centreY = 0, halfWidth = 0, halfHeight = 0, depthScale = 0, farZ = 0;
  float left = 0, top = 0, right = 0, bottom = 0;  // of the viewport

 private:
  class Parallel;
  bool project(const Vec3f& p, Vec3f& out) const;
  uint8_t clip(const Vec3f& p, Vec3f& out) const;
  uint8_t clipParallel(const Vec3f& onRaster) const;

  Rect viewport_{0, 0, -1, -1};
  float m_[16] = {};
  float ax_ = 0, bx_ = 0, ex_ = 0, dx_ = 0, ay_ = 0, by_ = 0, ey_ = 0, dy_ = 0;
};

}  // namespace kelvor
