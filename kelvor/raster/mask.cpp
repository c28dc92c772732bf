#include "kelvor/raster/mask.h"

#include <algorithm>

#include "kelvor/raster/lanes.h"
#include "kelvor/raster/pixel.h"
#include "kelvor/raster/selection.h"

namespace kelvor {
namespace {

// A pixel takes the depth of what covers most of it: what comes behind a character goes on under its soft edges.
constexpr int half = 128;

// Calls visit(row, weights, z) for each row that is painted; both pointers count from column 0 of the raster on.
template <class Visit>
[[gnu::always_inline]] inline void forEachRow(const KelvorDrawState& s, const Mask& m, Visit visit) {
  const size_t pitch = Mask::pitch(m.width);
  for (int y = std::max(m.top, s.clip.top), end = std::min(m.top + m.height, s.clip.bottom); y < end; ++y)
    visit(Row(s.target, y), m.rows + size_t(y - m.top) * pitch - m.left, m.z + m.dzdy * float(y - m.top));
}

template <Features F>
void anyMask(const KelvorDrawState& s, const Mask& m) {
  constexpr Features edge{F.target, F.stencil, F.texel, F.colour, F.blend, false, F.soft};
  const PixelStage<F> stage{s};
  const PixelStage<edge> edgeStage{s};
  const int from = std::max(m.left, s.clip.left), to = std::min(m.left + m.width, s.clip.right);
  forEachRow(s, m, [&](const Row& row, const uint8_t* weights, float z) {
    for (int x = from; x < to; ++x)
      if (weights[x]) {
        const auto paint = [&](const auto& with) {
          with(row, x, z + m.dzdx * float(x - m.left), float(weights[x]) / 255, [] { return Fragment(); });
        };
        weights[x] < half ? paint(edgeStage) : paint(stage);
      }
  });
}

template <bool depthWrite>
void opaquePixel(const KelvorDrawState& s, const Row& row, int x, float z, uint32_t weight) {
  if (!weight || !(z + s.depthTestOffset >= row.depth[x] && z <= 1 && z >= s.farthest)) return;
  if (depthWrite && weight >= half) row.depth[x] = z + s.depthOffset;
  // Of 256 parts so many are covered: whole numbers come out the same for one pixel and for eight.
  const uint32_t old = row.word[x], part = weight + (weight >> 7);
  uint32_t word = 0;
  for (int i = 0; i < 32; i += 8)
    word |= ((old >> i & 255) * (256 - part) + (s.packedColour >> i & 255) * part + 128) >> 8 << i;
  row.word[x] = word;
}

template <bool depthWrite>
void opaqueMask(const KelvorDrawState& s, const Mask& m) {
  const int from = std::max(m.left, s.clip.left), to = std::min(m.left + m.width, s.clip.right);
  forEachRow(s, m, [&](const Row& row, const uint8_t* weights, float z) {
    for (int x = from; x < to; ++x) opaquePixel<depthWrite>(s, row, x, z + m.dzdx * float(x - m.left), weights[x]);
  });
}

KELVOR_VECTORS

using Shorts = uint16_t __attribute__((vector_size(32)));

template <bool depthWrite>
[[gnu::flatten]] void opaqueByEight(const KelvorDrawState& given, const Mask& m) {
  const KelvorDrawState s = given;  // pixels cannot change a copy
  const int from = std::max(m.left, s.clip.left), to = std::min(m.left + m.width, s.clip.right);
  const Shorts colour = Shorts(lanes::all(int(s.packedColour))), lowColour = colour & 255, highColour = colour >> 8;
  const size_t pitch = Mask::pitch(m.width);
  for (int y = std::max(m.top, s.clip.top), end = std::min(m.top + m.height, s.clip.bottom); y < end; ++y) {
    const Row row(s.target, y);
    const uint8_t* const weights = m.rows + size_t(y - m.top) * pitch;
    const float z = m.z + m.dzdy * float(y - m.top);
    for (int i = 0; i < m.width; i += 8) {
      auto eight = lanes::load<uint64_t>(weights + i);
      if (!eight) continue;
      const int x = m.left + i;
      if (x < from || x + 8 > s.target.right()) {
        for (int k = std::max(x, from); k < std::min(x + 8, to); ++k)
          opaquePixel<depthWrite>(s, row, k, z + m.dzdx * float(k - m.left), weights[k - m.left]);
        continue;
      }
      if (x + 8 > to) eight &= to > x ? ~uint64_t(0) >> 8 * (x + 8 - to) : 0;
      const auto weight = lanes::Ints(_mm256_cvtepu8_epi32(_mm_cvtsi64_si128(int64_t(eight))));
      const lanes::Floats here = z + m.dzdx * lanes::floats(lanes::indices + i);
      const auto depth = lanes::load<lanes::Floats>(row.depth + x);
      const lanes::Ints seen =
          (here + s.depthTestOffset >= depth) & (here <= 1.0f) & (here >= s.farthest) & (weight > 0);
      if (depthWrite) lanes::store(row.depth + x, seen & (weight >= half) ? here + s.depthOffset : depth);
      const lanes::Ints part = (weight + (weight >> 7)) & seen;
      const auto parts = Shorts(part | part << 16), old = lanes::load<Shorts>(row.word + x);
      // Of each pair of bytes the lower and the upper one: old * (256 - part) + colour * part + 128, in its upper half.
      const Shorts low = (old << 8) + (lowColour - (old & 255)) * parts + 128;
      const Shorts high = (old & 0xFF00) + (highColour - (old >> 8)) * parts + 128;
      lanes::store(row.word + x, low >> 8 | (high & 0xFF00));
    }
  }
}

KELVOR_VECTORS_END

constexpr auto all = given([](uint32_t w, auto add) { add(lineFeatures(w, false, true)); });
void nothing(const KelvorDrawState&, const Mask&) {}
constinit const Routines<DrawMask> masks = routines<all, DrawMask(nothing)>([]<Features F>() { return &anyMask<F>; });

}  // namespace

DrawMask maskRoutine(const Features& f, const KelvorDrawState& s) {
  const bool covers = !f.blend || (!s.multiplyPass && s.destFactors == Rgba() && s.sourceFactor == 1);
  if (f.target != Target::Word || f.stencil != Stencil::None || !covers) return masks[number(f)];
  static const bool eight = hasEightLanes();
  if (f.depthWrite) return eight ? opaqueByEight<true> : opaqueMask<true>;
  return eight ? opaqueByEight<false> : opaqueMask<false>;
}

}  // namespace kelvor
