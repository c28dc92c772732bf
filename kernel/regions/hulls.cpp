#include "kernel/regions/hulls.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kernel/regions/piece_tree.h"
#include "kernel/splines/bezier_roots.h"
#include "kernel/splines/bezier_shape.h"

namespace {

constexpr double flatness = 0.5, margin = 1.5;
constexpr uint32_t none = SweepLine::none;

// The triangle around a curve, or a straight edge, whose apex then lies on it.
struct Hull {
  std::array<Vec2d, 3> corners;  // from, apex, to
  uint32_t from, to;
  bool straight;
  GridBox box;
};

GridPoint onGrid(Vec2d p) { return {int32_t(std::lround(p.x)), int32_t(std::lround(p.y))}; }

// The same curve as the queries of the kernel take it.
class FloatCurve {
 public:
  explicit FloatCurve(const PlaneCurve& curve) : degree_(curve.degree) {
    for (size_t i = 0; i <= degree_; ++i) {
      const Vec2d p = curve.point(i);
      points_[i] = {float(p.x), float(p.y), 0};
      weights_[i] = float(curve.controls[i].weight);
      rational_ = rational_ || weights_[i] != weights_[0];
    }
  }
  BezierSeg segment() const { return {degree_, points_.data(), rational_ ? weights_.data() : nullptr}; }

 private:
  size_t degree_;
  bool rational_ = false;
  std::array<Vec3f, maxCurveDegree + 1> points_;
  std::array<float, maxCurveDegree + 1> weights_;
};

class CurveSeparator {
 public:
  CurveSeparator(std::span<const PlaneCurve> curves, std::vector<Vec2d>& points) : curves_(curves), points_(points) {}

  std::optional<std::vector<CurveSpan>> run(std::span<const StraightEdge> ends, std::span<const StraightEdge> edges) {
    for (uint32_t i = 0; i < curves_.size(); ++i) {
      CurveSpan rest{i, 0, 1, ends[i].from, ends[i].to, {}, false};
      // Where a curve hardly leaves its chord, rounding turns it again and again.
      if (!isFlat(rest, curves_[i]))
        for (const float t : findTurnParameter(FloatCurve(curves_[i]).segment()))
          cutOff(rest, t, addPoint(curves_[i].pointAt(t)));
      addSpan(rest);
    }
    for (const StraightEdge& e : edges) addStraight(e.from, e.to);

    // First all are cut where they meet; then they are halved as long as their triangles do.
    for (bool first = true; !open_.empty(); first = false) {
      std::vector<Hull> hulls;
      for (const CurveSpan& s : open_) hulls.push_back(hull(s.from, s.apex, s.to, false));
      hulls.insert(hulls.end(), straight_.begin(), straight_.end());
      if (!findConflicts(hulls)) return std::nullopt;
      const std::vector<CurveSpan> spans = std::move(open_);
      open_.clear(), straight_.clear();
      if (first)
        cutWhereTheyMeet(spans, hulls);
      else
        halveWhatConflicts(spans, hulls);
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

  uint32_t addPoint(Vec2d at) {
    points_.push_back(at);
    return uint32_t(points_.size()) - 1;
  }

  void addStraight(uint32_t from, uint32_t to) {
    if (from != to) straight_.push_back(hull(from, (points_[from] + points_[to]) * 0.5, to, true));
  }

  // Adds what lies before the parameter and leaves the rest.
  void cutOff(CurveSpan& span, double t, uint32_t point) {
    if (t <= span.start || t >= span.end) return;
    addSpan({span.curve, span.start, t, span.from, point, {}, false});
    span.start = t, span.from = point;
  }

  void halve(CurveSpan span) {
    const double middle = (span.start + span.end) / 2;
    cutOff(span, middle, addPoint(curves_[span.curve].pointAt(middle)));
    addSpan(span);
  }

  // Whether its chord can stand for it.
  bool isFlat(const CurveSpan& span, const PlaneCurve& curve) const {
    const Vec2d from = points_[span.from], chord = points_[span.to] - from;
    const double length2 = dot(chord, chord);
    for (size_t i = 1; i < curve.degree; ++i) {
      const Vec2d d = curve.point(i) - from;
      const double t = length2 > 0 ? std::clamp(dot(d, chord) / length2, 0.0, 1.0) : 0;
      if (!(length(d - chord * t) <= flatness)) return false;
    }
    return true;
  }

  // Cuts what bends both ways or too far. What is straight is cut with the other edges.
  void addSpan(CurveSpan span) {
    const PlaneCurve curve = part(span);
    span.flat = isFlat(span, curve) || span.end - span.start < 1e-9;
    if (span.flat) {
      done_.push_back(span);
      return addStraight(span.from, span.to);
    }
    const std::optional<Vec2d> apex = findApex(curve);
    if (!apex) return halve(span);
    span.apex = *apex;
    open_.push_back(span);
  }

  // The pairs that do not keep clear of each other, a curve first. False when there are too many.
  bool findConflicts(const std::vector<Hull>& hulls) {
    conflicts_.clear();
    const size_t most = (size_t(1) << 15) + 8 * hulls.size();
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
          if (items.front() >= spans || conflicts_.size() > most) return true;
          if (items.size() > 12 && !last) return false;
          for (size_t i = 0; i < items.size() && items[i] < spans && conflicts_.size() <= most; ++i)
            for (size_t k = i + 1; k < items.size(); ++k) {
              const Hull &a = hulls[items[i]], &b = hulls[items[k]];
              if (!a.box.meets(b.box)) continue;
              const bool sameEnds = std::minmax(a.from, a.to) == std::minmax(b.from, b.to);
              const bool clear =
                  !sameEnds ? areClear(a, b) : !b.straight && coincide(a, open_[items[i]], b, open_[items[k]]);
              if (!clear) conflicts_.push_back({items[i], items[k]});
            }
          return true;
        })
        .run(hulls.size(), all);
    if (conflicts_.size() > most) return false;
    std::ranges::sort(conflicts_);
    conflicts_.erase(std::unique(conflicts_.begin(), conflicts_.end()), conflicts_.end());
    return true;
  }

  void halveWhatConflicts(const std::vector<CurveSpan>& spans, const std::vector<Hull>& hulls) {
    std::vector<bool> involved(hulls.size()), cut(hulls.size());
    for (const auto& [i, k] : conflicts_) {
      involved[i] = involved[k] = true;
      const double a = height(hulls[i]), b = height(hulls[k]);
      if (a >= b / 2) cut[i] = true;
      if (!hulls[k].straight && b >= a / 2) cut[k] = true;
    }
    for (size_t i = 0; i < hulls.size(); ++i) {
      if (hulls[i].straight && involved[i]) straight_.push_back(hulls[i]);
      if (i >= spans.size()) continue;
      if (cut[i])
        halve(spans[i]);
      else
        (involved[i] ? open_ : done_).push_back(spans[i]);
    }
  }

  struct Cut {
    uint32_t item;
    double at;
    uint32_t point;
    auto operator<=>(const Cut&) const = default;
  };

  void cutWhereTheyMeet(const std::vector<CurveSpan>& spans, const std::vector<Hull>& hulls) {
    std::vector<Cut> cuts;
    for (const auto& [i, k] : conflicts_) meet(spans, hulls, i, k, cuts);
    std::ranges::sort(cuts);
    auto cut = cuts.begin();
    for (uint32_t i = 0; i < hulls.size(); ++i) {
      if (i < spans.size()) {
        CurveSpan rest = spans[i];
        for (; cut != cuts.end() && cut->item == i; ++cut)
          cutOff(rest, spans[i].start + (spans[i].end - spans[i].start) * cut->at, cut->point);
        addSpan(rest);
      } else {
        uint32_t from = hulls[i].from;
        for (; cut != cuts.end() && cut->item == i; ++cut) addStraight(from, cut->point), from = cut->point;
        addStraight(from, hulls[i].to);
      }
    }
  }

  // Both get the same point where they meet, which is an end of one if there is one.
  void meet(const std::vector<CurveSpan>& spans, const std::vector<Hull>& hulls, uint32_t i, uint32_t k,
            std::vector<Cut>& cuts) {
    const Hull &a = hulls[i], &b = hulls[k];
    const FloatCurve first(part(spans[i]));
    const auto add = [&](double t, double u, Vec2d at) {
      const uint32_t endA = endNear(a, at), endB = endNear(b, at);
      if (endA != none && endB != none) return;
      const uint32_t point = endA != none ? endA : endB != none ? endB : addPoint(at);
      if (endA == none) cuts.push_back({i, t, point});
      if (endB == none) cuts.push_back({k, u, point});
    };
    if (b.straight) {
      const Vec2d from = b.corners[0], along = b.corners[2] - from;
      const auto narrow = [](Vec2d p) { return Vec2f{float(p.x), float(p.y)}; };
      for (const float t : intersectSegment(first.segment(), narrow(from), narrow(b.corners[2]), 1)) {
        const double u = std::clamp(dot(part(spans[i]).pointAt(t) - from, along) / dot(along, along), 0.0, 1.0);
        add(t, u, from + along * u);
      }
    } else {
      for (const CurveCrossing& c : intersectCurve(first.segment(), FloatCurve(part(spans[k])).segment(), 1))
        add(c.first, c.second, part(spans[i]).pointAt(c.first));
    }
  }

  uint32_t endNear(const Hull& h, Vec2d at) const {
    if (length(at - h.corners[0]) < margin) return h.from;
    return length(at - h.corners[2]) < margin ? h.to : none;
  }

  PlaneCurve part(const CurveSpan& span) const {
    PlaneCurve curve = curves_[span.curve];
    curve.restrict(span.start, span.end);
    return curve;
  }

  static double height(const Hull& h) {
    if (h.straight) return 0;
    const Vec2d chord = h.corners[2] - h.corners[0];
    return std::abs(cross(chord, h.corners[1] - h.corners[0])) / std::max(length(chord), 1.0);
  }

  // Where a curve crosses the ways from its apex to three points of its chord, from a corner of the chord on.
  std::array<Vec2d, 3> course(const Hull& h, const CurveSpan& span, bool reversed) const {
    const PlaneCurve curve = part(span);
    const Vec2d apex = h.corners[1], from = h.corners[0], chord = h.corners[2] - from;
    std::array<Vec2d, 3> found;
    for (size_t i = 0; i < found.size(); ++i) {
      const Vec2d way = from + chord * (double(i + 1) / 4) - apex;
      const bool ahead = cross(way, from - apex) > 0;
      double low = 0, high = 1;
      for (int k = 0; k < 30; ++k) {
        const double middle = (low + high) / 2;
        ((cross(way, curve.pointAt(middle) - apex) > 0) == ahead ? low : high) = middle;
      }
      found[reversed ? 2 - i : i] = curve.pointAt(low);
    }
    return found;
  }
  // Whether two curves between the same ends are one.
  bool coincide(const Hull& a, const CurveSpan& spanA, const Hull& b, const CurveSpan& spanB) const {
    if (!(length(a.corners[1] - b.corners[1]) < 2 * margin)) return false;
    const std::array<Vec2d, 3> p = course(a, spanA, false), q = course(b, spanB, a.from != b.from);
    return std::ranges::equal(p, q, [](Vec2d u, Vec2d v) { return length(u - v) < 2 * margin; });
  }

  static bool areClear(const Hull& a, const Hull& b) {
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
  std::vector<Hull> straight_;  // what is in the way of the open ones
  std::vector<std::pair<uint32_t, uint32_t>> conflicts_;
};

}  // namespace

std::optional<Vec2d> findApex(const PlaneCurve& curve) {
  std::array<Vec2d, maxCurveDegree> legs;
  size_t n = 0;
  double size = 0;
  for (size_t i = 0; i < curve.degree; ++i) size = std::max(size, length(curve.point(i + 1) - curve.point(i)));
  for (size_t i = 0; i < curve.degree; ++i) {
    legs[n] = curve.point(i + 1) - curve.point(i);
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

std::optional<std::vector<CurveSpan>> separateCurves(std::span<const PlaneCurve> curves,
                                                     std::span<const StraightEdge> ends,
                                                     std::span<const StraightEdge> edges, std::vector<Vec2d>& points) {
  return CurveSeparator(curves, points).run(ends, edges);
}
