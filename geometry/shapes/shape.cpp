#include "geometry/shapes/shape.h"

#include <array>
#include <optional>

#include "base/point_array.h"
#include "base/vertex_arena.h"
#include "display/display_context.h"
#include "displaylist/generic_pool.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "fx/effects.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/shapes/draw_filled.h"
#include "geometry/shapes/export_path.h"
#include "geometry/shapes/far_parts.h"
#include "geometry/shapes/region.h"
#include "geometry/shapes/texture_frame.h"
#include "geometry/shapes/texture_outline.h"
#include "paint/ranges.h"
#include "resources/material.h"

namespace {

CurveChain ring(const Shape& shape) { return {{}, 0, shape.points.first(shape.count)}; }

void drawTriangles(RDDrawContext& context, const Shape& shape, bool cutEdges, bool fill) {
  DisplayContext& display = *context.displayContext;
  const auto frame = fillFrame(context, shape.normal, ring(shape), nullptr);
  if (display.clipPathMode()) {
    display.load(shape.points.first(shape.count));
    display.setFacePlane(&shape.normal, frame ? &*frame : nullptr);
    display.drawIndexedFaces(cutEdges, fill, 3, shape.indexCount, shape.indices);
  } else if (fill && FarParts::reach(context, shape.points.first(shape.count))) {
    TriFaceGroup group{TriFaceGroup::Triangles, uint16_t(shape.indexCount), shape.indices, 0, shape.count - 1};
    Region region;
    region.normal = shape.normal, region.count = shape.count, region.points = shape.points;
    region.groups = {&group, 1};
    if (frame) region.frame = *frame;
    fillRegion(context, region, false, true);
  } else if (fill) {
    context.fx->setTransformPoints(true);
    context.fx->faces({.indexCount = shape.indexCount,
                       .indices = shape.indices,
                       .vertexCount = shape.count,
                       .positions = shape.points.xyz,
                       .constantNormal = &shape.normal,
                       .texData = frame ? &*frame : nullptr,
                       .texKind = frame ? TexKind::Mapping : TexKind::None,
                       .positions2d = shape.points.xy});
  }
}

// Whether the shape is the rectangle that the texture covers once.
bool isCoveredByTexture(const Shape& shape, const Vec3f& sideU, const Vec3f& sideV) {
  const PointArray points = shape.points.first(shape.count);
  const auto corner = [&](size_t i) { return to<float>(points[i]); };
  float area = 0;
  for (size_t i = 2; i < shape.count; ++i)
    area += dot(shape.normal, cross(corner(i - 1) - corner(0), corner(i) - corner(0))) / 2;
  return std::abs(area) >= 0.999f * length(cross(sideU, sideV));
}

// What is opaque of its texture, if that lies on it as it is.
std::optional<Region> alphaOutline(const RDDrawContext& context, const Shape& shape, VertexArena& memory) {
  const TexturePlaneRecord frame = textureFrame(shape.normal, ring(shape));
  const auto inverse = [](const Vec3f& axis) { return axis * (1 / dot(axis, axis)); };
  const Vec3f sideU = inverse(frame.uAxis), sideV = inverse(frame.vAxis);
  if (!isCoveredByTexture(shape, sideU, sideV)) return {};
  const Region& outline = makeAlphaOutlineShape(*context.outlineTexture);
  if (outline.count == 0) return {};
  const double* transform = context.outlineMapping->uvTransform;
  const bool flipU = transform[0] < 0, flipV = !(transform[4] > 0);
  Region region = laidOut(outline, memory, frame.origin, sideU, sideV, flipU, flipV);
  region.normal = flipU != flipV ? -shape.normal : shape.normal;
  region.frame = frame;
  return region;
}

// Cut out by what is opaque of its texture. Faces that show the texels need no outline: only their edges follow it.
bool drawCutOut(RDDrawContext& context, const Shape& shape) {
  const bool texels = context.showsTexels() && context.fillTexture == context.outlineTexture;
  if (texels && !context.pass.visibleEdges) return false;
  const DrawMemory memory(context.drawMemory);
  const auto region = alphaOutline(context, shape, *memory);
  if (!region) return false;
  if (!texels) return drawRegion(context, *region), true;
  if (const FillDecision decision = decideFill(context, shape.fill, shape.points.xy))
    drawFilledArea(
        context, decision, shape.normal, [&] { drawCurveChain(context, region->outline()); },
        [&](bool edges, bool faces) {
          if (faces) drawTriangles(context, shape, false, true);
          if (edges) fillRegion(context, *region, true, false);
        });
  return true;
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
  if (isPartBeside(points.first(count), context)) return;
  if (context.outlineTexture && drawCutOut(context, *this)) return;
  FillDecision decision = decideFill(context, fill, points.xy);
  if (!decision) return;
  if (context.fx->wanted().paths)
    return exportArea(context, {{}, 0, points.first(count + 1)}, fill != 0, decision,
                      [&](bool edges, bool faces) { drawTriangles(context, *this, edges, faces); },
                      {indices, indexCount});
  const auto outline = [&] { drawPolyline(context, points.first(count + 1), LineFlag::Outline); };
  if (decision.outline && decision.fill && isThin(context, *this)) decision = {.outline = true};
  drawFilledArea(context, decision, normal, outline,
                 [&](bool edges, bool faces) { drawTriangles(context, *this, edges, faces); });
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
