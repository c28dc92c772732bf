#include "draw/glyph_run.h"

#include <utility>

const std::shared_ptr<const GlyphShape::Loops>& GlyphShape::loops(float pixels) const {
  if (areGiven_) return loops_[0];
  size_t level = 0;
  while (level + 1 < sizes.size() && pixels > sizes[level]) ++level;
  std::shared_ptr<const Loops>& loops = loops_[level];
  if (!loops) {
    auto made = std::make_shared<Loops>();
    makeLoops(sizes[level], *made);
    loops = std::move(made);
  }
  return loops;
}
