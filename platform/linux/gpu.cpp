// Graphics cards and Vulkan's library on Linux.

#include <dirent.h>
#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <fstream>
#include <memory>

#include "platform/gpu/vulkan/vulkan.h"
#include "platform/linux/cards.h"

namespace gpu {

// The names in a folder, in their order; none when it cannot be read. Unlike the standard library's way this one bears
// that memory runs out.
static std::vector<std::string> namesIn(const std::string& folder) {
  std::vector<std::string> names;
  const std::unique_ptr<DIR, int (*)(DIR*)> open(opendir(folder.c_str()), closedir);
  while (const dirent* const entry = open ? readdir(open.get()) : nullptr) names.emplace_back(entry->d_name);
  std::ranges::sort(names);
  return names;
}

static uint32_t readNumber(const std::string& file) {
  uint32_t number = 0;
  std::ifstream(file) >> std::hex >> number;
  return number;
}

// The last name of the path that a link leads to.
static std::string endOfLink(const std::string& link) {
  char path[PATH_MAX];
  const ssize_t length = readlink(link.c_str(), path, sizeof path);
  const std::string to(path, size_t(std::max<ssize_t>(length, 0)));
  return to.substr(to.rfind('/') + 1);
}

std::vector<Card> cards(const std::string& devices) {
  constexpr uint32_t display = 0x03;  // the class of all controllers that drive one
  std::vector<Card> found;
  for (const std::string& name : namesIn(devices)) {
    const std::string place = devices + '/' + name + '/';
    if (readNumber(place + "class") >> 16 != display) continue;
    found.push_back({readNumber(place + "vendor"), readNumber(place + "device"),
                     readNumber(place + "subsystem_device") << 16 | readNumber(place + "subsystem_vendor"),
                     readNumber(place + "revision"), endOfLink(place + "driver")});
  }
  return found;
}

bool hasDevice() {
  return !access("/dev/nvidia0", F_OK) ||
         std::ranges::any_of(namesIn("/dev/dri"), [](auto& name) { return name.starts_with("renderD"); });
}

PFN_vkGetInstanceProcAddr loadVulkan() {
  void* const library = dlopen("libvulkan.so.1", RTLD_NOW | RTLD_LOCAL);
  return library ? PFN_vkGetInstanceProcAddr(dlsym(library, "vkGetInstanceProcAddr")) : nullptr;
}

bool watchForks(void (*before)(), void (*inParent)(), void (*inChild)()) {
  return pthread_atfork(before, inParent, inChild) == 0;
}

}  // namespace gpu
