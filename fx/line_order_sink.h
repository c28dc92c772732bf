// Paints lines that come when all lights have shone on the areas: a pass before them marks where areas lie over lines
// that came before these in their plane, and the lines leave such pixels alone.
#pragma once

#include <vector>

#include "base/function_ref.h"
#include "draw/painting_order.h"
#include "fx/sink.h"

class LineOrderSink final : public Sink {
 public:
  // Either marks what areas cover, or draws all but lines there.
  void paintInto(Sink& painter, bool marks) { painter_ = &painter, marks_ = marks; }
  // Lines of another picture follow.
  void begin() { planes_.clear(); }
  void points(const PointArray& points, const uint8_t* colours) override;
  void lines(const LineSet& set) override;
  void faces(const FaceSet& set) override;
  void lists(const TessLists& lists) override;
  bool fillsGlyphs() const override { return painter_->fillsGlyphs(); }
  void glyphs(const GlyphRun& run) override;

 private:
  void drawLine(FunctionRef<void()> draw, bool isThin = false);
  void drawArea(FunctionRef<void()> draw);
  // Notes in which planes along the screen lines lie; areas beside them cover none.
  void notePlanes(const PointArray& points);
  bool anyLinesAt(float z) const;
  float planeAt(float z) const;

  Sink* painter_ = nullptr;
  bool marks_ = false;
  PaintingOrder planes_;  // that have lines
  std::vector<float> found_;
};
