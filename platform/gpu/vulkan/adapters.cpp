// What Vulkan and the system say of the graphics devices.

#include "platform/gpu/vulkan/adapters.h"

#include <algorithm>
#include <cstring>

namespace gpu {
namespace {

std::vector<VkPhysicalDevice> physicalDevices() {
  const Instance* const vk = instance();
  uint32_t count = 0;
  if (!vk || vk->EnumeratePhysicalDevices(vk->handle, &count, nullptr)) return {};
  std::vector<VkPhysicalDevice> devices(count);
  if (vk->EnumeratePhysicalDevices(vk->handle, &count, devices.data()) < 0) return {};
  devices.resize(count);
  return devices;
}

bool hasPushDescriptors(VkPhysicalDevice device) {
  uint32_t count = 0;
  if (instance()->EnumerateDeviceExtensionProperties(device, nullptr, &count, nullptr)) return false;
  std::vector<VkExtensionProperties> found(count);
  if (instance()->EnumerateDeviceExtensionProperties(device, nullptr, &count, found.data()) < 0) return false;
  return std::ranges::any_of(found, [](auto& e) { return !std::strcmp(e.extensionName, pushDescriptors); });
}

bool supports(VkPhysicalDevice device, VkFormat format, VkFormatFeatureFlags wanted) {
  VkFormatProperties properties;
  instance()->GetPhysicalDeviceFormatProperties(device, format, &properties);
  return properties.optimalTilingFeatures & wanted;
}

uint64_t ownMemory(VkPhysicalDevice device) {
  VkPhysicalDeviceMemoryProperties memory;
  instance()->GetPhysicalDeviceMemoryProperties(device, &memory);
  uint64_t largest = 0;
  for (const VkMemoryHeap& heap : std::span(memory.memoryHeaps, memory.memoryHeapCount))
    if (heap.flags & VK_MEMORY_HEAP_DEVICE_LOCAL_BIT) largest = std::max(largest, heap.size);
  return largest;
}

struct Description {
  VkPhysicalDeviceDriverProperties driver{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_DRIVER_PROPERTIES};
  VkPhysicalDeviceIDProperties ids{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_ID_PROPERTIES, .pNext = &driver};
  VkPhysicalDeviceProperties2 all{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2, .pNext = &ids};

  explicit Description(VkPhysicalDevice device) { instance()->GetPhysicalDeviceProperties2(device, &all); }
  Description(const Description&) = delete;
  Description& operator=(const Description&) = delete;

  std::array<uint8_t, 16> id() const { return std::to_array(ids.deviceUUID); }
};

std::vector<VkQueueFamilyProperties> queues(VkPhysicalDevice device) {
  uint32_t count = 0;
  instance()->GetPhysicalDeviceQueueFamilyProperties(device, &count, nullptr);
  std::vector<VkQueueFamilyProperties> families(count);
  instance()->GetPhysicalDeviceQueueFamilyProperties(device, &count, families.data());
  return families;
}

int rank(VkPhysicalDeviceType type) {
  switch (type) {
    case VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU:
      return 0;
    case VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU:
      return 1;
    case VK_PHYSICAL_DEVICE_TYPE_CPU:
      return 3;
    default:
      return 2;
  }
}

}  // namespace

std::vector<Adapter> adapters(bool software) {
  if (!software && !hasDevice()) return {};  // loading a driver takes tens of milliseconds
  std::vector<std::pair<int, Adapter>> found;
  for (VkPhysicalDevice device : physicalDevices()) {
    const Description description(device);
    const VkPhysicalDeviceProperties& p = description.all.properties;
    const bool isSoftware = p.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU;
    if (p.apiVersion < VK_API_VERSION_1_3 || (isSoftware && !software) || !graphicsQueue(device) ||
        !hasPushDescriptors(device) ||
        !supports(device, VK_FORMAT_R16G16B16A16_UNORM, VK_FORMAT_FEATURE_COLOR_ATTACHMENT_BLEND_BIT))
      continue;
    VkPhysicalDeviceFeatures2 features{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2};
    instance()->GetPhysicalDeviceFeatures2(device, &features);
    const VkPhysicalDeviceDriverProperties& driver = description.driver;
    const VkConformanceVersion& version = driver.conformanceVersion;
    const bool blendsApart = features.features.independentBlend && p.limits.maxColorAttachments >= 4;
    Adapter adapter{
        .name = p.deviceName,
        .driver = driver.driverName,
        .driverVersion = driver.driverInfo,
        .vendor = p.vendorID,
        .device = p.deviceID,
        .memory = ownMemory(device),
        .software = isSoftware,
        .conformant = version.major || version.minor || version.subminor || version.patch,
        .level = blendsApart ? 11 : 9,
        .depthBits =
            supports(device, VK_FORMAT_D32_SFLOAT_S8_UINT, VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT) ? 32 : 24,
        .featureLevel = blendsApart ? 110 : 9,
        .shaderModel = blendsApart ? 5 : 3,
        .largestTexture = int32_t(p.limits.maxImageDimension2D),
        .id = description.id()};
    found.emplace_back(rank(p.deviceType), std::move(adapter));
  }
  std::ranges::stable_sort(found, [](auto& a, auto& b) {
    return a.first != b.first ? a.first < b.first : a.second.memory > b.second.memory;
  });
  std::vector<Adapter> sorted;
  for (auto& [order, adapter] : found) sorted.push_back(std::move(adapter));
  return sorted;
}

VkPhysicalDevice physicalDevice(const Adapter& adapter) {
  for (VkPhysicalDevice device : physicalDevices())
    if (Description(device).id() == adapter.id) return device;
  return nullptr;
}

std::optional<uint32_t> graphicsQueue(VkPhysicalDevice device) {
  const std::vector<VkQueueFamilyProperties> families = queues(device);
  const auto graphics = std::ranges::find_if(families, [](auto& f) { return f.queueFlags & VK_QUEUE_GRAPHICS_BIT; });
  if (graphics == families.end()) return std::nullopt;
  return uint32_t(graphics - families.begin());
}

uint32_t timeBits(VkPhysicalDevice device, uint32_t queue) { return queues(device)[queue].timestampValidBits; }

}  // namespace gpu
