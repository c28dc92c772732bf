// A Vulkan library with graphics devices that this machine lacks. They can be asked, but not used.

#include <vulkan/vulkan.h>

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

// What one device answers to the queries below. A VkPhysicalDevice handed out here is the address
// of such a row.
struct Card {
  const char* name;
  VkPhysicalDeviceType type;
  uint32_t version, colourTargets;
  VkBool32 blendsApart;
  VkFormat depth;
  uint64_t memory;
  // How many extensions are listed, 0 or 1; the one is for push descriptors.
  uint32_t extensions;
  // The flags of the single queue family.
  VkQueueFlags queue;
  bool blendsFinely = true;  // in more than bytes
};
constexpr uint32_t v13 = VK_API_VERSION_1_3;
constexpr VkFormat d32 = VK_FORMAT_D32_SFLOAT_S8_UINT, d24 = VK_FORMAT_D24_UNORM_S8_UINT;
constexpr VkQueueFlags draws = VK_QUEUE_GRAPHICS_BIT, computes = VK_QUEUE_COMPUTE_BIT;
// The first five can be used and stand in another order than the adapters test expects, so that it
// sees the sorting. Each of the last four lacks one thing, in turn: Vulkan 1.3, push descriptors,
// a graphics queue, and blending in 16 bits a channel. They must not appear in the list.
constexpr Card cards[] = {
    {"processor", VK_PHYSICAL_DEVICE_TYPE_CPU, v13, 8, 1, d32, 64ull << 30, 1, draws},
    {"built in", VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU, v13, 8, 1, d24, 16ull << 30, 1, draws},
    {"small card", VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, v13, 4, 1, d32, 2ull << 30, 1, draws},
    {"large card", VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, v13, 8, 1, d32, 8ull << 30, 1, draws},
    {"blends together", VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, v13, 8, 0, d32, 1ull << 30, 1, draws},
    {"old", VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, VK_API_VERSION_1_2, 8, 1, d32, 8ull << 30, 1, draws},
    {"pushes nothing", VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, v13, 8, 1, d32, 8ull << 30, 0, draws},
    {"computes", VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, v13, 8, 1, d32, 8ull << 30, 1, computes},
    {"blends bytes", VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, v13, 8, 1, d32, 8ull << 30, 1, draws, false}};

const Card& card(VkPhysicalDevice device) { return *reinterpret_cast<const Card*>(device); }

// Answers in the way of Vulkan's lists: without a place to write, count becomes the number
// available; with one, count gives the room on entry and the number written on return.
template <class T>
VkResult list(uint32_t& count, T* to, uint32_t available, auto element) {
  if (to) {
    count = std::min(count, available);
    for (uint32_t i = 0; i < count; ++i) to[i] = element(i);
  } else {
    count = available;
  }
  return VK_SUCCESS;
}

// The instance is only a mark that is not null; nothing here looks behind it.
VkResult createInstance(const VkInstanceCreateInfo*, const VkAllocationCallbacks*, VkInstance* made) {
  *made = reinterpret_cast<VkInstance>(uintptr_t(1));
  return VK_SUCCESS;
}
VkResult devices(VkInstance, uint32_t* count, VkPhysicalDevice* to) {
  return list(*count, to, std::size(cards),
              [](uint32_t i) { return reinterpret_cast<VkPhysicalDevice>(const_cast<Card*>(&cards[i])); });
}
// Sets just these fields and leaves the others as the caller had them, as features() does too.
void properties(VkPhysicalDevice device, VkPhysicalDeviceProperties2* to) {
  VkPhysicalDeviceProperties& p = to->properties;
  std::strcpy(p.deviceName, card(device).name);
  p.deviceType = card(device).type;
  p.apiVersion = card(device).version;
  p.limits.maxColorAttachments = card(device).colourTargets;
}
void features(VkPhysicalDevice device, VkPhysicalDeviceFeatures2* to) {
  to->features.independentBlend = card(device).blendsApart;
}
void memory(VkPhysicalDevice device, VkPhysicalDeviceMemoryProperties* to) {
  *to = {};
  // The first heap is the larger but not local to the device. Whoever takes the first or the
  // largest heap reports 256 GB for every card, where the small card should give 2.
  to->memoryHeapCount = 2;
  to->memoryHeaps[0].size = 256ull << 30;  // the computer's
  to->memoryHeaps[1] = {card(device).memory, VK_MEMORY_HEAP_DEVICE_LOCAL_BIT};
}
void queues(VkPhysicalDevice device, uint32_t* count, VkQueueFamilyProperties* to) {
  // One family with one queue, whose time stamps have 64 valid bits.
  list(*count, to, 1, [&](uint32_t) { return VkQueueFamilyProperties{card(device).queue, 1, 64, {1, 1, 1}}; });
}
void format(VkPhysicalDevice device, VkFormat asked, VkFormatProperties* to) {
  *to = {};
  // A card has one depth format, and others keep the zeros that mean no support. This is why the
  // built in device has 24 bits of depth in the list and the rest have 32.
  if (asked == card(device).depth) to->optimalTilingFeatures = VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT;
  if (asked == VK_FORMAT_R16G16B16A16_UNORM && card(device).blendsFinely)
    to->optimalTilingFeatures = VK_FORMAT_FEATURE_COLOR_ATTACHMENT_BLEND_BIT;
}
VkResult extensions(VkPhysicalDevice device, const char*, uint32_t* count, VkExtensionProperties* to) {
  return list(*count, to, card(device).extensions, [](uint32_t) {
    return VkExtensionProperties{VK_KHR_PUSH_DESCRIPTOR_EXTENSION_NAME, 1};
  });
}
// Given for each name that is not in the table, so a caller finds a function rather than null and
// learns of the failure only when it calls. Creating a device ends here.
VkResult refused() { return VK_ERROR_INITIALIZATION_FAILED; }

}  // namespace

// The one function that is visible outside; the others are reached through the addresses it
// returns.
extern "C" [[gnu::visibility("default")]] PFN_vkVoidFunction vkGetInstanceProcAddr(VkInstance, const char* name) {
  constexpr auto as = [](auto call) { return reinterpret_cast<PFN_vkVoidFunction>(call); };
  const std::pair<std::string_view, PFN_vkVoidFunction> calls[] = {
      {"vkCreateInstance", as(createInstance)},
      {"vkEnumeratePhysicalDevices", as(devices)},
      {"vkGetPhysicalDeviceProperties2", as(properties)},
      {"vkGetPhysicalDeviceFeatures2", as(features)},
      {"vkGetPhysicalDeviceMemoryProperties", as(memory)},
      {"vkGetPhysicalDeviceQueueFamilyProperties", as(queues)},
      {"vkGetPhysicalDeviceFormatProperties", as(format)},
      {"vkEnumerateDeviceExtensionProperties", as(extensions)}};
  // Compares the text of the names, not their addresses.
  const auto found = std::ranges::find(calls, name, &std::pair<std::string_view, PFN_vkVoidFunction>::first);
  return found == std::end(calls) ? as(refused) : found->second;
}
