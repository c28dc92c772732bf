#include "geometry/curves/curve_elements.h"

#include <algorithm>
#include <array>
#include <numbers>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/generic_pool.h"
#include "draw/draw_context.h"
#include "draw/pixel_margin.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "draw/sent_area.h"
#include "geometry/curves/conic_arc.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/curves/line_stroker.h"
#include "geometry/curves/point_buffer.h"
#include "geometry/shapes/draw_filled.h"
#include "geometry/shapes/ellipse.h"
#include "geometry/shapes/export_path.h"
#include "geometry/shapes/texture_frame.h"
#include "geometry/surfaces/solids/ring_band.h"
#include "paint/ranges.h"
#include "resources/symbology.h"

namespace {

// The exact road: conic pieces, cut at the view where they reach beyond it.
void drawConics(RDDrawContext& context, const ArcEllipse& arc) {
  std::array<float, 9> weights;
  for (size_t i = 0; i < weights.size(); ++i) weights[i] = i % 2 ? arc.oddWeight : 1;
  drawCurveChain(context, {{}, arc.pointCount / 2u, arc.points.first(arc.pointCount), weights.data()});
}

void drawRing(RDDrawContext& context, const Ring& ring, bool closed) {
  if (context.lineMethod != LineMethod::Stroker && context.insideView) {
    context.fx->setTransformPoints(false);
    return context.fx->ellipse({ring, closed});
  }
  const size_t n = ring.pointCount();
  PointBuffer<Vec3f> points(n);
  RingWalk walk(ring);
  for (size_t i = 0; i < n; ++i) points[i] = walk.next();
  drawCurvePolyline(context, n, points.data(), closed ? LineFlag::SmoothOutline : LineFlag::Smooth);
}

// Dashes are counted in pixels from point to point: they stay in their places where the points do. So do the corners of
// what fits into the view, wherever its border cuts it.
bool needsConics(const RDDrawContext& context, const Ring& ring) {
  const bool dashed = context.lineMethod == LineMethod::BackEnd
                          ? context.lineStyle != nullptr
                          : context.lineMethod == LineMethod::Stroker && strokeNeedsDistances(context);
  if (context.fx->wanted().paths || context.displayContext->clipPathMode() || dashed) return true;
  const RDRenderState& view = *context.renderState;
  return !context.insideView && !(projectedSize(context, ring) <= float(view.viewport.w + view.viewport.h));
}

// Whether the back end gets the lines of the element as they are.
bool paintsWholeLines(const RDDrawContext& context) {
  return context.insideView && context.pass.line > 0 && context.lineMethod != LineMethod::Stroker &&
         context.fx->wanted().picture() && !context.displayContext->clipPathMode();
}

// Draws lines of two points that follow one another, and returns the last one; null when not even the first is such.
template <class Point>
RDGeom* drawLines(RDDrawContext& context, Wire& first, Point* StoredPoints::*points) {
  constexpr size_t most = 200;
  PointBuffer<Point, most> ends(most);
  size_t count = 0;
  RDGeom *last = nullptr, *next = &first;
  for (GeomByType kind; next && count < most && next->classify(kind) == GeomCode::Wire; next = next->next) {
    const Point* const p = kind.wire->points.*points;
    if (kind.wire->count != 2 || !p || p[0] == p[1]) break;  // a dot has a length of its own
    ends[count] = p[0], ends[count + 1] = p[1], count += 2;
    last = next;
  }
  if (!last) return nullptr;
  context.fx->setTransformPoints(true);
  context.fx->lines({LineFlag::Segments | LineFlag::Apart, {count, ends.data()}});
  return last;
}

}  // namespace

void Wire::draw(RDDrawContext& context) {
  if (isPartBeside(points.first(count), context) || !context.passNow(context.pass.line)) return;
  if (count < 3 || !context.subPixel || context.fx->wanted().paths) return drawPolyline(context, points.first(count));
  // Below a pixel three points show all there is.
  points.first(count).visit([&](const auto* p) {
    const std::array ends{p[0], p[count / 2], p[count - 1]};
    drawPolyline(context, {3, ends.data()}, 0);
  });
}

// A back end settles once for each draw what its lines look like.
RDGeom* Wire::drawRun(RDDrawContext& context) {
  if (next && count == 2 && paintsWholeLines(context))
    if (RDGeom* const last =
            points.xyz ? drawLines(context, *this, &StoredPoints::xyz) : drawLines(context, *this, &StoredPoints::xy))
      return last;
  return RDGeom::drawRun(context);
}

void Wire::releaseStorage(GenericPool& pool) {
  points.free(pool);
  pool.free(this);
}

void Points::draw(RDDrawContext& context) {
  if (context.passNow(context.pass.line)) drawPoints(context, points.first(count), colors);
}

namespace {

// In vector output each point is a disc of the line's width, in the line's colour or its own.
void exportPoints(RDDrawContext& context, const PointArray& points, const uint8_t* colors) {
  const RDRenderState& view = *context.renderState;
  const Placement& placement = context.placement;
  const MatSymb* const symbology = context.symbology;
  const float radius = symbology && !(symbology->flags & symb::WorldWidth) ? context.halfWidth() : 0.5f;
  const auto unitAlong = [&](size_t i) {  // in the element, along the screen
    const Vec3f& row = placement.rotation[i];
    return row * (radius / (view.pixelsPerUnit[i] * dot(row, row)));
  };
  const Vec3f across = unitAlong(0), up = unitAlong(1);
  const uint32_t opacity = symbology ? symbology->lineColor & 0xFF000000 : 0;
  context.use(Role::Line);
  if (!context.look.ownColours) colors = nullptr;
  const bool cuts = context.displayContext->clipPathMode();
  for (size_t i = 0; i < points.size(); ++i) {
    const Vec3f p = to<float>(points[i]);
    const float depth = -(dot(placement.rotation[2], p) + placement.originView.z);
    const float scale = view.def.perspective ? depth / view.def.distance : 1;
    const Vec3f middle = placement.toView(p);
    const float size = radius * scale * pixelSize(view);
    const auto liesBeside = [&](const Plane& side) { return distance(side, middle) < -1.001f * size; };
    if (std::ranges::any_of(view.savedPlanes, liesBeside)) continue;
    ExportLooks own;
    if (colors) {
      const uint8_t* c = colors + 3 * i;
      own.line = own.fill = opacity | uint32_t(c[2]) << 16 | uint32_t(c[1]) << 8 | c[0];
      own.width = 1;
    }
    const ExportLooks* const looks = colors ? &own : nullptr;
    if (!cuts &&
        std::ranges::all_of(view.savedPlanes, [&](const Plane& side) { return distance(side, middle) > size; }))
      sendWholeDisc(context, middle, radius, looks);
    else
      clipContoursToView(context, EllipseRegion(p, across * scale, up * scale).outline(), PathMode::Outline,
                         view.exports.polygons, 1, looks);
    noteSentArea(context, [&] {
      const AtExit faces([&] { context.fx->setLineState(false), context.fx->setTransformPoints(false); });
      context.fx->setLineState(true), context.fx->setTransformPoints(true);
      std::array<Vec3f, 8> corners;
      for (size_t k = 0; k < corners.size(); ++k) {
        const float angle = float(k) * float(std::numbers::pi / 4);
        corners[k] = p + (across * std::cos(angle) + up * std::sin(angle)) * scale;
      }
      constexpr uint16_t fan[] = {0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 5, 0, 5, 6, 0, 6, 7};
      context.fx->faces({.indexCount = std::size(fan), .indices = fan, .vertexCount = 8, .positions = corners.data()});
    });
  }
}

}  // namespace

void drawPoints(RDDrawContext& context, const PointArray& points, const uint8_t* colors) {
  if (context.fx->wanted().paths) return exportPoints(context, points, colors);
  // Smooth points are discs; a cloud of them would blur.
  const bool smooth = !points.is3d() || points.size() == 1;
  if (context.glib) context.glib->pointShape = smooth && context.renderState->smoothLines ? 0 : 1;
  if (context.displayContext->clipPathMode()) {
    context.fx->setTransformPoints(false);
    context.displayContext->load(points, colors);
    context.displayContext->drawPoints();
  } else {
    context.fx->setTransformPoints(true);
    context.fx->points(points, colors);
  }
}

void Points::releaseStorage(GenericPool& pool) {
  points.free(pool), pool.free(colors);
  pool.free(this);
}

void ArcEllipse::draw(RDDrawContext& context) {
  if (isPartBeside(points.first(pointCount), context) || !context.passNow(context.pass.line)) return;
  const Ring ring = arcRing(context, center, axisA, axisB, startAngle, sweepAngle);
  if (needsConics(context, ring) || std::abs(sweepAngle) < 0.01f) return drawConics(context, *this);
  const PointArray all = points.first(pointCount);
  drawRing(context, ring, all[0] == all[pointCount - 1u]);  // many files have circles as arcs of a whole turn
}

void ArcEllipse::releaseStorage(GenericPool& pool) {
  points.free(pool);
  pool.free(this);
}

void FullEllipse::draw(RDDrawContext& context) {
  if (isPartBeside(points.first(pointCount), context)) return;
  const FillDecision decision = decideFill(context, filled, points.xy);
  if (!decision) return;
  Ring ring = ellipseRing(context, center, axisA, axisB, decision.fill);
  startAt(ring, startAngle);
  if (needsConics(context, ring)) {
    ArcRegion area(center, axisA, axisB, points, pointCount, oddWeight);
    area.fill = filled;
    return drawRegion(context, area, decision);
  }
  drawFilledArea(
      context, decision, cross(axisA, axisB), [&] { drawRing(context, ring, true); },
      [&](bool, bool faces) {
        if (faces) fill(context, ring);
      });
}

// The texture runs over the square around the ellipse, a gradient in its own directions.
void FullEllipse::fill(RDDrawContext& context, const Ring& ring) const {
  Ring texture{{0.5f, 0.5f, 0}, {0.5f, 0, 0}, {0, 0.5f, 0}, ring.segments};
  if (const GradientFill* gradient = context.symbology ? context.symbology->fillWord : nullptr) {
    const ArcRegion area(center, axisA, axisB, points, pointCount, oddWeight);
    const TexturePlaneRecord frame = gradientFrame(*gradient, area.normal, area.outline());
    const auto along = [&](const Vec3f& p) { return Vec3f{dot(p, frame.uAxis), dot(p, frame.vAxis), 0}; };
    texture = {along(center - frame.origin), along(axisA), along(axisB), ring.segments};
  }
  startAt(texture, startAngle);
  const Mat3f& toView = context.placement.rotation;
  TextureLengths lengths(*context.fx);
  if (context.fillTexture) lengths.set({2 * length(toView * axisA), 2 * length(toView * axisB)});
  const Vec3f normal = normalized(cross(ring.a, ring.b));
  context.fx->setTransformPoints(false);
  context.fx->filledEllipse({.ring = ring, .normal = &normal, .texCoords = &texture});
}

RDGeom* FullEllipse::clone(GenericPool& pool) const {
  FullEllipse* copy = pool.make<FullEllipse>(*this);
  copy->next = nullptr;
  copy->points = points.copy(pool, pointCount);
  return copy;
}

void FullEllipse::releaseStorage(GenericPool& pool) {
  points.free(pool);
  pool.free(this);
}

void Spline::draw(RDDrawContext& context) {
  const PointArray poles = points.first(poleCount);
  if (isPartBeside(poles, context) || !context.passNow(context.pass.line)) return;
  drawCurveChain(context, {{pieces, pieces ? segmentCount : 0}, segmentCount, poles, weights, false, &distances});
}

void Spline::releaseStorage(GenericPool& pool) {
  points.free(pool), pool.free(pieces), pool.free(weights), pool.free(distances.values);
  pool.free(this);
}
