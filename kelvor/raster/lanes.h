// Eight numbers at once, on processors with 256-bit vectors. A file that defines KELVOR_LANES as 16 gets sixteen, for
// those with 512 bits, and with 1 plain numbers, for all processors: one source serves each width.
#pragma once

#include <cstdint>
#include <cstring>

#include "base/sse.h"

// Functions with such vectors stand between the next two, and no others do: what files share stays free of the
// instructions, whichever copy is linked. Lambdas do not take the target over.
#if defined KELVOR_LANES && KELVOR_LANES == 16
#define KELVOR_VECTORS _Pragma("GCC push_options") _Pragma("GCC target(\"avx2,avx512f,avx512bw,avx512dq,avx512vl\")")
#define kelvor_lanes lanes16
#elif defined KELVOR_LANES && KELVOR_LANES == 1
#define KELVOR_VECTORS _Pragma("GCC push_options")
#define kelvor_lanes lane
#else
#undef KELVOR_LANES
#define KELVOR_LANES 8
#define KELVOR_VECTORS _Pragma("GCC push_options") _Pragma("GCC target(\"avx2\")")
#define kelvor_lanes lanes
#endif
#define KELVOR_VECTORS_END _Pragma("GCC pop_options")

namespace kelvor::kelvor_lanes {

constexpr int lanes = KELVOR_LANES;
#if KELVOR_LANES == 1
using Floats = float;
using Ints = int32_t;
using Words = uint32_t;
#else
using Floats = float __attribute__((vector_size(4 * lanes)));
using Ints = int32_t __attribute__((vector_size(4 * lanes)));
using Words = uint32_t __attribute__((vector_size(4 * lanes)));
using Marks = uint8_t __attribute__((vector_size(lanes)));
using HalfLanes = long long __attribute__((vector_size(2 * lanes)));
#endif

KELVOR_VECTORS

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

// Comparisons give masks, which serve ?:, & and | alone: a lane that is true is -1, but 1 among plain numbers.
#if KELVOR_LANES == 16
constexpr Ints indices{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
inline Floats all(float v) { return _mm512_set1_ps(v); }
inline Ints all(int v) { return Ints(_mm512_set1_epi32(v)); }
inline unsigned bits(const Ints& mask) { return _mm512_movepi32_mask(__m512i(mask)); }
inline Floats larger(const Floats& a, const Floats& b) {
  return _mm512_maskz_max_ps(0xFFFF, a, b);
}  // b for what is no number
inline Floats smaller(const Floats& a, const Floats& b) { return _mm512_maskz_min_ps(0xFFFF, a, b); }
inline Floats root(const Floats& v) { return _mm512_maskz_sqrt_ps(0xFFFF, v); }
inline Floats floor(const Floats& v) {
  return _mm512_maskz_roundscale_ps(0xFFFF, v, _MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC);
}
inline Floats truncated(const Floats& v) {
  return _mm512_maskz_roundscale_ps(0xFFFF, v, _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC);
}
// The word turned left by so many bits.
inline Ints rotated(uint32_t word, const Ints& by) {
  return Ints(_mm512_maskz_rolv_epi32(0xFFFF, _mm512_set1_epi32(int(word)), __m512i(by)));
}
inline Floats gather(const float* table, const Ints& i) {
  return _mm512_mask_i32gather_ps(Floats{}, 0xFFFF, __m512i(i), table, 4);
}
// An entry of a table with 32 of them.
inline Floats lookUp(const float* table, const Ints& i) {
  return _mm512_permutex2var_ps(load<Floats>(table), __m512i(i), load<Floats>(table + lanes));
}
#elif KELVOR_LANES == 8
constexpr Ints indices{0, 1, 2, 3, 4, 5, 6, 7};
inline Floats all(float v) { return _mm256_set1_ps(v); }
inline Ints all(int v) { return Ints(_mm256_set1_epi32(v)); }
inline unsigned bits(const Ints& mask) { return unsigned(_mm256_movemask_ps(Floats(mask))); }
inline Floats larger(const Floats& a, const Floats& b) { return _mm256_max_ps(a, b); }  // b for what is no number
inline Floats smaller(const Floats& a, const Floats& b) { return _mm256_min_ps(a, b); }
inline Floats root(const Floats& v) { return _mm256_sqrt_ps(v); }
inline Floats floor(const Floats& v) { return _mm256_floor_ps(v); }
inline Floats truncated(const Floats& v) { return _mm256_round_ps(v, _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC); }
// By the highest bit of each lane.
inline Floats choose(const Ints& mask, const Floats& a, const Floats& b) {
  return _mm256_blendv_ps(b, a, Floats(mask));
}
inline Floats gather(const float* table, const Ints& i) { return _mm256_i32gather_ps(table, __m256i(i), 4); }
// An entry of a table with eight of them: the lowest bits tell which.
inline Floats lookUp(const float* table, const Ints& i) {
  return _mm256_permutevar8x32_ps(load<Floats>(table), __m256i(i));
}
#else
inline Floats all(float v) { return v; }
inline Ints all(int v) { return v; }
inline unsigned bits(Ints mask) { return mask != 0; }
inline Floats smaller(Floats a, Floats b) { return a < b ? a : b; }  // b for what is no number
inline Floats root(Floats v) { return _mm_cvtss_f32(_mm_sqrt_ss(_mm_set_ss(v))); }
inline Floats floats(Ints v) { return float(v); }
inline Ints ints(Floats v) { return _mm_cvttss_si32(_mm_set_ss(v)); }
#endif
inline bool any(const Ints& mask) { return bits(mask) != 0; }
inline bool anyNegative(const Ints& v) { return lanes > 1 ? any(v) : any(v < 0); }
#if KELVOR_LANES > 1
inline Floats floats(const Ints& v) { return __builtin_convertvector(v, Floats); }
// Without their fractions; any number where there is no such int.
inline Ints ints(const Floats& v) { return __builtin_convertvector(v, Ints); }
#if KELVOR_LANES == 16
// Both halves, of four bytes a lane or of one, have places of their own.
template <class V, class T>
V load(const T* first, const T* second) {
  if constexpr (sizeof(T) == 1)
    return V(_mm_set_epi64x(load<int64_t>(second), load<int64_t>(first)));
  else
    return V(__builtin_shufflevector(load<HalfLanes>(first), load<HalfLanes>(second), 0, 1, 2, 3, 4, 5, 6, 7));
}
template <class V, class T>
void store(T* first, T* second, const V& v) {
  if constexpr (sizeof(T) == 1) {
    const auto both = __m128i(v);
    store(second, both[1]), store(first, both[0]);
  } else {
    const auto both = __m512i(v);
    store(second, HalfLanes(__builtin_shufflevector(both, both, 4, 5, 6, 7)));
    store(first, HalfLanes(__builtin_shufflevector(both, both, 0, 1, 2, 3)));
  }
}
#endif
// The largest float below a half: with a half, the float before it would be rounded up.
constexpr float nearlyHalf = 0.49999997f;
// Whole numbers, halves up, never negative.
inline Floats rounded(const Floats& value) {
  return floor(smaller(larger(value, Floats{}), all(8388607.0f)) + nearlyHalf);
}
inline Ints whole(const Floats& value) { return ints(smaller(larger(value, Floats{}), all(8388607.0f)) + nearlyHalf); }
#endif

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
