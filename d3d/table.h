// Records that pixels refer to by number: materials, lights and projections. Each is a row of four vectors in one
// texture, which grows as they come.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/gpu/gpu.h"

namespace d3d {

struct Entry {
  std::array<float, 16> value{};
  bool operator==(const Entry&) const = default;
};

class Table {
 public:
  explicit Table(gpu::Device& device) : device_(device) {}

  // The number of an entry, which is added when there is none like it.
  uint32_t find(const Entry& entry);
  // Adds a row of entries; the number is that of the first.
  uint32_t add(std::span<const Entry> entries);

  // The texture with all that was added; null when the device has no room for it. It stays in its place until the table
  // outgrows it.
  const gpu::Texture* texture();
  // Forgets all: only when no pixel and no draw that waits refers to it.
  void restart();
  bool outgrown() const { return entries_.size() > rows_ * perRow; }

 private:
  static constexpr size_t perRow = 1024;

  size_t slotOf(const Entry& entry) const;

  gpu::Device& device_;
  std::vector<Entry> entries_;
  std::vector<uint32_t> slots_;  // finds entries by their bits: numbers from 1 on, 0 where none is
  size_t found_ = 0;             // those that have a slot
  size_t uploaded_ = 0, rows_ = 0;
  gpu::TextureRef texture_;
};

}  // namespace d3d
