/*
 * Checks how Vulkan adapters are listed and ranked, first with a made-up driver, then with none.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/gpu/gpu.h"

namespace gpu {
namespace {

TEST(GpuAdapters, TheFastestComesFirstAndLevelsFollowTheDriver) {
  // A library of this name is taken in place of the system's once it is loaded.
  ASSERT_TRUE(dlopen("tests/driver/libvulkan.so.1", RTLD_NOW)) << dlerror();
  struct Row {
    std::string name;
    int32_t level, depthBits;
    uint64_t gigabytes;
    bool operator==(const Row&) const = default;
  };
  std::vector<Row> found;
  for (const Adapter& a : adapters(true)) found.push_back({a.name, a.level, a.depthBits, a.memory >> 30});
  // Memory ranks the separate cards, but the kind of device goes before it: the processor has 64
  // GB and still comes last.
  EXPECT_EQ(found, (std::vector<Row>{{"large card", 11, 32, 8},
                                     {"small card", 11, 32, 2},
                                     {"blends together", 9, 32, 1},
                                     {"built in", 11, 24, 16},
                                     {"processor", 11, 32, 64}}));
  // The driver answers the calls it does not know with an error.
  EXPECT_FALSE(Device::create(adapters(true)[0]));
}

TEST(GpuAdapters, NoDriverGivesNone) {
  // Older Vulkan loaders know only the first name, newer ones prefer the second.
  setenv("VK_ICD_FILENAMES", "/none.json", 1);
  setenv("VK_DRIVER_FILES", "/none.json", 1);
  EXPECT_TRUE(adapters(true).empty());
  EXPECT_FALSE(Device::create({}));
}

}  // namespace
}  // namespace gpu
