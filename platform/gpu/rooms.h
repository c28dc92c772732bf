// Buffers that the program writes and the GPU reads: vertices, indices, constants, records, texels on their way.
#pragma once

#include "platform/gpu/parts.h"  // of Vulkan or Direct3D, as the build chooses

namespace gpu {

struct Rooms {
  Core& core;
  std::vector<Room> all{};  // the first holds zeros
  std::array<uint32_t, 2> open{};
  uint64_t frame = 0;

  bool start();
  void end();

  Slice lend(size_t bytes, Until until);
  bool isLent(const Slice& slice) const;
  // After a submission, which reads what is lent.
  void flushed();
  void frameEnded();
};

inline constexpr uint32_t zeroBytes = 1 << 16;

}  // namespace gpu
