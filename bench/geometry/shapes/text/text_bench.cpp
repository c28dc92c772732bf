// Glyphs a second that fonts take, and characters a second on screen.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "bench/support/allocations.h"
#include "tests/support/bound_view.h"

namespace {

std::vector<RDGlyphRecord> ring() {
  std::vector<RDGlyphRecord> records;
  for (const double r : {0.45, 0.3}) {
    const double points[5][2] = {{0.5 + r, 0.5}, {r, 0}, {0.5, 0.5}, {0, r}, {0.5 + r, 0.5}};
    constexpr uint32_t roles[] = {0x110, 0x130, 0x120, 0x130, 0x111};
    for (int i = 0; i < 5; ++i) records.push_back({points[i][0], points[i][1], 0, 1, 0, roles[i], {}});
  }
  return records;
}

void addGlyphs(benchmark::State& state) {
  const auto records = ring();
  const double origin[] = {0, 0};
  for (auto _ : state) {
    rd_deleteFonts();
    for (int code = 0; code < 256; ++code)
      rd_addGlyphToFont(1, uint16_t(code), origin, int32_t(records.size()), records.data(), int32_t(state.range(0)));
  }
  state.SetItemsProcessed(state.iterations() * 256);
}
BENCHMARK(addGlyphs)->Arg(0)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

// 100,000 characters of 8 or 40 pixels.
void paintText(benchmark::State& state) {
  BoundView view(1000, 1000);
  const auto records = ring();
  const double origin[] = {0, 0}, size = double(state.range(0)), x[] = {size, 0, 0}, y[] = {0, -size, 0};
  rd_addGlyphToFont(1, 65, origin, int32_t(records.size()), records.data(), 1);
  const std::vector<uint16_t> codes(100, 65);
  for (int line = 0; line < 1000; ++line) {
    std::vector<double> places;
    for (int i = 0; i < 100; ++i) places.insert(places.end(), {i * 10.0, line + 1.0, 0});
    view.element(rd_defineMatSymb(0, 0, 1, 0),
                 [&](RDElement* e) { rd_addTextString(e, 1, 100, 0, codes.data(), places.data(), x, y, nullptr); });
  }
  rd_paintFrame(view.view, 9, nullptr, nullptr);
  countAllocations(state, [&] { rd_paintFrame(view.view, 9, nullptr, nullptr); });
  state.SetItemsProcessed(state.iterations() * 100000);
}
BENCHMARK(paintText)->Arg(8)->Arg(40)->Unit(benchmark::kMillisecond);

// 100,000 characters again, in elements of five: as many labels as a map has.
void paintLabels(benchmark::State& state) {
  BoundView view(1000, 1000);
  const auto records = ring();
  const double origin[] = {0, 0}, x[] = {8, 0, 0}, y[] = {0, -8, 0};
  rd_addGlyphToFont(1, 65, origin, int32_t(records.size()), records.data(), 1);
  const std::vector<uint16_t> codes(5, 65);
  for (int label = 0; label < 20000; ++label) {
    std::vector<double> places;
    for (int i = 0; i < 5; ++i) places.insert(places.end(), {label % 20 * 50 + i * 10.0, label / 20 + 1.0, 0});
    view.element(rd_defineMatSymb(0, 0, 1, 0),
                 [&](RDElement* e) { rd_addTextString(e, 1, 5, 0, codes.data(), places.data(), x, y, nullptr); });
  }
  rd_paintFrame(view.view, 9, nullptr, nullptr);
  countAllocations(state, [&] { rd_paintFrame(view.view, 9, nullptr, nullptr); });
  state.SetItemsProcessed(state.iterations() * 100000);
}
BENCHMARK(paintLabels)->Unit(benchmark::kMillisecond);

// The same, turned, each frame at another zoom: nothing that was kept fits.
void paintZoomedLabels(benchmark::State& state) {
  BoundView view(1000, 1000);
  const auto records = ring();
  const double origin[] = {0, 0};
  rd_addGlyphToFont(1, 65, origin, int32_t(records.size()), records.data(), 1);
  const std::vector<uint16_t> codes(5, 65);
  for (int label = 0; label < 20000; ++label) {
    const double c = 8 * std::cos(label), s = 8 * std::sin(label), x[] = {c, s, 0}, y[] = {s, -c, 0};
    std::vector<double> places;
    for (int i = 0; i < 5; ++i) places.insert(places.end(), {label % 20 * 50 + i * c, label / 20 + i * s, 0});
    view.element(rd_defineMatSymb(0, 0, 1, 0),
                 [&](RDElement* e) { rd_addTextString(e, 1, 5, 0, codes.data(), places.data(), x, y, nullptr); });
  }
  int frame = 0;
  for (auto _ : state) {
    const double side = 1000 / (1 + 0.001 * (++frame % 400));
    const double p[4][3] = {{0, side, -1}, {side, side, -1}, {0, 0, -1}, {0, side, 1}};
    rd_defineFrustum(view.view, p[0], p[1], p[2], p[3], 1);
    rd_paintFrame(view.view, 9, nullptr, nullptr);
  }
  state.SetItemsProcessed(state.iterations() * 100000);
}
BENCHMARK(paintZoomedLabels)->Unit(benchmark::kMillisecond);

// 20,000 large characters in one string, of which few are in the view.
void paintLongText(benchmark::State& state) {
  BoundView view(1000, 1000);
  const auto records = ring();
  const double origin[] = {0, 0}, x[] = {40, 0, 0}, y[] = {0, -40, 0};
  rd_addGlyphToFont(1, 65, origin, int32_t(records.size()), records.data(), 1);
  const std::vector<uint16_t> codes(20000, 65);
  std::vector<double> places;
  for (int i = 0; i < 20000; ++i) places.insert(places.end(), {i % 200 * 40.0, i / 200 * 50.0, 0});
  view.element(rd_defineMatSymb(0, 0, 1, 0),
               [&](RDElement* e) { rd_addTextString(e, 1, 20000, 0, codes.data(), places.data(), x, y, nullptr); });
  rd_paintFrame(view.view, 9, nullptr, nullptr);
  countAllocations(state, [&] { rd_paintFrame(view.view, 9, nullptr, nullptr); });
}
BENCHMARK(paintLongText)->Unit(benchmark::kMillisecond);

}  // namespace
