// Frames of a hidden-line display with many edges.

#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "rendara.h"

namespace {

void addBox(RDElement* e, const double* at, const double* size) {
  const double x = at[0], y = at[1], z = at[2], up[] = {0, 0, size[2]};
  const double foot[] = {x, y, z, x + size[0], y, z, x + size[0], y + size[1], z, x, y + size[1], z};
  rd_beginSweepExtrude(e, up, nullptr, 1, 1);
  rd_addShape(e, 4, foot, 1);
  rd_endSweep(e);
}
void addCylinder(RDElement* e, const double* at, const double*) {
  const double a[] = {1, 0, 0}, b[] = {0, 1, 0}, top[] = {at[0], at[1], at[2] + 0.8};
  rd_addCone(e, a, b, at, top, 0.3, 0.3, 1);
}

// A block of solids, seen from a corner, with edges so many pixels wide. They are black on white ones and light on dark
// ones: in two colours their order matters.
void edges(benchmark::State& state, int count, void (*add)(RDElement*, const double*, const double*), int colours = 1) {
  const HWND window = rdw_create(0, 0, 1600, 1000);
  rd_init(window, 0);
  RDView* const view = rd_createView();
  RDCache* const cache = rd_createCache(0);
  const double size[] = {1600, 1000}, corner[] = {0, 0};
  const float paper[] = {1, 1, 1};
  rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
  rd_viewRasterHLine(view, 0, colours > 1);
  rd_setRasterLineScale(view, double(state.range(0)));
  const int side = int(std::ceil(std::cbrt(count)));
  std::mt19937 random(1);
  std::uniform_real_distribution<double> length(0.3, 0.7);
  for (int i = 0; i < count; ++i) {
    const double at[] = {double(i % side), double(i / side % side), double(i / side / side)};
    const double lengths[] = {length(random), length(random), length(random)};
    RDElement* const e = rd_beginElement(cache, uint32_t(i + 1), nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0, i % colours ? 0x804040 : 0xFFFFFF, 1, 0));
    add(e, at, lengths);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
  }
  const double h = side / 2.0, eye[] = {-1.7 * side, -1.2 * side, 1.6 * side}, up[] = {0, 0, 1};
  const double ahead[] = {h - eye[0], h - eye[1], h - eye[2]};
  rd_defineCamera(view, eye, ahead, up, -2.2, 2.2, -1.375, 1.375, 0.5, 400, 5, 1);
  rd_paintFrame(view, 9, nullptr, nullptr);
  for (auto _ : state) rd_paintFrame(view, 9, nullptr, nullptr);
  rd_deleteAll();
  rdw_destroy(window);
}
BENCHMARK_CAPTURE(edges, boxes, 20000, addBox)->Arg(1)->Arg(3)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(edges, cylinders, 5000, addCylinder)->Arg(1)->Arg(3)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(edges, cylindersInTwoColours, 5000, addCylinder, 2)->Arg(1)->Arg(3)->Unit(benchmark::kMillisecond);

}  // namespace
