// What a paint costs beside the drawing: the walk over the entries, allocations, state changes.

#include <benchmark/benchmark.h>

#include "bench/support/allocations.h"
#include "displaylist/builder.h"
#include "displaylist/display_list.h"
#include "paint/walk.h"
#include "rendara.h"
#include "tests/support/recording_glib.h"

namespace {

struct Nothing : RDGeom {
  void draw(RDDrawContext&) override { ++drawn; }
  GeomCode classify(GeomByType&) override { return GeomCode::Points; }
  void releaseStorage(GenericPool& pool) override { pool.free(this); }
  static inline int64_t drawn = 0;
};

struct Scene {
  HWND window = rdw_create(0, 0, 640, 480);
  RDView* view;
  RDCache* cache = rd_createCache(0);
  const RDMatSymb* symbology = rd_defineMatSymb(0x0000FF, 0x0000FF, 1, 0);

  explicit Scene(int elements, bool squares = false) {
    const double size[] = {640, 480}, corner[] = {0, 0};
    const float paper[] = {1, 1, 1};
    rd_init(window, 0);
    view = rd_createView();
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    rd_viewWireframe(view, 0, 0);
    for (int i = 0; i < elements; ++i) {
      const double x = i % 600, y = i / 600 % 440;
      RDElement* const e = rd_beginElement(cache, uint32_t(i + 1), nullptr);
      rd_setElemMatSymb(e, symbology);
      if (squares) {
        const double corners[] = {x, y, 0, x + 9, y, 0, x + 9, y + 9, 0, x, y + 9, 0};
        rd_addShape(e, 4, corners, 1);
      } else {
        builderOf(e)->setOriginOnce(Vec3d{x, y, 0});
        builderOf(e)->add<Nothing>();
      }
      rd_endElement(e);
      rd_assignElementToView(view, e, 0);
    }
  }
  ~Scene() {
    rd_deleteAll();
    rdw_destroy(window);
  }
};

// Elements walked per second, and allocations of a whole paint.
void walk(benchmark::State& state) {
  Scene scene(int(state.range(0)));
  rd_paint(scene.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(scene.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(walk)->Arg(1000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void squares(benchmark::State& state) {
  Scene scene(int(state.range(0)), true);
  rd_paint(scene.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(scene.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(squares)->Arg(1000)->Arg(10'000)->Unit(benchmark::kMillisecond);

// Calls of the back end for elements of one symbology: as many for a thousand as for one.
void stateCalls(benchmark::State& state) {
  Scene scene(int(state.range(0)), true);
  size_t calls = 0;
  for (auto _ : state) {
    rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1);
    RecordingGlib glib;
    RDGlib* const bound = std::exchange(scene.view->drawContext.glib, &glib);
    traverseElements(openPaintOf(*scene.view));
    scene.view->drawContext.glib = bound;
    calls = glib.calls.size();
    rdi_endPaint(scene.view);
  }
  state.counters["calls"] = double(calls);
}
BENCHMARK(stateCalls)->Arg(1)->Arg(1000)->Unit(benchmark::kMillisecond);

// A locate draws only what lies in the cursor's bands.
void locate(benchmark::State& state) {
  Scene scene(1'000'000);
  rd_paint(scene.view, 9, nullptr, nullptr, 1);
  const double point[] = {320, 240};
  Nothing::drawn = 0;
  for (auto _ : state) {
    rd_bookmark(scene.view, 0, 0);
    rd_locate(scene.view, point, 2, 0, nullptr, nullptr);
  }
  state.counters["drawn"] = double(Nothing::drawn) / double(state.iterations());
}
BENCHMARK(locate)->Unit(benchmark::kMillisecond);

}  // namespace
