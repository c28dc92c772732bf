#include "device/overlaps.h"

#include <algorithm>
#include <limits>

namespace device {

void Overlaps::begin(int32_t width, int32_t height) {
  constexpr int largest = 2048;
  const int side = std::max(width, height) / largest + 1;
  const int columns = (width + side - 1) / side, rows = (height + side - 1) / side;
  added_.clear();
  before_ += used_.number, used_ = everywhere_ = {};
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

void Overlaps::Last::add(const Added& added) {
  if (added.number < number) return;
  plane = added.number > number || plane == added.plane ? added.plane : uint16_t(0);
  number = added.number;
}

void Overlaps::lay(const Added& added) {
  const Part p = partOf(added.pixels);
  used_.add(added);
  if (p.isLarge) return everywhere_.add(added);
  for (int y = p.top; y < p.bottom; ++y)
    std::fill_n(&cells_[size_t(y) * size_t(columns_) + size_t(p.left)], p.right - p.left,
                uint32_t(before_ + added.number) << 16 | added.plane);
}

size_t Overlaps::last(const gpu::Area& pixels) {
  for (const Added& added : added_) lay(added);
  added_.clear();
  const Part p = partOf(pixels);
  if (p.isLarge) return used_.number;
  if (p.top >= p.bottom) return 0;
  auto last = uint32_t(before_ + everywhere_.number) << 16;
  for (int y = p.top; y < p.bottom; ++y) {
    const uint32_t* const row = &cells_[size_t(y) * size_t(columns_)];
    for (int x = p.left; x < p.right; ++x) last = std::max(last, row[x]);
  }
  return (last >> 16) - before_;
}

bool Overlaps::holdsForLast(const gpu::Area& pixels, size_t last, FunctionRef<bool(uint16_t plane)> holds) const {
  const Part p = partOf(pixels);
  if (p.isLarge) return holds(used_.plane);
  if (last == everywhere_.number && !holds(everywhere_.plane)) return false;
  uint32_t known = 0;
  for (int y = p.top; y < p.bottom; ++y) {
    const uint32_t* const row = &cells_[size_t(y) * size_t(columns_)];
    for (int x = p.left; x < p.right; ++x) {
      if (row[x] >> 16 != before_ + last || row[x] == known) continue;
      if (!holds(uint16_t(row[x]))) return false;
      known = row[x];
    }
  }
  return true;
}

}  // namespace device
