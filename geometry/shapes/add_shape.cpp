// Adds a polygon to an open element: triangles when it is planar and keeps clear of itself, else its outline.

#include <algorithm>
#include <limits>

#include "displaylist/builder.h"
#include "base/batch_limits.h"
#include "geometry/curves/curve_elements.h"
#include "geometry/shapes/shape.h"
#include "kernel/regions/polygon.h"
#include "rendara/shapes.h"

namespace {

// A length, squared, that is nothing beside the polygon.
template <class In>
float tolerance2(size_t n, const In* points) {
  In low = points[0], high = points[0];
  float sum = 0;
  for (size_t k = 0; k < sizeof(In) / sizeof(double); ++k) {
    for (size_t i = 1; i < n; ++i) low[k] = std::min(low[k], points[i][k]), high[k] = std::max(high[k], points[i][k]);
    const float extent = 1e-6f * float(high[k] - low[k]);
    sum += extent * extent;
  }
  return sum;
}

template <class In>
bool coincide(const In& a, const In& b, float tolerance) {
  float sum = 0;
  for (size_t k = 0; k < sizeof(In) / sizeof(double); ++k) {
    const float d = float(a[k] - b[k]);
    sum += d * d;
  }
  return sum < tolerance;
}

bool finite(Vec3d p) { return isFinite(to<float>(p)); }
bool finite(Vec2d p) { return finite(Vec3d{p.x, p.y, 0}); }

struct Triangles {
  std::vector<uint16_t> indices;
  Vec3f normal{0, 0, 1};
};

Triangles triangulate(std::span<const Vec2f> points, float tolerance) {
  if (polygonSelfIntersects(points, tolerance)) return {};
  return {triangulateSimplePolygon(points, tolerance)};
}

Triangles triangulate(std::span<const Vec3f> points, float tolerance, bool strictlyPlanar) {
  PlaneBasis basis;
  const int planar = computePolygonPlane(points, basis);
  if (planar == 0 || (planar < 0 && strictlyPlanar)) return {};
  Triangles result = triangulate(flattened(points, basis), tolerance);
  result.normal = basis.normal();
  return result;
}

template <class In>
void addPolygon(OpenElementState& builder, size_t n, const In* in, uint16_t fill) {
  const float tolerance = tolerance2(n, in);
  const StoredPoints points = storePoints<In>(builder, n + 1, [&](auto* out) {
    builder.toLocal(n, in, out);
    out[n] = out[0];
  });
  Triangles triangles;
  if (n > 2 && n <= batchLimits::vertices)
    triangles = points.xy ? triangulate(std::span(points.xy, n), tolerance)
                          : triangulate(std::span(points.xyz, n), tolerance, std::is_same_v<In, Vec3d>);
  if (triangles.indices.empty()) {
    Wire& wire = *builder.add<Wire>();
    wire.count = uint32_t(n > 2 ? n + 1 : n);
    wire.points = points;
    return;
  }
  Shape& shape = *builder.add<Shape>();
  shape.count = uint32_t(n);
  shape.points = points;
  shape.normal = triangles.normal;
  shape.indexCount = uint32_t(triangles.indices.size());
  shape.indices = copied(builder.cache->geometryPool, triangles.indices.data(), shape.indexCount);
  shape.fill = int16_t(fill);
}

template <class In>
void addShape(RDElement* element, int32_t count, const In* points, uint16_t fill) {
  OpenElementState* builder = builderOf(element);
  if (!builder || !points || count < 2) return;
  size_t n = size_t(count);
  if (!std::all_of(points, points + n, [](const In& p) { return finite(p); })) return;
  const float tolerance = tolerance2(n, points);
  if (tolerance < std::numeric_limits<float>::min()) return;
  if (coincide(points[0], points[n - 1], tolerance)) --n;
  if (n < 2) return;
  builder->setOriginOnce(points[0]);
  addPolygon(*builder, n, points, fill);
}

}  // namespace

void rd_addShape(RDElement* element, int32_t count, const double* points, uint16_t fill) {
  addShape(element, count, reinterpret_cast<const Vec3d*>(points), fill);
}

void rd_addShape2d(RDElement* element, int32_t count, const double* points, uint16_t fill) {
  addShape(element, count, reinterpret_cast<const Vec2d*>(points), fill);
}
