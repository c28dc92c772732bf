#include <gtest/gtest.h>

#include <cmath>

#include "frame/window_context.h"
#include "tests/view/scene.h"
#include "view/view.h"

namespace {

constexpr double corner[] = {0, 0};

TEST(Binding, KeepsTheBuffersOfTheSameWindow) {
  Scene scene;
  scene.paint();
  const RDWindowContext* const window = scene.view->windowContext.get();
  const RDFrameBuffers* const buffers = window->frame.get();
  const double wider[] = {80, 48};
  rdw_place(scene.window, 0, 0, 80, 48);
  EXPECT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), wider, corner, wider, nullptr), 0);
  EXPECT_EQ(scene.view->windowContext.get(), window);
  EXPECT_EQ(window->frame.get(), buffers);
  EXPECT_EQ(window->width, 80);
  scene.square(red, 60, 10);
  scene.paint();
  EXPECT_EQ(scene.at(65, 15), seenRed) << "the view box follows the window";
}

// For what the host assigns next.
TEST(Binding, KeepsTheSymbologyAndTheClipOfTheHost) {
  Scene scene;
  const double right[] = {1, 0, 0, 20, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, wider[] = {80, 48};
  const double square[] = {5, 5, 0, 15, 5, 0, 15, 15, 0, 5, 15, 0};
  rd_matSymb(scene.view, 0, blue, blue, 1, 0);
  rd_defineTransClip(scene.view, 7, 0, right, 0, nullptr);
  rd_pushTransClip(scene.view, 7);
  rdw_place(scene.window, 0, 0, 80, 48);
  rd_assignDC(scene.view, rdw_dc(scene.window), wider, corner, wider, nullptr);
  RDElement* const e = rd_beginElement(scene.cache, scene.nextId++, nullptr);
  rd_addShape(e, 4, square, 1);
  rd_endElement(e);
  rd_assignElementToView(scene.view, e, 0);
  EXPECT_EQ(scene.paint().at(30, 10), seenBlue);
}

TEST(Binding, LayersOfAnEarlierTimeStay) {
  Scene scene;
  RDView* const early = rd_createView();
  rd_projectDepth(early, 0.3);
  rd_assignElementToView(early, scene.makeSquare(red, 5, 5, 10, -5), 0);
  rd_projectDepth(early, 0);
  rd_assignElementToView(early, scene.makeSquare(blue, 5, 5, 10, 5), 0);
  ASSERT_EQ(rd_assignDC(early, rdw_dc(scene.window), scene.size, corner, scene.size, nullptr), 0);
  look(early, 0);
  rd_viewWireframe(early, 0, 0);
  rd_paint(early, 9, nullptr, nullptr, 0);
  EXPECT_EQ(scene.at(10, 38), seenRed);
  rd_deleteView(early);
}

TEST(Binding, TakesAWindowForAPlotAndBack) {
  Scene scene;
  const HDC dc = rdw_dc(scene.window);
  scene.square(red, 5, 5);
  scene.paint();
  ASSERT_EQ(rd_assignPlotDC(scene.view, dc, 64, 48, 64, 48, 1, nullptr), 0);
  EXPECT_EQ(rd_plotTile(scene.view, 0, nullptr, nullptr), 0);
  ASSERT_EQ(rd_assignDC(scene.view, dc, scene.size, corner, scene.size, nullptr), 0);
  EXPECT_EQ(rd_plotTile(scene.view, 0, nullptr, nullptr), 17);
  EXPECT_EQ(rd_needsPaint(scene.view), 1) << "the window shows nothing yet";
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  rd_assignDC(scene.view, dc, scene.size, corner, scene.size, nullptr);
  EXPECT_EQ(rd_needsPaint(scene.view), 0) << "it is there already";
}

TEST(Binding, LeavesNothingToScrollInAWindowThatHasAnotherSize) {
  Scene scene;
  look(scene.view, 0);
  scene.paint();
  EXPECT_EQ(look(scene.view, 0), 0);
  const double larger[] = {128, 96};
  rdw_place(scene.window, 0, 0, 128, 96);
  rd_assignDC(scene.view, rdw_dc(scene.window), larger, corner, larger, nullptr);
  EXPECT_EQ(rd_isHealCurrent(scene.view), 0);
  for (const double x : {0, 5}) EXPECT_EQ(look(scene.view, x), 113) << "all has to be painted";
}

TEST(Binding, AViewThatWasAnIconSeesNoDeeperInALargerWindow) {
  Scene scene;
  const double tiny[] = {4, 3}, middle[] = {32, 24, 0};
  const float paper[] = {1, 1, 1};
  const HWND icon = rdw_create(0, 0, 4, 3);
  rd_assignDC(scene.view, rdw_dc(icon), tiny, corner, tiny, paper);
  look(scene.view, 0);
  scene.square(red, 5, 5, 10, 20);    // before the front, by less than a pixel of the icon
  scene.square(blue, 5, 20, 10, 10);  // on it
  const auto expectThat = [&](RDView* view, const char* who) {
    rd_paintFrame(view, 9, nullptr, nullptr);
    const Picture picture = scene.picture();
    EXPECT_EQ(picture.count(seenRed), 0u) << who;
    EXPECT_EQ(picture.count(seenBlue), 100u) << who;
  };
  RDView* const clone = rd_createView();
  rd_assignDC(clone, rdw_dc(scene.window), scene.size, corner, scene.size, paper);
  rd_cloneView(scene.view, clone);
  expectThat(clone, "a clone");
  rd_deleteView(clone);
  rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, scene.size, paper);
  expectThat(scene.view, "the view itself");

  rd_assignDC(scene.view, rdw_dc(icon), tiny, corner, tiny, paper);
  RDView* const viewlet = rd_createView();  // defined with the size of the last window
  look(viewlet, 0);
  rd_viewWireframe(viewlet, 0, 0);
  rd_assignElementToView(viewlet, scene.makeSquare(red, 5, 5, 10, 20), 0);
  rd_assignElementToView(viewlet, scene.makeSquare(blue, 5, 20, 10, 10), 0);
  rd_resetView(scene.view);
  rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, scene.size, paper);
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 64, 48, nullptr, nullptr), 0);
  expectThat(scene.view, "a viewlet");
  rd_deleteView(viewlet);
  rdw_destroy(icon);
}

TEST(Binding, CutsTheViewportAtTheWindow) {
  Scene scene;
  const double size[] = {800, 600}, origin[] = {100, 50}, extent[] = {900, 100};
  rd_assignDC(scene.view, rdw_dc(scene.window), size, origin, extent, nullptr);
  EXPECT_EQ(scene.view->renderState.viewport, (Rect{100, 50, 700, 100}));
  EXPECT_EQ(referenceWidth, 900);
}

TEST(Binding, ShowsInMemoryDeviceContexts) {
  const double size[] = {20, 10};
  const float paper[] = {0, 0, 1};
  for (const int bits : {24, 32}) {
    Scene scene(20, 10);
    const HDC memory = rdw_memoryDC(20, 10, bits, 0);
    EXPECT_EQ(rd_assignDC(scene.view, memory, size, corner, size, paper), 0);
    scene.square(red, 0, 0, 5);
    EXPECT_EQ(rd_paint(scene.view, 2, nullptr, nullptr, 1), 0) << "every paint is a static one";
    EXPECT_EQ(rd_isHealCurrent(scene.view), 1);
    uint8_t pixel[4] = {};
    EXPECT_EQ(rd_readPixels(scene.view, 8, 2, 2, 1, 3, 1, 1, 3, pixel), 0);
    EXPECT_EQ(pixel[2], 255);
    EXPECT_EQ(pixel[0], 0);
    rdw_releaseDC(memory);
  }
}

TEST(Binding, TellsOfTheBackgroundThatWasGiven) {
  RDView* const view = rd_createView();
  float colour[3] = {};
  EXPECT_EQ(rd_getBGColor(view, colour), 0);
  const float black[] = {0, 0, 0}, grey[] = {0.5f, 0.5f, 0.5f};
  for (const float* given : {black, grey}) {
    rd_defineBGColor(view, given);
    EXPECT_EQ(rd_getBGColor(view, colour), 1);
    EXPECT_EQ(colour[1], given[1]);
  }
  rd_deleteView(view);
}

// The paper stays white, and so white has to be black on it.
TEST(Binding, WithoutABackgroundKeepsThePaper) {
  Scene scene;
  rd_setViewAttributes(scene.view, rd_getViewAttributes(scene.view) | 0x2000);
  scene.square(0xFFFFFF, 10, 10);
  const Picture before = scene.paint();
  EXPECT_EQ(before.at(15, 15), 0u);
  rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, scene.size, nullptr);
  EXPECT_TRUE(samePicture(scene.paint(), before));
}

TEST(Binding, PlacesAndTurnsPlots) {
  Scene scene;
  RDView* const view = scene.view;
  const RDRenderState& state = view->renderState;
  ASSERT_EQ(rd_assignPlot(view, 200, 100, 7, 7, 0, 0, 1, 0, 1, 200, 100, nullptr), 0);
  EXPECT_EQ(state.plotCentre[0], 100);
  EXPECT_EQ(state.plotCentre[1], 50);
  EXPECT_FALSE(state.plotRotated);
  ASSERT_EQ(rd_assignPlot(view, 200, 100, 50, 20, 80, M_PI / 2, 2, 1, NAN, 200, 100, nullptr), 0);
  EXPECT_EQ(state.plotCentre[1], 80);
  EXPECT_EQ(state.plotScale, 1.0);
  // The inverse takes the turn, the stretch and the mirror back.
  const float x = 3, y = 5, *m = state.plotMatrix, *q = state.plotInverse;
  const float tx = m[0] * x + m[2] * y, ty = m[1] * x + m[3] * y;
  EXPECT_NEAR(q[0] * tx + q[2] * ty, x, 1e-5);
  EXPECT_NEAR(q[1] * tx + q[3] * ty, y, 1e-5);
}

TEST(Binding, DropsTheWindowWithoutASize) {
  Scene scene;
  const double none[] = {0, 48}, odd[] = {NAN, -3};
  for (const double* size : {none, odd, static_cast<const double*>(nullptr)}) {
    EXPECT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), size, corner, size, nullptr), 19);
    EXPECT_FALSE(scene.view->windowContext);
    EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 14);
  }
  EXPECT_EQ(rd_assignPlotDC(scene.view, 0, 10, 0, 10, 10, 1, nullptr), 19);
  EXPECT_EQ(rd_assignPlot(scene.view, -1, 10, 0, 0, 0, 0, 0, 0, 1, 10, 10, nullptr), 19);
  EXPECT_EQ(rd_assignInteropDC(scene.view), 14);
  EXPECT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, scene.size, nullptr), 0);
  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 0);
}

TEST(Binding, ClonesShowTheSameLists) {
  Scene scene, clone;
  scene.square(halfRed, 5, 5);
  const uint32_t colours[] = {red, blue};
  rd_defineColorTable(1, 2, colours, -1);
  rd_selectColorTable(scene.view, 1);
  scene.element(rd_defineMatSymbCI(1, 1, 0, 0, 1, 0), [](RDElement* e) {
    const double corners[] = {30, 5, 0, 50, 5, 0, 50, 25, 0, 30, 25, 0};
    rd_addShape(e, 4, corners, 1);
  });
  ASSERT_EQ(rd_cloneView(scene.view, clone.view), 0);
  for (RDView* const view : {scene.view, clone.view}) rd_paint(view, 9, nullptr, nullptr, 1);
  for (RDView* const view : {scene.view, clone.view}) rd_paintLast(view, 9, nullptr, nullptr);
  EXPECT_NE(scene.at(10, 10), seenWhite);
  EXPECT_TRUE(samePicture(clone.picture(), scene.picture()));
  rd_deleteView(scene.view);
  rd_paintFrame(clone.view, 9, nullptr, nullptr);
  EXPECT_NE(clone.at(10, 10), seenWhite);
}

// In a plan the order counts, and its list may say so.
TEST(Binding, ClonesPaintInTheSameOrder) {
  Scene scene, clone;
  const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, near[] = {0, 0, 10};
  rd_defineFrustum2d(scene.view, p0, p1, p2, near);
  rd_setDispListAttributes(scene.view, 0x200);
  scene.square(halfRed, 5, 5, 30);
  scene.square(blue, 15, 15);
  ASSERT_EQ(rd_cloneView(scene.view, clone.view), 0);
  EXPECT_EQ(scene.paint().count(seenBlue), 100u);
  EXPECT_TRUE(samePicture(clone.paint(), scene.picture()));
}

// The old picture is tone-mapped once more, after the lists that lit it are gone.
TEST(Binding, ClonesForgetTheirOwnLights) {
  Scene scene, clone;
  const float white[] = {1, 1, 1}, image[3] = {0.5f, 0.5f, 0.5f};
  const double down[] = {0, 0, -1};
  for (Scene* const s : {&scene, &clone}) {
    rd_viewSmooth(s->view, 0, 0);
    rd_addSolarLight(s->view, white, down);
    s->square(red, 5, 5);
    s->paint();
  }
  ASSERT_EQ(rd_copyfRGBToHeal(clone.view, 0, 0, 1, 1, 1, image, nullptr, 0), 0);
  ASSERT_EQ(rd_cloneView(scene.view, clone.view), 0);
  EXPECT_EQ(rd_paint(clone.view, 9, nullptr, nullptr, 0), 0);
  EXPECT_TRUE(samePicture(clone.paint(), scene.picture()));
}

TEST(Binding, ClonesKeepTheListThatAnExportDrawsFrom) {
  static RDView* clone;
  static int delivered = 0;
  Scene scene;
  scene.square(red, 5, 5), scene.square(blue, 25, 5);
  clone = rd_createView();
  ASSERT_EQ(rd_cloneView(scene.view, clone), 0);
  ASSERT_EQ(rd_assignPlot(scene.view, 64, 48, 0, 0, 0, 0, 0, 0, 1, 64, 48, nullptr), 0);
  const RDExportPath reset = [](int32_t, const uint8_t*, const float*, int32_t) { ++delivered, rd_resetView(clone); };
  const RDExportSymbology ignore = [](uint32_t, uint32_t, int32_t, uint32_t, int32_t, int32_t) {};
  EXPECT_EQ(rd_paintExportPlot2(scene.view, 0, nullptr, nullptr, ignore, reset, reset, reset, reset, nullptr, nullptr,
                                nullptr),
            0);
  EXPECT_GT(delivered, 1);
  EXPECT_EQ(rd_haveDispList(clone), 1);
  rd_deleteView(clone);
}

TEST(Binding, ResetsLists) {
  Scene scene;
  scene.square(red, 5, 5);
  EXPECT_EQ(rd_haveDispList(scene.view), 1);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rd_resetView(scene.view);
  EXPECT_EQ(rd_haveDispList(scene.view), 1) << "not in an open frame";
  rdi_endPaint(scene.view);
  rd_resetMainList(scene.view);
  EXPECT_EQ(rd_haveDispList(scene.view), 0);
  EXPECT_EQ(scene.paint().count(seenRed), 0u);
}

TEST(Binding, RebindingEndsAnOpenFrame) {
  Scene scene;
  const HWND other = rdw_create(0, 0, 30, 30);
  const double size[] = {30, 30};
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(rd_assignDC(scene.view, rdw_dc(other), size, corner, size, nullptr), 0);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  scene.square(red, 5, 5);
  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(pictureOfDC(rdw_dc(other)).at(10, 10), seenRed);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rd_deleteView(scene.view);
  rdw_destroy(other);
}

}  // namespace
