// How much of a pixel a wide line covers.
#pragma once

#include <algorithm>
#include <cmath>

#include "kelvor/raster/draw_state.h"

namespace kelvor {

constexpr float rampUnit = 0.003921569f;  // of the places on a ramp

// The pixel lies u periods along the pattern and v of the width across the line.
inline float coverage(const KelvorDrawState& s, float u, float v) {
  float c = 1;
  if (s.pattern) {
    const int at = std::abs(u) < 0x1p23f ? int(std::floor(256 * u)) & 255 : 0, bit = at >> 3;
    c = s.patternSteps[16 * (s.pattern << bit >> 31) + 8 * (s.pattern << ((bit + 1) & 31) >> 31) + (at & 7)];
  }
  if (s.smoothed)
    if (const float step = std::min(v, 1 - v) * (255 * s.lineWidth); step < 255) c *= s.ramp[step > 0 ? int(step) : 0];
  return c;
}

}  // namespace kelvor
