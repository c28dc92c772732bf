// Boxes on a floor under the sun: a paint with its shadows, and without.

#include <benchmark/benchmark.h>

#include <cmath>

#include "bench/support/allocations.h"
#include "rendara.h"

namespace {

void boxes(benchmark::State& state) {
  const int count = int(state.range(0)), side = int(std::ceil(std::sqrt(count)));
  const double size[] = {1920, 1080}, corner[] = {0, 0}, extent = side * 2.0;
  const float paper[] = {1, 1, 1}, dim[] = {0.3f, 0.3f, 0.3f}, bright[] = {0.7f, 0.7f, 0.7f};
  const HWND window = rdw_create(0, 0, 1920, 1080);
  rd_init(window, 0);
  RDView* const view = rd_createView();
  RDCache* const cache = rd_createCache(0);
  rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
  const double eye[] = {extent / 2, -extent, extent}, ahead[] = {0, 1, -0.8}, up[] = {0, 0, 1}, sun[] = {1, 0.5, -1};
  rd_defineCamera(view, eye, ahead, up, -extent / 2, extent / 2, -extent / 3.5, extent / 3.5, extent / 10, extent * 5,
                  extent * 1.2, 1);
  state.range(1) ? rd_viewPhong(view, 0, 0) : rd_viewSmooth(view, 0, 0);
  rd_addAmbientLight(view, dim), rd_addLight(view, bright, 1, nullptr, sun, 0, 0);
  const auto add = [&](uint32_t id, double x, double y, double z, double w, double h) {
    double points[8][3];
    for (int i = 0; i < 8; ++i)
      points[i][0] = x + (i & 1) * w, points[i][1] = y + (i >> 1 & 1) * w, points[i][2] = z + (i >> 2) * h;
    const int32_t faces[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
    RDElement* const e = rd_beginElement(cache, id, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0));
    rd_addIndexedPolys(e, 4, 24, faces, nullptr, nullptr, points[0], nullptr, nullptr, nullptr, 0);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
  };
  add(1, 0, 0, -1, extent, 1);
  for (int i = 0; i < count; ++i) add(uint32_t(i + 2), i % side * 2.0, i / side * 2.0, 0, 1, 1 + i % 3);
  rd_paintFrame(view, 9, nullptr, nullptr);
  countAllocations(state, [&] { rd_paintFrame(view, 9, nullptr, nullptr); });
  state.SetItemsProcessed(state.iterations() * count);
  rd_deleteAll();
  rdw_destroy(window);
}
BENCHMARK(boxes)
    ->ArgNames({"boxes", "shadows"})
    ->ArgsProduct({{100, 10'000}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
