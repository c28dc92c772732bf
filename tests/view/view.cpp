#include "view/view.h"

#include <gtest/gtest.h>

#include <functional>

#include "displaylist/display_list.h"
#include "tests/view/scene.h"

namespace {

TEST(View, StartsWithItsDefaults) {
  RDView* const view = rd_createView();
  const RDRenderState& state = view->renderState;
  EXPECT_FLOAT_EQ(state.background[2], 0.35f);
  EXPECT_EQ(state.tone.key, 0.18f);
  EXPECT_EQ(state.displayTolerance2, 4.0f);
  EXPECT_EQ(view->drawContext.renderState, &view->renderState);
  EXPECT_TRUE(isLive(view));
  rd_deleteView(view);
  EXPECT_FALSE(isLive(view));
  rd_deleteView(view);  // once is enough
}

TEST(View, ClonesShareTheirListsUntilTheLastOneGoes) {
  Scene scene;
  scene.square(red, 5, 5);
  RDView* const clone = rd_createView();
  ASSERT_EQ(rd_cloneView(scene.view, clone), 0);
  const std::weak_ptr<DisplayList> list = clone->mainList;
  EXPECT_EQ(list.use_count(), 2);
  HDC memory = rdw_memoryDC(64, 48, 32, 1);
  const double size[] = {64, 48}, corner[] = {0, 0};
  rd_assignDC(clone, memory, size, corner, size, nullptr);
  rd_deleteView(scene.view);
  scene.view = nullptr;
  EXPECT_EQ(rd_paint(clone, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(pictureOfDC(memory).at(10, 10), seenRed);
  rd_deleteView(clone);
  EXPECT_TRUE(list.expired());
  rdw_releaseDC(memory);
}

// What a host does from inside a callback of its own paint.
class InsideCallback : public testing::Test {
 protected:
  static inline std::function<void()> action;
  static int32_t act() {
    if (action) std::exchange(action, nullptr)();
    return 0;
  }
  Scene scene;
  void SetUp() override {
    scene.square(red, 0, 0);
    addElement<SlowGeometry>(scene);
    scene.square(red, 40, 5);
  }
  int32_t paintAnd(std::function<void()> what) {
    action = std::move(what);
    const int32_t status = rd_paintCB(scene.view, 9, nullptr, nullptr, 1, act);
    EXPECT_FALSE(action) << "the callback was not called";
    return status;
  }
};

TEST_F(InsideCallback, DeletionWaitsForTheEndOfThePaint) {
  EXPECT_EQ(paintAnd([&] {
              rd_deleteView(scene.view);
              EXPECT_TRUE(isLive(scene.view));
            }),
            100);
  EXPECT_FALSE(isLive(scene.view));
}

TEST_F(InsideCallback, AllIsDeletedAtTheEndOfThePaint) {
  EXPECT_EQ(paintAnd([&] { rd_deleteAll(); }), 100);
  EXPECT_FALSE(isLive(scene.view));
}

TEST_F(InsideCallback, ThePaintGoesOnWhateverElseIsTried) {
  Scene other;
  RDView* const viewlet = rd_createView();
  const double small[] = {10, 10}, corner[] = {0, 0}, far[] = {32, 24, 0};
  const int32_t status = paintAnd([&] {
    EXPECT_EQ(rd_assignDC(scene.view, rdw_dc(other.window), small, corner, small, nullptr), 13);
    EXPECT_EQ(rd_assignPlot(scene.view, 10, 10, 0, 0, 0, 0, 0, 0, 1, 10, 10, nullptr), 13);
    EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 12);
    EXPECT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 12);
    EXPECT_EQ(rdi_endPaint(scene.view), 0);
    EXPECT_EQ(rd_scroll(scene.view), 12);
    EXPECT_EQ(look(scene.view, 5), 12);
    EXPECT_EQ(rd_locate(scene.view, corner, 3, 0, nullptr, nullptr), nullptr);
    rd_resetView(scene.view);
    rd_resetView(nullptr);
    rd_bookmark(scene.view, 1, 0);
    EXPECT_EQ(rd_attachViewlet(other.view, scene.view, far, 10, 10, nullptr, nullptr), 13);
    EXPECT_EQ(rd_attachViewlet(scene.view, viewlet, far, 10, 10, nullptr, nullptr), 0);
    rd_detachViewlet(scene.view, viewlet);
    // Another view paints as always.
    other.square(blue, 5, 5);
    EXPECT_EQ(rd_paint(other.view, 9, nullptr, nullptr, 1), 0);
  });
  EXPECT_EQ(status, 0);
  EXPECT_EQ(other.at(10, 10), seenBlue);
  const Picture picture = scene.picture();
  EXPECT_EQ(picture.at(1, 1), seenRed);
  EXPECT_EQ(picture.at(40, 5), seenRed);
  rd_detachViewlet(scene.view, nullptr);
  EXPECT_TRUE(samePicture(scene.paint(), picture));
}

TEST_F(InsideCallback, ViewletsLeaveAtTheEndOfThePaint) {
  RDView *const gone = rd_createView(), *const free = rd_createView();
  const double middle[] = {32, 24, 0};
  const float ground[] = {0, 1, 0};
  for (RDView* viewlet : {gone, free})
    ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 10, 10, nullptr, ground), 0);
  EXPECT_EQ(paintAnd([&] {
              while (RDView* const viewlet = rd_getNextViewlet(scene.view)) rd_detachViewlet(scene.view, viewlet);
              EXPECT_FALSE(rd_haveViewlet(scene.view, free));
              rd_deleteView(gone);
            }),
            0);
  EXPECT_FALSE(isLive(gone));
  EXPECT_EQ(scene.paint().count(seenGreen), 0u);
  EXPECT_EQ(rd_attachViewlet(scene.view, free, middle, 10, 10, nullptr, ground), 0);
  EXPECT_EQ(scene.paint().count(seenGreen), 100u);
}

TEST_F(InsideCallback, AWindowMayChangeItsSize) {
  double size[] = {64, 48};
  const double corner[] = {0, 0}, part[] = {5, 5};
  const auto resize = [&] {
    size[0] -= 9, size[1] += 5;
    rdw_place(scene.window, 0, 0, int(size[0]), int(size[1]));
    EXPECT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), size, corner, size, nullptr), 0);
  };
  const std::function<void()> ways[] = {
      [&] { EXPECT_EQ(paintAnd(resize), 0); },
      [&] { EXPECT_EQ(paintAnd([&] { resize(), rd_stopPaint(scene.view); }), 100); },
      [&] { rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), resize(), rdi_endPaint(scene.view); }};
  for (const auto& way : ways) {
    way();
    EXPECT_EQ(rd_paint(scene.view, 9, corner, part, 0), 12) << "of the new picture there is nothing yet";
    EXPECT_EQ(rd_needsPaint(scene.view), 1);
    EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 0), 0);
    EXPECT_EQ(rd_needsPaint(scene.view), 0);
    const Picture picture = scene.picture();
    EXPECT_TRUE(samePicture(scene.paint(), picture));
  }
}

TEST_F(InsideCallback, ElementsMayGoAndCome) {
  EXPECT_EQ(paintAnd([&] {
              rd_removeElementIDFromView(scene.view, 2, nullptr);
              rd_deleteCache(scene.cache);
              scene.cache = rd_createCache(0);
              scene.square(blue, 30, 30);
            }),
            0);
  EXPECT_EQ(scene.at(35, 35), seenBlue);
}

}  // namespace
