#include "geometry/surfaces/sweeps/recognise.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "displaylist/builder.h"
#include "geometry/curves/conic_arc.h"
#include "geometry/surfaces/sweeps/sweep_state.h"

namespace {

constexpr double pi = std::numbers::pi, nearly = SweepState::almostOne;

bool areEqual(double a, double b) { return std::min(a, b) >= std::max(a, b) * nearly; }
bool areSquare(Vec3d a, Vec3d b) { return std::abs(dot(a, b)) <= 0.009 * length(a) * length(b); }
Vec3d across(Vec3d v, Vec3d axis) { return v - axis * dot(v, axis); }

struct Arc {
  Vec3d a, b;  // half axes
  double start, sweep;

  explicit Arc(const ArcRecord& r) : a(r.xAxis * r.xRadius), b(r.yAxis * r.yRadius), start(r.start), sweep(r.sweep) {}
  bool isWhole() const { return std::abs(sweep) > 2 * pi * nearly; }
  bool isRound() const { return areEqual(length(a), length(b)) && areSquare(a, b); }
};

size_t pieceCount(const ArcRecord& arc) {
  const auto conic = makeConicArc(arc);
  return conic ? conic->pointCount / 2 : 0;
}

// Whether one arc is all that was given, but for a line that joins its ends.
bool isOneArc(const RegionTessellator& contours, bool& hasChord) {
  const ContourList& pieces = contours.contours;
  if (!contours.loopArc || contours.loopCount > 1) return false;
  const size_t n = pieceCount(*contours.loopArc);
  hasChord = pieces.size() == n + 1 && !pieces.back().arcMark && pieces.back().count == 2;
  return (pieces.size() == n || hasChord) &&
         std::all_of(pieces.begin(), pieces.begin() + ptrdiff_t(n), [](const ContourRecord& c) { return c.arcMark; });
}

// As an arc between poles that lie on the axis.
std::optional<SweptSphere> sphereOf(const ArcRecord& record, const SweepState& sweep, Vec3d axis) {
  const Arc arc(record);
  const double a = length(arc.a), b = length(arc.b), larger = std::max(a, b);
  const Vec3d x = normalized(arc.a), y = normalized(arc.b);
  const double alongX = dot(axis, x), alongY = dot(axis, y);
  const bool inPlane = std::hypot(alongX, alongY) >= nearly && areSquare(x, y);
  const bool upright = arc.isRound() || std::max(std::abs(alongX), std::abs(alongY)) >= nearly;
  if (!inPlane || !upright || !(length(across(sweep.centre - record.centre, axis)) <= 1e-6 * larger)) return {};
  double pole = std::atan2(alongY, alongX);
  if (!arc.isRound()) pole = std::round(pole / (pi / 2)) * (pi / 2);
  const bool isX = std::abs(alongX) >= std::abs(alongY);
  return SweptSphere{x * std::cos(pole) + y * std::sin(pole),
                     y * std::cos(pole) - x * std::sin(pole),
                     record.centre,
                     isX ? a : b,
                     isX ? b : a,
                     arc.start - pole,
                     arc.sweep};
}

std::optional<Vec3d> toHost(const OpenElementState& builder, Vec3f p) {
  if (!builder.hasPlacement) return to<double>(p) + builder.origin;
  const Mat3d& m = builder.placement;
  const Mat3d inverse{{cross(m[1], m[2]), cross(m[2], m[0]), cross(m[0], m[1])}};
  const double volume = dot(m[0], inverse[0]);
  if (!(volume * volume > 0)) return {};
  return transposed(inverse) * (to<double>(p) - builder.placementOffset) * (1 / volume);
}

// A line that lies in a plane with the axis.
std::optional<SweptCone> coneOf(const OpenElementState& builder, const SweepState& sweep, Vec3d axis) {
  const ContourList& pieces = builder.tessellator->contours;
  if (pieces.size() != 1 || pieces[0].count != 2) return {};
  const auto p0 = toHost(builder, pieces[0].first()), p1 = toHost(builder, pieces[0].last());
  if (!p0 || !p1) return {};
  const Vec3d r0 = across(*p0 - sweep.centre, axis), r1 = across(*p1 - sweep.centre, axis);
  if (length(r0) * nearly * length(r1) > dot(r0, r1)) return {};
  const Vec3d out = normalized(length(r0) < length(r1) ? r1 : r0);
  return SweptCone{out, cross(axis, out), *p0 - r0, *p1 - r1, length(r0), length(r1)};
}

}  // namespace

SweptSolid recogniseProjection(const RegionTessellator& contours) {
  if (contours.loopCount != 2 || !contours.firstLoopArc || !contours.loopArc) return {};
  const ArcRecord &first = *contours.firstLoopArc, &last = *contours.loopArc;
  const Arc a(first), b(last);
  const bool whole = a.isWhole() && b.isWhole() && contours.contours.size() == pieceCount(first) + pieceCount(last) &&
                     std::ranges::all_of(contours.contours, [](const ContourRecord& c) { return c.arcMark; });
  const auto isAlike = [](Vec3d u, Vec3d v) { return dot(normalized(u), normalized(v)) >= nearly; };
  if (!whole || !a.isRound() || !b.isRound() || !isAlike(a.a, b.a) || !isAlike(a.b, b.b)) return {};
  return SweptCone{normalized(a.a), normalized(a.b), first.centre, last.centre, length(a.a), length(b.a)};
}

SweptSolid recogniseRevolution(const OpenElementState& builder, const SweepState& sweep) {
  const RegionTessellator& contours = *builder.tessellator;
  const Vec3d axis = normalized(sweep.axis), pathA = sweep.xAxis * sweep.xRadius, pathB = sweep.yAxis * sweep.yRadius;
  const bool round = std::abs(length(pathA) - length(pathB)) <= 1e-6 * length(pathA) && areSquare(pathA, pathB) &&
                     areSquare(pathA, axis) && areSquare(pathB, axis);
  bool hasChord = false;
  const bool oneArc = isOneArc(contours, hasChord);
  const auto sphere = oneArc && round ? sphereOf(*contours.loopArc, sweep, axis) : std::nullopt;
  if (oneArc && !hasChord && Arc(*contours.loopArc).isWhole()) {
    // Half a turn of a circle around its own middle is a whole sphere.
    if (!sphere) return SweptTorus{*contours.loopArc};
    if (std::abs(sweep.angle) > pi * nearly) return *sphere;
  }
  if (!sweep.isWholeTurn() || !round) return {};
  if (const auto cone = coneOf(builder, sweep, axis)) return *cone;
  // The line between the ends counts only where it is not the axis.
  const auto isPole = [](double angle) { return std::abs(std::sin(angle)) < 1e-4; };
  if (sphere && (!hasChord || (isPole(sphere->start) && isPole(sphere->start + sphere->sweep)))) return *sphere;
  return {};
}
