// Finds what lies close together: the plane is halved until each part holds few items.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "kernel/regions/sweep_line.h"

// Its sides belong to it.
struct GridBox {
  GridPoint low, high;
  bool contains(GridPoint p) const { return p.x >= low.x && p.x <= high.x && p.y >= low.y && p.y <= high.y; }
  bool meets(const GridBox& b) const {
    return low.x <= b.high.x && b.low.x <= high.x && low.y <= b.high.y && b.low.y <= high.y;
  }
};

// Whether an edge comes as near to a box as the square around a point on its side.
inline bool touches(GridPoint a, GridPoint b, const GridBox& box) {
  const GridPoint low{box.low.x - 1, box.low.y - 1}, high{box.high.x + 1, box.high.y + 1};
  const auto [left, right] = std::minmax(a.x, b.x);
  const auto [bottom, top] = std::minmax(a.y, b.y);
  if (right < low.x || left > high.x || top < low.y || bottom > high.y) return false;
  if (left >= low.x && right <= high.x && bottom >= low.y && top <= high.y) return true;
  const bool rises = (b.x > a.x) == (b.y > a.y);
  const int64_t first = turn(a, b, {low.x, rises ? high.y : low.y}),
                second = turn(a, b, {high.x, rises ? low.y : high.y});
  return (first <= 0 || second <= 0) && (first >= 0 || second >= 0);
}

// `touches(item, box)`: whether the item has a share in the box. `visit(items, box)` is called with the parts, in which
// the items keep their order; it returns false when a part with this many items is to be divided further. An item may
// stand in several parts.
template <class Touches, class Visit>
class PieceTree {
 public:
  PieceTree(Touches touches, Visit visit) : touches_(touches), visit_(visit) {}

  void run(size_t count, const GridBox& box) {
    items_.clear();
    for (uint32_t i = 0; i < count; ++i) items_.push_back(i);
    divide(0, box, 0);
  }

 private:
  // Items that lie over each other are not parted by any number of cuts: `vain` counts those that only repeated them.
  void divide(size_t first, const GridBox& box, int vain) {
    const size_t end = items_.size(), count = end - first;
    const int64_t width = int64_t(box.high.x) - box.low.x, height = int64_t(box.high.y) - box.low.y;
    const bool last = vain > 3 || (width < 2 && height < 2);
    if (!count || visit_(std::span<const uint32_t>(items_).subspan(first), box, last) || last) return;
    GridBox halves[] = {box, box};
    if (width >= height)
      halves[0].high.x = int32_t(box.low.x + width / 2), halves[1].low.x = halves[0].high.x + 1;
    else
      halves[0].high.y = int32_t(box.low.y + height / 2), halves[1].low.y = halves[0].high.y + 1;
    size_t sizes[2] = {};
    for (size_t k = 0; k < 2; ++k)
      for (size_t i = first; i < end; ++i)
        if (touches_(items_[i], halves[k])) items_.push_back(items_[i]), ++sizes[k];
    vain = sizes[0] + sizes[1] > count + count * 7 / 8 ? vain + 1 : sizes[0] && sizes[1] ? 0 : vain;
    divide(end + sizes[0], halves[1], vain);
    items_.resize(end + sizes[0]);
    divide(end, halves[0], vain);
    items_.resize(end);
  }

  Touches touches_;
  Visit visit_;
  std::vector<uint32_t> items_;
};
