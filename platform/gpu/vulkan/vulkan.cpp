#include "platform/gpu/vulkan/vulkan.h"

#include <atomic>
#include <cstdlib>
#include <mutex>

namespace gpu {
namespace {

std::atomic<uint32_t> forkCount = 0;
std::atomic<bool> ends = false;

std::mutex& lock() {
  static std::mutex& one = *new std::mutex;
  return one;
}

// Null without a library, a driver or one of the calls.
Instance* load() {
  const PFN_vkGetInstanceProcAddr get = loadVulkan();
  const auto create = get ? PFN_vkCreateInstance(get(nullptr, "vkCreateInstance")) : nullptr;
  const VkApplicationInfo app{.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO, .apiVersion = VK_API_VERSION_1_3};
  const VkInstanceCreateInfo info{.sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO, .pApplicationInfo = &app};
  Instance made;
  if (!create || create(&info, nullptr, &made.handle)) return nullptr;
  bool complete = true;
#define LOAD(name) complete &= (made.name = PFN_vk##name(get(made.handle, "vk" #name))) != nullptr;
  GPU_INSTANCE_CALLS(LOAD)
#undef LOAD
  return complete ? new Instance(made) : nullptr;
}

}  // namespace

uint32_t forks() { return forkCount; }

void leaveDriver() {
  if (!ends.exchange(true)) ++forkCount;
}

const Instance* instance() {
  // Never destroyed: drivers do not like to be unloaded at exit.
  static Instance* made = nullptr;
  static bool tried = false;
  static uint32_t of = 0;
  [[maybe_unused]] static const bool watched = watchForks([] { lock().lock(); }, [] { lock().unlock(); },
                                                          [] {
                                                            ++forkCount;
                                                            lock().unlock();
                                                          });
  const std::lock_guard hold(lock());
  if (ends) return nullptr;
  if (!tried || of != forkCount) {
    tried = true;
    of = forkCount;
    made = load();
    if (made) std::atexit(leaveDriver);
  }
  return made;
}

bool Calls::load(VkDevice device) {
  const Instance* const vk = instance();
  bool complete = vk != nullptr;
#define LOAD(name) complete = complete && (name = PFN_vk##name(vk->GetDeviceProcAddr(device, "vk" #name)));
  GPU_DEVICE_CALLS(LOAD)
#undef LOAD
  return complete;
}

}  // namespace gpu
