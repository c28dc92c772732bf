// A buffer that the program writes and the GPU reads.
#pragma once

#include "platform/gpu/vulkan/core.h"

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

  // Without data when there is no memory for it.
  static Room make(Core& core, uint32_t size, VkMemoryPropertyFlags wanted = VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT);
  void drop(Core& core);
  void empty() { given = used = 0; }
};

}  // namespace gpu
