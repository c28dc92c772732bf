// Primitives painted by a graphics device.
#pragma once

#include "fx/sink.h"

class DeviceSink : public Sink {
 public:
  void points(const PointArray& points, const uint8_t* colours) override;
  void lines(const LineSet& set) override;
  void faces(const FaceSet& set) override;
  void lists(const TessLists& lists) override;
  bool fillsGlyphs() const override { return true; }
  void glyphs(const GlyphRun& run) override;
};
