// Where a page was drawn on, roughly: an export sends paper-coloured fills only where they hide something.
#pragma once

#include <algorithm>
#include <array>
#include <bitset>
#include <cmath>
#include <cstddef>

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
  explicit PageInk(Vec2f size) : scale_{float(side) / std::max(size.x, 1.0f), float(side) / std::max(size.y, 1.0f)} {}

  void add(const Box& box) {
    forRows(box, 0, [this](size_t y, const Row& cells) { rows_[y] |= cells; });
  }
  // It has paper alone again.
  void clear(const Box& box) {
    forRows(box, 1, [this](size_t y, const Row& cells) { rows_[y] &= ~cells; });
  }
  bool meets(const Box& box) const {
    bool any = false;
    forRows(box, 0, [&](size_t y, const Row& cells) { any = any || (rows_[y] & cells).any(); });
    return any;
  }

 private:
  static constexpr size_t side = 256;  // cells
  using Row = std::bitset<side>;

  // The cells that a box touches, or those that lie in it with all around them.
  template <class F>
  void forRows(const Box& box, size_t inset, F f) const {
    const auto cell = [](float at) { return at > 0 ? size_t(std::min(at, side - 1.0f)) : 0; };  // also for NaN
    const size_t left = cell(box.low.x * scale_.x) + inset, right = cell(box.high.x * scale_.x) + 1 - inset;
    const size_t low = cell(box.low.y * scale_.y) + inset, high = cell(box.high.y * scale_.y) + 1 - inset;
    if (left >= right) return;
    const Row cells = ~Row() >> (side - (right - left)) << left;
    for (size_t y = low; y < high; ++y) f(y, cells);
  }

  Vec2f scale_;
  std::array<Row, side> rows_;
};
