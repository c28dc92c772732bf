// Bezier patches: points and normals on them, curves across them and parts of them. A plain patch has points of Vec3f,
// a rational one of WeightedPoint.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

#include "base/vec.h"
#include "kernel/splines/bezier.h"

// A point times its weight.
struct WeightedPoint {
  Vec3f p;
  float w = 0;
};
constexpr WeightedPoint operator+(WeightedPoint a, WeightedPoint b) { return {a.p + b.p, a.w + b.w}; }
constexpr WeightedPoint operator-(WeightedPoint a, WeightedPoint b) { return {a.p - b.p, a.w - b.w}; }
constexpr WeightedPoint operator*(WeightedPoint a, float k) { return {a.p * k, a.w * k}; }

// Whether the weights change their sign: then the surface passes the infinite, and its points do not enclose it. One of
// weight 0 lies there itself, or has no part in the surface.
constexpr bool passesInfinite(const Vec3f*, size_t) { return false; }
inline bool passesInfinite(const WeightedPoint* points, size_t count) {
  const auto all = [&](auto has) { return std::all_of(points, points + count, has); };
  return !all([](const WeightedPoint& p) { return p.w > 0 || (p.w == 0 && p.p == Vec3f()); }) &&
         !all([](const WeightedPoint& p) { return p.w < 0 || (p.w == 0 && p.p == Vec3f()); });
}

constexpr Vec3f place(Vec3f p) { return p; }
constexpr Vec3f place(WeightedPoint p) { return p.p * (1 / p.w); }

// Halves a curve of degree n, or a line of a net whose points lie a stride apart: the first half stays in place. For a
// plain curve `high` may be low + n.
template <class P>
void halve(size_t n, P* low, P* high, size_t stride = 1) {
  high[n * stride] = low[n * stride];
  for (size_t k = 1; k <= n; ++k) {
    for (size_t i = n; i >= k; --i) low[i * stride] = (low[(i - 1) * stride] + low[i * stride]) * 0.5f;
    high[(n - k) * stride] = low[n * stride];
  }
}

// How far the surface may be from a flat piece that touches it at its corners, by its second derivatives.
struct Bend {
  float uu = 0, uv = 0, vv = 0;
  float error(Vec2f size) const { return (uu * size.x * size.x + 2 * uv * size.x * size.y + vv * size.y * size.y) / 8; }
};

// A view of (n + 1)(m + 1) points, row after row; u runs along the rows.
template <class P>
struct Patch {
  size_t n = 1, m = 1;
  const P* points = nullptr;

  const P& at(size_t i, size_t j) const { return points[j * (n + 1) + i]; }
  Vec3f pointAt(Vec2f uv) const;
  // Of length 1, along the derivative by u times that by v; also where one of them vanishes, as at a pole. Lengths
  // whose square is below the tolerance are nothing.
  Vec3f normalAt(Vec2f uv, float toleranceSq) const;
  // The curve over the straight line between two parameter points. Returns its degree, which is n + m unless the line
  // runs along the patch.
  size_t curveBetween(Vec2f from, Vec2f to, P* out) const;
  // The net of the part between two corners of its parameter rectangle.
  void part(Vec2f from, Vec2f to, P* out) const;
  // Of a part of this size, by the parameters of the whole.
  Bend bend(Vec2f size) const;

 private:
  static bool isCorner(Vec2f uv) { return (uv.x == 0 || uv.x == 1) && (uv.y == 0 || uv.y == 1); }
  struct Tangents {
    Vec3f u, v;
  };
  Tangents tangents(Vec2f uv) const;
};

extern template struct Patch<Vec3f>;
extern template struct Patch<WeightedPoint>;
