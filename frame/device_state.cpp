#include "frame/device_state.h"

#include <cstdlib>
#include <utility>
#include <vector>

#include "frame/painting_device.h"
#include "frame/tdr_report.h"
#include "frame/window_context.h"
#include "platform/os.h"
#include "system/log.h"
#include "system/settings.h"

namespace {

bool ended = false;
int32_t hangCount = 0;

constexpr int64_t minute = 60 * ticksPerSecond;
constexpr size_t mostTimes = 12;

// Something went wrong while it drew; else it was taken away.
bool isTimeout(gpu::Loss loss) {
  return loss == gpu::Loss::Hung || loss == gpu::Loss::DriverError || loss == gpu::Loss::OutOfMemory;
}

std::vector<int64_t>& lossTimes() {
  static auto& times = *new std::vector<int64_t>;
  return times;
}

}  // namespace

void watchForEnd() {
  static const int registered = std::atexit([] { ended = true; });
  (void)registered;
}
bool hasEnded() { return ended; }

void noteLoss() {
  if (recentLosses() < int32_t(mostTimes)) lossTimes().push_back(counter());
}

int32_t recentLosses() {
  std::erase_if(lossTimes(), [now = counter()](int64_t time) { return now - time > minute; });
  return int32_t(lossTimes().size());
}

int32_t hangs() { return hangCount; }

bool findLoss(PaintingDevice* device, RDWindowContext& window, const char* operation) {
  const gpu::Loss loss = device ? device->gpu().loss() : gpu::Loss::None;
  if (loss == gpu::Loss::None) return false;
  if (std::exchange(device->lossIsKnown, true) || ended) return true;
  noteLoss();
  const uint32_t error = uint32_t(gpu::Loss::Removed), reason = uint32_t(loss);
  const bool tells = settings().glstats;
  if (tells) {
    rd_log("%s failed, %s %d\n", operation, "error", int(error & 0xFFFF));
    rd_log("          device removed reason %d\n", int(reason & 0xFFFF));
  }
  DeviceLosses& losses = window.losses;
  if (isTimeout(loss)) {
    ++hangCount;
    const auto count = [&](int32_t& each) {
      ++each;
      if (tells)
        rd_log("          reset count %d for winc %p (%d total)\n", each, static_cast<void*>(&window), hangCount);
    };
    if (losses.shadows) {
      count(losses.withShadows);
      if (tells) rd_log("          from shadow paint\n");
    }
    count(losses.sequential);
  }
  if (tells) rd_flushLog();
  RDGlibD3D* const glib = device->glibs.of(window);
  writeTdrReport(window, {operation, error, reason, hangCount},
                 glib ? glib->updates() : std::span<const UpdateRecord>());
  losses.goodPresents = 0;
  return true;
}

void countGoodPresent(RDWindowContext& window) {
  constexpr int32_t enough = 5;
  DeviceLosses& losses = window.losses;
  if (losses.goodPresents++ < enough) return;
  losses.sequential = losses.occlusionFailures = 0;
  if (losses.shadows) losses.withShadows = 0;
}
