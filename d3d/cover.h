// About how many pixels faces cover: what a device has to do grows with them, whatever the number of faces.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>

#include "d3d/view.h"

namespace d3d {

// Of a piece of a wide line, whose corners are pixels.
inline float coverOf(const float (&x)[4], const float (&y)[4]) {
  return std::fabs((x[2] - x[0]) * (y[3] - y[1]) - (x[3] - x[1]) * (y[2] - y[0])) / 2;
}

// Of one triangle in the view.
inline double coverOf(const View& view, const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  const float(&m)[16] = view.projection, (&at)[4] = view.viewport;
  Vec2f place[3];
  for (size_t i = 0; const Vec3f* p : {&a, &b, &c}) {
    const float w = m[3] * p->x + m[7] * p->y + m[11] * p->z + m[15];
    if (!(w > 0)) return std::fabs(double(at[2]) * double(at[3]));  // it reaches behind the eye
    const float x = (m[0] * p->x + m[4] * p->y + m[8] * p->z + m[12]) / w;
    const float y = (m[1] * p->x + m[5] * p->y + m[9] * p->z + m[13]) / w;
    place[i++] = {std::clamp(x, -1.0f, 1.0f) * at[2], std::clamp(y, -1.0f, 1.0f) * at[3]};
  }
  const Vec2f u = place[1] - place[0], v = place[2] - place[0];
  const double area = std::fabs(double(u.x) * double(v.y) - double(v.x) * double(u.y)) / 8;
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

}  // namespace d3d
