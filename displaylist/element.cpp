#include "displaylist/element.h"

#include <cfloat>

#include "displaylist/geom.h"

namespace {

template <class T>
void growAxis(T value, T& low, T& high) {
  if (value < low)
    low = value;
  else if (value > high)
    high = value;
}

void start(RangeRecord& range, Vec3d origin, uint16_t flags) {
  range.origin = origin;
  range.rangeMin = range.rangeMax = {};
  range.geometry = nullptr;
  range.flags = flags;
}

Vec3d lift(Vec3d p, double) { return p; }
Vec3d lift(Vec2d p, double depth) { return {p.x, p.y, depth}; }

template <class Point>
void setFromPoints(RangeRecord& range, size_t n, const Point* points, double depth, bool breaks, uint16_t flags) {
  start(range, n ? lift(points[0], depth) : Vec3d(), flags);
  for (size_t i = 1; i < n; ++i) {
    if (breaks && points[i].x == DBL_MAX) continue;
    const Vec3f p = to<float>(lift(points[i], depth) - range.origin);
    range.growRange(1, &p);
  }
}

}  // namespace

void RangeRecord::set3d(const double* r) {
  start(*this, {r[0], r[1], r[2]}, 0);
  rangeMax = to<float>(Vec3d{r[3], r[4], r[5]} - origin);
}

void RangeRecord::set2d(const double* r, double depth) {
  start(*this, {r[0], r[1], depth}, ElementFlag::TwoD);
  rangeMax = to<float>(Vec3d{r[2], r[3], depth} - origin);
}

void RangeRecord::setFromPoints3d(size_t n, const Vec3d* points) { setFromPoints(*this, n, points, 0, false, 0); }
void RangeRecord::setFromPoints2d(size_t n, const Vec2d* points, double depth) {
  setFromPoints(*this, n, points, depth, false, ElementFlag::TwoD);
}
void RangeRecord::setFromLineStrip3d(size_t n, const Vec3d* points) { setFromPoints(*this, n, points, 0, true, 0); }
void RangeRecord::setFromLineStrip2d(size_t n, const Vec2d* points, double depth) {
  setFromPoints(*this, n, points, depth, true, ElementFlag::TwoD);
}

void RangeRecord::growRange(size_t n, const Vec3f* points) {
  for (size_t i = 0; i < n; ++i)
    for (size_t axis = 0; axis < 3; ++axis) growAxis(points[i][axis], rangeMin[axis], rangeMax[axis]);
}

void RangeRecord::growRange(size_t n, const Vec2f* points) {
  for (size_t i = 0; i < n; ++i)
    for (size_t axis = 0; axis < 2; ++axis) growAxis(points[i][axis], rangeMin[axis], rangeMax[axis]);
}

Vec3f middleOf(const ElementRecord& element) {
  if (!element.geometry) return (element.rangeMin + element.rangeMax) * 0.5f;
  const PointArray path = element.geometry->path();
  Vec3d middle;  // of a line, an outline and a grid, from whichever end they begin
  if (const size_t n = path.size()) middle = (path[0] + path[(n - 1) / 2] + path[n / 2] + path[n - 1]) * 0.25;
  return to<float>(middle);
}
