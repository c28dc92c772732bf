// Floats to rows, columns and colour channels: defined for every float, as the processor's conversion is not.
#pragma once

#include <xmmintrin.h>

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
// Red, green, blue and alpha at once.
using Channels = float __attribute__((vector_size(16)));
using Bytes = int32_t __attribute__((vector_size(16)));

// Whole numbers, halves up, never negative.
inline Bytes channels(Channels v) {
  v = _mm_min_ps(_mm_max_ps(v, Channels{}), Channels{8388607, 8388607, 8388607, 8388607});
  const Bytes n = __builtin_convertvector(v, Bytes);
  return n - (v - __builtin_convertvector(n, Channels) >= 0.5f);  // true is -1
}
inline Channels unpack(uint32_t word) {
  return __builtin_convertvector((Bytes{int(word >> 16 & 255), int(word >> 8 & 255), int(word & 255), int(word >> 24)}),
                                 Channels);
}
// A colour beyond 255 keeps its hue: the largest channel becomes 255, the others shrink with it.
[[gnu::always_inline]] inline uint32_t pack(Channels colour) {
  const Bytes n = channels(colour);
  uint32_t r = uint32_t(n[0]), g = uint32_t(n[1]), b = uint32_t(n[2]);
  if ((r | g | b) > 255) {
    const uint32_t most = std::max({r, g, b});
    r = r * 255 / most, g = g * 255 / most, b = b * 255 / most;
  }
  return uint32_t(std::min(n[3], 255)) << 24 | r << 16 | g << 8 | b;
}

}  // namespace kelvor
