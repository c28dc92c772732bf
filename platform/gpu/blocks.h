// Places for textures, cut from large blocks of the device's memory.
#pragma once

#include <map>

#include "platform/gpu/core.h"

namespace gpu {

struct Block {
  VkDeviceMemory memory = nullptr;
  uint32_t type = 0;
  VkDeviceSize size = 0;
  std::map<VkDeviceSize, VkDeviceSize> free;  // size by offset
};
struct Place {
  Block* block = nullptr;
  VkDeviceSize offset = 0, size = 0;
};

struct Blocks {
  Core& core;
  std::vector<std::unique_ptr<Block>> all{};

  // No block when the device has no memory left.
  Place take(const VkMemoryRequirements& needs);
  void giveBack(Place& place);
};

}  // namespace gpu
