#include "d3d/overlaps.h"

#include <algorithm>
#include <limits>

namespace d3d {

void Overlaps::begin(int32_t width, int32_t height) {
  constexpr int largest = 2048;
  const int side = std::max(width, height) / largest + 1;
  const int columns = (width + side - 1) / side, rows = (height + side - 1) / side;
  added_.clear();
  before_ += used_, used_ = everywhere_ = 0;
  const bool fits = side == side_ && columns == columns_ && rows == rows_;
  if (fits && before_ + most <= std::numeric_limits<uint16_t>::max()) return;
  side_ = side, columns_ = columns, rows_ = rows, before_ = 0;
  cells_.assign(size_t(columns) * size_t(rows), 0);
}

Overlaps::Part Overlaps::partOf(const gpu::Area& a) const {
  const auto cell = [this](int32_t at, int count) { return std::clamp(at, 0, count * side_) / side_; };
  const int left = cell(a.x, columns_), right = cell(a.x + a.width + side_ - 1, columns_);
  const int top = cell(a.y, rows_), bottom = cell(a.y + a.height + side_ - 1, rows_);
  if (left >= right || top >= bottom) return {};
  constexpr size_t share = 32;
  return {left, top, right, bottom, size_t(right - left) * size_t(bottom - top) > cells_.size() / share};
}

void Overlaps::lay(const Added& added) {
  const Part p = partOf(added.pixels);
  used_ = std::max(used_, added.number);
  if (p.isLarge) return void(everywhere_ = std::max(everywhere_, added.number));
  for (int y = p.top; y < p.bottom; ++y)
    std::fill_n(&cells_[size_t(y) * size_t(columns_) + size_t(p.left)], p.right - p.left,
                uint16_t(before_ + added.number));
}

size_t Overlaps::last(const gpu::Area& pixels) {
  for (const Added& added : added_) lay(added);
  added_.clear();
  const Part p = partOf(pixels);
  if (p.isLarge) return used_;
  if (p.top >= p.bottom) return 0;
  size_t last = before_ + everywhere_;
  for (int y = p.top; y < p.bottom; ++y) {
    const uint16_t* const row = &cells_[size_t(y) * size_t(columns_)];
    for (int x = p.left; x < p.right; ++x) last = std::max<size_t>(last, row[x]);
  }
  return last - before_;
}

}  // namespace d3d
