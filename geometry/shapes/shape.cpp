#include "geometry/shapes/shape.h"

#include <algorithm>

#include "base/point_array.h"
#include "display/display_context.h"
#include "displaylist/generic_pool.h"
#include "fx/rdfx.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/shapes/draw_filled.h"
#include "view/draw_context.h"

namespace {

PointArray corners(const Shape& shape, size_t n) {
  return shape.points ? PointArray(n, shape.points) : PointArray(n, shape.points2d);
}

void drawTriangles(RDDrawContext& context, const Shape& shape, bool cutEdges, bool fill) {
  DisplayContext& display = *context.displayContext;
  if (display.clipPathMode()) {
    display.load(corners(shape, shape.count));
    display.setFacePlane(&shape.normal, nullptr);
    display.drawIndexedFaces(cutEdges, fill, 3, shape.indexCount, shape.indices);
  } else if (fill) {
    context.fx->setTransformPoints(1);
    if (shape.points)
      context.fx->drawIndexedTriangles(FaceKind::Triangles, shape.indexCount, shape.indices, shape.count, shape.points,
                                       nullptr, &shape.normal);
    else
      context.fx->drawIndexedTriangles2d(FaceKind::Triangles, shape.indexCount, shape.indices, shape.count,
                                         shape.points2d, nullptr, &shape.normal);
  }
}

// A single triangle so thin that only its outline would show.
bool isThin(const RDDrawContext& context, const Shape& shape) {
  if (shape.indexCount != 3 || context.passKind != PassKind::None) return false;
  const auto corner = [&](const auto* p) {
    return std::array{p[shape.indices[0]], p[shape.indices[1]], p[shape.indices[2]]};
  };
  return shape.points ? isThinTriangleOnScreen(context, corner(shape.points).data())
                      : isThinTriangleOnScreen(context, nullptr, corner(shape.points2d).data());
}

}  // namespace

void drawShape(RDDrawContext& context, const Shape& shape) {
  FillDecision decision = decideFill(context, shape.fill, shape.points2d);
  if (!decision) return;
  if (const bool bare = context.locate.mode & 0x4; (bare || decision.triangles) && shape.indices)
    return drawTriangles(context, shape, decision.triangles, bare);

  const auto outline = [&] { drawPolyline(context, corners(shape, shape.count + 1), LineFlag::Outline); };
  if (decision.outline && decision.fill && isThin(context, shape)) decision = {.outline = true};
  drawFilledArea(context, decision, outline, [&] { drawTriangles(context, shape, decision.cutEdges, decision.fill); });
}

void Shape::draw(RDDrawContext& context) { drawShape(context, *this); }

RDGeom* Shape::clone(GenericPool& pool) const {
  const auto copied = [&](const auto* from, size_t n) {
    auto* to = from ? pool.array<std::remove_cvref_t<decltype(*from)>>(n) : nullptr;
    if (from) std::copy_n(from, n, to);
    return to;
  };
  Shape* copy = pool.make<Shape>(*this);
  copy->next = nullptr;
  copy->points = copied(points, count + 1);
  copy->points2d = copied(points2d, count + 1);
  copy->indices = copied(indices, indexCount);
  return copy;
}

void Shape::releaseStorage(GenericPool& pool) {
  pool.free(points), pool.free(points2d), pool.free(indices);
  pool.free(this);
}
