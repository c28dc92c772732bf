// Solids a second, painted at three zooms.
#include <benchmark/benchmark.h>

#include <cmath>

#include "bench/support/allocations.h"
#include "tests/support/bound_view.h"

namespace {

constexpr int columns = 20;  // and rows
constexpr double x[] = {0.8, 0, 0.6}, y[] = {0, 1, 0}, axis[] = {-0.6, 0, 0.8};

void addCone(RDElement* e, const double* at, double size) {
  const double end[] = {at[0] - 0.6 * size, at[1], at[2] + 0.8 * size};
  rd_addCone(e, x, y, at, end, size, size / 2, 1);
}
void addSphere(RDElement* e, const double* at, double size) { rd_addSphere(e, axis, x, at, size, nullptr, nullptr); }
void addTorus(RDElement* e, const double* at, double size) {
  const double start[] = {at[0] + 0.8 * size, at[1], at[2] + 0.6 * size};
  rd_addTorus(e, x, axis, start, size / 3, size / 3, x, y, at, size, size, nullptr, 2 * M_PI, 0);
}

// 400 of them in a square, seen whole, and from nearer until a few fill the view.
template <void (*add)(RDElement*, const double*, double)>
void paintSolids(benchmark::State& state) {
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, 0);
  const double step = double(state.range(0));
  for (int i = 0; i < columns * columns; ++i) {
    const double at[] = {500 + step * (i % columns - 9.5), 500 + step * (i / columns - 9.5), 0};
    view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* e) { add(e, at, 0.35 * step); });
  }
  view.paint();
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * columns * columns);
}
BENCHMARK(paintSolids<addCone>)->Name("paintCones")->Arg(5)->Arg(50)->Arg(2000)->Unit(benchmark::kMillisecond);
BENCHMARK(paintSolids<addSphere>)->Name("paintSpheres")->Arg(5)->Arg(50)->Arg(2000)->Unit(benchmark::kMillisecond);
BENCHMARK(paintSolids<addTorus>)->Name("paintTori")->Arg(5)->Arg(50)->Arg(2000)->Unit(benchmark::kMillisecond);

}  // namespace
