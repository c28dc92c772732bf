// Triangles of a mesh a second: added, and painted again and again without a heap allocation.
#include <vector>

#include "bench/support/allocations.h"
#include "tests/support/bound_view.h"

namespace {

struct Grid {
  std::vector<double> points;
  std::vector<int32_t> indices;
  explicit Grid(int32_t side) {
    for (int32_t y = 0; y <= side; ++y)
      for (int32_t x = 0; x <= side; ++x) points.insert(points.end(), {x * 1000.0 / side, y * 1000.0 / side, 0});
    for (int32_t y = 0; y < side; ++y)
      for (int32_t x = 0; x < side; ++x) {
        const int32_t a = 1 + y * (side + 1) + x, b = a + side + 1;
        indices.insert(indices.end(), {a, a + 1, b + 1, b});
      }
  }
  void add(RDElement* e) const {
    rd_addIndexPolys(e, 4, int32_t(indices.size()), indices.data(), nullptr, nullptr, points.data(), nullptr, nullptr,
                     nullptr);
  }
};

void addMesh(benchmark::State& state) {
  BoundView view(1000, 1000);
  const Grid grid(int32_t(state.range(0)));
  for (auto _ : state) {
    RDElement* e = rd_beginElement(view.cache, 1, nullptr);
    grid.add(e);
    rd_endElement(e);
    state.PauseTiming();
    rd_deleteElement(e);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0) * state.range(0) * 2);
}
BENCHMARK(addMesh)->Arg(10)->Arg(300);

void paintMesh(benchmark::State& state) {
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, 0);
  const Grid grid(int32_t(state.range(0)));
  view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* e) { grid.add(e); });
  for (int i = 0; i < 2; ++i) rd_paint(view.view, 9, nullptr, nullptr, 1);
  const CountAllocations count(state);
  for (auto _ : state) rd_paint(view.view, 9, nullptr, nullptr, 1);
  state.SetItemsProcessed(state.iterations() * state.range(0) * state.range(0) * 2);
}
BENCHMARK(paintMesh)->Arg(10)->Arg(300)->Unit(benchmark::kMillisecond);

}  // namespace
