// Finds what lies close together: the plane is halved until each part holds few items.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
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
  if (std::max(a.x, b.x) < low.x || std::min(a.x, b.x) > high.x || std::max(a.y, b.y) < low.y ||
      std::min(a.y, b.y) > high.y)
    return false;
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
    items_.resize(count);
    std::iota(items_.begin(), items_.end(), 0);
    divide(0, count, box);
  }

 private:
  // Halves the box along one side and puts the items of both parts behind `end`. Returns the pairs that are left to
  // compare.
  double split(size_t first, size_t end, const GridBox& box, bool along, GridBox (&halves)[2], size_t (&sizes)[2]) {
    halves[0] = halves[1] = box;
    if (along)
      halves[0].high.x = box.low.x + (box.high.x - box.low.x) / 2, halves[1].low.x = halves[0].high.x + 1;
    else
      halves[0].high.y = box.low.y + (box.high.y - box.low.y) / 2, halves[1].low.y = halves[0].high.y + 1;
    const size_t count = end - first;
    items_.resize(std::max(items_.size(), end + 2 * count));
    size_t to[] = {end, end + count};
    for (size_t i = first; i < end; ++i)
      for (size_t k = 0; k < 2; ++k) items_[to[k]] = items_[i], to[k] += touches_(items_[i], halves[k]) ? 1 : 0;
    sizes[0] = to[0] - end, sizes[1] = to[1] - end - count;
    return double(sizes[0]) * double(sizes[0]) + double(sizes[1]) * double(sizes[1]);
  }

  void divide(size_t first, size_t end, const GridBox& box) {
    const size_t count = end - first;
    const int32_t width = box.high.x - box.low.x, height = box.high.y - box.low.y;
    const auto visit = [&](bool last) { return visit_(std::span<const uint32_t>(&items_[first], count), box, last); };
    const bool last = width < 2 && height < 2;
    if (!count || visit(last) || last) return;
    // Items that lie over each other, or lines that cross the whole box, are not parted by any number of cuts. Those
    // that crowd together in one half may be.
    GridBox halves[2];
    size_t sizes[2];
    const double pairs = double(count) * double(count);
    double left = split(first, end, box, width >= height, halves, sizes);
    const auto isParted = [&] { return left <= 0.9 * pairs || std::min(sizes[0], sizes[1]) <= count / 8; };
    if (!isParted() && std::min(width, height) > 1) left = split(first, end, box, width < height, halves, sizes);
    if (!isParted()) return (void)visit(true);
    divide(end + count, end + count + sizes[1], halves[1]);
    divide(end, end + sizes[0], halves[0]);
  }

  Touches touches_;
  Visit visit_;
  std::vector<uint32_t> items_;  // of the parts under way; each part stands behind those that hold it
};
