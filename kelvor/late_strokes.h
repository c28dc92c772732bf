// What strokes cover that wait with the lines: see kelvor/late_lines.h, which has their places.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "kelvor/items.h"

namespace kelvor {

class LateStrokes {
 public:
  // So many take a lot of memory, and nobody sees more of them on their own: the next ones are painted at once.
  bool isFull() const { return strokes_.size() >= 1 << 16; }
  // Numbers of their middles grow from one to the next.
  void add(uint32_t middle, const GlyphItem& stroke);
  // It stays until the next one is added.
  GlyphItem of(uint32_t middle) const;
  void renumber(uint32_t middle, uint32_t now) { strokes_[find(middle)].middle = now; }
  void clear() { strokes_.clear(), corners_.clear(), ends_.clear(), widths_.clear(); }
  size_t count() const { return strokes_.size(); }

 private:
  struct Stroke {
    uint32_t middle;
    size_t firstCorner, firstEnd;  // of its loops
    size_t firstWidth;             // of its middle
    GlyphItem item;
  };
  size_t find(uint32_t middle) const;

  std::vector<Stroke> strokes_;
  std::vector<Vec2f> corners_;
  std::vector<uint32_t> ends_;
  std::vector<float> widths_;
};

}  // namespace kelvor
