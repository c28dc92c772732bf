// Shapes a second: added to elements, and painted.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "tests/support/bound_view.h"

namespace {

std::vector<double> star(int64_t corners, double x, double y, double size) {
  std::vector<double> points;
  for (int64_t i = 0; i < corners; ++i) {
    const double a = 2 * M_PI * double(i) / double(corners), r = corners > 4 && i % 2 ? size / 2 : size;
    points.insert(points.end(), {x + r * std::cos(a), y + r * std::sin(a), 0});
  }
  return points;
}

void addShapes(benchmark::State& state) {
  BoundView view(1000, 1000);
  const std::vector<double> points = star(state.range(0), 500, 500, 100);
  for (auto _ : state) {
    RDElement* e = rd_beginElement(view.cache, 1, nullptr);
    for (int i = 0; i < 100; ++i) rd_addShape(e, int32_t(state.range(0)), points.data(), 1);
    rd_endElement(e);
    state.PauseTiming();
    rd_deleteElement(e);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * 100);
}
BENCHMARK(addShapes)->Arg(4)->Arg(100)->Arg(1000)->Arg(8000);

void paintShapes(benchmark::State& state) {
  BoundView view(1000, 1000);
  const RDMatSymb* symbology = rd_defineMatSymb(0, 0xFFC080, 1, 0);
  for (int i = 0; i < 10000; ++i)
    view.element(symbology, [&](RDElement* e) {
      rd_addShape(e, int32_t(state.range(0)), star(state.range(0), i % 100 * 10, i / 100 * 10, 5).data(), 1);
    });
  for (auto _ : state) rd_paint(view.view, 9, nullptr, nullptr, 1);
  state.SetItemsProcessed(state.iterations() * 10000);
}
BENCHMARK(paintShapes)->Arg(4)->Arg(100)->Unit(benchmark::kMillisecond);

}  // namespace
