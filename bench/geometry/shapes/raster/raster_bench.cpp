// Icons and tiles of images a second; what their selection, loading and keeping costs.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <cmath>

#include "bench/support/allocations.h"
#include "tests/geometry/shapes/raster/image_host.h"

namespace {

constexpr int side = 1024;

std::vector<double> square(double size) { return {0, 0, 0, size, 0, 0, 0, size, 0, size, size, 0}; }

void paintIcons(benchmark::State& state) {
  constexpr int count = 10000;
  BoundView view(side, side);
  const std::vector<uint32_t> texels(size_t(state.range(0) * state.range(0)), 0xFF8040C0);
  rd_defineIcon(7, nullptr, int32_t(state.range(0)), int32_t(state.range(0)), 0, 1, texels.data());
  for (int i = 0; i < count; ++i)
    view.element(rd_defineMatSymb(0, 0, 1, 0), [=](RDElement* e) {
      const double at[] = {i % 100 * 10.0, i / 100 * 10.0, 0};
      rd_addIcon(e, 7, 0, at, nullptr);
    });
  rd_paint(view.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(paintIcons)->Arg(8)->Arg(16)->Arg(32)->Unit(benchmark::kMillisecond);

// What a plot itself costs.
void paintNothing(benchmark::State& state) {
  PlotView plot(side, side);
  rd_plotTile(plot.view, 0, nullptr, nullptr);
  countAllocations(state, [&] { rd_plotTile(plot.view, 0, nullptr, nullptr); });
}
BENCHMARK(paintNothing)->Unit(benchmark::kMillisecond);

// An image whose tiles fill the view, all of them known.
void paintTiles(benchmark::State& state) {
  ImageHost host;
  host.width = host.height = side;
  host.tile = int32_t(state.range(0));
  PlotView plot(side, side);
  RDMultiResImage* const image =
      rd_defineMultiResImage(square(side).data(), side, side, host.tile, host.tile, 0, 1, 0, 1);
  rd_plotTile(plot.view, 0, nullptr, nullptr);
  plot.capture(image);
  const size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
  rd_plotTile(plot.view, 0, nullptr, nullptr);
  const size_t tiles = host.asked.size(), kept = mallinfo2().uordblks + mallinfo2().hblkhd - before;
  countAllocations(state, [&] { rd_plotTile(plot.view, 0, nullptr, nullptr); });
  state.SetItemsProcessed(state.iterations() * int64_t(tiles));
  state.counters["bytes a texel"] = double(kept) / (side * side);
  rd_deleteMultiResImage(image);
}
BENCHMARK(paintTiles)->Arg(16)->Arg(64)->Arg(256)->Unit(benchmark::kMillisecond);

// A level plain in perspective: many levels meet.
void paintPlain(benchmark::State& state) {
  ImageHost host;
  host.width = host.height = 1 << 16;
  PlotView plot(side, side);
  const double eye[] = {500, -10, 20}, ahead[] = {0, 1, -0.2}, up[] = {0, 0.2, 1};
  rd_defineCamera(plot.view, eye, ahead, up, -1, 1, -1, 1, 1, 10000, 1, 1);
  RDMultiResImage* const image =
      rd_defineMultiResImage(square(1000).data(), host.width, host.height, 256, 256, 0, 1, 0, 9);
  plot.capture(image);
  rd_plotTile(plot.view, 0, nullptr, nullptr);
  const size_t tiles = host.asked.size();
  countAllocations(state, [&] { rd_plotTile(plot.view, 0, nullptr, nullptr); });
  state.SetItemsProcessed(state.iterations() * int64_t(tiles));
  rd_deleteMultiResImage(image);
}
BENCHMARK(paintPlain)->Unit(benchmark::kMillisecond);

// In an image of 2^31 texels, seen so large that a texel covers 2^n pixels.
void selectTiles(benchmark::State& state) {
  BoundView view(side, side);
  const double width = std::ldexp(65536, int(state.range(0))), height = width / 2;
  const double x = -width / 3, y = -height / 3;
  const double corners[] = {x, y, 0, x + width, y, 0, x, y + height, 0, x + width, y + height, 0};
  RDMultiResImage* const image = rd_defineMultiResImage(corners, 65536, 32768, 256, 256, 0, 1, 0, 9);
  int32_t tiles[3000], count = 0;
  countAllocations(state, [&] { count = rd_getVisibleTiles(view.view, image, nullptr, 3000, tiles); });
  state.counters["tiles"] = count;
  rd_deleteMultiResImage(image);
}
BENCHMARK(selectTiles)->Arg(-8)->Arg(-4)->Arg(0)->Arg(4)->Unit(benchmark::kMicrosecond);

void loadTiles(benchmark::State& state) {
  BoundView view;
  const uint32_t colours[] = {0, 0xFFFFFF};
  const auto format = int32_t(state.range(0));
  RDMultiResImage* const image =
      rd_defineMultiResImage(square(256).data(), 256, 256, 256, 256, 0,
                             format < 8 ? format : rd_defineCIFormat(format - 7, 2, colours), 0x30, 1);
  std::vector<uint8_t> texels(256 * 256 * 4);
  if (format == 9)
    for (size_t i = 0; i < texels.size(); i += 2) texels[i] = 5;
  for (auto _ : state) {
    RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
    rd_addImageTile(e, image, 0, 0, 0, 256, 0, 256, 256, texels.data());
    rd_endElement(e);
    rd_deleteElement(e);
  }
  state.SetItemsProcessed(state.iterations());
  rd_deleteMultiResImage(image);
}
BENCHMARK(loadTiles)->Arg(1)->Arg(2)->Arg(4)->Arg(8)->Arg(9)->Unit(benchmark::kMicrosecond);

}  // namespace
