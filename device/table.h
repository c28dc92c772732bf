// Records that pixels refer to by number: materials and projections, four vectors each. Shaders read them from one
// buffer (binding 5).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/gpu/gpu.h"

namespace device {

struct Entry {
  std::array<float, 16> value{};
  bool operator==(const Entry&) const = default;
};

class Table {
 public:
  // The number of an entry, which is added when there is none like it.
  uint32_t find(const Entry& entry);

  // Brings all that was added to where shaders read it, until the device's frame ends. False without the memory.
  bool write(gpu::Device& device);
  // Only what was brought: draws may read that while more follows.
  gpu::Slice records() const {
    gpu::Slice brought = records_;
    brought.size = uint32_t(written_ * sizeof(Entry));
    return brought;
  }
  // That frame has ended, but something still refers to entries.
  void forgetRecords() { records_ = {}, written_ = 0; }
  // Nothing does: forgets all.
  void restart();

 private:
  size_t slotOf(const Entry& entry) const;

  std::vector<Entry> entries_;
  std::vector<uint32_t> slots_;  // finds entries by their bits: numbers from 1 on, 0 where none is
  size_t found_ = 0;             // those that have a slot
  gpu::Slice records_;           // with room for more
  size_t written_ = 0;
};

}  // namespace device
