// Lines and curves a second: added, painted thin, wide and dashed, and dashed uphill and from far away.
#include <cmath>
#include <vector>

#include "bench/support/allocations.h"
#include "tests/support/bound_view.h"

namespace {

constexpr int lines = 2000, points = 50;
constexpr double up[] = {0, 0, 1};

std::vector<double> wave(int i, double height = 0) {
  std::vector<double> p;
  for (int k = 0; k < points; ++k)
    p.insert(p.end(), {20.0 + k * 19, 10 + i % 100 * 9.8 + 4 * std::sin(k * 0.7 + i), height * std::sin(k * 0.2)});
  return p;
}

void addLines(benchmark::State& state) {
  BoundView view(1000, 1000);
  const std::vector<double> p = wave(0);
  for (auto _ : state) {
    RDElement* e = rd_beginElement(view.cache, 1, nullptr);
    for (int i = 0; i < lines; ++i) rd_addLineStrip(e, points, p.data());
    rd_endElement(e);
    state.PauseTiming();
    rd_deleteElement(e);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * lines);
}
BENCHMARK(addLines);

enum Kind : int64_t { Thin, Wide, Dashed, DashedUphill, DashedAfar, Circles, Splines };

void paint(benchmark::State& state) {
  BoundView view(1000, 1000);
  const int64_t kind = state.range(0);
  const double dash = kind == DashedAfar ? 0.005 : 5;
  const float dashes[] = {float(dash), float(dash)};
  rd_defineLineDashLengths(1, 1, dashes);
  const RDMatSymb* symbology = kind == Thin || kind > DashedAfar
                                   ? rd_defineMatSymb(0, 0, 1, 0)
                                   : rd_defineMatSymbExt(0, 0, 0, 0, 4, 4, 0, kind == Wide ? 0 : 1, 0);
  for (int i = 0; i < lines; ++i)
    view.element(symbology, [&](RDElement* e) {
      const std::vector<double> p = wave(i, kind == DashedUphill ? 50 : 0);
      const double centre[] = {p[0] + 40, p[1] + 10, 0};
      if (kind == Circles)
        rd_addCircle(e, centre, up, 30, 0);
      else if (kind == Splines)
        rd_addBSpline(e, 4, 0, points, 0, p.data(), nullptr, 0, nullptr);
      else
        rd_addLineStrip(e, points, p.data());
    });
  rd_paint(view.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * lines);
}
BENCHMARK(paint)
    ->ArgName("kind")
    ->Arg(Thin)
    ->Arg(Wide)
    ->Arg(Dashed)
    ->Arg(DashedUphill)
    ->Arg(DashedAfar)
    ->Arg(Circles)
    ->Arg(Splines)
    ->Unit(benchmark::kMillisecond);

// Dashed splines in a view that tilts to and fro: below half a degree their distances are used again.
void tiltSplines(benchmark::State& state) {
  BoundView view(1000, 1000);
  const float dashes[] = {5, 5};
  rd_defineLineDashLengths(1, 1, dashes);
  const RDMatSymb* symbology = rd_defineMatSymbExt(0, 0, 3, 0, 0, 0, 0, 1, 0);
  for (int i = 0; i < lines / 10; ++i)
    view.element(symbology,
                 [&](RDElement* e) { rd_addBSpline(e, 4, 0, points, 0, wave(i).data(), nullptr, 0, nullptr); });
  const double tilt = double(state.range(0)) / 10 * M_PI / 180;
  bool tilted = false;
  const auto turnAndPaint = [&] {
    const double a = (tilted = !tilted) ? tilt : 0, eye[] = {500, 500, -500}, ahead[] = {std::sin(a), 0, std::cos(a)};
    const double top[] = {0, -1, 0};
    rd_defineCamera(view.view, eye, ahead, top, -500, 500, -500, 500, 10, 1000, 500, 0);
    rd_paint(view.view, 9, nullptr, nullptr, 1);
  };
  turnAndPaint();
  for (auto _ : state) turnAndPaint();
  state.SetItemsProcessed(state.iterations() * lines / 10);
}
BENCHMARK(tiltSplines)->ArgName("tenths of a degree")->Arg(0)->Arg(4)->Arg(20)->Unit(benchmark::kMillisecond);

}  // namespace
