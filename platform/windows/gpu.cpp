// Graphics cards and Vulkan's library on Windows.

#include <windows.h>

#include "platform/gpu/vulkan/vulkan.h"

namespace gpu {

bool hasDevice() { return true; }

PFN_vkGetInstanceProcAddr loadVulkan() {
  const HMODULE library = LoadLibraryExA("vulkan-1.dll", nullptr, LOAD_LIBRARY_SEARCH_SYSTEM32);
  return library ? PFN_vkGetInstanceProcAddr(reinterpret_cast<void*>(GetProcAddress(library, "vkGetInstanceProcAddr")))
                 : nullptr;
}

bool watchForks(void (*)(), void (*)(), void (*)()) { return false; }  // there are none

}  // namespace gpu
