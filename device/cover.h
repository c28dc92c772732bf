// About how many pixels faces cover: what a device has to do grows with them, whatever the number of faces.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>

#include "device/view.h"

namespace device {

// Of a piece of a wide line, whose corners are pixels.
inline float coverOf(const float (&x)[4], const float (&y)[4]) {
  return std::fabs((x[2] - x[0]) * (y[3] - y[1]) - (x[3] - x[1]) * (y[2] - y[0])) / 2;
}

// Of one triangle in the view, as far as it lies before the eye.
inline double coverOf(const View& view, const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  const float(&m)[16] = view.projection, (&at)[4] = view.viewport;
  struct Place {
    float x, y, w, before;  // `before` the plane where depths begin
  };
  const auto placeOf = [&](const Vec3f& p) {
    const auto along = [&](size_t k) { return m[k] * p.x + m[4 + k] * p.y + m[8 + k] * p.z + m[12 + k]; };
    return Place{along(0), along(1), along(3), view.isParallel() ? 1 : along(3) - along(2)};
  };
  const Place corners[] = {placeOf(a), placeOf(b), placeOf(c)};
  Vec2f seen[4];
  size_t count = 0;
  const auto add = [&](const Place& p) {
    seen[count++] = {std::clamp(p.x / p.w, -1.0f, 1.0f) * at[2], std::clamp(p.y / p.w, -1.0f, 1.0f) * at[3]};
  };
  for (size_t i = 0; i < 3; ++i) {
    const Place &p = corners[i], &q = corners[(i + 1) % 3];
    if (p.before > 0) add(p);
    if ((p.before > 0) == (q.before > 0)) continue;
    const float t = p.before / (p.before - q.before);
    add({p.x + t * (q.x - p.x), p.y + t * (q.y - p.y), p.w + t * (q.w - p.w), 0});
  }
  double area = 0;
  for (size_t i = 2; i < count; ++i) {
    const Vec2f u = seen[i - 1] - seen[0], v = seen[i] - seen[0];
    area += std::fabs(double(u.x) * double(v.y) - double(v.x) * double(u.y)) / 8;
  }
  return area >= 0 ? area : 0;  // corners may lie nowhere
}

// Of so many triangles, by some of them. `corners(i)` gives an array of the three.
template <class Corners>
uint64_t coverOf(const View& view, size_t triangles, Corners corners) {
  const size_t step = triangles / 512 | 1;  // odd, for quads have two
  double sum = 0;
  for (size_t i = 0; i < triangles; i += step) {
    const auto& [a, b, c] = corners(i);
    sum += coverOf(view, a, b, c);
  }
  constexpr double most = 1e15;
  return uint64_t(std::min(sum * double(step), most));
}

}  // namespace device
