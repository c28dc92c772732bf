// Adds points, line strings, arcs, ellipses and splines to an open element.

#include <algorithm>
#include <cfloat>
#include <type_traits>
#include <vector>

#include "displaylist/builder.h"
#include "geometry/curves/collect.h"
#include "geometry/curves/conic_arc.h"
#include "geometry/curves/curve_elements.h"
#include "geometry/curves/outline_repair.h"
#include "geometry/shapes/complex_shape.h"
#include "geometry/shapes/ellipse.h"
#include "kernel/splines/bezier.h"
#include "kernel/splines/bspline.h"
#include "rendara/curves.h"
#include "rendara/shapes.h"
#include "system/settings.h"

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

// A break in what is collected: a string ends and another one begins, else the next piece begins a loop.
void interrupt(RDElement* element) {
  const OpenConstruct& construct = element->builder->construct;
  if (construct.depth != 1 || construct.mode != OpenConstruct::Mode::String) return rd_addDisconnect(element);
  rd_endComplex(element);
  rd_beginComplexString(element);
}

template <class In>
void addLineStrip(RDElement* element, int32_t count, const In* points) {
  OpenElementState* builder = builderOf(element);
  const AddTo to = addTo(builder);
  if (to == AddTo::Nothing || !points || count < 1) return;
  const In* const end = points + count;
  for (const In* first = points; first < end;) {
    const In* last = std::find_if(first, end, [](const In& p) { return p.x == DBL_MAX; });
    if (const size_t n = size_t(last - first); n >= 2) {
      if (!startAt(*builder, *first)) return;
      if (to == AddTo::Contours) {
        collect(*builder, 1, localPoints(*builder, n, first));
      } else {
        Wire& wire = *builder->add<Wire>();
        wire.count = uint32_t(n);
        wire.points = storePoints(*builder, n, first);
      }
    }
    if (to == AddTo::Contours && last < end) interrupt(element);
    first = last + 1;
  }
}

template <class In>
void addPoints(RDElement* element, int32_t count, const In* points, const uint8_t* colors) {
  OpenElementState* builder = builderOf(element);
  if (addTo(builder) != AddTo::Element || count < 0) return;
  if (count > 0 && (!points || !startAt(*builder, *points))) return;
  Points& set = *builder->add<Points>();
  set.count = uint32_t(count);
  set.points = storePoints(*builder, set.count, points);
  set.colors = copied(builder->cache->geometryPool, colors, 3 * size_t(set.count));
}

// The element's kind of points from those of an arc.
template <class Point>
std::array<Point, 10> pointsOf(const ConicArc& arc) {
  std::array<Point, 10> points;
  for (size_t i = 0; i < arc.pointCount; ++i) {
    points[i].x = arc.points[i].x, points[i].y = arc.points[i].y;
    if constexpr (std::is_same_v<Point, Vec3d>) points[i].z = arc.points[i].z;
  }
  return points;
}

// An arc that goes on where the last one ended becomes part of it.
template <class Point>
void collectArc(OpenElementState& builder, ConicArc arc) {
  RegionTessellator& contours = *builder.tessellator;
  if (contours.continuesArc(arc)) {
    ArcRecord all = contours.lastArc();
    all.sweep += arc.sweep;
    arc = *makeConicArc(all);
    contours.extendArc(arc.sweep);
  }
  std::array<float, 9> weights;
  std::ranges::copy(arc.weights, weights.begin());
  collect(builder, 2, localPoints(builder, arc.pointCount, pointsOf<Point>(arc).data()), weights.data());
}

// The area between an arc and its chord.
template <class Point>
void addFilledArc(OpenElementState& builder, const ConicArc& arc, std::array<Point, 10> points) {
  GenericPool& pool = builder.cache->geometryPool;
  const Vec3f axisA = builder.toLocalVector(arc.axisA), axisB = builder.toLocalVector(arc.axisB);
  const ArcRegion area(builder.toLocal(arc.centre), axisA, axisB, {}, arc.pointCount, float(arc.weights[1]),
                       arc.sweep < 0, true);
  Region& region = builder.add<ComplexShape>()->region;
  region = copied(pool, area);
  region.fill = 1;
  points[arc.pointCount] = points[0];
  region.points = storePoints(builder, region.count, points.data());
}

template <class Point>
void addArc(RDElement* element, const std::optional<ConicArc>& arc, int32_t fill) {
  OpenElementState* builder = builderOf(element);
  const AddTo to = addTo(builder);
  if (to == AddTo::Nothing || !arc) return;
  const std::array<Point, 10> points = pointsOf<Point>(*arc);
  if (!startAt(*builder, points[0])) return;
  if (to == AddTo::Contours) return collectArc<Point>(*builder, *arc);
  const auto set = [&](auto& geometry) -> auto& {
    geometry.center = builder->toLocal(arc->centre);
    geometry.axisA = builder->toLocalVector(arc->axisA), geometry.axisB = builder->toLocalVector(arc->axisB);
    geometry.startAngle = float(arc->start), geometry.oddWeight = float(arc->weights[1]);
    geometry.pointCount = uint16_t(arc->pointCount);
    geometry.points = storePoints(*builder, arc->pointCount, points.data());
    return geometry;
  };
  if (arc->whole) {
    set(*builder->add<FullEllipse>()).filled = int16_t(fill);
  } else if (fill) {
    addFilledArc(*builder, *arc, points);
  } else {
    set(*builder->add<ArcEllipse>()).sweepAngle = float(arc->sweep);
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
  std::vector<float> floatWeights(size_t n) const {
    return weights ? std::vector<float>(weights, weights + n) : std::vector<float>();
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

// Adds a chain of n poles, which `write` gives in the element's own kind of array, or in that of contours.
template <class In, class Write>
void addChain(OpenElementState& builder, size_t n, size_t degree, std::span<const float> weights, Write write) {
  if (addTo(&builder) == AddTo::Contours) {
    std::vector<Vec3f> points(n);
    write(points.data());
    return collect(builder, degree, std::move(points), weights.empty() ? nullptr : weights.data());
  }
  Spline& spline = *builder.add<Spline>();
  spline.poleCount = uint32_t(n);
  spline.segmentCount = uint32_t((n - 1) / degree);
  spline.points = storePoints<In>(builder, n, write);
  if (!weights.empty()) spline.weights = copied(builder.cache->geometryPool, weights.data(), n);
}

template <class In>
void addBSpline(RDElement* element, int32_t order, int32_t closure, int32_t poleCount, int32_t knotCount,
                const Poles<In>& poles, const double* knots) {
  OpenElementState* builder = builderOf(element);
  const size_t n = size_t(std::max(poleCount, 0));
  const bool interpolates = order == -4;
  if (addTo(builder) == AddTo::Nothing || n < 2) return;
  if (!interpolates && (order < 2 || size_t(order) > maxSplineDegree + 1)) return;
  const size_t degree = interpolates ? 3 : size_t(order) - 1;
  if (interpolates ? n < 6 : n < (closure ? std::max(degree, size_t(2)) : degree + 1)) return;
  if (!poles.areSound(n) || !startAt(*builder, poles.first())) return;

  if (order == 2) {
    const size_t closing = closure > 1;
    addChain<In>(*builder, n + closing, 1, {}, [&](auto* out) {
      poles.toLocal(*builder, n, out);
      if (closing) out[n] = out[0];
    });
  } else if (interpolates) {
    addChain<In>(*builder, interpolatingBezierSize(n), 3, {}, [&](auto* out) {
      if constexpr (requires { buildInterpolatingBezier(*builder, n, poles.points, out); })
        buildInterpolatingBezier(*builder, n, poles.points, out);
    });
  } else {
    std::vector<Vec3f> local(n);
    poles.toLocal(*builder, n, local.data());
    const std::span<const double> given =
        knots && knotCount > 0 ? std::span(knots, size_t(knotCount)) : std::span<const double>();
    const BezierChain chain = toBezier(degree, closure, std::move(local), poles.floatWeights(n), given);
    if (chain.points.size() <= degree) return;
    const auto add = [&](size_t first, size_t last) {
      const bool rational = !chain.weights.empty();
      const std::span weights(chain.weights.begin() + (rational ? first : 0), rational ? last - first + 1 : 0);
      addChain<In>(*builder, last - first + 1, degree, weights, [&](auto* out) {
        for (const Vec3f p : std::span(chain.points).subspan(first, last - first + 1)) {
          out->x = p.x, out->y = p.y;
          if constexpr (requires { out->z; }) out->z = p.z;
          ++out;
        }
      });
    };
    size_t start = 0;
    if (addTo(builder) == AddTo::Element)  // areas and sweeps close the gaps
      for (const size_t gap : chain.gaps) add(start, gap * degree), start = (gap + 1) * degree;
    add(start, chain.points.size() - 1);
  }
}

// The pole argument may be short of the last pole that is read.
template <class In>
void addBezier(RDElement* element, int32_t order, int32_t poleArgument, const Poles<In>& poles) {
  OpenElementState* builder = builderOf(element);
  if (addTo(builder) == AddTo::Nothing) return;
  if (order < 2 || size_t(order) > maxSplineDegree + 1 || poleArgument < order - 1) return;
  const size_t degree = size_t(order) - 1, n = size_t(poleArgument) / degree * degree + 1;
  if (!poles.areSound(n) || !startAt(*builder, poles.first())) return;
  const OpenConstruct& construct = builder->construct;
  const bool collects = construct.depth > 0;
  const size_t before = collects ? builder->tessellator->contours.size() : 0;
  addChain<In>(*builder, n, degree, poles.floatWeights(n), [&](auto* out) { poles.toLocal(*builder, n, out); });
  if (!collects || std::is_same_v<In, Vec3d> || !builder->head->is2d()) return;
  ContourList& contours = builder->tessellator->contours;
  if (settings().compatible && degree == 3 && !poles.weights && construct.fill)
    repairOutline({contours.begin() + ptrdiff_t(before), contours.end()}, construct.fill == 2);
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
