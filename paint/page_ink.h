// Where a page was drawn on, roughly: an export sends paper-coloured fills only where they hide something.
#pragma once

#include <algorithm>
#include <bitset>
#include <cmath>

#include "base/vec.h"

class PageInk {
 public:
  struct Box {
    Vec2f low{HUGE_VALF, HUGE_VALF}, high{-HUGE_VALF, -HUGE_VALF};
    void add(Vec2f p) {
      low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    }
  };

  // Of a page of this size, in pixels.
  explicit PageInk(Vec2f size) : scale_{side / std::max(size.x, 1.0f), side / std::max(size.y, 1.0f)} {}

  void add(const Box& box) {
    forCells(box, 0, [this](size_t i) { return cells_[i] = true, false; });
  }
  // It has paper alone again.
  void clear(const Box& box) {
    forCells(box, 1, [this](size_t i) { return cells_[i] = false, false; });
  }
  bool meets(const Box& box) const {
    return forCells(box, 0, [this](size_t i) { return cells_[i]; });
  }

 private:
  static constexpr int side = 256;  // cells

  // Until f says yes: the cells that a box touches, or those that lie in it with all around them.
  template <class F>
  bool forCells(const Box& box, int inset, F f) const {
    const auto cell = [](float at) { return at > 0 ? int(std::min(at, side - 1.0f)) : 0; };  // also for NaN
    const int left = cell(box.low.x * scale_.x) + inset, right = cell(box.high.x * scale_.x) - inset;
    const int low = cell(box.low.y * scale_.y) + inset, high = cell(box.high.y * scale_.y) - inset;
    for (int y = low; y <= high; ++y)
      for (int x = left; x <= right; ++x)
        if (f(size_t(y * side + x))) return true;
    return false;
  }

  Vec2f scale_;
  std::bitset<side * side> cells_;
};
