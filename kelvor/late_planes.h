// The planes along the screen in which something waits, each with a depth for all that lies there.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace kelvor {

class LatePlanes {
 public:
  // The depth that was noted for the plane there; null when nothing was.
  const float* find(float plane) const {
    const size_t at = slotOf(plane);
    return at < slots_.size() ? &slots_[at].depth : nullptr;
  }
  void note(float plane, float depth) {
    if (const size_t at = slotOf(plane); at < slots_.size()) return void(slots_[at].depth = depth);
    if (2 * (count_ + 1) > slots_.size()) grow();
    Slot& slot = slots_[placeOf(cellOf(plane))];
    count_ += slot.picture != picture_;
    slot = {cellOf(plane), picture_, plane, depth};
  }
  void clear() { ++picture_, count_ = 0; }

 private:
  static constexpr float same = 0x1p-20f;  // so far depths in a plane differ by rounding
  struct Slot {
    int64_t cell = 0;
    uint32_t picture = 0;  // others are free
    float plane = 0, depth = 0;
  };
  static int64_t cellOf(float plane) {
    constexpr float most = 0x1p30f;  // beyond the view
    return std::abs(plane) < most ? int64_t(std::floor(plane / same)) : 0;
  }
  // That of a plane there; the number of all without one.
  size_t slotOf(float plane) const {
    const int64_t cell = cellOf(plane);
    for (const int64_t near : {cell, cell - 1, cell + 1}) {
      if (!count_) break;
      const size_t at = placeOf(near);
      if (slots_[at].picture == picture_ && std::abs(slots_[at].plane - plane) <= same) return at;
    }
    return slots_.size();
  }
  // Where a cell is, or would be: there is always a free slot.
  size_t placeOf(int64_t cell) const {
    size_t at = size_t(uint64_t(cell) * 0x9E3779B97F4A7C15 >> 32);
    while (slots_[at &= slots_.size() - 1].picture == picture_ && slots_[at].cell != cell) ++at;
    return at;
  }
  void grow() {
    const std::vector<Slot> old = std::exchange(slots_, std::vector<Slot>(slots_.empty() ? 64 : 2 * slots_.size()));
    for (const Slot& s : old)
      if (s.picture == picture_) slots_[placeOf(s.cell)] = s;
  }

  std::vector<Slot> slots_;
  size_t count_ = 0;
  uint32_t picture_ = 1;
};

}  // namespace kelvor
