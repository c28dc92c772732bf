// Drawing into an open frame: at once, in a later pass, or into a capture.
#include "paint/immediate.h"
#include "draw/projection.h"
#include "view/kept.h"

#include <gtest/gtest.h>

#include "displaylist/display_list.h"
#include "draw/rdfx.h"
#include "rendara/curves.h"
#include "rendara/view.h"
#include "tests/display/definition.h"
#include "tests/view/scene.h"
#include "view/view.h"

namespace {

struct Immediate : testing::Test {
  Scene scene;
  void open(uint32_t flags = 9) { ASSERT_EQ(rdi_beginPaint(scene.view, flags, nullptr, nullptr, 1), 0); }
  void close() { ASSERT_EQ(rdi_endPaint(scene.view), 0); }
  void current(uint32_t colour) { rd_setViewMatSymb(scene.view, rd_defineMatSymb(colour, colour, 1, 0), 0); }
  int32_t line(double y) {
    const Vec3d points[] = {{5, y, 0}, {60, y, 0}};
    return displayNow(
        scene.view, {&PassSwitches::line}, [&](RangeRecord& range) { range.setFromPoints3d(2, points); },
        [&](RDView& view) { rd_addLineStrip(openImmediateElement3d(view), 2, &points[0].x); },
        [&](RDView& view) {
          view.drawContext.fx->setTransformPoints(true);
          view.drawContext.fx->lines({0, {2, points}});
          return 1;
        });
  }
};

TEST_F(Immediate, drawsElementsAndGeometryAtOnce) {
  RDElement* square = scene.makeSquare(red, 5, 5);
  rdi_displayElement(scene.view, square);
  EXPECT_EQ(line(20), 0) << "no frame";
  open();
  rdi_displayElement(scene.view, square);
  current(blue);
  EXPECT_EQ(line(20), 1);
  current(green);
  line(30);
  EXPECT_EQ(rdi_showProgress(scene.view), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed) << "already shown";
  close();
  EXPECT_EQ(scene.at(10, 10), seenRed);
  EXPECT_EQ(scene.at(30, 20), seenBlue);
  EXPECT_EQ(scene.at(30, 30), seenGreen);
  EXPECT_EQ(line(40), 0);
  EXPECT_EQ(scene.paint().count(seenWhite), 64u * 48u) << "none of it was kept";
}

TEST_F(Immediate, discsAreFilledInAllDisplaysButWireframe) {
  const double middle[] = {32, 24, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
  for (const uint32_t colour : {red, halfRed})
    for (const bool smooth : {true, false}) {
      smooth ? rd_viewSmooth(scene.view, 0, 0) : rd_viewWireframe(scene.view, 0, 0);
      open();
      rd_setViewMatSymb(scene.view, rd_defineMatSymb(0, colour, 1, 0), 0);
      rdi_displayArcEllipse(scene.view, 0, middle, nullptr, x, y, 15, 15, nullptr, nullptr, 0);
      rdi_showTransparent(scene.view);
      close();
      EXPECT_EQ(scene.at(32, 24) != seenWhite, smooth) << colour;
    }
}

// A list without depth shows hatches in their order, without an outline.
TEST_F(Immediate, hiddenLineDisplayMarksWhatOthersLeaveAlone) {
  const double corners[] = {5, 5, 0, 35, 5, 0, 35, 35, 0, 5, 35, 0}, hidden[] = {5, 20, 5, 35, 20, 5};
  const auto make = [&](auto add) {
    RDElement* const e = rd_beginElement(scene.cache, scene.nextId++, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(red, green, 1, 0));
    add(e), rd_endElement(e);
    return e;
  };
  RDElement* const face = make([&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  RDElement* const behind = make([&](RDElement* e) { rd_addLineStrip(e, 2, hidden); });
  RDElement* const over = scene.makeSquare(blue, 0, 0, 40);
  const struct {
    uint32_t marks, keeps, line, area;
  } cases[] = {{0x2001, 0x8000, 0, seenGreen},       // all; lines on fills are black
               {0x4000, 0x8000, seenRed, seenBlue},  // lines that are seen
               {0x4000, 0, seenBlue, seenBlue},
               {0, 0x8000, seenBlue, seenBlue}};
  for (const auto& c : cases) {
    open();
    rd_viewRasterHLine(scene.view, 0, c.marks);
    rdi_displayElement(scene.view, behind), rdi_displayElement(scene.view, face);
    rd_viewWireframe(scene.view, 0, 0);
    rdi_clearZ(scene.view);
    rd_viewSmooth(scene.view, 0, 32 | c.keeps);
    rdi_displayElement(scene.view, over);
    close();
    EXPECT_EQ(scene.at(20, 5), c.line) << c.marks;
    EXPECT_EQ(scene.at(20, 12), c.area) << c.marks;
    EXPECT_EQ(scene.at(20, 20), c.area) << c.marks;
  }
}

TEST_F(Immediate, marksAreThoseOfOneFrameAndNotOfGaps) {
  RDElement* const over = scene.makeSquare(blue, 0, 0, 40);
  RDElement* const dashes = rd_beginElement(scene.cache, scene.nextId++, nullptr);
  const double ends[] = {4, 20, 0, 36, 20, 0};
  rd_setElemMatSymb(dashes, rd_defineMatSymb(red, red, 4, 0xFF00FF00)), rd_addLineStrip(dashes, 2, ends);
  rd_endElement(dashes);
  const auto covered = [&](bool line) {
    EXPECT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, line), 0);
    rd_viewRasterHLine(scene.view, 0, 0x4000);
    if (line) rdi_displayElement(scene.view, dashes);
    rd_viewSmooth(scene.view, 0, 32 | 0x8000);
    rdi_displayElement(scene.view, over);
    rdi_endPaint(scene.view);
    return scene.picture().count(seenBlue);
  };
  EXPECT_NEAR(covered(true), 40 * 40 - 16 * 4, 20);
  EXPECT_EQ(covered(false), 40u * 40u);
}

TEST_F(Immediate, keepsTheOrderOfTheList) {
  const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, near[] = {0, 0, 10};
  rd_defineFrustum2d(scene.view, p0, p1, p2, near);
  rd_setDispListAttributes(scene.view, 0x200);
  const uint8_t hatch[] = {255, 0, 0, 0};
  const double corners[] = {5, 5, 0, 35, 5, 0, 35, 35, 0, 5, 35, 0}, scale[] = {0.125, 0, 0, 0, 0.125, 0};
  rd_defineTexture(7, nullptr, 2, 2, 1, 5, hatch);
  rd_setFillTexture(7, 7, scale);
  RDElement* hatched = scene.element(rd_defineMatSymbExt(red, blue, 1, 0, 0, 0, 0, 7, 0),
                                     [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  const Picture kept = scene.paint();
  EXPECT_LT(kept.count(seenWhite), 64u * 48 - 200);
  open();
  rdi_displayElement(scene.view, hatched);
  close();
  EXPECT_TRUE(samePicture(scene.picture(), kept));
}

TEST_F(Immediate, leavesAnEmptyListToBeSorted) {
  const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, near[] = {0, 0, 10};
  rd_defineFrustum2d(scene.view, p0, p1, p2, near);
  rd_setDispListAttributes(scene.view, 1);
  open();
  rdi_displayElement(scene.view, scene.makeSquare(halfRed, 30, 5));
  close();
  scene.square(halfRed, 5, 5), scene.square(blue, 5, 5);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(10, 37), seenBlue) << "glass comes in its turn";
}

// Soft sides mix with what comes behind them, also after the paint of a flat list, and over all once depths are asked
// for, each time anew.
TEST_F(Immediate, tellsNotWhatCameFirstInDepth) {
  const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, near[] = {0, 0, 10};
  rd_defineFrustum(scene.view, p0, p1, p2, near, 1);
  const double place[] = {16, 24, 5}, corners[] = {2, 4, -5, 30, 4, -5, 30, 44, -5, 2, 44, -5},
               ends[] = {0, 9, 5, 32, 14, 5};
  RDElement* const area =
      scene.element(rd_defineMatSymb(blue, blue, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  RDElement* const lines = scene.element(rd_defineMatSymb(red, red, 9, 0), [&](RDElement* e) {
    rd_addLineStrip(e, 2, ends), rd_addPoints(e, 1, place, nullptr);
  });
  rd_resetView(scene.view);
  scene.square(green, 40, 4, 4), scene.paint();
  for (const bool overAll : {false, true}) {
    Picture seen[2];
    for (const bool areaFirst : {false, true}) {
      open();
      if (overAll) rdi_overlay(scene.view);
      for (const double x : {0, 32}) {
        const double moved[] = {1, 0, 0, x, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
        if (overAll) rdi_clearZ(scene.view), rdi_testZ(scene.view, 1), rdi_writeZ(scene.view, 1);
        rdi_pushTransClip(scene.view, 0, moved, 0, nullptr);
        rdi_displayElement(scene.view, areaFirst ? area : lines);
        rdi_displayElement(scene.view, areaFirst ? lines : area);
        rd_popTransClip(scene.view);
      }
      close();
      seen[areaFirst] = scene.picture();
    }
    EXPECT_TRUE(samePicture(seen[0], seen[1])) << overAll;
    for (const int x : {16, 48}) EXPECT_EQ(seen[0].at(x, 24), seenRed) << overAll;
  }
}

// So an element that is dragged does not change.
TEST_F(Immediate, elementsHaveTheLooksOfTheirList) {
  const double corners[] = {5, 5, 0, 35, 5, 0, 35, 35, 0, 5, 35, 0};
  rd_setViewMatSymb(scene.view, rd_defineMatSymb(red, blue, 3, 0), 0);
  for (const RDMatSymb* looks : {rd_defineWFOnlyEmptyMatSymb(), static_cast<const RDMatSymb*>(nullptr)}) {
    RDElement* element = rd_beginElement(scene.cache, 9, nullptr);
    if (looks) rd_setElemMatSymb(element, looks);
    rd_addShape(element, 4, corners, 1);
    rd_endElement(element);
    rd_assignElementToView(scene.view, element, 0);
    const Picture listed = scene.paint();
    rd_removeElementIDFromView(scene.view, 9, nullptr);
    open();
    rdi_displayElement(scene.view, element);
    close();
    EXPECT_TRUE(samePicture(scene.picture(), listed)) << (looks != nullptr);
    rd_deleteElement(element);
  }
}

TEST_F(Immediate, hasItsOwnLooksAfterAnElementInAFrame) {
  RDElement *const frame = scene.makeSquare(red, 0, 0, 40), *const square = scene.makeSquare(blue, 5, 5);
  open();
  rdi_pushTransClipFill(scene.view, 0, nullptr, 0, frame);
  rdi_displayElement(scene.view, square);
  line(30);
  close();
  EXPECT_EQ(scene.at(10, 10), seenBlue);
  EXPECT_NE(scene.at(30, 30), seenWhite);
  EXPECT_NE(scene.at(30, 30), seenBlue) << "the line looks like the element before it";
}

// An override that gives their colour alone, between two elements of one symbology.
TEST_F(Immediate, edgesKeepTheWidthOfTheirElement) {
  rd_viewSmooth(scene.view, 0, 1);
  open();
  rdi_displayElement(scene.view, scene.makeSquare(red, 5, 5));
  rd_setEdgeOverride(scene.view, 0, rd_defineMatSymb(green, green, 9, 0), 1, 0);
  rdi_displayElement(scene.view, scene.makeSquare(red, 30, 20));
  close();
  EXPECT_EQ(scene.at(30, 25), seenGreen);
  EXPECT_EQ(scene.at(27, 25), seenWhite);
  EXPECT_NE(scene.at(33, 25), seenGreen);
}

TEST_F(Immediate, leavesTransparentPartsForTheLaterPass) {
  RDElement* glass = scene.makeSquare(halfRed, 5, 5);
  open(2);
  rdi_displayElement(scene.view, glass);
  current(halfRed);
  EXPECT_EQ(line(30), 2);
  EXPECT_EQ(line(32), 2);
  const RDElement* element = scene.view->drawContext.immediateElement;
  ASSERT_TRUE(element);
  EXPECT_TRUE(element->geometry && element->geometry->next) << "both lines wait in one element";
  rdi_showTransparent(scene.view);
  close();
  const Picture picture = scene.picture();
  for (const auto& [x, y] : {std::pair(10, 10), {30, 30}, {30, 32}}) {
    EXPECT_NE(picture.at(x, y), seenWhite) << y;
    EXPECT_NE(picture.at(x, y), seenRed) << y;
  }
}

// Where the drag is drawn in a frame or captured, and whether its clip is popped in it.
TEST_F(Immediate, partsMoveOnAfterGlassWasDragged) {
  const auto moved = [&](double x) {
    const double rows[] = {1, 0, 0, x, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    rd_defineTransClip(scene.view, 1, 0, rows, 0, nullptr);
  };
  moved(0);
  rd_pushTransClip(scene.view, 1);
  scene.square(red, 0, 0);
  rd_popTransClip(scene.view);
  RDElement* const glass = scene.makeSquare(halfRed, 0, 30);
  double x = 0;
  for (const bool captured : {false, true})
    for (const bool popped : {true, false}) {
      captured ? rdi_beginPaintCapture(scene.view) : rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1);
      rdi_pushTransClip(scene.view, 0, nullptr, 0, nullptr);
      rdi_displayElement(scene.view, glass);
      if (popped) rd_popTransClip(scene.view);
      close();
      rd_popAll(scene.view);
      moved(x += 10);
      const Picture picture = scene.paint();
      EXPECT_EQ(picture.at(int(x) + 5, 5), seenRed) << captured << popped;
      EXPECT_EQ(picture.at(int(x) - 5, 5), seenWhite) << captured << popped;
    }
}

// Also where it waits: on a captured page, and as glass.
TEST_F(Immediate, linesLieOnTheAreasThatCameBeforeThem) {
  const double area[] = {5, 5, 60, 5, 5, 40, 60, 40}, way[] = {10, 20, 50, 20};
  const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, near[] = {0, 0, 10};
  rd_defineFrustum2d(scene.view, p0, p1, p2, near);
  const auto seen = [&](uint32_t clear, bool captured, bool apart) {
    captured ? rdi_beginPaintCapture(scene.view) : rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1);
    rd_setViewMatSymb(scene.view, rd_defineMatSymb(clear | red, clear | green, 5, 0), 0);
    rdi_displayTriStrip2d(scene.view, nullptr, 4, area, 0);
    if (apart) rdi_showTransparent(scene.view);
    rdi_displayLineStrip2d(scene.view, nullptr, 2, way, 0);
    rdi_showTransparent(scene.view), close();
    if (captured) rd_paintFrame(scene.view, 9, nullptr, nullptr), rd_resetView(scene.view);
    return scene.at(30, 28);
  };
  EXPECT_EQ(seen(0, false, false), seenRed);
  EXPECT_EQ(seen(0, true, false), seenRed);
  EXPECT_EQ(seen(0x40000000, false, false), seen(0x40000000, false, true));
}

TEST_F(Immediate, reusesItsElementWhileNothingChanges) {
  open();
  current(red);
  ElementRecord* first = openImmediateElement2d(*scene.view, 1);
  EXPECT_EQ(openImmediateElement2d(*scene.view, 1), first);
  const double point[] = {1, 1};
  rd_addPoints2d(first, 1, point, nullptr);
  EXPECT_NE(openImmediateElement2d(*scene.view, 2), first);
  ElementRecord* solid = openImmediateElement3d(*scene.view);
  EXPECT_FALSE(solid->is2d());
  rdi_setCaptureElementID(scene.view, 7);
  EXPECT_EQ(openImmediateElement3d(*scene.view)->id, 7u);
  close();
}

TEST_F(Immediate, capturesKeepWhatIsDrawn) {
  RDElement* square = scene.makeSquare(red, 5, 5);
  ASSERT_EQ(rdi_beginPaintCapture(scene.view), 0);
  EXPECT_TRUE(findCaptureCache());
  rdi_setCaptureElementID(scene.view, 42);
  rdi_displayElement(scene.view, square);
  current(blue);
  line(20);
  ASSERT_EQ(rdi_endPaint(scene.view), 0);
  EXPECT_FALSE(findCaptureCache());
  const Picture picture = scene.paint();
  EXPECT_EQ(picture.at(10, 10), seenRed);
  EXPECT_EQ(picture.at(30, 20), seenBlue);
  EXPECT_EQ(rd_checkElementIDInView(scene.view, 42, nullptr), 1);
}

TEST_F(Immediate, capturesKeepTheDepthOfFlatElementsInAnyLayer) {
  RDElement* const flat = rd_beginElement2d(scene.cache, scene.nextId++, nullptr, 1);
  const double corners[] = {5, 5, 15, 5, 15, 15};
  rd_addShape2d(flat, 3, corners, 1), rd_endElement(flat);
  for (const double layer : {0.0, 0.5}) {
    ASSERT_EQ(rdi_beginPaintCapture(scene.view), 0);
    rd_projectDepth(scene.view, layer);
    rdi_displayElementZ(scene.view, flat, 2.75);
    close();
    ASSERT_NE(scene.view->currentList->tail, nullptr);
    EXPECT_EQ(originOf(*scene.view->currentList->tail).z, 2.75) << layer;
    rd_resetView(scene.view);
  }
}

// What is drawn before the host has chosen any looks does not take those that it chooses next.
TEST_F(Immediate, capturesHaveTheLooksOfWhatIsDrawnAtOnce) {
  uint32_t seen[2];
  for (const bool captured : {false, true}) {
    Scene fresh;
    captured ? rdi_beginPaintCapture(fresh.view) : rdi_beginPaint(fresh.view, 9, nullptr, nullptr, 1);
    const double triangle[] = {5, 5, 0, 60, 5, 0, 30, 45, 0};
    rdi_displayTriStrip(fresh.view, nullptr, 3, triangle);
    rd_matSymb(fresh.view, 0, blue, blue, 1, 0);
    rdi_endPaint(fresh.view);
    seen[captured] = (captured ? fresh.paint() : fresh.picture()).at(30, 20);
  }
  EXPECT_EQ(seen[0], seen[1]);
}

TEST_F(Immediate, glassWithAWideOutlineLooksAsInAList) {
  RDElement* const glass = scene.element(rd_defineMatSymb(halfRed, halfRed, 5, 0), [](RDElement* e) {
    const double corners[] = {10, 10, 0, 50, 10, 0, 50, 40, 0, 10, 40, 0};
    rd_addShape(e, 4, corners, 1);
  });
  rd_viewWireframe(scene.view, 0, 1);
  scene.paint(), rd_paintLast(scene.view, 9, nullptr, nullptr);
  const Picture listed = scene.picture();
  rd_resetView(scene.view);
  open();
  rdi_displayElement(scene.view, glass);
  rdi_showTransparent(scene.view);
  close();
  EXPECT_TRUE(samePicture(scene.picture(), listed, 24));
}

TEST_F(Immediate, blankAreasCoverOnlyWhatTheirElementLeavesFree) {
  // A blank square, then a blue one over a part of it, on a red ground.
  RDElement* e = rd_beginElement(scene.cache, 50, nullptr);
  const auto corners = [](double x, double y, double s) {
    return std::array{x, y, 0.0, x + s, y, 0.0, x + s, y + s, 0.0, x, y + s, 0.0};
  };
  rd_setElemMatSymb(e, rd_defineBlankMatSymb(green));
  rd_addShape(e, 4, corners(5, 5, 30).data(), 1);
  rd_setElemMatSymb(e, rd_defineMatSymb(blue, blue, 1, 0));
  rd_addShape(e, 4, corners(10, 10, 10).data(), 1);
  rd_setElemMatSymb(e, rd_defineWFOnlyMatSymb(red, 1, 0));  // has no fill to cover it with
  rd_addShape(e, 4, corners(22, 22, 10).data(), 1);
  const double faces[] = {40, 10, 0, 50, 10, 0, 60, 10, 0, 40, 30, 0, 50, 30, 0, 60, 30, 0};
  rd_setElemMatSymb(e, rd_defineMatSymb(red, blue, 1, 0));
  rd_addQuadMesh(e, 3, 6, faces, nullptr, nullptr);
  rd_endElement(e);
  open();
  rdi_displayElement(scene.view, e);
  close();
  EXPECT_EQ(scene.at(15, 15), seenBlue);
  EXPECT_EQ(scene.at(27, 27), seenGreen);
  EXPECT_EQ(scene.view->drawContext.stencilDrawState, 0u);

  rd_viewSmooth(scene.view, 0, 1);
  open();
  rdi_displayElement(scene.view, e);
  close();
  EXPECT_EQ(scene.at(50, 20), seenRed) << "an edge between two faces";
  const uint32_t atOnce = scene.at(45, 20);
  rd_assignElementToView(scene.view, e, 0);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(45, 20), atOnce) << "as in a list";
}

TEST_F(Immediate, blankAreasAndWhatFollowsHideWhatLiesBehind) {
  look(scene.view, 0), rd_viewWireframe(scene.view, 0, 0);
  RDElement* const blank = scene.element(rd_defineBlankMatSymb(green), [](RDElement* e) {
    const double corners[] = {5, 5, 5, 15, 5, 5, 15, 15, 5, 5, 15, 5};
    rd_addShape(e, 4, corners, 1);
  });
  open();
  for (RDElement* e : {blank, scene.makeSquare(red, 20, 5, 10, 5), scene.makeSquare(blue, 0, 0, 40, 1)})
    rdi_displayElement(scene.view, e);
  close();
  EXPECT_EQ(scene.at(10, 38), seenGreen);
  EXPECT_EQ(scene.at(25, 38), seenRed);
  EXPECT_EQ(scene.at(35, 38), seenBlue);
}

TEST_F(Immediate, switchesAnswerOnlyChanges) {
  EXPECT_EQ(rdi_highlight(scene.view, 1), 0) << "no frame";
  EXPECT_EQ(rdi_showProgress(scene.view), 12);
  open();
  for (const auto change : {rdi_highlight, rdi_testZ, rdi_writeZ, rdi_lighting}) {
    const int32_t start = change == rdi_highlight ? 0 : 1;
    EXPECT_EQ(change(scene.view, start), 0);
    EXPECT_EQ(change(scene.view, !start), 1);
    EXPECT_EQ(change(scene.view, !start), 0);
    EXPECT_EQ(change(scene.view, start), 1);
  }
  rdi_whiteOutMode(scene.view, 1);
  current(red);
  line(20);
  rdi_whiteOutMode(scene.view, 0);
  line(30);
  close();
  EXPECT_EQ(scene.at(30, 20), seenWhite);
  EXPECT_EQ(scene.at(30, 30), seenRed);
  EXPECT_EQ(rd_writeZ(scene.view, 0), 1);
  EXPECT_EQ(rd_writeZ(scene.view, 0), 0);
}

// Dark paper is lighter behind glass, but behind highlighted glass it stays as it is.
TEST(Highlight, IsNotForWhatTheListHas) {
  Scene scene(64, 48, 0, 0, 0);
  scene.square(halfRed, 5, 5, 20);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture before = scene.picture();
  for (const int32_t changes : {1, 0}) {  // it stays on
    rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0);
    EXPECT_EQ(rdi_highlight(scene.view, 1), changes);
    rdi_endPaint(scene.view);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    EXPECT_TRUE(samePicture(scene.picture(), before));
  }
}

TEST_F(Immediate, depthStepsRoundToTheNearest) {
  RDDrawContext& context = scene.view->drawContext;
  context.ignoreDepthOffset = false;
  for (const auto& [offset, step] : {std::pair(0.5, 127), {-0.5, -127}, {0.0, 0}, {1e300, toPixel(1e300)}}) {
    rd_projectDepth(scene.view, offset);
    EXPECT_EQ(context.depthOffset, step);
  }
}

TEST_F(Immediate, showsTheLocateCursorAtPixelsOfTheWindow) {
  const double centre[] = {30, 24}, inset[] = {6, 4}, extent[] = {58, 44};
  const float paper[] = {1, 1, 1};
  for (const bool overlaid : {true, false}) {
    open();
    if (overlaid) rdi_overlay(scene.view);
    current(red);
    rdi_displayLocateCursor(scene.view, centre, 8);
    line(5);
    close();
    const Picture picture = scene.picture();
    EXPECT_NE(picture.at(39, 24), seenWhite) << overlaid;
    EXPECT_EQ(picture.at(50, 24), seenWhite) << overlaid;
    EXPECT_EQ(picture.at(overlaid ? 30 : 36, overlaid ? 5 : 9), seenRed) << "symbology and definition are the host's";
    rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, inset, extent, paper);
  }
}

// In its own colours, whatever highlights and the display look like.
TEST_F(Immediate, theLocateCursorLetsThroughWhatItPointsAt) {
  const double centre[] = {30, 24};
  scene.square(blue, 30, 0, 40);
  rd_setHighlightMode(scene.view, 0, 0, nullptr, nullptr);
  for (const uint32_t flags : {0, 2}) {
    rd_viewWireframe(scene.view, 0, flags);
    const Picture before = scene.paint();
    ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0), 0);
    rdi_displayLocateCursor(scene.view, centre, 8);
    close();
    const Picture picture = scene.picture();
    EXPECT_NE(picture.at(34, 24), before.at(34, 24)) << flags;
    EXPECT_NE(picture.at(34, 24), picture.at(26, 24)) << flags;
  }
}

// A grid and the cursor lie at pixels of the window, lines in pixel mode at those of the view.
TEST_F(Immediate, whatIsGivenInPixelsIsThereInAViewThatLeavesItsWindow) {
  Picture whole;
  const float paper[] = {1, 1, 1}, green[] = {0, 1, 0};
  const double corners[][2] = {{0, 0}, {-14, 0}, {0, -9}, {-14, -9}};
  for (const auto& corner : corners) {
    const double cell[] = {20 + corner[0], 12 + corner[1]}, opposite[] = {40 + corner[0], 32 + corner[1]};
    const double centre[] = {44 + corner[0], 24 + corner[1]}, points[] = {18, 15, 0, 60, 44, 0};
    rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, scene.size, paper);
    open();
    rd_windowGrid(scene.view, 0, cell, opposite, nullptr, nullptr);
    rdi_displayGrid(scene.view, green);
    rdi_displayLocateCursor(scene.view, centre, 8);
    current(red);
    rdi_pixelMode(scene.view, 1);
    rdi_displayLineStrip(scene.view, nullptr, 2, points);
    rdi_pixelMode(scene.view, 0);
    close();
    const Picture picture = scene.picture();
    if (&corner == corners) whole = picture;
    const int left = int(-corner[0]), top = int(-corner[1]);
    int other = 0;
    for (int y = top; y < 48; ++y)
      for (int x = left; x < 64; ++x) other += picture.at(x - left, y - top) != whole.at(x, y);
    EXPECT_EQ(other, 0) << corner[0] << " " << corner[1];
  }
  EXPECT_GT(whole.count(seenGreen), 0u);
  EXPECT_GT(whole.count(seenRed), 0u);
}

// It places the world, not the pixels of the window.
TEST_F(Immediate, whatIsGivenInPixelsIsThereUnderARootTransform) {
  const double tall[] = {1, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, centre[] = {44, 20},
               level[] = {5, 8, 0, 60, 8, 0}, down[] = {1, 0, 0, 0, 0, 1, 0, 15, 0, 0, 1, 0, 0, 0, 0, 1};
  const Definition slanting{{{-0.6, -0.8, 0, -30.4}}};
  RDElement* const area = scene.makeSquare(red, 10, 0, 30);
  rd_setDispListAttributes(scene.view, 0x400);
  Picture pictures[2];
  for (Picture& picture : pictures) {
    open();
    rdi_overlay(scene.view);
    rdi_displayLocateCursor(scene.view, centre, 8);
    rdi_pixelMode(scene.view, 1);
    current(red);
    rdi_displayLineStrip(scene.view, nullptr, 2, level);
    rdi_pushTransClip(scene.view, 0, down, 0, slanting.host());
    rdi_displayLineStrip(scene.view, nullptr, 2, level);
    rdi_pushTransClipFill(scene.view, 0, down, 0, area);
    rdi_displayLineStrip(scene.view, nullptr, 2, level);
    rd_popAll(scene.view);
    close();
    picture = scene.picture();
    rd_defineRootTransform(scene.view, tall);
  }
  EXPECT_EQ(pictures[0].at(30, 8), seenRed);
  EXPECT_EQ(pictures[0].at(30, 23), seenRed);
  EXPECT_TRUE(samePicture(pictures[1], pictures[0]));
}

// Planes lie at pixels then, a filled clip stays where it is in the world: a host draws handles within a frame.
TEST_F(Immediate, aClipHoldsInPixelModeAndAfterIt) {
  const double corners[][3] = {{0, 0, -10}, {128, 0, -10}, {0, 96, -10}, {0, 0, 10}};  // 2 units a pixel
  rd_defineFrustum(scene.view, corners[0], corners[1], corners[2], corners[3], 1);
  const Definition left{{{-1, 0, 0, -40}}};
  RDElement* const area = scene.makeSquare(red, -60, -10, 100);
  for (const bool filled : {false, true}) {
    open();
    rdi_overlay(scene.view);
    if (filled)
      rdi_pushTransClipFill(scene.view, 0, nullptr, 0, area);
    else
      rdi_pushTransClip(scene.view, 0, nullptr, 0, left.host());
    current(red);
    const auto drawAt = [&](double y) {
      const double level[] = {5, y, 0, 60, y, 0};
      rdi_displayLineStrip(scene.view, nullptr, 2, level);
    };
    drawAt(20);
    rdi_pixelMode(scene.view, 1);
    drawAt(8);
    rdi_pixelMode(scene.view, 0);
    drawAt(60);
    rd_popTransClip(scene.view);
    close();
    const Picture picture = scene.picture();
    const auto ink = [&](int y) {
      int n = 0;
      for (int x = 0; x < 64; ++x) n += picture.at(x, y) == seenRed;
      return n;
    };
    EXPECT_NEAR(ink(8), (filled ? 40 / 2 : 40) - 5, 1);
    for (const int y : {48 - 20 / 2, 48 - 60 / 2}) EXPECT_NEAR(ink(y) + ink(y - 1), (40 - 5) / 2, 1) << y;
  }
}

TEST_F(Immediate, aRubberBandInAnotherModeLeavesTheViewInItsOwn) {
  rd_viewSmooth(scene.view, 0, 1);
  const uint16_t before = scene.view->renderState.attributes;
  open();
  rdi_overlay(scene.view);
  rd_viewWireframe(scene.view, 0, 0);
  EXPECT_TRUE(scene.view->renderState.wireframeDisplay);
  line(5);
  close();
  EXPECT_EQ(scene.view->renderState.attributes, before);
}

}  // namespace
