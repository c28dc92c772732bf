// The depths of all lines of a picture along their middles: where a line runs along behind a nearer one, that is
// painted over it. In parallel views outlines of what stands in a row hide each other so, whatever their order and
// colours.
#pragma once

#include <atomic>
#include <cmath>
#include <cstddef>
#include <vector>

#include "base/vec.h"
#include "platform/os.h"

class LineDepths {
 public:
  // So many pixels before and after one are covered as well, or the lines only cross there.
  static constexpr size_t reach = 2;

  // Of so many pixels; empties them.
  void reset(int left, int top, int width, int height);
  // A segment on the raster, whose larger depths are nearer. May be called from several threads.
  void add(const Vec3f& a, const Vec3f& b);
  // The depth of the nearest line in the pixel of a place; -INFINITY without any.
  float nearestAt(const Vec3f& place) const {
    const float x = std::floor(place.x + 0.5f) - float(left_), y = std::floor(place.y + 0.5f) - float(top_);
    if (!(x >= 0 && y >= 0 && x < float(width_) && y < float(height_))) return -INFINITY;
    return nearest_[size_t(y) * size_t(width_) + size_t(x)];
  }
  // Whether a nearer line passes the pixel of a place on a line that rises so much from pixel to pixel.
  bool cover(const Vec3f& place, float rise) const {
    constexpr float rounding = 0x1p-20f;  // of depths, as a part of them
    // Lines in one plane keep their order.
    return nearestAt(place) > place.z + 2 * rise + std::abs(place.z) * rounding;
  }

 private:
  int left_ = 0, top_ = 0, width_ = 0, height_ = 0;
  std::pmr::vector<float> nearest_{largePages()};
};
