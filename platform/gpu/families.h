// What drivers take long to make for draws, made ahead.
#pragma once

#include <vector>

#include "platform/gpu/gpu.h"

namespace gpu {

// Draws that need the same of a driver.
struct DrawFamily {
  Shader vertex{}, pixel{};  // without code: none
  const Layout* layout = nullptr;
  std::array<Format, 4> colours{};  // of the targets
  bool depth = false;
  Blend blend = Blend::Off;
};

// Makes what these draws need in the background, in this order. A draw that comes before waits for its own alone, and
// the next ones are those named after it: so name together what is drawn together. Call it when a draw was prepared,
// once for a device. Where the driver is a program that would only take memory, and is left out.
void prepareLater(Device& device, std::vector<DrawFamily> families);
// How many families have been drawn that were not named there.
uint64_t unforeseenFamilies(const Device& device);

}  // namespace gpu
