#include "kernel/regions/polygon.h"

#include <algorithm>
#include <cmath>

#include "kernel/regions/main_direction.h"
#include "kernel/regions/triangulator.h"

namespace {

float length2(Vec2f a) { return dot(a, a); }

struct Segment {
  Vec2f a, b;
  size_t index;     // of the point where it ends
  Vec2f low, high;  // of its box, across and along the way that most segments run
};

// Whether an end of one segment lies on the other one, within the tolerance.
bool touches(Vec2f p, const Segment& s, float tolerance) {
  const Vec2f along = s.b - s.a;
  const float t = dot(p - s.a, along), n = length2(along);
  if (t < 0 || t > n) return false;
  const float across = cross(along, p - s.a);
  return across * across < tolerance * n;
}

bool meet(const Segment& p, const Segment& q, float tolerance) {
  const Vec2d a = {p.b.x - double(p.a.x), p.b.y - double(p.a.y)}, b = {q.b.x - double(q.a.x), q.b.y - double(q.a.y)};
  const Vec2d between = {q.a.x - double(p.a.x), q.a.y - double(p.a.y)};
  if (const double turn = cross(a, b); turn != 0) {
    const double t = cross(between, b) / turn, u = cross(between, a) / turn;
    if (t >= 0 && t <= 1 && u >= 0 && u <= 1) return true;
  }
  return touches(p.a, q, tolerance) || touches(p.b, q, tolerance) || touches(q.a, p, tolerance) ||
         touches(q.b, p, tolerance);
}

}  // namespace

bool polygonSelfIntersects(std::span<const Vec2f> points, float tolerance) {
  // A point given twice is one corner, not an outline that touches itself.
  std::vector<Vec2f> ring;
  ring.reserve(points.size());
  for (const Vec2f p : points)
    if (ring.empty() || length2(p - ring.back()) > tolerance) ring.push_back(p);
  while (ring.size() > 2 && !(length2(ring.back() - ring.front()) > tolerance)) ring.pop_back();
  const size_t n = ring.size();
  if (n < 3) return false;

  std::vector<Segment> edges(n);
  Vec2f before = ring[n - 1] - ring[n - 2];
  for (size_t i = 0; i < n; ++i) {
    edges[i] = {ring[(i + n - 1) % n], ring[i], i, {}, {}};
    const Vec2f step = edges[i].b - edges[i].a;
    const float turn = cross(before, step);
    if (dot(before, step) < 0 && turn * turn < tolerance * std::max(length2(before), length2(step))) return true;
    before = step;
  }

  // Only edges whose boxes meet are compared: those of a comb lie side by side, however it slants.
  const float margin = std::sqrt(tolerance);
  MainDirection main;
  for (const Segment& s : edges) main.add({s.b.x - double(s.a.x), s.b.y - double(s.a.y)});
  const auto [x, y] = main.get();
  const Vec2f along{float(x), float(y)};
  for (Segment& s : edges) {
    const Vec2f p{cross(along, s.a), dot(along, s.a)}, q{cross(along, s.b), dot(along, s.b)};
    for (size_t k = 0; k < 2; ++k) s.low[k] = std::min(p[k], q[k]) - margin, s.high[k] = std::max(p[k], q[k]) + margin;
  }
  std::ranges::sort(edges, {}, [](const Segment& s) { return s.low.x; });
  for (size_t i = 0; i < n; ++i) {
    const Segment& p = edges[i];
    for (size_t j = i + 1; j < n && edges[j].low.x <= p.high.x; ++j) {
      const Segment& q = edges[j];
      if (q.low.y > p.high.y || q.high.y < p.low.y) continue;
      const size_t apart = std::max(p.index, q.index) - std::min(p.index, q.index);
      if (apart > 1 && apart < n - 1 && meet(p, q, tolerance)) return true;
    }
  }
  return false;
}

std::vector<uint16_t> triangulateSimplePolygon(std::span<const Vec2f> points, float tolerance) {
  double area = 0;
  for (size_t i = 0, before = points.size() - 1; i < points.size(); before = i++)
    area += double(points[before].x) * points[i].y - double(points[before].y) * points[i].x;
  Triangulator triangulator(tolerance);
  for (size_t i = 0; i < points.size(); ++i) {
    const size_t k = area > 0 ? i : points.size() - 1 - i;
    triangulator.point(points[k].x, points[k].y, uint32_t(k));
  }
  triangulator.closeRing();
  std::vector<uint32_t> indices;
  indices.reserve(3 * points.size());
  triangulator.triangulate(indices);
  return {indices.begin(), indices.end()};
}
