#include <gtest/gtest.h>

#include "tests/view/scene.h"
#include "view/view.h"

namespace {

TEST(Bookkeeping, MarksWhatCountsAsPainted) {
  Scene scene;
  scene.paint();
  scene.square(red, 5, 5);
  EXPECT_EQ(rd_needsPaint(scene.view), 1);
  rd_bookmark(scene.view, 1, 1);
  EXPECT_EQ(rd_needsPaint(scene.view), 0);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_EQ(scene.picture().count(seenRed), 0u);
  rd_bookmark(scene.view, 1, 0);
  EXPECT_EQ(rd_needsPaint(scene.view), 1);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
}

// Whether the host asked for anything in it or not.
TEST(Bookkeeping, LeavesWhatIsUnpaintedToTheNextPaintAfterASearch) {
  const double inside[] = {10, 10}, beside[] = {-50, -50};
  for (const double* point : {inside, beside, static_cast<const double*>(nullptr)}) {
    Scene scene;
    RDElement* const old = scene.square(red, 5, 5);
    scene.paint();
    scene.square(blue, 25, 5);
    rd_bookmark(scene.view, 0, 0);
    RDElement* const found = point ? rd_locate(scene.view, point, 2, 0, nullptr, nullptr) : nullptr;
    EXPECT_EQ(found, point == inside ? old : nullptr);
    rd_bookmark(scene.view, 0, 1);
    EXPECT_EQ(rd_needsPaint(scene.view), 1);
    uint32_t ids[3] = {};
    EXPECT_EQ(rd_findElementIDsInView(scene.view, nullptr, 0, 3, ids), 1);
    EXPECT_EQ(ids[0], 2u);
    rd_paint(scene.view, 9, nullptr, nullptr, 0);
    EXPECT_EQ(scene.at(30, 10), seenBlue);
    EXPECT_EQ(rd_needsPaint(scene.view), 0);
  }
}

TEST(Bookkeeping, ListsIdsInBatches) {
  Scene scene;
  for (int i = 0; i < 6; ++i) scene.square(red, 2 + 9 * i, 5, 5);
  const uint32_t hidden = 4, highlighted = 5;
  rd_selectElementIDsInView(scene.view, 1, &hidden, nullptr, 1);
  rd_selectElementIDsInView(scene.view, 1, &highlighted, nullptr, 2);
  uint32_t ids[3] = {};
  EXPECT_EQ(rd_findElementIDsInView(scene.view, nullptr, 0, 0, nullptr), 4);
  EXPECT_EQ(rd_findElementIDsInView(scene.view, nullptr, 1, 3, ids), 1);
  EXPECT_EQ(ids[0], hidden);
  EXPECT_EQ(rd_findElementIDsInView(scene.view, nullptr, 2, 3, ids), 1);
  EXPECT_EQ(ids[0], highlighted);
  EXPECT_EQ(rd_findElementIDsInView(scene.view, nullptr, 0, 3, ids), 3);
  EXPECT_EQ(ids[2], 3u);
  EXPECT_EQ(rd_findElementIDsInView(scene.view, nullptr, 0, 3, ids), 1);
  EXPECT_EQ(ids[0], 6u);
}

TEST(Bookkeeping, HoldsBackAttributesInAnOpenFrame) {
  Scene scene;
  EXPECT_EQ(rd_getViewAttributes(scene.view), 0x317u);
  EXPECT_EQ(rd_setViewAttributes(scene.view, 0x8397), 0x8397u);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(rd_setViewAttributes(scene.view, 0x8397), 0x317u);
  rdi_endPaint(scene.view);
  EXPECT_EQ(rd_getDispListAttributes(scene.view), 0u);
  EXPECT_EQ(rd_setDispListAttributes(scene.view, 0x100), reinterpret_cast<intptr_t>(scene.view));
  EXPECT_EQ(rd_getDispListAttributes(scene.view), 0x100u);
}

}  // namespace
