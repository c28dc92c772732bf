// Where the segments of a thin line meet: each pixel along it is painted once, and counts once for its dashes.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

#include "base/vec.h"

namespace kelvor {

// A segment has a pixel for each column or row that it crosses, whichever are more, from that of its start to that of
// its end.
struct LineJoint {
  float since = std::numeric_limits<float>::infinity();  // the way from the middle of the last pixel; none yet
  Vec2f way;                                              // of the segment before
  struct Share {
    double pixels;  // along the segment
    int covered;    // the first of them, in place of which the segment before has painted one
    bool begins;    // the line

    bool empty() const { return pixels <= covered; }
  };

  static constexpr Share alone{1, 0, true};

  bool begins() const { return since == std::numeric_limits<float>::infinity(); }
  // Goes on over a segment.
  [[gnu::always_inline]] Share pass(Vec2f a, Vec2f b, bool smoothed) {
    const Vec2f on = b - a;
    constexpr float dot = 0.125f;  // shorter ones are single pixels
    const bool isFirst = begins(), isDot = std::abs(on.x) < dot && std::abs(on.y) < dot;
    if (isDot && isFirst) return alone;  // the next one begins there, too
    if (on.x == 0 && on.y == 0) return {0, 0, false};
    const bool flat = std::abs(on.y) - std::abs(on.x) <= 0x1p-23f;
    const float from = flat ? a.x : a.y, to = flat ? b.x : b.y, turn = to < from ? -1 : 1;
    const double first = std::floor(double(from) + 0.5), last = std::floor(double(to) + 0.5);
    const double pixels = std::abs(last - first) + 1;
    const float close = 0.5f - since - float(first - double(from)) * turn;  // above 0: the last pixel is its own
    // A sharp line may have no gap where it turns.
    const bool goesOn = way.x * on.x >= 0 && way.y * on.y >= 0;
    const int covered = (close > 0) * (smoothed ? 1 + (close > 1) : int(goesOn));
    since = pixels > covered ? float(double(to) - last) * turn : since + std::abs(to - from);
    way = on;
    return {pixels, covered, isFirst};
  }
};

// Where a strip has got to at its last place. What comes before the last segment of some pixels does not count.
inline LineJoint jointAfter(std::span<const Vec3f> places, LineJoint start, bool smoothed) {
  const auto isLong = [](const Vec3f& a, const Vec3f& b) { return std::abs(b.x - a.x) + std::abs(b.y - a.y) > 3; };
  size_t i = places.size() - 1;
  while (i > 1 && !isLong(places[i - 1], places[i])) --i;
  if (isLong(places[i - 1], places[i])) start = {};
  for (; i < places.size(); ++i)
    start.pass({places[i - 1].x, places[i - 1].y}, {places[i].x, places[i].y}, smoothed);
  return start;
}

// How a strip begins: one that ends there, too, begins as if it went on. Its last few places tell.
constexpr size_t placesOfEnd = 5;
inline LineJoint startOf(std::span<const Vec3f> places, bool smoothed) {
  if (places.size() < 4 || !(places.front() == places.back())) return {};
  return jointAfter(places.last(std::min(places.size(), placesOfEnd)), {}, smoothed);
}

}  // namespace kelvor
