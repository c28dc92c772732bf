#include "geometry/curves/curve_elements.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/generic_pool.h"
#include "fx/rdfx.h"
#include "geometry/curves/conic_arc.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/curves/point_buffer.h"
#include "geometry/shapes/draw_filled.h"
#include "kelvor/rdglib.h"
#include "view/draw_context.h"

namespace {

template <class Geom>
PointArray pointsOf(const Geom& g, size_t n) {
  return g.xyz ? PointArray(n, g.xyz) : PointArray(n, g.xy);
}

template <class Geom>
void release(Geom* geometry, GenericPool& pool) {
  pool.free(geometry->xyz), pool.free(geometry->xy);
  pool.free(geometry);
}

// The exact road: conic pieces, cut at the view where they reach beyond it.
template <class Ellipse, class Use>
void withConics(const Ellipse& ellipse, Use use) {
  std::array<float, 9> weights;
  for (size_t i = 0; i < weights.size(); ++i) weights[i] = i % 2 ? ellipse.oddWeight : 1;
  use(CurveChain{{}, ellipse.pointCount / 2u, pointsOf(ellipse, ellipse.pointCount), weights.data()});
}
template <class Ellipse>
void drawConics(RDDrawContext& context, const Ellipse& ellipse) {
  withConics(ellipse, [&](const CurveChain& chain) { drawCurveChain(context, chain); });
}

void drawSteps(RDDrawContext& context, const EllipseSteps& steps, bool closed) {
  if (context.lineMethod != 0) {
    context.fx->setTransformPoints(0);
    return context.fx->ellipse(
        {steps.segments, steps.center, steps.ring.first, steps.ring.second, steps.ring.k, closed});
  }
  const size_t n = size_t(steps.segments) + 1;
  PointBuffer<Vec3f> points(n);
  Ring ring = steps.ring;
  for (size_t i = 0; i < n; ++i) points[i] = steps.center + ring.next();
  drawCurvePolyline(context, n, points.data(), closed ? uint32_t(LineFlag::SmoothOutline) : 0);
}

bool needsConics(const RDDrawContext& context) {
  return !context.insideView || context.vectorMode || context.displayContext->clipPathMode();
}

}  // namespace

void Wire::draw(RDDrawContext& context) {
  if (!context.passNow(context.pass.line)) return;
  if (!context.subPixel || context.vectorMode) {
    // A wide line that comes back to its start has a joint there, not two blunt ends.
    const bool closes = context.lineMethod == 2 && count > 3 && points()[0] == points()[count - 1];
    return drawPolyline(context, points(), closes ? uint32_t(LineFlag::Outline) : 0);
  }
  // Below a pixel three points show all there is.
  const auto ends = [&](const auto* p) { return std::array{p[0], p[count / 2], p[count - 1]}; };
  if (xyz)
    drawPolyline(context, {3, ends(xyz).data()}, 0);
  else
    drawPolyline(context, {3, ends(xy).data()}, 0);
}

void Wire::releaseStorage(GenericPool& pool) { release(this, pool); }

void Points::draw(RDDrawContext& context) {
  if (context.passNow(context.pass.line)) drawPoints(context, points(), colors);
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

void Points::releaseStorage(GenericPool& pool) { release(this, pool); }

void ArcEllipse::draw(RDDrawContext& context) {
  if (!context.passNow(context.pass.line)) return;
  if (needsConics(context) || std::abs(sweepAngle) < 0.01f) return drawConics(context, *this);
  drawSteps(context, ellipseSteps(context, center, axisA, axisB, startAngle, sweepAngle), false);
}

void ArcEllipse::releaseStorage(GenericPool& pool) { release(this, pool); }

void FullEllipse::draw(RDDrawContext& context) {
  const FillDecision decision = decideFill(context, filled, false);
  if (!decision) return;
  const bool bare = context.locate.mode & 0x4;
  constexpr float fullTurn = 6.2831855f;
  const bool conics = needsConics(context);
  const EllipseSteps steps = conics ? EllipseSteps() : ellipseSteps(context, center, axisA, axisB, 0, fullTurn);
  const Vec3f normal = normalized(cross(axisA, axisB)),
              viewNormal = normalized(context.placement.normalMatrix * normal);

  const auto outline = [&] {
    if (conics)
      drawConics(context, *this);
    else
      drawSteps(context, steps, true);
  };
  const auto fill = [&] {
    DisplayContext& display = *context.displayContext;
    context.fx->setTransformPoints(0);
    if (!conics)
      return context.fx->fillEllipse(steps.segments, steps.center, steps.ring.first, steps.ring.second, steps.ring.k,
                                     bare ? nullptr : &viewNormal);
    std::vector<Vec3f> rim;
    withConics(*this, [&](const CurveChain& chain) { rim = flattenLoop(context, chain); });
    const size_t n = std::min(rim.size(), size_t(65535));
    PointBuffer<uint16_t, 600> fan(3 * n);
    size_t count = 0;
    for (size_t i = 1; i + 1 < n; ++i)
      for (const size_t k : {size_t(0), i, i + 1}) fan[count++] = uint16_t(k);
    if (!display.clipPathMode())
      return context.fx->drawIndexedTriangles(FaceKind::Triangles, count, fan.data(), n, rim.data(), nullptr,
                                              bare ? nullptr : &viewNormal);
    display.setPointArrays(n, rim.data(), nullptr, nullptr, nullptr);
    display.setFacePlane(&normal, nullptr);
    display.drawIndexedFaces(decision.cutEdges, decision.fill || bare, 3, count, fan.data());
  };
  if (bare) return fill();
  drawFilledArea(context, decision, outline, fill);
}

RDGeom* FullEllipse::clone(GenericPool& pool) const {
  const auto copied = [&](const auto* from) {
    auto* out = from ? pool.array<std::remove_cvref_t<decltype(*from)>>(pointCount) : nullptr;
    if (from) std::copy_n(from, pointCount, out);
    return out;
  };
  FullEllipse* copy = pool.make<FullEllipse>(*this);
  copy->next = nullptr;
  copy->xyz = copied(xyz), copy->xy = copied(xy);
  return copy;
}

void FullEllipse::releaseStorage(GenericPool& pool) { release(this, pool); }

void Spline::draw(RDDrawContext& context) {
  if (context.passNow(context.pass.line))
    drawCurveChain(context, {{}, segmentCount, pointsOf(*this, poleCount), weights, false, &distances});
}

void Spline::releaseStorage(GenericPool& pool) {
  pool.free(weights), pool.free(distances.values);
  release(this, pool);
}
