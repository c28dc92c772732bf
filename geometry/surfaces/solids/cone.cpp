#include "geometry/surfaces/solids/cone.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/arcs.h"
#include "base/clip_params.h"
#include "display/display_context.h"
#include "displaylist/builder.h"
#include "draw/draw_context.h"
#include "draw/pixel_margin.h"
#include "draw/project.h"
#include "geometry/shapes/ellipse.h"
#include "geometry/surfaces/solids/near_part.h"
#include "geometry/surfaces/solids/ring_band.h"
#include "geometry/surfaces/surface_net.h"
#include "kernel/splines/bezier.h"
#include "paint/immediate.h"
#include "paint/ranges.h"
#include "rendara/solids.h"
#include "view/kept.h"

namespace {

Vec3d vec(const double* p) { return {p[0], p[1], p[2]}; }

// Around the part of a cone between two rings: square to the lines from one to the other. They lean to the smaller end.
Ring sideNormals(const Ring& first, const Ring& last, Vec3f axisA, Vec3f axisB, float growth) {
  const Vec3d a = to<double>(axisA), b = to<double>(axisB), along = to<double>(last.centre - first.centre);
  const Vec3d plane = cross(a, b);
  const bool flat = dot(along, along) < 1e-6 * double(growth) * growth * std::max(dot(a, a), dot(b, b));
  const double side = dot(plane, along) < 0 ? -1 : 1;
  Vec3d n[] = {plane * (-side * growth), cross(b, along) * side, cross(along, a) * side};
  if (flat) n[0] = plane * -side, n[1] = n[2] = {};
  const double size = std::sqrt(std::max(dot(n[0] + n[1], n[0] + n[1]), dot(n[0] + n[2], n[0] + n[2])));
  for (Vec3d& v : n) v = v * (size > 0 ? 1 / size : 1);
  return {to<float>(n[0]), to<float>(n[1]), to<float>(n[2]), std::max(first.segments, last.segments)};
}

// About how far the eye of a perspective view is from the side of a cone with these axes and radii.
float eyeToSide(const ConeSet& cone, Vec3f axisA, Vec3f axisB, const std::array<float, 2>& radius) {
  const Vec3d a = to<double>(axisA), b = to<double>(axisB), first = to<double>(cone.rings[0].centre),
              along = to<double>(cone.rings[1].centre) - first, plane = cross(a, b);
  const double area = length(plane), height = std::fabs(dot(plane, along)) / area, growth = radius[1] - radius[0];
  if (!(height > 0)) return 0;
  const double up = -dot(plane, first) / dot(plane, along), end = std::clamp(up, 0.0, 1.0);
  const Vec3d out = -first - along * up;  // from the axis
  const double wide = std::hypot(dot(cross(out, b), plane), dot(cross(a, out), plane)) / (area * area),
               gap = std::fabs(wide - (radius[0] + growth * end)) * std::min(length(a), length(b));
  return float(std::max(gap * height / std::hypot(height, growth), std::fabs(up - end) * height));
}

}  // namespace

bool ConeInput::isSound() const {
  for (const double* p : {axisA, axisB, centre1, centre2})
    if (!p || !isFinite(to<float>(vec(p)))) return false;
  return std::isfinite(float(radius1)) && std::isfinite(float(radius2));
}

// Both ends are points, or one and the same ring.
bool ConeInput::isNothing() const {
  const float r1 = std::fabs(float(radius1)), r2 = std::fabs(float(radius2)), least = (r1 + r2) * 1e-9f;
  const Vec3f along = to<float>(vec(centre2) - vec(centre1));
  return (r1 == 0 && r2 == 0) || (length(along) < least && std::fabs(r1 - r2) < least);
}

Cone::Cone(const OpenElementState& space, const ConeInput& input)
    : axisA(space.toLocalVector(vec(input.axisA))),
      axisB(space.toLocalVector(vec(input.axisB))),
      centre{space.toLocal(vec(input.centre1)), space.toLocal(vec(input.centre2))},
      radius{std::fabs(float(input.radius1)), std::fabs(float(input.radius2))},
      capped(input.capped) {}

void Cone::growRange(RangeRecord& range) const {
  for (size_t k = 0; k < 2; ++k) {
    const Vec3f a = axisA * radius[k], b = axisB * radius[k];
    const Vec3f corners[] = {centre[k] - a - b, centre[k] + a - b, centre[k] - a + b, centre[k] + a + b};
    range.growRange(4, corners);
  }
}

void Cone::releaseStorage(GenericPool& pool) { pool.free(this); }

void Cone::draw(RDDrawContext& context) {
  const Placement& placement = context.placement;
  const RDRenderState& view = *context.renderState;
  const Vec3f a = placement.rotation * axisA, b = placement.rotation * axisB;
  ConeSet set;
  // In doubles: what other elements join to an end has the same ring there.
  const auto toView = [&](Vec3f p) { return to<float>(placement.rotationD * to<double>(p) + placement.originView); };
  for (size_t k = 0; k < 2; ++k) set.rings[k] = {toView(centre[k]), a * radius[k], b * radius[k]};

  // The part of it that is seen decides how fine it is.
  std::array<Vec3f, 2> seen{set.rings[0].centre, set.rings[1].centre};
  uint32_t codes[2] = {};
  if (!context.insideView) {
    const float widest = std::max(reachOf(set.rings[0].a, set.rings[0].b), reachOf(set.rings[1].a, set.rings[1].b));
    const ViewMargin reach = ViewMargin{widest} + lineMargin(context);
    float distances[2][6];
    for (size_t k = 0; k < 2; ++k) codes[k] = viewBoxOutcode(view.planes, seen[k], distances[k], reach);
    if (codes[0] & codes[1]) return;
    const SegmentCut cut = cutSegment(codes[0], distances[0], codes[1], distances[1]);
    if (!cut) return;
    const Vec3f from = seen[0], to = seen[1];
    seen = {to + (from - to) * cut.a, from + (to - from) * cut.b};
  }
  // Larger ones are patches, whose corners are not those of what joins them, but which keep a texture straight.
  const float largest = context.fillTexture ? largestRing(view) : 5e4f;
  for (size_t k = 0; k < 2; ++k) {
    Ring ring = set.rings[k];
    ring.centre = seen[k];
    float pixels = projectedSize(context, ring);
    // An end beside the eye is not seen as large as that. One out of sight needs no corners of what joins it.
    if (!context.fillTexture && (codes[k] || !(pixels <= largest))) {
      const float most = projectedSize(context, -eyeToSide(set, a, b, radius), reachOf(ring.a, ring.b));
      pixels = codes[k] || !(most <= largest) ? std::min(pixels, most) : largest;
    }
    if (!(pixels <= largest)) return drawLarge(context);
    set.rings[k].segments = ringSegments(pixels);
  }
  if (set.rings[0].segments == 0 && set.rings[1].segments == 0) return;

  const SolidPass pass(context);
  if (!pass.parts.any()) return;
  const Ring normals = sideNormals(set.rings[0], set.rings[1], a, b, radius[1] - radius[0]);
  set.normals = &normals;
  set.unitNormals = haveLengthOne(normals);
  for (size_t k = 0; k < 2; ++k) set.caps[k] = capped && set.rings[k].segments;
  TextureLengths lengths(*context.fx);
  if (pass.textured && context.hasWorldSizeTexture()) {
    const auto& [first, last] = set.rings;
    const Vec3f along = last.centre - first.centre;
    float slant = 0;  // the sides of an oblique cone differ
    for (const Vec3f& out : {last.a - first.a, last.b - first.b, first.a - last.a, first.b - last.b})
      slant = std::max(slant, length(along + out));
    lengths.set({std::max(first.around(), last.around()), slant});
  }
  pass.draw(set);
}

// As a surface of patches, which is divided only where it is seen.
void Cone::drawLarge(RDDrawContext& context) const {
  drawLargeSide(context);
  if (capped) drawLargeCaps(context);
}

void Cone::drawLargeSide(RDDrawContext& context) const {
  const auto along = [&](double from, double to, std::array<RoundSolid::Control, 3>& out) {
    const auto mix = [](auto a, auto b, double t) { return a * (1 - t) + b * t; };
    for (size_t i = 0; i < 2; ++i) {
      const double t = i ? to : from;
      out[i] = {mix(::to<double>(centre[0]), ::to<double>(centre[1]), t), mix(double(radius[0]), double(radius[1]), t),
                1};
    }
  };
  const float length = std::hypot(::length(centre[1] - centre[0]), radius[1] - radius[0]);
  if (drawNearPart(context, {to<double>(axisA), to<double>(axisB), std::max(radius[0], radius[1]), length, 1, along}))
    return;
  const Vec3f origin = originOfPoints(centre[0], std::max({radius[0], radius[1], length}));
  std::array<Vec3f, 18> points;
  std::array<float, 18> weights;
  for (size_t k = 0; k < 2; ++k) {
    computeArcControlPoints(centre[k] - origin, axisA * radius[k], axisB * radius[k], 0.0f, float(2 * std::numbers::pi),
                            9, &points[9 * k], &weights[9 * k]);
    points[9 * k + 8] = points[9 * k];
  }
  SurfaceNet net;
  net.degree = {2, 1}, net.count = {9, 2};
  net.points = points.data(), net.weights = weights.data();
  net.origin = to<double>(origin);
  net.closed = {true, false};
  net.tolerance = boxToleranceSq(points);
  drawSurface(context, net);
}

void Cone::drawLargeCaps(RDDrawContext& context) const {
  const SurfaceParts parts = surfacePass(context);
  if (!parts.faces && !parts.cutEdges) return;
  // The sides have drawn the rims; what a clip leaves of a cap has edges of its own.
  FillDecision decision{.fill = parts.faces};
  if (parts.faces && parts.edges && context.displayContext->clipPathMode())
    decision.outline = true, decision.cutEdges = !(context.renderState->viewAttributes & ViewBit::NoCutEdges);
  const bool mirrored = isMirrored(context);
  for (size_t k = 0; k < 2; ++k) {
    if (radius[k] == 0) continue;
    const Vec3f a = axisA * radius[k], b = axisB * radius[k], inward = centre[1 - k] - centre[k];
    const Vec3f across = capAcross({centre[k], a, b}, mirrored ? -inward : inward);
    EllipseRegion cap(centre[k], across, a);
    if (dot(cap.normal, inward) > 0) cap.normal = -cap.normal;
    cap.endsSurface = true;
    parts.faces ? drawRegion(context, cap, decision) : fillRegion(context, cap, true, false);
  }
}

void rd_addCone(RDElement* element, const double* axisA, const double* axisB, const double* centre1,
                const double* centre2, double radius1, double radius2, int32_t capped) {
  OpenElementState* const builder = builderOf(element);
  const ConeInput input{axisA, axisB, centre1, centre2, radius1, radius2, capped != 0};
  if (addTo(builder) != AddTo::Element || !input.isSound()) return;
  builder->setOriginOnce(vec(centre1));
  if (input.isNothing()) return;
  const Cone cone(*builder, input);
  cone.growRange(*builder->head);
  builder->add<Cone>(cone);
}

void rdi_displayCone(RDView* view, const double* range, const double* axisA, const double* axisB, const double* centre1,
                     const double* centre2, double radius1, double radius2, int32_t capped) {
  const ConeInput input{axisA, axisB, centre1, centre2, radius1, radius2, capped != 0};
  if (!input.isSound() || input.isNothing()) return;
  OpenElementState space;
  space.setOrigin(vec(centre1));
  Cone cone(space, input);
  displayNow(
      view, {&PassSwitches::outline, &PassSwitches::fill},
      [&](RangeRecord& record) {
        const bool given = pointInRange3d(range, centre1);
        const Vec3d points[] = {space.origin, given ? vec(range) : Vec3d(), given ? vec(range + 3) : Vec3d()};
        record.setFromPoints3d(given ? 3 : 1, points);
        if (!given) cone.growRange(record);
      },
      [&](RDView& v) {
        rd_addCone(openImmediateElement3d(v), axisA, axisB, centre1, centre2, radius1, radius2, capped);
      },
      [&](RDView& v) {
        cone.draw(v.drawContext);
        return 1;
      },
      false);
}
