#include <gtest/gtest.h>

#include <sstream>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "paint/passes.h"
#include "rendara/view.h"
#include "tests/support/recording_glib.h"
#include "tests/view/scene.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

// The pass calls of the back end when slots hold a square each.
std::string passes(std::initializer_list<uint32_t> slots) {
  Scene scene;
  scene.square(red, 5, 5);
  RDView& view = *scene.view;
  EXPECT_EQ(rdi_beginPaint(&view, 9, nullptr, nullptr, 1), 0);
  DisplayList& list = *view.currentList;
  for (const uint32_t slot : slots) {
    list.requestTemporarySlot(slot);
    list.addToSlot(view, *list.queue(0).head, slot);
  }
  RecordingGlib glib;
  {
    const Restore backEnd(view.drawContext.glib, &glib);
    EXPECT_EQ(paintDeferredPasses(openPaintOf(view), true), 0);
  }
  EXPECT_FALSE(hasLaterPasses(view));
  EXPECT_EQ(list.currentSlot, 0u);
  for (uint32_t slot = 1; slot < 4; ++slot) EXPECT_EQ(list.queue(slot).head, nullptr);
  EXPECT_EQ(rdi_endPaint(&view), 0);

  std::string found;
  std::istringstream calls(glib.text());
  for (std::string call; std::getline(calls, call);)
    if (call.find("Pass") != std::string::npos || call.find("depthTestO") == 0) found += call + ' ';
  return found;
}

TEST(Passes, FollowInTheirOrder) {
  EXPECT_EQ(passes({}), "");
  EXPECT_EQ(passes({1}), "beginSoftPass endPass depthTestOn ");
  EXPECT_EQ(passes({2}),
            "beginMultiplyPass beginDepthOnlyPass endNoColorPass 1 beginEqualDepthBlendPass endPass depthTestOn ");
  EXPECT_EQ(passes({3}), "depthTestOn depthTestOn ");
  EXPECT_EQ(
      passes({3, 2, 1}),
      "beginSoftPass endPass beginMultiplyPass beginDepthOnlyPass endNoColorPass 1 beginEqualDepthBlendPass endPass "
      "depthTestOn depthTestOn ");
}

TEST(Passes, TextLiesOverEdgesThatWaitForFaces) {
  Scene scene;
  const double origin[] = {0, 0}, x[] = {20, 0, 0}, y[] = {0, -20, 0}, place[] = {15.5, 40.3, 0};
  const RDGlyphRecord block[] = {{0, 0, 0, 1, 0, 0, {}},
                                 {1, 0, 0, 1, 0, 0, {}},
                                 {1, 1, 0, 1, 0, 0, {}},
                                 {0, 1, 0, 1, 0, 0, {}},
                                 {0, 0, 0, 1, 0, 1, {}}};
  const uint16_t code = 'B';
  rd_addGlyphToFont(1, code, origin, 5, block, 1);
  rd_viewSmooth(scene.view, 0, 1);
  scene.square(green, 5, 10, 20);
  scene.element(rd_defineMatSymb(red, 0, 1, 0),
                [&](RDElement* e) { rd_addTextString(e, 1, 1, 0, &code, place, x, y, nullptr); });
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture once = scene.picture();
  rd_paint(scene.view, 9, nullptr, nullptr, 1);
  const Picture without = scene.picture();
  rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_TRUE(samePicture(scene.picture(), once));
  EXPECT_NE(without.at(20, 30), once.at(20, 30));  // the lower edge of the square

  // What is added later behind the text goes on under its soft edges.
  rd_viewSmooth(scene.view, 0, 0);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  scene.square(blue, 28, 30, 15, 5);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  rd_paintLast(scene.view, 9, nullptr, nullptr);
  const Picture added = scene.picture();
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_TRUE(samePicture(scene.picture(), added));
}

// Where lights cast shadows, too, and in one step or several.
TEST(Passes, TextLeavesLinesWholeThatItCovers) {
  Scene scene;
  const double origin[] = {0, 0}, x[] = {4, 0, 0}, y[] = {0, -30, 0}, place[] = {30, 40, 5};
  const RDGlyphRecord bar[] = {
      {0, 0, 0, 1, 0, 0, {}}, {1, 0, 0, 1, 0, 0, {}}, {1, 1, 0, 1, 0, 0, {}}, {0, 1, 0, 1, 0, 1, {}}};
  const uint16_t code = 'I';
  rd_addGlyphToFont(1, code, origin, 4, bar, 1);
  const double wide[] = {32, 2, 0, 32, 46, 0}, nearer[] = {5, 20, 8, 60, 30, 8};
  scene.element(rd_defineMatSymb(red, 0, 12, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, wide); });
  scene.element(rd_defineMatSymb(blue, 0, 1, 0),
                [&](RDElement* e) { rd_addTextString(e, 1, 1, 0, &code, place, x, y, nullptr); });
  scene.element(rd_defineMatSymb(green, 0, 2, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, nearer); });
  rd_viewSmooth(scene.view, 0, 1);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture smooth = scene.picture();
  EXPECT_EQ(smooth.at(28, 15), seenRed);
  rd_viewPhong(scene.view, 0, 0x80000001);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_TRUE(samePicture(scene.picture(), smooth));
  scene.paint(), rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_TRUE(samePicture(scene.picture(), smooth));
}

// But the glass that the host draws meanwhile can be shown at once.
TEST(Passes, OfAStoppedPaintWaitWhileTheHostDrawsOverIt) {
  for (const bool flat : {false, true})
    for (void (*const show)(RDView*) : {rdi_overlay, rdi_showTransparent, (void (*)(RDView*)) nullptr}) {
      Scene scene;
      const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, p3[] = {0, 0, 10};
      flat ? rd_defineFrustum2d(scene.view, p0, p1, p2, p3) : rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
      rd_viewSmooth(scene.view, 0, 0);
      scene.square(halfRed, 10, 10, 20, 5);
      for (const double x : {15.0, 40.0}) scene.square(blue, x, 15);
      RDElement* const pane = scene.makeSquare(halfRed, 25, 5, 10, 2);
      const auto draw = [&] {
        rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0);
        rdi_displayElement(scene.view, pane);
        if (show) show(scene.view);
        rdi_endPaint(scene.view);
      };
      const auto finish = [&] {
        rd_paint(scene.view, 9, nullptr, nullptr, 0), rd_paintLast(scene.view, 9, nullptr, nullptr);
        return scene.picture();
      };
      rd_paint(scene.view, 9, nullptr, nullptr, 1);
      if (!show) draw();
      const Picture whole = finish();
      ASSERT_EQ(rd_timedPaint(scene.view, 9, nullptr, nullptr, 1, 0), 100);
      rd_copyBuffer(scene.view, 8, 4, nullptr, nullptr, 1);
      const Picture before = scene.picture();
      draw();
      EXPECT_EQ(samePicture(scene.picture(), before), !show);
      rd_copyBuffer(scene.view, 4, 8, nullptr, nullptr, 1);
      EXPECT_TRUE(samePicture(finish(), whole)) << flat << !show;
    }
}

TEST(Passes, ReachHighlightedElementsOnTop) {
  Scene scene;
  const float bright[] = {0, 1, 0};
  rd_setHighlightMode(scene.view, 0, 2, bright, bright);
  RDElement* const behind = scene.square(red, 5, 5, 20, 5);
  scene.square(blue, 5, 5, 20, 0);
  rd_highlightElement(behind, 1);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(10, 10), seenGreen);

  // They stay there when others are added.
  scene.square(blue, 5, 5, 20, -1);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(10, 10), seenGreen);

  const double points[] = {40, 10, 0, 60, 10, 0};
  rd_highlightElement(
      scene.element(rd_defineMatSymb(red, red, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, points); }), 1);
  scene.square(halfRed, 5, 30);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  scene.square(halfRed, 20, 30);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(50, 10), seenGreen);
}

// What was drawn at once, or captured, is painted in another mode.
TEST(Passes, LeaveTheModeAsTheHostHasSetItLast) {
  static RDView* view;
  static int32_t calls;
  const auto change = []() -> int32_t {
    rd_viewRasterHLine(view, 0, 0), rd_setEdgeStyle(view, 0, 5, 0, nullptr, 0);
    return ++calls, 0;
  };
  for (const bool captured : {false, true}) {
    Scene scene;
    view = scene.view, calls = 0;
    rd_viewPhong(view, 0, 0x80000001), rd_setEdgeStyle(view, 0, 3, 0, nullptr, 0);
    captured ? rdi_beginPaintCapture(view) : rdi_beginPaint(view, 9, nullptr, nullptr, 1);
    rdi_displayElement(view, scene.makeSquare(halfRed, 5, 5));
    rdi_endPaint(view);
    if (captured)
      addElement<SlowGeometry>(scene), addElement<SlowGeometry>(scene);  // the host is asked between them
    else
      change();
    rd_paintCB(view, 9, nullptr, nullptr, captured, change), rd_paintLast(view, 9, nullptr, nullptr);
    EXPECT_GT(calls, 0);
    EXPECT_TRUE(view->renderState.hiddenLineDisplay) << captured;
    EXPECT_FALSE(view->renderState.phongDisplay) << captured;
    EXPECT_EQ(view->renderState.edge.width, 5) << captured;
  }
}

// Else what a click selects would vanish.
TEST(Passes, HighlightsWithoutFillsLeaveTheOutlineInEveryDisplay) {
  const float bright[] = {0, 1, 0};
  for (void (*const display)(RDView*, int32_t, uint32_t) : {rd_viewWireframe, rd_viewSmooth, rd_viewPhong}) {
    Scene scene;
    display(scene.view, 0, display == rd_viewPhong ? 0x80000000 : 0);
    rd_setHighlightMode(scene.view, 0, 1, bright, bright);
    rd_highlightElement(scene.square(red, 10, 10, 20), 1);
    EXPECT_EQ(scene.paint().count(seenGreen), 80u);
    EXPECT_EQ(scene.at(20, 20), seenWhite);
  }
}

TEST(Passes, HighlightsWithoutFillsTakeNoDashesOfOtherElements) {
  const float bright[] = {0, 1, 0};
  const double ends[] = {40, 10, 0, 60, 10, 0};
  Scene scene;
  rd_setHighlightMode(scene.view, 0, 1, bright, bright);
  rd_highlightElement(scene.square(red, 10, 10, 20), 1);
  scene.element(rd_defineMatSymb(red, red, 1, 0xFF00FF00), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  rd_viewSmooth(scene.view, 0, 1);
  scene.paint();
  rd_viewSmooth(scene.view, 0, 0);
  EXPECT_EQ(scene.paint().count(seenGreen), 80u);
}

TEST(Passes, HiddenEdgesOfGlassKeepTheirColour) {
  const double points[] = {4, 4, 0, 34, 4, 0, 4, 34, 0, 34, 34, 0, 12, 12, 9, 42, 12, 9, 12, 42, 9, 42, 42, 9};
  const int32_t faces[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
  Picture pictures[2];
  for (const bool followed : {false, true}) {
    Scene scene;
    rd_viewSmooth(scene.view, 0, 1);
    rd_setEdgeStyle(scene.view, 0, 3, 0xFF00FF00, 0, 0);
    scene.element(rd_defineMatSymb(red, halfRed, 1, 0), [&](RDElement* e) {
      rd_addIndexPolys(e, 4, 24, faces, nullptr, nullptr, points, nullptr, nullptr, nullptr);
    });
    if (followed) scene.square(0x80FF0000, 52, 5, 8);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    pictures[followed] = scene.picture();
  }
  for (uint32_t y = 0; y < 48; ++y)
    for (uint32_t x = 0; x < 50; ++x) ASSERT_EQ(pictures[1].at(x, y), pictures[0].at(x, y)) << x << ' ' << y;
}

TEST(Passes, EdgesOfGlassStayBehindThinLinesThatRunAlongBeforeThem) {
  Scene scene;
  rd_viewSmooth(scene.view, 0, 1);
  scene.element(rd_defineMatSymb(red, halfRed, 1, 0), [](RDElement* e) {
    const double pane[] = {4, 20.5, 0, 60, 20.5, 0, 60, 40, 0, 4, 40, 0};
    rd_addShape(e, 4, pane, 1);
  });
  scene.element(rd_defineMatSymb(blue, 0, 1, 0), [](RDElement* e) {
    const double line[] = {10, 20.5, -9, 50, 20.5, -9};
    rd_addLineStrip(e, 2, line);
  });
  EXPECT_GE(scene.paint().count(seenBlue), 35u);
  rd_paint(scene.view, 9, nullptr, nullptr, 1), rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_GE(scene.picture().count(seenBlue), 35u) << "in two frames";

  RDView* const viewlet = rd_createView();
  const double corner[] = {5, 5, 0};
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, corner, 6, 6, nullptr, nullptr), 0);
  rd_paint(scene.view, 9, nullptr, nullptr, 1), rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_GE(scene.picture().count(seenBlue), 35u) << "before a viewlet is painted over it";
}

// The texels of a gradient are made when it is first drawn.
TEST(Passes, LinesWaitForAreasWithNewGradients) {
  Scene scene;
  look(scene.view, 0);
  const auto gradient = [](double angle) {
    const uint32_t stops[] = {red, green};
    return rd_defineFullMatSymb(0, 0, 1, 0, 0, 0, 0, rd_defineGradientFill(angle, 0, 1, 2, stops, 0, 0, 0), 0, 0);
  };
  const double line[] = {4, 9, 5, 60, 37, 5}, sign[] = {50, 3, 5, 60, 3, 5, 60, 9, 5},
               area[] = {8, 2, 0, 55, 5, 0, 50, 44, 0, 10, 40, 0};
  scene.element(rd_defineMatSymb(blue, 0, 2, 0), [&](RDElement* e) {
    rd_addLineStrip(e, 2, line);
    rd_setElemMatSymb(e, gradient(0.123)), rd_addShape(e, 3, sign, 1);
  });
  scene.element(gradient(0.234), [&](RDElement* e) { rd_addShape(e, 4, area, 1); });
  const Picture first = scene.paint();
  EXPECT_TRUE(samePicture(first, scene.paint()));
}

TEST(Passes, GlassOfPlansLetsLinesThrough) {
  for (const uint32_t sorted : {0, 1})
    for (const uint32_t fill : {0u, 0x80FF0000u}) {  // a line, and the outline of glass
      SCOPED_TRACE(testing::Message() << "sorted " << sorted << " fill " << fill);
      Scene scene;
      const double corners[][3] = {{0, 0, -10}, {64, 0, -10}, {0, 48, -10}, {0, 0, 100}};
      rd_defineFrustum2d(scene.view, corners[0], corners[1], corners[2], corners[3]);
      rd_setDispListAttributes(scene.view, sorted), rd_viewSmooth(scene.view, 0, 1);
      const auto at = [&](double depth, const RDMatSymb* symbology, auto add) {
        RDElement* const e = rd_beginElement2d(scene.cache, uint32_t(depth), 0, depth);
        rd_setElemMatSymb(e, symbology), add(e), rd_endElement(e), rd_assignElementToView(scene.view, e, 0);
      };
      at(20, rd_defineMatSymb(blue, fill, 9, 0), [&](RDElement* e) {
        const double line[] = {4, 24, 60, 24, 60, 90, 4, 90};
        fill ? rd_addShape2d(e, 4, line, 1) : rd_addLineStrip2d(e, 2, line);
      });
      at(50, rd_defineMatSymb(halfRed, halfRed, 1, 0), [](RDElement* e) {
        const double pane[] = {20, 5, 50, 5, 50, 43, 20, 43};
        rd_addShape2d(e, 4, pane, 1);
      });
      rd_paintFrame(scene.view, 9, nullptr, nullptr);
      const Picture picture = scene.picture();
      EXPECT_EQ(picture.at(10, 24), seenBlue);
      EXPECT_NE(picture.at(35, 24), picture.at(35, 10)) << "the line shows through";
      EXPECT_NE(picture.at(35, 24), picture.at(35, 35)) << "the line shows through";
    }
}

TEST(Passes, LinesAndTextsOfOrderedPlansLieOnAreasInTheirPlane) {
  const double origin[] = {0, 0}, x[] = {10, 0, 0}, y[] = {0, -10, 0};
  const RDGlyphRecord block[] = {
      {0, 0, 0, 1, 0, 0, {}}, {1, 0, 0, 1, 0, 0, {}}, {1, 1, 0, 1, 0, 0, {}}, {0, 1, 0, 1, 0, 1, {}}};
  const uint16_t code = 'O';
  rd_addGlyphToFont(1, code, origin, 4, block, 1);
  Scene scene;
  const double corners[][3] = {{0, 0, -10}, {64, 0, -10}, {0, 48, -10}, {0, 0, 100}};
  rd_defineFrustum2d(scene.view, corners[0], corners[1], corners[2], corners[3]);
  rd_setDispListAttributes(scene.view, 1), rd_viewSmooth(scene.view, 0, 1);
  const double line[] = {4, 24, 60, 24}, area[] = {35, 5, 55, 5, 55, 43, 35, 43};
  scene.element(rd_defineMatSymb(blue, 0, 3, 0), [&](RDElement* e) { rd_addLineStrip2d(e, 2, line); });
  for (const double left : {10, 30})  // the area covers half of the second one
    scene.element(rd_defineMatSymb(red, 0, 1, 0), [&](RDElement* e) {
      const double place[] = {left, 29, 0};
      rd_addTextString(e, 1, 1, 0, &code, place, x, y, nullptr);
    });
  scene.element(rd_defineMatSymb(green, green, 1, 0), [&](RDElement* e) { rd_addShape2d(e, 4, area, 1); });
  const Picture picture = scene.paint();
  EXPECT_EQ(picture.at(15, 24), seenRed) << "the text lies on the line before it";
  EXPECT_EQ(picture.at(37, 21), seenRed) << "and on the area after it";
  EXPECT_EQ(picture.at(37, 24), seenRed);
  EXPECT_EQ(picture.at(50, 24), seenBlue);
}

TEST(Passes, GlassOnDarkPaperLooksAlikeBesidePixelsOfTheHost) {
  Scene scene;
  const float black[] = {0, 0, 0};
  rd_defineBGColor(scene.view, black), rd_viewWireframe(scene.view, 0, 0);
  scene.square(halfRed, 5, 5, 30);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture before = scene.picture();
  const uint32_t pixel = 0x404040;  // the colour that paper has for a while
  const double origin[] = {10, 10}, size[] = {12, 12};
  rd_copyBGRAToHeal(scene.view, 60, 2, 4, 1, 1, &pixel, 1);
  rd_paintFrame(scene.view, 9, origin, size);
  EXPECT_EQ(scene.at(15, 15), before.at(15, 15)) << "in a part that is painted anew";
  scene.square(halfRed, 40, 10, 15);
  rd_paint(scene.view, 9, nullptr, nullptr, 0), rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(45, 15), before.at(15, 15)) << "added";
  EXPECT_EQ(scene.at(60, 2), pixel);
}

TEST(Passes, BordersOfTransparentLinesFadeIntoDarkPaper) {
  Scene scene;
  const float black[] = {0, 0, 0};
  rd_defineBGColor(scene.view, black);
  scene.element(rd_defineMatSymb(0x80808080, 0, 8, 0), [](RDElement* e) {
    const double line[] = {4, 10, 0, 60, 24, 0};
    rd_addLineStrip(e, 2, line);
  });
  scene.paint(), rd_paintLast(scene.view, 9, nullptr, nullptr);
  const Picture seen = scene.picture();
  uint32_t middle = 0, rim = 255;  // the brightest pixel, and the faintest one of a border
  for (uint32_t x = 16; x < 48; ++x) {
    uint32_t y = 0;
    while (y < 40 && !seen.at(x, y)) ++y;
    rim = std::min(rim, seen.at(x, y) & 255), middle = std::max(middle, seen.at(x, y + 4) & 255);
  }
  EXPECT_GT(middle, 64u);
  EXPECT_LT(rim * 2, middle);
}

TEST(Passes, LinesThatLeadToTheEyeAreDots) {
  for (const bool smooth : {true, false}) {
    Scene scene;
    const double upright[] = {20, 20, -5, 20, 20, 5};
    scene.element(rd_defineMatSymb(red, 0, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, upright); });
    smooth ? rd_viewSmooth(scene.view, 0, 1) : rd_viewRasterHLine(scene.view, 0, 0);
    EXPECT_NE(scene.paint().count(seenWhite), 64u * 48u) << smooth;
  }
}

TEST(Passes, HiddenEdgesStayHiddenBesideTheBorderOfSomethingNearer) {
  for (const double apart : {0.75, 1.0, 1.25}) {
    Scene scene;
    rd_viewRasterHLine(scene.view, 0, 0);
    const auto bar = [&](uint32_t colour, double more, double depth) {
      const double low = 12 - more, high = 16 + more;
      const double points[] = {2, low, depth, 62, low + 13, depth, 62, high + 13, depth, 2, high, depth};
      scene.element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, points, 1); });
    };
    bar(green, apart, 5);
    scene.square(blue, 0, 0, 64, 0);
    bar(red, 0, -40);
    scene.paint();
    EXPECT_EQ(scene.picture().count(seenGreen), 0u) << apart;
  }
}

// Beside the view lies another one, or nothing yet: it tells nothing of what hides an edge here.
TEST(Passes, HiddenEdgesStayHiddenAtTheBorderOfAViewInALargerWindow) {
  Scene scene;
  const double size[] = {64, 48}, origin[] = {0, 0}, extent[] = {32, 48};
  ASSERT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), size, origin, extent, nullptr), 0);
  rd_viewRasterHLine(scene.view, 0, 0);
  const double points[] = {10, 5, 5, 31.35, 5, 5, 31.35, 40, 5, 10, 40, 5};
  scene.element(rd_defineMatSymb(green, green, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, points, 1); });
  scene.square(blue, 0, 0, 64, 0);
  scene.paint();
  EXPECT_EQ(scene.picture().count(seenGreen), 0u);
}

TEST(Passes, ReachHighlightedElementsOnTopOfOrderedPlans) {
  for (const uint32_t attribute : {0x1, 0x200}) {
    Scene scene;
    const double corners[][3] = {{0, 0, -10}, {64, 0, -10}, {0, 48, -10}, {0, 0, 100}};
    rd_defineFrustum2d(scene.view, corners[0], corners[1], corners[2], corners[3]);
    rd_setDispListAttributes(scene.view, attribute);
    rd_setHighlightOverride(scene.view, rd_defineMatSymb(0, 0, 3, 0), 0x10, 2);  // the width alone
    for (const uint32_t colour : {red, blue})
      rd_highlightElement(scene.square(colour, 5, 5, colour == red ? 30 : 10, colour == red ? 1 : 2), 1);
    scene.square(green, 5, 5, 40, 3);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    const auto seen = [&](int x) { return scene.at(x, 48 - 10); };
    EXPECT_EQ(seen(10), seenBlue) << attribute;
    EXPECT_EQ(seen(25), seenRed) << attribute;
    EXPECT_EQ(seen(40), seenGreen) << attribute;
  }
}

// What lies on top still hides its own far side, and the depths stay those of the rest.
TEST(Passes, HighlightedSolidsOnTopAreNotInsideOut) {
  const float bright[] = {0, 1, 0};
  const double points[] = {10, 10, -6, 40, 10, -6, 40, 40, -6, 10, 40, -6,
                           15, 15, -2, 35, 15, 9,  35, 35, 9,  15, 35, -2};
  const int32_t nearFace[] = {1, 2, 3, 4}, both[] = {1, 2, 3, 4, 5, 6, 7, 8};
  Picture pictures[2];
  for (const bool solid : {false, true}) {
    Scene scene;
    rd_viewSmooth(scene.view, 0, 0);
    rd_setHighlightMode(scene.view, 0, 2, bright, bright);
    scene.square(red, 5, 5, 40, -9);
    RDElement* const element = scene.element(rd_defineMatSymb(blue, blue, 1, 0), [&](RDElement* e) {
      rd_addIndexedPolys(e, 4, solid ? 8 : 4, solid ? both : nearFace, nullptr, nullptr, points, nullptr, nullptr,
                         nullptr, 0);
    });
    rd_highlightElement(element, 1);
    const auto depth = [&] {
      float z = 0;
      rd_readDepth(scene.view, 20, 20, 1, 1, 1, 1, &z, nullptr, nullptr);
      return z;
    };
    rd_paint(scene.view, 9, nullptr, nullptr, 1);
    const float before = depth();
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_EQ(depth(), before);
    pictures[solid] = scene.picture();
  }
  EXPECT_NE(pictures[0].at(20, 20), seenRed);
  EXPECT_TRUE(samePicture(pictures[1], pictures[0], 2));
}

TEST(Passes, BlendWhatFollowsAnOutlinedFill) {
  const RDMatSymb* const glass = rd_defineMatSymb(0x80FF0000, 0x8000FF00, 3, 0);
  const double line[] = {2, 30, 0, 60, 30, 0}, box[] = {5, 5, 0, 15, 5, 0, 15, 15, 0, 5, 15, 0};
  uint32_t seen[2];
  for (const bool filled : {false, true}) {
    Scene scene;
    rd_viewWireframe(scene.view, 0, 1);
    scene.square(red, 20, 20, 20);
    if (filled) scene.element(glass, [&](RDElement* e) { rd_addShape(e, 4, box, 1); });
    scene.element(glass, [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    seen[filled] = scene.at(30, 30);
  }
  EXPECT_EQ(seen[true], seen[false]);
}

TEST(Passes, KeepNoDeletedElementForOtherViews) {
  Scene waiting, other;
  RDElement* const glass = waiting.square(halfRed, 5, 5);
  rd_assignElementToView(other.view, glass, 0);
  rd_paint(waiting.view, 9, nullptr, nullptr, 1);
  rd_deleteElement(glass);
  EXPECT_EQ(other.paint().count(seenWhite), 64u * 48u);
  EXPECT_EQ(rd_checkElementIDInView(other.view, 1, nullptr), 0);
}

// Two windows show the same glass, each from a list of its own.
TEST(Passes, DrawNoElementThatWasDeletedMeanwhile) {
  Scene first, second;
  RDElement* const glass = first.square(halfRed, 5, 5);
  rd_assignElementToView(second.view, glass, 0);
  for (const Scene* scene : {&first, &second}) rd_paint(scene->view, 9, nullptr, nullptr, 1);
  rd_paintLast(first.view, 9, nullptr, nullptr);
  rd_deleteElement(glass);
  first.square(blue, 30, 5);  // takes its place
  rd_paintLast(second.view, 9, nullptr, nullptr);
  EXPECT_EQ(second.picture().count(seenWhite), 64u * 48u);
}

}  // namespace
