#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "platform/window.h"

namespace {

constexpr int width = 1920, height = 1080;
constexpr int64_t bytes = int64_t(4) * width * height;

void copyIntoWindow(benchmark::State& state) {
  const HWND window = rdw_create(0, 0, width, height);
  const MemoryDC picture(width, height);
  for (auto _ : state) copyToDC(rdw_dc(window), 0, 0, width, height, picture.dc(), 0, 0);
  state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK(copyIntoWindow);

// What the memory gives at most.
void copyMemory(benchmark::State& state) {
  std::vector<char> from(bytes), to(bytes);
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), bytes);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK(copyMemory);

}  // namespace
