#include <gtest/gtest.h>

#include <cfloat>
#include <climits>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "rendara/displaylist.h"
#include "tests/support/seeds.h"
#include "tests/view/scene.h"

namespace {

struct Call {
  const char* name;
  int64_t (*call)(RDView*);
};

// clang-format off
#define CALL(expression) {#expression, [](RDView* v) -> int64_t { return int64_t(expression); }}
#define VOID(expression) {#expression, [](RDView* v) -> int64_t { expression; return 0; }}
// clang-format on

constexpr double nan3[] = {NAN, NAN, NAN}, huge3[] = {1e300, -1e300, 1e300}, odd3[] = {-5, INFINITY, -INFINITY};
float floats[3];
uint32_t words[256];

// Every export of views, with what a careless host might pass.
const Call calls[] = {
    CALL(rd_assignPlot(v, INT_MAX, INT_MAX, NAN, 1e300, INT_MAX, NAN, NAN, 1, NAN, 16, 16, nullptr)),
    CALL(rd_assignDC(v, RDDC(uintptr_t(12345)), huge3, nan3, odd3, nullptr)),
    CALL(rd_assignPlotDC(v, RDDC(uintptr_t(12345)), INT_MIN, 1, 1, 1, NAN, nullptr)),
    CALL(rd_assignDC(v, 0, nullptr, nullptr, nullptr, nullptr)),
    CALL(rd_cloneView(v, v)),
    VOID(rd_defineBGColor(v, nullptr)),
    CALL(rd_getBGColor(v, nullptr)),
    VOID(rd_resetMainList(v)),
    VOID(rd_resetAltList(v)),
    CALL(rd_haveDispList(v)),
    CALL(rd_attachViewlet(v, v, nan3, NAN, 1e300, nullptr, nullptr)),
    CALL(rd_attachViewlet(v, nullptr, nullptr, 1, 1, nullptr, nullptr)),
    VOID(rd_detachViewlet(v, v)),
    CALL(rdi_selectViewlet(v, v, 1)),
    CALL(rd_getNextViewlet(v) != nullptr),
    CALL(rd_haveViewlet(v, v)),
    CALL(rd_collapseViewletZ(v, 0)),
    CALL(rd_defineFrustum(v, nan3, huge3, odd3, nan3, NAN)),
    CALL(rd_defineFrustum(v, nullptr, nullptr, nullptr, nullptr, 1)),
    CALL(rd_defineFrustum2d(v, huge3, huge3, huge3, odd3)),
    CALL(rd_defineCamera(v, nan3, odd3, huge3, NAN, 1, 0, 0, -1, 1e300, 0, 1)),
    CALL(rd_scroll(v)),
    CALL(rd_scrollCB(v, nullptr)),
    CALL(rd_timedScroll(v, INT_MIN)),
    CALL(rd_scrollFrame(v, 7, 7)),
    VOID(rdi_pixelMode(v, 1)),
    CALL(rd_getViewAttributes(v)),
    CALL(rd_getDispListAttributes(v)),
    VOID(rd_setEdgeStyle(v, 1, INT_MAX, 99, nullptr, 1)),
    VOID(rd_setEdgePatternScale(v, NAN)),
    VOID(rd_setHighlightMode(v, 1, 0, nullptr, nullptr)),
    VOID(rd_setMonochromeStyle(v, 1, 0, 77)),
    VOID(rd_setHLineMaxTransparency(v, NAN)),
    VOID(rd_setShadowMaxTransparency(v, 1e300)),
    VOID(rd_setExportPlotCurveTol(v, NAN)),
    VOID(rd_setLTrueMinWidth(v, INT_MIN)),
    VOID(rd_setRasterLineScale(v, NAN)),
    VOID(rd_addBackdrop(v, 0)),
    VOID(rd_addBackdropPlot(v, 0)),
    VOID(rd_addBackdropGradient(v, nullptr)),
    VOID(rd_windowGrid(v, 1, nan3, huge3, odd3, nan3)),
    VOID(rdi_displayGrid(v, nullptr)),
    CALL(rd_paint(v, 9, nan3, nan3, 1)),
    CALL(rd_paint(v, 9, huge3, odd3, 1)),
    VOID(rd_windowGrid(v, 0, nullptr, nullptr, nullptr, nullptr)),
    CALL(rd_paintCB(v, ~0u, odd3, huge3, 0, nullptr)),
    CALL(rd_timedPaint(v, 0, nullptr, nullptr, 1, INT_MIN)),
    CALL(rd_paintFrame(v, 2, odd3, odd3)),
    CALL(rd_paintLast(v, 9, nan3, nullptr)),
    CALL(rd_blankArea(v, 9, nullptr, odd3)),
    CALL(rd_whiteOut(v, 9)),
    CALL(rd_plotTile(v, 1, odd3, huge3)),
    CALL(rd_paintExportPlot2(v, ~0u, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr)),
    CALL(rdi_endPaint(v)),
    CALL(rdi_beginPaintPlot(v, huge3, huge3)),
    CALL(rdi_beginPaintTiled(v, 1, odd3, odd3)),
    CALL(rdi_beginPaintWhiteOut(v, 9)),
    CALL(rdi_beginPaintMetered(v)),
    CALL(rdi_beginPaint(v, 9, nan3, odd3, 1)),
    VOID(rdi_displayElement(v, nullptr)),
    VOID(rdi_displayElementZ(v, nullptr, NAN)),
    VOID(rdi_displaySubElement(v, nullptr, 1)),
    VOID(rdi_displaySubElementZ(v, nullptr, 1, NAN)),
    CALL(rdi_highlight(v, 1)),
    CALL(rdi_highlight(v, 0)),
    CALL(rdi_lighting(v, 0)),
    CALL(rdi_showProgress(v)),
    CALL(rdi_testZ(v, 0)),
    CALL(rdi_writeZ(v, 0)),
    VOID(rdi_clearZ(v)),
    VOID(rdi_whiteOutMode(v, 1)),
    VOID(rdi_whiteOutMode(v, 0)),
    VOID(rdi_disableBoundingRange(v, 1)),
    VOID(rdi_disableBoundingRange(v, 0)),
    VOID(rd_projectDepth(v, NAN)),
    VOID(rd_projectDepth(v, 0)),
    VOID(rdi_displayLocateCursor(v, nullptr, NAN)),
    VOID(rdi_displayLocateCursor(v, huge3, 1e300)),
    VOID(rdi_displayGrid(v, floats)),
    VOID(rdi_showTransparent(v)),
    VOID(rdi_overlay(v)),
    CALL(rdi_endPaint(v)),
    CALL(rdi_beginPaintCapture(v)),
    CALL(rdi_beginPaintCaptureMore(v)),
    CALL(rdi_endPaint(v)),
    CALL(rd_locate(v, nullptr, NAN, 5, nullptr, nullptr) != nullptr),
    CALL(rd_locate(v, huge3, 1e300, 5, words, words) != nullptr),
    CALL(rdi_locateElement(v, nullptr, nullptr, 1, 5, nullptr, nullptr)),
    CALL(rdi_locateSurfaceCB(v, nullptr, nan3, NAN, INT_MIN, nullptr, nullptr, nullptr, nullptr, nullptr)),
    CALL(rd_readPixels(v, 8, INT_MIN, INT_MAX, 1, INT_MAX, INT_MAX, INT_MAX, 1, nullptr)),
    CALL(rd_copyHealToBGRA(v, INT_MAX, INT_MAX, 4, -3, INT_MAX, words)),
    CALL(rd_readHealBGR(v, INT_MIN, INT_MIN, words)),
    CALL(rd_copyImageToBands(v, 0, 0, 1, 0, INT_MIN, 1, 1, nullptr, nullptr, nullptr)),
    CALL(rd_readDepth(v, -9, -9, 0, 0, INT_MAX, INT_MAX, nullptr, nullptr, nullptr)),
    CALL(rd_copyBGRAToHeal(v, INT_MIN, INT_MIN, 0, INT_MAX, INT_MAX, nullptr, ~0u)),
    CALL(rd_copyfRGBToHeal(v, 0, 0, 0, INT_MAX, INT_MIN, nullptr, nullptr, ~0u)),
    CALL(rd_copyBuffer(v, ~0u, ~0u, nan3, odd3, 1)),
    CALL(rd_refresh(v, 4, 1, huge3, nan3)),
    CALL(rd_isHealCurrent(v)),
    CALL(rd_copyImageColorTable(v, nullptr)),
    CALL(rd_calcLuminanceValues(v)),
    CALL(rd_getLuminanceValues(v, nullptr, nullptr)),
    CALL(rd_setLuminanceValues(v, NAN, 0)),
    VOID(rd_setLuminanceExposure(v, NAN)),
    CALL(rdi_checkOcclusion(v, UINT_MAX, nullptr, nullptr)),
    VOID(rd_accumulateRegion(v, 1)),
    CALL(rd_haveRegion(v, nullptr, nullptr)),
    VOID(rd_accumulateRegion(v, 0)),
    VOID(rd_bookmark(v, 1, 1)),
    CALL(rd_needsPaint(v)),
    CALL(rd_findElementIDsInView(v, nullptr, 9, 9, nullptr)),
    CALL(rd_stopPaint(v)),
    CALL(rd_shareDepth(v, nullptr)),
};

// A frame that a call left open is closed, and the next normal paint is right.
void expectNormalPaint(Scene& scene, const char* after) {
  rdi_endPaint(scene.view);
  const double corner[] = {0, 0};
  const float paper[] = {1, 1, 1};
  rd_assignPlot(scene.view, 64, 48, 0, 0, 0, 0, 1, 0, 1, 64, 48, nullptr);  // no rotation
  ASSERT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, scene.size, paper), 0) << after;
  rdi_selectViewlet(scene.view, nullptr, 0);
  rd_detachViewlet(scene.view, nullptr);
  rd_selectMainList(scene.view);
  rd_resetView(scene.view);
  // x and y are pixels.
  const double p0[] = {0, 48, 10}, p1[] = {64, 48, 10}, p2[] = {0, 0, 10}, p3[] = {0, 48, -10};
  rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
  rd_viewWireframe(scene.view, 0, 0);
  scene.square(red, 5, 5);
  ASSERT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 0) << after;
  const Picture picture = scene.picture();
  EXPECT_EQ(picture.at(10, 10), seenRed) << after;
  EXPECT_EQ(picture.at(30, 10), seenWhite) << after;
}

TEST(BadInput, LeavesViewsUsable) {
  for (const Call& call : calls) {
    Scene scene;
    scene.square(blue, 20, 20);
    scene.paint();
    call.call(scene.view);
    expectNormalPaint(scene, call.name);
    ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
    call.call(scene.view);
    expectNormalPaint(scene, call.name);
  }
}

TEST(BadInput, AllInARowToo) {
  Scene scene;
  for (const Call& call : calls) call.call(scene.view);
  expectNormalPaint(scene, "all");
}

// A host that does something else with any view from inside a callback.
int32_t interfere();

constexpr double unturned[] = {1, 0, 0, 5, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
// Two views of 64 x 48 units, five apart.
constexpr double frustum[][3] = {{0, 0, -10}, {64, 0, -10}, {0, 48, -10}, {0, 0, 10},
                                 {5, 0, -10}, {69, 0, -10}, {5, 48, -10}, {5, 0, 10}};

// What a sensible host does, in between.
const Call sensible[] = {
    CALL(rd_paint(v, 9, nullptr, nullptr, 1)),
    CALL(rd_paint(v, 2, nullptr, nullptr, 0)),
    CALL(rd_paintCB(v, 9, nullptr, nullptr, 1, interfere)),
    CALL(rd_paintCB(v, 2, nullptr, nullptr, 0, interfere)),
    CALL(rd_scrollCB(v, interfere)),
    CALL(rd_paintLast(v, 9, nullptr, nullptr)),
    CALL(rdi_beginPaint(v, 9, nullptr, nullptr, 1)),
    CALL(rdi_beginPaintCapture(v)),
    CALL(rdi_endPaint(v)),
    CALL(rdi_endPaint(v)),
    CALL(rdi_selectViewlet(v, rd_getNextViewlet(v), 1)),
    CALL(rdi_selectViewlet(v, nullptr, 0)),
    VOID(rd_viewSmooth(v, 1, 1)),
    VOID(rd_viewPhong(v, 1, 0)),
    VOID(rd_viewRasterHLine(v, 0, 0)),
    VOID(rd_viewWireframe(v, 1, 0)),
    CALL(rd_setViewAttributes(v, 0x317)),
    CALL(rd_setDispListAttributes(v, 0x1100)),
    VOID(rd_defineTransClip(v, 5, 0, unturned, 0, nullptr)),
    CALL(rd_pushTransClip(v, 5)),
    CALL(rd_pushTransClip(v, 6)),
    VOID(rdi_pushTransClip(v, 0, unturned, 0, nullptr)),
    VOID(rd_popTransClip(v)),
    VOID(rd_popAll(v)),
    CALL(rd_defineFrustum2d(v, frustum[0], frustum[1], frustum[2], frustum[3])),
    CALL(rd_defineFrustum(v, frustum[0], frustum[1], frustum[2], frustum[3], 0.5)),
    CALL(rd_defineFrustum(v, frustum[4], frustum[5], frustum[6], frustum[7], 0.5)),
    CALL(rd_scroll(v)),
    VOID(rd_bookmark(v, 1, 0)),
    CALL(rd_locate(v, frustum[4], 9, 0, nullptr, nullptr) != nullptr),
    VOID(rd_selectAltList(v)),
    VOID(rd_selectMainList(v)),
    VOID(rd_resetView(v)),
};

struct Host {
  std::mt19937 random;
  std::vector<RDView*> views;
  std::string history;
  int depth = 0;

  void callAny() {
    const size_t which = random() % views.size();
    const Call& call = random() % 2 ? sensible[random() % std::size(sensible)] : calls[random() % std::size(calls)];
    note(which, call.name);
    ++depth;
    call.call(views[which]);
    --depth;
  }
  void note(size_t view, const char* call) {
    const std::string line = std::string(size_t(depth) * 2, ' ') + std::to_string(view) + ' ' + call + '\n';
    history += line;
    if (std::getenv("SEED")) std::fputs(line.c_str(), stderr);
  }
} * host;

int32_t interfere() {
  if (host->depth < 4) host->callAny();
  return host->random() % 8 == 0;
}

// SEED=n also shows the calls.
TEST(BadInput, InAnyOrder) {
  const auto callAll = [](uint32_t seed) {
    Host it{std::mt19937(seed), {}, {}};
    host = &it;
    Scene a, b;
    addElement<SlowGeometry>(a);
    addElement<SlowGeometry>(a);
    addElement<SlowGeometry>(b);
    RDView* const viewlet = rd_createView();
    it.views = {a.view, a.view, b.view, viewlet};
    const double place[] = {32, 24, 0};
    for (int step = 0; step < 60; ++step) {
      const size_t which = it.random() % it.views.size(), kind = it.random() % 8;
      if (kind == 0) {
        it.note(which, "square");
        RDElement* const e = a.makeSquare(it.random() % 2 ? red : halfRed, it.random() % 60, it.random() % 40);
        rdi_displayElement(it.views[which], e);
        rd_assignElementToView(it.views[which], e, 0);
        if (it.random() % 4 == 0) rd_deleteElement(e);
      } else if (kind == 1) {
        it.note(which, "attach");
        RDElement* const frame = it.random() % 2 ? a.makeSquare(red, 20, 16, 20) : nullptr;
        rd_defineTransClipFill(it.views[which], 6, 0, unturned, 0, frame);
        rd_attachViewlet(it.views[which], viewlet, place, 20, 16, frame, nullptr);
        if (it.random() % 4 == 0) rd_deleteElement(frame);
      } else {
        it.callAny();
      }
    }
    expectNormalPaint(b, it.history.c_str());
    rd_deleteView(viewlet);
  };
  forEachSeed(30, callAll, 1);
}

TEST(BadInput, IsNoViewAtAll) {
  RDView* const gone = rd_createView();
  rd_deleteView(gone);
  RDView* const unbound = rd_createView();
  for (const Call& call : calls) {
    for (RDView* const view : {static_cast<RDView*>(nullptr), gone, unbound}) call.call(view);
    rdi_endPaint(unbound);
  }
  Scene scene;
  expectNormalPaint(scene, "all");
  rd_deleteView(unbound);
  rd_deleteView(gone);
  rd_deleteView(nullptr);
}

}  // namespace
