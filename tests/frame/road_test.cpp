// From a window to a picture of its background, and the statuses on the way.
#include <gtest/gtest.h>

#include "frame/frame.h"
#include "rendara.h"
#include "tests/support/picture.h"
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

}
