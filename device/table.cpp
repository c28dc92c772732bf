#include "device/table.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace device {

size_t Table::slotOf(const Entry& entry) const {
  uint64_t hash = 0;
  for (const float v : entry.value) hash = (hash ^ std::bit_cast<uint32_t>(v)) * 0x9E3779B97F4A7C15;
  size_t slot = size_t(hash >> 32) & (slots_.size() - 1);
  while (slots_[slot] && !(entries_[slots_[slot] - 1] == entry)) slot = (slot + 1) & (slots_.size() - 1);
  return slot;
}

uint32_t Table::find(const Entry& entry) {
  if (2 * (found_ + 1) > slots_.size()) {
    std::vector<uint32_t> old(std::max<size_t>(2 * slots_.size(), 256));
    old.swap(slots_);
    for (const uint32_t number : old)
      if (number) slots_[slotOf(entries_[number - 1])] = number;
  }
  uint32_t& number = slots_[slotOf(entry)];
  if (!number) {
    entries_.push_back(entry);
    number = uint32_t(entries_.size()), ++found_;
  }
  return number - 1;
}

bool Table::write(gpu::Device& device) {
  const size_t bytes = entries_.size() * sizeof(Entry);
  if (bytes > records_.size) {
    const gpu::Slice larger = device.room(std::bit_ceil(std::max<size_t>(bytes, 4096)), gpu::Until::FrameEnd);
    if (!larger.data) return false;
    records_ = larger, written_ = 0;
  }
  // Draws that are under way read only what was there before.
  std::memcpy(records_.data + written_ * sizeof(Entry), &entries_[written_], bytes - written_ * sizeof(Entry));
  written_ = entries_.size();
  return true;
}

void Table::restart() {
  entries_.clear(), std::ranges::fill(slots_, 0);
  found_ = written_ = 0;
  records_ = {};
}

}  // namespace device
