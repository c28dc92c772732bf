// Sweeps a second: added to elements, and painted at several zooms.
#include <benchmark/benchmark.h>

#include "base/vec.h"
#include "bench/support/allocations.h"
#include "tests/support/bound_view.h"

namespace {

// Capped plates with a round hole, about 40 units wide, side by side.
void addPlate(RDElement* e, int i, double scale) {
  const double x = i % 20 * 50 * scale, y = i / 20 * 50 * scale, size = 40 * scale;
  const double corners[] = {x, y, 0, x + size, y, 0, x + size, y + size, 0, x, y + size, 0};
  const double centre[] = {x + size / 2, y + size / 2, 0}, up[] = {0, 0, 1}, way[] = {size / 8, size / 8, size / 2};
  rd_beginSweepExtrude(e, way, nullptr, 1, 1);
  rd_addShape(e, 4, corners, 1);
  rd_addCircle(e, centre, up, size / 4, 0);
  rd_endSweep(e);
}

void addPlates(benchmark::State& state) {
  BoundView view;
  for (auto _ : state) {
    RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
    for (int i = 0; i < 100; ++i) addPlate(e, i, 1);
    rd_endElement(e);
    rd_deleteElement(e);
  }
  state.SetItemsProcessed(state.iterations() * 100);
}
BENCHMARK(addPlates)->Unit(benchmark::kMillisecond);

void paintPlates(benchmark::State& state) {
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, 0);
  view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* e) {
    for (int i = 0; i < 400; ++i) addPlate(e, i, double(state.range(0)) / 10);
  });
  view.paint(), view.paint();
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * 400);
}
BENCHMARK(paintPlates)->Arg(1)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);

}  // namespace
