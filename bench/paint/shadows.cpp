// Boxes on a floor and racks of pipes under the sun: a paint with shadows, and without.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>

#include "bench/support/allocations.h"
#include "rendara.h"

namespace {

// A window with a view of a floor as wide as `extent`, whose first light casts the shadows.
struct Site {
  HWND window = rdw_create(0, 0, 1920, 1080);
  RDView* view;
  RDCache* cache;
  uint32_t parts = 0;

  Site(double extent, bool shadows, int suns = 1) {
    const double size[] = {1920, 1080}, corner[] = {0, 0};
    const float paper[] = {1, 1, 1}, dim[] = {0.3f, 0.3f, 0.3f}, bright[] = {0.7f, 0.7f, 0.7f};
    rd_init(window, 0);
    view = rd_createView(), cache = rd_createCache(0);
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    shadows ? rd_viewPhong(view, 0, 0) : rd_viewSmooth(view, 0, 0);
    rd_addAmbientLight(view, dim);
    for (int i = 0; i < suns; ++i) {
      const double sun[] = {1 - 0.05 * i, 0.5 + 0.05 * i, -1};
      rd_addLight(view, bright, 1, nullptr, sun, 0, 0);
    }
    box(0, 0, -1, extent, 1);
  }
  ~Site() {
    rd_deleteAll();
    rdw_destroy(window);
  }
  template <class Add>
  void part(Add add) {
    RDElement* const e = rd_beginElement(cache, ++parts, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0));
    add(e);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
  }
  void box(double x, double y, double z, double w, double h) {
    double points[8][3];
    for (int i = 0; i < 8; ++i)
      points[i][0] = x + (i & 1) * w, points[i][1] = y + (i >> 1 & 1) * w, points[i][2] = z + (i >> 2) * h;
    const int32_t faces[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
    part([&](RDElement* e) {
      rd_addIndexedPolys(e, 4, 24, faces, nullptr, nullptr, points[0], nullptr, nullptr, nullptr, 0);
    });
  }
  void paint(benchmark::State& state) {
    rd_paintFrame(view, 9, nullptr, nullptr);
    countAllocations(state, [&] { rd_paintFrame(view, 9, nullptr, nullptr); });
    state.SetItemsProcessed(state.iterations() * parts);
  }
};

void boxes(benchmark::State& state) {
  const int count = int(state.range(0)), side = int(std::ceil(std::sqrt(count)));
  const double extent = side * 2.0, eye[] = {extent / 2, -extent, extent}, ahead[] = {0, 1, -0.8}, up[] = {0, 0, 1};
  Site site(extent, state.range(1));
  rd_defineCamera(site.view, eye, ahead, up, -extent / 2, extent / 2, -extent / 3.5, extent / 3.5, extent / 10,
                  extent * 5, extent * 1.2, 1);
  for (int i = 0; i < count; ++i) site.box(i % side * 2.0, i / side * 2.0, 0, 1, 1 + i % 3);
  site.paint(state);
}
BENCHMARK(boxes)
    ->ArgNames({"boxes", "shadows"})
    ->ArgsProduct({{100, 10'000}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// Racks of pipes, seen as a whole or by somebody who walks through them.
void pipes(benchmark::State& state) {
  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1};
  Site site(100, state.range(1), int(std::max<int64_t>(state.range(1), 1)));
  for (int i = 0; i < 5000; ++i) {
    const double radius = 0.05 + 0.03 * (i % 6), length = 2 + i % 7, at = i / 500 * 9 + 5, place = i % 50 / 5 * 0.6;
    const double from[] = {i % 500 / 50 * 9.0 + 5, at + place, 1 + i % 5 * 1.2};
    const double to[] = {from[0] + (i % 11 ? length : 0), from[1], i % 11 ? from[2] : 0};
    site.part([&](RDElement* e) { rd_addCone(e, i % 11 ? y : x, i % 11 ? z : y, from, to, radius, radius, 1); });
  }
  const double all[] = {-30, -50, 45}, towards[] = {80, 95, -45}, inside[] = {20, 2, 2}, through[] = {40, 30, 1.5};
  state.range(0) ? rd_defineCamera(site.view, inside, through, z, -7, 7, -4, 4, 0.5, 400, 10, 1)
                 : rd_defineCamera(site.view, all, towards, z, -7, 7, -4, 4, 1, 400, 10, 1);
  site.paint(state);
}
BENCHMARK(pipes)
    ->ArgNames({"inside", "lights"})
    ->ArgsProduct({{0, 1}, {0, 1, 2, 4, 8}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
