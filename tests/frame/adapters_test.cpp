// Which of a machine's adapters paints.
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/machine.h"
#include "system/system_info.h"
#include "tests/support/bound_view.h"

namespace {

// The software driver's device, as it stands in a machine of the test's own.
class Adapters : public testing::Test {
 protected:
  void SetUp() override {
    const std::vector<gpu::Adapter> found = gpu::adapters(true);
    if (found.empty()) GTEST_SKIP() << "no driver is installed";
    machine.adapters.resize(2);
    machine.adapters[0].monitors = {{"D0", "", {0, 0, 800, 600}}};
    machine.adapters[1].monitors = {{"D1", "", {800, 0, 800, 600}}};
    machine.adapters[1].deviceId = 1;
    machine.adapters[1].gpu = found.front();
  }
  // Who paints a window on the second monitor.
  int painter() {
    setMachine(machine);
    const HWND window = rdw_create(900, 0, 64, 64);
    EXPECT_EQ(rd_init(window, 0), 0u);
    return rd_isContextAccelerated(nullptr);
  }
  Machine machine;
};

TEST_F(Adapters, ThatShowsTheWindowPaints) {
  EXPECT_EQ(painter(), 11);
  EXPECT_EQ(rd_getSysInfo(sizeof(RDSysInfo))->adapters[1].rasterizerBits, 7u);
}
TEST_F(Adapters, OfWeakDevicesGetTheForwardBackEnd) {
  machine.adapters[1].gpu->level = 9, machine.adapters[1].gpu->depthBits = 24;
  EXPECT_EQ(painter(), 9);
  EXPECT_EQ(rd_getSysInfo(sizeof(RDSysInfo))->adapters[1].rasterizerBits, 3u);
  EXPECT_DOUBLE_EQ(rd_getFrustumNearScale(), 0.0003);
}
TEST_F(Adapters, WithDriversThatPromiseNothingAreNotUsed) {
  machine.adapters[1].gpu->conformant = false;
  EXPECT_EQ(painter(), 0);
  EXPECT_EQ(rd_getSysInfo(sizeof(RDSysInfo))->rasterizerState, 4);
}
TEST_F(Adapters, ThatWentLeaveTheirWindowsToOthers) {
  gpu::Device* device = nullptr;
  gpu::onCreate([&](gpu::Device& made) { device = &made; });
  std::swap(machine.adapters[0].monitors, machine.adapters[1].monitors);
  machine.adapters[0].gpu = machine.adapters[1].gpu;
  setMachine(machine);
  BoundView bound;
  const Picture whole = bound.paint();
  const auto painter = [&] { return std::string(rd_getContextStr(bound.view)).substr(0, 13); };
  EXPECT_EQ(painter(), "1: Direct3D11");
  waitSysInfo();
  machine.adapters[0].monitors = machine.adapters[1].monitors;
  machine.adapters.pop_back();
  setMachine(machine);
  device->lose(gpu::Loss::Removed);
  EXPECT_EQ(rd_paint(bound.view, 9, nullptr, nullptr, 1), 12);
  EXPECT_TRUE(samePicture(bound.paint(), whole));
  EXPECT_EQ(painter(), "0: Direct3D11");
  gpu::onCreate({});
}
TEST_F(Adapters, AreFoundWhenSoftwareIsNoLongerForced) {
  setenv("RD_SWDEVICE", "1", 1);
  const HWND window = rdw_create(0, 0, 64, 64);
  ASSERT_EQ(rd_init(window, 0x10000), 0u);
  EXPECT_EQ(rd_isContextAccelerated(nullptr), 0);
  ASSERT_EQ(rd_init(window, 0), 0u);
  EXPECT_EQ(rd_isContextAccelerated(nullptr), 11);
  const RDSysInfo& info = *rd_getSysInfo(sizeof(RDSysInfo));
  EXPECT_EQ(info.rasterizerState, 0);
  EXPECT_EQ(info.adapters[0].rasterizerBits, 7u);
}
TEST_F(Adapters, AreLeftAloneWhenSoftwareIsForced) {
  gpu::onCreate([](gpu::Device&) { ADD_FAILURE(); });
  setenv("RD_SWRASTERIZER", "1", 1);
  EXPECT_EQ(painter(), 0);
  EXPECT_EQ(rd_getSysInfo(sizeof(RDSysInfo))->rasterizerState, 6);
}

}  // namespace
