// How much of a pixel a wide line covers.
#pragma once

#include <algorithm>
#include <cmath>

#include "kelvor/raster/draw_state.h"

namespace kelvor {

constexpr float rampUnit = 0.003921569f;  // of the places on a ramp

// The pixel lies u periods along the pattern and v of the width across the line.
inline float coverage(const KelvorDrawState& s, float u, float v) {
  const auto part = [](float x) {  // above the floor
    if (!(std::abs(x) < 0x1p23f)) return 0.0f;
    const float f = x - float(int(x));
    return f < 0 ? f + 1 : f;
  };
  const auto entry = [](float x, int last) {
    return x > 0 ? std::min(int(x), last) : 0;
  };  // x at most last + 1, or NaN
  float c = 1;
  if (s.pattern) {
    const int at = entry(256 * part(u), 255), bit = at >> 3;
    c = s.patternSteps[16 * (s.pattern << bit >> 31) + 8 * (s.pattern << ((bit + 1) & 31) >> 31) + (at & 7)];
  }
  if (s.smoothed && s.lineWidth >= 1) {
    const float w = s.lineWidth, band = 1 / w, g = part(v);
    if (g < band)
      c *= s.ramp[entry((1 - (band - g) * w) * 255, 255)];
    else if (g > 1 - band)
      c *= s.ramp[entry((1 - (g - (1 - band)) * w) * 255, 255)];
  }
  return c;
}

}  // namespace kelvor
