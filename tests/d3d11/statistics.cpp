#include "d3d11/statistics.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <thread>

#include "device/screen.h"
#include "tests/support/device.h"

namespace {

using d3d11::Statistics;

class StatisticsTest : public testing::Test, device::Player {
 protected:
  bool leave() override { return false; }
  void comeBack() override {}
  void SetUp() override {
    device = testDevice();
    if (!device) GTEST_SKIP() << "no driver is installed";
    turns.emplace(*device);
    depth = device->texture({.format = gpu::Format::DepthStencil, .width = 32, .height = 32, .target = true});
  }
  // An update of so many draws over the whole picture.
  void update(Statistics& statistics, UpdateRecord::Type type, int draws, bool shown = true) {
    UpdateRecord begun;
    begun.type = type, begun.targetWidth = 32;
    statistics.begin(begun);
    gpu::Draw draw;
    draw.vertex = &device::screen::vertex, draw.count = 3;
    draw.viewport = {0, 0, 32, 32}, draw.targets.depth = depth.get();
    for (int i = 0; i < draws; ++i) EXPECT_TRUE(device->draw(draw));
    device->finish();
    statistics.end(shown);
  }
  // Lets the clock run while something waits for a GPU that does not answer.
  template <class Wait>
  auto hurry(Wait wait) {
    std::atomic<bool> done = false;
    std::thread clock([&] {
      for (; !done; std::this_thread::yield()) advanceClock(100);
    });
    const auto result = wait();
    done = true;
    clock.join();
    return result;
  }

  device::Turn turn() { return {*turns, *this}; }

  gpu::Device* device = nullptr;
  std::optional<device::Turns> turns;
  gpu::TextureRef depth;
};

TEST_F(StatisticsTest, TheLastSixUpdatesAreKept) {
  Statistics statistics(turn());
  statistics.end(true);  // none has begun
  EXPECT_TRUE(statistics.records().empty());
  for (int draws = 1; draws <= 7; ++draws) update(statistics, UpdateRecord::Normal, draws);
  ASSERT_EQ(statistics.records().size(), 6u);
  for (uint32_t i = 0; i < 6; ++i) {
    EXPECT_EQ(statistics.records()[i].total.draws, 7 - i);
    EXPECT_EQ(statistics.records()[i].operationPrimitives, 7 - i);
    EXPECT_EQ(statistics.records()[i].flushes, 1u);
  }
  EXPECT_FALSE(statistics.records()[0].work);  // nobody asked for queries
  update(statistics, UpdateRecord::Tiled, 0, false);
  EXPECT_EQ(statistics.records()[0].type, UpdateRecord::TiledBufCopy);
  update(statistics, UpdateRecord::Partial, 0, false);
  EXPECT_EQ(statistics.records()[0].type, UpdateRecord::BufCopy);
}

TEST_F(StatisticsTest, ReportsHaveTimesAndCountsUnlessTheGpuIsSilent) {
  setenv("RD_UPDSTATS", "3", 1);
  setenv("RD_GLSTATS", "1", 1);
  Statistics statistics(turn());
  const auto report = [&] {
    testing::internal::CaptureStderr();
    hurry([&] { return update(statistics, UpdateRecord::Normal, 4), 0; });
    return testing::internal::GetCapturedStderr();
  };
  std::string text = report();
  EXPECT_NE(text.find("\nUpdate Type               Normal\n"), text.npos) << text;
  EXPECT_NE(text.find("\nIA   Verts In                 12\n"), text.npos) << text;
  EXPECT_NE(text.find("Update Stats, Type -       Normal ---"), text.npos) << text;
  EXPECT_GT(statistics.records()[0].timeFromQuery, 0);

  device->stallQueries(true);
  text = report();
  EXPECT_NE(text.find("Query Timeout in PresentCalled"), text.npos) << text;
  EXPECT_EQ(text.find("IA   Verts In"), text.npos);
  device->stallQueries(false);
  EXPECT_EQ(report().find("IA   Verts In"), text.npos);  // not asked for again,
  statistics.forgetTimeouts();
  EXPECT_NE(report().find("IA   Verts In"), text.npos);  // until then
}

TEST_F(StatisticsTest, TheSpeedIsMeasuredWhereThereIsRoom) {
  Statistics statistics(turn());
  const auto sizeOf = [](const DrawSpeed& speed) { return std::pair(speed.width, speed.height); };
  DrawSpeed speed = statistics.measure(64, 32);
  EXPECT_EQ(sizeOf(speed), std::pair(64, 32));
  EXPECT_GT(std::min(speed.pixels, speed.shadowVolumes), 0);

  device->fail(gpu::Call::Texture);
  EXPECT_EQ(sizeOf(statistics.measure(64, 32)), std::pair(32, 16));
  device->limitMemory(0);
  speed = statistics.measure(64, 32);
  device->limitMemory(~uint64_t(0));
  EXPECT_EQ(sizeOf(speed), std::pair(0, 0));
  EXPECT_EQ(speed.pixels, 100);

  device->stallQueries(true);
  speed = hurry([&] { return statistics.measure(64, 32); });
  device->stallQueries(false);
  EXPECT_EQ(speed.pixels, 100);
  EXPECT_EQ(speed.shadowVolumes, 500);
}

}  // namespace
