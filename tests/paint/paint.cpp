#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "base/restore.h"
#include "tests/view/scene.h"
#include "view/view.h"

namespace {

constexpr int32_t restart = 1, goOn = 0;

TEST(Paint, ShowsTheElementsAndLaterOnlyNewOnes) {
  Scene scene;
  scene.square(red, 5, 5);
  EXPECT_EQ(rd_needsPaint(scene.view), 1);
  ASSERT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, restart), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  EXPECT_EQ(scene.at(30, 10), seenWhite);
  EXPECT_EQ(rd_needsPaint(scene.view), 0);

  // What the host writes over the first square stays: only the second one is drawn.
  const uint32_t patch = 0x123456;
  rd_copyBGRAToHeal(scene.view, 10, 10, 4, 1, 1, &patch, 1);
  scene.square(blue, 25, 5);
  EXPECT_EQ(rd_needsPaint(scene.view), 1);
  ASSERT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, goOn), 0);
  EXPECT_EQ(scene.at(30, 10), seenBlue);
  EXPECT_EQ(scene.at(10, 10), patch);
  ASSERT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, restart), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
}

// Wherever a paint that goes on would come too late, the picture is begun anew: in sorted lists, for what was assigned
// again, and behind something transparent.
TEST(Paint, ShowsWhatWasAssignedInFrontOfItsPlace) {
  for (const bool sorted : {false, true}) {
    Scene scene;
    const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, near[] = {0, 0, 10};
    rd_defineFrustum2d(scene.view, p0, p1, p2, near);
    rd_setDispListAttributes(scene.view, sorted);
    scene.square(halfRed, 5, 5, 20, 5);
    RDElement* grows = scene.square(green, 30, 5, 10, 5);
    const auto same = [&] {
      EXPECT_EQ(rd_needsPaint(scene.view), 1) << sorted;
      rd_paint(scene.view, 9, nullptr, nullptr, goOn);
      rd_paintLast(scene.view, 9, nullptr, nullptr);
      EXPECT_EQ(rd_needsPaint(scene.view), 0);
      const Picture once = scene.picture();
      rd_paintFrame(scene.view, 9, nullptr, nullptr);
      EXPECT_TRUE(samePicture(scene.picture(), once, 2)) << sorted;
    };
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    scene.square(blue, 10, 10, 20, 1);
    same();
    const double more[] = {50, 5, 5, 60, 5, 5, 60, 30, 5, 50, 30, 5};
    rd_expandElement(grows, nullptr);
    rd_addShape(grows, 4, more, 1);
    rd_endElement(grows);
    rd_assignElementToView(scene.view, grows, 0);
    same();
  }
}

// What was painted already around or over new elements must not be missing, nor come twice.
TEST(Paint, ShowsNewElementsAmongWhatIsThere) {
  enum Viewlet { None, Opaque, SeenThrough, BehindParent };
  const struct {
    const char* what;
    Viewlet viewlet;
    bool sorted = false;   // with something transparent that still waits
    bool stopped = false;  // between new elements of the view
  } cases[] = {{"sorted", None, true},
               {"opaque", Opaque},
               {"seen through", SeenThrough},
               {"behind", BehindParent},
               {"stopped", Opaque, false, true}};
  for (const auto& [what, kind, sorted, stopped] : cases) {
    Scene scene;
    look(scene.view, 0);
    rd_setDispListAttributes(scene.view, sorted);
    scene.square(sorted ? halfRed : red, 2, 30, 15);
    RDView* const viewlet = kind == None ? nullptr : rd_createView();
    look(viewlet, 0);
    if (viewlet) {
      rd_assignElementToView(viewlet, scene.makeSquare(stopped ? red : halfRed, 20, 10, 20), 0);
      const double place[] = {40, 20, 0};
      const float paper[] = {0, 1, 1};
      rd_setDispListAttributes(viewlet, kind == BehindParent ? 0x100 : 0);
      ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, place, 30, 20, nullptr, kind == SeenThrough ? nullptr : paper),
                0);
    }
    scene.paint();
    if (!sorted) rd_paintLast(scene.view, 9, nullptr, nullptr);

    scene.square(green, 20, 15, 15, -1);
    scene.square(blue, 50, 35, 8, -1);
    if (stopped) {
      EXPECT_EQ(rd_timedPaint(scene.view, 9, nullptr, nullptr, goOn, 0), 100);
      rd_paintLast(scene.view, 9, nullptr, nullptr);
    } else if (viewlet) {
      rd_assignElementToView(viewlet, scene.makeSquare(green, -5, 30, 15), 0);
    }
    while (rd_needsPaint(scene.view)) ASSERT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, goOn), 0);
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    const Picture step = scene.picture();
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    EXPECT_TRUE(samePicture(scene.picture(), step, 2)) << what;
  }
}

TEST(Paint, IsDoneWithWhatCannotBeSeen) {
  Scene scene;
  look(scene.view, 0);
  RDElement* const far = scene.square(red, 500, 500);
  scene.square(red, 10, 10);
  scene.paint();
  const double more[] = {505, 505, 0, 510, 510, 0};
  rd_expandElement(far, nullptr);
  rd_addLineStrip(far, 2, more);
  rd_endElement(far);
  rd_assignElementToView(scene.view, far, 0);
  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, goOn), 0);
  EXPECT_EQ(rd_needsPaint(scene.view), 0);
}

TEST(Paint, LeavesTransparentElementsForTheLastPasses) {
  Scene scene;
  scene.square(halfRed, 5, 5);
  scene.square(blue, 25, 5);
  rd_paint(scene.view, 9, nullptr, nullptr, restart);
  EXPECT_EQ(scene.at(10, 10), seenWhite);
  EXPECT_EQ(rd_paintLast(scene.view, 9, nullptr, nullptr), 0);
  const uint32_t mixed = scene.at(10, 10);
  EXPECT_GT(mixed >> 16, 0xF0u);
  EXPECT_NEAR(mixed & 0xFF, 0x80, 0x18);
  EXPECT_EQ(scene.at(30, 10), seenBlue);

  rd_paint(scene.view, 2, nullptr, nullptr, restart);  // a dynamic frame has no later
  EXPECT_EQ(scene.at(10, 10), mixed);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(10, 10), mixed);
}

TEST(Paint, StopsAtItsTimeLimitAndGoesOnFromThere) {
  Scene scene;
  for (int i = 0; i < 3; ++i) scene.square(red, 2 + 15 * i, 5);
  EXPECT_EQ(rd_timedPaint(scene.view, 9, nullptr, nullptr, restart, 0), 100);
  EXPECT_EQ(scene.picture().count(seenRed) / 100, 1u);
  EXPECT_EQ(rd_needsPaint(scene.view), 1);
  EXPECT_EQ(rd_timedPaint(scene.view, 9, nullptr, nullptr, goOn, 0), 100);
  EXPECT_EQ(scene.at(20, 10), seenRed);
  EXPECT_EQ(scene.at(35, 10), seenWhite);
  // A limit far ahead lies ahead, however many ticks that are.
  EXPECT_EQ(rd_timedPaint(scene.view, 9, nullptr, nullptr, goOn, 3'000'000), 0);
  EXPECT_EQ(scene.at(35, 10), seenRed);
  EXPECT_EQ(rd_needsPaint(scene.view), 0);
}

TEST(Paint, KeepsTransparentElementsOverAStop) {
  Scene scene;
  scene.square(halfRed, 2, 5);
  scene.square(halfRed, 17, 5);
  scene.square(blue, 32, 5);
  scene.square(blue, 47, 5);
  EXPECT_EQ(rd_timedPaint(scene.view, 2, nullptr, nullptr, restart, 0), 100);
  EXPECT_EQ(rd_timedPaint(scene.view, 2, nullptr, nullptr, goOn, 0), 100);
  EXPECT_EQ(rd_timedPaint(scene.view, 2, nullptr, nullptr, goOn, 0), 100);
  EXPECT_EQ(rd_paint(scene.view, 2, nullptr, nullptr, goOn), 0);
  EXPECT_NE(scene.at(7, 10), seenWhite);
  EXPECT_EQ(scene.at(7, 10), scene.at(22, 10));
  EXPECT_EQ(scene.at(52, 10), seenBlue);
}

TEST(Paint, AsksTheHostAndHeedsItsAnswer) {
  static int asked;
  asked = 0;
  Scene scene;
  scene.square(red, 5, 5);
  addElement<SlowGeometry>(scene);
  addElement<SlowGeometry>(scene);
  scene.square(red, 25, 5);
  EXPECT_EQ(rd_paintCB(scene.view, 9, nullptr, nullptr, restart, nullptr), 0);
  EXPECT_EQ(rd_paintCB(scene.view, 9, nullptr, nullptr, restart, []() -> int32_t { return ++asked, 0; }), 0);
  EXPECT_EQ(asked, 2);
  asked = 0;
  EXPECT_EQ(rd_paintCB(scene.view, 9, nullptr, nullptr, restart, []() -> int32_t { return ++asked, 1; }), 100);
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(rd_needsPaint(scene.view), 1);
  EXPECT_EQ(scene.at(30, 10), seenWhite);
}

TEST(Paint, GivesNoLayerToWhatTheHostAddsMeanwhile) {
  static Scene* open;
  Scene scene;
  open = &scene;
  look(scene.view, 0);
  scene.square(blue, 20, 20);
  rd_projectDepth(scene.view, -0.5);
  addElement<SlowGeometry>(scene);
  rd_projectDepth(scene.view, 0);
  scene.square(green, 40, 20);
  rd_paintCB(scene.view, 9, nullptr, nullptr, restart, []() -> int32_t { return open->square(red, 20, 20, 10, 5), 0; });
  scene.paint();
  EXPECT_EQ(scene.at(25, 22), seenRed);
}

// Also while another place is painted than that which it is for.
TEST(Paint, LaysWhatTheHostAddsMeanwhileIntoTheLayerThatItAsksFor) {
  static Scene* open;
  Scene scene;
  open = &scene;
  look(scene.view, 0);
  scene.square(blue, 20, 20, 10, 5);
  RDView* const viewlet = rd_createView();
  const double place[] = {50, 10, 0};
  look(viewlet, 0);
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, place, 10, 10, nullptr, nullptr), 0);
  {
    const Restore inside(scene.view, viewlet);
    addElement<SlowGeometry>(scene), scene.square(green, 40, 20);
  }
  rd_paintCB(scene.view, 9, nullptr, nullptr, restart, []() -> int32_t {
    rd_projectDepth(open->view, 0.5);
    open->square(red, 20, 20);
    rd_projectDepth(open->view, 0);
    return 0;
  });
  scene.paint();
  EXPECT_EQ(scene.at(25, 22), seenRed);
}

// In a part, in the pictures of a movement, and in a viewlet.
TEST(Paint, IsAsBeforeAfterACallbackThrew) {
  static int calls;  // until it throws
  const double poles[] = {5, 5, 0, 60, 290, 0, 130, -150, 0, 195, 145, 0}, place[] = {150, 40, 0};
  const double origin[] = {60, 50}, size[] = {60, 50};
  Scene scene(200, 150);
  RDView* const viewlet = rd_createView();
  look(viewlet, 80, 50), rd_viewWireframe(viewlet, 0, 0);
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, place, 40, 30, nullptr, nullptr), 0);
  addElement<SlowGeometry>(scene), scene.square(red, 90, 60);
  scene.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addBezier(e, 4, 3, poles, nullptr, 0); });
  {
    const Restore inside(scene.view, viewlet);
    addElement<SlowGeometry>(scene), scene.square(blue, 110, 80);
  }
  const Picture whole = scene.paint();
  const auto breakOff = [&](int call, uint32_t flags, bool isPart) {
    const auto ask = []() -> int32_t { return --calls ? 0 : throw 1; };
    calls = call;
    EXPECT_THROW(rd_paintCB(scene.view, flags, isPart ? origin : nullptr, isPart ? size : nullptr, restart, ask), int);
  };
  for (const auto& [call, flags, isPart] : {std::tuple(1, 9u, true), {1, 3u, false}, {2, 9u, false}}) {
    for (int i = 0; i < 5; ++i) breakOff(call, flags, isPart);
    scene.square(red, 92, 62, 4);  // seen only if it comes into the viewlet
    EXPECT_TRUE(samePicture(scene.paint(), whole)) << call << ' ' << flags << ' ' << isPart;
  }
  breakOff(1, 9, false);  // and the view may go
}

TEST(Paint, KeepsToTheRectangle) {
  Scene scene;
  const double origin[] = {10, 10}, size[] = {20, 8};
  EXPECT_EQ(rd_paint(scene.view, 9, origin, size, restart), 12) << "there is no frame yet to paint a part of";
  scene.paint();
  scene.square(red, 0, 0, 60);
  EXPECT_EQ(rd_paint(scene.view, 9, origin, size, restart), 0);
  const Picture picture = scene.picture();
  EXPECT_EQ(picture.at(10, 10), seenRed);
  EXPECT_EQ(picture.at(29, 17), seenRed);
  EXPECT_EQ(picture.at(9, 10), seenWhite);
  EXPECT_EQ(picture.at(30, 10), seenWhite);
  EXPECT_EQ(picture.at(10, 18), seenWhite);
}

TEST(Paint, CutsRectanglesAtTheBorderOfTheView) {
  const double corner[] = {20, 10}, extent[] = {40, 30};
  const float paper[] = {1, 1, 1}, blank[] = {1, 0, 0};
  const struct {
    double origin[2], size[2];
    Rect seen;
  } cases[] = {{{25, 15}, {10, 5}, {25, 15, 10, 5}},
               {{10, 5}, {15, 10}, {20, 10, 5, 5}},
               {{55, 35}, {20, 20}, {55, 35, 5, 5}},
               {{0, 0}, {64, 48}, {20, 10, 40, 30}}};
  const double beside[] = {-20, 0}, size[] = {30, 48};
  Scene scene;
  for (const auto& part : cases) {
    rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, extent, paper);
    rd_viewSmooth(scene.view, 0, 1);  // a part takes in what lies around it, for its edges
    scene.paint();
    rd_defineBGColor(scene.view, blank);
    EXPECT_EQ(rd_blankArea(scene.view, 9, beside, size), 0);
    EXPECT_EQ(rd_paintFrame(scene.view, 9, beside, size), 0);
    EXPECT_EQ(scene.picture().count(seenRed), 0u);
    EXPECT_EQ(rd_blankArea(scene.view, 9, part.origin, part.size), 0);
    const Picture picture = scene.picture();
    const Rect& seen = part.seen;
    EXPECT_EQ(picture.count(seenRed), size_t(seen.w * seen.h));
    EXPECT_EQ(picture.at(seen.x, seen.y), seenRed);
    EXPECT_EQ(picture.at(seen.x + seen.w - 1, seen.y + seen.h - 1), seenRed);
  }
}

TEST(Paint, PartsComeOutAsInTheWhole) {
  Scene scene;
  const double ends[] = {-20.3, 3.1, 0, 70.9, 41.7, 0};
  scene.element(rd_defineMatSymb(red, red, 6, 0xF0F0F0F0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  const double centre[] = {34, 22, 0}, up[] = {0, 0, 1};
  scene.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addCircle(e, centre, up, 12, 0); });
  scene.square(blue, 12.4, 8.8, 21.3);
  const Picture whole = scene.paint();
  const double origin[] = {15, 12}, size[] = {30, 17};
  ASSERT_EQ(rd_paint(scene.view, 9, origin, size, restart), 0);
  EXPECT_TRUE(samePicture(scene.picture(), whole));
}

// Wherever a line goes on hidden, a part of the picture that ends before it has the same pixels.
TEST(Paint, PartsOfLinesThatGoOnHiddenComeOutAsInTheWhole) {
  BoundView view(200, 100);
  const double eye[] = {0, 0, 0}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0}, origin[] = {0, 0}, size[] = {100, 100};
  rd_defineCamera(view.view, eye, ahead, up, -100, 100, -50, 50, 1, 1000, 500, 0);
  rd_viewRasterHLine(view.view, 0, 0);
  const double wall[] = {50, -45, -100, 95, -45, -100, 95, 45, -100, 50, 45, -100};
  view.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, wall, 1); });
  std::mt19937 random(1);
  std::uniform_real_distribution<double> aside(-40, 40);
  size_t different = 0;
  for (int i = 0; i < 800; ++i) {
    const double ends[] = {aside(random) - 60, aside(random), -300, 80, aside(random), -300};
    RDElement* const line =
        view.element(rd_defineMatSymb(red, 0, i % 2 ? 5 : 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
    const Picture whole = view.paint();
    rd_paint(view.view, 9, origin, size, restart);
    different += view.picture().differences(whole);
    rd_deleteElement(line);
  }
  EXPECT_EQ(different, 0u);
}

TEST(Paint, BlanksAndWhitesOut) {
  Scene scene;
  scene.square(red, 5, 5);
  const double strip[] = {3, 40, 0, 60, 11, 0, 40, 45, 0}, point[] = {50, 8, 0};
  for (const int32_t width : {1, 5})
    scene.element(rd_defineMatSymb(blue, blue, width, 0), [&](RDElement* e) {
      rd_addLineStrip(e, 3, strip);
      rd_addPoints(e, 1, point, nullptr);
    });
  const uint8_t hatch[] = {255, 0, 0, 0};
  rd_defineTexture(7, nullptr, 2, 2, 1, 5, hatch);
  rd_setFillTexture(7, 7, nullptr);
  const double area[] = {20, 20, 0, 50, 25, 0, 30, 38, 0};
  scene.element(rd_defineMatSymbExt(red, blue, 1, 0, 0, 0, 0, 7, 0), [&](RDElement* e) { rd_addShape(e, 3, area, 1); });
  if (!rd_isContextAccelerated(scene.view))  // whose lines of the world have borders of their own
    scene.element(rd_defineMatSymbExt(red, 0, 0, 0, 3, 3, 0, 0, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 3, strip); });
  double curtain[3 * 2 * 41];
  for (int i = 0; i < 2 * 41; ++i) {
    const double along = i % 41, p[] = {2 + along * 0.6, 30 + 12 * (i / 41) + std::sin(along * 0.9), 0};
    std::copy_n(p, 3, curtain + 3 * i);
  }
  scene.element(rd_defineMatSymb(blue, 0xFF000000, 1, 0),
                [&](RDElement* e) { rd_addQuadMesh(e, 41, 2 * 41, curtain, nullptr, nullptr); });
  const uint32_t sign[] = {0xFFFF0000, 0x80FF0000, 0, 0xFFFF0000};
  rd_defineIcon(8, nullptr, 2, 2, 1, 0, sign);
  scene.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addIcon(e, 8, 0, point, nullptr); });
  scene.paint();
  EXPECT_EQ(rd_whiteOut(scene.view, 9), 0);
  rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.picture().count(seenWhite), 64u * 48u) << "smooth lines and clear icons leave no trace";
  scene.paint();
  EXPECT_EQ(scene.at(10, 10), seenRed);
  EXPECT_EQ(rd_blankArea(scene.view, 9, nullptr, nullptr), 0);
  EXPECT_EQ(scene.picture().count(seenWhite), 64u * 48u);
}

TEST(Paint, BlankingBesideTheViewLeavesNewElementsToTheNextPaint) {
  const double beside[] = {200, 200}, size[] = {4, 4};
  Scene scene;
  scene.square(red, 5, 5);
  scene.paint();
  scene.square(blue, 25, 5);
  EXPECT_EQ(rd_blankArea(scene.view, 9, beside, size), 0);
  EXPECT_EQ(rd_needsPaint(scene.view), 1);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  EXPECT_EQ(scene.at(30, 10), seenBlue);
}

TEST(Paint, WhiteOutsLeaveNothingOfLinesAtSeveralDepths) {
  Scene scene;
  for (const double z : {0.0, 1.0}) {
    const double line[] = {3, 5 + 9 * z, z, 60, 20 + 9 * z, z};
    scene.element(rd_defineMatSymb(blue, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  }
  scene.paint();
  rd_whiteOut(scene.view, 9);
  EXPECT_EQ(scene.picture().count(seenWhite), 64u * 48u);
}

// What has one is divided and stroked in its own way.
TEST(Paint, WhiteOutsLeaveNothingOfTextures) {
  std::vector<uint32_t> texels(64, 0xFF804020);
  rd_defineTexture(21, nullptr, 8, 8, 0, 0, texels.data());
  for (size_t i = 0; i < texels.size(); i += 2) texels[i] = 0;
  rd_defineTexture(22, nullptr, 8, 8, 1, 0, texels.data());
  rd_defineFullRenderMaterial(21, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "", 0);
  rd_setRenderTexture(21, 21, 1, nullptr, 0, 0), rd_setLineTexture(21, 21), rd_setLineTexture(22, 22);
  const double up[] = {0, 0, 1}, side[] = {1, 0, 0}, middle[] = {32.3, 24.2, 0};
  const double corners[] = {10, 10, 0, 50, 10, 0, 50, 40, 0, 10, 40, 0};
  const struct {
    const char* name;
    int32_t width, texture, material;
    std::function<void(RDElement*)> add;
  } cases[] = {{"ball", 1, 0, 21, [&](RDElement* e) { rd_addSphere(e, up, side, middle, 20, nullptr, nullptr); }},
               {"circle", 1, 21, 0, [&](RDElement* e) { rd_addCircle(e, middle, up, 20, 0); }},
               {"outline", 8, 22, 0, [&](RDElement* e) { rd_addShape(e, 4, corners, 1); }}};
  for (const auto& [name, width, texture, material, add] : cases) {
    Scene scene;
    material ? rd_viewSmooth(scene.view, 0, 12) : rd_viewWireframe(scene.view, 0, 0);
    scene.element(rd_defineFullMatSymb(red, green, width, 0, 0, 0, 1, nullptr, texture, material), add);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    EXPECT_LT(scene.picture().count(seenWhite), 3000u) << name;
    rd_whiteOut(scene.view, 9);
    EXPECT_EQ(scene.picture().count(seenWhite), 64u * 48u) << name;
  }
}

// Wherever glass was assigned, it shows through what lies before it, also where less than a unit is between them.
TEST(Paint, GlassOfPlansIsSeenFromBothSides) {
  for (const bool below : {false, true}) {
    const double left = below ? 64 : 0, right = 64 - left, back = below ? 10 : -10;
    const double p0[] = {left, 0, back}, p1[] = {right, 0, back}, p2[] = {left, 48, back}, near[] = {left, 0, -back};
    const auto painted = [&](std::initializer_list<double> depths) {
      Scene scene;
      rd_defineFrustum2d(scene.view, p0, p1, p2, near);
      for (const double z : depths) scene.square(z > 0 ? halfRed : 0x8000FF00, 20, 20, 20, z);
      rd_paintFrame(scene.view, 9, nullptr, nullptr);
      return scene.picture();
    };
    const Picture both = painted({0, 0.5});
    EXPECT_TRUE(samePicture(painted({0.5, 0}), both, 0)) << below;
    EXPECT_GT(both.differences(painted({below ? 0 : 0.5})), 300u) << below;
  }
}

// List attribute 0x200: later elements cover earlier ones, wherever they lie.
TEST(Paint, WithoutDepthElementsLieInTheirOrder) {
  for (const uint32_t attributes : {0, 0x200}) {
    Scene scene;
    const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, near[] = {0, 0, 10};
    rd_defineFrustum2d(scene.view, p0, p1, p2, near);
    rd_setDispListAttributes(scene.view, attributes);
    scene.square(red, 5, 5, 20, 5);
    scene.square(green, 10, 10, 20, 1);
    EXPECT_EQ(scene.paint().at(20, 48 - 20), attributes ? seenGreen : seenRed);
  }
}

TEST(Paint, MeteredPaintsLeaveTheViewportAlone) {
  Scene scene(100, 80);
  rd_viewSmooth(scene.view, 0, 0);
  RDElement* const square = scene.square(red, 50, 50, 20);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(rdi_beginPaintMetered(scene.view), 0);
    EXPECT_EQ(scene.view->renderState.viewport, (Rect{0, 0, 25, 20}));
    rdi_displayElement(scene.view, square);
    EXPECT_EQ(rdi_endPaint(scene.view), 0);
  }
  float logAverage, white;
  EXPECT_EQ(rd_getLuminanceValues(scene.view, &logAverage, &white), 1) << "that is what they are for";
  rd_viewWireframe(scene.view, 0, 0);
  scene.paint();
  EXPECT_EQ(scene.at(60, 60), seenRed);
  EXPECT_EQ(scene.at(20, 20), seenWhite);
  // A page shows nothing of them.
  const float paper[] = {1, 1, 1};
  const HDC page = rdw_memoryDC(100, 80, 24, 1);
  rd_assignPlotDC(scene.view, page, 100, 80, 100, 80, 1, paper);
  EXPECT_EQ(rdi_beginPaintMetered(scene.view), 0);
  rdi_displayElement(scene.view, square);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
}

// What is open was begun for the old size.
TEST(Paint, WindowsMayGrowInAMeteredPaint) {
  Scene scene(32, 32);
  rd_viewSmooth(scene.view, 0, 0);
  RDElement* const square = scene.square(red, 40, 40, 20);
  EXPECT_EQ(rdi_beginPaintMetered(scene.view), 0);
  rdi_displayElement(scene.view, square);
  const double size[] = {64, 96};
  rd_assignDC(scene.view, rdw_dc(scene.window), size, nullptr, nullptr, nullptr);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  EXPECT_EQ(scene.view->renderState.viewport, (Rect{0, 0, 64, 96}));
  EXPECT_EQ(rd_paintFrame(scene.view, 9, nullptr, nullptr), 0);
}

// Remembers what was asked of the paint that it is drawn in.
struct ModeProbe : RDGeom {
  static inline RDView* view;
  static inline uint32_t seen;
  void draw(RDDrawContext&) override { seen = view->asked; }
  GeomCode classify(GeomByType&) override { return GeomCode::Points; }
  void releaseStorage(GenericPool& pool) override { pool.free(this); }
};

TEST(Paint, SetsTheModeOfEachEntry) {
  Scene scene;
  RDView* const view = ModeProbe::view = scene.view;
  addElement<ModeProbe>(scene);
  const auto modeOf = [](int32_t status) {
    EXPECT_EQ(status, 0);
    return std::exchange(ModeProbe::seen, 0u);
  };
  EXPECT_EQ(modeOf(rd_paint(view, 9, nullptr, nullptr, 1)), 0x3u);
  EXPECT_EQ(modeOf(rd_paint(view, 2, nullptr, nullptr, 1)), 0x3u) << "a dynamic frame";
  rd_bookmark(view, 0, 0);
  EXPECT_EQ(modeOf(rd_paint(view, 9, nullptr, nullptr, 0)), 0x2u);
  EXPECT_EQ(modeOf(rd_paintFrame(view, 9, nullptr, nullptr)), 0xBu);
  EXPECT_EQ(modeOf(rd_whiteOut(view, 9)), 0x102u);
  EXPECT_EQ(modeOf(rd_blankArea(view, 9, nullptr, nullptr)), 0u) << "nothing is drawn";
  EXPECT_EQ(modeOf(rd_paintLast(view, 9, nullptr, nullptr)), 0u);
  ASSERT_EQ(rd_assignPlot(view, 64, 48, 0, 0, 0, 0, 0, 0, 1, 64, 48, nullptr), 0);
  EXPECT_EQ(modeOf(rd_plotTile(view, 0, nullptr, nullptr)), 0x43u);
  EXPECT_EQ(modeOf(rd_paintExportPlot2(view, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr)),
            0x8003u);
  EXPECT_EQ(view->asked, 0u);
}

// Most of it is cleared when somebody looks, and nothing is painted beside it.
TEST(Paint, ShowsAllOfALargePage) {
  constexpr int height = 600000;
  const float white[] = {1, 1, 1}, blackPaper[] = {0, 0, 0};
  Scene scene;
  scene.square(red, 5, 5);
  scene.square(blue, 5, height - 15);
  scene.square(red, 60, 25);
  const auto part = [&](int top) {
    Picture picture{80, 40, std::vector<uint32_t>(80 * 40)};
    rd_copyHealToBGRA(scene.view, 0, top, 4 * 80, 80, 40, picture.pixels.data());
    return picture;
  };
  for (const float* paper : {white, blackPaper, white}) {
    ASSERT_EQ(rd_assignPlot(scene.view, 64, height, 0, 0, 0, 0, 0, 0, 1, 80, height, paper), 0);
    const uint32_t ground = paper[0] ? seenWhite : 0;
    for (int twice = 0; twice < 2; ++twice) {
      ASSERT_EQ(rd_paintFrame(scene.view, 9, nullptr, nullptr), 0);
      const Picture first = part(0), middle = part(height / 2), last = part(height - 40);
      EXPECT_EQ(first.at(10, 10), seenRed);
      EXPECT_EQ(first.at(62, 30), seenRed);
      EXPECT_EQ(first.count(ground), 80u * 40 - 100 - 40);
      EXPECT_EQ(middle.count(ground), 80u * 40);
      EXPECT_EQ(last.at(10, 30), seenBlue);
      EXPECT_EQ(last.count(ground), 80u * 40 - 100);
    }
  }
}

TEST(Paint, SaysWhatIsMissing) {
  Scene scene;
  RDView* const unbound = rd_createView();
  EXPECT_EQ(rd_paint(unbound, 9, nullptr, nullptr, restart), 14);
  EXPECT_EQ(rd_plotTile(unbound, 0, nullptr, nullptr), 14);
  EXPECT_EQ(rd_plotTile(scene.view, 0, nullptr, nullptr), 17);
  EXPECT_EQ(rdi_beginPaintPlot(scene.view, nullptr, nullptr), 17);
  EXPECT_EQ(rd_paint(scene.view, 4, nullptr, nullptr, restart), 12) << "neither a full nor a partial frame";
  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, restart), 0);
  rd_deleteView(unbound);
}

TEST(Paint, TracksTheDamagedRegion) {
  Scene scene;
  double origin[2], size[2];
  scene.paint();
  EXPECT_EQ(rd_haveRegion(scene.view, origin, size), 0);
  rd_accumulateRegion(scene.view, 1);
  scene.square(red, 20, 10);
  rd_paint(scene.view, 9, nullptr, nullptr, goOn);
  ASSERT_EQ(rd_haveRegion(scene.view, origin, size), 1);
  EXPECT_NEAR(origin[0], 18, 2);
  EXPECT_NEAR(origin[1], 8, 2);
  EXPECT_NEAR(size[0], 14, 3);
  EXPECT_EQ(scene.at(25, 15), seenRed) << "the region was presented";
  rd_accumulateRegion(scene.view, 0);
  EXPECT_EQ(rd_haveRegion(scene.view, nullptr, nullptr), 1);
  rd_accumulateRegion(scene.view, 1);
  EXPECT_EQ(rd_haveRegion(scene.view, origin, size), 0);
}

TEST(Paint, TracksTheGridThatTheHostDraws) {
  Scene scene;
  const double corner[] = {4, 2}, opposite[] = {20, 10};
  const float colour[] = {0, 1, 0};
  scene.paint();
  rd_windowGrid(scene.view, 0, corner, opposite, nullptr, nullptr);
  rd_accumulateRegion(scene.view, 1);
  rdi_beginPaint(scene.view, 9, nullptr, nullptr, goOn);
  rdi_displayGrid(scene.view, colour);
  rdi_endPaint(scene.view);
  EXPECT_EQ(scene.at(20, 7), seenGreen);
  EXPECT_EQ(rd_haveRegion(scene.view, nullptr, nullptr), 1);
}

TEST(Paint, TracksWhereTheSavedPictureCameBack) {
  Scene scene(200, 100);
  double origin[2], size[2];
  scene.paint();
  rd_copyBuffer(scene.view, 8, 4, nullptr, nullptr, 1);
  for (const double x : {100, 150}) {
    rd_accumulateRegion(scene.view, 1);
    rd_copyBuffer(scene.view, 4, 8, nullptr, nullptr, 1);
    rdi_beginPaint(scene.view, 9, nullptr, nullptr, goOn);
    rdi_displayElement(scene.view, scene.makeSquare(red, x, 20));
    rdi_endPaint(scene.view);
  }
  EXPECT_EQ(scene.at(105, 25), seenWhite) << "in the window, too";
  EXPECT_EQ(scene.at(155, 25), seenRed);
  ASSERT_EQ(rd_haveRegion(scene.view, origin, size), 1);
  const bool isExact = !deviceTolerance();  // devices count all that is copied
  EXPECT_TRUE(origin[0] > (isExact ? 60 : -1) && origin[0] <= 100) << origin[0];
  EXPECT_NEAR(origin[0] + size[0], isExact ? 160 : 200, 4);

  const uint32_t pixels[4] = {};
  rd_accumulateRegion(scene.view, 1);
  rd_copyBGRAToHeal(scene.view, 30, 40, 8, 2, 2, pixels, 0);
  ASSERT_EQ(rd_haveRegion(scene.view, origin, size), 1);
  EXPECT_NEAR(origin[0], 30, 1);
  EXPECT_NEAR(size[1], 2, 1);
}

// As in profiles whose heights are exaggerated, or the other way round.
TEST(Paint, WideLinesReachIntoViewsWhosePixelsAreNotSquare) {
  Scene scene(64, 48);
  const float dashes[] = {600, 1};
  rd_defineLineDashLengths(73, 1, dashes);
  for (const double x : {0.1, 10.0}) {
    const double origin[] = {0, 0, -10}, right[] = {64 * x, 0, -10}, up[] = {0, 48, -10}, front[] = {0, 0, 10};
    rd_defineFrustum(scene.view, origin, right, up, front, 1);
    const double above[] = {10 * x, 50, 0, 50 * x, 50, 0}, left[] = {-2 * x, 10, 0, -2 * x, 30, 0};
    for (const RDMatSymb* look :
         {rd_defineMatSymb(red, red, 12, 0), rd_defineMatSymbExt(red, 0, 12, 0, 0, 0, 0, 73, 0)}) {
      rd_resetMainList(scene.view);
      for (const double* line : {above, left}) scene.element(look, [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
      const Picture seen = scene.paint();
      EXPECT_EQ(seen.at(30, 1), seenRed) << x;
      EXPECT_EQ(seen.at(1, 28), seenRed) << x;
    }
  }
}

// From the middle of a box of tiles, the edges that they share run through the middle of the picture.
TEST(Paint, FacesOfManyElementsLeaveNoGapsInPerspective) {
  BoundView box(64, 48);
  constexpr double side = 1.07, middle[] = {54321.7, 777.77, 1.2}, up[] = {0, 0, 1};
  for (int k = 0; k < 3; ++k)
    for (const double wall : {-2, 2})
      for (int i = -2; i < 2; ++i)
        for (int j = -2; j < 2; ++j) {
          double corners[4][3];
          for (int c = 0; c < 4; ++c) {
            corners[c][k] = middle[k] + wall * side;
            corners[c][(k + 1) % 3] = middle[(k + 1) % 3] + (i + (c == 1 || c == 2)) * side;
            corners[c][(k + 2) % 3] = middle[(k + 2) % 3] + (j + c / 2) * side;
          }
          box.element(rd_defineMatSymb(0, 0x40A040, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners[0], 1); });
        }
  rd_viewSmooth(box.view, 0, 32);
  for (const double x : {0, 1, -1})
    for (const double y : {0, 1, -1}) {
      if (x == 0 && y == 0) continue;
      const double direction[] = {x, y, 0};
      rd_defineCamera(box.view, middle, direction, up, -0.02, 0.02, -0.015, 0.015, 0.02, 20, 0.02, 1);
      EXPECT_EQ(box.paint().count(0xFFFFFF), 0u) << x << " " << y;
    }
}

// Two triangles with an edge in common, each in an element that has its points from an origin of its own.
TEST(Paint, NeighboursLeaveNoGapsFromWhereverOneLooks) {
  BoundView scene(200, 200, 1, 0, 1);
  rd_viewSmooth(scene.view, 0, 32);
  std::mt19937 random;
  const auto any = [&](double width) { return width * (double(random()) / 0x1p32 - 0.5); };
  using Add = void (*)(RDElement*, const double*);
  const Add kinds[] = {[](RDElement* e, const double* p) { rd_addShape(e, 3, p, 1); },
                       [](RDElement* e, const double* p) { rd_addTriStrip(e, 3, p); },
                       [](RDElement* e, const double* p) {
                         const int32_t corners[] = {1, 2, 3};
                         rd_addIndexedPolys(e, 3, 3, corners, nullptr, nullptr, p, nullptr, nullptr, nullptr, 0);
                       }};
  for (const Add add : kinds)
    for (const double unit : {1, 30})
      for (int i = 0; i < 150; ++i) {
        const double east = i % 2 * 712345.6, north = i % 2 * 5e6;
        const double a[] = {east + any(4 * unit), north - 100 * unit, any(2 * unit)};
        const double b[] = {east + any(4 * unit), north + 100 * unit, any(2 * unit)};
        const double left[] = {east - 300 * unit, north, 0, a[0], a[1], a[2], b[0], b[1], b[2]};
        const double right[] = {east + 300 * unit, north, 0, b[0], b[1], b[2], a[0], a[1], a[2]};
        RDElement* tiles[2];
        for (int k = 0; k < 2; ++k)
          tiles[k] =
              scene.element(rd_defineMatSymb(0, 0x808080, 1, 0), [&](RDElement* e) { add(e, k ? right : left); });
        const double eye[] = {east + any(20 * unit), north + any(20 * unit), (20 + any(10)) * unit};
        const double down[] = {any(0.4), any(0.4), -1}, up[] = {any(1), 1, 0};
        rd_defineCamera(scene.view, eye, down, up, -0.5, 0.5, -0.5, 0.5, unit, 100 * unit, 1, 1);
        ASSERT_EQ(scene.paint().count(0xFF00FF), 0u) << unit << " " << i;
        for (RDElement* tile : tiles) rd_deleteElement(tile);
      }
}

}  // namespace
