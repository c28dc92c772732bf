// Cuts a polygon along a line.
#pragma once

#include <cstddef>
#include <utility>

#include "base/vec.h"

inline Vec3f mix(const Vec3f& a, const Vec3f& b, double t) {
  const Vec3d from = to<double>(a);  // floats would put the end of a long line beside it
  return to<float>(from + (to<double>(b) - from) * t);
}

// The part where side(corner) is not negative. Corners are mixed by mix(a, b, t). An edge gives the same point from
// both its ends, so that no gap opens between neighbours. They are added to `out`.
template <class Polygon, class Side>
void cutPolygon(const Polygon& polygon, Side side, Polygon& out) {
  const size_t n = polygon.size();
  for (size_t i = 0; i < n; ++i) {
    const auto *p = &polygon[i], *q = &polygon[i + 1 < n ? i + 1 : 0];
    float dp = side(*p), dq = side(*q);
    if (dp >= 0) out.push_back(*p);
    if ((dp >= 0) == (dq >= 0)) continue;
    if (dp < 0) std::swap(p, q), std::swap(dp, dq);
    out.push_back(mix(*p, *q, dp / (dp - dq)));
  }
}

template <class Polygon, class Side>
Polygon cutPolygon(const Polygon& polygon, Side side) {
  Polygon out;
  cutPolygon(polygon, side, out);
  return out;
}
