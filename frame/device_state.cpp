#include "frame/device_state.h"

#include <algorithm>
#include <vector>

#include "frame/painting_device.h"
#include "frame/window_context.h"
#include "platform/os.h"

namespace {

constexpr int64_t minute = 60 * ticksPerSecond;
constexpr size_t mostTimes = 12;

std::vector<int64_t>& lossTimes() {
  static auto& times = *new std::vector<int64_t>;
  return times;
}

}  // namespace

void noteLoss() {
  if (recentLosses() < int32_t(mostTimes)) lossTimes().push_back(counter());
}

int32_t recentLosses() {
  std::erase_if(lossTimes(), [now = counter()](int64_t time) { return now - time > minute; });
  return int32_t(lossTimes().size());
}

bool findLoss(PaintingDevice* device, RDWindowContext& window, const char*) {
  if (!device) return false;
  const gpu::Loss loss = device->gpu().loss();
  if (loss == gpu::Loss::None) return false;
  if (device->lossIsKnown) return true;
  device->lossIsKnown = true;
  noteLoss();
  DeviceLosses& losses = window.losses;
  losses.goodPresents = 0;
  if (loss == gpu::Loss::Hung || loss == gpu::Loss::DriverError || loss == gpu::Loss::OutOfMemory) {
    ++losses.sequential;
    losses.withShadows += losses.shadows;
  }
  return true;
}

void countGoodPresent(RDWindowContext& window) {
  constexpr int32_t enough = 5;
  DeviceLosses& losses = window.losses;
  if (losses.goodPresents++ >= enough) losses.sequential = 0;
}
