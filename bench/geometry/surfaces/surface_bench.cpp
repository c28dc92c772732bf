// Patches a second, painted at several zooms, with the triangles they become; trims a second.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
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

HostSurface centred(int patches, double scale, double (*height)(double, double)) {
  return sheet(4, patches + 3, height).mapped([&](Vec3d p) {
    return (p - Vec3d{0.5, 0.5, 0}) * scale + Vec3d{500, 500, 0};
  });
}
HostSurface wave(int patches, double scale) {
  return centred(patches, scale, [](double x, double y) { return 0.1 * std::sin(12 * x) * std::cos(10 * y); });
}
// Flat but for a bump.
HostSurface bump(int patches, double scale) {
  return centred(patches, scale, [](double x, double y) {
    return 0.1 * std::exp(-100 * ((x - 0.5) * (x - 0.5) + (y - 0.5) * (y - 0.5)));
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
  bool keeps = false;
  std::vector<std::array<Vec3f, 3>> kept;

  void surface(const TessLists& lists) override {
    triangles += lists.triangleCount + 2 * lists.quadCount;
    if (!keeps) return;
    const auto keep = [&](const auto& face) {
      for (size_t i = 2; i < std::size(face.vertex); ++i)
        kept.push_back({face.vertex[0]->position, face.vertex[i - 1]->position, face.vertex[i]->position});
    };
    forEachNode(lists.triangles, lists.triangleCount, keep);
    forEachNode(lists.quads, lists.quadCount, keep);
  }
  void mesh(const MeshView& mesh) override {
    for (size_t i = 0; i < mesh.groupCount; ++i)
      if (mesh.groups[i].isFaces()) triangles += mesh.groups[i].count / 4 * 2;
  }
};

// How far triangles miss a sheet, as a height over their middle.
class SheetError {
 public:
  explicit SheetError(const HostSurface& sheet) : sheet_(sheet) {
    for (int i = 0; i <= steps; ++i) along_.push_back(sheet.point(double(i) / steps, 0).x);
  }
  void add(Vec3d a, Vec3d b, Vec3d c) {
    const Vec3d middle = (a + b + c) * (1 / 3.0), corner = sheet_.poles[0];
    const Vec3d exact = sheet_.point(parameter(middle.x), parameter(middle.y - corner.y + corner.x));
    worst = std::max(worst, std::fabs(exact.z - middle.z));
  }
  double worst = 0;

 private:
  static constexpr int steps = 2000;
  // Both directions have the same knots.
  double parameter(double x) const {
    const auto next = std::clamp(std::ranges::upper_bound(along_, x), along_.begin() + 1, along_.end() - 1);
    return (double(next - along_.begin()) - (*next - x) / (*next - next[-1])) / steps;
  }
  const HostSurface& sheet_;
  std::vector<double> along_;
};

// The triangles of an even grid over the surface that misses it by no more, as many of them as the view shows.
double uniformTriangles(const HostSurface& sheet, double error, double seenPart) {
  constexpr int cells = 240;
  SheetError grid(sheet);
  std::vector<Vec3d> points;
  sheet.forEachPoint(cells, [&](Vec3d p, Vec2d) { points.push_back(p); });
  for (size_t j = 0; j < cells; ++j)
    for (size_t i = 0; i < cells; ++i) {
      const Vec3d* const p = &points[j * (cells + 1) + i];
      grid.add(p[0], p[1], p[cells + 2]);
    }
  return 2 * cells * cells * grid.worst / error * seenPart;  // a grid twice as fine is four times as good
}

void tessellatePatches(benchmark::State& state, HostSurface (*make)(int, double)) {
  const double scale = double(state.range(0));
  const HostSurface surface = make(30, scale);
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, 0);
  RDElement* const e =
      view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* element) { surface.add(element); });
  view.paint();
  RDDrawContext& context = view.view->drawContext;
  CountingFx fx;
  const Restore keep(context.fx, &fx);
  for (auto _ : state) fx.triangles = 0, fx.calls.clear(), e->geometry->draw(context);
  state.counters["triangles"] = double(fx.triangles);
  state.SetItemsProcessed(state.iterations() * 900);

  fx.keeps = true;
  e->geometry->draw(context);
  SheetError error(surface);
  const Mat3f back = transposed(context.placement.rotation);
  const auto inWorld = [&](Vec3f p) {
    return to<double>(back * to<float>(to<double>(p) - context.placement.originView)) + surface.poles[0];
  };
  for (const auto& [a, b, c] : fx.kept) error.add(inWorld(a), inWorld(b), inWorld(c));
  const double seen = std::min(1.0, 1000 / scale);
  state.counters["pixelsOff"] = error.worst;
  state.counters["uniformTriangles"] = uniformTriangles(surface, error.worst, seen * seen);
}
BENCHMARK_CAPTURE(tessellatePatches, wave, wave)->Arg(100)->Arg(1000)->Arg(5000);
BENCHMARK_CAPTURE(tessellatePatches, bump, bump)->Arg(100)->Arg(1000)->Arg(5000);

std::vector<Vec2d> gearWheel(int64_t corners) {
  std::vector<Vec2d> uv;
  for (int64_t i = 0; i < corners; ++i) {
    const double a = 2 * M_PI * double(i) / double(corners), r = 0.3 + 0.05 * std::sin(40 * a);
    uv.push_back({0.5 + r * std::cos(a), 0.5 + r * std::sin(a)});
  }
  return uv;
}

void endTrimmedSurface(benchmark::State& state) {
  BoundView view;
  const HostSurface surface = wave(3, 100);
  const std::vector<Vec2d> uv = gearWheel(state.range(0));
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

// A hole of 10,000 corners, from afar and from near.
void paintTrimmedSurface(benchmark::State& state) {
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, 0);
  const std::vector<Vec2d> uv = gearWheel(10000);
  view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* e) {
    HostSurface surface = wave(3, double(state.range(0)));
    surface.holes = true;
    surface.add(e, [&] { rd_addBSplineTrim(e, int32_t(uv.size()), &uv[0].x); });
  });
  view.paint();
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
}
BENCHMARK(paintTrimmedSurface)->Arg(30)->Arg(900)->Arg(30000)->Unit(benchmark::kMillisecond);

}  // namespace
