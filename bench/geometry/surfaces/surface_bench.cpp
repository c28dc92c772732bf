// Patches a second, painted at several zooms, with the triangles they become; trims a second.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "base/restore.h"
#include "bench/support/allocations.h"
#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "geometry/surfaces/spline_surf.h"
#include "tests/geometry/surfaces/host_surface.h"
#include "tests/support/bound_view.h"
#include "tests/support/recording_fx.h"
#include "view/view.h"

namespace {

HostSurface wave(int patches, double scale) {
  return sheet(4, patches + 3, [](double x, double y) { return 0.1 * std::sin(12 * x) * std::cos(10 * y); })
      .mapped([&](Vec3d p) {
        return (p - Vec3d{0.5, 0.5, 0}) * scale + Vec3d{500, 500, 0};
      });
}

// 100 x 100 patches from 1,000 pixels wide until one of them fills the view.
void paintPatches(benchmark::State& state) {
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, 0);
  view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* e) { wave(100, double(state.range(0))).add(e); });
  view.paint();
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * 10000);
}
BENCHMARK(paintPatches)->Arg(100)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

// What goes to the effects layer, without painting it.
class CountingFx : public RecordingFx {
 public:
  size_t triangles = 0;
  void surface(const TessLists& lists) override { triangles += lists.triangleCount + 2 * lists.quadCount; }
  void mesh(const MeshView& mesh) override {
    for (size_t i = 0; i < mesh.groupCount; ++i)
      if (mesh.groups[i].isFaces()) triangles += mesh.groups[i].count / 4 * 2;
  }
};

void tessellatePatches(benchmark::State& state) {
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, 0);
  RDElement* const e = view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0),
                                    [&](RDElement* element) { wave(30, double(state.range(0))).add(element); });
  view.paint();
  RDDrawContext& context = view.view->drawContext;
  CountingFx fx;
  const Restore keep(context.fx, &fx);
  for (auto _ : state) fx.triangles = 0, fx.calls.clear(), e->geometry->draw(context);
  state.counters["triangles"] = double(fx.triangles);
  state.SetItemsProcessed(state.iterations() * 900);
}
BENCHMARK(tessellatePatches)->Arg(100)->Arg(1000)->Arg(5000);

void endTrimmedSurface(benchmark::State& state) {
  BoundView view;
  const HostSurface surface = wave(3, 100);
  std::vector<Vec2d> uv;
  for (int64_t i = 0; i < state.range(0); ++i) {
    const double a = 2 * M_PI * double(i) / double(state.range(0)), r = 0.3 + 0.05 * std::sin(40 * a);
    uv.push_back({0.5 + r * std::cos(a), 0.5 + r * std::sin(a)});
  }
  for (auto _ : state) {
    RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
    surface.add(e, [&] { rd_addBSplineTrim(e, int32_t(uv.size()), &uv[0].x); });
    rd_endElement(e);
    state.PauseTiming();
    rd_deleteElement(e);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(endTrimmedSurface)->RangeMultiplier(10)->Range(100, 100000)->Unit(benchmark::kMillisecond);

}  // namespace
