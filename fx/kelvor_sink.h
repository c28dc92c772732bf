// Primitives painted by the software back end.
#pragma once

#include "fx/sink.h"

class KelvorSink : public Sink {
 public:
  void points(const PointArray& points, const uint8_t* colours) override;
  void lines(const LineSet& set) override;
  void faces(const FaceSet& set) override;
  void lists(const TessLists& lists) override;
  bool fillsGlyphs() const override { return true; }
  void glyphs(const GlyphRun& run) override;

  // Solids as they are, without edges. The first ring of a cone has no fewer segments than the second.
  void cone(const ConeSet& set);
  void ringStack(const RingStack& stack);

 private:
  std::vector<Vec3f> widened_;
  std::vector<Ring> rings_, ringNormals_;  // of a closed surface
};
