// What strokes cover that wait with the lines, and characters that lie over these: see kelvor/late_lines.h, which has
// their places.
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
  void clear() { strokes_.clear(), corners_.clear(), ends_.clear(), texts_.clear(); }

  // Those from one on are the characters of a text, which reaches so far and lies at a depth.
  void joinText(size_t first, const ClipRect& reach, float depth) {
    texts_.push_back({reach, depth, first, strokes_.size()});
  }
  size_t count() const { return strokes_.size(); }
  bool anyText() const { return !texts_.empty(); }
  // Each draw looks where they are: with more of them that would take long.
  bool haveRoomForText() const { return texts_.size() < 1000 && !isFull(); }
  // Forgets texts in an area that are not behind a depth. Calls f(number of the middle) for each character.
  template <class F>
  void takeTexts(const ClipRect& area, float depth, F f) {
    std::erase_if(texts_, [&](const Text& t) {
      const ClipRect both = intersection(t.reach, area);
      if (t.depth < depth || both.left >= both.right || both.top >= both.bottom) return false;
      for (size_t i = t.first; i < t.end; ++i) f(strokes_[i].middle);
      return true;
    });
  }

 private:
  struct Text {
    ClipRect reach;
    float depth;
    size_t first, end;
  };
  struct Stroke {
    uint32_t middle;
    size_t firstCorner, firstEnd;  // of its loops
    GlyphItem item;
  };
  size_t find(uint32_t middle) const;

  std::vector<Stroke> strokes_;
  std::vector<Vec2f> corners_;
  std::vector<uint32_t> ends_;
  std::vector<Text> texts_;
};

}  // namespace kelvor
