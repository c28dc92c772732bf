// Floats to rows, columns and colour channels: defined for every float, as the processor's conversion is not.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "base/sse.h"

namespace kelvor {

// Corners that faces share are the same for each, or rounding noise would leave pixels free between them. In
// perspective a finer grid does, which moves the corners on an edge hardly off it.
inline float onGrid(float v) { return v + 6144.0f - 6144.0f; }  // 1/2048 of a pixel up to 2048 pixels

// First row or column at or after v, within lo .. hi. Sides that run through the middle of pixels miss it by rounding
// noise, far less than corners can: it belongs to them, whatever their ends are.
constexpr float noise = 0x1p-12f;
inline int snap(float v, int lo, int hi) { return !(v > lo) ? lo : v >= hi ? hi : int(v) + (int(v) + noise < v); }
// Nearest pixel, halves up; lo - 1 or hi beyond the limits.
inline int cell(float v, int lo, int hi) {
  if (!(v >= lo - 0.5f)) return lo - 1;
  if (v >= hi - 0.5f) return hi;
  const double above = v + 0.5;
  return int(above) - (above < int(above));
}
// Red, green, blue and alpha at once.
using Channels = float __attribute__((vector_size(16)));
using Bytes = int32_t __attribute__((vector_size(16)));

// Whole numbers, halves up, never negative.
inline Bytes channels(Channels v) {
  v = _mm_min_ps(_mm_max_ps(v, Channels{}), _mm_set1_ps(8388607));
  const Bytes n = __builtin_convertvector(v, Bytes);
  return n - (v - __builtin_convertvector(n, Channels) >= 0.5f);  // true is -1
}
// A word has blue in its lowest byte.
inline __m128i swapRedAndBlue(__m128i v) { return _mm_shuffle_epi32(v, _MM_SHUFFLE(3, 0, 1, 2)); }
inline Channels unpack(uint32_t word) {
  const __m128i none{}, shorts = _mm_unpacklo_epi8(_mm_cvtsi32_si128(int(word)), none);
  return _mm_cvtepi32_ps(swapRedAndBlue(_mm_unpacklo_epi16(shorts, none)));
}
// A colour beyond 255 keeps its hue: the largest channel becomes 255, the others shrink with it.
[[gnu::always_inline]] inline uint32_t pack(Channels colour) {
  Bytes n = channels(colour);
  if (_mm_movemask_ps(Channels(n > 255)) & 7) {
    const uint32_t r = uint32_t(n[0]), g = uint32_t(n[1]), b = uint32_t(n[2]), most = std::max({r, g, b});
    n = Bytes{int(r * 255 / most), int(g * 255 / most), int(b * 255 / most), n[3]};
  }
  const __m128i shorts = _mm_packs_epi32(swapRedAndBlue(__m128i(n)), __m128i{});
  return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(shorts, shorts)));  // alpha ends at 255
}

}  // namespace kelvor
