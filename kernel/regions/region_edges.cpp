#include "kernel/regions/region_edges.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kernel/regions/main_direction.h"
#include "kernel/regions/smooth_line.h"

namespace {

template <class Point, class Place>
WeightedCurve<Point> weighted(const ContourRecord& piece, Place&& place) {
  WeightedCurve<Point> curve{piece.kind, {}};
  for (size_t i = 0; i < piece.count; ++i) {
    const double weight = piece.weights ? piece.weights[i] : 1;
    curve.controls[i] = {place(piece.points[i]) * weight, weight};
  }
  return curve;
}

// Other curves are taken for line strings.
bool isUsable(const ContourRecord& piece) {
  return piece.isCurve() && piece.kind <= maxCurveDegree &&
         (!piece.weights ||
          std::all_of(piece.weights, piece.weights + piece.count, [](float w) { return w > 0 && std::isfinite(w); }));
}

}  // namespace

bool RegionEdges::collect(RegionTessellator& contours, float smoothing, bool keepCurves, size_t times) {
  contours.computeBounds();
  if (!(contours.tolerance >= std::numeric_limits<float>::min()) || !std::isfinite(contours.tolerance)) return false;
  // The squares are a little smaller than the tolerance, and than what floats resolve at this distance from zero.
  float farthest = 0;
  for (size_t k = 0; k < 3; ++k)
    farthest = std::max({farthest, std::abs(contours.boxMin[k]), std::abs(contours.boxMax[k])});
  const double tolerance =
      std::max(std::sqrt(double(contours.tolerance)), double(farthest) * std::numeric_limits<float>::epsilon());
  scale_ = reach / tolerance;
  contours_ = &contours, times_ = times;
  origin_ = to<double>(contours.contours[0].first());
  setAxes(contours);
  addContours(smoothing, keepCurves);
  if (!curves_.empty() && !separate()) {
    *this = RegionEdges();
    return collect(contours, smoothing, false);
  }
  firstBridge_ = uint32_t(sources_.size());
  sources_.insert(sources_.end(), bridges_.begin(), bridges_.end());
  std::vector<uint32_t> places;
  arrangement_.placePoints(flat_, reach, places);
  arrangement_.edges.reserve(sources_.size());
  for (uint32_t i = 0; i < sources_.size(); ++i)
    arrangement_.addEdge(places[sources_[i].from], places[sources_[i].to], i);
  return true;
}

// Those of the plane; where there are many sides, axes along which they are told apart soonest.
void RegionEdges::setAxes(const RegionTessellator& contours) {
  constexpr size_t few = 1000;
  axis1_ = to<double>(contours.plane.axis1), axis2_ = to<double>(contours.plane.axis2);
  MainDirection main;
  size_t sides = 0;
  for (const ContourRecord& piece : contours.contours) {
    sides += piece.count - 1;
    for (size_t i = 1; i < piece.count; ++i) {
      const Vec3d side = to<double>(piece.points[i] - piece.points[i - 1]);
      main.add({dot(axis1_, side), dot(axis2_, side)});
    }
  }
  if (sides < few) return;
  const Vec2d along = main.get();
  const Vec3d u = axis1_, v = axis2_;
  axis1_ = u * along.x + v * along.y, axis2_ = v * along.x - u * along.y;
}

bool RegionEdges::resolve() {
  if (!arrangement_.resolve()) return false;
  locatePoints();
  return true;
}

Vec2d RegionEdges::flat(Vec3f p) const {
  const Vec3d d = to<double>(p) - origin_;
  return {dot(axis1_, d) * scale_, dot(axis2_, d) * scale_};
}

bool RegionEdges::isNear(uint32_t a, uint32_t b) const {
  const Vec2d step = flat_[a] - flat_[b];
  return dot(step, step) <= 16 * reach * reach;
}

// How many lines stay within a square of the grid from the curve.
size_t RegionEdges::linesFor(const ContourRecord& piece) const {
  const Vec2d from = flat(piece.first()), chord = flat(piece.last()) - from;
  const double length2 = dot(chord, chord);
  double farthest = 0;
  for (const Vec3f p : std::span(piece.points, piece.count)) {
    const Vec2d d = flat(p) - from;
    farthest =
        std::max(farthest, length(d - chord * (length2 > 0 ? std::clamp(dot(d, chord) / length2, 0.0, 1.0) : 0)));
  }
  return 1 + size_t(std::sqrt(farthest * (piece.kind - 1)));
}

// The pieces of each loop, and what closes its gaps. A loop also ends where it is back at its start and the next piece
// begins elsewhere.
void RegionEdges::addContours(float smoothing, bool keepCurves) {
  // That curves become. Large ones take more than 64 only where there are few, which do not cross each other so often.
  constexpr size_t mostLines = size_t(1) << 20, fewLines = size_t(1) << 14;
  const size_t curves = times_ * contours_->contours.size();
  const size_t mostSteps = std::clamp(mostLines / curves, size_t(8), std::max(fewLines / curves, size_t(64)));
  size_t count = 0;
  for (const ContourRecord& piece : contours_->contours) count += piece.count;
  given_.reserve(count), flat_.reserve(count), sources_.reserve(count + contours_->contours.size());
  uint32_t start = 0, last = none;
  for (const ContourRecord& piece : contours_->contours) {
    if (!std::all_of(piece.points, piece.points + piece.count, [](Vec3f p) { return isFinite(p); })) continue;
    const auto first = uint32_t(given_.size());
    if (isUsable(piece) && !keepCurves) {
      const auto steps = int(std::min(linesFor(piece), mostSteps));
      for (int i = 0; i <= steps; ++i) addPoint(piece.segment().pointAt(float(i) / float(steps)));
      for (uint32_t i = first + 1; i < given_.size(); ++i) sources_.push_back({i - 1, i});
    } else if (isUsable(piece)) {
      addPoint(piece.first()), addPoint(piece.last());
      curves_.push_back(weighted<Vec2d>(piece, [this](Vec3f p) { return flat(p); }));
      pieces_.push_back(&piece), curveEnds_.push_back({first, first + 1});
    } else {
      const std::span<const Vec3f> points(piece.points, piece.count);
      if (smoothing > 0 && !piece.isCurve())
        for (const Vec3f p : smoothed(points, contours_->plane, smoothing)) addPoint(p);
      else
        for (const Vec3f p : points) addPoint(p);
      for (uint32_t i = first + 1; i < given_.size(); ++i) sources_.push_back({i - 1, i});
    }
    if (last == none || piece.flags & ContourRecord::LoopStart || (isNear(last, start) && !isNear(last, first))) {
      if (last != none) bridges_.push_back({last, start});
      start = first;
    } else {
      bridges_.push_back({last, first});
    }
    last = uint32_t(given_.size()) - 1;
  }
  if (last != none) bridges_.push_back({last, start});
}

// Curves are cut until their chords can stand for them. Before, points in one place get one number.
bool RegionEdges::separate() {
  std::vector<uint32_t> places;
  arrangement_.placePoints(flat_, reach, places);
  const auto merged = [&](uint32_t i) { return arrangement_.given[places[i]]; };
  std::vector<StraightEdge> edges;
  edges.reserve(sources_.size() + bridges_.size());
  for (std::vector<Source>* sources : {&sources_, &bridges_})
    for (Source& s : *sources) s.from = merged(s.from), s.to = merged(s.to), edges.push_back({s.from, s.to});
  for (StraightEdge& ends : curveEnds_) ends = {merged(ends.from), merged(ends.to)};

  const size_t count = flat_.size();
  const std::optional<std::vector<CurveSpan>> spans = separateCurves(curves_, curveEnds_, edges, flat_);
  if (!spans) return false;
  given_.resize(flat_.size(), given_[0]);
  // Not every cut was made: the other points go where there is one.
  const std::vector<Vec2d> cuts(flat_.begin() + ptrdiff_t(count), flat_.end());
  std::fill(flat_.begin() + ptrdiff_t(count), flat_.end(), flat_[0]);
  for (const CurveSpan& span : *spans) {
    if (span.to >= count) {
      const WeightedCurve<Vec3d> part = solidPart({span.curve, 0, span.end});
      given_[span.to] = to<float>(part.point(part.degree)), flat_[span.to] = cuts[span.to - count];
    }
    sources_.push_back({span.from, span.to, span.flat ? none : span.curve, span.start, span.end});
  }
  return true;
}

// How far along its source a point of the arrangement lies, from 0 to 1.
double RegionEdges::along(const Source& source, uint32_t place) const {
  const GridPoint p = arrangement_.points[place];
  const Vec2d from = flat_[source.from], chord = flat_[source.to] - from, d = Vec2d{double(p.x), double(p.y)} - from;
  const double size = dot(chord, chord), t = size > 0 ? dot(d, chord) / size : 0;
  const double near = 3 / std::max(std::sqrt(size), 6.0);  // points are joined over up to 2.2 squares
  return t < near ? 0 : t > 1 - near ? 1 : t;
}

// Where edges cross, the point lies on one of them.
void RegionEdges::locatePoints() {
  points_.resize(arrangement_.points.size());
  for (uint32_t i = 0; i < points_.size(); ++i)
    if (arrangement_.given[i] != none) points_[i] = given_[arrangement_.given[i]];
  for (const ArrangedEdge& e : arrangement_.edges)
    for (const uint32_t p : {e.left, e.right})
      if (arrangement_.given[p] == none) {
        const Source& source = sources_[e.source];
        const Vec3d a = to<double>(given_[source.from]), b = to<double>(given_[source.to]);
        points_[p] = to<float>(a + (b - a) * along(source, p));
      }
}

CurvePart RegionEdges::curvePart(const RegionLoop::Step& s) const {
  const Source& source = sources_[arrangement_.edges[s.edge].source];
  // A chord that was cut: the curve is cut across the same place.
  const auto parameter = [&](uint32_t place) {
    const double t = along(source, place);
    if (t == 0 || t == 1) return t == 0 ? source.start : source.end;
    const Vec2d from = flat_[source.from], chord = flat_[source.to] - from;
    double low = source.start, high = source.end;
    for (int i = 0; i < 40; ++i) {
      const double middle = (low + high) / 2;
      (dot(curves_[source.curve].pointAt(middle) - from, chord) < t * dot(chord, chord) ? low : high) = middle;
    }
    return low;
  };
  return {source.curve, parameter(startOf(s)), parameter(endOf(s))};
}

WeightedCurve<Vec3d> RegionEdges::solidPart(const CurvePart& part) const {
  WeightedCurve<Vec3d> curve = weighted<Vec3d>(*pieces_[part.curve], [](Vec3f p) { return to<double>(p); });
  curve.take(part.start, part.end);
  return curve;
}

PlaneCurve RegionEdges::flatPart(const CurvePart& part) const {
  PlaneCurve curve = curves_[part.curve];
  curve.take(part.start, part.end);
  return curve;
}
