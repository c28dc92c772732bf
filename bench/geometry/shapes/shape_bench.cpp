// Shapes a second: added to elements, and painted.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <cmath>
#include <vector>

#include "bench/support/allocations.h"
#include "tests/support/bound_view.h"

namespace {

std::vector<double> star(int64_t corners, double x, double y, double size) {
  std::vector<double> points;
  for (int64_t i = 0; i < corners; ++i) {
    const double a = 2 * M_PI * double(i) / double(corners), r = corners > 4 && i % 2 ? size / 2 : size;
    points.insert(points.end(), {x + r * std::cos(a), y + r * std::sin(a), 0});
  }
  return points;
}

void addShapes(benchmark::State& state) {
  BoundView view(1000, 1000);
  const std::vector<double> points = star(state.range(0), 500, 500, 100);
  for (auto _ : state) {
    RDElement* e = rd_beginElement(view.cache, 1, nullptr);
    for (int i = 0; i < 100; ++i) rd_addShape(e, int32_t(state.range(0)), points.data(), 1);
    rd_endElement(e);
    state.PauseTiming();
    rd_deleteElement(e);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * 100);
}
BENCHMARK(addShapes)->Arg(4)->Arg(100)->Arg(1000)->Arg(8000);

void paintShapes(benchmark::State& state) {
  BoundView view(1000, 1000);
  const RDMatSymb* symbology = rd_defineMatSymb(0, 0xFFC080, 1, 0);
  for (int i = 0; i < 10000; ++i)
    view.element(symbology, [&](RDElement* e) {
      rd_addShape(e, int32_t(state.range(0)), star(state.range(0), i % 100 * 10, i / 100 * 10, 5).data(), 1);
    });
  for (int warm = 0; warm < 2; ++warm) rd_paint(view.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * 10000);
}
BENCHMARK(paintShapes)->Arg(4)->Arg(100)->Unit(benchmark::kMillisecond);

enum Kind { Quad, Crossed, Plate, Strip, Arc };

// Each about ten units wide.
void add(RDElement* e, int64_t kind, double x, double y) {
  const double quad[] = {x, y, 0, x + 9, y, 0, x + 9, y + 9, 0, x, y + 9, 0};
  const double crossed[] = {x, y, 0, x + 9, y + 9, 0, x + 9, y, 0, x, y + 9, 0};
  const double centre[] = {x + 4, y + 4, 0}, up[] = {0, 0, 1}, right[] = {1, 0, 0}, down[] = {0, 1, 0};
  const double start = 0, sweep = 4;
  double strip[60];
  switch (kind) {
    case Quad:
      return rd_addShape(e, 4, quad, 1);
    case Crossed:
      return rd_addShape(e, 4, crossed, 1);
    case Plate:
      rd_beginComplexShape(e, 1);
      rd_addShape(e, 4, quad, 1);
      rd_addCircle(e, centre, up, 3, 1);
      return rd_endComplex(e);
    case Strip:
      for (int i = 0; i < 20; ++i) strip[3 * i] = x + i / 2, strip[3 * i + 1] = y + i % 2 * 9, strip[3 * i + 2] = 0;
      return rd_addTriStrip(e, 20, strip);
    default:
      return rd_addArcEllipse(e, centre, nullptr, right, down, 4, 4, &start, &sweep, 1);
  }
}

void addKinds(benchmark::State& state) {
  constexpr int count = 1000;
  BoundView view(1000, 1000);
  size_t bytes = 0;
  for (auto _ : state) {
    state.PauseTiming();
    rd_resetCache(view.cache);
    RDElement* e = rd_beginElement(view.cache, 1, nullptr);
    const size_t before = mallinfo2().uordblks;
    state.ResumeTiming();
    for (int i = 0; i < count; ++i) add(e, state.range(0), i % 100 * 10, i / 100 * 10);
    state.PauseTiming();
    bytes = mallinfo2().uordblks - before;
    rd_endElement(e);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * count);
  state.counters["bytes"] = double(bytes) / count;
}
BENCHMARK(addKinds)->DenseRange(Quad, Arc)->ArgName("kind");

void paintKinds(benchmark::State& state) {
  BoundView view(1000, 1000);
  const RDMatSymb* symbology = rd_defineMatSymb(0, 0xFFC080, 1, 0);
  for (int i = 0; i < 10000; ++i)
    view.element(symbology, [&](RDElement* e) { add(e, state.range(0), i % 100 * 10, i / 100 * 10); });
  for (int warm = 0; warm < 2; ++warm) rd_paint(view.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * 10000);
}
BENCHMARK(paintKinds)->DenseRange(Quad, Arc)->ArgName("kind")->Unit(benchmark::kMillisecond);

// One pad of a net that is an element, from near.
void paintPadOfNet(benchmark::State& state) {
  BoundView view(1000, 1000);
  view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [](RDElement* e) {
    const double up[] = {0, 0, 1};
    for (int i = 0; i < 10000; ++i) {
      const double centre[] = {i % 100 * 10.0, i / 100 * 10.0, 0};
      rd_addCircle(e, centre, up, 4, 1);
    }
  });
  const double corners[4][3] = {{495, 495, -1}, {505, 495, -1}, {495, 505, -1}, {495, 495, 1}};
  rd_defineFrustum(view.view, corners[0], corners[1], corners[2], corners[3], 1);
  for (auto _ : state) rd_paint(view.view, 9, nullptr, nullptr, 1);
}
BENCHMARK(paintPadOfNet)->Unit(benchmark::kMillisecond);

}  // namespace
