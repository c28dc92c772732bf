// Vulkan's calls, loaded at run time.
#pragma once

#define VK_NO_PROTOTYPES
#include <vulkan/vulkan.h>

#include <cstdint>

// Vulkan's records are filled by name; what is not named is zero.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace gpu {

// clang-format off
#define GPU_INSTANCE_CALLS(X)                                                                                        \
  X(EnumeratePhysicalDevices) X(GetPhysicalDeviceProperties2) X(GetPhysicalDeviceFeatures2)                          \
  X(GetPhysicalDeviceMemoryProperties) X(GetPhysicalDeviceQueueFamilyProperties) X(GetPhysicalDeviceFormatProperties) \
  X(GetPhysicalDeviceImageFormatProperties) X(EnumerateDeviceExtensionProperties) X(CreateDevice)                    \
  X(GetDeviceProcAddr)
#define GPU_DEVICE_CALLS(X)                                                                                          \
  X(DestroyDevice) X(GetDeviceQueue) X(QueueSubmit2)                                                                 \
  X(CreateSemaphore) X(DestroySemaphore) X(WaitSemaphores) X(GetSemaphoreCounterValue)                               \
  X(AllocateMemory) X(FreeMemory) X(MapMemory)                                                                       \
  X(CreateBuffer) X(DestroyBuffer) X(GetBufferMemoryRequirements) X(BindBufferMemory)                                \
  X(CreateImage) X(DestroyImage) X(GetImageMemoryRequirements) X(BindImageMemory)                                    \
  X(CreateImageView) X(DestroyImageView) X(CreateSampler) X(DestroySampler)                                          \
  X(CreateShaderModule) X(DestroyShaderModule) X(CreateGraphicsPipelines) X(DestroyPipeline)                         \
  X(CreatePipelineLayout) X(DestroyPipelineLayout) X(CreateDescriptorSetLayout) X(DestroyDescriptorSetLayout)        \
  X(CreateCommandPool) X(DestroyCommandPool) X(AllocateCommandBuffers) X(BeginCommandBuffer) X(EndCommandBuffer)     \
  X(CreateQueryPool) X(DestroyQueryPool) X(ResetQueryPool) X(GetQueryPoolResults)                                    \
  X(CmdPipelineBarrier2) X(CmdBeginRendering) X(CmdEndRendering) X(CmdClearAttachments)                              \
  X(CmdClearColorImage) X(CmdClearDepthStencilImage)                                                                 \
  X(CmdCopyBufferToImage) X(CmdCopyImageToBuffer) X(CmdCopyImage)                                                    \
  X(CmdBindPipeline) X(CmdBindVertexBuffers2) X(CmdBindIndexBuffer) X(CmdPushDescriptorSetKHR)                       \
  X(CmdSetViewport) X(CmdSetScissor) X(CmdSetDepthTestEnable) X(CmdSetDepthWriteEnable) X(CmdSetDepthCompareOp)      \
  X(CmdSetStencilTestEnable) X(CmdSetStencilOp) X(CmdSetStencilCompareMask) X(CmdSetStencilWriteMask)                \
  X(CmdSetStencilReference) X(CmdSetDepthBiasEnable) X(CmdSetDepthBias) X(CmdDraw) X(CmdDrawIndexed)                 \
  X(CmdBeginQuery) X(CmdEndQuery) X(CmdResetQueryPool) X(CmdWriteTimestamp2)
// clang-format on
#define GPU_DECLARE(name) PFN_vk##name name = nullptr;

// Whether there may be a device to drive.
bool hasDevice();
// From the system's library; null without one.
PFN_vkGetInstanceProcAddr loadVulkan();
// Calls these around each fork of the process, from now on.
bool watchForks(void (*before)(), void (*inParent)(), void (*inChild)());

struct Instance {
  VkInstance handle = nullptr;
  GPU_INSTANCE_CALLS(GPU_DECLARE)
};
// The one of this process, made when first asked for; a child process gets its own. Null without a driver.
const Instance* instance();
// How often this process descends from another by a fork: a driver's threads do not exist in a child. A process that
// ends counts as its own child, for hosts call the library when the driver has gone.
uint32_t forks();
void leaveDriver();

struct Calls {
  GPU_DEVICE_CALLS(GPU_DECLARE)
  // False when the driver lacks one.
  bool load(VkDevice device);
};

}  // namespace gpu
