// Points per second through the thinning of long strips.

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "draw/thinning.h"

namespace {

void thin(benchmark::State& state) {
  RDRenderState view;
  RDDrawContext context;
  context.renderState = &view;
  view.pixelsPerUnit[0] = view.pixelsPerUnit[1] = 1;
  view.depthEpsilon = 0.001f;
  view.def.perspective = state.range(0);
  view.def.distance = 1000;
  view.depthScale = 1;
  const auto step = static_cast<float>(state.range(1)) / 100;
  std::vector<Vec3f> points(100'000), out(points.size());
  for (size_t i = 0; i < points.size(); ++i) {
    const float t = static_cast<float>(i) * step;
    points[i] = {t, std::sin(t / 100) * 100, -1000};
  }
  size_t kept = 0;
  for (auto _ : state) kept = thinning::thin(context, points.size(), points.data(), out.data());
  state.counters["kept"] = double(kept);
  state.SetItemsProcessed(state.iterations() * int64_t(points.size()));
}
BENCHMARK(thin)->ArgNames({"perspective", "step%"})->ArgsProduct({{0, 1}, {1, 200}});

}  // namespace
