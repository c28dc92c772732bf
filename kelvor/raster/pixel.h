// The pixel stage: the tests and stores of one pixel, in one order for all primitives.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"
#include "kelvor/raster/later_depths.h"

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
  Channels texel{1, 1, 1, 1};
  float diffuse[3] = {}, specular[3] = {};
};

// new = old * mul + add when blending, else add.
struct ColourTerms {
  Channels mul, add;
};

// Whether pixels are replaced whole: a texel's alpha has chosen them, and they cover no less for that.
template <Features F>
constexpr bool replacesAlpha = F.target == Target::Float && !F.blend;

// The colour table, in the units of the target. Products keep their order: it decides the last bit.
template <Features F>
ColourTerms colourTerms(const KelvorDrawState& s, const Fragment& p) {
  constexpr float unit = F.target == Target::Word ? 255 : 1;
  const auto S = std::bit_cast<Channels>(s.sourceTerms), D = std::bit_cast<Channels>(s.destFactors);
  const auto lit = [&p](Channels texel) {
    return texel * Channels{p.diffuse[0], p.diffuse[1], p.diffuse[2], 0} +
           Channels{p.specular[0], p.specular[1], p.specular[2], 1};
  };
  const auto withAlpha = [](Channels c, float a) { return Channels{c[0], c[1], c[2], a}; };
  if constexpr (F.colour == Colour::Array) {
    const Channels v{p.diffuse[0], p.diffuse[1], p.diffuse[2], 1};
    if constexpr (!F.blend) return {Channels{}, v * unit};
    if (s.multiplyPass) return {v, Channels{}};
    return {Channels{} + s.destFactor, v * s.sourceFactor * unit};
  }
  if constexpr (F.texel == Texel::None || F.texel == Texel::Gap) {
    if constexpr (F.colour == Colour::Flat) return {D, S};
    const Channels v = lit(Channels{1, 1, 1, 1});
    return {s.multiplyPass ? v : D, withAlpha(v * (F.blend ? s.sourceScale : unit), S[3])};
  }
  const Channels& t = p.texel;
  const float a = t[3], rest = s.weight - a * s.alphaWeight, covered = replacesAlpha<F> ? 1 : a;
  const Channels mul = t * withAlpha(std::bit_cast<Channels>(s.colourFactors), 0) + rest;
  if constexpr (F.colour == Colour::Flat)
    return {mul, F.blend ? S * Channels{a, a, a, 1} * t : S * withAlpha(t, covered)};
  return {mul, withAlpha(lit(t) * (F.blend ? s.sourceFactor * a * unit : unit), S[3] * covered)};
}

// The new colour of a pixel, mixed in by its weight.
template <Features F>
Channels newColour(const KelvorDrawState& s, const Fragment& p, Channels old, float weight) {
  auto [mul, add] = colourTerms<F>(s, p);
  if (F.target == Target::Float && F.blend && s.multiplyPass)  // the alpha plane tells how much light is held back
    mul[3] = (mul[0] + mul[1] + mul[2]) * (1 / 3.0f), add[3] = 1 - mul[3];
  const Channels c = F.blend ? old * mul + add : add;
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
                                              float weight) {
  float* rgb = row.colour + 3 * ptrdiff_t(x);
  const Channels c = newColour<F>(s, p, Channels{rgb[0], rgb[1], rgb[2], row.alpha ? row.alpha[x] : 0}, weight);
  rgb[0] = c[0], rgb[1] = c[1], rgb[2] = c[2];
  if (row.alpha) row.alpha[x] = c[3] > 0 ? std::min(c[3], 1.0f) : 0;
}

// Whether lines have covered less than half of a pixel so far, and nothing else has: they leave their weight in the
// alpha of the paper, which is 0.
inline bool isThinlyCovered(uint32_t word) { return (word >> 24) - 1 < 127; }

// `goesUnder`: what is thinly covered hides nothing.
template <Features F, bool goesUnder = false>
struct PixelStage {
  const KelvorDrawState& s;
  // `isDeep`: enough of the pixel is covered for it to take the depth.
  template <class Source>
  void operator()(const Row& row, int x, float z, float weight, Source&& source, bool isDeep = true) const {
    uint8_t mark = 0;
    if constexpr (F.stencil != Stencil::None)
      if (((mark = row.stencil[x]) & s.testMask) != s.testRef) return;
    const bool inRange = z <= 1 && z >= s.farthest, isNearest = inRange && z + s.depthTestOffset >= row.depth[x];
    const bool seen = isNearest || (goesUnder && F.target == Target::Word && inRange && isThinlyCovered(row.word[x]));
    bool isCut = false;  // a gap, in which what was there is seen
    if (seen) {
      const Fragment p = source();  // texel, pattern, colour: only where needed
      isCut = F.texel != Texel::None && !(p.texel[3] * s.alphaTestScale > s.alphaTestRef);
      if (!isCut) {
        if constexpr (weighs(F.texel)) isDeep &= p.texel[3] >= s.leastDeep;
        if (F.depthWrite && isNearest && isDeep) {
          if (goesUnder && s.later && s.later->hasRoom(1))
            s.later->leave(row.depth[x], z + s.depthOffset, weight);
          else
            row.depth[x] = z + s.depthOffset;
        }
        if constexpr (F.target == Target::Word) storeWord<F>(s, row, x, p, weight);
        if constexpr (F.target == Target::Float) storeFloat<F>(s, row, x, p, weight);
      }
    }
    if constexpr (F.stencil == Stencil::Mark)
      row.stencil[x] = !seen ? (mark & ~s.failClear) | s.failSet : isCut ? mark : (mark & ~s.passClear) | s.passSet;
  }
};

}  // namespace kelvor
