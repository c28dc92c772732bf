#include "geometry/surfaces/solids/sphere.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/arcs.h"
#include "displaylist/builder.h"
#include "draw/draw_context.h"
#include "draw/project.h"
#include "geometry/curves/curve_chain.h"
#include "geometry/surfaces/solids/near_part.h"
#include "geometry/surfaces/solids/ring_band.h"
#include "geometry/surfaces/surface_net.h"
#include "rendara/solids.h"

namespace {

constexpr double pi = std::numbers::pi;

Vec3d vec(const double* p) { return {p[0], p[1], p[2]}; }

struct Band {
  double start, sweep;
  bool turned;  // it lies on the other side of the axis
};

// Angles go all the way around, but half a turn makes a whole sphere: of a band across a pole the longer side counts.
Band bandOf(const double* startAngle, const double* sweepAngle) {
  double s = std::fmod(startAngle ? *startAngle / pi : 0, 2);
  if (s > 1) s -= 2;
  if (s < -1) s += 2;
  const double w = std::clamp(sweepAngle ? *sweepAngle / pi : 1, -2.0, 2.0);
  double low = std::min(s, s + w), high = std::max(s, s + w);
  const double shift = low < -2 ? 2 : high > 2 ? -2 : 0;
  low += shift, high += shift;
  if (low < 0 && high > 0) (high > -low ? low : high) = 0;
  if (high > 1) {
    if (1 - low <= high - 1)
      low = -1, high -= 2;
    else
      high = 1;
  }
  if (low < -1) {
    if (high + 1 <= -1 - low)
      low += 2, high = 1;
    else
      low = -1;
  }
  const double sign = low < 0 ? -pi : pi;
  if (w > 0) return {low * sign, (high - low) * sign, low < 0};
  return {high * sign, (low - high) * sign, low < 0};
}

bool isNear(float a, double b) { return std::fabs(a - b) < 4e-5; }

void drawArc(RDDrawContext& context, Vec3f centre, Vec3f a, Vec3f b, float start, float sweep) {
  std::array<Vec3f, 9> points;
  std::array<float, 9> weights;
  const bool closed = std::fabs(sweep) > float(2 * pi * 0.9999);
  const size_t n = closed ? 9 : 5;
  computeArcControlPoints(centre, a, b, start, sweep, n, points.data(), weights.data());
  if (closed) points[8] = points[0];
  drawCurveChain(context, {{}, n / 2, {n, points.data()}, weights.data(), closed});
}

}  // namespace

void Sphere::releaseStorage(GenericPool& pool) { pool.free(this); }

void Sphere::draw(RDDrawContext& context) {
  if (context.renderState->wireframeDisplay && drawOutline(context)) return;
  const Placement& placement = context.placement;
  const Vec3f x = placement.rotation * equatorX, y = placement.rotation * equatorY, z = placement.rotation * pole;
  const Vec3f middle = placement.toView(centre);
  if (!context.insideView && sidesBeyond(context, middle, x, y, z)) return;
  const float reach = reachOf(x, y, z);
  const float pixels = projectedSize(context, middle.z + std::hypot(x.z, y.z, z.z), reach);
  if (!context.fillTexture && pixels <= largestRing(*context.renderState))
    drawRings(context, pixels);
  else
    drawPatches(context);
}

// So that dashes go round a mirrored sphere as round any other.
Vec3f Sphere::unmirroredY(const RDDrawContext& context) const { return isMirrored(context) ? -equatorY : equatorY; }

// The circles that stand for it in wireframe display. Returns whether they are all of it.
bool Sphere::drawOutline(RDDrawContext& context) const {
  const float sweep = std::fabs(sweepAngle);
  const bool fromPole = isNear(startAngle, 0) || isNear(startAngle, pi);
  const bool whole = fromPole && isNear(sweep, pi);
  if (!whole && !((fromPole || isNear(startAngle, pi / 2)) && isNear(sweep, pi / 2))) return false;
  const bool drawn = surfacePass(context).edges;
  if (drawn)
    for (const Vec3f& side : {equatorX, unmirroredY(context)})
      drawArc(context, centre, side, pole, 2 * startAngle, 2 * sweepAngle);

  const float radius = length(equatorX);
  const bool round = context.placement.orthonormal && std::fabs(length(pole) - radius) < 2e-5f * radius &&
                     std::fabs(length(equatorY) - radius) < 2e-5f * radius;
  if (!whole || !round) return false;
  if (!drawn) return true;

  // What the eye sees as its border.
  const Mat3f& m = context.placement.rotation;
  Vec3d sight = to<double>(m[2]);
  double size = radius;
  if (context.renderState->def.perspective) {
    const Vec3d eye = (to<double>(transposed(m)) * -context.placement.originView) * (1 / dot(sight, sight));
    sight = eye - to<double>(centre);
    const double distance = length(sight);
    if (distance <= radius) return true;
    size *= distance / std::sqrt(distance * distance - size * size);
  }
  // It begins where the view says, not the element, whose transform may turn or mirror it.
  const Vec3d side = to<double>(m[0]), height = to<double>(m[1]);
  const double hand = dot(cross(side, height), to<double>(m[2])) < 0 ? -1 : 1;
  const Vec3d least = std::fabs(dot(normalized(sight), height)) < 0.9 ? height : side;
  const Vec3d across = normalized(cross(sight, least)) * hand, up = normalized(cross(sight, across)) * hand;
  drawArc(context, centre, to<float>(across * size), to<float>(up * size), 0, float(2 * pi));
  return true;
}

void Sphere::drawRings(RDDrawContext& context, float pixels) const {
  const SolidPass pass(context);
  if (!pass.parts.any()) return;
  const Placement& placement = context.placement;
  const Vec3f x = placement.rotation * equatorX, y = placement.rotation * unmirroredY(context),
              z = placement.rotation * pole;
  const Vec3f middle = placement.toView(centre);
  Vec3d normal[] = {cross(to<double>(y), to<double>(z)), cross(to<double>(z), to<double>(x)),
                    cross(to<double>(x), to<double>(y))};
  const double volume = dot(normal[0], to<double>(x)), size = (volume < 0 ? -1 : 1) * length(normal[2]);
  if (size != 0)
    for (Vec3d& n : normal) n = n * (1 / size);

  // An even number, for a whole one is widest in its middle.
  const size_t steps = pass.parts.needsFaces() ? (arcSegments(pixels, sweepAngle) + 1) / 2 * 2 : 1;
  const DrawMemory memory(context.drawMemory);
  Ring *const rings = memory->array<Ring>(steps + 1), *const normals = memory->array<Ring>(steps + 1);
  bool unit = true;
  for (size_t i = 0; i <= steps; ++i) {
    const double angle = startAngle + double(i) / double(steps) * sweepAngle;
    const float c = float(std::cos(angle)), s = float(std::sin(angle));
    Ring& ring = rings[i] = {middle + z * c, x * s, y * s};
    const float wide = projectedSize(context, ring);
    ring.segments = wide < 0.01f ? 0 : ringSegments(wide);
    normals[i] = {to<float>(normal[2] * double(c)), to<float>(normal[0] * double(s)), to<float>(normal[1] * double(s)),
                  ring.segments};
    unit = unit && haveLengthOne(normals[i]);
  }
  RingStack stack;
  stack.rings = {rings, steps + 1}, stack.normals = normals;
  stack.unitNormals = unit;
  pass.draw(stack);
}

void Sphere::drawPatches(RDDrawContext& context) const {
  const float sweep = std::fabs(sweepAngle);
  const auto along = [&](double from, double to, std::array<RoundSolid::Control, 3>& out) {
    const double corner = std::cos((to - from) / 2 * sweepAngle);
    for (size_t i = 0; i < 3; ++i) {
      const double angle = startAngle + (from + (to - from) * double(i) / 2) * sweepAngle,
                   scale = i == 1 ? 1 / corner : 1;
      out[i] = {::to<double>(centre) + ::to<double>(pole) * (std::cos(angle) * scale), std::sin(angle) * scale,
                1 / scale};
    }
  };
  const double length = sweep * reachOf(equatorX, equatorY, pole);
  if (drawNearPart(context, {to<double>(equatorX), to<double>(equatorY), 1, length, 2, along})) return;
  const size_t n = sweep > float(pi / 2) ? 5 : 3;
  std::array<Vec3f, 5> profile;
  std::array<float, 5> profileWeights;
  computeArcControlPoints<float>({}, {0, 0, 1}, {1, 0, 0}, startAngle, sweepAngle, n, profile.data(),
                                 profileWeights.data());
  for (Vec3f* end : {&profile[0], &profile[n - 1]})
    if (std::fabs(end->x) < 1e-6f) end->x = 0;  // a pole is a single point
  const Vec3f origin = originOfPoints(centre, reachOf(equatorX, equatorY)), middle = centre - origin;
  std::array<Vec3f, 45> points;
  std::array<float, 45> weights;
  constexpr float across[] = {1, 1, 0, -1, -1, -1, 0, 1, 1}, up[] = {0, 1, 1, 1, 0, -1, -1, -1, 0};
  for (size_t j = 0; j < 9; ++j)
    for (size_t i = 0; i < n; ++i) {
      points[j * n + i] = middle + pole * profile[i].z + (equatorX * across[j] + equatorY * up[j]) * profile[i].x;
      weights[j * n + i] = profileWeights[i] * (j % 2 ? float(std::numbers::sqrt2 / 2) : 1);
    }
  SurfaceNet net;
  net.degree = {2, 2}, net.count = {n, 9};
  net.points = points.data(), net.weights = weights.data();
  net.origin = to<double>(origin);
  net.closed = {false, true};
  net.tolerance = dot(equatorX, equatorX) * 4e-12f;
  drawSurface(context, net);
}

void rd_addSpheroid(RDElement* element, const double* axis, const double* side, const double* centre,
                    double polarRadius, double equatorialRadius, const double* startAngle, const double* sweepAngle) {
  OpenElementState* const builder = builderOf(element);
  if (addTo(builder) != AddTo::Element || !axis || !side || !centre) return;
  if ((startAngle && !std::isfinite(*startAngle)) || (sweepAngle && !std::isfinite(*sweepAngle))) return;
  const Band band = bandOf(startAngle, sweepAngle);
  const Vec3d up = normalized(vec(axis)), y = normalized(cross(up, vec(side) * (band.turned ? -1.0 : 1.0)));
  const Vec3d x = cross(y, up);
  const Vec3d axes[] = {x * equatorialRadius, y * equatorialRadius, up * polarRadius};
  for (const Vec3d& v : {vec(axis), vec(side), vec(centre), axes[0], axes[1], axes[2]})
    if (!isFinite(to<float>(v))) return;
  if (dot(y, y) == 0) return;

  builder->setOriginOnce(vec(centre));
  Sphere& sphere = *builder->add<Sphere>();
  sphere.centre = builder->toLocal(vec(centre));
  sphere.equatorX = builder->toLocalVector(axes[0]), sphere.equatorY = builder->toLocalVector(axes[1]);
  if (builder->mirrors()) sphere.equatorY = -sphere.equatorY;  // so that its surface still looks outwards
  sphere.pole = builder->toLocalVector(axes[2]);
  sphere.startAngle = float(band.start), sphere.sweepAngle = float(band.sweep);
  Vec3f reach;
  for (size_t k = 0; k < 3; ++k) reach[k] = std::hypot(sphere.equatorX[k], sphere.equatorY[k], sphere.pole[k]);
  const Vec3f corners[] = {sphere.centre - reach, sphere.centre + reach};
  builder->head->growRange(2, corners);
}

void rd_addSphere(RDElement* element, const double* axis, const double* side, const double* centre, double radius,
                  const double* startAngle, const double* sweepAngle) {
  rd_addSpheroid(element, axis, side, centre, radius, radius, startAngle, sweepAngle);
}
