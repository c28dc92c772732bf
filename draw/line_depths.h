// The depths of all lines of a picture along their middles: where a line runs along behind a nearer one, or ends there,
// that is painted over it. So outlines of what stands in a row hide each other, and an edge is whole before things that
// end behind it, whatever their order and colours. Beside a much thinner one the lower one is seen as well: when that
// comes first anyway, it stays where it was drawn, over what lies below.
#pragma once

#include <atomic>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "draw/pixel_way.h"
#include "platform/os.h"

class LineDepths {
 public:
  // Of so many pixels; empties them.
  void reset(int left, int top, int width, int height);
  // A segment on the raster, whose larger depths are nearer. May be called from several threads.
  void add(const Vec3f& a, const Vec3f& b);
  // When all were added, the same segments may tell which line is the nearest; of equal ones the first.
  void beginNumbers() { numbers_.assign(nearest_.size(), noLine); }
  void number(const Vec3f& a, const Vec3f& b, uint32_t line);
  // The depth of the nearest line in the pixel of a place; -INFINITY without any.
  float nearestAt(const Vec3f& place) const {
    const size_t pixel = pixelAt(place);
    return pixel < nearest_.size() ? nearest_[pixel] : -INFINITY;
  }
  // Its number, if it was told.
  static constexpr uint32_t noLine = ~0u;
  uint32_t lineAt(const Vec3f& place) const {
    const size_t pixel = pixelAt(place);
    return pixel < numbers_.size() ? numbers_[pixel] : noLine;
  }
  // Whether a nearer line passes the pixel of a place on a line that rises so much from pixel to pixel.
  bool cover(const Vec3f& place, float rise) const { return isNearer(nearestAt(place), place.z, rise); }
  // Lines in one plane keep their order.
  static bool isNearer(float line, float depth, float rise) {
    constexpr float rounding = 0x1p-20f;  // of depths, as a part of them
    return line > depth + 2 * rise + std::abs(depth) * rounding;
  }

 private:
  // Beside all the number of a pixel that there is not.
  size_t pixelAt(const Vec3f& place) const {
    const float x = place.x + PixelWay::half - float(left_), y = place.y + PixelWay::half - float(top_);
    if (!(x >= 0 && y >= 0 && x < float(width_) && y < float(height_))) return nearest_.size();
    return size_t(y) * size_t(width_) + size_t(x);
  }
  // Calls f(pixel, depth).
  template <class F>
  void forEachPixel(const Vec3f& a, const Vec3f& b, F f) const {
    PixelWay(a, b).forEachPixel(
        {left_, top_, width_, height_},
        [f, from = a.z, rise = b.z - a.z](size_t pixel, float share) { f(pixel, from + rise * share); });
  }

  int left_ = 0, top_ = 0, width_ = 0, height_ = 0;
  std::pmr::vector<float> nearest_{largePages()};
  std::pmr::vector<uint32_t> numbers_{largePages()};
};
