// Eight numbers at once, on processors with 256-bit vectors.
#pragma once

#include <immintrin.h>

#include <cstdint>
#include <cstring>

namespace kelvor::lanes {

constexpr int lanes = 8;
using Floats = float __attribute__((vector_size(4 * lanes)));
using Ints = int32_t __attribute__((vector_size(4 * lanes)));
using Marks = uint8_t __attribute__((vector_size(lanes)));
constexpr Ints indices{0, 1, 2, 3, 4, 5, 6, 7};

// Functions with such vectors stand between these two pragmas, and no others do: what files share stays free of the
// instructions, whichever copy is linked. Lambdas do not take the target over.
#pragma GCC push_options
#pragma GCC target("avx2")

inline Floats all(float v) { return _mm256_set1_ps(v); }
inline Ints all(int v) { return Ints(_mm256_set1_epi32(v)); }
inline bool any(const Ints& mask) { return _mm256_movemask_ps(Floats(mask)) != 0; }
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
  const Floats v = _mm256_min_ps(_mm256_max_ps(value, Floats{}), all(8388607.0f));
  const Ints n = __builtin_convertvector(v, Ints);
  return n - (v - __builtin_convertvector(n, Floats) >= 0.5f);  // true is -1
}

#pragma GCC pop_options

}  // namespace kelvor::lanes
