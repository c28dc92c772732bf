// Cutting, copying and joining the pieces of a RegionTessellator.

#include <algorithm>
#include <limits>

#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"
#include "kernel/splines/bezier_shape.h"

ContourRecord RegionTessellator::copy(const ContourRecord& piece) {
  const ContourRecord room = newContour(piece.count, piece.kind, piece.weights);
  ContourRecord own = piece;
  own.points = std::copy_n(piece.points, piece.count, room.points) - piece.count;
  own.points2d = std::copy_n(piece.points2d, piece.count, room.points2d) - piece.count;
  own.weights = piece.weights ? std::copy_n(piece.weights, piece.count, room.weights) - piece.count : nullptr;
  return own;
}

ContourList RegionTessellator::duplicateContours(const ContourList& list) {
  ContourList all;
  for (const ContourRecord& piece : list) all.append(copy(piece));
  return all;
}

ContourRecord RegionTessellator::line(std::span<const Vec3f> points, uint32_t id) {
  ContourRecord piece = newContour(points.size(), 1, false);
  std::ranges::copy(points, piece.points);
  std::ranges::transform(points, piece.points2d, [this](Vec3f p) { return plane.flat(p); });
  piece.id = id;
  return piece;
}

std::pair<ContourRecord, ContourRecord> RegionTessellator::parts(const ContourRecord& curve, float t) {
  const size_t n = curve.kind;
  std::array<Vec3f, 2 * maxBezierDegree + 1> points;
  std::array<float, 2 * maxBezierDegree + 1> weights;
  curve.segment().split(t, points.data(), weights.data());
  const auto part = [&](size_t from) {
    ContourRecord piece = newContour(n + 1, n, curve.weights);
    std::copy_n(&points[from], n + 1, piece.points);
    std::transform(piece.points, piece.points + n + 1, piece.points2d, [this](Vec3f p) { return plane.flat(p); });
    if (piece.weights) std::copy_n(&weights[from], n + 1, piece.weights);
    piece.id = curve.id, piece.arcMark = curve.arcMark;
    return piece;
  };
  std::pair<ContourRecord, ContourRecord> both{part(0), part(n)};
  both.first.flags = curve.flags;
  return both;
}

void RegionTessellator::reduceToCubics(float maximumError) {
  ContourList reduced;
  const auto reduce = [&](auto& self, const ContourRecord& piece, int depth) -> void {
    if (!piece.isCurve()) return reduced.append(piece);
    const CubicFit fit = approxCubic(piece.segment());
    if (fit.error > maximumError && depth < 11) {
      const auto [first, second] = parts(piece, 0.5f);
      self(self, first, depth + 1), self(self, second, depth + 1);
      return;
    }
    ContourRecord cubic = newContour(4, 3, false);
    std::ranges::copy(fit.points, cubic.points);
    std::ranges::transform(fit.points, cubic.points2d, [this](Vec3f p) { return plane.flat(p); });
    cubic.flags = piece.flags, cubic.id = piece.id, cubic.arcMark = piece.arcMark;
    reduced.append(cubic);
  };
  for (const ContourRecord& piece : contours) reduce(reduce, piece, 0);
  contours = std::move(reduced);
}

namespace {

// A loop in the plane, curves as lines.
struct LoopOutline {
  std::vector<Vec2f> points;
  Vec2f low, high;
  double area = 0;

  LoopOutline(ContourList::Loop loop, const PlaneBasis& plane) {
    for (const ContourRecord& piece : loop)
      for (size_t i = 0; i < (piece.isCurve() ? 16 : piece.count); ++i)
        points.push_back(plane.flat(piece.isCurve() ? piece.segment().pointAt(float(i) / 16) : piece.points[i]));
    low = high = points[0];
    for (size_t i = 0, before = points.size() - 1; i < points.size(); before = i++) {
      const Vec2f a = points[before], b = points[i];
      for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], b[k]), high[k] = std::max(high[k], b[k]);
      area += double(a.x) * b.y - double(a.y) * b.x;
    }
  }

  bool holds(Vec2f p) const {
    if (p.x < low.x || p.x > high.x || p.y < low.y || p.y > high.y) return false;
    bool inside = false;
    for (size_t i = 0, before = points.size() - 1; i < points.size(); before = i++) {
      const Vec2f a = points[before], b = points[i];
      if ((a.y > p.y) != (b.y > p.y) && (cross(b - a, p - a) > 0) == (b.y > a.y)) inside = !inside;
    }
    return inside;
  }
  bool isNear(Vec2f p, float reach) const {
    for (size_t i = 0, before = points.size() - 1; i < points.size(); before = i++) {
      const Vec2f a = points[before], chord = points[i] - a, d = p - a;
      const float size = dot(chord, chord), t = size > 0 ? std::clamp(dot(d, chord) / size, 0.0f, 1.0f) : 0;
      const Vec2f off = d - chord * t;
      if (dot(off, off) <= reach * reach) return true;
    }
    return false;
  }
  // It may touch the other loop, or run along it, but does not cross it. One that is the same lies not in it.
  bool lies(const LoopOutline& in) const {
    const float size = std::max(high.x - low.x, high.y - low.y), slack = 1e-3f * size;
    for (size_t k = 0; k < 2; ++k)
      if (low[k] < in.low[k] - slack || high[k] > in.high[k] + slack) return false;
    // All corners and the middles between them, unless both loops are long.
    const size_t places = 2 * points.size(), seen = std::min(places, std::max<size_t>(200000 / in.points.size(), 8));
    bool inside = false;
    for (size_t i = 0; i < seen; ++i) {
      const size_t at = i * places / seen, k = at / 2;
      const Vec2f p = at % 2 ? (points[k] + points[(k + 1) % points.size()]) * 0.5f : points[k];
      const bool held = in.holds(p);
      if (held && inside) continue;
      const bool near = in.isNear(p, slack);
      if (!held && !near) return false;
      inside |= !near;
    }
    return inside || std::abs(area) < 0.999 * std::abs(in.area);
  }
};

struct NestedLoop {
  ContourList::Loop loop;
  LoopOutline outline;
  size_t depth = 0;

  RegionTessellator::LoopPlace place() const { return {depth, outline.area < 0}; }
};

std::vector<NestedLoop> outlined(ContourList& list, const PlaneBasis& plane) {
  std::vector<NestedLoop> loops;
  for (const ContourList::Loop loop : list.loops()) loops.push_back({loop, {loop, plane}});
  return loops;
}

void nest(std::span<NestedLoop> loops) {
  for (NestedLoop& inner : loops)
    for (const NestedLoop& outer : loops) inner.depth += &inner != &outer && inner.outline.lies(outer.outline);
}

}  // namespace

std::vector<RegionTessellator::LoopPlace> RegionTessellator::placesOfLoops(ContourList& list) const {
  std::vector<NestedLoop> loops = outlined(list, plane);
  nest(loops);
  std::vector<LoopPlace> places;
  for (const NestedLoop& loop : loops) places.push_back(loop.place());
  return places;
}

void RegionTessellator::sortLoops(ContourList& list, bool orient) const {
  std::vector<NestedLoop> loops = outlined(list, plane);
  const auto id = [](const NestedLoop& n) { return n.loop[0].id; };
  std::ranges::stable_sort(loops, {}, id);
  for (size_t first = 0, end; first < loops.size(); first = end) {
    for (end = first + 1; end < loops.size() && id(loops[end]) == id(loops[first]);) ++end;
    const std::span<NestedLoop> group(&loops[first], end - first);
    nest(group);
    std::ranges::stable_sort(group, {}, &NestedLoop::depth);
  }
  ContourList sorted;
  for (NestedLoop& n : loops) {
    if (orient && n.place().isTurned()) ContourList::reverse(n.loop);
    n.loop[0].flags = sorted.empty() ? 0 : ContourRecord::NewLoop;
    sorted.append(n.loop);
  }
  list = std::move(sorted);
}

void RegionTessellator::orderLoops(ContourList& list) const {
  if (list.loops().size() > 1) sortLoops(list, false);
}
void RegionTessellator::orientLoops() { sortLoops(contours, true); }

size_t RegionTessellator::joinOpenContours(bool detectLoops) {
  computeBounds();
  if (contours.empty() || !(tolerance >= std::numeric_limits<float>::min())) return 0;
  const auto apart = [](Vec3f a, Vec3f b, float limit) { return dot(a - b, a - b) > limit; };
  Vec3f start = contours[0].first();
  size_t gaps = 0;
  for (size_t i = 1; i < contours.size(); ++i) {
    ContourRecord& piece = contours[i];
    const Vec3f end = contours[i - 1].last();
    if (piece.flags & ContourRecord::LoopStart)
      start = piece.first();
    else if (detectLoops && !apart(end, start, 16 * tolerance) && apart(piece.first(), start, 16 * tolerance))
      piece.flags = ContourRecord::NewLoop, start = piece.first();
    if (!piece.flags && apart(piece.first(), end, tolerance)) piece.flags = ContourRecord::AfterGap, ++gaps;
  }
  return gaps;
}

bool OutlineChain::hasCurves() const {
  return std::ranges::any_of(pieces, [](const CurvePiece& p) { return !(p.word & CurvePiece::Straight); });
}

std::vector<OutlineChain> outlineChains(RegionTessellator& contours) {
  contours.joinOpenContours(false);
  std::vector<OutlineChain> chains;
  if (!(contours.tolerance >= std::numeric_limits<float>::min())) return chains;
  for (const ContourRecord& piece : contours.contours) {
    if (piece.count < 2) continue;
    const std::span<const Vec3f> points(piece.points, piece.count);
    const bool begins = chains.empty() || piece.flags & ContourRecord::NewLoop;
    if (begins) chains.emplace_back().points.push_back(points[0]);
    OutlineChain& chain = chains.back();
    const auto last = [&] { return int32_t(chain.points.size()) - 1; };
    if (!begins && piece.flags & ContourRecord::AfterGap) {
      chain.pieces.push_back({last(), -1, 2 | CurvePiece::Straight});
      chain.points.push_back(points[0]);
    }
    const bool rational = piece.isCurve() && piece.weights;
    chain.pieces.push_back({last(), rational ? int32_t(chain.weights.size()) : -1,
                            piece.count | (piece.isCurve() ? 0 : uint32_t(CurvePiece::Straight))});
    chain.points.insert(chain.points.end(), points.begin() + 1, points.end());
    if (rational) chain.weights.insert(chain.weights.end(), piece.weights, piece.weights + piece.count);
  }
  return chains;
}
