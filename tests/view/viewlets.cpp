#include <gtest/gtest.h>

#include "tests/view/scene.h"
#include "view/view.h"

namespace {

constexpr double corner[] = {0, 0};

// A view of 64 x 48 pixels with a viewlet of 20 x 16 around its middle, (32, 24).
struct WithViewlet : Scene {
  RDView* viewlet = rd_createView();
  WithViewlet() {
    const double p0[] = {0, 0, -10}, p1[] = {10, 0, -10}, p2[] = {0, 8, -10}, p3[] = {0, 0, 10};
    rd_defineFrustum(viewlet, p0, p1, p2, p3, 1);
    rd_viewWireframe(viewlet, 0, 0);
  }
  int32_t attach(double x = 32, double y = 24, double z = 0, RDElement* frame = nullptr,
                 const float* background = nullptr) {
    const double place[] = {x, y, z};
    return rd_attachViewlet(view, viewlet, place, 20, 16, frame, background);
  }
  // A square in the viewlet's own view, which shows 10 x 8 units.
  void squareInside(uint32_t colour, double x, double y, double side, double z = 0) {
    rd_assignElementToView(viewlet, makeSquare(colour, x, y, side, z), 0);
  }
};

TEST(Viewlets, ArePaintedInTheirPlace) {
  WithViewlet scene;
  scene.square(blue, 0, 0, 64);
  scene.squareInside(red, 0, 0, 5);  // lower left half: y points up here
  const float paper[] = {0, 1, 0};
  ASSERT_EQ(scene.attach(32, 24, 0, nullptr, paper), 0);
  ASSERT_EQ(scene.attach(32, 24, 0, nullptr, paper), 0) << "again is no harm";
  const Picture picture = scene.paint();
  EXPECT_EQ(scene.viewlet->renderState.viewport, (Rect{22, 16, 20, 16}));
  EXPECT_EQ(picture.at(24, 30), seenRed);
  EXPECT_EQ(picture.at(40, 18), seenGreen);
  EXPECT_EQ(picture.at(20, 24), seenBlue);
  EXPECT_EQ(picture.at(44, 24), seenBlue);
  EXPECT_EQ(rd_needsPaint(scene.view), 0);
  scene.squareInside(blue, 6, 4, 3);
  EXPECT_EQ(rd_needsPaint(scene.view), 1);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_EQ(scene.at(37, 21), seenBlue);
  EXPECT_EQ(scene.at(24, 30), seenRed);

  rd_detachViewlet(scene.view, scene.viewlet);
  EXPECT_EQ(scene.paint().count(seenGreen), 0u);
  rd_deleteView(scene.viewlet);
}

TEST(Viewlets, AreSearchedWhereTheWindowCutsThem) {
  WithViewlet scene;
  scene.squareInside(red, 6, 1, 3);
  scene.squareInside(red, 0.5, 1, 1);
  ASSERT_EQ(scene.attach(5, 24), 0);
  scene.paint();
  rd_bookmark(scene.viewlet, 0, 0);
  const double inside[] = {7, 27}, atBorder[] = {0, 27};
  EXPECT_EQ(rd_locate(scene.viewlet, atBorder, 4, 0, nullptr, nullptr), nullptr) << "the square beside the window";
  EXPECT_NE(rd_locate(scene.viewlet, inside, 1, 0, nullptr, nullptr), nullptr);
}

TEST(Viewlets, GiveUpAWindowOfTheirOwn) {
  WithViewlet scene;
  Scene own;
  rd_assignDC(scene.viewlet, rdw_dc(own.window), own.size, corner, own.size, nullptr);
  rd_paint(scene.viewlet, 9, nullptr, nullptr, 0);
  rd_accumulateRegion(scene.viewlet, 1);
  scene.squareInside(blue, 0, 0, 10);
  rd_paint(scene.viewlet, 9, nullptr, nullptr, 0);
  ASSERT_EQ(rd_haveRegion(scene.viewlet, nullptr, nullptr), 1);
  ASSERT_EQ(scene.attach(), 0);
  EXPECT_EQ(scene.viewlet->drawContext.damageRecord, nullptr) << "it was the window's";
  scene.squareInside(red, 0, 0, 10);
  EXPECT_EQ(scene.paint().at(32, 24), seenRed);
  EXPECT_EQ(own.picture().count(seenRed), 0u);
}

TEST(Viewlets, FollowTheirPointInEveryView) {
  WithViewlet scene;
  ASSERT_EQ(scene.attach(), 0);
  scene.paint();
  const double p0[] = {0, 0, -10}, p1[] = {128, 0, -10}, p2[] = {0, 96, -10}, p3[] = {0, 0, 10};
  rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);  // twice as much, y up
  scene.paint();
  EXPECT_EQ(scene.viewlet->renderState.viewport, (Rect{11, 32, 10, 8}));
  look(scene.view, 0, 0, 0.5);  // half as far, half as large
  scene.paint();
  const Rect& place = scene.viewlet->renderState.viewport;
  EXPECT_GT(place.w, 20);
  EXPECT_NEAR(place.w * 16, place.h * 20, 40);
  EXPECT_NEAR(place.x + place.w / 2.0, 32 * 4 / 3.0, 1) << "seen from 30 above it, measured 40 away";
  EXPECT_NEAR(place.y + place.h / 2.0, 48 - 24 * 4 / 3.0, 1);
}

TEST(Viewlets, WithoutAHeightAreAsHighAsTheirViewAsksForAroundTheirPoint) {
  WithViewlet scene;
  const double middle[] = {32, 24, 0};
  const float paper[] = {0, 1, 0};
  rd_attachViewlet(scene.view, scene.viewlet, middle, 20, 0, nullptr, paper);
  scene.paint();
  EXPECT_EQ(scene.viewlet->renderState.viewport, (Rect{22, 16, 20, 16}));
}

TEST(Viewlets, CutTheirElementsOnPlots) {
  WithViewlet scene;
  scene.squareInside(red, -10, -10, 50);
  const HDC page = rdw_memoryDC(64, 48, 32, 1);
  const float paper[] = {1, 1, 1};
  rd_assignPlotDC(scene.view, page, 64, 48, 64, 48, 1, paper);
  for (int i = 0; i < 16; ++i) {
    ASSERT_EQ(scene.attach(32 + i / 16.0, 24 + i / 16.0), 0);
    ASSERT_EQ(rd_plotTile(scene.view, 0, nullptr, nullptr), 0);
    EXPECT_EQ(pictureOfDC(page).count(seenRed), 20u * 16) << i;
  }
  rdw_releaseDC(page);
}

TEST(Viewlets, HaveLinesAsWideAsThoseOfTheirPage) {
  WithViewlet scene;
  RDView* const own = rd_createView();
  const double place[] = {10, 10, 0};
  ASSERT_EQ(scene.attach(), 0);
  ASSERT_EQ(rd_attachViewlet(scene.view, own, place, 5, 5, nullptr, nullptr), 0);
  rd_setRasterLineScale(own, 2);
  for (const float scale : {3.0f, 1.0f}) {
    if (scale > 1)
      rd_setRasterLineScale(scene.view, double(scale));
    else
      ASSERT_EQ(rd_assignPlotDC(scene.view, 0, 64, 48, 64, 48, double(scale), nullptr), 0);
    EXPECT_EQ(scene.viewlet->renderState.dashScale(), scale);
    EXPECT_EQ(own->renderState.dashScale(), 2);
  }
}

TEST(Viewlets, ShowWhatLiesBehindThemWithoutABackground) {
  WithViewlet scene;
  scene.square(blue, 0, 0, 64);
  scene.squareInside(red, 0, 0, 5);
  ASSERT_EQ(scene.attach(), 0);
  const Picture picture = scene.paint();
  EXPECT_EQ(picture.at(24, 30), seenRed);
  EXPECT_EQ(picture.at(40, 18), seenBlue);
}

TEST(Viewlets, WithoutABackgroundHaveThePaperOfTheirView) {
  WithViewlet scene;
  scene.squareInside(red, 0, 0, 5);
  ASSERT_EQ(scene.attach(), 0);
  rd_viewRasterHLine(scene.viewlet, 0, 0);
  const float paper[] = {0, 0, 1};
  rd_defineBGColor(scene.view, paper);
  EXPECT_EQ(scene.paint().at(24, 30), seenBlue);
}

TEST(Viewlets, GetTheirBackgroundAfterAStoppedPaint) {
  WithViewlet scene;
  const float paper[] = {0, 1, 0};
  ASSERT_EQ(scene.attach(32, 24, 0, nullptr, paper), 0);
  scene.square(blue, 0, 0, 60);
  scene.square(blue, 0, 0, 60);
  scene.squareInside(red, 0, 0, 5);
  EXPECT_EQ(rd_timedPaint(scene.view, 9, nullptr, nullptr, 1, 0), 100);
  EXPECT_EQ(scene.at(40, 18), seenBlue);
  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 0), 0);
  EXPECT_EQ(scene.at(40, 18), seenGreen);
  EXPECT_EQ(scene.at(24, 30), seenRed);
}

TEST(Viewlets, LeaveTheDepthAroundThemAlone) {
  for (const int32_t collapse : {0, 1}) {
    WithViewlet scene;
    ASSERT_EQ(scene.attach(), 0);
    rd_collapseViewletZ(scene.viewlet, collapse);
    scene.square(red, 0, 0, 10, -100);
    scene.square(0x8000FF00, 0, 0, 20, 100);  // transparent and behind
    scene.paint();
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_EQ(scene.at(5, 5), seenRed);
    EXPECT_NE(scene.at(15, 5), seenWhite);
  }
}

TEST(Viewlets, FillOnlyTheirOwnArea) {
  WithViewlet scene;
  const float paper[] = {0, 1, 0};
  ASSERT_EQ(scene.attach(32, 24, 0, nullptr, paper), 0);
  scene.squareInside(halfRed, 0, 0, 5);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture picture = scene.picture();
  EXPECT_EQ(picture.at(10, 10), seenWhite);
  EXPECT_EQ(picture.at(40, 18), seenGreen);
  EXPECT_NE(picture.at(24, 30), seenGreen);
}

TEST(Viewlets, AreCutByTheirFrameElement) {
  for (const uint32_t colour : {red, halfRed}) {  // in which it is not drawn
    WithViewlet scene;
    const float paper[] = {0, 1, 0};
    RDElement* const frame = scene.makeSquare(colour, 24, 18, 8);
    scene.squareInside(blue, 0, 0, 10);
    ASSERT_EQ(scene.attach(32, 24, 0, frame, paper), 0);
    const Picture picture = scene.paint();
    EXPECT_EQ(picture.at(28, 22), seenBlue) << colour;
    EXPECT_EQ(picture.at(38, 28), seenWhite) << "inside the viewlet, outside its frame";
    const double right[] = {1, 0, 0, 8, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    rd_defineRootTransform(scene.view, right);
    const Picture moved = scene.paint();
    EXPECT_EQ(moved.at(38, 22), seenBlue) << "the frame moves with its viewlet";
    EXPECT_EQ(moved.at(31, 22), seenWhite);
  }
}

TEST(Viewlets, LookTheSameHoweverTheyArePainted) {
  for (const bool behind : {false, true}) {
    WithViewlet scene;
    const float paper[] = {0, 1, 0};
    rd_setDispListAttributes(scene.viewlet, behind ? 0x100 : 0);  // painted before its parent
    ASSERT_EQ(scene.attach(32, 24, 0, nullptr, paper), 0);
    rd_collapseViewletZ(scene.viewlet, behind);
    scene.square(blue, 25, 16, 5);
    scene.square(halfRed, 10, 10, 20);
    scene.squareInside(0x80FF0000, 0, 0, 6);
    scene.squareInside(blue, 4, 4, 5, 5);
    scene.squareInside(red, 2, 2, 5, -5);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    const Picture whole = scene.picture();
    EXPECT_EQ(whole.at(27, 17) == seenGreen, !behind);
    scene.paint();
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_TRUE(samePicture(scene.picture(), whole)) << "in two steps";
    for (int32_t restart = 1; rd_timedPaint(scene.view, 9, nullptr, nullptr, restart, 0) == 100;) restart = 0;
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_TRUE(samePicture(scene.picture(), whole)) << "in a step for each element";
    for (int32_t restart = 1; rd_timedPaint(scene.view, 9, nullptr, nullptr, restart, 0) == 100; restart = 0) {
      rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0);
      rdi_selectViewlet(scene.view, scene.viewlet, 0);
      rdi_endPaint(scene.view);
    }
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_TRUE(samePicture(scene.picture(), whole)) << "with frames of the host in between";
    const double origin[] = {24, 18}, size[] = {10, 8};  // inside the viewlet
    rd_paintFrame(scene.view, 9, origin, size);
    EXPECT_TRUE(samePicture(scene.picture(), whole)) << "a part again";
    EXPECT_EQ(rd_needsPaint(scene.view), 0);
  }
}

TEST(Viewlets, LeaveTheirParentToTheHostWhileTheyArePainted) {
  static WithViewlet* asked;
  static RDElement* added;
  WithViewlet scene;
  ASSERT_EQ(scene.attach(), 0);
  RDElement* const slow = rd_beginElement(scene.cache, scene.nextId++, nullptr);
  builderOf(slow)->setOriginOnce(Vec3d{5, 4, 0});
  builderOf(slow)->add<SlowGeometry>();
  rd_endElement(slow);
  rd_assignElementToView(scene.viewlet, slow, 0);
  scene.squareInside(red, 0, 0, 5);
  asked = &scene, added = scene.makeSquare(blue, 0, 0);
  rd_paintCB(scene.view, 9, nullptr, nullptr, 1, []() -> int32_t {
    rd_assignElementToView(asked->view, added, 0);
    return 0;
  });
  EXPECT_EQ(rd_checkElementIDInView(scene.view, 3, nullptr), 1);
  EXPECT_EQ(rd_checkElementIDInView(scene.viewlet, 3, nullptr), 0);
}

TEST(Viewlets, GetTheirBackgroundAfterAStop) {
  WithViewlet scene;
  const float paper[] = {0, 1, 0};
  ASSERT_EQ(scene.attach(32, 24, 0, nullptr, paper), 0);
  scene.square(blue, 0, 0);
  scene.square(blue, 10, 0);
  EXPECT_EQ(rd_timedPaint(scene.view, 9, nullptr, nullptr, 1, 0), 100);
  EXPECT_EQ(scene.at(32, 24), seenWhite);
  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 0), 0);
  EXPECT_EQ(scene.at(32, 24), seenGreen);
}

TEST(Viewlets, StayOnTopOfNewElements) {
  WithViewlet scene;
  const float paper[] = {0, 1, 0};
  ASSERT_EQ(scene.attach(32, 24, 0, nullptr, paper), 0);
  scene.squareInside(red, 0, 0, 5);
  scene.paint();
  scene.square(blue, 10, 10, 30, -50);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_EQ(scene.at(15, 15), seenBlue);
  const Picture goneOn = scene.picture();
  EXPECT_TRUE(samePicture(scene.paint(), goneOn));
}

TEST(Viewlets, OutsideTheWindowNeedNoPaint) {
  WithViewlet scene;
  ASSERT_EQ(scene.attach(500, 24), 0);
  scene.squareInside(red, 0, 0, 5);
  scene.paint();
  EXPECT_EQ(rd_needsPaint(scene.view), 0);
}

TEST(Viewlets, OutsideTheWindowKeepTheirDefinition) {
  WithViewlet scene;
  ASSERT_EQ(scene.attach(500, 24), 0);
  const float right = scene.viewlet->renderState.def.xMax;
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rdi_overlay(scene.view);
  EXPECT_EQ(rdi_selectViewlet(scene.view, scene.viewlet, 1), 117);
  rdi_pixelMode(scene.view, 1);
  rdi_endPaint(scene.view);
  EXPECT_EQ(scene.viewlet->renderState.def.xMax, right);
}

TEST(Viewlets, BehindTheEyeKeepTheirPlace) {
  WithViewlet scene;
  ASSERT_EQ(scene.attach(), 0);
  scene.paint();
  const Rect place = scene.viewlet->renderState.viewport;
  ASSERT_EQ(scene.attach(32, 24, -1e6), 0);
  scene.viewlet->renderState.viewport = place;
  EXPECT_EQ(rdi_selectViewlet(scene.view, scene.viewlet, 0), 16);
  EXPECT_EQ(scene.viewlet->renderState.viewport, place);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(scene.attach(32, 24, -1e6), 16) << "an open frame places them at once";
  EXPECT_EQ(rd_haveViewlet(scene.view, scene.viewlet), 0);
  rdi_endPaint(scene.view);
}

TEST(Viewlets, BesideOneBehindTheEyeAreThere) {
  WithViewlet scene;
  ASSERT_EQ(scene.attach(32, 24, -1e6), 0);
  RDView* const second = rd_createView();
  const double place[] = {10, 10, 0};
  const auto attach = [&] { return rd_attachViewlet(scene.view, second, place, 5, 5, nullptr, nullptr); };
  ASSERT_EQ(attach(), 0);
  EXPECT_EQ(rdi_selectViewlet(scene.view, second, 0), 0);
  rdi_selectViewlet(scene.view, nullptr, 0);
  rd_detachViewlet(scene.view, second);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(attach(), 0);
  rdi_endPaint(scene.view);
  rd_deleteView(second);
}

TEST(Viewlets, AreNeverTiedTogether) {
  WithViewlet scene;
  Scene other;
  RDView* const second = rd_createView();
  const double place[] = {10, 10, 0};
  const auto attach = [&](RDView* view, RDView* viewlet) {
    return rd_attachViewlet(view, viewlet, place, 5, 5, nullptr, nullptr);
  };
  EXPECT_EQ(attach(scene.view, scene.view), 13);
  EXPECT_EQ(attach(second, scene.viewlet), 13) << "no window";
  ASSERT_EQ(attach(scene.view, scene.viewlet), 0);
  EXPECT_EQ(attach(other.view, scene.view), 13) << "it has viewlets";
  EXPECT_EQ(attach(scene.viewlet, second), 13);
  EXPECT_EQ(attach(scene.view, second), 0);
  EXPECT_EQ(attach(other.view, second), 0);
  EXPECT_EQ(rd_haveViewlet(scene.view, second), 0);
  EXPECT_EQ(rd_getNextViewlet(scene.view), scene.viewlet);
  EXPECT_EQ(rd_getNextViewlet(scene.viewlet), nullptr);
  EXPECT_EQ(rd_getNextViewlet(other.view), second);
  EXPECT_EQ(rdi_selectViewlet(scene.view, second, 0), 13);

  // An attached viewlet is only marked, and goes with its parent's next reset.
  rd_deleteView(second);
  EXPECT_EQ(rd_haveViewlet(other.view, second), 1);
  rd_resetView(other.view);
  EXPECT_EQ(rd_getNextViewlet(other.view), nullptr);
}

TEST(Viewlets, AreGoneOnceTheyAreDeletedAndDetached) {
  WithViewlet scene;
  ASSERT_EQ(scene.attach(), 0);
  rd_deleteView(scene.viewlet);
  EXPECT_TRUE(isLive(scene.viewlet));
  rd_detachViewlet(scene.view, nullptr);
  EXPECT_FALSE(isLive(scene.viewlet));
}

// Hosts give it none while it is minimised.
TEST(Viewlets, HeedTheHostWhileTheWindowHasNoSize) {
  WithViewlet scene;
  scene.squareInside(red, 0, 0, 5);
  ASSERT_EQ(scene.attach(), 0);
  const auto paintAfter = [&](auto call) {
    const double none[] = {0, 0};
    const float paper[] = {1, 1, 1};
    EXPECT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), none, corner, none, paper), 19);
    call();
    EXPECT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, scene.size, paper), 0);
    return scene.paint();
  };
  const Picture edges = paintAfter([&] { rd_viewRasterHLine(scene.view, 1, 0); });
  EXPECT_EQ(edges.at(24, 30), seenWhite);
  EXPECT_LT(edges.count(seenWhite), 64u * 48);
  const Picture empty = paintAfter([&] { rd_detachViewlet(scene.view, scene.viewlet); });
  EXPECT_EQ(empty.count(seenWhite), 64u * 48);
  rd_deleteView(scene.viewlet);
}

TEST(Viewlets, TakeImmediateDrawingInAnOpenFrame) {
  WithViewlet scene;
  const float paper[] = {0, 1, 0};
  ASSERT_EQ(scene.attach(32, 24, 0, nullptr, paper), 0);
  RDElement* const inside = scene.makeSquare(red, 0, 0, 5);
  RDElement* const outside = scene.makeSquare(blue, 2, 2, 6);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(rdi_selectViewlet(scene.view, scene.viewlet, 1), 0);
  rdi_displayElement(scene.view, inside);
  EXPECT_EQ(rdi_selectViewlet(scene.view, nullptr, 0), 0);
  rdi_displayElement(scene.view, outside);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  const Picture picture = scene.picture();
  EXPECT_EQ(picture.at(24, 30), seenRed);
  EXPECT_EQ(picture.at(5, 5), seenBlue);
  EXPECT_EQ(picture.at(40, 18), seenGreen);
}

TEST(Viewlets, EndTheirOverlayWhenTheyAreLeft) {
  WithViewlet scene;
  ASSERT_EQ(scene.attach(), 0);
  const uint16_t mode = scene.viewlet->renderState.attributes;
  for (const bool leave : {true, false}) {
    ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
    ASSERT_EQ(rdi_selectViewlet(scene.view, scene.viewlet, 0), 0);
    rdi_overlay(scene.view);
    EXPECT_NE(scene.viewlet->renderState.attributes, mode);
    if (leave) rdi_selectViewlet(scene.view, nullptr, 0);
    rdi_endPaint(scene.view);
    EXPECT_EQ(scene.viewlet->renderState.attributes, mode) << leave;
    EXPECT_TRUE(scene.viewlet->renderState.wireframeDisplay);
  }
}

TEST(Viewlets, MayLeaveAnOpenFrame) {
  WithViewlet scene;
  ASSERT_EQ(scene.attach(), 0);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  ASSERT_EQ(rdi_selectViewlet(scene.view, scene.viewlet, 1), 0);
  EXPECT_EQ(scene.attach(), 0);
  ASSERT_EQ(rdi_selectViewlet(scene.view, scene.viewlet, 1), 0);
  rd_detachViewlet(scene.view, scene.viewlet);
  rd_deleteView(scene.viewlet);
  rdi_displayElement(scene.view, scene.makeSquare(red, 5, 5));
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
}

}  // namespace
