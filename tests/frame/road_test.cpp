// From a window to a picture of its background, and the statuses on the way.
#include <gtest/gtest.h>

#include <cmath>

#include "base/function_ref.h"
#include "platform/os.h"
#include "rendara.h"
#include "tests/support/bound_view.h"
#include "view/view.h"

namespace {

constexpr double size[] = {64, 48}, corner[] = {0, 0};

TEST(Road, PaintsAndPresentsTheBackground) {
  const HWND window = rdw_create(0, 0, 64, 48);
  EXPECT_EQ(rd_getSysInfo(1128), nullptr);
  EXPECT_EQ(rd_getSysInfoStr(0, nullptr), 0u);
  RDView* const view = rd_createView();
  EXPECT_EQ(rd_assignDC(view, rdw_dc(window), size, corner, size, nullptr), 52);
  EXPECT_EQ(rd_getContextStr(view), nullptr);

  ASSERT_EQ(rd_init(window, 0), 0u);
  ASSERT_EQ(rd_assignDC(view, rdw_dc(window), size, corner, size, nullptr), 0);
  EXPECT_STREQ(rd_getContextStr(view), "0: kelvor[1]  RGBA=24+8, Z=32f, St=8");
  EXPECT_EQ(rd_paint(view, 9, nullptr, nullptr, 1), 0);
  const Picture picture = pictureOfDC(rdw_dc(window));
  for (const uint32_t pixel : picture.pixels) ASSERT_EQ(pixel, 0x004D2659u);

  const HWND other = rdw_create(0, 0, 8, 8);
  EXPECT_EQ(rd_init(window, 0), 0u);
  EXPECT_EQ(rd_init(other, 0), 56u);
  EXPECT_EQ(rd_init(window, 0x10000), 56u);
  rd_deleteView(view);
  EXPECT_EQ(rd_init(other, 0), 0u);
}

// Two windows with a green square and an open frame in the first.
struct TwoWindows {
  BoundView first{64, 48}, second{32, 16, 0, 0, 1};
  const RDMatSymb* green = rd_defineMatSymb(0x00FF00, 0x00FF00, 1, 0);
  RDElement* square = rd_beginElement(first.cache, 99, 0);

  TwoWindows() {
    const double corners[] = {10, 10, 0, 50, 10, 0, 50, 40, 0, 10, 40, 0};
    rd_setElemMatSymb(square, green);
    rd_addShape(square, 4, corners, 1);
    rd_endElement(square);
  }
  Picture paintStepwise(FunctionRef<void()> between) {
    EXPECT_EQ(rdi_beginPaint(first.view, 9, nullptr, nullptr, 1), 0);
    between();
    rdi_displayElement(first.view, square);
    EXPECT_EQ(rdi_endPaint(first.view), 0);
    return first.picture();
  }
};

TEST(Road, AnOpenFrameKeepsItsBackEnd) {
  TwoWindows two;
  const Picture alone = two.paintStepwise([] {});
  EXPECT_EQ(alone.at(20, 20), 0x00FF00u);
  const Picture disturbed = two.paintStepwise([&] { EXPECT_EQ(two.second.paint().at(5, 5), 0x0000FFu); });
  EXPECT_TRUE(samePicture(disturbed, alone));
  EXPECT_EQ(two.second.picture().count(0x0000FF), 32u * 16);
}

// A rectangle that is painted again looks as before, also in a view that fills a part of its window.
TEST(Road, PartialPaintFitsIn) {
  BoundView bound(64, 48);
  const double square[] = {10, 10, 0, 50, 10, 0, 50, 40, 0, 10, 40, 0};
  bound.element(rd_defineMatSymb(0x00FF00, 0x00FFFF, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, square, 1); });
  for (const double place : {0.0, 8.0}) {
    const double origin[] = {place, place / 2}, extent[] = {64 - 2 * place, 48 - place};
    ASSERT_EQ(rd_assignDC(bound.view, rdw_dc(bound.window), bound.size, origin, extent, nullptr), 0);
    const Picture whole = bound.paint();
    const std::vector<uint32_t> dirt(64 * 48, 0x123456);
    for (const auto& [x, y, w, h] : {std::tuple{9, 6, 20, 11}, {20, 20, 30, 20}, {37, 5, 19, 39}, {12, 12, 1, 1}}) {
      ASSERT_EQ(rd_copyBGRAToHeal(bound.view, x, y, 256, w, h, dirt.data(), 1), 0);
      EXPECT_GT(bound.picture().differences(whole), 0u);
      const double corner0[] = {double(x), double(y)}, area[] = {double(w), double(h)};
      ASSERT_EQ(rd_paint(bound.view, 9, corner0, area, 1), 0);
      EXPECT_TRUE(samePicture(bound.picture(), whole)) << place << " " << x << " " << y;
    }
  }
}

// The float image of a metered paint is gone with the next frame.
TEST(Road, MeteredPaintLeavesNoTrace) {
  TwoWindows two;
  const Picture plain = two.paintStepwise([] {});
  rdi_beginPaintMetered(two.first.view);
  rdi_displayElement(two.first.view, two.square);
  rdi_endPaint(two.first.view);
  rd_setLuminanceExposure(two.first.view, 2);
  EXPECT_TRUE(samePicture(two.paintStepwise([] {}), plain));
}

TEST(Road, SizesWithoutMemoryAndLostWindows) {
  BoundView bound(16, 16);
  // The second size is too large for all planes together only, the third one for the places of its pixels.
  const double most = std::floor(std::sqrt(double(installedMemory()) / 5));
  const double sizes[][2] = {{1 << 20, 1 << 20}, {most, most}, {1, (1 << 24) + 1}};
  for (const auto& huge : sizes) {
    EXPECT_EQ(rd_assignDC(bound.view, rdw_dc(bound.window), huge, corner, huge, nullptr), 0);
    EXPECT_EQ(rd_paint(bound.view, 9, nullptr, nullptr, 1), 12);
  }
  EXPECT_EQ(rd_assignDC(bound.view, rdw_dc(bound.window), bound.size, corner, bound.size, nullptr), 0);
  EXPECT_EQ(bound.paint().count(0xFFFFFF), 256u);
  rdw_destroy(bound.window);
  EXPECT_EQ(rd_paint(bound.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(rd_getContextStr(nullptr), nullptr);
}

}  // namespace
