// Frames on a graphics device beside Kelvor's: run it with RD_SWDEVICE=1 and RD_D3DVERSION 8 (Kelvor), 9 or 11.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "base/vec.h"
#include "bench/support/allocations.h"
#include "rendara.h"

namespace {

struct Space {
  static constexpr int width = 1920, height = 1080;
  HWND window = rdw_create(0, 0, width, height);
  RDView* view;
  RDCache* cache;
  std::vector<const RDMatSymb*> symbologies;
  const RDMatSymb* wide = rd_defineMatSymb(0x2020C0, 0, 3, 0);
  const RDMatSymb* soft = rd_defineMatSymbExt(0x2020C0, 0, 0, 0, 0.1, 0.1, 0, 0, 0);  // as wide as in a drawing
  uint32_t nextId = 1;

  Space() {
    const double size[] = {width, height}, corner[] = {0, 0}, up[] = {0, 0, 1};
    const double eye[] = {90, -130, 120}, forward[] = {-90, 130, -108};
    const float paper[] = {1, 1, 1};
    rd_init(window, 0);
    cache = rd_createCache(1);
    view = rd_createView();
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    rd_defineCamera(view, eye, forward, up, -52, 52, -29.25, 29.25, 60, 400, 195, 1);
    rd_viewSmooth(view, 0, 0);
    for (uint32_t i = 0; i < 10; ++i) symbologies.push_back(rd_defineMatSymb(0x202020, 0x40C0E0 + i * 0x0A0500, 1, 0));
  }
  ~Space() {
    rd_deleteAll();
    rdw_destroy(window);
  }
  template <class Add>
  void element(Add add) {
    RDElement* const e = rd_beginElement(cache, nextId, nullptr);
    rd_setElemMatSymb(e, symbologies[nextId++ % symbologies.size()]);
    add(e);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
  }
  // A wavy piece of ground of so many squares each way, with normals.
  void ground(double x, double y, double side, int squares) {
    std::vector<Vec3d> places, normals;
    std::vector<int32_t> indices;
    const int n = squares + 1;
    for (int i = 0; i < n * n; ++i) {
      const double px = x + side * (i % n) / squares, py = y + side * (i / n) / squares;
      places.push_back({px, py, 4 * std::sin(px / 5) * std::cos(py / 6)});
      normals.push_back(
          normalized(Vec3d{-0.8 * std::cos(px / 5) * std::cos(py / 6), 0.7 * std::sin(px / 5) * std::sin(py / 6), 1}));
    }
    for (int i = 0; i < squares; ++i)
      for (int k = 0; k < squares; ++k)
        for (const int corner : {0, 1, n + 1, n}) indices.push_back(1 + i * n + k + corner);
    element([&](RDElement* e) {
      rd_addPolys(e, 4, int32_t(indices.size()), indices.data(), int32_t(places.size()), &places[0].x, &normals[0].x,
                  nullptr, nullptr);
    });
  }
  void measure(benchmark::State& state) {
    rd_paintFrame(view, 9, 0, 0);
    countAllocations(state, [&] { rd_paintFrame(view, 9, 0, 0); });
  }
};

void empty(benchmark::State& state) {
  Space space;
  space.measure(state);
}
BENCHMARK(empty)->Unit(benchmark::kMillisecond);

// One face over the whole window: the time is that of the light.
void wholeWindow(benchmark::State& state) {
  Space space;
  space.ground(-200, -200, 400, 1);
  space.measure(state);
}
BENCHMARK(wholeWindow)->Unit(benchmark::kMillisecond);

void mesh(benchmark::State& state) {
  Space space;
  space.ground(-50, -50, 100, int(std::sqrt(double(state.range(0)) / 2)));
  space.measure(state);
}
BENCHMARK(mesh)->ArgName("triangles")->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void elements(benchmark::State& state) {
  Space space;
  const int n = int(std::sqrt(double(state.range(0))));
  for (int i = 0; i < n * n; ++i)
    space.ground(-50 + 100.0 * (i % n) / n, -50 + 100.0 * (i / n) / n, 100.0 / n, int(state.range(1)));
  space.measure(state);
}
BENCHMARK(elements)
    ->ArgNames({"elements", "squares"})
    ->Args({100'000, 2})
    ->Args({10'000, 1})
    ->Unit(benchmark::kMillisecond);

void shapes(benchmark::State& state) {
  Space space;
  for (int i = 0; i < state.range(0); ++i) {
    const double x = i % 100 - 50, y = i / 100 * 10000.0 / double(state.range(0)) - 50;
    const double corners[] = {x, y, 0, x + 0.8, y, 0, x + 0.8, y + 0.8, 0, x, y + 0.8, 0};
    space.element([&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  }
  space.measure(state);
}
BENCHMARK(shapes)->ArgName("shapes")->Arg(10'000)->Unit(benchmark::kMillisecond);

void wideLines(benchmark::State& state) {
  Space space;
  constexpr int together = 100;
  for (int i = 0; i < state.range(0) / together; ++i) {
    std::vector<Vec3d> points;
    for (int k = 0; k <= together; ++k)
      points.push_back({k - 50.0, 0.05 * (i % 2000) - 50 + std::sin(k * 0.7 + i), 4 * std::cos(k * 0.3)});
    space.element([&](RDElement* e) {
      rd_setElemMatSymb(e, space.wide);
      rd_addLineStrip(e, together + 1, &points[0].x);
    });
  }
  space.measure(state);
}
BENCHMARK(wideLines)->ArgName("segments")->Arg(200'000)->Unit(benchmark::kMillisecond);

// A drawing: shapes with outlines, and lines over them.
void plan(benchmark::State& state) {
  Space space;
  const double p[][3] = {{-50, -50, -10}, {50, -50, -10}, {-50, 50, -10}, {-50, -50, 10}};
  rd_defineFrustum(space.view, p[0], p[1], p[2], p[3], 1);
  state.range(1) ? rd_viewSmooth(space.view, 0, 0) : rd_viewWireframe(space.view, 0, 0);
  for (int i = 0; i < state.range(0); ++i) {
    const double x = i % 100 - 50, y = i / 100 * 10000.0 / double(state.range(0)) - 50;
    const double corners[] = {x, y, 0, x + 0.8, y, 0, x + 0.8, y + 0.8, 0, x, y + 0.8, 0}, *const line = corners + 3;
    space.element([&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    space.element([&](RDElement* e) {
      rd_setElemMatSymb(e, state.range(2) ? space.soft : space.wide);
      rd_addLineStrip(e, 3, line);
    });
  }
  space.measure(state);
}
BENCHMARK(plan)
    ->ArgNames({"shapes", "solid", "soft"})
    ->ArgsProduct({{10'000}, {0, 1}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

}  // namespace
