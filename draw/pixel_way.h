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

  // From pixel to pixel, of what changes so much on the way: a shorter way than a pixel has no more.
  float perPixel(float change) const { return std::abs(change) / std::max(std::abs(run), 1.0f); }

  // Where a pixel begins whose middle is a whole number. Lines often lead between two: there rounding must not choose.
  static constexpr float half = 0.5f + 0x1p-9f;

  // Calls f(number of the pixel, share of the way) from the start to the end for its pixels within an area.
  template <class F>
  void forEachPixel(const Rect& area, F f) const {
    const auto [first, last] = within(area);
    const float low = std::max(std::min(from, from + run), float(first));
    const float high = std::min(std::max(from, from + run), float(last));
    if (!(low <= high)) return;
    const int side = flat ? area.y : area.x, begin = flat ? area.x : area.y, step = run < 0 ? -1 : 1;
    const size_t along = flat ? 1 : size_t(area.w), aside = flat ? size_t(area.w) : 1;
    const float start = across + half - float(side), room = float(flat ? area.h : area.w);
    const float perPixel = run != 0 ? 1 / run : 0;
    const int lowest = int(low + 0.5f), highest = std::min(int(high + 0.5f), last);
    for (int at = step < 0 ? highest : lowest, left = highest - lowest; left >= 0; --left, at += step) {
      const float share = std::clamp((float(at) - from) * perPixel, 0.0f, 1.0f), v = start + drift * share;
      if (v >= 0 && v < room) f(size_t(at - begin) * along + size_t(int(v)) * aside, share);
    }
  }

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
