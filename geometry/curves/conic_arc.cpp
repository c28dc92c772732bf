#include "geometry/curves/conic_arc.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/arcs.h"
#include "displaylist/builder.h"
#include "draw/draw_context.h"
#include "geometry/surfaces/solids/ring_band.h"

namespace {

constexpr double fullTurn = 2 * std::numbers::pi;

std::optional<ConicArc> complete(const ArcRecord& given, const double* start, const double* sweep) {
  ConicArc arc{given, {}, {}};
  arc.axisA = given.xAxis * given.xRadius, arc.axisB = given.yAxis * given.yRadius;
  arc.start = start ? *start : 0;
  arc.whole = !sweep;
  arc.sweep = sweep ? std::clamp(*sweep, -fullTurn, fullTurn) : fullTurn;
  if (!isFinite(to<float>(arc.centre)) || !isFinite(to<float>(arc.axisA)) || !isFinite(to<float>(arc.axisB)) ||
      !std::isfinite(arc.start) || !std::isfinite(arc.sweep))
    return {};
  const size_t pieces = std::min(1 + size_t(std::abs(arc.sweep) * 3 / fullTurn), size_t(4));
  arc.pointCount = 2 * pieces + 1;
  computeArcControlPoints(arc.centre, arc.axisA, arc.axisB, arc.start, arc.sweep, arc.pointCount, arc.points.data(),
                          arc.weights.data());
  if (std::abs(arc.sweep) == fullTurn) arc.points[arc.pointCount - 1] = arc.points[0];  // to the last bit
  return arc;
}

}  // namespace

std::optional<ConicArc> makeConicArc(const ArcRecord& arc) { return complete(arc, &arc.start, &arc.sweep); }

std::optional<ConicArc> makeConicArc(const double* center, const double* quaternion, const double* xDir,
                                     const double* yDir, double rx, double ry, const double* start,
                                     const double* sweep) {
  if (!center || (!quaternion && (!xDir || !yDir))) return {};
  Mat3d axes;
  if (quaternion)
    axes = quaternionToAxes(quaternion);
  else
    axes[0] = {xDir[0], xDir[1], xDir[2]}, axes[1] = {yDir[0], yDir[1], yDir[2]};
  return complete({{center[0], center[1], center[2]}, axes[0], axes[1], rx, ry}, start, sweep);
}

std::optional<ConicArc> makeConicArc2d(const double* center, double depth, const double* rotation, const double* xDir,
                                       double rx, double ry, const double* start, const double* sweep) {
  if (!center || (!rotation && !xDir)) return {};
  const Vec3d x = rotation ? Vec3d{std::cos(*rotation), std::sin(*rotation), 0} : Vec3d{xDir[0], xDir[1], 0};
  return complete({{center[0], center[1], depth}, x, {-x.y, x.x, 0}, rx, ry}, start, sweep);
}

Ring ellipseRing(const RDDrawContext& context, Vec3f center, Vec3f axisA, Vec3f axisB, bool filled) {
  const Placement& placement = context.placement;
  Ring ring{placement.toView(center), placement.rotation * axisA, placement.rotation * axisB};
  const float pixels = projectedSize(context, ring) * (filled || context.renderState->smoothLines ? 2 : 1);
  ring.segments = size_t(std::min(cornersOfTurn(pixels), 4e3));
  return ring;
}

void startAt(Ring& ring, double angle) {
  if (angle == 0) return;
  const float c = float(std::cos(angle)), s = float(std::sin(angle));
  const Vec3f a = ring.a, b = ring.b;
  ring.a = a * c + b * s, ring.b = b * c - a * s;
}

Ring arcRing(const RDDrawContext& context, Vec3f center, Vec3f axisA, Vec3f axisB, double start, double sweep) {
  Ring ring = ellipseRing(context, center, axisA, axisB, false);
  startAt(ring, start);
  ring.segments = size_t(std::max(double(ring.segments) * std::abs(sweep) / fullTurn + 0.5, 1.0));
  ring.sweep = sweep;
  return ring;
}
