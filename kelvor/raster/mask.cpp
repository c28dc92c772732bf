#include "kelvor/raster/mask.h"

#include <algorithm>
#include <bit>

#include "base/sse.h"
#include "kelvor/raster/pixel.h"
#include "kelvor/raster/selection.h"

namespace kelvor {
namespace {

// Calls visit(row, x, z, weight) for each pixel with a weight.
template <class Visit>
[[gnu::always_inline]] inline void forEachPixel(const KelvorDrawState& s, std::span<const Mask> masks, Visit visit) {
  for (const Mask& m : masks) {
    const int from = std::max(m.left, s.clip.left), to = std::min(m.left + m.width, s.clip.right);
    const size_t pitch = Mask::pitch(m.width);
    for (int y = std::max(m.top, s.clip.top), end = std::min(m.top + m.height, s.clip.bottom); y < end; ++y) {
      const Row row(s.target, y);
      const uint8_t* const weights = m.rows + size_t(y - m.top) * pitch;
      const float z = m.z + m.dzdy * float(y - m.top);
      for (int x = from; x < to; ++x)
        if (const uint8_t weight = weights[x - m.left]) visit(row, x, z + m.dzdx * float(x - m.left), weight);
    }
  }
}

// Whether a pixel is painted entirely, however little of it is covered.
bool takesWholePixels(const KelvorDrawState& s) { return s.ramp && s.ramp[1] == 1; }

template <Features F>
void anyMasks(const KelvorDrawState& s, std::span<const Mask> masks) {
  const PixelStage<F> stage{s};
  const bool whole = takesWholePixels(s);
  const auto plain = [] { return Fragment(); };
  forEachPixel(s, masks, [&](const Row& row, int x, float z, uint8_t weight) {
    stage(row, x, z, whole ? 1 : float(weight) / 255, plain, weight >= Mask::half);
  });
}

template <bool depthWrite>
void coverPixels(const KelvorDrawState& s, std::span<const Mask> masks) {
  forEachPixel(s, masks, [&](const Row& row, int x, float z, uint32_t weight) {
    if (!(z + s.depthTestOffset >= row.depth[x] && z <= 1 && z >= s.farthest)) return;
    if (depthWrite && weight >= Mask::half) row.depth[x] = z + s.depthOffset;
    // Of 256 parts so many are covered: whole numbers come out the same for one pixel and for many.
    const uint32_t old = row.word[x], part = weight + (weight >> 7);
    uint32_t word = 0;
    for (int i = 0; i < 32; i += 8)
      word |= ((old >> i & 255) * (256 - part) + (s.packedColour >> i & 255) * part + 128) >> 8 << i;
    row.word[x] = word;
  });
}

constexpr auto all = given([](uint32_t w, auto add) { add(lineFeatures(w, false, true)); });
void nothing(const KelvorDrawState&, std::span<const Mask>) {}
constinit const Routines<DrawMasks> routinesOfAll =
    routines<all, DrawMasks(nothing)>([]<Features F>() { return &anyMasks<F>; });

}  // namespace

constinit const DrawMasks opaqueMasks[] = {coverPixels<false>, coverPixels<true>};

Mask::Columns Mask::coveredOf(const uint8_t* row, int pitch) {
  int from = pitch, end = 0;
  for (int x = 0; x < pitch; x += 16) {
    const __m128i none = _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(row + x)), __m128i());
    uint32_t some = ~uint32_t(_mm_movemask_epi8(none)) & 0xFFFF;
    if (pitch - x < 16) some &= (1u << (pitch - x)) - 1;
    if (!some) continue;
    from = std::min(from, x + std::countr_zero(some)), end = x + std::bit_width(some);
  }
  return {from & -4, (end + 3) & -4};
}

DrawMasks maskRoutine(const Features& f, const KelvorDrawState& s) {
  const bool covers = !f.blend || (!s.multiplyPass && s.destFactors == Rgba() && s.sourceFactor == 1);
  if (f.target != Target::Word || f.stencil != Stencil::None || !covers || takesWholePixels(s))
    return routinesOfAll[number(f)];
  static const bool eight = hasEightLanes(), sixteen = hasSixteenLanes();
  if (sixteen && s.target.width >= 16) return lanes16::opaqueMasks[f.depthWrite];
  if (eight && s.target.width >= 8) return lanes::opaqueMasks[f.depthWrite];
  return opaqueMasks[f.depthWrite];
}

}  // namespace kelvor
