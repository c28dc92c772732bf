// Paints for a hidden-line display that marks pixels in the stencil, so that displays which ask for it leave them
// alone: all that it draws, or its visible lines.
#pragma once

#include "fx/sink.h"

class MarkingSink : public Sink {
 public:
  void paintInto(Sink& painter) { painter_ = &painter; }
  void points(const PointArray& points, const uint8_t* colours) override;
  void lines(const LineSet& set) override;
  void faces(const FaceSet& set) override;
  void lists(const TessLists& lists) override;
  bool fillsGlyphs() const override { return painter_->fillsGlyphs(); }
  void glyphs(const GlyphRun& run) override;

  // Whether faces take the marks of what they hide, and leave none.
  bool marksLinesAlone() const;
  bool marksDrawings = false;  // faces come for the lines of the drawings on them alone

 private:
  template <class Draw>
  void mark(bool isLine, Draw draw);

  Sink* painter_ = nullptr;
};
