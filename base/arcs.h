// Elliptical arcs as rational quadratic pieces.
#pragma once

#include <cmath>
#include <cstddef>

#include "base/vec.h"

// n control points and weights (n odd, at least 3) of the arc centre + a cos(t) + b sin(t) from `start` over `sweep`.
// Even points lie on the arc with weight 1; odd ones are the middle control points of pieces that span two steps.
template <class T>
void computeArcControlPoints(const Vec3<T>& centre, const Vec3<T>& a, const Vec3<T>& b, T start, T sweep, size_t n,
                             Vec3<T>* points, T* weights) {
  if (n < 2) return;
  const T step = sweep / T(n - 1), c = std::cos(std::abs(step));
  const T scale[] = {1, 1 / c}, weight[] = {1, c};
  for (size_t i = 0; i < n; ++i) {
    const T angle = start + T(i) * step, s = scale[i % 2];
    points[i] = centre + a * (std::cos(angle) * s) + b * (std::sin(angle) * s);
    weights[i] = weight[i % 2];
  }
}
