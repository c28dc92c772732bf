// Adds points, line strings, arcs, ellipses and splines to an open element.

#include <algorithm>
#include <cfloat>
#include <type_traits>
#include <vector>

#include "displaylist/builder.h"
#include "geometry/curves/conic_arc.h"
#include "geometry/curves/curve_elements.h"
#include "kernel/splines/bezier.h"
#include "kernel/splines/bspline.h"
#include "rendara/curves.h"

namespace {

// The host's points as vectors: two or three doubles each.
template <class In>
const In* as(const double* points) {
  return reinterpret_cast<const In*>(points);
}

template <class P>
bool fitsFloat(const P& p) {
  return std::isfinite(float(p.x)) && std::isfinite(float(p.y)) &&
         std::isfinite(float(Vec3d(PointArray::widened(p)).z));
}

// Fixes the element's origin; false when the point cannot be it.
template <class In>
bool startAt(OpenElementState& builder, const In& first) {
  if (!builder.originSet && !fitsFloat(first)) return false;
  builder.setOriginOnce(first);
  return true;
}

template <class In>
void addLineStrip(RDElement* element, int32_t count, const In* points) {
  OpenElementState* builder = builderOf(element);
  if (!builder || !points || count < 1) return;
  const In* const end = points + count;
  for (const In* first = points; first < end;) {
    const In* last = std::find_if(first, end, [](const In& p) { return p.x == DBL_MAX; });
    if (const size_t n = size_t(last - first); n >= 2) {
      if (!startAt(*builder, *first)) return;
      Wire& wire = *builder->add<Wire>();
      wire.count = uint32_t(n);
      wire.points = storePoints(*builder, n, first);
    }
    first = last + 1;
  }
}

template <class In>
void addPoints(RDElement* element, int32_t count, const In* points, const uint8_t* colors) {
  OpenElementState* builder = builderOf(element);
  if (!builder || count < 0 || (count > 0 && (!points || !startAt(*builder, *points)))) return;
  Points& set = *builder->add<Points>();
  set.count = uint32_t(count);
  set.points = storePoints(*builder, set.count, points);
  set.colors = copied(builder->cache->geometryPool, colors, 3 * size_t(set.count));
}

template <class Point>
void addArc(RDElement* element, const std::optional<ConicArc>& arc, int32_t fill) {
  OpenElementState* builder = builderOf(element);
  if (!builder || !arc) return;
  std::array<Point, 9> points;
  for (size_t i = 0; i < arc->pointCount; ++i) {
    points[i].x = arc->points[i].x, points[i].y = arc->points[i].y;
    if constexpr (std::is_same_v<Point, Vec3d>) points[i].z = arc->points[i].z;
  }
  if (!startAt(*builder, points[0])) return;
  const auto set = [&](auto& geometry) -> auto& {
    geometry.center = builder->toLocal(arc->center);
    geometry.axisA = builder->toLocalVector(arc->axisA), geometry.axisB = builder->toLocalVector(arc->axisB);
    geometry.oddWeight = float(arc->weights[1]);
    geometry.pointCount = uint16_t(arc->pointCount);
    geometry.points = storePoints(*builder, arc->pointCount, points.data());
    return geometry;
  };
  if (arc->whole) {
    set(*builder->add<FullEllipse>()).filled = int16_t(fill);
  } else {
    ArcEllipse& geometry = set(*builder->add<ArcEllipse>());
    geometry.startAngle = float(arc->start), geometry.sweepAngle = float(arc->sweep);
  }
}

double depthOf(RDElement* element) {
  const OpenElementState* builder = builderOf(element);
  return builder ? builder->depth : 0;
}

// Poles as a host gives them, with what must hold before they are read.
template <class In>
struct Poles {
  const In* points;
  const double* weights;
  bool homogeneous;

  Poles(const double* p, const double* w, int32_t multiplied)
      : points(as<In>(p)), weights(w), homogeneous(w && multiplied) {}

  bool areSound(size_t n) const {
    return points && std::all_of(points, points + n, [](const In& p) { return fitsFloat(p); }) &&
           (!weights || std::all_of(weights, weights + n,
                                    [&](double w) { return std::isfinite(float(w)) && !(homogeneous && w == 0); }));
  }
  In first() const { return homogeneous ? points[0] * (1 / weights[0]) : points[0]; }
  template <class Out>
  void toLocal(const OpenElementState& builder, size_t n, Out* out) const {
    if (homogeneous)
      builder.toLocal(n, points, weights, out);
    else
      builder.toLocal(n, points, out);
  }
};

// Makes a spline of n poles in the element's own kind of array, which `write` fills.
template <class In, class Write>
Spline& addSpline(OpenElementState& builder, size_t n, size_t degree, Write write) {
  Spline& spline = *builder.add<Spline>();
  spline.poleCount = uint32_t(n);
  spline.segmentCount = uint32_t((n - 1) / degree);
  spline.points = storePoints<In>(builder, n, write);
  return spline;
}

template <class In>
void addBSpline(RDElement* element, int32_t order, int32_t closure, int32_t poleCount, int32_t knotCount,
                const Poles<In>& poles, const double* knots) {
  OpenElementState* builder = builderOf(element);
  const size_t n = size_t(std::max(poleCount, 0));
  const bool interpolates = order == -4;
  if (!builder || n < 2 || (!interpolates && (order < 2 || size_t(order) > maxSplineDegree + 1))) return;
  const size_t degree = interpolates ? 3 : size_t(order) - 1;
  if (interpolates ? n < 6 : n < (closure ? std::max(degree, size_t(2)) : degree + 1)) return;
  if (!poles.areSound(n) || !startAt(*builder, poles.first())) return;

  if (order == 2) {
    const size_t closing = closure > 1;
    addSpline<In>(*builder, n + closing, 1, [&](auto* out) {
      poles.toLocal(*builder, n, out);
      if (closing) out[n] = out[0];
    });
  } else if (interpolates) {
    addSpline<In>(*builder, interpolatingBezierSize(n), 3, [&](auto* out) {
      if constexpr (requires { buildInterpolatingBezier(*builder, n, poles.points, out); })
        buildInterpolatingBezier(*builder, n, poles.points, out);
    });
  } else {
    std::vector<Vec3f> local(n);
    poles.toLocal(*builder, n, local.data());
    std::vector<float> weights;
    if (poles.weights) weights.assign(poles.weights, poles.weights + n);
    const std::span<const double> given =
        knots && knotCount > 0 ? std::span(knots, size_t(knotCount)) : std::span<const double>();
    const BezierChain chain = toBezier(degree, closure, std::move(local), std::move(weights), given);
    if (chain.points.size() <= degree) return;
    Spline& spline = addSpline<In>(*builder, chain.points.size(), degree, [&](auto* out) {
      for (const Vec3f p : chain.points) {
        out->x = p.x, out->y = p.y;
        if constexpr (requires { out->z; }) out->z = p.z;
        ++out;
      }
    });
    if (chain.weights.empty()) return;
    spline.weights = builder->cache->geometryPool.array<float>(chain.weights.size());
    std::ranges::copy(chain.weights, spline.weights);
  }
}

// The pole argument may be short of the last pole that is read.
template <class In>
void addBezier(RDElement* element, int32_t order, int32_t poleArgument, const Poles<In>& poles) {
  OpenElementState* builder = builderOf(element);
  if (!builder || order < 2 || size_t(order) > maxSplineDegree + 1 || poleArgument < order - 1) return;
  const size_t degree = size_t(order) - 1, n = size_t(poleArgument) / degree * degree + 1;
  if (!poles.areSound(n) || !startAt(*builder, poles.first())) return;
  Spline& spline = addSpline<In>(*builder, n, degree, [&](auto* out) { poles.toLocal(*builder, n, out); });
  if (!poles.weights) return;
  spline.weights = builder->cache->geometryPool.array<float>(n);
  std::copy_n(poles.weights, n, spline.weights);
}

}  // namespace

void rd_addLineStrip(RDElement* element, int32_t count, const double* points) {
  addLineStrip(element, count, as<Vec3d>(points));
}
void rd_addLineStrip2d(RDElement* element, int32_t count, const double* points) {
  addLineStrip(element, count, as<Vec2d>(points));
}
void rd_addPoints(RDElement* element, int32_t count, const double* points, const uint8_t* colors) {
  addPoints(element, count, as<Vec3d>(points), colors);
}
void rd_addPoints2d(RDElement* element, int32_t count, const double* points, const uint8_t* colors) {
  addPoints(element, count, as<Vec2d>(points), colors);
}
void rd_addPointStrip(RDElement* element, int32_t count, const double* points) {
  rd_addPoints(element, count, points, nullptr);
}
void rd_addPointStrip2d(RDElement* element, int32_t count, const double* points) {
  rd_addPoints2d(element, count, points, nullptr);
}

void rd_addArcEllipse(RDElement* element, const double* center, const double* quaternion, const double* xDir,
                      const double* yDir, double rx, double ry, const double* start, const double* sweep,
                      int32_t fill) {
  addArc<Vec3d>(element, makeConicArc(center, quaternion, xDir, yDir, rx, ry, start, sweep), fill);
}
void rd_addArcEllipse2d(RDElement* element, const double* center, const double* rotation, const double* xDir, double rx,
                        double ry, const double* start, const double* sweep, int32_t fill) {
  addArc<Vec2d>(element, makeConicArc2d(center, depthOf(element), rotation, xDir, rx, ry, start, sweep), fill);
}
void rd_addArc(RDElement* element, const double* center, const double* xDir, const double* yDir, double rx, double ry,
               double start, double sweep) {
  rd_addArcEllipse(element, center, nullptr, xDir, yDir, rx, ry, &start, &sweep, 0);
}
void rd_addArc2d(RDElement* element, const double* center, const double* xDir, double rx, double ry, double start,
                 double sweep) {
  rd_addArcEllipse2d(element, center, nullptr, xDir, rx, ry, &start, &sweep, 0);
}
void rd_addArcQ(RDElement* element, const double* center, const double* quaternion, double rx, double ry, double start,
                double sweep) {
  rd_addArcEllipse(element, center, quaternion, nullptr, nullptr, rx, ry, &start, &sweep, 0);
}
void rd_addArcR(RDElement* element, const double* center, const double* rotation, double rx, double ry, double start,
                double sweep) {
  if (rotation) rd_addArcEllipse(element, center, nullptr, rotation, rotation + 3, rx, ry, &start, &sweep, 0);
}
void rd_addArcR2d(RDElement* element, const double* center, double angle, double rx, double ry, double start,
                  double sweep) {
  rd_addArcEllipse2d(element, center, &angle, nullptr, rx, ry, &start, &sweep, 0);
}
void rd_addCircle(RDElement* element, const double* center, const double* normal, double radius, int32_t fill) {
  if (!normal) return;
  const Vec3f n = to<float>(Vec3d{normal[0], normal[1], normal[2]});
  const float x = std::abs(n.x), y = std::abs(n.y), z = std::abs(n.z);
  const Vec3f ex{1, 0, 0}, ey{0, 1, 0}, ez{0, 0, 1}, e = y > x ? (z > x ? ex : ez) : (z > y ? ey : ez);
  const Vec3f u = normalized(cross(e, n));
  const Vec3d xDir = to<double>(u), yDir = to<double>(normalized(cross(n, u)));
  rd_addArcEllipse(element, center, nullptr, &xDir.x, &yDir.x, radius, radius, nullptr, nullptr, fill);
}
void rd_addCircle2d(RDElement* element, const double* center, double radius, int32_t fill) {
  const double angle = 0;
  rd_addArcEllipse2d(element, center, &angle, nullptr, radius, radius, nullptr, nullptr, fill);
}
void rd_addEllipseQ(RDElement* element, const double* center, const double* quaternion, double rx, double ry,
                    int32_t fill) {
  rd_addArcEllipse(element, center, quaternion, nullptr, nullptr, rx, ry, nullptr, nullptr, fill);
}
void rd_addEllipseR(RDElement* element, const double* center, const double* rotation, double rx, double ry,
                    int32_t fill) {
  if (rotation) rd_addArcEllipse(element, center, nullptr, rotation, rotation + 3, rx, ry, nullptr, nullptr, fill);
}
void rd_addEllipseR2d(RDElement* element, const double* center, double angle, double rx, double ry, int32_t fill) {
  rd_addArcEllipse2d(element, center, &angle, nullptr, rx, ry, nullptr, nullptr, fill);
}

void rd_addBSpline(RDElement* element, int32_t order, int32_t closure, int32_t poleCount, int32_t knotCount,
                   const double* poles, const double* weights, int32_t homogeneous, const double* knots) {
  addBSpline<Vec3d>(element, order, closure, poleCount, knotCount, {poles, weights, homogeneous}, knots);
}
void rd_addBSpline2d(RDElement* element, int32_t order, int32_t closure, int32_t poleCount, int32_t knotCount,
                     const double* poles, const double* weights, int32_t homogeneous, const double* knots) {
  addBSpline<Vec2d>(element, order, closure, poleCount, knotCount, {poles, weights, homogeneous}, knots);
}
void rd_addBezier(RDElement* element, int32_t order, int32_t poleCount, const double* poles, const double* weights,
                  int32_t homogeneous) {
  addBezier<Vec3d>(element, order, poleCount, {poles, weights, homogeneous});
}
void rd_addBezier2d(RDElement* element, int32_t order, int32_t poleCount, const double* poles, const double* weights,
                    int32_t homogeneous) {
  addBezier<Vec2d>(element, order, poleCount, {poles, weights, homogeneous});
}
