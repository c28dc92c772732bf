// Windows whose device runs out of memory, or hangs.
#include "platform/os.h"
#include "tests/support/device_window.h"

namespace {

class DeviceLimits : public DeviceWindow, public testing::WithParamInterface<int> {
 protected:
  void SetUp() override {
    setenv("RD_D3DVERSION", std::to_string(kind).c_str(), 1);
    DeviceWindow::SetUp();
    if (bound) fill(*bound);
  }

  // Cells of 32 x 32 pixels, each with something that is drawn in another way.
  static void fill(BoundView& in) {
    rd_viewSmooth(in.view, 0, 12);
    std::vector<uint32_t> texels(16 * 16);
    for (size_t i = 0; i < texels.size(); ++i) texels[i] = i & 4 ? 0xFF20C040 : 0xFFE0A030;
    rd_defineTexture(1, "checks", 16, 16, 0, 1, texels.data());
    rd_defineIcon(2, "icon", 16, 16, 0, 1, texels.data());
    const float white[] = {1, 1, 1};
    const double uv[] = {0.1, 0, 0, 0, 0.1, 0};
    rd_defineFullRenderMaterial(1, white, white, nullptr, 0.8, 0.3, 20, 0, 0, 0, 0, "", 0);
    rd_setRenderTexture(1, 1, 0, uv, 2, 0);
    const auto face = [&](const RDMatSymb* look, double x, double y, double z) {
      const double corners[] = {x + 4, y + 4, z, x + 28, y + 4, z, x + 28, y + 28, z, x + 4, y + 28, z};
      in.element(look, [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    };
    face(rd_defineMatSymb(0x3050E0, 0x3050E0, 1, 0), 0, 0, 0);
    face(rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, 1), 32, 0, 0);
    face(rd_defineMatSymb(0x8040C020, 0x8040C020, 1, 0), 64, 0, 0);
    const double place[] = {16, 48, 0}, line[] = {36, 36, 0, 60, 60, 0}, dot[] = {56, 40, 0};
    in.element(rd_defineMatSymb(0xFF, 0xFF, 1, 0), [&](RDElement* e) { rd_addIcon(e, 2, 0, place, nullptr); });
    in.element(rd_defineMatSymb(0xFF, 0xFF, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    in.element(rd_defineMatSymb(0xFF00, 0xFF00, 9, 0), [&](RDElement* e) { rd_addPoints(e, 1, dot, nullptr); });
  }
  // Lights that cast shadows need most of a device.
  static void shade(BoundView& in) {
    rd_viewPhong(in.view, 0, 12);
    const float soft[] = {0.3f, 0.3f, 0.3f}, warm[] = {0.6f, 0.5f, 0.4f};
    const double slanted[] = {0.5, 0.5, -0.7}, steep[] = {-0.5, 0.2, -0.8};
    rd_addAmbientLight(in.view, soft);
    for (const double* direction : {slanted, steep}) rd_addLight(in.view, warm, 1, nullptr, direction, 0, 0);
    const double floor[] = {0, 0, -5, 400, 0, -5, 400, 400, -5, 0, 400, -5};
    in.element(rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, floor, 1); });
  }
  static int32_t paint(BoundView& in) { return rd_paintFrame(in.view, 9, nullptr, nullptr); }

  static int damagedCells(const Picture& a, const Picture& b) {
    int count = 0;
    for (int cell = 0; cell < 6; ++cell) {
      bool differs = false;
      for (int i = 0; i < 32 * 32; ++i) {
        const int x = cell % 3 * 32 + i % 32, y = cell / 3 * 32 + i / 32;
        differs = differs || a.at(x, y) != b.at(x, y);
      }
      count += differs;
    }
    return count;
  }
  // Whether the next texture can be made.
  bool makesTexture() { return device->texture({gpu::Format::R8, 1, 1}) != nullptr; }

  const int kind = GetParam();
};

class DeviceShader : public testing::TestWithParam<std::tuple<int, bool>> {};

TEST_P(DeviceLimits, ACallThatFailsCostsOneDraw) {
  for (const bool shadows : {false, true}) {
    if (shadows) shade(*bound);
    device->fail(gpu::Call::Memory, 1 << 30);
    ASSERT_EQ(paint(*bound), 0);
    const Picture whole = bound->picture();
    int calls = 0;
    for (; device->fail(gpu::Call::Memory, calls), paint(*bound); ++calls) {
      EXPECT_LE(damagedCells(bound->picture(), whole), shadows ? 6 : 1) << calls;
      EXPECT_EQ(rd_needsPaint(bound->view), 1) << calls;
      EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 0), 0) << calls;
      EXPECT_EQ(rd_paintLast(bound->view, 9, nullptr, nullptr), 0);
      EXPECT_TRUE(samePicture(bound->picture(), whole)) << calls;
    }
    EXPECT_GT(calls, 20);
    EXPECT_EQ(rd_isContextAccelerated(bound->view), kind);
  }
}

// The GPU is not to hang again: it gets half of the work at a time, with the same picture.
TEST_P(DeviceLimits, AHangHalvesThePortions) {
  shade(*bound);
  const auto flushes = [&](uint32_t portion) {
    device->setPortion(portion);
    const uint64_t before = device->totals().flushes;
    EXPECT_EQ(paint(*bound), 0);
    return device->totals().flushes - before;
  };
  const uint32_t portion = device->portion();
  const uint64_t usual = flushes(portion);
  const Picture whole = bound->picture();
  for (uint32_t hangs = 1; hangs < 6; ++hangs) {
    advanceClock(61000);
    BoundView other;  // each one bears only a few
    other.paint();
    device->lose(gpu::Loss::Hung);
    EXPECT_EQ(paint(other), 12);
    EXPECT_EQ(paint(other), 0);
    EXPECT_EQ(device->portion(), portion >> std::min(hangs, 4u));
  }
  EXPECT_GT(flushes(1), usual + 5);
  EXPECT_TRUE(samePicture(bound->picture(), whole));
}

// A weak GPU needs long for faces that cover the window, however few they are.
TEST_P(DeviceLimits, LargeFacesMakeSmallPortions) {
  for (const bool smooth : {false, true}) {
    const auto flushes = [&](double side, bool atOnce, uint32_t portion) {
      BoundView panes(320, 240);
      if (smooth) rd_viewSmooth(panes.view, 0, 0);
      const auto pane = [&](RDElement* e, double z) {
        const double corners[] = {0, 0, z, side, 0, z, side, side, z, 0, side, z};
        rd_addShape(e, 4, corners, 1);
      };
      const RDMatSymb* const blue = rd_defineMatSymb(0xFF0000, 0xFF0000, 0, 0);
      for (int i = 0; i < (atOnce ? 1 : 200); ++i)
        panes.element(blue, [&](RDElement* e) {
          for (int k = 0; k < (atOnce ? 200 : 1); ++k) pane(e, i + k);
        });
      const uint64_t before = device->totals().flushes;
      device->setPortion(portion);
      EXPECT_EQ(paint(panes), 0);
      return device->totals().flushes - before;
    };
    for (const bool atOnce : {false, true}) {
      const uint64_t usual = flushes(10, atOnce, 750);
      EXPECT_GE(flushes(1000, atOnce, 750), usual + 10) << smooth << atOnce;
    }
  }
}

TEST_P(DeviceLimits, KelvorPaintsWhereItLacksForGood) {
  paint(*bound);
  const Picture whole = bound->picture();
  device->limitMemory(1);
  EXPECT_EQ(paint(*bound), 12);
  EXPECT_EQ(paint(*bound), 12);
  EXPECT_EQ(paint(*bound), 0);
  EXPECT_EQ(rd_isContextAccelerated(bound->view), 0);
  EXPECT_LE(bound->picture().differences(whole, 4), 30u);  // borders of texels
}

// All but the picture and its depth.
TEST_P(DeviceLimits, WindowsShareTheirTexturesWhichGoWithTheLast) {
  shade(*bound);
  ASSERT_EQ(paint(*bound), 0);
  const Picture whole = bound->picture();
  const auto paintAnother = [&] {
    BoundView other(96, 64);
    fill(other), shade(other);
    device->fail(gpu::Call::Texture, 3);
    paint(other);
    return other.picture();
  };
  ASSERT_EQ(rdi_beginPaint(bound->view, 9, nullptr, nullptr, 1), 0);
  EXPECT_TRUE(samePicture(paintAnother(), whole));
  EXPECT_FALSE(makesTexture()) << "it is the fourth one";
  EXPECT_EQ(rdi_endPaint(bound->view), 0);
  bound.reset();
  paintAnother();
  EXPECT_TRUE(makesTexture());
}

TEST_P(DeviceLimits, TexturesThatCannotGrowLeaveOtherWindowsAsTheyAre) {
  shade(*bound);
  ASSERT_EQ(paint(*bound), 0);
  const Picture whole = bound->picture();
  const double corners[] = {5, 5, 0, 25, 5, 0, 5, 55, 0, 25, 55, 0};
  const auto draw = [&] { rdi_displayTriStrip(bound->view, nullptr, 4, corners); };
  const auto end = [&] {
    EXPECT_EQ(rdi_endPaint(bound->view), 0);
    return bound->picture();
  };
  rdi_beginPaint(bound->view, 9, nullptr, nullptr, 1), draw();
  const Picture steps = end();
  BoundView large(200, 150);
  fill(large), shade(large);
  int calls = 0;
  for (bool failed = true; failed; ++calls) {
    rdi_beginPaint(bound->view, 9, nullptr, nullptr, 1), draw();
    device->fail(gpu::Call::Texture, calls);
    const int32_t status = paint(large);
    failed = status || rd_isContextAccelerated(large.view) != kind;
    EXPECT_TRUE(samePicture(end(), steps)) << calls;
    EXPECT_EQ(paint(*bound), 0) << calls;
    EXPECT_TRUE(samePicture(bound->picture(), whole)) << calls;
    // A new size gets a new chance.
    const float white[] = {1, 1, 1};
    const double size[] = {200.0 + calls + 1, 150};
    rd_assignDC(large.view, rdw_dc(large.window), size, large.corner, size, white);
  }
  EXPECT_GT(calls, 3);
}

// The log tells it only when it is asked for.
TEST_P(DeviceShader, WithoutOneKelvorPaints) {
  if (gpu::adapters(true).empty()) GTEST_SKIP() << "no driver is installed";
  const auto [kind, tells] = GetParam();
  setenv("RD_SWDEVICE", "1", 1), setenv("RD_D3DVERSION", std::to_string(kind).c_str(), 1);
  if (tells) setenv("RD_GLSTATS", "1", 1);
  gpu::onCreate([](gpu::Device& made) { made.fail(gpu::Call::Shader, 0, "surface.frag"); });
  testing::internal::CaptureStderr();
  BoundView bound(32, 32, 0, 0, 1);
  EXPECT_EQ(bound.paint().count(0x0000FF), 32u * 32);
  EXPECT_EQ(rd_isContextAccelerated(bound.view), 0);
  const std::string text = testing::internal::GetCapturedStderr();
  EXPECT_EQ(text.find("Create of Shader surface.frag Failed") != text.npos, tells) << text;
  EXPECT_EQ(text.empty(), !tells) << text;
  gpu::onCreate({});
}

INSTANTIATE_TEST_SUITE_P(Kinds, DeviceShader, testing::Combine(testing::Values(11, 9), testing::Bool()));
INSTANTIATE_TEST_SUITE_P(Kinds, DeviceLimits, testing::Values(11, 9), testing::PrintToStringParamName());

}  // namespace
