// Triangle strips, added to an element or drawn at once: shapes around whose outline the points are put in order.
#include <algorithm>
#include <span>
#include <type_traits>

#include "base/batch_limits.h"
#include "base/restore.h"
#include "displaylist/builder.h"
#include "geometry/curves/point_buffer.h"
#include "geometry/shapes/shape.h"
#include "paint/immediate.h"
#include "paint/ranges.h"
#include "rendara/shapes.h"
#include "view/kept.h"

namespace {

// The outline runs along the odd points and comes back along the even ones.
size_t slot(size_t n, size_t i) { return i % 2 ? (i + 1) / 2 : i ? n - i / 2 : 0; }

// n + 1 points, the last one a copy of the first.
template <class In, class Out, class ToLocal>
void writeRing(size_t n, const In* in, Out* out, ToLocal toLocal) {
  for (size_t i = 0; i < n; ++i) out[slot(n, i)] = toLocal(in[i]);
  out[n] = out[0];
}

// All triangles turn like the first one.
void writeTriangles(size_t n, uint16_t* out) {
  for (size_t i = 0; i + 2 < n; ++i)
    for (const size_t corner : {i, i + 1 + i % 2, i + 2 - i % 2}) *out++ = uint16_t(slot(n, corner));
}

Vec3f normalOf(size_t, const Vec2d*) { return {0, 0, 1}; }
Vec3f normalOf(size_t n, const Vec3d* p) {
  Vec3d sum;
  for (size_t i = 0; i + 2 < n; ++i) sum += cross(p[i + 1] - p[i], p[i + 2] - p[i]) * (i % 2 ? -1.0 : 1.0);
  return to<float>(normalized(sum));
}

template <class In>
bool isSound(int32_t count, const In* points) {
  if (!points || count < 3) return false;
  const auto finite = [](const In& p) { return isFinite(to<float>(PointArray::widened(p))); };
  return std::all_of(points, points + count, finite) &&
         std::any_of(points, points + count, [&](const In& p) { return !(p == points[0]); });
}

// Calls `use` with pieces that fit into a batch, the last one first: what is added last is painted first. They begin
// at even points, so that all face the same way.
template <class In, class Use>
void forEachPiece(size_t n, const In* points, Use use) {
  constexpr size_t step = batchLimits::vertices - 2;
  static_assert(step % 2 == 0);
  for (size_t first = (n - 3) / step * step;; first -= step) {
    use(std::min(n - first, step + 2), points + first);
    if (first == 0) return;
  }
}

template <class In>
void addTriStrip(RDElement* element, int32_t count, const In* given) {
  OpenElementState* builder = builderOf(element);
  if (addTo(builder) != AddTo::Element || !isSound(count, given)) return;
  const Restore grid(builder->toGrid, builder->gridFor(std::span(given, size_t(count))));
  forEachPiece(size_t(count), given, [&](size_t n, const In* points) {
    Shape& shape = *builder->add<Shape>();
    shape.count = uint32_t(n);
    shape.points = storePoints<In>(*builder, n + 1, [&](auto* out) {
      writeRing(n, points, out, [&](const In& p) {
        std::remove_pointer_t<decltype(out)> local;
        builder->toLocal(1, &p, &local);
        return local;
      });
    });
    shape.normal = builder->toLocalNormal(to<double>(normalOf(n, points)));
    shape.indexCount = uint32_t(3 * (n - 2));
    shape.indices = builder->cache->geometryPool.array<uint16_t>(shape.indexCount);
    writeTriangles(n, shape.indices);
    shape.fill = 1;
  });
}

// The corners of the host's box bound the strip when its first point lies in it.
void setRange(RangeRecord& range, const double* box, size_t n, const Vec3d* points) {
  if (!pointInRange3d(box, &points[0].x)) return range.setFromPoints3d(n, points);
  const Vec3d bounds[] = {points[0], {box[0], box[1], box[2]}, {box[3], box[4], box[5]}};
  range.setFromPoints3d(3, bounds);
}
void setRange(RangeRecord& range, const double* box, size_t n, const Vec2d* points, double depth) {
  if (!pointInRange2d(box, &points[0].x)) return range.setFromPoints2d(n, points, depth);
  const Vec2d bounds[] = {points[0], {box[0], box[1]}, {box[2], box[3]}};
  range.setFromPoints2d(3, bounds, depth);
}

void store(Vec3f p, Vec3f& out) { out = p; }
void store(Vec3f p, Vec2f& out) { out = {p.x, p.y}; }
StoredPoints pointsOf(Vec3f* xyz) { return {.xyz = xyz}; }
StoredPoints pointsOf(Vec2f* xy) { return {.xy = xy}; }

// Through a temporary shape, relative to this origin.
template <class In>
void drawStrip(RDDrawContext& context, size_t count, const In* given, Vec3d origin) {
  using Out = std::conditional_t<std::is_same_v<In, Vec3d>, Vec3f, Vec2f>;
  forEachPiece(count, given, [&](size_t n, const In* points) {
    PointBuffer<Out> ring(n + 1);
    PointBuffer<uint16_t, 600> indices(3 * n);
    writeRing(n, points, ring.data(), [&](const In& p) {
      Out local;
      store(to<float>(PointArray::widened(p) - origin), local);
      return local;
    });
    writeTriangles(n, indices.data());
    Shape shape;
    shape.count = uint32_t(n);
    shape.points = pointsOf(ring.data());
    shape.normal = normalOf(n, points);
    shape.indexCount = uint32_t(3 * (n - 2));
    shape.indices = indices.data();
    shape.fill = 1;
    shape.draw(context);
  });
}

template <class In, class SetRange, class Record>
void displayTriStrip(RDView* view, int32_t count, const In* points, SetRange setRangeOf, Record record) {
  if (!isSound(count, points)) return;
  Vec3d origin;
  displayNow(
      view, {&PassSwitches::outline, &PassSwitches::fill},
      [&](RangeRecord& range) {
        setRangeOf(range);
        origin = range.origin;
      },
      record,
      [&](RDView& v) {
        drawStrip(v.drawContext, size_t(count), points, origin);
        return 1;
      },
      false);
}

const Vec3d* points3d(const double* xyz) { return reinterpret_cast<const Vec3d*>(xyz); }
const Vec2d* points2d(const double* xy) { return reinterpret_cast<const Vec2d*>(xy); }

}  // namespace

void rd_addTriStrip(RDElement* element, int32_t count, const double* points) {
  addTriStrip(element, count, points3d(points));
}
void rd_addTriStrip2d(RDElement* element, int32_t count, const double* points) {
  addTriStrip(element, count, points2d(points));
}

void rdi_displayTriStrip(RDView* view, const double* range, int32_t count, const double* points) {
  displayTriStrip(
      view, count, points3d(points), [&](RangeRecord& r) { setRange(r, range, size_t(count), points3d(points)); },
      [&](RDView& v) { rd_addTriStrip(openImmediateElement3d(v), count, points); });
}
void rdi_displayTriStrip2d(RDView* view, const double* range, int32_t count, const double* points, double depth) {
  displayTriStrip(
      view, count, points2d(points),
      [&](RangeRecord& r) { setRange(r, range, size_t(count), points2d(points), depth); },
      [&](RDView& v) { rd_addTriStrip2d(openImmediateElement2d(v, depth), count, points); });
}
