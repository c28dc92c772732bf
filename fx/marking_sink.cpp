#include "fx/marking_sink.h"

#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "draw/rdglib.h"

bool MarkingSink::marksLinesAlone() const { return context_->markMode == ModeBit::MarkLines; }

template <class Draw>
void MarkingSink::mark(bool isLine, Draw draw) {
  if (!context_->glib) return;
  RDGlib& glib = *context_->glib;
  const int sets = marksDrawings || isLine || !marksLinesAlone() ? RDGlib::Sets : 0;
  glib.setupStencil(StencilBit::Marked, sets | RDGlib::Within | (marksDrawings ? 0 : RDGlib::Paints));
  draw();
  glib.endStencil(StencilBit::Marked);
  glib.removeStencilBits(StencilBit::Marked);
}

void MarkingSink::points(const PointArray& points, const uint8_t* colours) {
  mark(true, [&] { painter_->points(points, colours); });
}
void MarkingSink::lines(const LineSet& set) {
  mark(true, [&] { painter_->lines(set); });
}
// Strokes and large text come as faces.
void MarkingSink::faces(const FaceSet& set) {
  mark(!isFace(context_->look.role), [&] { painter_->faces(set); });
}
void MarkingSink::lists(const TessLists& lists) {
  mark(false, [&] { painter_->lists(lists); });
}
void MarkingSink::glyphs(const GlyphRun& run) {
  mark(true, [&] { painter_->glyphs(run); });
}
