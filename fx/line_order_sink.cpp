/*
 * Passes primitives on to another sink in one of two passes, chosen by paintInto. The marking pass
 * notes the planes of lines as they come, and draws an area only if it lies in a plane noted
 * before it, so lines and areas have to arrive in their painting order. The other pass draws areas
 * as they are and lines with the Covered bit set up. begin forgets the planes, so that lines of
 * one picture do not count for the next.
 */
#include "fx/line_order_sink.h"

#include <algorithm>
#include <span>

#include "draw/draw_context.h"
#include "draw/glyph_run.h"
#include "draw/paint_mode.h"
#include "draw/project.h"
#include "draw/rdglib.h"
#include "draw/thinning.h"

void LineOrderSink::drawLine(FunctionRef<void()> draw, bool isThin) {
  RDGlib& glib = *context_->glib;
  if (!marks_) {
    glib.addStencilBits(StencilBit::Covered);
    draw();
    return glib.removeStencilBits(StencilBit::Covered);
  }
  // What lies behind the line covers none of the pixels that it touches.
  Look whole = context_->look;
  // Smooth edges touch pixels only in part, so the marking pass draws them whole. A thin smooth
  // line becomes a hard one that is a pixel wider, 2 instead of 1; other smooth ones keep their
  // width. The look of the context is put back at the end.
  if (whole.smoothing == Look::Smooth) whole.smoothing = isThin ? Look::Hard : Look::WholePixels, whole.width += isThin;
  glib.setLook(whole);
  glib.setupStencil(StencilBit::Covered, RDGlib::Within);
  glib.depthWriteFlag = 1;
  draw();
  glib.endStencil(StencilBit::Covered);
  glib.setLook(context_->look);
}

void LineOrderSink::drawArea(FunctionRef<void()> draw) {
  if (!marks_) return draw();
  RDGlib& glib = *context_->glib;
  glib.setupStencil(StencilBit::Covered, RDGlib::Sets | RDGlib::Within);
  draw();
  glib.endStencil(StencilBit::Covered);
  glib.removeStencilBits(StencilBit::Covered);
}

// Planes are told by their part of the view's depth. Areas a little beside them mark nothing wrong: depths decide.
float LineOrderSink::planeAt(float z) const { return z / context_->renderState->def.far; }

void LineOrderSink::notePlanes(const PointArray& points) {
  if (!marks_) return;
  points.visit([&]<class Point>(const Point* p) {
    const thinning::ToView<Point> toView(context_->placement);
    // Depths are compared in view space, so points that are still to be transformed go through the
    // placement first, and the others are only widened.
    const auto z = [&](size_t i) { return (transforms(points) ? toView(p[i]) : to<float>(points.widened(p[i]))).z; };
    const auto plane = [this](float at) { return planeAt(at); };
    planes_.next(PaintingOrder::placeOf(
        points.size(), z, plane, true, [] { return 0.0f; }, found_));
  });
}

bool LineOrderSink::anyLinesAt(float z) const {
  const float plane = planeAt(z);
  // Asks with the same scaled depth that notePlanes stored, as the two would not match otherwise.
  return planes_.isIn({&plane, 1});
}

void LineOrderSink::points(const PointArray& points, const uint8_t* colours) {
  notePlanes(points);
  drawLine([&] { painter_->points(points, colours); });
}
void LineOrderSink::lines(const LineSet& set) {
  notePlanes(set.points);
  drawLine([&] { painter_->lines(set); }, true);
}
void LineOrderSink::faces(const FaceSet& set) {
  const auto draw = [&] { painter_->faces(set); };
  const std::span<const Vec3f> points(set.positions, set.vertexCount);
  // Faces whose role is not that of a face, such as those that make up a line, count as lines:
  // their planes are noted and they are drawn as one.
  if (!isFace(context_->look.role)) return notePlanes({points.size(), points.data()}), drawLine(draw);
  const auto z = [&](const Vec3f& p) { return options_->transformPoints ? context_->placement.toView(p).z : p.z; };
  const auto liesOverLines = [&] {
    // Only an area whose depths are all exactly equal lies along the screen; a tilted one is not
    // drawn in the marking pass.
    const float first = z(points[0]);
    return anyLinesAt(first) && std::ranges::all_of(points, [&](const Vec3f& p) { return z(p) == first; });
  };
  // With no planes noted yet, the test is skipped before it transforms a single point.
  if (!marks_ || (!planes_.empty() && liesOverLines())) drawArea(draw);
}
void LineOrderSink::lists(const TessLists& lists) {
  FloatBox box;
  // The box is needed only for marking, and the condition below reads it only then. Positions are
  // taken as view depths without a transform.
  if (marks_) forEachVertex(lists, [&](const TessVertex& v) { box.add(v.position); });
  if (!marks_ || (box.min.z == box.max.z && anyLinesAt(box.min.z))) drawArea([&] { painter_->lists(lists); });
}
// Texts lie over all else in their plane.
void LineOrderSink::glyphs(const GlyphRun& run) {
  const auto draw = [&] { painter_->glyphs(run); };
  // Other glyphs go straight to the painter in both passes and leave no planes behind. Those that
  // are lines are placed by the middle line of their first shape.
  if (!run.isLine()) return draw();
  notePlanes({run.shapes[0]->middle.ends.size(), run.shapes[0]->middle.ends.data()});
  drawLine(draw);
}
