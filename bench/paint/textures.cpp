// Drawings as textures: what one costs, and faces of several colours under it.

#include <benchmark/benchmark.h>

#include "bench/support/allocations.h"
#include "tests/support/bound_view.h"

namespace {

struct Scene : BoundView {
  RDElement* drawing = rd_beginElement(cache, 1'000'000, nullptr);

  Scene() : BoundView(640, 480) {
    rd_viewSmooth(view, 0, 8 | 16 | 32);
    rd_setElemMatSymb(drawing, rd_defineMatSymb(0x0000FF, 0x0000FF, 3, 0));
    const double line[] = {0, 0, 0, 100, 100, 0};
    rd_addLineStrip(drawing, 2, line);
    rd_endElement(drawing);
  }
  void define() {
    const double area[] = {0, 0, 100, 100};
    rd_defineGeometryTexture(1, nullptr, drawing, area, 0, 0);
  }
};

void defineDrawing(benchmark::State& state) {
  Scene scene;
  for (auto _ : state) scene.define();
}
BENCHMARK(defineDrawing)->Unit(benchmark::kMillisecond);

// 400 faces; the number is that of their colours.
void drawingsOnFaces(benchmark::State& state) {
  Scene scene;
  scene.define();
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
  rd_defineGeometryMapping(1, 1, nullptr, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr);
  for (int i = 0; i < 400; ++i) {
    const uint32_t colour = 0x80C0FF + uint32_t(i % state.range(0)) * 0x100;
    scene.element(rd_defineMatSymbExt(0, colour, 1, 0, 0, 0, 0, 0, 1), [&](RDElement* e) {
      const double x = i % 20 * 32, y = i / 20 * 24;
      const double corners[] = {x, y, 0, x + 30, y, 0, x + 30, y + 22, 0, x, y + 22, 0};
      rd_addShape(e, 4, corners, 1);
    });
  }
  rd_paint(scene.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(scene.view, 9, nullptr, nullptr, 1); });
}
BENCHMARK(drawingsOnFaces)->Arg(1)->Arg(40)->Unit(benchmark::kMillisecond);

}  // namespace
