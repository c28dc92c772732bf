// Smoothed lines in one colour, both pixels of a column at once.
#include <algorithm>

#include "kelvor/raster/lanes.h"
#include "kelvor/raster/line.h"

namespace kelvor::lanes {
namespace {

KELVOR_VECTORS

// The same four values for both pixels, in the order of a word's bytes.
Floats twice(const Rgba& c) { return Floats{c.b, c.g, c.r, c.a, c.b, c.g, c.r, c.a}; }

template <Features F>
[[gnu::flatten]] void pairs(const KelvorDrawState& s, const Corner&, const Corner&, const Steps& w) {
  const Row plane(s.target, 0);
  const Floats mul = twice(s.destFactors), add = twice(s.sourceTerms);
  const uint32_t keep = F.blend && s.multiplyPass ? 0xFF000000 : 0;  // of the old word
  for (Pairs pair(w); pair.next(s);) {
    const float z = pair.z, tested = z + s.depthTestOffset;
    if (!(z <= 1 && z >= s.farthest)) continue;
    const int first = pair.at + pair.cell * w.across, second = first + w.across;
    const bool seen = pair.cell >= w.low && tested >= plane.depth[first];
    const bool nextSeen = pair.cell + 1 < w.high && tested >= plane.depth[second];
    if (!seen && !nextSeen) continue;
    const uint32_t a = seen ? plane.word[first] : 0, b = nextSeen ? plane.word[second] : 0;
    const Floats old = _mm256_cvtepi32_ps(_mm256_cvtepu8_epi32(_mm_cvtsi64_si128(int64_t(uint64_t(b) << 32 | a))));
    const float one = s.ramp[int((1 - pair.f) * 255)], other = s.ramp[int(pair.f * 255)];
    const Floats weight{one, one, one, one, other, other, other, other};
    Floats c = F.blend ? old * mul + add : add;
    c = c * weight + (1 - weight) * old;
    Ints n = whole(c);
    if (_mm256_movemask_ps(Floats(n > 255)) & 0x77) {
      const auto shrink = [&n](int i) {
        const int most = std::max({n[i], n[i + 1], n[i + 2], 255});
        for (int k = i; k < i + 3; ++k) n[k] = int(uint32_t(n[k]) * 255 / uint32_t(most));
      };
      shrink(0), shrink(4);
    }
    const __m256i shorts = _mm256_packs_epi32(__m256i(n), __m256i(n)), bytes = _mm256_packus_epi16(shorts, shorts);
    const auto store = [&](int at, uint32_t word, uint32_t before) {
      if constexpr (F.depthWrite) plane.depth[at] = z + s.depthOffset;
      plane.word[at] = (word & ~keep) | (before & keep);
    };
    if (seen) store(first, uint32_t(_mm256_extract_epi32(bytes, 0)), a);
    if (nextSeen) store(second, uint32_t(_mm256_extract_epi32(bytes, 4)), b);
  }
}

KELVOR_VECTORS_END

constexpr auto inOneColour = [] {
  std::array<bool, kinds> all{};
  for (const bool blend : {false, true})
    for (const bool depthWrite : {false, true})
      all[number({.target = Target::Word, .blend = blend, .depthWrite = depthWrite, .soft = true})] = true;
  return all;
}();

}  // namespace

constinit const Routines<DrawLine> smoothedLines =
    routines<inOneColour, DrawLine(nullptr)>([]<Features F>() { return &pairs<F>; });

}  // namespace kelvor::lanes
