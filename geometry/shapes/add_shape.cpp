// Adds a polygon to an open element: triangles when it is planar and keeps clear of itself, else the regions that it
// encloses, a ruled surface when it lies in no plane, and its outline when there is neither.

#include <algorithm>
#include <limits>
#include <span>

#include "base/batch_limits.h"
#include "base/restore.h"
#include "displaylist/builder.h"
#include "geometry/curves/collect.h"
#include "geometry/curves/curve_elements.h"
#include "geometry/shapes/complex_shape.h"
#include "geometry/shapes/shape.h"
#include "geometry/shapes/twisted_area.h"
#include "kernel/regions/polygon.h"
#include "rendara/shapes.h"

namespace {

// A length, squared, that is nothing beside the polygon.
template <class Point>
float tolerance2(size_t n, const Point* points) {
  Point low = points[0], high = points[0];
  float sum = 0;
  for (size_t k = 0; k < sizeof(Point) / sizeof low[0]; ++k) {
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

template <class In>
std::vector<Vec3f> closedRing(const OpenElementState& builder, size_t n, const In* in) {
  std::vector<Vec3f> points = localPoints(builder, n, in);
  points.push_back(Vec3f(points[0]));
  return points;
}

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

// What the host's doubles tell of the normal; that of a small polygon far from the element's origin is known worse. A
// texture on the planes of faces turns with it, thousands of repeats away.
Vec3f exactNormal(const OpenElementState& builder, std::span<const Vec3d> points, const Vec3f& fitted) {
  Vec3d area;
  for (size_t i = 2; i < points.size(); ++i) area += cross(points[i - 1] - points[0], points[i] - points[0]);
  const Vec3f normal = builder.toLocalNormal(normalized(area));
  return dot(normal, fitted) > 0 ? normal : fitted;
}

template <class In>
void addPolygon(OpenElementState& builder, size_t n, const In* in, uint16_t fill) {
  GenericPool& pool = builder.cache->geometryPool;
  const StoredPoints points = storePoints<In>(builder, n + 1, [&](auto* out) {
    builder.toLocal(n, in, out);
    out[n] = out[0];
  });
  const float tolerance = points.xy ? tolerance2(n, points.xy) : tolerance2(n, points.xyz);
  Triangles triangles;
  if (n > 2 && n <= batchLimits::vertices)
    triangles = points.xy ? triangulate(std::span(points.xy, n), tolerance)
                          : triangulate(std::span(points.xyz, n), tolerance, std::is_same_v<In, Vec3d>);
  if (!triangles.indices.empty()) {
    Shape& shape = *builder.add<Shape>();
    shape.count = uint32_t(n);
    shape.points = points;
    shape.normal = triangles.normal;
    if constexpr (std::is_same_v<In, Vec3d>) shape.normal = exactNormal(builder, {in, n}, triangles.normal);
    shape.indexCount = uint32_t(triangles.indices.size());
    shape.indices = copied(pool, triangles.indices.data(), shape.indexCount);
    shape.fill = int16_t(fill);
    return;
  }
  if (n > 2) {
    builder.resetCollectors();
    collect(builder, 1, closedRing(builder, n, in));
    if (addRegion(builder, int16_t(fill), false) || addTwistedArea(builder)) return points.free(pool);
  }
  Wire& wire = *builder.add<Wire>();
  wire.count = uint32_t(n > 2 ? n + 1 : n);
  wire.points = points;
}

template <class In>
void addShape(RDElement* element, int32_t count, const In* points, uint16_t fill) {
  OpenElementState* builder = builderOf(element);
  const AddTo to = addTo(builder);
  if (to == AddTo::Nothing || !points || count < 2) return;
  size_t n = size_t(count);
  if (!std::all_of(points, points + n, [](const In& p) { return finite(p); })) return;
  const float tolerance = tolerance2(n, points), smallest = std::numeric_limits<float>::min();
  // A profile may be a single point.
  if (tolerance < smallest && builder->construct.sweep != OpenConstruct::Sweep::Project) return;
  if (coincide(points[0], points[n - 1], std::max(tolerance, smallest))) --n;
  if (n < 2) return;
  const Restore grid(builder->toGrid, builder->gridFor(std::span(points, n)));
  if (to == AddTo::Element) return addPolygon(*builder, n, points, fill);
  // In a shape or a profile it is a loop of its own, whatever comes before it and behind it.
  const OpenConstruct& construct = builder->construct;
  const bool isLoop = construct.mode != OpenConstruct::Mode::String && construct.sweep != OpenConstruct::Sweep::Project;
  const auto parted = [&, &outline = *builder->tessellator] {
    if (isLoop && !outline.contours.empty() && !outline.pendingFlags) outline.pendingFlags = ContourRecord::NewLoop;
  };
  parted();
  collect(*builder, 1, n > 2 ? closedRing(*builder, n, points) : localPoints(*builder, n, points));
  parted();
}

}  // namespace

void rd_addShape(RDElement* element, int32_t count, const double* points, uint16_t fill) {
  addShape(element, count, reinterpret_cast<const Vec3d*>(points), fill);
}

void rd_addShape2d(RDElement* element, int32_t count, const double* points, uint16_t fill) {
  addShape(element, count, reinterpret_cast<const Vec2d*>(points), fill);
}
