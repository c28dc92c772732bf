// The way of a segment over the raster: it has one pixel in each column, or in each row when it is steep.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/vec.h"

struct PixelWay {
  bool flat;            // one in each column
  float from, run;      // where it begins along them, and how far it leads
  float across, drift;  // the same across them

  PixelWay(const Vec3f& a, const Vec3f& b)
      : flat(std::abs(b.x - a.x) >= std::abs(b.y - a.y)),
        from(flat ? a.x : a.y),
        run(flat ? b.x - a.x : b.y - a.y),
        across(flat ? a.y : a.x),
        drift(flat ? b.y - a.y : b.x - a.x) {}

  // The first and the last column, or row, in which it may lie within an area; in none when the last comes first.
  std::pair<int, int> within(const Rect& area) const {
    const int first = flat ? area.x : area.y, last = first + (flat ? area.w : area.h) - 1;
    const int side = flat ? area.y : area.x, otherSide = side + (flat ? area.h : area.w);
    const double rounding = 1 + (std::abs(double(across)) + std::abs(double(drift))) * 0x1p-21;
    const double before = side - rounding - across, beyond = otherSide + rounding - across;
    if (before <= std::min(drift, 0.0f) && beyond >= std::max(drift, 0.0f)) return {first, last};
    if (drift == 0) return {first, first - 1};
    const double perPixel = double(run) / drift;
    const auto [enters, leaves] = std::minmax({from + before * perPixel, from + beyond * perPixel});
    const double low = std::max(std::floor(enters), double(first)), high = std::min(std::ceil(leaves), double(last));
    return low <= high ? std::pair(int(low), int(high)) : std::pair(first, first - 1);
  }
};
