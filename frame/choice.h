// Who paints a window: 1 Kelvor, 9 or 11 the back ends of graphics devices.
#pragma once

#include <cstddef>
#include <cstdint>

// So many lost devices are too many.
inline constexpr int32_t mostLosses = 4;

struct RasterizerFacts {
  bool softwareForced = false;    // for all windows
  bool inMemory = false;          // a texture, metered there, or with alpha or depth that others share
  int32_t device = 0;             // 11 or 9, or 0 when there is none
  int32_t lossesInRow = 0;        // of devices, while this window was painted
  int32_t lossesWithShadows = 0;  // counts while it shows some
  int32_t recentLosses = 0;       // in the process, within a minute
  bool refusedSize = false;       // the device had no memory for a window of this size
};
uint16_t chooseRasterizer(const RasterizerFacts& facts);
// Devices fail so often under the window that it stays with Kelvor.
bool isGivenUp(const RasterizerFacts& facts);

// What an adapter of level 11 or 9 is used as when a host asks for a version, 11 at most.
int32_t deviceKind(int32_t level, int32_t version);
