#include "geometry/curves/curve_elements.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/generic_pool.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "geometry/curves/conic_arc.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/curves/point_buffer.h"
#include "geometry/shapes/draw_filled.h"

namespace {

// The exact road: conic pieces, cut at the view where they reach beyond it.
template <class Ellipse, class Use>
void withConics(const Ellipse& ellipse, Use use) {
  std::array<float, 9> weights;
  for (size_t i = 0; i < weights.size(); ++i) weights[i] = i % 2 ? ellipse.oddWeight : 1;
  use(CurveChain{{}, ellipse.pointCount / 2u, ellipse.points.first(ellipse.pointCount), weights.data()});
}
template <class Ellipse>
void drawConics(RDDrawContext& context, const Ellipse& ellipse) {
  withConics(ellipse, [&](const CurveChain& chain) { drawCurveChain(context, chain); });
}

void drawRing(RDDrawContext& context, const Ring& ring, bool closed) {
  if (context.lineMethod != 0) {
    context.fx->setTransformPoints(0);
    return context.fx->ellipse({ring, closed});
  }
  const size_t n = ring.pointCount();
  PointBuffer<Vec3f> points(n);
  RingWalk walk(ring);
  for (size_t i = 0; i < n; ++i) points[i] = walk.next();
  drawCurvePolyline(context, n, points.data(), closed ? uint32_t(LineFlag::SmoothOutline) : 0);
}

// Fills a whole ellipse as a fan over the points of its rim.
void fillConics(RDDrawContext& context, const FullEllipse& ellipse, bool cutEdges, bool fills, const Vec3f& normal,
                const Vec3f* viewNormal) {
  std::vector<Vec3f> rim;
  withConics(ellipse, [&](const CurveChain& chain) { rim = flattenLoop(context, chain); });
  const size_t n = std::min(rim.size(), size_t(65535));
  PointBuffer<uint16_t, 600> fan(3 * n);
  size_t count = 0;
  for (size_t i = 1; i + 1 < n; ++i)
    for (const size_t k : {size_t(0), i, i + 1}) fan[count++] = uint16_t(k);
  DisplayContext& display = *context.displayContext;
  if (!display.clipPathMode())
    return context.fx->faces({.indexCount = count,
                              .indices = fan.data(),
                              .vertexCount = n,
                              .positions = rim.data(),
                              .constantNormal = viewNormal});
  display.setPointArrays(n, rim.data(), nullptr, nullptr, nullptr);
  display.setFacePlane(&normal, nullptr);
  display.drawIndexedFaces(cutEdges, fills, 3, count, fan.data());
}

bool needsConics(const RDDrawContext& context) {
  return !context.insideView || context.vectorMode || context.displayContext->clipPathMode();
}

}  // namespace

void Wire::draw(RDDrawContext& context) {
  if (!context.passNow(context.pass.line)) return;
  if (!context.subPixel || context.vectorMode) {
    // A wide line that comes back to its start has a joint there, not two blunt ends.
    const PointArray all = points.first(count);
    const bool closes = context.lineMethod == 2 && count > 3 && all[0] == all[count - 1];
    return drawPolyline(context, all, closes ? uint32_t(LineFlag::Outline) : 0);
  }
  // Below a pixel three points show all there is.
  points.first(count).visit([&](const auto* p) {
    const std::array ends{p[0], p[count / 2], p[count - 1]};
    drawPolyline(context, {3, ends.data()}, 0);
  });
}

void Wire::releaseStorage(GenericPool& pool) {
  points.free(pool);
  pool.free(this);
}

void Points::draw(RDDrawContext& context) {
  if (context.passNow(context.pass.line)) drawPoints(context, points.first(count), colors);
}

void drawPoints(RDDrawContext& context, const PointArray& points, const uint8_t* colors) {
  // Smooth points are discs; a cloud of them would blur.
  const bool smooth = !points.is3d() || points.size() == 1;
  if (context.glib) context.glib->pointShape = smooth && context.renderState->smoothLines ? 0 : 1;
  if (context.displayContext->clipPathMode()) {
    context.fx->setTransformPoints(0);
    context.displayContext->load(points, colors);
    context.displayContext->drawPoints();
  } else {
    context.fx->setTransformPoints(1);
    context.fx->points(points, colors);
  }
}

void Points::releaseStorage(GenericPool& pool) {
  points.free(pool), pool.free(colors);
  pool.free(this);
}

void ArcEllipse::draw(RDDrawContext& context) {
  if (!context.passNow(context.pass.line)) return;
  if (needsConics(context) || std::abs(sweepAngle) < 0.01f) return drawConics(context, *this);
  drawRing(context, ellipseRing(context, center, axisA, axisB, startAngle, sweepAngle), false);
}

void ArcEllipse::releaseStorage(GenericPool& pool) {
  points.free(pool);
  pool.free(this);
}

void FullEllipse::draw(RDDrawContext& context) {
  const FillDecision decision = decideFill(context, filled, false);
  if (!decision) return;
  const bool bare = context.locate.mode & 0x4, conics = needsConics(context);
  const Ring ring = conics ? Ring() : ellipseRing(context, center, axisA, axisB);

  const auto outline = [&] {
    if (conics)
      drawConics(context, *this);
    else
      drawRing(context, ring, true);
  };
  const auto fill = [&] {
    context.fx->setTransformPoints(0);
    const Vec3f normal = normalized(cross(axisA, axisB));
    const Vec3f viewNormal = normalized(context.placement.normalMatrix * normal);
    if (conics)
      return fillConics(context, *this, decision.cutEdges, decision.fill || bare, normal, bare ? nullptr : &viewNormal);
    context.fx->filledEllipse({.ring = ring, .normal = bare ? nullptr : &viewNormal});
  };
  if (bare) return fill();
  drawFilledArea(context, decision, outline, fill);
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
  if (context.passNow(context.pass.line))
    drawCurveChain(context, {{}, segmentCount, points.first(poleCount), weights, false, &distances});
}

void Spline::releaseStorage(GenericPool& pool) {
  points.free(pool), pool.free(weights), pool.free(distances.values);
  pool.free(this);
}
