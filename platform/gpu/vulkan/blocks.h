// Places for textures, cut from large blocks of the device's memory.
#pragma once

#include <map>

#include "platform/gpu/vulkan/core.h"

namespace gpu {

using Ranges = std::map<VkDeviceSize, VkDeviceSize>;  // size by offset
struct Block {
  VkDeviceMemory memory = nullptr;
  uint32_t type = 0;
  VkDeviceSize size = 0;
  Ranges free;
};
struct Place {
  Block* block = nullptr;
  VkDeviceSize offset = 0, size = 0;
  Ranges::node_type range;  // so that giving it back asks for no memory
};

struct Blocks {
  Core& core;
  std::vector<std::unique_ptr<Block>> all{};

  // No block when the device has no memory left.
  Place take(const VkMemoryRequirements& needs);
  void giveBack(Place& place);
};

}  // namespace gpu
