#include "platform/os.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "platform/machine.h"
#include "platform/zeroed_array.h"
#include "rendara/window.h"

namespace {

TEST(Event, ThreadsMeet) {
  Event asked, answered;
  int question = 0;
  std::jthread other([&] {
    if (asked.wait(60'000)) question *= 2, answered.set();
  });
  EXPECT_FALSE(answered.wait(0));
  question = 21;
  asked.set();
  ASSERT_TRUE(answered.wait(60'000));
  EXPECT_TRUE(answered.wait(0));
  EXPECT_EQ(question, 42);
}

TEST(Event, AdvancedClockEndsWaits) {
  const int64_t seconds = now(), ticks = counter();
  std::atomic<bool> expired = false;
  std::jthread waiter([&] { expired = !Event().wait(3'600'000); });
  while (!expired) {
    advanceClock(600'000);
    std::this_thread::yield();
  }
  EXPECT_GE(now() - seconds, 3600);
  EXPECT_GE(counter() - ticks, 3600 * ticksPerSecond);
}

TEST(Host, OnlyWhatWasProvided) {
  EXPECT_FALSE(hostModule("host"));
  EXPECT_EQ(findHostFunction<int()>("host", "answer"), nullptr);
  rdw_provide("host", "answer", [] {});
  EXPECT_TRUE(hostModule("host"));
  EXPECT_NE(findHostFunction<void()>("host", "answer"), nullptr);
  EXPECT_EQ(findHostFunction<void()>("host", "other"), nullptr);
}

TEST(Memory, LowAndZeroed) {
  for (const size_t bytes : {1, 5000, 1 << 20}) {
    const auto* memory = static_cast<const char*>(lowMemory(bytes));
    ASSERT_NE(memory, nullptr);
    EXPECT_LT(reinterpret_cast<uintptr_t>(memory) + bytes, 1u << 31);
    EXPECT_EQ(memory[bytes - 1], 0);
  }
  EXPECT_EQ(zeroedMemory(SIZE_MAX / 2, 4), nullptr);
  for (const size_t count : {1, 1000, 3 << 20}) {  // begins with a line of the cache, wherever the system's does
    const ZeroedArray<float> array = makeZeroedArray<float>(count);
    ASSERT_NE(array, nullptr);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(array.get()) % 64, 0u);
    EXPECT_EQ(array[count - 1], 0);
  }
}

// The system lists cards that are alike as one, and a display whose card nothing paints with.
TEST(Machine, EachDeviceHasItsOwnMonitors) {
  std::vector<Machine::Adapter> listed(2);
  listed[0].vendorId = 7, listed[0].width = 1600, listed[1].vendorId = 8;
  for (const MonitorHandle handle : {1, 2, 3}) listed[0].monitors.push_back({{}, {}, {}, true, handle});
  listed[1].monitors.push_back({{}, {}, {}, true, 4});
  std::vector<gpu::Adapter> devices(3);
  devices[0].vendor = devices[1].vendor = 7, devices[2].vendor = 9;
  devices[0].monitors = {3}, devices[1].monitors = {1, 2};
  std::string found;
  for (const Machine::Adapter& adapter : withDevices(listed, devices)) {
    found += std::to_string(adapter.vendorId) + " " + std::to_string(adapter.width) + ":";
    for (const Machine::Monitor& monitor : adapter.monitors) found += " " + std::to_string(monitor.handle);
    found += "\n";
  }
  EXPECT_EQ(found, "7 1600: 3 4\n7 1600: 1 2\n9 0:\n");
}

// The list of devices, the registry and the tables describe one adapter.
TEST(Machine, OneAdapterEverywhere) {
  Machine set;
  set.adapters.resize(1);
  Machine::Adapter& adapter = set.adapters[0];
  adapter.description = "Card";
  adapter.vendorId = 0x10DE, adapter.deviceId = 0x11C0, adapter.subsysId = 0x843410DE, adapter.revision = 0xA1;
  adapter.drivers = {"a", "b"};
  adapter.driverVersion = "9.18.13.4052";
  adapter.driverDate = "20141126";
  adapter.memoryMB = 2048;
  setMachine(set);

  const std::string key = machine().adapters[0].registryKey();
  EXPECT_EQ(registryValue(key, "DriverDate"), Machine::RegistryValue("11-26-2014"));
  EXPECT_EQ(registryValue(key, "InstalledDisplayDrivers"), Machine::RegistryValue(adapter.drivers));
  EXPECT_EQ(registryValue(key, "Other"), Machine::RegistryValue());
  const WmiTable table = wmiTable("Win32_VideoController");
  ASSERT_EQ(table.rows.size(), 1u);
  const WmiTable::Row& row = table.rows[0];
  EXPECT_EQ(std::get<std::string>(row.at("PNPDeviceID")), "PCI\\VEN_10DE&DEV_11C0&SUBSYS_843410DE&REV_A1");
  EXPECT_EQ(std::get<std::string>(row.at("InstalledDisplayDrivers")), "a,b");
  EXPECT_EQ(std::get<std::string>(row.at("DriverDate")), "20141126000000.000000-000");
  EXPECT_EQ(uint32_t(std::get<int32_t>(row.at("AdapterRAM"))), 2048u << 20);
  EXPECT_EQ(wmiTable("Win32_Fan").answer, WmiTable::Answer::Failed);
}

}  // namespace
