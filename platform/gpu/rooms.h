// Buffers that the program writes and the GPU reads: vertices, indices, constants, records, texels on their way.
#pragma once

#include "platform/gpu/core.h"

namespace gpu {

struct Room {
  VkBuffer buffer = nullptr;
  VkDeviceMemory memory = nullptr;
  std::byte* data = nullptr;  // null: this place of the list is free
  uint32_t size = 0;
  uint32_t given = 0, used = 0;  // what lies between is lent
  uint64_t until = 0;            // the last submission that reads it
  uint64_t frame = 0;            // the last one that used it
  Until lentUntil = Until::Flush;
};

struct Rooms {
  Core& core;
  std::vector<Room> all{};  // the first holds zeros
  std::array<uint32_t, 2> open{};
  uint64_t frame = 0;

  Room make(uint32_t size, VkMemoryPropertyFlags wanted);
  void drop(Room& room);

  Slice lend(size_t bytes, Until until);
  bool isLent(const Slice& slice) const;
  // After a submission, which reads what is lent.
  void flushed();
  void frameEnded();
};

inline constexpr uint32_t zeroBytes = 1 << 16;

}  // namespace gpu
