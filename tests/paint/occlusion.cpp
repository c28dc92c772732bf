// How many pixels boxes would show over an open frame on a graphics device.
#include <cmath>
#include <thread>

#include "platform/os.h"
#include "tests/support/device_window.h"

namespace {

constexpr uint32_t unknown = ~0u;

class Occlusion : public DeviceWindow {
 protected:
  // A wall in the left half, at height 0 of a view from above.
  void SetUp() override {
    DeviceWindow::SetUp();
    if (!bound) return;
    const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
    rd_defineFrustum(bound->view, p0, p1, p2, p3, 1);
    rd_viewSmooth(bound->view, 0, 0);
    wall = rectangle(*bound, 0xFF0000, 0, 0, 48, 64);
  }
  void begin() {
    ASSERT_EQ(rdi_beginPaint(bound->view, 9, nullptr, nullptr, 1), 0);
    rdi_displayElement(bound->view, wall);
  }
  void add(double x, double y, double z, double w, double h, double tall) {
    for (int i = 0; i < 8; ++i)
      boxes.insert(boxes.end(),
                   {x + (i % 4 == 1 || i % 4 == 2 ? w : 0), y + (i % 4 > 1 ? h : 0), z + (i > 3 ? tall : 0)});
  }
  std::vector<uint32_t> check() {
    std::vector<uint32_t> results(boxes.size() / 24, 7);
    EXPECT_EQ(rdi_checkOcclusion(bound->view, uint32_t(results.size()), boxes.data(), results.data()), 1u);
    return results;
  }

  RDElement* wall = nullptr;
  std::vector<double> boxes;
};

TEST_F(Occlusion, CountsWhatBoxesWouldShow) {
  add(10, 10, 2, 20, 10, 3);        // in front of the wall
  add(10, 10, -5, 20, 10, 3);       // behind it
  add(38, 10, -5, 20, 10, 3);       // half covered
  add(60, 10, -5, 20, 10, 3);       // beside it
  add(200, 10, 0, 20, 10, 3);       // beside the view
  add(-20, -20, 4, 200, 200, 100);  // through the near side
  add(60, 30, 0, 10, 0, 0);         // a line
  begin();
  const Picture before = bound->picture();
  const std::vector<uint32_t> seen = check();
  const auto expectNear = [&](size_t i, uint32_t pixels, uint32_t border) {
    EXPECT_GE(seen[i], pixels - border) << i;
    EXPECT_LE(seen[i], pixels + border) << i;
  };
  expectNear(0, 200, 70), expectNear(2, 100, 50), expectNear(3, 200, 70), expectNear(5, 96 * 64, 400);
  EXPECT_EQ(seen[1], 0u);
  EXPECT_EQ(seen[4], 0u);
  EXPECT_GT(seen[6], 5u);
  EXPECT_EQ(rdi_endPaint(bound->view), 0);
  EXPECT_EQ(bound->picture().at(20, 50), bound->picture().at(5, 5)) << "nothing of them is painted";
  EXPECT_EQ(bound->picture().at(70, 50), 0xFFFFFFu);
}

TEST_F(Occlusion, ABoxAroundTheEyeIsEverywhere) {
  const double eye[] = {48, 32, 50}, forward[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(bound->view, eye, forward, up, -48, 48, -32, 32, 1, 200, 50, 1);
  add(40, 25, 30, 16, 14, 40);
  add(40, 25, 70, 16, 14, 10);  // behind the eye
  begin();
  const std::vector<uint32_t> seen = check();
  EXPECT_GE(seen[0], 96u * 64);
  EXPECT_EQ(seen[1], 0u);
  rdi_endPaint(bound->view);
}

TEST_F(Occlusion, MoreBoxesThanFitInOneBatch) {
  for (int i = 0; i < 2500; ++i) add(i % 50 * 1.9, i / 50 * 1.2, i % 2 ? 2 : -5, 1.5, 1, 1);
  begin();
  const std::vector<uint32_t> seen = check();
  for (int i = 0; i < 2500; ++i) {
    const bool hidden = i % 2 == 0 && i % 50 * 1.9 + 1.5 < 48;
    if (hidden) {
      EXPECT_EQ(seen[size_t(i)], 0u) << i;
    } else {
      EXPECT_GT(seen[size_t(i)], 0u) << i;
    }
  }
  rdi_endPaint(bound->view);
}

TEST_F(Occlusion, ASilentDeviceIsNotWaitedForLong) {
  add(10, 10, 2, 20, 10, 3), add(200, 10, 0, 20, 10, 3);
  begin();
  device->stallQueries(true);
  {
    const std::jthread clock([](const std::stop_token& stop) {
      for (; !stop.stop_requested(); advanceClock(5001)) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    });
    EXPECT_EQ(check(), (std::vector{unknown, 0u}));
  }
  EXPECT_EQ(check(), (std::vector{unknown, 0u})) << "nor again in this frame";
  rdi_endPaint(bound->view);
  device->stallQueries(false);
  begin();
  EXPECT_GT(check()[0], 100u);
  EXPECT_LT(check()[0], 1000u);
  device->lose(gpu::Loss::Hung);
  EXPECT_EQ(check()[0], unknown);
  EXPECT_EQ(rdi_endPaint(bound->view), 12);
}

class ShownOcclusion : public Occlusion {
  void SetUp() override { setenv("RD_SHOWOCCLUSION", "1", 1), Occlusion::SetUp(); }
};
TEST_F(ShownOcclusion, PaintsTheBoxes) {
  add(60, 10, 2, 20, 10, 3);
  begin();
  EXPECT_GT(check()[0], 100u);
  rdi_endPaint(bound->view);
  rd_paintLast(bound->view, 9, nullptr, nullptr);  // they are transparent
  EXPECT_NE(bound->picture().at(70, 48), 0xFFFFFFu);
  EXPECT_EQ(bound->picture().at(70, 30), 0xFFFFFFu);
}

TEST_F(Occlusion, BadInput) {
  add(NAN, 10, 2, 20, 10, 3), add(INFINITY, 0, 0, 1, 1, 1), add(1e300, 0, 0, 1e300, 1, 1), add(10, 10, 2, 20, 10, 3);
  begin();
  EXPECT_LT(check()[3], 1000u);
  uint32_t result = 5;
  rdi_checkOcclusion(bound->view, 1, nullptr, &result);
  EXPECT_EQ(result, unknown);
  rdi_checkOcclusion(bound->view, 1, boxes.data(), nullptr);
  rdi_checkOcclusion(bound->view, 0, nullptr, nullptr);
  rdi_endPaint(bound->view);
  rdi_checkOcclusion(bound->view, 1, boxes.data(), &result);
  EXPECT_EQ(result, unknown);
}

}  // namespace
