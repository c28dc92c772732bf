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
