#include "kernel/regions/hulls.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kernel/regions/piece_tree.h"

namespace {

constexpr double flatness = 0.5, margin = 1.5;

// The triangle around a curve, or a straight edge, whose apex then lies on it.
struct Hull {
  std::array<Vec2d, 3> corners;  // from, apex, to
  uint32_t from, to;
  bool straight;
  GridBox box;
};

GridPoint onGrid(Vec2d p) { return {int32_t(std::lround(p.x)), int32_t(std::lround(p.y))}; }

class CurveSeparator {
 public:
  CurveSeparator(std::span<const PlaneCurve> curves, std::vector<Vec2d>& points) : curves_(curves), points_(points) {}

  std::vector<CurveSpan> run(std::span<const StraightEdge> ends, std::span<const StraightEdge> edges) {
    for (uint32_t i = 0; i < curves_.size(); ++i) addSpan({i, 0, 1, ends[i].from, ends[i].to, {}, false});
    std::vector<Hull> straight;
    if (!open_.empty())
      for (const StraightEdge& e : edges)
        if (e.from != e.to) straight.push_back(hull(e.from, (points_[e.from] + points_[e.to]) * 0.5, e.to, true));

    while (!open_.empty()) {
      std::vector<Hull> hulls;
      for (const CurveSpan& s : open_) hulls.push_back(hull(s.from, s.apex, s.to, s.flat));
      hulls.insert(hulls.end(), straight.begin(), straight.end());
      findConflicts(hulls);

      const std::vector<CurveSpan> spans = std::move(open_);
      open_.clear(), straight.clear();
      for (size_t i = 0; i < hulls.size(); ++i)
        if (i >= spans.size() || spans[i].flat) {
          if (involved_[i]) straight.push_back(hulls[i]);
          if (i < spans.size()) done_.push_back(spans[i]);
        } else if (cut_[i]) {
          halve(spans[i]);
        } else {
          (involved_[i] ? open_ : done_).push_back(spans[i]);
        }
    }
    return std::move(done_);
  }

 private:
  Hull hull(uint32_t from, Vec2d apex, uint32_t to, bool straight) const {
    Hull h{{points_[from], apex, points_[to]}, from, to, straight, {}};
    Vec2d low = apex, high = apex;
    for (const Vec2d p : h.corners)
      for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
    h.box = {{int32_t(std::floor(low.x - 1)), int32_t(std::floor(low.y - 1))},
             {int32_t(std::ceil(high.x + 1)), int32_t(std::ceil(high.y + 1))}};
    return h;
  }

  void halve(const CurveSpan& s) {
    const double middle = (s.start + s.end) / 2;
    PlaneCurve half = curves_[s.curve];
    half.restrict(s.start, middle);
    const auto number = uint32_t(points_.size());
    points_.push_back(half.point(half.degree));
    addSpan({s.curve, s.start, middle, s.from, number, {}, false});
    addSpan({s.curve, middle, s.end, number, s.to, {}, false});
  }

  // Cuts what bends both ways or too far.
  void addSpan(CurveSpan span) {
    PlaneCurve part = curves_[span.curve];
    part.restrict(span.start, span.end);
    const size_t n = part.degree;
    const Vec2d from = points_[span.from], to = points_[span.to], chord = to - from;
    const double length2 = dot(chord, chord);
    double farthest = 0;
    for (size_t i = 1; i < n; ++i) {
      const Vec2d d = part.point(i) - from;
      const double t = length2 > 0 ? std::clamp(dot(d, chord) / length2, 0.0, 1.0) : 0;
      farthest = std::max(farthest, length(d - chord * t));
    }
    span.apex = (from + to) * 0.5;
    span.flat = farthest <= flatness || span.end - span.start < 1e-9;
    if (!span.flat) {
      const std::optional<Vec2d> apex = findApex(part);
      if (!apex) return halve(span);
      span.apex = *apex;
    }
    open_.push_back(span);
  }

  void findConflicts(const std::vector<Hull>& hulls) {
    involved_.assign(hulls.size(), false), cut_.assign(hulls.size(), false);
    GridBox all = hulls[0].box;
    for (const Hull& h : hulls)
      all = {{std::min(all.low.x, h.box.low.x), std::min(all.low.y, h.box.low.y)},
             {std::max(all.high.x, h.box.high.x), std::max(all.high.y, h.box.high.y)}};
    const size_t spans = open_.size();
    PieceTree(
        [&](uint32_t i, const GridBox& box) {
          const Hull& h = hulls[i];
          return h.box.meets(box) && (!h.straight || touches(onGrid(h.corners[0]), onGrid(h.corners[2]), box));
        },
        [&](std::span<const uint32_t> items, const GridBox&, bool last) {
          if (items.front() >= spans) return true;
          if (items.size() > 12 && !last) return false;
          for (size_t i = 0; i < items.size() && items[i] < spans; ++i)
            for (size_t k = i + 1; k < items.size(); ++k) compare(hulls, items[i], items[k]);
          return true;
        })
        .run(hulls.size(), all);
  }

  void compare(const std::vector<Hull>& hulls, uint32_t i, uint32_t k) {
    const Hull &a = hulls[i], &b = hulls[k];
    if ((a.straight && b.straight) || !a.box.meets(b.box) || areClear(a, b)) return;
    involved_[i] = involved_[k] = true;
    const double heightA = a.straight ? 0 : height(a), heightB = b.straight ? 0 : height(b);
    if (!a.straight && heightA >= heightB / 2) cut_[i] = true;
    if (!b.straight && heightB >= heightA / 2) cut_[k] = true;
  }

  static double height(const Hull& h) {
    const Vec2d chord = h.corners[2] - h.corners[0];
    return std::abs(cross(chord, h.corners[1] - h.corners[0])) / std::max(length(chord), 1.0);
  }

  static bool areClear(const Hull& a, const Hull& b) {
    const bool same = a.from == b.from && a.to == b.to, reversed = a.from == b.to && a.to == b.from;
    if (same || reversed) return !a.straight && !b.straight && length(a.corners[1] - b.corners[1]) < 2 * margin;
    for (const bool endA : {false, true})
      for (const bool endB : {false, true})
        if ((endA ? a.to : a.from) == (endB ? b.to : b.from)) return areApart(a, endA, b, endB);
    return isBeside(a, b) || isBeside(b, a);
  }

  // Whether a side of one has the other one beyond it.
  static bool isBeside(const Hull& a, const Hull& b) {
    // Its three sides, and a line across its chord.
    for (size_t i = 0; i < 4; ++i) {
      const Vec2d from = a.corners[i % 3], along = a.corners[(i < 3 ? i + 1 : 2) % 3] - from;
      const Vec2d side = i < 3 ? along : Vec2d{-along.y, along.x};
      const double size = length(side);
      if (size == 0) continue;
      double lowA = 0, highA = 0, lowB = INFINITY, highB = -INFINITY;
      for (const Vec2d p : a.corners) {
        const double h = cross(side, p - from) / size;
        lowA = std::min(lowA, h), highA = std::max(highA, h);
      }
      for (const Vec2d p : b.corners) {
        const double h = cross(side, p - from) / size;
        lowB = std::min(lowB, h), highB = std::max(highB, h);
      }
      if (lowB > highA + margin || highB < lowA - margin) return true;
    }
    return false;
  }

  // Whether two that begin at the same point leave it in different directions.
  static bool areApart(const Hull& a, bool endA, const Hull& b, bool endB) {
    const auto directions = [](const Hull& h, bool end) {
      const Vec2d at = h.corners[end ? 2 : 0];
      return std::array{h.corners[1] - at, h.corners[end ? 0 : 2] - at};
    };
    const std::array<Vec2d, 2> u = directions(a, endA), v = directions(b, endB);
    const auto within = [](const std::array<Vec2d, 2>& wedge, Vec2d d) {
      const double sign = cross(wedge[0], wedge[1]) < 0 ? -1 : 1, size = length(d);
      const double near = 1e-3;
      return sign * cross(wedge[0], d) > -near * size * length(wedge[0]) &&
             sign * cross(d, wedge[1]) > -near * size * length(wedge[1]) && dot(d, wedge[0] + wedge[1]) > 0;
    };
    return !within(u, v[0]) && !within(u, v[1]) && !within(v, u[0]) && !within(v, u[1]);
  }

  std::span<const PlaneCurve> curves_;
  std::vector<Vec2d>& points_;
  std::vector<CurveSpan> open_, done_;
  std::vector<bool> involved_, cut_;
};

}  // namespace

std::optional<Vec2d> findApex(const PlaneCurve& curve) {
  std::array<Vec2d, maxCurveDegree> legs;
  size_t n = 0;
  double size = 0;
  for (size_t i = 0; i < curve.degree; ++i) {
    legs[n] = curve.point(i + 1) - curve.point(i);
    size = std::max(size, length(legs[n]));
    if (length(legs[n]) > 1e-6 * size) ++n;
  }
  if (n < 2) return std::nullopt;
  const Vec2d first = legs[0], last = legs[n - 1];
  const double bend = cross(first, last), sign = bend < 0 ? -1 : 1, scale = length(first) * length(last);
  if (std::abs(bend) < 1e-9 * scale || dot(first, last) < -0.8 * scale) return std::nullopt;
  // Each leg turns on from the one before, and none beyond the last one.
  const auto turnsOn = [&](Vec2d a, Vec2d b) { return sign * cross(a, b) >= -1e-3 * std::min(length(a), length(b)); };
  for (size_t i = 0; i + 1 < n; ++i)
    if (!turnsOn(legs[i], legs[i + 1]) || !turnsOn(first, legs[i]) || !turnsOn(legs[i], last)) return std::nullopt;
  const Vec2d from = curve.point(0), chord = curve.point(curve.degree) - from;
  if (!(cross(chord, last) * bend > 0)) return std::nullopt;
  return from + first * (cross(chord, last) / bend);
}

std::vector<CurveSpan> separateCurves(std::span<const PlaneCurve> curves, std::span<const StraightEdge> ends,
                                      std::span<const StraightEdge> edges, std::vector<Vec2d>& points) {
  return CurveSeparator(curves, points).run(ends, edges);
}
