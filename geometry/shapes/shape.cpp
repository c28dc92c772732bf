#include "geometry/shapes/shape.h"

#include <algorithm>
#include <array>

#include "base/point_array.h"
#include "display/display_context.h"
#include "displaylist/generic_pool.h"
#include "draw/rdfx.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/curves/point_buffer.h"
#include "geometry/shapes/draw_filled.h"
#include "draw/draw_context.h"

namespace {

void drawTriangles(RDDrawContext& context, const Shape& shape, bool cutEdges, bool fill) {
  DisplayContext& display = *context.displayContext;
  if (display.clipPathMode()) {
    display.load(shape.points.first(shape.count));
    display.setFacePlane(&shape.normal, nullptr);
    display.drawIndexedFaces(cutEdges, fill, 3, shape.indexCount, shape.indices);
  } else if (fill) {
    context.fx->setTransformPoints(1);
    const auto draw = [&](const Vec3f* positions) {
      context.fx->faces({.indexCount = shape.indexCount,
                         .indices = shape.indices,
                         .vertexCount = shape.count,
                         .positions = positions,
                         .constantNormal = &shape.normal});
    };
    const Vec2f* const xy = shape.points.xy;
    if (!xy) return draw(shape.points.xyz);
    PointBuffer<Vec3f, 32> widened(shape.count);
    std::transform(xy, xy + shape.count, widened.data(), [](Vec2f p) { return PointArray::widened(p); });
    draw(widened.data());
  }
}

// A single triangle so thin that only its outline would show.
bool isThin(const RDDrawContext& context, const Shape& shape) {
  if (shape.indexCount != 3 || context.passKind != PassKind::None) return false;
  return shape.points.first(shape.count).visit([&](const auto* p) {
    const std::array corners{p[shape.indices[0]], p[shape.indices[1]], p[shape.indices[2]]};
    return isThinTriangleOnScreen(context, {3, corners.data()});
  });
}

}  // namespace

void Shape::draw(RDDrawContext& context) {
  FillDecision decision = decideFill(context, fill, points.xy);
  if (!decision) return;
  if (const bool bare = context.locate.mode & 0x4; bare || decision.triangles)
    return drawTriangles(context, *this, decision.triangles, bare);

  const auto outline = [&] { drawPolyline(context, points.first(count + 1), LineFlag::Outline); };
  if (decision.outline && decision.fill && isThin(context, *this)) decision = {.outline = true};
  drawFilledArea(context, decision, outline, [&] { drawTriangles(context, *this, decision.cutEdges, decision.fill); });
}

RDGeom* Shape::clone(GenericPool& pool) const {
  Shape* copy = pool.make<Shape>(*this);
  copy->next = nullptr;
  copy->points = points.copy(pool, count + 1);
  copy->indices = copied(pool, indices, indexCount);
  return copy;
}

void Shape::releaseStorage(GenericPool& pool) {
  points.free(pool), pool.free(indices);
  pool.free(this);
}
