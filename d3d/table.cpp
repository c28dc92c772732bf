#include "d3d/table.h"

#include <algorithm>
#include <bit>

namespace d3d {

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

uint32_t Table::add(std::span<const Entry> entries) {
  const size_t first = entries_.size();
  entries_.insert(entries_.end(), entries.begin(), entries.end());
  return uint32_t(first);
}

const gpu::Texture* Table::texture() {
  if (outgrown()) {
    const size_t rows = std::bit_ceil((entries_.size() + perRow - 1) / perRow);
    gpu::TextureRef grown =
        device_.texture({.format = gpu::Format::RGBA32F, .width = int32_t(4 * perRow), .height = int32_t(rows)});
    if (!grown) return nullptr;
    texture_ = std::move(grown), rows_ = rows, uploaded_ = 0;
  }
  while (uploaded_ < entries_.size()) {  // what is left of a row, or whole rows
    const size_t column = uploaded_ % perRow, left = entries_.size() - uploaded_;
    const size_t rows = column || left < perRow ? 1 : left / perRow;
    const size_t count = rows > 1 ? rows * perRow : std::min(left, perRow - column);
    const gpu::Area area{int32_t(4 * column), int32_t(uploaded_ / perRow), int32_t(4 * count / rows), int32_t(rows)};
    if (!device_.write(*texture_, area, &entries_[uploaded_], perRow * sizeof(Entry))) return nullptr;
    uploaded_ += count;
  }
  return texture_.get();
}

void Table::restart() {
  entries_.clear(), std::ranges::fill(slots_, 0);
  found_ = uploaded_ = 0;
}

}  // namespace d3d
