// Floats to rows, columns and colour channels: defined for every float, as the processor's conversion is not.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace kelvor {

// First row or column at or after v, within lo .. hi.
inline int snap(float v, int lo, int hi) {
  return !(v > lo) ? lo : v >= hi ? hi : v > 0 && v <= 1.5e-8f ? 0 : int(v) + (int(v) < v);
}
// Nearest pixel, halves up; lo - 1 or hi beyond the limits.
inline int cell(float v, int lo, int hi) {
  return !(v >= lo - 0.5f) ? lo - 1 : v >= hi - 0.5f ? hi : int(std::floor(v + 0.5));
}
// A colour channel, halves up, never negative.
inline int channel(float v) {
  v = v > 0 ? std::min(v, 8388607.0f) : 0;
  const int n = int(v);
  return n + (v - n >= 0.5f);
}
// A colour beyond 255 keeps its hue: the largest channel becomes 255, the others shrink with it.
inline uint32_t pack(float red, float green, float blue, uint32_t alpha) {
  uint32_t r = channel(red), g = channel(green), b = channel(blue);
  if (const uint32_t most = std::max({r, g, b}); most > 255) r = r * 255 / most, g = g * 255 / most, b = b * 255 / most;
  return alpha << 24 | r << 16 | g << 8 | b;
}

}  // namespace kelvor
