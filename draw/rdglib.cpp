#include "draw/rdglib.h"

#include <cstddef>

#include "base/sse.h"

void RDGlib::init() {
  pointShape = 0;
  for (size_t i = 0; i < 256; ++i) byteToUnit[i] = float(i) * 0.003921569f;
}

uint32_t packColor(const float* rgba) {
  const __m128 v = _mm_setr_ps(rgba[2], rgba[1], rgba[0], rgba[3]) * 255 + 0.5f;
  const __m128 limited = _mm_min_ps(_mm_max_ps(v, __m128{}), _mm_set1_ps(255));  // 0 for what is not a number
  const __m128i words = _mm_packs_epi32(_mm_cvttps_epi32(limited), __m128i{});
  return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(words, words)));
}
