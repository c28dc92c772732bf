#include "geometry/surfaces/solids/torus.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "displaylist/builder.h"
#include "draw/draw_context.h"
#include "draw/project.h"
#include "geometry/surfaces/solids/ring_band.h"
#include "paint/immediate.h"
#include "rendara/solids.h"
#include "view/kept.h"

namespace {

constexpr double almostWhole = 2 * std::numbers::pi * 0.99996;

Vec3d vec(const double* p) { return {p[0], p[1], p[2]}; }

bool isSound(const TorusInput& in) {
  for (const Vec3d& v : {in.profileA, in.profileB, in.profileCentre, in.pathA, in.pathB, in.pathCentre, in.axis})
    if (!isFinite(to<float>(v))) return false;
  return std::isfinite(float(in.sweep));
}

// The rings of a torus in view coordinates.
class TorusRings {
 public:
  TorusRings(const Placement& placement, const Torus& torus) : torus_(torus) {
    const Mat3f& m = placement.rotation;
    u_ = m * torus.pathU, v_ = m * torus.pathV, axis_ = m * torus.axis;
    sideU_ = m * torus.sideU, sideV_ = m * torus.sideV;
    centre_ = placement.toView(torus.centre);
    const Ring start = at(torus.startAngle);
    const Vec3f path = v_ * std::cos(torus.startAngle) - u_ * std::sin(torus.startAngle);
    outwards_ = dot(cross(start.a, start.b), path) < 0 ? -1 : 1;
  }

  // Around all of it.
  Ring outside() const {
    const auto reachOf = [](Vec3f p) { return std::hypot(p.x, p.z); };  // from the axis of the turn
    const float reach = torus_.radius + std::max(reachOf(torus_.profileU), reachOf(torus_.profileV));
    return {centre_, u_ * reach, v_ * reach};
  }
  // Around the profile, and along the middle of the path where that is widest.
  Vec2f lengths() const {
    const float wide = reachOf(u_, v_), high = length(axis_);
    const auto seen = [=](Vec3f p) { return Vec3f{p.x * wide, p.y * high, p.z * wide}; };
    const float middle = torus_.radius + (std::fabs(torus_.profileU.x) + std::fabs(torus_.profileV.x)) / 2;
    return {Ring{{}, seen(torus_.profileU), seen(torus_.profileV)}.around(),
            middle * wide * std::fabs(torus_.sweepAngle)};
  }
  Ring at(double angle) const {
    const float c = float(std::cos(angle)), s = float(std::sin(angle));
    const Vec3f radial = u_ * c + v_ * s, side = sideU_ * c + sideV_ * s;
    const auto turned = [&](Vec3f p) { return radial * p.x + axis_ * p.y + side * p.z; };
    return {centre_ + radial * torus_.radius, turned(torus_.profileU), turned(torus_.profileV)};
  }
  // Square to the surface at four points of a ring. They look outwards where the torus begins, and never turn over.
  Ring normals(const Ring& ring, double angle) const {
    const float c = float(std::cos(angle)), s = float(std::sin(angle));
    const Vec3f radial = v_ * c - u_ * s, side = sideV_ * c - sideU_ * s;
    const auto change = [&](Vec3f p) { return to<double>(radial * p.x + side * p.z); };
    const Vec3d a = to<double>(ring.a), b = to<double>(ring.b), path = to<double>(radial);
    const Vec3d changeA = change(torus_.profileU), changeB = change(torus_.profileV);
    // Where the surface meets the axis it does not move along.
    const double reach = torus_.radius + length(changeA) + length(changeB), least = 1e-8 * reach * reach;
    const auto at = [&](double x, double y) {
      const Vec3d along = path * double(torus_.radius) + changeA * x + changeB * y;
      const double way = dot(along, path) < 0 ? -outwards_ : outwards_;  // the other one beyond the axis
      return dot(along, along) > least ? cross(b * x - a * y, normalized(along)) * way
                                       : cross(b * x - a * y, normalized(path)) * outwards_;
    };
    const Vec3d n[] = {at(1, 0), at(0, 1), at(-1, 0), at(0, -1)};
    const double size = std::max(length(n[0]), length(n[1])), scale = size > 0 ? 1 / size : 1;
    return {to<float>((n[0] + n[1] + n[2] + n[3]) * (scale / 4)), to<float>((n[0] - n[2]) * (scale / 2)),
            to<float>((n[1] - n[3]) * (scale / 2)), ring.segments};
  }

 private:
  const Torus& torus_;
  Vec3f centre_, u_, v_, axis_, sideU_, sideV_;
  double outwards_;  // the sign of normals
};

}  // namespace

// In the host's coordinates, for an element that is stretched or sheared does the same to the torus.
bool Torus::set(const OpenElementState& space, const TorusInput& in) {
  const Vec3d normal = normalized(cross(in.pathA, in.pathB));
  if (dot(normal, normal) == 0) return false;
  Vec3d turn = normalized(in.axis);
  if (dot(turn, turn) == 0) turn = normal;
  const double rise = dot(turn, normal);
  if (std::fabs(rise) < 1e-6) return false;

  const Vec3d middle = in.pathCentre + turn * (dot(in.profileCentre - in.pathCentre, normal) / rise);
  const Vec3d out = in.profileCentre - middle;
  // Where the profile lies on the path, by its axes.
  const Vec3d u = normalized(in.pathA), v = normalized(in.pathB), square = cross(u, v);
  const double x = dot(cross(out, v), square) / dot(square, square);
  const double y = dot(cross(u, out), square) / dot(square, square);
  double a = length(in.pathA), b = length(in.pathB);
  const double angle = std::atan2(y * a, x * b), c = std::cos(angle), s = std::sin(angle);
  const double fit = std::hypot(x, y) / std::hypot(a * c, b * s);
  a *= fit, b *= fit;

  const double larger = std::max(a, b);
  const Vec3d unitU = u * (larger > 0 ? a / larger : 1), unitV = v * (larger > 0 ? b / larger : 1);
  const Vec3d radial = unitU * c + unitV * s, side = cross(normal, radial);
  const auto inFrame = [&](Vec3d p) {
    const double axial = dot(p, normal) / rise, scale = 1 / dot(radial, radial);
    const Vec3d flat = p - turn * axial;
    return to<float>(Vec3d{dot(flat, radial) * scale, axial, dot(flat, side) * scale});
  };
  centre = space.toLocal(middle), axis = space.toLocalVector(turn), radius = float(larger);
  pathU = space.toLocalVector(unitU), pathV = space.toLocalVector(unitV);
  sideU = space.toLocalVector(cross(normal, unitU)), sideV = space.toLocalVector(cross(normal, unitV));
  startAngle = float(angle), sweepAngle = float(std::clamp(in.sweep, -2 * std::numbers::pi, 2 * std::numbers::pi));
  profileU = inFrame(in.profileA), profileV = inFrame(in.profileB);
  const auto longest = [&](Vec3f p) {
    return std::fabs(rise) > 0.9999 ? length(p) : std::hypot(p.x, p.z) + std::fabs(p.y);
  };
  const double wide = std::hypot(longest(profileU), longest(profileV));
  const Vec3f ranges[] = {space.toLocalVector({wide, 0, 0}), space.toLocalVector({0, wide, 0}),
                          space.toLocalVector({0, 0, wide})};
  for (size_t k = 0; k < 3; ++k) reach[k] = std::hypot(ranges[0][k], ranges[1][k], ranges[2][k]);
  whole = std::fabs(in.sweep) > almostWhole;
  capped = in.capped && !whole;
  return isFinite(centre) && isFinite(profileU) && isFinite(profileV) && std::isfinite(radius);
}

void Torus::growRange(RangeRecord& range) const {
  const FloatBox path = arcControlBounds(centre, pathU * radius, pathV * radius, startAngle, sweepAngle);
  const Vec3f corners[] = {path.min - reach, path.max + reach};
  range.growRange(2, corners);
}

void Torus::releaseStorage(GenericPool& pool) { pool.free(this); }

void Torus::draw(RDDrawContext& context) {
  const SolidPass pass(context);
  if (!pass.parts.any()) return;
  const TorusRings torus(context.placement, *this);
  const float pixels = std::min(projectedSize(context, torus.outside()), float(1 << 24));
  if (!(pixels >= 0)) return;  // beyond all floats
  size_t steps = pass.parts.needsFaces() ? arcSegments(pixels, sweepAngle) : 1;
  const auto angleAt = [&](size_t i) { return startAngle + double(i) / double(steps) * sweepAngle; };

  // Steps between rings that lie outside the same side of the view are left out.
  const DrawMemory memory(context.drawMemory);
  uint32_t* const outside = context.insideView ? nullptr : memory->array<uint32_t>(steps + 1);
  const auto isHidden = [&](size_t step) {
    step %= steps;
    return outside && (outside[step] & outside[step + 1]);
  };
  // What surrounds the eye and everything else can be no finer than the picture shows.
  const RDRenderState& view = *context.renderState;
  const auto [w, h] = view.paintedExtent();
  constexpr size_t fewest = 16;  // segments of a ring
  const size_t most = std::min<size_t>(fewest * view.mostSplits() + w * h / 8, 100000);
  size_t seen = 0;
  for (;; steps = steps * (most / fewest) / seen) {
    for (size_t i = 0; outside && i <= steps; ++i) {
      const Ring ring = torus.at(angleAt(i));
      outside[i] = sidesBeyond(context, ring.centre, ring.a, ring.b);
    }
    seen = 0;
    for (size_t i = 0; i < steps; ++i) seen += !isHidden(i);
    if (seen <= most / fewest) break;
  }
  const size_t mostSegments = std::clamp<size_t>(most / std::max<size_t>(seen, 1), fewest, 500);

  // A whole turn has no end: it begins where it cannot be seen.
  size_t first = 0;
  while (whole && first < steps && !isHidden(first)) ++first;
  const bool closed = whole && first == steps;
  if (closed) first = 0;

  TextureLengths lengths(*context.fx);
  if (pass.textured && context.hasWorldSizeTexture()) lengths.set(torus.lengths());
  for (size_t begin = first, end; begin < first + steps; begin = end + 1) {
    for (end = begin; end < first + steps && !isHidden(end);) ++end;
    if (end == begin) continue;
    // Where the path begins the texture does, too: it ends on one ring, and begins on the same once more.
    const bool passesStart = pass.textured && begin < steps && end > steps;
    const size_t count = end - begin + 1 + passesStart;
    Ring *const rings = memory->array<Ring>(count), *const normals = memory->array<Ring>(count);
    float* const v = memory->array<float>(count);
    bool unit = true;
    for (size_t i = 0; i < count; ++i) {
      const bool again = begin + i > steps || begin == steps;
      const size_t step = begin + i - (passesStart && again);
      v[i] = float(step - (again ? steps : 0)) / float(steps);
      const double angle = angleAt(step);
      rings[i] = torus.at(angle);
      // The ends have as many as what is joined to them.
      const bool atEnd = !whole && (step == 0 || step == steps);
      const size_t segments = std::max<size_t>(ringSegments(projectedSize(context, rings[i])), 3);
      rings[i].segments = atEnd ? segments : std::min(segments, mostSegments);
      normals[i] = torus.normals(rings[i], angle);
      unit = unit && haveLengthOne(normals[i]);
    }
    RingStack stack;
    stack.rings = {rings, count}, stack.normals = normals, stack.v = v;
    stack.unitNormals = unit;
    stack.closed = closed;
    stack.caps[0] = capped && begin == 0, stack.caps[1] = capped && end == steps;
    pass.draw(stack);
  }
}

void rd_addTorus(RDElement* element, const double* profileAxisA, const double* profileAxisB,
                 const double* profileCentre, double profileRadiusA, double profileRadiusB, const double* pathAxisA,
                 const double* pathAxisB, const double* pathCentre, double pathRadiusA, double pathRadiusB,
                 const double* axis, double sweep, int32_t capped) {
  OpenElementState* const builder = builderOf(element);
  if (addTo(builder) != AddTo::Element) return;
  for (const double* p : {profileAxisA, profileAxisB, profileCentre, pathAxisA, pathAxisB, pathCentre})
    if (!p) return;
  const bool round = pathRadiusA == 0 || pathRadiusB == 0;  // the path is led through the profile anyway
  // Both sides of a flat profile would lie in one place, and show their edges there.
  const Vec3d a = vec(profileAxisA) * profileRadiusA, b = vec(profileAxisB) * profileRadiusB;
  const double least = 1e-4 * std::max(length(a), length(b));
  const auto wide = [=](Vec3d half, const double* along) {
    return length(half) < least ? normalized(vec(along)) * least : half;
  };
  const TorusInput input{wide(a, profileAxisA),
                         wide(b, profileAxisB),
                         vec(profileCentre),
                         vec(pathAxisA) * (round ? 1 : pathRadiusA),
                         vec(pathAxisB) * (round ? 1 : pathRadiusB),
                         vec(pathCentre),
                         axis ? vec(axis) : Vec3d(),
                         sweep,
                         capped != 0};
  if (!isSound(input)) return;
  builder->setOriginOnce(input.profileCentre);
  Torus torus;
  if (!torus.set(*builder, input)) return;
  torus.growRange(*builder->head);
  builder->add<Torus>(torus);
}

void rdi_displayTorus(RDView* view, const double*, const double* axisA, const double* axisB, const double* centre,
                      double pathRadius, double radius, double start, double sweep, int32_t capped) {
  if (!axisA || !axisB || !centre || !std::isfinite(start)) return;
  const Vec3d a = vec(axisA), b = vec(axisB), axis = cross(a, b);
  const Vec3d out = a * std::cos(start) + b * std::sin(start), inwards = -out, from = vec(centre) + out * pathRadius;
  const TorusInput input{inwards * radius, axis * radius, from, a, b, vec(centre), axis, sweep, capped != 0};
  if (!isSound(input)) return;
  OpenElementState space;
  space.setOrigin(vec(centre));
  Torus torus;
  if (!torus.set(space, input)) return;
  displayNow(
      view, {&PassSwitches::outline, &PassSwitches::fill},
      [&](RangeRecord& record) {
        record.setFromPoints3d(1, &space.origin);
        torus.growRange(record);
      },
      [&](RDView& v) {
        rd_addTorus(openImmediateElement3d(v), &inwards.x, &axis.x, &from.x, radius, radius, axisA, axisB, centre,
                    pathRadius, pathRadius, &axis.x, sweep, capped);
      },
      [&](RDView& v) {
        torus.draw(v.drawContext);
        return 1;
      },
      false);
}
