#include <gtest/gtest.h>

#include "tests/view/scene.h"
#include "view/view.h"

namespace {

// 64 x 48 units of the world from (x, y) on, y up, one pixel each.
int32_t look(RDView* view, double x, double y) {
  const double p0[] = {x, y, -10}, p1[] = {x + 64, y, -10}, p2[] = {x, y + 48, -10}, p3[] = {x, y, 10};
  return rd_defineFrustum(view, p0, p1, p2, p3, 1);
}

TEST(Scroll, PaintsOnlyTheStripAndEqualsAFullPaint) {
  const struct { double x, y; } shifts[] = {{10, 0}, {-7, 0}, {0, 5}, {0, -6}, {4, -3}};
  for (const auto& [x, y] : shifts) {
    Scene scene;
    look(scene.view, 0, 0);
    for (int i = 0; i < 8; ++i) {
      scene.square(red, -19.7 + 13 * i, 4.2 + 5 * i, 6);
      scene.square(blue, -11.8 + 13 * i, 40.3 - 7 * i, 5);
    }
    scene.paint();
    EXPECT_EQ(look(scene.view, 0, 0), 0);
    EXPECT_EQ(look(scene.view, x, y), 110);
    EXPECT_EQ(rd_scroll(scene.view), 0);
    const Picture scrolled = scene.picture();
    EXPECT_EQ(scrolled.differences(scene.paint()), 0u) << x << " " << y;
    EXPECT_GT(scrolled.count(seenRed), 0u);
  }
}

TEST(Scroll, SaysWhyItDoesNot) {
  Scene scene;
  look(scene.view, 0, 0);
  EXPECT_EQ(rd_scroll(scene.view), 12) << "nothing was painted";
  scene.square(red, 5, 5);
  scene.paint();
  EXPECT_EQ(rd_scrollFrame(scene.view, 5, 9), 12);
  EXPECT_EQ(rd_scrollFrame(scene.view, 8, 1), 12);
  look(scene.view, 0.4, -0.3);
  EXPECT_EQ(rd_scroll(scene.view), 116);
  EXPECT_EQ(look(scene.view, 500, 0), 110);
  EXPECT_EQ(rd_scroll(scene.view), 0) << "all of it is new";
  EXPECT_EQ(scene.picture().count(seenWhite), 64u * 48u);
  RDView* const unbound = rd_createView();
  EXPECT_EQ(rd_timedScroll(unbound, 1), 14);
  rd_deleteView(unbound);
}

}  // namespace
