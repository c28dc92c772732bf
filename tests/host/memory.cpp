// A host goes on when memory runs out in the library: what could not be made is left out, all else is there.
#include <gtest/gtest.h>

#include "rendara.h"
#include "tests/support/failing_memory.h"
#include "tests/support/picture.h"

namespace {

constexpr double up[] = {0, 0, 1}, right[] = {1, 0, 0}, down[] = {0, 1, 0}, corner[] = {0, 0}, size[] = {200, 150};
constexpr float paper[] = {1, 1, 1};

// Takes no memory of its own.
void addEverything(RDElement* e) {
  constexpr double strip[] = {5, 5, 0, 60, 20, 0, 30, 60, 0, 5, 5, 0}, middle[] = {120, 30, 0};
  rd_addLineStrip(e, 4, strip);
  rd_addShape(e, 4, strip, 1);
  rd_addCircle(e, middle, up, 20, 1);
  rd_beginComplexShape(e, 1);
  constexpr double square[] = {100, 60, 0, 140, 60, 0, 140, 100, 0, 100, 100, 0, 100, 60, 0}, hole[] = {120, 80, 0};
  rd_addLineStrip(e, 5, square);
  rd_addDisconnect(e);
  rd_addCircle(e, hole, up, 10, 0);
  rd_endComplex(e);
  constexpr int32_t faces[] = {1, 2, 3, 1, 3, 4};
  rd_addIndexedPolys(e, 3, 6, faces, nullptr, nullptr, square, nullptr, nullptr, nullptr, 0);
  constexpr double foot[] = {170, 40, 0}, top[] = {170, 60, 0};
  rd_addCone(e, right, down, foot, top, 15, 5, 1);
  rd_beginBSplineSurface(e);
  rd_addBSplineSurface(e, 2, 2, 0, 0, 2, 2, 0, 0, nullptr, nullptr, 1);
  constexpr double rows[2][6] = {{10, 100, 0, 50, 100, 0}, {10, 140, 0, 50, 140, 0}};
  constexpr double trim[] = {0.3, 0.3, 0.7, 0.3, 0.7, 0.7, 0.3, 0.7};
  for (const double* row : rows) rd_addBSplineRow(e, row, nullptr, 0);
  rd_addBSplineTrim(e, 4, trim);
  rd_endBSplineSurface(e);
  constexpr double way[] = {10, 10, 10}, profile[] = {150, 100, 0, 180, 100, 0, 180, 120, 0, 150, 120, 0};
  rd_beginSweepExtrude(e, way, nullptr, 1, 1);
  rd_addShape(e, 4, profile, 1);
  rd_endSweep(e);
}

TEST(Memory, RunsOutInTheLibraryAlone) {
  const HWND window = rdw_create(0, 0, 200, 150);
  rd_init(window, 0);
  // All that a host does, with so many allocations for a part of it; then the picture that comes with enough of them.
  const auto live = [&](int most, bool whilePainting, int32_t& status) {
    RDView* const view = rd_createView();
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    rd_viewSmooth(view, 0, 1);
    RDCache* const cache = rd_createCache(0);
    RDElement* const e = rd_beginElement(cache, 1, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0x0000A0, 0x80FFC080, 3, 0));
    if (!whilePainting) allocationsLeft = most;
    addEverything(e);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
    if (whilePainting) allocationsLeft = most;
    status = rd_paintFrame(view, 9, nullptr, nullptr);
    const bool enough = allocationsLeft > 0;
    allocationsLeft = INT_MAX;
    EXPECT_EQ(rd_paintFrame(view, 9, nullptr, nullptr), 0);
    const Picture picture = pictureOfDC(rdw_dc(window));
    const int32_t by = rd_isContextAccelerated(view);  // Kelvor, where a device had no memory for the window
    rd_deleteView(view);
    rd_deleteCache(cache);
    return std::tuple(picture, enough, by);
  };
  int32_t status;
  const auto [whole, complete, usual] = live(INT_MAX, false, status);
  for (const bool whilePainting : {false, true}) {
    bool enough = false;
    for (int most = 0; !enough; most += whilePainting ? 1 : 7) {
      const auto [picture, all, by] = live(most, whilePainting, status);
      enough = all;
      EXPECT_TRUE(status == 0 || status == 12) << status;
      if ((whilePainting || all) && by == usual) { ASSERT_TRUE(samePicture(picture, whole)) << most; }
    }
  }
  rdw_destroy(window);
}

TEST(Memory, ThePartsOfAnElementAreFoundAfterwards) {
  constexpr double line[] = {5, 5, 0, 60, 20, 0};
  constexpr uintptr_t parts = 16;
  const RDMatSymb* const look = rd_defineMatSymbCI(1, 1, 0, 0, 1, 0);
  RDCache* const cache = rd_createCache(0);
  for (int most = 0, enough = false; !enough; ++most) {
    RDElement* const e = rd_beginElement(cache, 1, nullptr);
    const auto addTo = [&](uintptr_t key) { rd_setSubElemMatSymb(e, key, look), rd_addLineStrip(e, 2, line); };
    for (uintptr_t key = 1; key <= parts; ++key) {
      if (key == parts / 2) untilFailure = most;
      addTo(key);
    }
    enough = untilFailure >= 0;
    untilFailure = -1;
    for (uintptr_t key = 1; key <= parts; ++key) addTo(key);
    rd_endElement(e);
    for (uintptr_t key = 1; key <= parts; ++key) rd_deleteSubElement(e, key);
    EXPECT_EQ(rd_findElemMatSymbMaxCI(e), -1) << most;
  }
  rd_deleteCache(cache);
}

// Whichever allocation of a call fails, it does all that it should or says that it did not, and the next one makes
// good.
TEST(Memory, NothingIsLostInSilence) {
  static size_t sent;
  const HWND window = rdw_create(0, 0, 200, 150);
  rd_init(window, RD_INIT_SOFTWARE);
  RDCache* const cache = rd_createCache(0);
  const auto make = [&](uint32_t id) {
    RDElement* const e = rd_beginElement(cache, id, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0x0000A0, 0x80FFC080, 3, 0));
    addEverything(e);
    constexpr double road[] = {10, 145, 0, 100, 110, 0, 190, 140, 0};
    rd_setElemMatSymb(e, rd_defineFullMatSymb(0x00A000, 0, 0, 0, 5, 5, 1, nullptr, 0, 0));
    rd_addLineStrip(e, 3, road);
    rd_endElement(e);
    return e;
  };
  const auto bound = [&](bool page) {
    RDView* const view = rd_createView();
    if (page)
      rd_assignPlot(view, 200, 150, 100, 75, 200, 0, 1, 0, 1, 200, 150, paper);
    else
      rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    rd_viewSmooth(view, 0, 1);
    return view;
  };
  const auto send = [](RDView* view) {
    sent = 0;
    const RDExportPath path = [](int32_t count, const uint8_t*, const float* points, int32_t) {
      if (points) sent += size_t(count);
    };
    return rd_paintExportPlot2(view, 0, nullptr, nullptr, nullptr, path, path, nullptr, nullptr, nullptr, nullptr,
                               nullptr);
  };
  enum class Call { Paint, Shade, Assign, Export };
  for (const Call call : {Call::Paint, Call::Shade, Call::Assign, Call::Export}) {
    Picture whole;
    size_t all = 0;
    for (int most = -1, enough = false; !enough; most += 1 + most / 64) {  // more thinly where calls take thousands
      RDView* const view = bound(call == Call::Export);
      if (call == Call::Shade) rd_viewPhong(view, 0, 0x80000001);
      const bool paints = call == Call::Paint || call == Call::Shade;
      RDElement* const e = make(1);
      if (call != Call::Assign) rd_assignElementToView(view, e, 0);
      untilFailure = most;
      int32_t status = 0;
      if (paints) status = rd_paintFrame(view, 9, nullptr, nullptr);
      if (call == Call::Assign) rd_assignElementToView(view, e, 0);
      if (call == Call::Export) status = send(view);
      enough = most >= 0 && untilFailure >= 0;
      untilFailure = -1;

      EXPECT_TRUE(status == 0 || status == 12) << status;
      if (call == Call::Export) {
        if (most < 0) all = sent;
        if (!status) { EXPECT_EQ(sent, all) << most; }
        EXPECT_EQ(send(view), 0);
        EXPECT_EQ(sent, all) << most;
      } else {
        const Picture first = pictureOfDC(rdw_dc(window));
        if (call == Call::Assign) rd_assignElementToView(view, e, 0);
        if (status) { EXPECT_EQ(rd_needsPaint(view), 1) << most; }
        EXPECT_EQ(rd_paintFrame(view, 9, nullptr, nullptr), 0);
        const Picture last = pictureOfDC(rdw_dc(window));
        if (most < 0) whole = last;
        if (paints && !status) { EXPECT_TRUE(samePicture(first, whole)) << most; }
        ASSERT_TRUE(samePicture(last, whole)) << int(call) << ' ' << most;
      }
      rd_deleteView(view);
      rd_deleteElement(e);
    }
  }
  rd_deleteAll();
  rdw_destroy(window);
}

// Hosts close views and delete elements to have memory again.
TEST(Memory, RunsOutWhereThingsGoAndViewsMove) {
  const HWND window = rdw_create(0, 0, 200, 150), other = rdw_create(0, 0, 200, 150);
  rd_init(window, RD_INIT_SOFTWARE);
  RDCache* const cache = rd_createCache(1);
  const auto show = [&](RDView* view, uint32_t id, uint32_t fill) {
    constexpr double square[] = {20, 20, 0, 80, 20, 0, 80, 80, 0, 20, 80, 0};
    RDElement* const e = rd_beginElement(cache, id, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(fill, fill, 1, 0));
    rd_addShape(e, 4, square, 1);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
    return e;
  };
  const auto bind = [&](RDView* view, HWND to) { rd_assignDC(view, rdw_dc(to), size, corner, size, paper); };
  bool enough = false;
  for (int most = 0; !enough; ++most) {
    const auto runOut = [&](const auto& call) {
      untilFailure = most;
      call();
      enough = enough && untilFailure >= 0;
      untilFailure = -1;
    };
    enough = true;
    RDView* const view = rd_createView();
    bind(view, window);
    rd_viewWireframe(view, 0, 0);
    show(view, 1, 0x0000FF);
    RDElement* const glass = show(view, 2, 0x80FF0000);
    rd_paint(view, 9, nullptr, nullptr, 1);
    runOut([&] { rd_deleteElement(glass); });
    rd_deleteElement(glass);
    rd_paintLast(view, 9, nullptr, nullptr);
    bind(view, other);  // which has seen nothing of the list yet
    runOut([&] { rd_paintFrame(view, 9, nullptr, nullptr); });
    EXPECT_EQ(rd_paintFrame(view, 9, nullptr, nullptr), 0);
    ASSERT_EQ(pictureOfDC(rdw_dc(other)).at(50, 50), 0xFF0000u) << most;
    runOut([&] { rd_deleteView(view); });
    rd_deleteElement(rd_findElementByID(cache, 1));
  }
  rd_deleteAll();
  for (const HWND each : {window, other}) rdw_destroy(each);
}

TEST(Memory, StartingIsTriedAgain) {
  const HWND window = rdw_create(0, 0, 200, 150);
  uint32_t started = 12;
  for (int most = 0; started; most += 3) {
    allocationsLeft = most;
    started = rd_init(window, 0);
    allocationsLeft = INT_MAX;
    ASSERT_TRUE(started == 0 || started == 1 || started == 12) << started;  // 1: there was none for the display
  }
  const RDSysInfo* const info = rd_getSysInfo(sizeof(RDSysInfo));
  ASSERT_NE(info, nullptr);
  EXPECT_GE(info->adapterCount, 1);  // with the cards of the machine
  RDView* const view = rd_createView();
  EXPECT_EQ(rd_assignDC(view, rdw_dc(window), size, corner, size, paper), 0);
  EXPECT_EQ(rd_paintFrame(view, 9, nullptr, nullptr), 0);
  rd_deleteView(view);
}

TEST(Memory, ASteadyFrameTakesNoneForLinesWithWorldWidths) {
  const HWND window = rdw_create(0, 0, 200, 150);
  rd_init(window, 0);
  RDView* const view = rd_createView();
  rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
  rd_viewWireframe(view, 0, 0);
  RDCache* const cache = rd_createCache(0);
  constexpr double strip[] = {20, 20, 0, 180, 60, 0, 40, 120, 0};
  constexpr float dashes[] = {9, 5};
  rd_defineLineDashLengths(1, 1, dashes);
  for (const uint32_t extended : {0, 1}) {
    RDElement* const e = rd_beginElement(cache, 1 + extended, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymbExt(0x0000A0, 0, 0, 0, 4.5, 4.5, 1, extended, 0));
    rd_addLineStrip(e, 3, strip);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
  }
  for (int i = 0; i < 3; ++i) rd_paintFrame(view, 9, nullptr, nullptr);
  const int before = allocations;
  rd_paintFrame(view, 9, nullptr, nullptr);
  if (!rd_isContextAccelerated(view)) { EXPECT_EQ(allocations, before); }  // drivers take what they like
  rd_deleteAll();
  rdw_destroy(window);
}

}  // namespace
