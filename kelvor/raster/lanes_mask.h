// Small characters in a colour that covers, eight or sixteen pixels at once.
#include <algorithm>
#include <array>
#include <span>

#include "kelvor/raster/lanes_fill.h"
#include "kelvor/raster/mask.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

// A byte for each lane.
inline __m128i loadBytes(const uint8_t* from) {
  const auto* const at = reinterpret_cast<const __m128i*>(from);
  return lanes == 16 ? _mm_loadu_si128(at) : _mm_loadl_epi64(at);
}
inline Ints widened(__m128i bytes) {
#if KELVOR_LANES == 16
  return Ints(_mm512_maskz_cvtepu8_epi32(0xFFFF, bytes));
#else
  return Ints(_mm256_cvtepu8_epi32(bytes));
#endif
}
// 255 in the lanes first .. end - 1.
inline __m128i bytesBetween(int first, int end) {
  alignas(16) static constexpr auto steps = [] {
    std::array<uint8_t, 48> all{};
    std::fill_n(&all[16], 16, uint8_t(255));
    return all;
  }();
  return _mm_and_si128(loadBytes(&steps[size_t(16 - first)]), loadBytes(&steps[size_t(32 - end)]));
}

template <bool depthWrite>
[[gnu::flatten]] void coverPixels(const KelvorDrawState& given, std::span<const Mask> masks) {
  using Shorts = uint16_t __attribute__((vector_size(4 * lanes)));
  const KelvorDrawState s = given;  // pixels cannot change a copy
  const RasterTarget& t = s.target;
  const Shorts colour = Shorts(all(int(s.packedColour))), lowColour = colour & 255, highColour = colour >> 8;
  for (const Mask& m : masks) m.expect();
  for (const Mask& m : masks) {
    const int from = std::max(m.left, s.clip.left), to = std::min(m.left + m.width, s.clip.right);
    const int top = std::max(m.top, s.clip.top), end = std::min(m.top + m.height, s.clip.bottom);
    const size_t pitch = Mask::pitch(m.width);
    if (from >= to) continue;
    // Pixels that neighbours share come in the same vectors: no load waits for the end of an older store.
    for (int x = from - aside(t, from); x < to; x += lanes) {
      const int start = std::clamp(x, t.left, t.right() - lanes);  // no lane lies beyond the ends of a row
      const __m128i in = bytesBetween(std::max(x, from) - start, std::min(x + lanes, to) - start);
      const uint8_t* weights = m.rows + ptrdiff_t(top - m.top) * ptrdiff_t(pitch) + (start - m.left);
      const Floats across = m.dzdx * floats(indices + (start - m.left));
      for (int y = top; y < end; ++y, weights += pitch) {
        const __m128i some = _mm_and_si128(loadBytes(weights), in);
        if (_mm_testz_si128(some, some)) continue;
        const ptrdiff_t at = ptrdiff_t(y) * t.width + start;
        const auto depth = load<Floats>(t.depth + at);
        const auto old = load<Shorts>(t.word + at);
        const Ints weight = widened(some);
        const Floats here = m.z + m.dzdy * float(y - m.top) + across;
        const Ints seen = (here + s.depthTestOffset >= depth) & (here <= 1.0f) & (here >= s.farthest);
        if (depthWrite) store(t.depth + at, seen & (weight >= Mask::half) ? here + s.depthOffset : depth);
        const Ints part = (weight + (weight >> 7)) & seen;
        const auto parts = Shorts(part | part << 16);
        // Of each pair of bytes the lower and the upper one: old * (256 - part) + colour * part + 128, in its upper
        // half.
        const Shorts low = (old << 8) + (lowColour - (old & 255)) * parts + 128;
        const Shorts high = (old & 0xFF00) + (highColour - (old >> 8)) * parts + 128;
        store(t.word + at, low >> 8 | (high & 0xFF00));
      }
    }
  }
}

KELVOR_VECTORS_END

constinit const DrawMasks opaqueMasks[] = {coverPixels<false>, coverPixels<true>};

}  // namespace kelvor::kelvor_lanes
