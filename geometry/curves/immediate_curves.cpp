// Lines, points and arcs that a host draws at once into an open frame.

#include <algorithm>
#include <cfloat>

#include "base/restore.h"
#include "displaylist/builder.h"
#include "displaylist/ranges.h"
#include "draw/rdfx.h"
#include "geometry/curves/conic_arc.h"
#include "geometry/curves/curve_elements.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/shapes/ellipse.h"
#include "paint/immediate.h"
#include "paint/ranges.h"
#include "rendara/curves.h"
#include "view/kept.h"

namespace {

// For points of two coordinates the placement is moved to their depth.
class AtDepth {
 public:
  AtDepth(Placement& placement, double depth) : placement_(placement), saved_(placement) {
    const Mat3d& m = placement.rotationD;
    placement.translation += Vec3d{m[0].z, m[1].z, m[2].z} * depth;
    ++placement.stamp;
  }
  ~AtDepth() {
    saved_.stamp = placement_.stamp + 1;
    placement_ = saved_;
  }

 private:
  Placement& placement_;
  Placement saved_;
};

// What differs between points of two and of three coordinates.
template <class P>
struct Host;
template <>
struct Host<Vec3d> {
  const double* range;
  double depth = 0;

  bool holds(const Vec3d& p) const { return pointInRange3d(range, &p.x); }
  void set(RangeRecord& r) const { r.set3d(range); }
  void setFromPoints(RangeRecord& r, size_t n, const Vec3d* p) const { r.setFromPoints3d(n, p); }
  void setFromLineStrip(RangeRecord& r, size_t n, const Vec3d* p) const { r.setFromLineStrip3d(n, p); }
  RDElement* open(RDView& view) const { return openImmediateElement3d(view); }
};
template <>
struct Host<Vec2d> {
  const double* range;
  double depth;

  bool holds(const Vec2d& p) const { return pointInRange2d(range, &p.x); }
  void set(RangeRecord& r) const { r.set2d(range, depth); }
  void setFromPoints(RangeRecord& r, size_t n, const Vec2d* p) const { r.setFromPoints2d(n, p, depth); }
  void setFromLineStrip(RangeRecord& r, size_t n, const Vec2d* p) const { r.setFromLineStrip2d(n, p, depth); }
  RDElement* open(RDView& view) const { return openImmediateElement2d(view, depth); }
};

void addLineStrip(RDElement* e, int32_t n, const Vec3d* p) { rd_addLineStrip(e, n, &p->x); }
void addLineStrip(RDElement* e, int32_t n, const Vec2d* p) { rd_addLineStrip2d(e, n, &p->x); }
void addPoints(RDElement* e, int32_t n, const Vec3d* p, const uint8_t* colors) { rd_addPoints(e, n, &p->x, colors); }
void addPoints(RDElement* e, int32_t n, const Vec2d* p, const uint8_t* colors) { rd_addPoints2d(e, n, &p->x, colors); }

template <class P>
bool isBreak(const P& p) {
  return p.x == DBL_MAX;
}

// Draws the runs between the breaks. Those of a closed strip are pieces of one outline.
template <class P>
void drawStrip(RDDrawContext& context, size_t n, const P* points) {
  const P* const end = points + n;
  const bool closed = !isBreak(points[0]) && !isBreak(points[n - 1]) && comesBack({n, points});
  const bool broken = std::find_if(points, end, isBreak<P>) != end;
  const JoinedLines joined(*context.fx, closed && broken && context.lineMethod != LineMethod::Stroker);
  for (const P* first = points; first < end;) {
    const P* last = std::find_if(first, end, isBreak<P>);
    drawPolyline(context, {size_t(last - first), first}, closed && !broken ? uint32_t(LineFlag::Outline) : 0);
    first = last + 1;
  }
}

template <class P>
void displayLineStrip(RDView* view, const Host<P>& host, int32_t count, const double* xyz) {
  const P* points = reinterpret_cast<const P*>(xyz);
  if (!points || count < 2) return;
  const size_t n = size_t(count);
  displayNow(
      view, {&PassSwitches::line},
      [&](RangeRecord& range) {
        if (host.holds(points[0]))
          host.set(range);
        else
          host.setFromLineStrip(range, n, points);
      },
      [&](RDView& v) { addLineStrip(host.open(v), count, points); },
      [&](RDView& v) {
        const AtDepth depth(v.drawContext.placement, host.depth);
        drawStrip(v.drawContext, n, points);
        return 1;
      });
}

template <class P>
int32_t displayPoints(RDView* view, const Host<P>& host, int32_t count, const double* xyz, const uint8_t* colors) {
  const P* points = reinterpret_cast<const P*>(xyz);
  if (!points || count < 1) return 0;
  const size_t n = size_t(count);
  return displayNow(
      view, {&PassSwitches::line},
      [&](RangeRecord& range) {
        if (host.holds(points[0]))
          host.set(range);
        else
          host.setFromPoints(range, n, points);
      },
      [&](RDView& v) { addPoints(host.open(v), count, points, colors); },
      [&](RDView& v) {
        const AtDepth depth(v.drawContext.placement, host.depth);
        drawPoints(v.drawContext, {n, points}, colors);
        return 1;
      });
}

// Draws an arc through a temporary geometry, so that it looks like a stored one; but a filled one has no chord.
void drawArc(RDDrawContext& context, const ConicArc& arc, int32_t fill, Vec3d origin) {
  std::array<Vec3f, 9> points;
  std::ranges::transform(arc.points, points.begin(), [&](Vec3d p) { return to<float>(p - origin); });
  const Vec3f centre = to<float>(arc.centre - origin), axisA = to<float>(arc.axisA), axisB = to<float>(arc.axisB);
  const float oddWeight = float(arc.weights[1]);
  if (!arc.whole && fill) {
    ArcRegion area(centre, axisA, axisB, {points.data()}, arc.pointCount, oddWeight, arc.sweep < 0);
    area.fill = 1, area.closed = false;
    return drawRegion(context, area);
  }
  const auto draw = [&](auto& geometry) {
    geometry.center = centre, geometry.axisA = axisA, geometry.axisB = axisB;
    geometry.startAngle = float(arc.start), geometry.oddWeight = oddWeight;
    geometry.pointCount = uint16_t(arc.pointCount);
    geometry.points.xyz = points.data();
    geometry.draw(context);
  };
  if (arc.whole) {
    FullEllipse ellipse;
    ellipse.filled = int16_t(fill);
    return draw(ellipse);
  }
  ArcEllipse part;
  part.sweepAngle = float(arc.sweep);
  draw(part);
}

template <class Record>
void displayArc(RDView* handle, const std::optional<ConicArc>& arc, int32_t fill, Record record) {
  RDView* const view = target(handle);
  if (!view || !arc) return;
  // A whole ellipse is an area in all displays but wireframe, whatever the host says.
  const bool filled = fill || (arc->whole && !view->renderState.wireframeDisplay);
  Vec3d origin;
  displayNow(
      view, {&PassSwitches::line, filled ? &PassSwitches::fill : nullptr},
      [&](RangeRecord& range) {
        range.setFromPoints3d(arc->pointCount, arc->points.data());
        origin = range.origin;
      },
      record,
      [&](RDView& v) {
        drawArc(v.drawContext, *arc, fill, origin);
        return 1;
      },
      false);
}

}  // namespace

void rdi_displayLineStrip(RDView* view, const double* range, int32_t count, const double* points) {
  displayLineStrip<Vec3d>(view, {range}, count, points);
}
void rdi_displayLineStrip2d(RDView* view, const double* range, int32_t count, const double* points, double depth) {
  displayLineStrip<Vec2d>(view, {range, depth}, count, points);
}

int32_t rdi_displayPoints(RDView* view, const double* range, int32_t count, const double* points,
                          const uint8_t* colors) {
  return displayPoints<Vec3d>(view, {range}, count, points, colors);
}
int32_t rdi_displayPoints2d(RDView* view, const double* range, int32_t count, const double* points,
                            const uint8_t* colors, double depth) {
  return displayPoints<Vec2d>(view, {range, depth}, count, points, colors);
}
int32_t rdi_displayPointStrip(RDView* view, const double* range, int32_t count, const double* points) {
  return rdi_displayPoints(view, range, count, points, nullptr);
}
int32_t rdi_displayPointStrip2d(RDView* view, const double* range, int32_t count, const double* points, double depth) {
  return rdi_displayPoints2d(view, range, count, points, nullptr, depth);
}

int32_t rdi_displayPointsFloat(RDView* view, const double* range, int32_t count, const double* origin,
                               const float* points, const uint8_t* colors) {
  if (!origin || !points || count < 1) return 0;
  const size_t n = size_t(count);
  const Vec3d from{origin[0], origin[1], origin[2]};
  const auto* offsets = reinterpret_cast<const Vec3f*>(points);
  const Vec3d first = from + to<double>(offsets[0]);
  const auto grow = [&](RangeRecord& record) {
    if (!pointInRange3d(range, &first.x)) return record.growRange(n, offsets);
    const Vec3f corners[] = {to<float>(Vec3d{range[0], range[1], range[2]} - from),
                             to<float>(Vec3d{range[3], range[4], range[5]} - from)};
    record.growRange(2, corners);
  };
  return displayNow(
      view, {&PassSwitches::line},
      [&](RangeRecord& record) {
        record.setFromPoints3d(1, &from);
        grow(record);
      },
      [&](RDView& v) {
        // The points are kept as they are, so they need an element with their own origin.
        flushImmediateElement(v);
        OpenElementState* builder = builderOf(openImmediateElement3d(v));
        if (!builder) return;
        builder->setOriginOnce(from);
        Points& set = *builder->add<Points>();
        set.count = uint32_t(n);
        set.points.xyz = copied(builder->cache->geometryPool, offsets, n);
        set.colors = copied(builder->cache->geometryPool, colors, 3 * n);
        grow(*builder->head);
      },
      [&](RDView& v) {
        drawPoints(v.drawContext, {n, offsets}, colors);
        return 1;
      },
      false);
}

void rdi_displayArcEllipse(RDView* view, uint32_t, const double* center, const double* quaternion, const double* xDir,
                           const double* yDir, double rx, double ry, const double* start, const double* sweep,
                           int32_t fill) {
  displayArc(view, makeConicArc(center, quaternion, xDir, yDir, rx, ry, start, sweep), fill, [&](RDView& v) {
    rd_addArcEllipse(openImmediateElement3d(v), center, quaternion, xDir, yDir, rx, ry, start, sweep, fill);
  });
}
void rdi_displayArcEllipse2d(RDView* view, uint32_t, const double* center, const double* rotation, const double* xDir,
                             double rx, double ry, const double* start, const double* sweep, int32_t fill,
                             double depth) {
  displayArc(view, makeConicArc2d(center, depth, rotation, xDir, rx, ry, start, sweep), fill, [&](RDView& v) {
    rd_addArcEllipse2d(openImmediateElement2d(v, depth), center, rotation, xDir, rx, ry, start, sweep, fill);
  });
}
