// Characters that wait, by turns with the lines: see kelvor/late_lines.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "kelvor/bands.h"
#include "kelvor/glyph_masks.h"
#include "kelvor/late_strokes.h"

namespace kelvor {

class LateTexts {
 public:
  struct Look {
    Bands::Kept draw;
    ClipAreas::Area area;  // outside of which they do not show, or null
  };

  bool empty() const { return runs_.empty(); }
  // So many take a lot of memory, and nobody can read them: the next ones are painted at once.
  bool isFull() const { return masks_.size() >= 1 << 20 || shapes_.isFull(); }
  // Those that follow look like this, and lie over so many lines.
  void begin(size_t lines, const Bands::Kept& draw, const ClipAreas::Area& area);
  void add(std::span<const Mask> masks);
  void add(const GlyphItem& glyph);
  void clear();

  // Calls paint(Look&, masks) or paint(Look&, glyph) for those from `next` on that lie below the line with this number.
  // False when there are none.
  template <class Paint>
  bool paint(size_t& next, size_t line, Paint paint) {
    const size_t first = next;
    for (; next < runs_.size() && runs_[next].lines <= line; ++next) {
      const Run& run = runs_[next];
      if (run.end)
        paint(looks_[run.look], std::span<const Mask>(masks_).subspan(run.first, run.end - run.first));
      else
        paint(looks_[run.look], shapes_.of(uint32_t(run.first)));
    }
    return next > first;
  }
  // The line has another number now. Goes on from `next`, as lines do.
  void renumber(size_t& next, size_t line, size_t now) {
    for (; next < runs_.size() && runs_[next].lines <= line; ++next) runs_[next].lines = now;
  }
  void useTarget(const RasterTarget& target) {
    for (Look& look : looks_) look.draw.change().state.target = target;
  }
  void noteShown() { shown_ = runs_.size(); }
  size_t shown() const { return shown_; }

 private:
  // Characters with masks, or a single one without.
  struct Run {
    size_t lines;
    uint32_t look;
    size_t first, end;  // 0 without
  };
  std::vector<Run> runs_;
  std::vector<Look> looks_;
  std::vector<Mask> masks_;
  LateStrokes shapes_;
  std::shared_ptr<const void> known_;  // the masks
  size_t lines_ = 0, shown_ = 0;
  uint32_t look_ = 0;
};

}  // namespace kelvor
