// Finding elements under the cursor.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "tests/display/definition.h"
#include "tests/view/scene.h"

namespace {

struct Locate : testing::Test {
  Scene scene;
  RDElement* find(double x, double y, double radius = 2, uint32_t* id = nullptr) {
    const double point[] = {x, y};
    return rd_locate(scene.view, point, radius, 0, nullptr, id);
  }
};

TEST_F(Locate, returnsWhatLiesThereInTurn) {
  RDElement* under = scene.square(red, 5, 5, 20);
  RDElement* over = scene.square(blue, 10, 5, 20);
  EXPECT_EQ(find(12, 5), nullptr) << "never painted";
  scene.paint();
  rd_bookmark(scene.view, 0, 0);
  uint32_t id = 0;
  EXPECT_EQ(find(12, 5, 2, &id), under);
  EXPECT_EQ(id, 1u);
  EXPECT_EQ(find(12, 5, 2, &id), over);
  EXPECT_EQ(id, 2u);
  EXPECT_EQ(find(12, 5), nullptr);
  rd_bookmark(scene.view, 0, 0);
  EXPECT_EQ(find(50, 40), nullptr);
  EXPECT_EQ(find(5, 15), under) << "the left edge, which only one of them has";
  // The view paints as before.
  const Picture before = scene.picture();
  EXPECT_TRUE(samePicture(scene.paint(), before));
}

TEST_F(Locate, answersWithTheElementWhicheverSymbologyIsHit) {
  const double first[] = {5, 10, 0, 60, 10, 0}, second[] = {5, 30, 0, 60, 30, 0};
  RDElement* both = scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) {
    rd_addLineStrip(e, 2, first);
    rd_setElemMatSymb(e, rd_defineMatSymb(green, green, 1, 0));
    rd_addLineStrip(e, 2, second);
  });
  scene.paint();
  for (const double y : {10, 30}) {
    rd_bookmark(scene.view, 0, 0);
    EXPECT_EQ(find(30, y), both) << y;
  }
}

// Ranges grow by the width that is drawn.
TEST_F(Locate, findsAndPaintsLinesThatATransformWidens) {
  const double rows[16] = {10, 0, 0, 0, 0, 10, 0, 0, 0, 0, 10, 0, 0, 0, 0, 1};
  for (const bool root : {false, true}) {
    Scene scaled;
    if (root) {
      rd_defineRootTransform(scaled.view, rows);
    } else {
      rd_defineTransClip(scaled.view, 3, 0, rows, 0, nullptr);
      rd_pushTransClip(scaled.view, 3);
    }
    const double ends[] = {1, -1, 0, 5, -1, 0}, at[] = {30, 5};
    RDElement* line = scaled.element(rd_defineMatSymbExt(0, 0, 0, 0, 4, 4, 0, 0, 0),
                                     [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
    EXPECT_EQ(scaled.paint().at(30, 5), 0u) << root;
    rd_bookmark(scaled.view, 0, 0);
    EXPECT_EQ(rd_locate(scaled.view, at, 2, 0, nullptr, nullptr), line) << root;
  }
}

TEST_F(Locate, findsWideLinesWhereTheyArePainted) {
  const double ends[] = {10, 20, 0, 50, 20, 0};
  RDElement* line =
      scene.element(rd_defineMatSymb(red, red, 12, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  const Picture picture = scene.paint();
  for (const int y : {10, 15, 25, 30}) {
    rd_bookmark(scene.view, 0, 0);
    EXPECT_EQ(find(30, y, 1) == line, picture.at(30, y) != seenWhite) << y;
  }
  for (const int x : {5, 11, 49, 55}) {
    rd_bookmark(scene.view, 0, 0);
    EXPECT_EQ(find(x, 20, 1) == line, picture.at(x, 20) != seenWhite) << x;
  }
  // The outside of a turn is painted.
  const double turn[] = {10, 40, 0, 40, 40, 0, 40, 10, 0};
  scene.element(rd_defineMatSymb(red, red, 12, 0), [&](RDElement* e) { rd_addLineStrip(e, 3, turn); });
  EXPECT_NE(scene.paint().at(43, 43), seenWhite);
  rd_bookmark(scene.view, 0, 0);
  EXPECT_NE(find(43, 43, 1), nullptr);
}

TEST_F(Locate, findsThinLinesAsWideAsALineScaleShowsThem) {
  const double ends[] = {10, 20, 0, 50, 20, 0};
  rd_setRasterLineScale(scene.view, 8);
  RDElement* const line =
      scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  const Picture picture = scene.paint();
  for (int y = 10; y < 30; ++y) {
    if (picture.at(30, y) == seenWhite) continue;
    rd_bookmark(scene.view, 0, 0);
    EXPECT_EQ(find(30, y + 0.5, 0.5), line) << y;
  }
}

TEST_F(Locate, findsHighlightedLinesAsWideAsTheyShow) {
  constexpr uint32_t colourAndWidth = 0x11, highlighted = 2;
  const double ends[] = {10, 20, 0, 50, 20, 0};
  RDElement* const line =
      scene.element(rd_defineMatSymb(blue, blue, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  rd_setHighlightOverride(scene.view, rd_defineMatSymb(red, red, 12, 0), colourAndWidth, 0);
  rd_assignElementToView(scene.view, line, highlighted);
  EXPECT_NE(scene.paint().at(30, 15), seenWhite);
  rd_bookmark(scene.view, 0, 0);
  EXPECT_EQ(find(30, 15, 1), line);
}

TEST_F(Locate, findsSurfacesByTheirWideEdgesWhereASectionCutsThem) {
  rd_viewSmooth(scene.view, 0, 1);
  const Definition section{{{-1, 0, 0, -40}}};
  rd_defineTransClip(scene.view, 1, 0, nullptr, 0, section.host()), rd_pushTransClip(scene.view, 1);
  RDElement* const sheet = scene.element(rd_defineMatSymb(red, red, 12, 0), [&](RDElement* e) {
    const double corners[] = {10, 16, 0, 50, 16, 0, 10, 34, 0, 50, 34, 0};
    rd_addQuadMesh(e, 2, 4, corners, nullptr, nullptr);
  });
  const Picture picture = scene.paint();
  for (const int y : {6, 12, 16, 25, 34, 38, 44}) {
    const double at[] = {20, double(y)};
    double place[3], normal[3] = {};
    rd_bookmark(scene.view, 0, 0);
    rdi_locateSurface(scene.view, sheet, at, 1, 1, place, normal, nullptr);
    EXPECT_EQ(std::abs(normal[2]) > 0.9, picture.at(20, y) != seenWhite) << y;
  }
}

// A filled clip leaves pixels of a wide line whose middle lies beside it.
TEST_F(Locate, findsWideLinesWhereAFilledClipShowsThem) {
  rd_defineTransClipFill(scene.view, 1, 0, nullptr, 0, scene.makeSquare(0, 20, 4, 20));
  rd_pushTransClip(scene.view, 1);
  const double ends[] = {4, 28, 0, 60, 28, 0};
  RDElement* const line =
      scene.element(rd_defineMatSymb(red, red, 14, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  rd_popAll(scene.view);
  const Picture picture = scene.paint();
  EXPECT_NE(picture.at(30, 22), seenWhite);
  const int places[][2] = {{30, 22}, {30, 17}, {30, 27}, {16, 22}, {44, 22}};
  for (const auto& [x, y] : places) {
    rd_bookmark(scene.view, 0, 0);
    EXPECT_EQ(find(x, y, 0.5) == line, picture.at(x, y) != seenWhite) << x << ' ' << y;
  }
}

TEST_F(Locate, findsThinLinesOnTheBorderOfAFilledClip) {
  rd_defineTransClipFill(scene.view, 1, 0, nullptr, 0, scene.makeSquare(0, 20, 4, 20));
  rd_pushTransClip(scene.view, 1);
  const double ends[] = {19.7, 0, 0, 19.7, 40, 0};
  scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  rd_popAll(scene.view);
  EXPECT_NE(scene.paint().at(20, 14), seenWhite);
  rd_bookmark(scene.view, 0, 0);
  EXPECT_NE(find(20, 14, 0.5), nullptr);
}

// In wireframe display a fill has no outline unless that is asked for, or waits for a later pass.
TEST_F(Locate, findsAreasWithTheOutlineThatIsPainted) {
  const struct {
    const char* name;
    void (*choose)(RDView*, int32_t, uint32_t);
    uint32_t fill;
  } displays[] = {{"wireframe", rd_viewWireframe, blue},
                  {"wireframe, glass", rd_viewWireframe, blue | 0x80000000},
                  {"smooth", rd_viewSmooth, blue}};
  for (const auto& d : displays)
    for (const uint32_t edges : {0u, 1u}) {
      Scene s;
      d.choose(s.view, 0, edges);
      const double corners[] = {20, 16, 0, 44, 16, 0, 44, 32, 0, 20, 32, 0};
      s.element(rd_defineMatSymb(red, d.fill, 12, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
      s.paint(), rd_paintLast(s.view, 9, nullptr, nullptr);
      const Picture picture = s.picture();
      for (const int x : {10, 16, 22, 32, 42, 47, 53}) {
        const double at[] = {double(x), 24};
        rd_bookmark(s.view, 0, 0);
        EXPECT_EQ(rd_locate(s.view, at, 0.5, 0, nullptr, nullptr) != nullptr, picture.at(x, 24) != seenWhite)
            << d.name << edges << ' ' << x;
      }
    }
}

TEST_F(Locate, findsWideOutlinesAfterAnOverlayInAnotherMode) {
  for (void (*const display)(RDView*, int32_t, uint32_t) : {rd_viewWireframe, rd_viewSmooth}) {
    Scene s;
    display(s.view, 0, 1);
    rd_setEdgeStyle(s.view, 0, 12, 0, nullptr, 0);
    const double corners[] = {20, 16, 0, 44, 16, 0, 44, 32, 0, 20, 32, 0}, at[] = {16, 24};
    s.element(rd_defineMatSymb(red, blue, display == rd_viewWireframe ? 12 : 1, 0),
              [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    EXPECT_NE(s.paint().at(16, 24), seenWhite);
    rdi_beginPaint(s.view, 9, nullptr, nullptr, 0);
    rdi_overlay(s.view);
    rd_viewWireframe(s.view, 0, 0);
    rdi_endPaint(s.view);
    rd_bookmark(s.view, 0, 0);
    EXPECT_NE(rd_locate(s.view, at, 0.5, 0, nullptr, nullptr), nullptr) << (display == rd_viewSmooth);
  }
}

// A width that only edges show, and one round characters that are not smooth.
TEST_F(Locate, findsBordersOfMeshesAndCharactersAsFarAsTheyArePainted) {
  const double corners[] = {20, 16, 0, 44, 16, 0, 44, 32, 0, 20, 32, 0};
  const int32_t face[] = {1, 2, 3, 4};
  const double origin[] = {0, 0}, place[] = {20, 32, 0}, x[] = {24, 0, 0}, y[] = {0, -16, 0};
  const RDGlyphRecord block[] = {{0, 0, 0, 1, 0, 0, {}},
                                 {1, 0, 0, 1, 0, 0, {}},
                                 {1, 1, 0, 1, 0, 0, {}},
                                 {0, 1, 0, 1, 0, 0, {}},
                                 {0, 0, 0, 1, 0, 1, {}}};
  const uint16_t code = 'B';
  rd_addGlyphToFont(1, code, origin, 5, block, 1);
  const std::function<void(RDElement*)> kinds[] = {
      [&](RDElement* e) { rd_addIndexPolys(e, 4, 4, face, nullptr, nullptr, corners, nullptr, nullptr, nullptr); },
      [&](RDElement* e) { rd_addTextString(e, 1, 1, 0, &code, place, x, y, nullptr); }};
  constexpr uint32_t smoothLinesAndText = 0x300;
  for (const auto& add : kinds)
    for (const uint32_t smooth : {0u, smoothLinesAndText}) {
      Scene s;
      rd_viewSmooth(s.view, 0, 0);
      rd_setViewAttributes(s.view, (rd_getViewAttributes(s.view) & ~smoothLinesAndText) | smooth);
      s.element(rd_defineMatSymb(red, red, 12, 0), add);
      rd_paintFrame(s.view, 9, nullptr, nullptr);
      const Picture picture = s.picture();
      for (const int px : {10, 17, 25, 40, 47, 54}) {
        const double at[] = {double(px), 24};
        rd_bookmark(s.view, 0, 0);
        EXPECT_EQ(rd_locate(s.view, at, 0.5, 0, nullptr, nullptr) != nullptr, picture.at(px, 24) != seenWhite)
            << &add - kinds << ' ' << smooth << ' ' << px;
      }
    }
}

TEST_F(Locate, findsNothingBesideASlantingEdge) {
  const double corners[] = {54, 24, 0, 32, 46, 0, 10, 24, 0, 32, 2, 0};
  rd_viewSmooth(scene.view, 0, 1);
  scene.element(rd_defineMatSymb(red, red, 4, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  for (const int x : {14, 50})
    for (const int y : {6, 42}) EXPECT_EQ(find(x, y, 1), nullptr) << x << ' ' << y;
}

TEST_F(Locate, findsNothingBesideTheFrameOfAViewlet) {
  const double middle[] = {32, 24, 0}, up[] = {0, 0, 1}, in[] = {32, 24}, out[] = {16, 8};
  const float paper[] = {1, 1, 1};
  Scene detail;
  RDElement* area = detail.square(red, 0, 0, 64);
  RDElement* frame = rd_beginElement(scene.cache, 99, 0);
  rd_addCircle(frame, middle, up, 18, 1), rd_endElement(frame);
  RDView* viewlet = rd_createView();
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 40, 40, frame, paper), 0);
  rd_assignElementToView(viewlet, area, 0);
  scene.paint();
  rd_bookmark(viewlet, 0, 0);
  EXPECT_EQ(rd_locate(viewlet, out, 1, 0, nullptr, nullptr), nullptr);
  rd_bookmark(viewlet, 0, 0);
  EXPECT_EQ(rd_locate(viewlet, in, 1, 0, nullptr, nullptr), area);
  rd_deleteElement(frame);
  for (int i = 0; i < 200; ++i) scene.makeSquare(blue, 0, 0, 60);  // one takes its memory
  EXPECT_EQ(scene.paint().count(seenRed), 0u);
  rd_bookmark(viewlet, 0, 0);
  EXPECT_EQ(rd_locate(viewlet, in, 1, 0, nullptr, nullptr), nullptr) << "nor is it seen";
}

TEST_F(Locate, givesTheWorldPointOfAnElement) {
  const double strip[] = {10, 10, 0, 50, 10, 0};
  RDElement* line =
      scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, strip); });
  const double at[] = {30, 11}, beside[] = {30, 30};
  double points[3] = {};
  uint32_t ids[1] = {99};
  EXPECT_EQ(rdi_locateElement(scene.view, line, at, 3, 1, points, ids), 1);
  EXPECT_NEAR(points[0], 30, 0.01);
  EXPECT_NEAR(points[1], 10, 0.01);
  EXPECT_EQ(ids[0], 0u);
  EXPECT_EQ(rdi_locateElement(scene.view, line, beside, 3, 1, points, ids), 0);
  EXPECT_EQ(rdi_locateElement(scene.view, line, at, 3, 1, nullptr, nullptr), 1);

  static int asked;
  asked = 0;
  const auto stop = [](void* answer) -> int32_t { return ++asked, *static_cast<int32_t*>(answer); };
  int32_t answer = 0;
  EXPECT_EQ(rdi_locateElementCB(scene.view, line, at, 3, 1, points, stop, &answer), 1);
  answer = 1;
  EXPECT_EQ(rdi_locateElementCB(scene.view, line, at, 3, 1, points, stop, &answer), 0);
  EXPECT_EQ(asked, 2);
}

TEST_F(Locate, findsNothingBesideTheView) {
  const double strip[] = {-200, 10, 0, 200, 10, 0};
  RDElement* line =
      scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, strip); });
  for (const auto& [x, hits] : {std::pair(-50.0, 0), {-1, 1}, {63, 1}, {70, 0}}) {
    const double at[] = {x, 10};
    EXPECT_EQ(rdi_locateElement(scene.view, line, at, 3, 1, nullptr, nullptr), hits) << x;
  }
}

TEST_F(Locate, callbacksMayDeleteWhatIsTested) {
  const double at[] = {10, 5};
  const auto deletesElement = [](void* e) -> int32_t { return rd_deleteElement(static_cast<RDElement*>(e)), 0; };
  const auto deletesCache = [](void* c) -> int32_t { return rd_deleteCache(static_cast<RDCache*>(c)), 0; };
  RDElement *first = scene.makeSquare(red, 5, 5), *second = scene.makeSquare(red, 5, 5);
  EXPECT_EQ(rdi_locateElementZCB(scene.view, first, 1, at, 3, 1, nullptr, nullptr, deletesElement, first), 0);
  EXPECT_EQ(rdi_locateElementZCB(scene.view, second, 1, at, 3, 1, nullptr, nullptr, deletesCache, scene.cache), 0);
  EXPECT_EQ(rdi_locateElement(scene.view, second, at, 3, 1, nullptr, nullptr), 0);
}

TEST_F(Locate, callbacksMayPaintAndLocate) {
  struct {
    Scene other;
    RDView* view;
    RDElement* tested;
  } host;
  host.other.square(halfRed, 5, 5);
  host.view = scene.view, host.tested = scene.makeSquare(red, 5, 5);
  static const double at[] = {10, 5};
  const auto callback = [](void* argument) -> int32_t {
    auto& h = *static_cast<decltype(host)*>(argument);
    EXPECT_EQ(rdi_locateElement(h.view, h.tested, at, 3, 1, nullptr, nullptr), 0) << "the view is in use";
    rd_deleteCache(cacheOfElement(h.tested));
    rd_paintFrame(h.other.view, 9, nullptr, nullptr);  // which frees what waits
    return 0;
  };
  rdi_locateElementCB(scene.view, host.tested, at, 3, 1, nullptr, callback, &host);
}

TEST_F(Locate, callbacksMayChangeTheView) {
  const double at[] = {10, 0}, centre[] = {0, 0, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
  RDElement* const arcs = scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) {
    for (const double radius : {10, 300})
      rd_addArcEllipse(e, centre, nullptr, x, y, radius, radius, nullptr, nullptr, 0);
  });
  rdi_pushTransClipFill(scene.view, 0, nullptr, 0, scene.makeSquare(red, 0, 0, 40));
  const auto popsAll = [](void* view) -> int32_t { return rd_popAll(static_cast<RDView*>(view)), 0; };
  EXPECT_EQ(rdi_locateElementCB(scene.view, arcs, at, 3, 1, nullptr, popsAll, scene.view), 1);
}

TEST_F(Locate, followsAScroll) {
  look(scene.view, 0);
  RDElement *moved = scene.square(red, 40, 20), *revealed = scene.square(blue, 70, 20);
  scene.paint();
  ASSERT_EQ(look(scene.view, 30), 110);
  ASSERT_EQ(rd_scroll(scene.view), 0);
  for (const auto& [x, element] : {std::pair(10, moved), {40, revealed}, {25, nullptr}}) {
    rd_bookmark(scene.view, 0, 0);
    EXPECT_EQ(find(x, 48 - 25), element) << x;
  }
}

// What was hidden in the picture is found once it is painted, and what is in the picture as soon as it is there again.
TEST_F(Locate, findsWhatThePictureShows) {
  const uint32_t id = scene.nextId;
  RDElement* const e = scene.square(red, 5, 5, 20);
  const auto hide = [&](bool on) { rd_selectElementIDsInView(scene.view, 1, &id, nullptr, on); };
  const auto finds = [&] {
    rd_bookmark(scene.view, 0, 0);
    const bool found = find(5, 15) == e;
    rd_bookmark(scene.view, 0, 1);
    return found;
  };
  for (const bool painted : {false, true}) {
    hide(false), scene.paint(), hide(true);
    EXPECT_FALSE(finds());
    if (painted) scene.paint();
    hide(false);
    EXPECT_EQ(finds(), !painted);
  }
  scene.paint();
  EXPECT_TRUE(finds());
}

TEST_F(Locate, passesOverWhatIsNotShown) {
  scene.element(rd_defineWFOnlyMatSymb(red, 1, 0), [](RDElement* e) {
    const double strip[] = {10, 10, 0, 50, 10, 0};
    rd_addLineStrip(e, 2, strip);
  });
  scene.paint();
  for (const bool wireframe : {true, false}) {
    if (!wireframe) rd_viewSmooth(scene.view, 0, 0);
    rd_bookmark(scene.view, 0, 0);
    EXPECT_EQ(find(30, 10) != nullptr, wireframe);
  }
}

TEST_F(Locate, givesTheSurfacePointAndNormal) {
  rd_viewSmooth(scene.view, 0, 0);
  RDElement* square = scene.square(red, 10, 10, 30);
  const double at[] = {25, 25};
  double point[3], normal[3];
  ASSERT_EQ(rdi_locateSurface(scene.view, square, at, 1, 1, point, normal, nullptr), 1);
  EXPECT_NEAR(point[0], 25, 0.01);
  EXPECT_NEAR(std::abs(normal[2]), 1, 1e-6);
  for (const double up : {1, -1}) {
    const double centre[] = {25, 25, 0}, given[] = {0, 0, up};
    RDElement* const disc = scene.element(nullptr, [&](RDElement* e) { rd_addCircle(e, centre, given, 9, 1); });
    ASSERT_EQ(rdi_locateSurface(scene.view, disc, at, 1, 1, point, normal, nullptr), 1);
    EXPECT_NEAR(normal[2], up, 1e-6);
  }
}

// Those of solids point outwards, also when these are mirrored; on curved faces they are those of the place.
TEST_F(Locate, givesNormalsOnOneSide) {
  const Vec3d x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}, foot{0, 0, -1.5}, head{0, 0, 1.5}, along{0, 0, 3}, middle;
  const double square[] = {-1, -1, -1.5, 1, -1, -1.5, 1, 1, -1.5, -1, 1, -1.5, -1, -1, -1.5};
  const double mirror[] = {-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
  const std::function<void(RDElement*)> solids[] = {
      [&](RDElement* e) { rd_addCone(e, &x.x, &y.x, &foot.x, &head.x, 1, 1, 1); },
      [&](RDElement* e) { rd_addSphere(e, &z.x, &x.x, &middle.x, 1.5, nullptr, nullptr); },
      [&](RDElement* e) {
        rd_beginSweepExtrude(e, &along.x, nullptr, 1, 1);
        rd_addLineStrip(e, 5, square);
        rd_endSweep(e);
      },
      [](RDElement* e) {  // a roof, z = x y / 4
        const double rows[][6] = {{-2, -2, 1, 2, -2, -1}, {-2, 2, -1, 2, 2, 1}};
        rd_beginBSplineSurface(e);
        rd_addBSplineSurface(e, 2, 2, 0, 0, 2, 2, 0, 0, nullptr, nullptr, 1);
        for (const double* row : rows) rd_addBSplineRow(e, row, nullptr, 0);
        rd_endBSplineSurface(e);
      }};
  rd_viewSmooth(scene.view, 0, 0);
  for (const auto& add : solids)
    for (const double angle : {0.3, 1.7, 4.0}) {
      const Vec3d eye{9 * std::cos(angle), 9 * std::sin(angle), 4}, ahead = -eye;
      rd_defineCamera(scene.view, &eye.x, &ahead.x, &z.x, -2.4, 2.4, -1.8, 1.8, 1, 60, length(eye), 1);
      RDElement* const e = scene.element(rd_defineMatSymb(red, red, 1, 0), add);
      for (const bool mirrored : {false, true}) {
        rdi_pushTransClip(scene.view, 0, mirrored ? mirror : nullptr, 0, nullptr);
        int found = 0;
        for (int i = 0; i < 64; ++i) {
          const double at[] = {i % 8 * 8 + 3.5, i / 8 * 6 + 3.5};
          Vec3d p, n;
          if (!rdi_locateSurface(scene.view, e, at, 0.5, 1, &p.x, &n.x, nullptr)) continue;
          const Vec3d own{mirrored ? p.y / 4 : -p.y / 4, mirrored ? p.x / 4 : -p.x / 4, 1};
          const bool roof = &add == std::end(solids) - 1;
          EXPECT_GT(roof ? dot(n, normalized(own)) : dot(n, p), roof ? 0.99 : 0) << &add - solids << ' ' << angle << i;
          EXPECT_GT(roof ? 1 : dot(n, normalized(eye - p)), -0.3) << &add - solids << ' ' << angle << i;
          ++found;
        }
        EXPECT_GT(found, 12);
        rd_popTransClip(scene.view);
      }
    }
}

// The ends of a cone have different numbers of corners, and a clip may have cut it.
TEST_F(Locate, givesTheNormalsOfThePlaceOnCones) {
  const Vec3d x{1, 0, 0}, y{0, 1, 0}, foot{0, 0, -1}, head{0, 0, 1}, up{0, 0, 1}, eye{3, 2, 4}, ahead = -eye;
  const Definition below{{{0.2, 0.1, -1, -0.4}}};
  rd_viewSmooth(scene.view, 0, 0);
  rd_defineCamera(scene.view, &eye.x, &ahead.x, &up.x, -2, 2, -1.5, 1.5, 1, 60, length(eye), 1);
  for (const double radius : {1.0, 0.4, 1.6})
    for (const bool cut : {false, true}) {
      RDElement* const cone = scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) {
        rd_addCone(e, &x.x, &y.x, &foot.x, &head.x, 1, radius, 0);
      });
      rdi_pushTransClip(scene.view, 0, nullptr, 0, cut ? below.host() : nullptr);
      int found = 0;
      for (int i = 0; i < 768; ++i) {
        const double at[] = {i % 32 * 2 + 0.5, i / 32 * 2 + 0.5};
        Vec3d p, n;
        if (!rdi_locateSurface(scene.view, cone, at, 0.5, 1, &p.x, &n.x, nullptr)) continue;
        const Vec3d own = normalized(Vec3d{p.x, p.y, std::hypot(p.x, p.y) * (1 - radius) / 2});
        EXPECT_LT(length(n - own), 0.02) << radius << (cut ? " cut " : " ") << at[0] << ' ' << at[1];
        ++found;
      }
      EXPECT_GT(found, 50);
      rd_popTransClip(scene.view);
    }
}

// In a clip only the faces are cut that can still win.
TEST_F(Locate, findsTheSameFaceThroughAClipThatLeavesIt) {
  const Vec3d up{0, 1, 0}, eye{0, 0, 50}, ahead{0, 0, -1};
  std::vector<char> buffer(sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane));
  auto* const half = reinterpret_cast<ClipDefinitionPiece*>(buffer.data());
  half->count = 1, half->planes[0] = {{-1, 0, 0}, -15, 0};
  std::mt19937 random(5);
  const auto place = [&](double size) { return std::uniform_real_distribution(-size, size)(random); };
  RDElement* const faces = scene.element(rd_defineMatSymb(red, red, 3, 0), [&](RDElement* e) {
    for (int i = 0; i < 300; ++i) {
      const double x = place(18), y = place(14), z = place(9);
      double corners[12];
      for (size_t k = 0; k < 12; ++k) corners[k] = (k % 3 == 0 ? x : k % 3 == 1 ? y : z) + place(6);
      i % 2 ? rd_addShape(e, 3, corners, 1) : rd_addQuadMesh(e, 2, 4, corners, nullptr, nullptr);
    }
  });
  for (const int32_t perspective : {0, 1})
    for (const int32_t display : {0, 1, 2}) {  // smooth, with wide edges, wireframe
      display == 2 ? rd_viewWireframe(scene.view, 0, 0) : rd_viewSmooth(scene.view, 0, uint32_t(display));
      rd_defineCamera(scene.view, &eye.x, &ahead.x, &up.x, -20, 20, -15, 15, 10, 90, 50, perspective);
      for (int i = 0; i < 200; ++i) {
        const double at[] = {20 + place(20), 24 + place(24)}, radius = i % 3;
        Vec3d free, cut, normals[2];
        const int32_t found = rdi_locateSurface(scene.view, faces, at, radius, 1, &free.x, &normals[0].x, nullptr);
        rdi_pushTransClip(scene.view, 0, nullptr, 0, half);
        ASSERT_EQ(rdi_locateSurface(scene.view, faces, at, radius, 1, &cut.x, &normals[1].x, nullptr), found);
        rd_popTransClip(scene.view);
        ASSERT_LT(length(free - cut), 1e-3) << perspective << display << ' ' << at[0] << ' ' << at[1];
        ASSERT_LT(length(normals[0] - normals[1]), 1e-3) << perspective << display << ' ' << at[0] << ' ' << at[1];
      }
    }
}

TEST_F(Locate, waitsForOpenFrames) {
  RDElement* square = scene.square(red, 5, 5, 20);
  const double at[] = {5, 10};
  rd_bookmark(scene.view, 0, 0);
  rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1);
  EXPECT_EQ(find(5, 10), nullptr);
  EXPECT_EQ(rdi_locateElement(scene.view, square, at, 3, 1, nullptr, nullptr), 0);
  rdi_endPaint(scene.view);
  EXPECT_EQ(rdi_locateElement(scene.view, square, at, 3, 1, nullptr, nullptr), 1);
}

TEST_F(Locate, leavesTheOpenFrameOfAnotherViewAlone) {
  Scene other;
  other.square(red, 5, 5, 20);
  other.paint();
  rd_bookmark(other.view, 0, 0);
  RDElement* square = scene.makeSquare(blue, 5, 5);
  rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1);
  const double point[] = {5, 10};
  EXPECT_NE(rd_locate(other.view, point, 2, 0, nullptr, nullptr), nullptr);
  rdi_displayElement(scene.view, square);
  rdi_endPaint(scene.view);
  EXPECT_EQ(scene.at(10, 10), seenBlue);
  EXPECT_EQ(other.at(10, 10), seenRed);
}

}  // namespace
