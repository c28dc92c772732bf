// The driver's device behind an adapter.
#pragma once

#include "platform/gpu/gpu.h"
#include "platform/gpu/vulkan/vulkan.h"

namespace gpu {

VkPhysicalDevice physicalDevice(const Adapter& adapter);
// The one that draws; none when the device only computes.
std::optional<uint32_t> graphicsQueue(VkPhysicalDevice device);
// How many bits of its times count; 0 when it has none.
uint32_t timeBits(VkPhysicalDevice device, uint32_t queue);

inline constexpr const char* pushDescriptors = "VK_KHR_push_descriptor";

}  // namespace gpu
