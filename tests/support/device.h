// A graphics device for tests: Mesa's software driver, or none.
#pragma once

#include <memory>

#include "platform/gpu/gpu.h"

// One for the process; null where no driver is installed.
inline gpu::Device* testDevice() {
  static const std::unique_ptr<gpu::Device> device = [] {
    const std::vector<gpu::Adapter> found = gpu::adapters(true);
    return found.empty() ? nullptr : gpu::Device::create(found.front());
  }();
  return device.get();
}
