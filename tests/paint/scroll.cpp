#include <gtest/gtest.h>

#include <array>

#include "frame/window_context.h"
#include "tests/view/scene.h"
#include "view/view.h"

namespace {

TEST(Scroll, PaintsOnlyTheStripAndEqualsAFullPaint) {
  const struct {
    double x, y;
    bool slowly = false;  // two strips took longer than a whole paint
  } shifts[] = {{10, 0}, {-7, 0}, {0, 5}, {0, -6}, {4, -3}, {4, -3, true}, {-9, 5, true}};
  for (const auto& [x, y, slowly] : shifts) {
    Scene scene;
    look(scene.view, 0, 0);
    for (int i = 0; i < 8; ++i) {
      scene.square(red, -19.7 + 13 * i, 4.2 + 5 * i, 6);
      scene.square(blue, -11.8 + 13 * i, 40.3 - 7 * i, 5);
    }
    scene.paint();
    EXPECT_EQ(look(scene.view, 0, 0), 0);
    EXPECT_EQ(look(scene.view, x, y), 110);
    scene.view->windowContext->shown.scrollTook = slowly ? INT64_MAX : 0;
    EXPECT_EQ(rd_scroll(scene.view), 0);
    const Picture scrolled = scene.picture();
    EXPECT_TRUE(samePicture(scrolled, scene.paint())) << x << " " << y;
    EXPECT_GT(scrolled.count(seenRed), 0u);
  }
}

TEST(Scroll, MovesWhatIsSeenOfAViewThatLeavesItsWindow) {
  const double corners[][2] = {{-20, 0}, {0, -15}, {-20, -15}};
  for (const auto& corner : corners) {
    Scene scene;
    rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, scene.size, nullptr);
    look(scene.view, 0, 0);
    scene.square(red, -50, -50, 200);
    for (int i = 0; i < 8; ++i) scene.square(blue, 9 * i, 45 - 7 * i, 5, 1);
    scene.paint();
    for (const auto& [x, y] : {std::pair{10, 0}, {3, 4}, {0, 9}, {-5, -2}}) {
      EXPECT_EQ(look(scene.view, x, y), 110);
      EXPECT_EQ(rd_scroll(scene.view), 0);
      const Picture scrolled = scene.picture();
      EXPECT_TRUE(samePicture(scrolled, scene.paint())) << corner[0] << " " << corner[1] << " by " << x << " " << y;
    }
  }
}

// What the window cut off before must not be missing now.
TEST(Scroll, LeavesNoGapsInCurvesAtTheSeam) {
  const struct { double x, y; } shifts[] = {{10, 0}, {-7, 0}, {0, 5}, {0, -6}, {4, -3}};
  for (const int32_t width : {1, 9})
    for (const auto& [x, y] : shifts) {
      Scene scene;
      look(scene.view, 0, 0);
      for (int i = 0; i < 49; ++i) {
        const double centre[] = {13.3 * (i % 7) - 8, 13.3 * (i / 7) - 8, 0}, normal[] = {0, 0, 1};
        scene.element(rd_defineMatSymb(red, 0, width, 0),
                      [&](RDElement* e) { rd_addCircle(e, centre, normal, 5.8, 0); });
      }
      scene.paint();
      EXPECT_EQ(look(scene.view, x, y), 110);
      EXPECT_EQ(rd_scroll(scene.view), 0);
      const Picture scrolled = scene.picture(), whole = scene.paint();
      int gaps = 0;
      for (size_t i = 0; i < whole.pixels.size(); ++i)
        gaps += (scrolled.pixels[i] & 0xFF) > 240 && (whole.pixels[i] & 0xFF) < 130;
      EXPECT_EQ(gaps, 0) << "width " << width << ", by " << x << " " << y;
    }
}

// The moved picture has the marking, which must not hide the street where that goes on.
TEST(Scroll, GoesOnWithWideLinesUnderOthers) {
  const struct { double x, y; } shifts[] = {{10, 0}, {-7, 0}, {0, 5}, {0, -6}, {4, -3}};
  const auto smooth = [](RDView* view) { rd_viewSmooth(view, 0, 13); };
  const auto hiddenLine = [](RDView* view) { rd_viewRasterHLine(view, 0, 0); };
  for (void (*const show)(RDView*) : {+smooth, +hiddenLine})
    for (const int32_t street : {9, 50})
      for (const auto& [x, y] : shifts) {
        Scene scene(160, 120);
        show(scene.view);
        look(scene.view, 0, 0);
        for (const int32_t width : {street, 3}) {
          const double z = width == 3 ? 2 : 0, way[] = {-64, -48, z, 128, 96, z};
          scene.element(rd_defineMatSymb(width == 3 ? red : blue, 0, width, 0),
                        [&](RDElement* e) { rd_addLineStrip(e, 2, way); });
        }
        scene.paint();
        EXPECT_EQ(look(scene.view, x, y), 110);
        EXPECT_EQ(rd_scroll(scene.view), 0);
        const Picture scrolled = scene.picture();
        EXPECT_TRUE(samePicture(scrolled, scene.paint(), 60)) << street << " wide, by " << x << " " << y;
      }
}

TEST(Scroll, TakesViewletsAlong) {
  Scene scene;
  look(scene.view, 0, 0);
  RDView* const viewlet = rd_createView();
  look(viewlet, 0, 0);
  rd_assignElementToView(viewlet, scene.makeSquare(blue, 10, 10, 30), 0);
  const double place[] = {12, 40, 0};
  const float paper[] = {0, 1, 0};
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, place, 16, 12, nullptr, paper), 0);
  scene.paint();
  const double path[][2] = {{7, 2}, {14, -3}, {3.4, 4.7}, {-20, -9}};  // over the left and upper edge and back
  for (const auto& [x, y] : path) {
    EXPECT_EQ(look(scene.view, x, y), 110);
    EXPECT_EQ(rd_scroll(scene.view), 0);
    EXPECT_EQ(rd_needsPaint(scene.view), 0);
    const Picture scrolled = scene.picture();
    EXPECT_TRUE(samePicture(scrolled, scene.paint())) << x << " " << y;
  }
  // A map in the corner stays there.
  const double corner[] = {-5, 35, 0};
  look(scene.view, -17, -5);
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, corner, 16, 12, nullptr, paper), 0);
  EXPECT_EQ(rd_scroll(scene.view), 0);
  const Picture scrolled = scene.picture();
  EXPECT_TRUE(samePicture(scrolled, scene.paint()));
}

TEST(Scroll, ForgetsNothingThatWasStillToPaint) {
  for (const uint32_t colour : {red, halfRed}) {
    Scene scene;
    look(scene.view, 0, 0);
    scene.square(blue, 40, 5);
    if (colour == halfRed) scene.square(colour, 20, 20);  // waits for the last passes
    scene.paint();
    if (colour == red) scene.square(colour, 20, 20);  // new
    look(scene.view, 5, 0);
    EXPECT_EQ(rd_scroll(scene.view), 0);
    if (rd_needsPaint(scene.view)) rd_paint(scene.view, 9, nullptr, nullptr, 0);
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    const Picture scrolled = scene.picture();
    EXPECT_NE(scrolled.at(20, 23), seenWhite);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    EXPECT_TRUE(samePicture(scene.picture(), scrolled));
  }
}

TEST(Scroll, ShowsWhatMovedOrWent) {
  const double moved[] = {1, 0, 0, 9, 0, 1, 0, 7, 0, 0, 1, 0};
  for (const bool hide : {false, true}) {
    Scene scene;
    look(scene.view, 0, 0);
    rd_pushTransClip(scene.view, 1);
    const uint32_t id = scene.square(red, 20, 20)->id;
    rd_popTransClip(scene.view);
    scene.paint();
    if (hide)
      rd_selectElementIDsInView(scene.view, 1, &id, nullptr, 1);
    else
      rd_defineTransClip(scene.view, 1, 0, moved, 0, nullptr);
    EXPECT_EQ(look(scene.view, 5, 0), 110);
    EXPECT_EQ(rd_scroll(scene.view), 0);
    const Picture scrolled = scene.picture();
    EXPECT_TRUE(samePicture(scrolled, scene.paint())) << hide;
  }
}

TEST(Scroll, ShowsTheListThatIsSelected) {
  for (const bool scrolls : {true, false})
    for (const bool isEmpty : {true, false}) {
      Scene scene;
      look(scene.view, 0);
      scene.square(red, 10, 10);
      scene.paint();
      rd_selectAltList(scene.view);
      if (!isEmpty) scene.square(blue, 30, 10);
      const auto goOn = [&](double x) {
        EXPECT_EQ(look(scene.view, x), 110);
        EXPECT_EQ(scrolls ? rd_scroll(scene.view) : rd_paint(scene.view, 9, nullptr, nullptr, 0), 0);
        return scene.picture();
      };
      const Picture other = goOn(5);
      EXPECT_EQ(other.count(seenRed), 0u) << scrolls << isEmpty;
      EXPECT_EQ(other.count(seenBlue), isEmpty ? 0u : 100u) << scrolls;
      rd_selectMainList(scene.view);
      EXPECT_EQ(rd_needsPaint(scene.view), 1);
      const Picture main = goOn(0);
      EXPECT_EQ(main.count(seenRed), 100u) << scrolls << isEmpty;
      EXPECT_EQ(main.count(seenBlue), 0u) << scrolls;
    }
}

TEST(Scroll, LeavesTheGridInItsPlace) {
  Scene scene;
  look(scene.view, 0, 0);
  scene.square(red, 20, 20);
  const double corner[] = {8, 8}, opposite[] = {24, 24};
  rd_windowGrid(scene.view, 1, corner, opposite, nullptr, nullptr);
  scene.paint();
  EXPECT_EQ(look(scene.view, 5, 0), 110);
  EXPECT_EQ(rd_scroll(scene.view), 0);
  const Picture scrolled = scene.picture();
  EXPECT_TRUE(samePicture(scrolled, scene.paint()));
}

TEST(Scroll, PaintsAllWhenTheHostHasSavedNothing) {
  Scene scene;
  look(scene.view, 0, 0);
  scene.square(red, 20, 20);
  scene.paint();
  EXPECT_EQ(look(scene.view, 5, 0), 110);
  EXPECT_EQ(rd_scrollFrame(scene.view, 4, 9), 0);
  const Picture scrolled = scene.picture();
  EXPECT_TRUE(samePicture(scrolled, scene.paint()));
}

// As a host highlights what lies under the cursor.
TEST(Scroll, LetsElementsBeDrawnOverThemselves) {
  for (const bool perspective : {false, true}) {
    Scene scene(160, 120);
    rd_viewSmooth(scene.view, 0, 0);
    const auto look = [&](double shift) {
      const double eye[] = {160 + (perspective ? 0 : 0.6 * shift), 0, 120 - (perspective ? 0 : 0.8 * shift)},
                   ahead[] = {-0.8, 0, -0.6}, up[] = {0, 0, 1}, low = -30 - (perspective ? shift : 0);
      return rd_defineCamera(scene.view, eye, ahead, up, -40, 40, low, low + 60, 100, 400, 200, perspective);
    };
    look(0);
    RDElement* const ball = scene.element(rd_defineMatSymb(blue, blue, 1, 0), [](RDElement* e) {
      const double centre[] = {0, 0, 0}, axis[] = {0, 0, 1}, start[] = {1, 0, 0};
      rd_addSphere(e, axis, start, centre, 20, nullptr, nullptr);
    });
    scene.paint();
    const float colour[] = {1, 0, 0};
    rd_setHighlightMode(scene.view, 0, 0, colour, colour);
    EXPECT_EQ(look(3.3), 110);
    EXPECT_EQ(rd_scroll(scene.view), 0);
    const size_t all = scene.picture().pixels.size() - scene.picture().count(seenWhite);
    rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0);
    rdi_lighting(scene.view, 0), rdi_highlight(scene.view, 1);
    rdi_displayElement(scene.view, ball);
    rdi_highlight(scene.view, 0), rdi_endPaint(scene.view);
    EXPECT_EQ(scene.picture().count(seenRed), all);
    EXPECT_GT(all, 2000u);
  }
}

TEST(Scroll, LeavesThinCoatsOnWhatIsDrawnAgain) {
  Scene scene;
  look(scene.view, 0, 0);
  RDElement* const wall = scene.square(blue, 10, 10, 30);
  scene.square(red, 15, 15, 10, 0.01);
  scene.paint();
  EXPECT_EQ(look(scene.view, 3.3), 110);
  EXPECT_EQ(rd_scroll(scene.view), 0);
  const Picture before = scene.picture();
  rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0);
  rdi_displayElement(scene.view, wall);
  rdi_endPaint(scene.view);
  EXPECT_TRUE(samePicture(scene.picture(), before));
}

TEST(Scroll, StaysWithThePictureWhenItMovesByLessThanAPixel) {
  for (const double fraction : {1.0, 0.5}) {
    Scene scene;
    look(scene.view, 0, 0, fraction);
    const double line[] = {20.6, 5, -10, 20.6, 40, -10};
    scene.element(rd_defineMatSymb(red, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    scene.paint();
    const Picture before = scene.picture();
    const double p0[] = {0.4, 0, -10}, p1[] = {64.4, 0, -10}, p2[] = {0.4, 48, -10}, p3[] = {0.4 * fraction, 0, 10};
    EXPECT_EQ(rd_defineFrustum(scene.view, p0, p1, p2, p3, fraction), 110);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(rd_scroll(scene.view), 116);
    const double corner[] = {0, 10}, size[] = {64, 20};
    rd_paint(scene.view, 9, corner, size, 1);
    EXPECT_TRUE(samePicture(scene.picture(), before)) << fraction;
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
  EXPECT_EQ(look(scene.view, 10, 0), 110);
  EXPECT_EQ(look(scene.view, 0, 0), 0);
  EXPECT_EQ(rd_scroll(scene.view), 116) << "it is back where it was";
  EXPECT_EQ(look(scene.view, 500, 0), 110);
  EXPECT_EQ(rd_scroll(scene.view), 0) << "all of it is new";
  EXPECT_EQ(scene.picture().count(seenWhite), 64u * 48u);
  const uint32_t colours[] = {0xFFFFFF, 0xFF8000};
  rd_addBackdropGradient(scene.view, rd_defineGradientFill(0, 0, 1, 2, colours, nullptr, nullptr, nullptr));
  EXPECT_EQ(look(scene.view, 510, 0), 113) << "the backdrop does not move";
  RDView* const unbound = rd_createView();
  EXPECT_EQ(rd_timedScroll(unbound, 1), 14);
  rd_deleteView(unbound);
}

}  // namespace
