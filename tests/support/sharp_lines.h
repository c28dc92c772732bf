// Devices paint the soft edges of lines in space last. Where these cross other things, a picture that came in parts
// differs from a whole one by a shade.
#pragma once

#include <cstdlib>

#include "rendara.h"

// For tests that compare each pixel.
inline void sharpenOnDevices(RDView* view) {
  constexpr uint32_t smoothLines = 0x100;
  if (std::getenv("RD_SWDEVICE")) rd_setViewAttributes(view, rd_getViewAttributes(view) & ~smoothLines);
}
