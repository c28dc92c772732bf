#include "draw/glyph_run.h"

const GlyphShape::Loops& GlyphShape::loops(float pixels) const {
  constexpr float tolerance = 0.05f;  // pixels
  size_t level = 0;
  while (level + 1 < sizes.size() && pixels > sizes[level]) ++level;
  Loops& out = loops_[level];
  if (out.ends.empty()) makeLoops(tolerance / sizes[level], out);
  return out;
}
