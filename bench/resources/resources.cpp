// How fast symbologies are defined and merged, textures loaded, gradients drawn and float images mapped.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "rendara/resources.h"
#include "resources/gradient.h"
#include "resources/symbology.h"
#include "resources/tone.h"

namespace {

void millionDefinitions(benchmark::State& state) {
  for (auto _ : state)
    for (uint32_t i = 0; i < 1000000; ++i) benchmark::DoNotOptimize(rd_defineMatSymb(i % 1000, 0xFF, 1, 0));
  state.SetItemsProcessed(state.iterations() * 1000000);
}
BENCHMARK(millionDefinitions)->Unit(benchmark::kMillisecond);

void repeatedMerges(benchmark::State& state) {
  const MatSymb* override = rd_defineMatSymb(0x123456, 0, 3, 0);
  std::vector<const MatSymb*> bases;
  for (uint32_t i = 0; i < 1000; ++i) bases.push_back(rd_defineMatSymb(i, 0, 1, 0));
  for (auto _ : state)
    for (const MatSymb* base : bases)
      benchmark::DoNotOptimize(mergeMatSymb(base, override, merge::LineColor | merge::Width));
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(repeatedMerges);

// Argument: the texel format.
void loadTexture(benchmark::State& state) {
  constexpr int side = 2048;
  const std::vector<uint32_t> texels(side * side, 0x80402010);
  for (auto _ : state) rd_defineTexture(1, nullptr, side, side, 1, uint32_t(state.range(0)), texels.data());
  state.SetItemsProcessed(state.iterations() * side * side);
}
BENCHMARK(loadTexture)->DenseRange(0, 5)->Unit(benchmark::kMillisecond);

void resampleTexture(benchmark::State& state) {
  const std::vector<uint32_t> texels(3000 * 2000, 0x80402010);
  for (auto _ : state) rd_defineTexture(1, nullptr, 3000, 2000, 1, 0, texels.data());
  state.SetItemsProcessed(state.iterations() * 3000 * 2000);
}
BENCHMARK(resampleTexture)->Unit(benchmark::kMillisecond);

void gradient(benchmark::State& state) {
  const uint32_t stops[] = {0xFF, 0xFF00, 0xFF0000};
  for (auto _ : state) {
    rd_defineGradientFill(0.5, 0.2, 2, 3, stops, nullptr, nullptr, nullptr);
    deleteGradients();
  }
}
BENCHMARK(gradient)->Unit(benchmark::kMillisecond);

// As lines have them that are coloured by their loads: alike but for the colours.
void manyGradients(benchmark::State& state) {
  const auto count = uint32_t(state.range(0));
  for (auto _ : state) {
    for (uint32_t i = 0; i < count; ++i) {
      const uint32_t stops[] = {i, 0xFF0000};
      rd_defineGradientFill(0, 0, 1, 2, stops, nullptr, nullptr, nullptr);
    }
    deleteGradients();
  }
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(manyGradients)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

constexpr int width = 3840, height = 2160;

std::vector<float> image() {
  std::vector<float> rgb(3 * size_t(width) * height);
  for (size_t i = 0; i < rgb.size(); ++i) rgb[i] = float(i * 2654435761u % 1000) / 500;
  return rgb;
}

// Arguments: mode (1 measures the image too, 3 only maps), and whether it has a gamma.
void toneMap(benchmark::State& state) {
  const std::vector<float> rgb = image();
  std::vector<uint32_t> out(size_t(width) * height);
  ToneTerms terms;
  terms.scale = 0.4f;
  terms.whiteTerm = 1;
  terms.gamma = state.range(1) ? 2.2f : 1;
  for (auto _ : state)
    toneMapBuffer(int32_t(state.range(0)), &terms, nullptr, width, height, rgb.data(), nullptr, false, nullptr, nullptr,
                  0, out.data());
  state.SetItemsProcessed(state.iterations() * width * height);
}
BENCHMARK(toneMap)->Args({1, 0})->Args({3, 0})->Args({3, 1})->Unit(benchmark::kMillisecond);

// The same as toneMap/3/0, written down as the formula stands.
void toneMapPlainLoop(benchmark::State& state) {
  const std::vector<float> rgb = image();
  std::vector<uint32_t> out(size_t(width) * height);
  const float scale = 0.4f, whiteTerm = 1;
  for (auto _ : state) {
    for (size_t i = 0; i < out.size(); ++i) {
      float c[3] = {rgb[3 * i], rgb[3 * i + 1], rgb[3 * i + 2]};
      const float l = 0.212671f * c[0] + 0.71516f * c[1] + 0.072169f * c[2];
      if (l > 0) {
        const float f = scale * (1 + l * scale * whiteTerm) / (1 + l * scale);
        for (float& v : c) v *= f;
      }
      const float brightest = std::max({c[0], c[1], c[2]});
      if (brightest > 1)
        for (float& v : c) v *= 1 / brightest;
      out[i] = uint32_t(channelToByte(c[0])) << 16 | uint32_t(channelToByte(c[1])) << 8 | channelToByte(c[2]);
    }
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * width * height);
}
BENCHMARK(toneMapPlainLoop)->Unit(benchmark::kMillisecond);

}  // namespace
