#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <vector>

#include "bench/support/allocations.h"
#include "frame/binding.h"
#include "frame/pixels.h"
#include "frame/present.h"
#include "platform/machine.h"
#include "rendara.h"
#include "system/system_info.h"
#include "view/view.h"

// With RD_SWDEVICE=1 a graphics device paints, and its pictures are brought to the window.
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

void init(benchmark::State& state) {
  const HWND window = rdw_create(0, 0, 8, 8);
  for (auto _ : state) rd_init(window, 0);
}
BENCHMARK(init)->Iterations(1)->Unit(benchmark::kMillisecond);

// Rows of the picture. All should take as long as one copy of them.
void bindAndPresent(benchmark::State& state) {
  static RDView* const view = boundView();
  const auto rows = int32_t(state.range(0));
  countAllocations(state, [&] {
    uint32_t request = 8, kind = 0;
    bindGlib(*view, 0, request, kind);
    presentFrame(*view, 8, 1, 0, 0, width, rows);
  });
  state.SetBytesProcessed(state.iterations() * 4 * width * rows);
}
BENCHMARK(bindAndPresent)->Arg(height)->Arg(height / 10);

// Of 10,000 boxes in a grid; only a device tests them.
void checkBoxes(benchmark::State& state) {
  static RDView* const view = boundView();
  std::vector<double> boxes;
  for (int i = 0; i < 10000; ++i)
    for (int corner = 0; corner < 8; ++corner) {
      const double x = i % 100 * 19 + (corner % 4 == 1 || corner % 4 == 2 ? 12 : 0);
      boxes.insert(boxes.end(), {x, i / 100 * 10.0 + (corner % 4 > 1 ? 7 : 0), corner / 4 * 0.5});
    }
  std::vector<uint32_t> results(10000);
  rdi_beginPaint(view, 9, nullptr, nullptr, 1);
  for (auto _ : state) rdi_checkOcclusion(view, 10000, boxes.data(), results.data());
  rdi_endPaint(view);
  state.SetItemsProcessed(state.iterations() * 10000);
}
BENCHMARK(checkBoxes)->Unit(benchmark::kMillisecond);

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
