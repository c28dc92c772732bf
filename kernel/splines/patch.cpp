#include "kernel/splines/patch.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr size_t most = maxSplineDegree + 1;  // control points of a row

// A point in one register, where a step takes as long as with a number.
using Lanes = float __attribute__((vector_size(16)));

Lanes lanes(const Vec3f& p) { return Lanes{p.x, p.y, p.z}; }
Lanes lanes(const WeightedPoint& p) { return Lanes{p.p.x, p.p.y, p.p.z, p.w}; }
void take(Vec3f& p, Lanes l) { p = {l[0], l[1], l[2]}; }
void take(WeightedPoint& p, Lanes l) { p = {{l[0], l[1], l[2]}, l[3]}; }

// Exact at both ends, and where the two are equal.
inline Lanes mix(Lanes a, Lanes b, float t) { return t == 1 ? b : a + (b - a) * t; }

// The last two points of De Casteljau's scheme: between them lies the curve, along them it runs.
std::array<Lanes, 2> lastTwo(size_t n, std::array<Lanes, most>& c, float t) {
  if (n == 0) return {c[0], c[0]};
  for (size_t k = n; k > 1; --k)
    for (size_t i = 0; i < k; ++i) c[i] = mix(c[i], c[i + 1], t);
  return {c[0], c[1]};
}
template <class P>
std::array<Lanes, 2> lastTwo(size_t n, const P* p, size_t stride, float t) {
  std::array<Lanes, most> c;
  for (size_t i = 0; i <= n; ++i) c[i] = lanes(p[i * stride]);
  return lastTwo(n, c, t);
}

template <class P>
Lanes valueAt(size_t n, const P* p, size_t stride, float t) {
  const auto [a, b] = lastTwo(n, p, stride, t);
  return mix(a, b, t);
}

// The control points between two parameters, of few of them in registers. All steps stay between the points, in either
// direction. Point k takes the beginning n - k times and the end k times.
template <size_t n>
void partOfShort(Lanes* p, size_t stride, float from, float to) {
  Lanes start[n + 1], c[n + 1];
#pragma GCC unroll 9
  for (size_t i = 0; i <= n; ++i) start[i] = p[i * stride];
#pragma GCC unroll 9
  for (size_t k = n; k > 0; --k) {
#pragma GCC unroll 9
    for (size_t i = 0; i <= k; ++i) c[i] = start[i];
#pragma GCC unroll 9
    for (size_t r = k; r > 0; --r)
#pragma GCC unroll 9
      for (size_t i = 0; i < r; ++i) c[i] = c[i] + (c[i + 1] - c[i]) * to;
    p[k * stride] = to == 1 ? start[k] : c[0];
#pragma GCC unroll 9
    for (size_t i = 0; i < k; ++i) start[i] = mix(start[i], start[i + 1], from);
  }
  p[0] = start[0];
}
constexpr auto shortParts = []<size_t... n>(std::index_sequence<n...>) { return std::array{partOfShort<n>...}; }
(std::make_index_sequence<9>());

// Longer ones are cut at one end, then at the other: less exact, but not in the third power of the degree.
void partOfCurve(size_t n, Lanes* p, size_t stride, float from, float to) {
  if (n < shortParts.size()) return shortParts[n](p, stride, from, to);
  std::array<Lanes, most> c;
  for (size_t i = 0; i <= n; ++i) c[i] = p[i * stride];
  const auto [low, high] = std::minmax(from, to);
  for (size_t r = 1; r <= n; ++r)
    for (size_t i = n; i >= r; --i) c[i] = mix(c[i - 1], c[i], high);
  const float rest = high > 0 ? low / high : 0;
  for (size_t r = n; r > 0; --r)
    for (size_t i = 0; i < r; ++i) c[i] = mix(c[i], c[i + 1], rest);
  for (size_t i = 0; i <= n; ++i) p[i * stride] = c[from > to ? n - i : i];
}

// The net of the part between two corners.
template <class P>
void partOfNet(const Patch<P>& patch, Vec2f from, Vec2f to, Lanes* net) {
  const size_t n = patch.n, m = patch.m;
  for (size_t i = 0; i < (n + 1) * (m + 1); ++i) net[i] = lanes(patch.points[i]);
  for (size_t j = 0; j <= m; ++j) partOfCurve(n, net + j * (n + 1), 1, from.x, to.x);
  for (size_t i = 0; i <= n; ++i) partOfCurve(m, net + i, n + 1, from.y, to.y);
}

// The way a curve runs between its end and the next point.
Vec3f chord(Vec3f from, Vec3f to) { return to - from; }
Vec3f chord(WeightedPoint from, WeightedPoint to) {
  const Vec3f d = place(to) - place(from);
  return from.w * to.w < 0 ? d * -1.0f : d;
}

Vec3f derivative(Vec3f, Vec3f along, Vec3f) { return along; }
Vec3f derivative(WeightedPoint at, WeightedPoint along, Vec3f p) { return (along.p - p * along.w) * (1 / at.w); }

// The largest second differences of a net: the sizes of their parts.
struct Differences {
  float point = 0, weight = 0;
  void add(Vec3f d) { point = std::max(point, dot(d, d)); }
  void add(WeightedPoint d) { add(d.p), weight = std::max(weight, std::fabs(d.w)); }
  void scale(float k) { point = std::sqrt(point) * k, weight *= k; }
};

Vec3f relative(Vec3f p, Vec3f from) { return p - from; }
WeightedPoint relative(WeightedPoint p, Vec3f from) { return {p.p - from * p.w, p.w}; }
float weight(Vec3f) { return 1; }
float weight(WeightedPoint p) { return std::fabs(p.w); }

}  // namespace

template <class P>
Vec3f Patch<P>::pointAt(Vec2f uv) const {
  if (isCorner(uv)) return place(at(uv.x == 0 ? 0 : n, uv.y == 0 ? 0 : m));
  std::array<Lanes, most> column;
  for (size_t j = 0; j <= m; ++j) column[j] = valueAt(n, &at(0, j), 1, uv.x);
  const auto [a, b] = lastTwo(m, column, uv.y);
  P value;
  take(value, mix(a, b, uv.y));
  return place(value);
}

template <class P>
typename Patch<P>::Tangents Patch<P>::tangents(Vec2f uv) const {
  // At the corners, where most are asked for, they run along the net.
  if (isCorner(uv)) {
    const size_t i = uv.x == 0 ? 0 : n - 1, j = uv.y == 0 ? 0 : m - 1, ci = uv.x == 0 ? 0 : n, cj = uv.y == 0 ? 0 : m;
    return {chord(at(i, cj), at(i + 1, cj)), chord(at(ci, j), at(ci, j + 1))};
  }
  std::array<Lanes, most> values, along;
  for (size_t j = 0; j <= m; ++j) {
    const auto [a, b] = lastTwo(n, &at(0, j), 1, uv.x);
    values[j] = mix(a, b, uv.x), along[j] = b - a;
  }
  const auto [a, b] = lastTwo(m, values, uv.y);
  const auto [c, d] = lastTwo(m, along, uv.y);
  P value, u, v;
  take(value, mix(a, b, uv.y)), take(u, mix(c, d, uv.y)), take(v, b - a);
  const Vec3f p = place(value);
  return {derivative(value, u, p), derivative(value, v, p)};
}

template <class P>
Vec3f Patch<P>::normalAt(Vec2f uv, float toleranceSq) const {
  const auto inwards = [](float t) { return t > 0.5f ? t - 0.01f : t + 0.01f; };
  const Vec2f inside{inwards(uv.x), inwards(uv.y)};
  const auto vanishes = [&](Vec3f d) { return !(dot(d, d) > toleranceSq); };
  auto [u, v] = tangents(uv);
  if (vanishes(u)) u = tangents({uv.x, inside.y}).u;
  if (vanishes(u)) u = tangents({inside.x, uv.y}).u;
  if (vanishes(v)) v = tangents({inside.x, uv.y}).v;
  if (vanishes(v)) v = tangents({uv.x, inside.y}).v;
  u = normalized(u), v = normalized(v);
  if (!(std::fabs(dot(u, v)) <= 0.99996f)) {
    const Tangents t = tangents(inside);
    u = normalized(t.u), v = normalized(t.v);
  }
  return normalized(cross(u, v));
}

template <class P>
void Patch<P>::part(Vec2f from, Vec2f to, P* out) const {
  std::array<Lanes, most * most> net;
  partOfNet(*this, from, to, net.data());
  for (size_t i = 0; i < (n + 1) * (m + 1); ++i) take(out[i], net[i]);
}

template <class P>
size_t Patch<P>::curveBetween(Vec2f from, Vec2f to, P* out) const {
  if (from.y == to.y || from.x == to.x) {
    const bool alongU = from.y == to.y;
    const size_t degree = alongU ? n : m;
    std::array<Lanes, most> line;
    for (size_t i = 0; i <= degree; ++i)
      line[i] = alongU ? valueAt(m, &at(i, 0), n + 1, from.y) : valueAt(n, &at(0, i), 1, from.x);
    alongU ? partOfCurve(n, line.data(), 1, from.x, to.x) : partOfCurve(m, line.data(), 1, from.y, to.y);
    for (size_t i = 0; i <= degree; ++i) take(out[i], line[i]);
    return degree;
  }
  // The diagonal of the part between them.
  std::array<Lanes, most * most> net;
  partOfNet(*this, from, to, net.data());
  const size_t d = n + m;
  for (size_t k = 0; k <= d; ++k) {
    Lanes sum{};
    for (size_t i = k > m ? k - m : 0; i <= std::min(k, n); ++i)
      sum = sum + net[(k - i) * (n + 1) + i] * (binomialRows[n][i] * binomialRows[m][k - i] / binomialRows[d][k]);
    take(out[k], sum);
  }
  return d;
}

template <class P>
Bend Patch<P>::bend(Vec2f size) const {
  constexpr float boundless = 1e30f;
  if (passesInfinite(points, (n + 1) * (m + 1))) return {boundless, boundless, boundless};
  const Vec3f origin = place(points[0]);
  float least = weight(points[0]), reach = 0;
  std::array<P, most * most> net;
  for (size_t i = 0; i < (n + 1) * (m + 1); ++i) {
    const Vec3f off = place(points[i]) - origin;
    least = std::min(least, weight(points[i])), reach = std::max(reach, dot(off, off));
    net[i] = relative(points[i], origin);
  }
  reach = std::sqrt(reach);
  Differences u, v, uu, uv, vv;
  for (size_t j = 0; j <= m; ++j)
    for (size_t i = 0; i <= n; ++i) {
      const P* p = &net[j * (n + 1) + i];
      const size_t row = n + 1;
      if (i < n) u.add(p[1] - p[0]);
      if (j < m) v.add(p[row] - p[0]);
      if (i + 1 < n) uu.add(p[2] - p[1] * 2.0f + p[0]);
      if (j + 1 < m) vv.add(p[2 * row] - p[row] * 2.0f + p[0]);
      if (i < n && j < m) uv.add(p[row + 1] - p[row] - p[1] + p[0]);
    }
  const float dn = float(n), dm = float(m);
  u.scale(dn), v.scale(dm), uu.scale(dn * (dn - 1)), uv.scale(dn * dm), vv.scale(dm * (dm - 1));
  // By the rule for quotients, each part at its largest.
  const float k = 1 / least, su = (u.point + u.weight * reach) * k, sv = (v.point + v.weight * reach) * k;
  const auto perUnit = [](float d, float area) { return area > 0 ? d / area : 0; };
  return {perUnit((uu.point + 2 * u.weight * su + uu.weight * reach) * k, size.x * size.x),
          perUnit((uv.point + u.weight * sv + v.weight * su + uv.weight * reach) * k, size.x * size.y),
          perUnit((vv.point + 2 * v.weight * sv + vv.weight * reach) * k, size.y * size.y)};
}

template struct Patch<Vec3f>;
template struct Patch<WeightedPoint>;
