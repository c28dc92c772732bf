#include "platform/gpu/core.h"

namespace gpu {

constexpr uint64_t longestWait = 60'000'000'000;  // ns

bool Core::lost() {
  if (inherited()) loss = Loss::Removed;
  return loss != Loss::None;
}

bool Core::good(VkResult result) {
  if (result == VK_ERROR_DEVICE_LOST && loss == Loss::None) loss = Loss::Hung;
  return result >= 0;
}

bool Core::isThrough(uint64_t submission) {
  if (submission > through) good(vk.GetSemaphoreCounterValue(device, timeline, &through));
  return submission <= through;
}

bool Core::wait(uint64_t submission) {
  if (lost()) return false;
  if (isThrough(submission)) return !lost();
  const VkSemaphoreWaitInfo info{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_WAIT_INFO,
                                 .semaphoreCount = 1,
                                 .pSemaphores = &timeline,
                                 .pValues = &submission};
  const VkResult result = vk.WaitSemaphores(device, &info, longestWait);
  if (result == VK_TIMEOUT) {
    stuck = true;
    loss = Loss::Hung;
  }
  return good(result) && !lost();
}

bool Core::settle() {
  if (inherited()) return false;
  background.stop();
  if (stuck) return false;
  loss = Loss::None;  // one that a test provoked
  wait(submitted);
  return !stuck;
}

Core::Memory Core::allocate(VkDeviceSize size, uint32_t types, VkMemoryPropertyFlags needed,
                            VkMemoryPropertyFlags wanted) {
  for (const bool best : {true, false})
    for (uint32_t type = 0; type < memory.memoryTypeCount; ++type) {
      const VkMemoryPropertyFlags flags = memory.memoryTypes[type].propertyFlags;
      const bool isBest = (flags & wanted) == wanted;
      if (!(types >> type & 1) || (flags & needed) != needed || isBest != best) continue;
      const VkMemoryAllocateInfo info{
          .sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO, .allocationSize = size, .memoryTypeIndex = type};
      VkDeviceMemory made = nullptr;
      if (good(vk.AllocateMemory(device, &info, nullptr, &made))) return {made, type};
    }
  return {};
}

}  // namespace gpu
