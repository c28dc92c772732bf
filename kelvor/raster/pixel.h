// The pixel stage: the tests and stores of one pixel, in one order for all primitives.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"

namespace kelvor {

// The planes from the start of a row on.
struct Row {
  float* depth;
  uint8_t* stencil;
  uint32_t* word;
  float *colour, *alpha;

  Row(const RasterTarget& t, int y) {
    const ptrdiff_t at = ptrdiff_t(y) * t.width;
    const auto from = [](auto* plane, ptrdiff_t n) { return plane ? plane + n : plane; };
    depth = from(t.depth, at), stencil = from(t.stencil, at), word = from(t.word, at);
    colour = from(t.colour, 3 * at), alpha = from(t.alpha, at);
  }
};

// What a pixel shows: its texel, and the colours interpolated from the corners.
struct Fragment {
  Rgba texel{1, 1, 1, 1};
  float diffuse[3] = {}, specular[3] = {};
};

// new = old * mul + add when blending, else add.
struct ColourTerms {
  Rgba mul, add;
};

// The colour table, in the units of the target. Products keep their order: it decides the last bit.
template <Features F>
ColourTerms colourTerms(const KelvorDrawState& s, const Fragment& p) {
  constexpr float unit = F.target == Target::Word ? 255 : 1;
  const Rgba &S = s.sourceTerms, &D = s.destFactors, &t = p.texel;
  if constexpr (F.colour == Colour::Array) {
    const float *v = p.diffuse, k = s.sourceFactor, d = s.destFactor;
    if constexpr (!F.blend) return {{}, {v[0] * unit, v[1] * unit, v[2] * unit, unit}};
    if (s.multiplyPass) return {{v[0], v[1], v[2], 1}, {}};
    return {{d, d, d, d}, {v[0] * k * unit, v[1] * k * unit, v[2] * k * unit, k * unit}};
  }
  const auto lit = [&p](int i, float texel) { return texel * p.diffuse[i] + p.specular[i]; };
  if constexpr (F.texel == Texel::None || F.texel == Texel::Gap) {
    if constexpr (F.colour == Colour::Flat) return {D, S};
    const float r = lit(0, 1), g = lit(1, 1), b = lit(2, 1), k = F.blend ? s.sourceScale : unit;
    return {s.multiplyPass ? Rgba{r, g, b, 1} : D, {r * k, g * k, b * k, S.a}};
  }
  const float w = s.weight - t.a * s.alphaWeight;
  const Rgba &f = s.colourFactors, mul{t.r * f.r + w, t.g * f.g + w, t.b * f.b + w, w};
  if constexpr (F.colour == Colour::Flat) {
    const float a = F.blend ? t.a : 1;
    return {mul, {S.r * a * t.r, S.g * a * t.g, S.b * a * t.b, S.a * t.a}};
  }
  const float k = F.blend ? s.sourceFactor * t.a * unit : unit;
  return {mul, {lit(0, t.r) * k, lit(1, t.g) * k, lit(2, t.b) * k, S.a * t.a}};
}

// The new colour of a pixel, mixed in by its weight.
template <Features F>
Channels newColour(const KelvorDrawState& s, const Fragment& p, Channels old, float weight) {
  const auto [mul, add] = colourTerms<F>(s, p);
  Channels c = std::bit_cast<Channels>(add);
  if constexpr (F.blend) c = old * std::bit_cast<Channels>(mul) + c;
  if (!F.soft || weight == 1) return c;
  return c * weight + (1 - weight) * old;
}

template <Features F>
[[gnu::always_inline]] inline void storeWord(const KelvorDrawState& s, const Row& row, int x, const Fragment& p,
                                             float weight) {
  uint32_t& word = row.word[x];
  if constexpr (F.colour == Colour::Flat && F.texel == Texel::None && !F.blend && !F.soft) {
    word = s.packedColour;
  } else {
    constexpr uint32_t rgb = 0xFFFFFF;
    const uint32_t old = F.blend || F.soft ? word : 0;
    uint32_t now = pack(newColour<F>(s, p, unpack(old), weight));
    if (F.blend && s.multiplyPass) now = (now & rgb) | (old & ~rgb);
    if (F.colour == Colour::Vertex && F.texel == Texel::None && !F.blend) now = (now & rgb) | (s.packedColour & ~rgb);
    word = now;
  }
}

template <Features F>
[[gnu::always_inline]] inline void storeFloat(const KelvorDrawState& s, const Row& row, int x, const Fragment& p,
                                              float weight, bool seen) {
  float* rgb = row.colour + 3 * ptrdiff_t(x);
  const Channels c = newColour<F>(s, p, Channels{rgb[0], rgb[1], rgb[2], row.alpha ? row.alpha[x] : 0}, weight);
  if (seen) rgb[0] = c[0], rgb[1] = c[1], rgb[2] = c[2];
  if (row.alpha) row.alpha[x] = c[3] > 0 ? std::min(c[3], 1.0f) : 0;
}

template <Features F>
struct PixelStage {
  const KelvorDrawState& s;
  int count = -1;  // stencil kind C: +1 for a clockwise face
  template <class Source>
  void operator()(const Row& row, int x, float z, float weight, Source&& source) const {
    uint8_t mark = 0;
    if constexpr (F.stencil != Stencil::None)
      if (((mark = row.stencil[x]) & s.testMask) != s.testRef) return;
    const bool seen = z + s.depthTestOffset >= row.depth[x] && z <= 1 && z >= s.farthest;
    if (seen || (F.target == Target::Float && row.alpha)) {
      const Fragment p = source();  // texel, pattern, colour: only where needed
      if (F.texel == Texel::None || p.texel.a * s.alphaTestScale > s.alphaTestRef) {
        if (F.depthWrite && seen) row.depth[x] = z + s.depthOffset;
        if constexpr (F.target == Target::Word) {
          if (seen) storeWord<F>(s, row, x, p, weight);
        }
        if constexpr (F.target == Target::Float) storeFloat<F>(s, row, x, p, weight, seen);
      }
    }
    if constexpr (F.stencil == Stencil::B)
      row.stencil[x] = seen ? (mark & ~s.passClear) | s.passSet : (mark & ~s.failClear) | s.failSet;
    if constexpr (F.stencil == Stencil::C) row.stencil[x] = uint8_t(mark + (seen ? count : 0));
  }
};

}  // namespace kelvor
