#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/gpu/gpu.h"
#include "platform/linux/cards.h"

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
  EXPECT_EQ(found, (std::vector<Row>{{"large card", 11, 32, 8},
                                     {"small card", 11, 32, 2},
                                     {"blends together", 9, 32, 1},
                                     {"built in", 11, 24, 16},
                                     {"processor", 11, 32, 64}}));
  EXPECT_FALSE(Device::create(adapters(true)[0]));
}

TEST(GpuAdapters, NoDriverGivesNone) {
  setenv("VK_ICD_FILENAMES", "/none.json", 1);
  setenv("VK_DRIVER_FILES", "/none.json", 1);
  EXPECT_TRUE(adapters(true).empty());
  EXPECT_FALSE(Device::create({}));
}

TEST(GpuCards, AreWhatTheSystemListsAsDisplays) {
  namespace files = std::filesystem;
  const files::path bus = files::path(testing::TempDir()) / ("bus" + std::to_string(getpid()));
  const auto add = [&](const char* place, std::initializer_list<std::pair<const char*, const char*>> numbers) {
    files::create_directories(bus / place);
    for (const auto& [name, value] : numbers) std::ofstream(bus / place / name) << value << '\n';
  };
  add("0000:00:02.0", {{"class", "0x030000"}, {"vendor", "0x8086"}, {"device", "0x3e92"}});
  add("0000:00:1f.0", {{"class", "0x060100"}, {"vendor", "0x8086"}, {"device", "0xa305"}});
  add("0000:01:00.0", {{"class", "0x030200"},
                       {"vendor", "0x10de"},
                       {"device", "0x1c82"},
                       {"subsystem_vendor", "0x1043"},
                       {"subsystem_device", "0x8613"},
                       {"revision", "0xa1"}});
  files::create_symlink("../../drivers/nouveau", bus / "0000:01:00.0" / "driver");
  const std::vector<Card> found = cards(bus);
  files::remove_all(bus);
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[0].device, 0x3E92u);
  EXPECT_EQ(found[0].driver, "");
  EXPECT_EQ(found[1].vendor, 0x10DEu);
  EXPECT_EQ(found[1].subsystem, 0x86131043u);
  EXPECT_EQ(found[1].revision, 0xA1u);
  EXPECT_EQ(found[1].driver, "nouveau");
  EXPECT_TRUE(cards("/none").empty());
}

}  // namespace
}  // namespace gpu
