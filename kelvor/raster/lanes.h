// Eight numbers at once, on processors with 256-bit vectors. A file that defines KELVOR_LANES as 16 gets sixteen, for
// those with 512 bits: one source serves both.
#pragma once

#include <immintrin.h>

#include <cstdint>
#include <cstring>

// Functions with such vectors stand between the next two, and no others do: what files share stays free of the
// instructions, whichever copy is linked. Lambdas do not take the target over.
#if defined KELVOR_LANES && KELVOR_LANES == 16
#define KELVOR_VECTORS _Pragma("GCC push_options") _Pragma("GCC target(\"avx2,avx512f,avx512bw,avx512dq,avx512vl\")")
#define kelvor_lanes lanes16
#else
#undef KELVOR_LANES
#define KELVOR_LANES 8
#define KELVOR_VECTORS _Pragma("GCC push_options") _Pragma("GCC target(\"avx2\")")
#define kelvor_lanes lanes
#endif
#define KELVOR_VECTORS_END _Pragma("GCC pop_options")

namespace kelvor::kelvor_lanes {

constexpr int lanes = KELVOR_LANES;
using Floats = float __attribute__((vector_size(4 * lanes)));
using Ints = int32_t __attribute__((vector_size(4 * lanes)));
using Marks = uint8_t __attribute__((vector_size(lanes)));

KELVOR_VECTORS

#if KELVOR_LANES == 16
constexpr Ints indices{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
inline Floats all(float v) { return _mm512_set1_ps(v); }
inline Ints all(int v) { return Ints(_mm512_set1_epi32(v)); }
inline bool any(const Ints& mask) { return _mm512_movepi32_mask(__m512i(mask)) != 0; }
inline Floats larger(const Floats& a, const Floats& b) {
  return _mm512_maskz_max_ps(0xFFFF, a, b);
}  // b for what is no number
inline Floats smaller(const Floats& a, const Floats& b) { return _mm512_maskz_min_ps(0xFFFF, a, b); }
inline Floats gather(const float* table, const Ints& i) {
  return _mm512_mask_i32gather_ps(Floats{}, 0xFFFF, __m512i(i), table, 4);
}
#else
constexpr Ints indices{0, 1, 2, 3, 4, 5, 6, 7};
inline Floats all(float v) { return _mm256_set1_ps(v); }
inline Ints all(int v) { return Ints(_mm256_set1_epi32(v)); }
inline bool any(const Ints& mask) { return _mm256_movemask_ps(Floats(mask)) != 0; }
inline Floats larger(const Floats& a, const Floats& b) { return _mm256_max_ps(a, b); }  // b for what is no number
inline Floats smaller(const Floats& a, const Floats& b) { return _mm256_min_ps(a, b); }
inline Floats gather(const float* table, const Ints& i) { return _mm256_i32gather_ps(table, __m256i(i), 4); }
#endif
template <class V, class T>
V load(const T* from) {
  V v;
  std::memcpy(&v, from, sizeof v);
  return v;
}
template <class V, class T>
void store(T* to, const V& v) {
  std::memcpy(to, &v, sizeof v);
}
// Whole numbers, halves up, never negative.
inline Ints whole(const Floats& value) {
  // The largest float below a half: with a half, the float before it would be rounded up.
  return __builtin_convertvector(smaller(larger(value, Floats{}), all(8388607.0f)) + 0.49999997f, Ints);
}

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
