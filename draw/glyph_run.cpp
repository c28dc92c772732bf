#include "draw/glyph_run.h"

#include <utility>

const GlyphShape::Loops& GlyphShape::loops(float pixels) const {
  if (given_) return *given_;
  size_t level = 0;
  while (level + 1 < sizes.size() && pixels > sizes[level]) ++level;
  std::unique_ptr<const Loops>& loops = loops_[level];
  if (!loops) {
    auto made = std::make_unique<Loops>();
    makeLoops(sizes[level], *made);
    loops = std::move(made);
  }
  return *loops;
}
