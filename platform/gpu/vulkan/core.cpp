#include "platform/gpu/vulkan/core.h"

#include "platform/gpu/vulkan/adapters.h"

namespace gpu {

constexpr uint64_t longestWait = 60'000'000'000;  // ns

bool Core::start(const Adapter& adapter) {
  const Instance* const instance = gpu::instance();
  if (!instance) return false;
  physical = physicalDevice(adapter);
  const std::optional<uint32_t> family = physical ? graphicsQueue(physical) : std::nullopt;
  if (!family) return false;

  VkPhysicalDeviceFeatures2 offered{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2};
  instance->GetPhysicalDeviceFeatures2(physical, &offered);
  VkPhysicalDeviceProperties2 properties{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2};
  instance->GetPhysicalDeviceProperties2(physical, &properties);
  instance->GetPhysicalDeviceMemoryProperties(physical, &memory);
  offers = properties.properties.limits;
  limits = {.viewportWidth = offers.maxViewportDimensions[0],
            .viewportHeight = offers.maxViewportDimensions[1],
            .viewportFrom = offers.viewportBoundsRange[0],
            .viewportTo = offers.viewportBoundsRange[1],
            .records = offers.maxStorageBufferRange,
            .constants = offers.maxUniformBufferRange,
            .texture = int32_t(offers.maxImageDimension2D),
            .slices = int32_t(offers.maxImageArrayLayers)};
  targetCount = adapter.level >= 11 ? 4 : 1;
  depthFormat = adapter.depthBits >= 32 ? VK_FORMAT_D32_SFLOAT_S8_UINT : VK_FORMAT_D24_UNORM_S8_UINT;
  mostAnisotropy = offered.features.samplerAnisotropy ? offers.maxSamplerAnisotropy : 1;
  queueFamily = *family, timeBits = gpu::timeBits(physical, *family);
  countsWork = offered.features.pipelineStatisticsQuery;
  countsExactly = offered.features.occlusionQueryPrecise;
  compilesAhead = !adapter.software;

  VkPhysicalDeviceVulkan13Features v13{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES,
                                       .robustImageAccess = VK_TRUE,
                                       .synchronization2 = VK_TRUE,
                                       .dynamicRendering = VK_TRUE};
  VkPhysicalDeviceVulkan12Features v12{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_FEATURES,
                                       .pNext = &v13,
                                       .hostQueryReset = VK_TRUE,
                                       .timelineSemaphore = VK_TRUE};
  const VkPhysicalDeviceFeatures2 features{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2,
      .pNext = &v12,
      .features = {.robustBufferAccess = VK_TRUE,
                   .independentBlend = targetCount > 1,
                   .samplerAnisotropy = offered.features.samplerAnisotropy,
                   .occlusionQueryPrecise = offered.features.occlusionQueryPrecise,
                   .pipelineStatisticsQuery = offered.features.pipelineStatisticsQuery}};
  const float priority = 1;
  const VkDeviceQueueCreateInfo queue{.sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
                                      .queueFamilyIndex = *family,
                                      .queueCount = 1,
                                      .pQueuePriorities = &priority};
  const VkDeviceCreateInfo info{.sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
                                .pNext = &features,
                                .queueCreateInfoCount = 1,
                                .pQueueCreateInfos = &queue,
                                .enabledExtensionCount = 1,
                                .ppEnabledExtensionNames = &pushDescriptors};
  if (!good(instance->CreateDevice(physical, &info, nullptr, &device)) || !vk.load(device)) return false;

  const VkSemaphoreTypeCreateInfo counting{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_TYPE_CREATE_INFO,
                                           .semaphoreType = VK_SEMAPHORE_TYPE_TIMELINE};
  const VkSemaphoreCreateInfo semaphore{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO, .pNext = &counting};
  return good(vk.CreateSemaphore(device, &semaphore, nullptr, &timeline));
}

void Core::end() {
  vk.DestroySemaphore(device, timeline, nullptr);
  vk.DestroyDevice(device, nullptr);
}

bool Core::lost() {
  if (inherited()) loss = Loss::Removed;
  return loss != Loss::None;
}

bool Core::good(VkResult result) {
  if (result < 0) failure = result;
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
  if (!timeline) return true;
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
