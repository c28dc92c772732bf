// Smooth curves through given points.
#include <cmath>
#include <cstdlib>

#include "displaylist/builder.h"

namespace {

template <class V>
constexpr size_t dimensions = sizeof(V) / sizeof(float);

template <class V>
V direction(V from, V to) {
  const V chord = to - from;
  const float n = length(chord);
  return n > 0 ? chord * (1 / n) : chord;
}

// A window of chord directions around the current point: the tangent lies between the directions next to it, nearer to
// the one on whose side the curve bends less.
template <class In, class V>
void interpolate(const OpenElementState& builder, size_t n, const In* in, V* out) {
  if (n < 6) return;
  V p[2];  // the current point and the next
  V u[4];  // directions of the chords before, at and after them
  const auto local = [&](size_t i) {
    V v;
    builder.toLocal(1, in + i, &v);
    return v;
  };
  const auto tangent = [&] {
    V t;
    for (size_t c = 0; c < dimensions<V>; ++c) {
      const float a = std::abs(u[3][c] - u[2][c]), b = std::abs(u[1][c] - u[0][c]);
      const float w = a == b ? 0.5f : a / (a + b);
      t[c] = w * u[1][c] + (1 - w) * u[2][c];
    }
    return t;
  };

  V last = local(0);
  for (size_t i = 0; i < 4; ++i) {
    const V next = local(i + 1);
    u[i] = direction(last, next);
    if (i == 1) p[0] = next;
    if (i == 2) p[1] = next;
    last = next;
  }
  constexpr float third = 0.33333334f;
  V t = tangent();
  *out++ = p[0];
  for (size_t i = 2; i + 3 < n; ++i) {
    const V chord = u[2];
    const float step = dot(chord, p[1] - p[0]) * third;
    const V next = local(i + 3);
    u[0] = u[1], u[1] = u[2], u[2] = u[3];
    u[3] = direction(last, next);
    const V end = tangent();
    *out++ = p[0] + t * step;
    *out++ = p[1] - end * step;
    *out++ = p[1];
    t = end;
    p[0] = p[1];
    p[1] = last;
    last = next;
  }
}

}  // namespace

void buildInterpolatingBezier(const OpenElementState& builder, size_t n, const Vec3d* points, Vec3f* out) {
  interpolate(builder, n, points, out);
}
void buildInterpolatingBezier(const OpenElementState& builder, size_t n, const Vec2d* points, Vec3f* out) {
  interpolate(builder, n, points, out);
}
void buildInterpolatingBezier(const OpenElementState& builder, size_t n, const Vec2d* points, Vec2f* out) {
  interpolate(builder, n, points, out);
}
