#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include "bench/support/allocations.h"
#include "frame/binding.h"
#include "frame/pixels.h"
#include "frame/present.h"
#include "platform/machine.h"
#include "rendara.h"
#include "system/system_info.h"
#include "view/view.h"

namespace {

constexpr int width = 1920, height = 1080;

RDView* boundView() {
  const double size[] = {width, height}, corner[] = {0, 0};
  const HWND window = rdw_create(0, 0, width, height);
  rd_init(window, 0);
  RDView* const view = rd_createView();
  rd_assignDC(view, rdw_dc(window), size, corner, size, nullptr);
  rd_paint(view, 9, nullptr, nullptr, 1);
  return view;
}

// rd_init while the slow half of the system information does not answer.
void initWithSilentSystem(benchmark::State& state) {
  Machine silent = Machine::here();
  silent.silentTables = {"Win32_VideoController"};
  setMachine(silent);
  const HWND window = rdw_create(0, 0, 8, 8);
  for (auto _ : state) rd_init(window, 0);
  if (isSysInfoComplete()) state.SkipWithError("waited for the system");
}
BENCHMARK(initWithSilentSystem)->Iterations(1);

// Should take as long as one copy of the picture.
void bindAndPresent(benchmark::State& state) {
  static RDView* const view = boundView();
  countAllocations(state, [&] {
    uint32_t request = 8, kind = 0;
    bindGlib(*view, request, kind);
    presentFrame(*view, 8, 1, 0, 0, width, height);
  });
  state.SetBytesProcessed(state.iterations() * 4 * width * height);
}
BENCHMARK(bindAndPresent);

void readPixels(benchmark::State& state) {
  static RDView* const view = boundView();
  static uint8_t pixels[4 * width * height];
  for (auto _ : state) readBackPixels(*view, 0, 0, pixels, width, height, 4, 4 * width, true, true);
  state.SetBytesProcessed(state.iterations() * 4 * width * height);
}
BENCHMARK(readPixels);

void logMessage(benchmark::State& state) {
  const int standardError = dup(STDERR_FILENO), nothing = open("/dev/null", O_WRONLY);
  dup2(nothing, STDERR_FILENO);
  rd_log("first\n");
  countAllocations(state, [&] { rd_log("%s %d\n", "message", 7); });
  dup2(standardError, STDERR_FILENO);
}
BENCHMARK(logMessage);

}  // namespace
