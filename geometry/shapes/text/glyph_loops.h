// Areas of glyphs as loops of straight lines, and what a clip leaves of them.
#pragma once

#include <span>
#include <vector>

#include "draw/glyph_run.h"

struct Region;

// Follows the outline of a region, with curves as so many lines that they stray no further than the tolerance.
void addLoops(const Region& region, float tolerance, GlyphShape::Loops& out);

// A side of an area: inside is where x * normal.x + y * normal.y is `least` or more.
struct GlyphSide {
  Vec2f normal;
  float least;
  float distance(Vec2f p) const { return dot(p, normal) - least; }
};

// A glyph as far as it lies within parts that do not overlap, each inside all of its sides.
class CutGlyph final : public GlyphShape {
 public:
  explicit CutGlyph(const GlyphShape& whole) : GlyphShape(false), whole_(whole) {}
  void addPart(std::span<const GlyphSide> sides);
  bool empty() const { return parts_.empty(); }

 private:
  void makeLoops(float pixels, Loops& out) const override;

  const GlyphShape& whole_;
  std::vector<std::vector<GlyphSide>> parts_;
  std::vector<Vec2f> corners_;  // of all parts
};
