// Large drawings as a host has them: short line strips and small shapes, drawn one district after the other, some
// outside the view, painted, panned, located in and edited.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <vector>

#include "rendara.h"

namespace {

struct Drawing {
  HWND window = rdw_create(0, 0, 1200, 800);
  RDView* view;
  RDCache* cache = rd_createCache(1);
  std::vector<const RDMatSymb*> symbologies;
  std::vector<RDElement*> elements;
  std::mt19937 random{7};

  // Scattered: listed in another order than built, as after many edits.
  Drawing(int64_t count, uint32_t looks, bool scattered = false, uint32_t transparency = 0) {
    const double size[] = {1200, 800}, corner[] = {0, 0};
    const float paper[] = {1, 1, 1};
    rd_init(window, 0);
    view = rd_createView();
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    rd_viewWireframe(view, 0, 0);
    moveTo(0);
    for (uint32_t i = 0; i < looks; ++i)
      symbologies.push_back(rd_defineMatSymb((0xC0 + i * 0x101000) | transparency, 0xFFC080 | transparency, 1, 0));
    for (uint32_t i = 0; i < count; ++i) elements.push_back(build(i));
    if (scattered) std::shuffle(elements.begin(), elements.end(), random);
    for (RDElement* element : elements) rd_assignElementToView(view, element, 0);
  }
  ~Drawing() {
    rd_deleteAll();
    rdw_destroy(window);
  }

  double upTo(double range) { return range * random() / double(std::mt19937::max()); }

  RDElement* build(uint32_t i) {
    RDElement* const element = rd_beginElement(cache, i + 1, nullptr);
    rd_setElemMatSymb(element, symbologies[i % symbologies.size()]);
    std::minstd_rand district(1 + i / 500);
    const double x = district() % 1440 + upTo(60) - 150, y = district() % 960 + upTo(40) - 100;
    if (i % 4 == 3) {
      const double corners[] = {x, y, 0, x + 4, y, 0, x + 4, y + 4, 0, x, y + 4, 0};
      rd_addShape(element, 4, corners, 1);
    } else {
      double points[15] = {};
      for (int k = 0; k < 15; k += 3) points[k] = x + upTo(10), points[k + 1] = y + upTo(10);
      rd_addLineStrip(element, 5, points);
    }
    rd_endElement(element);
    return element;
  }

  void moveTo(double x) {
    const double origin[] = {x, 0, -10}, right[] = {x + 1200, 0, -10}, up[] = {x, 800, -10}, front[] = {x, 0, 10};
    rd_defineFrustum(view, origin, right, up, front, 1);
  }
  void paint() { rd_paint(view, 9, nullptr, nullptr, 1); }
};

void sizes(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"elements", "symbologies"})->Args({1'000'000, 1})->Args({100'000, 10});
  benchmark->Unit(benchmark::kMillisecond);
}

void paintLarge(benchmark::State& state) {
  Drawing drawing(state.range(0), uint32_t(state.range(1)));
  for (auto _ : state) drawing.paint();
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(paintLarge)->Apply(sizes);

// Only the strip that comes into view is drawn. Scattered, what remains is the walk over all elements.
void panLarge(benchmark::State& state) {
  Drawing drawing(1'000'000, 1, state.range(0));
  drawing.paint();
  double x = 0;
  for (auto _ : state) {
    drawing.moveTo(x = x < 100 ? x + 8 : 0);
    rd_scroll(drawing.view);
  }
  state.SetItemsProcessed(state.iterations() * 1'000'000);
}
BENCHMARK(panLarge)->ArgName("scattered")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void locateLarge(benchmark::State& state) {
  Drawing drawing(state.range(0), uint32_t(state.range(1)));
  drawing.paint();
  const double point[] = {600, 400};
  for (auto _ : state) {  // everything under the cursor, so to the end of the list
    rd_bookmark(drawing.view, 0, 0);
    while (rd_locate(drawing.view, point, 2, 0, nullptr, nullptr)) {}
  }
}
BENCHMARK(locateLarge)->Apply(sizes);

// Every tenth element is deleted and comes back anew.
void editLarge(benchmark::State& state) {
  Drawing drawing(state.range(0), uint32_t(state.range(1)));
  drawing.paint();
  for (auto _ : state) {
    for (size_t i = 0; i < drawing.elements.size(); i += 10) rd_deleteElement(drawing.elements[i]);
    for (size_t i = 0; i < drawing.elements.size(); i += 10)
      rd_assignElementToView(drawing.view, drawing.elements[i] = drawing.build(uint32_t(i)), 0);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0) / 10);
}
BENCHMARK(editLarge)->Apply(sizes);

// A tenth of what waits for the later passes of a paint leaves the view and comes back.
void removeTransparent(benchmark::State& state) {
  Drawing drawing(state.range(0), uint32_t(state.range(1)), false, 0x80000000);
  for (auto _ : state) {
    state.PauseTiming();
    drawing.paint();
    state.ResumeTiming();
    for (size_t i = 0; i < drawing.elements.size(); i += 10)
      rd_removeElementIDFromView(drawing.view, uint32_t(i + 1), nullptr);
    for (size_t i = 0; i < drawing.elements.size(); i += 10)
      rd_assignElementToView(drawing.view, drawing.elements[i], 0);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0) / 10);
}
BENCHMARK(removeTransparent)->Apply(sizes);

}  // namespace
