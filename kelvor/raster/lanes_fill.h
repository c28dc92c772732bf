// Faces without texture and wide lines, eight or sixteen columns at once. Each column takes the operations that it
// takes alone, so the bits are the same.
#pragma once

#include <algorithm>
#include <array>

#include "kelvor/raster/fill.h"
#include "kelvor/raster/lanes.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

inline Floats between(float from, float to, const Floats& t) {
  return from == to ? all(from) : from * (1 - t) + to * t;
}

// Where columns lie between the ends of a span: the share of the right one in lit colours, and the depth.
struct Places {
  Floats colour, z;
};
inline Places across(const Screen&, const Corner& a, const Corner& b, const Floats& column) {
  const Floats t = (column - a.x) * (1 / (b.x - a.x));
  return {t, between(a.z, b.z, t)};
}
inline Places across(const Perspective& plane, const Corner& a, const Corner& b, const Floats& column) {
  Places p = across(static_cast<const Screen&>(plane), a, b, column);
  if (plane.outside) p.colour = p.colour * b.z * (1 / p.z);
  return p;
}
inline Places across(const Clipped& plane, const Corner& a, const Corner& b, const Floats& column) {
  const float k = 1 / plane.s.halfWidth;
  const Floats at = column - plane.s.centreX, p = at * (a.z * k) - a.x, q = (b.x - a.x) - at * ((b.z - a.z) * k);
  const Floats t = (p == 0) | (q == 0) ? Floats{} : p / q, w = between(a.z, b.z, t);
  return {plane.outside ? t : b.z * t / w, plane.s.depthScale / w};
}

// What lies above the floor.
inline Floats part(const Floats& x) {
  const Floats f = x - __builtin_convertvector(__builtin_convertvector(x, Ints), Floats);
  return (x < 0x1p23f) & (x > -0x1p23f) ? f < 0 ? f + 1 : f : Floats{};
}
inline Floats entry(const float* table, const Floats& x, int last) {
  const Ints i = x > 0 ? __builtin_convertvector(x, Ints) : Ints{};
  return gather(table, i < last ? i : all(last));
}
// How much of its pixels a wide line covers: `coverage` for eight.
inline Floats covered(const KelvorDrawState& s, const Floats& u, const Floats& v) {
  Floats c = all(1.0f);
  if (const int n = s.patternRowLength; n > 0) c = entry(s.patternRow, float(n) * part(u), n - 1);
  if (!s.smoothed || !(s.lineWidth >= 1)) return c;
  const float w = s.lineWidth, band = 1 / w;
  const Floats g = part(v);
  const Ints first = g < band;
  const Ints last = g > 1 - band;
  if (!any(first | last)) return c;
  return first | last ? c * entry(s.ramp, (1 - (first ? band - g : g - (1 - band)) * w) * 255, 255) : c;
}

// What eight pixels show: how lit colours are shared between the ends of their span, and what a wide line covers.
struct Fragments {
  const Corner &left, &right;
  Floats colour, cover;
};
// A channel of the new colours in the units of the target: 0 to 2 for red to blue, 3 for alpha.
template <Features F, int i>
Floats channel(const KelvorDrawState& s, const Fragments& p, const Floats& old) {
  constexpr float Rgba::*c = std::array{&Rgba::r, &Rgba::g, &Rgba::b, &Rgba::a}[i];
  constexpr bool pattern = F.texel == Texel::Pattern, lit = F.colour == Colour::Vertex && i < 3;
  constexpr float unit = F.target == Target::Word ? 255 : 1;
  Floats mul = all(s.destFactors.*c), add = all(s.sourceTerms.*c);
  if constexpr (pattern) {
    mul = s.weight - p.cover * s.alphaWeight;
    if constexpr (i < 3) mul = s.colourFactors.*c + mul;
    add = add * p.cover;
  }
  if constexpr (lit) {
    const Floats v = between(p.left.diffuse[i], p.right.diffuse[i], p.colour) +
                     between(p.left.specular[i], p.right.specular[i], p.colour);
    if constexpr (pattern)
      add = v * (s.sourceFactor * p.cover * unit);
    else
      add = v * (F.blend ? s.sourceScale : unit), mul = s.multiplyPass ? v : mul;
  }
  return F.blend ? old * mul + add : add;
}

// The same of a word.
template <Features F, int i>
Ints byte(const KelvorDrawState& s, const Fragments& p, const Ints& old) {
  return whole(channel<F, i>(s, p, __builtin_convertvector(old >> (i < 3 ? 16 - 8 * i : 24) & 255, Floats)));
}
struct Rgb {
  Ints r, g, b;
};
// Where a channel is beyond 255, the largest becomes 255 and the others shrink with it.
[[gnu::noinline]] inline void keepHue(Rgb& c) {
  Ints most = all(255);
  for (const Ints& v : {c.r, c.g, c.b}) most = v > most ? v : most;
  if (!any(most > 4096)) {  // up to there floats give the whole quotient, which lies 1/4096 or more below the next one
    const Floats share = 255 / __builtin_convertvector(most, Floats);
    for (Ints* v : {&c.r, &c.g, &c.b})
      *v = __builtin_convertvector(__builtin_convertvector(*v, Floats) * share + 0x1p-13f, Ints);
    return;
  }
  using Doubles = double __attribute__((vector_size(8 * lanes)));  // exact for quotients of whole numbers
  const Doubles scale = __builtin_convertvector(most, Doubles);
  for (Ints* v : {&c.r, &c.g, &c.b})
    *v = __builtin_convertvector(__builtin_convertvector(*v, Doubles) * 255 / scale, Ints);
}
template <Features F>
Ints newWord(const KelvorDrawState& s, const Fragments& p, const Ints& old) {
  if constexpr (F.colour == Colour::Flat && !F.blend) return all(int(s.packedColour));
  Rgb c{byte<F, 0>(s, p, old), byte<F, 1>(s, p, old), byte<F, 2>(s, p, old)};
  if (any((c.r | c.g | c.b) > 255)) keepHue(c);
  const Ints rgb = c.r << 16 | c.g << 8 | c.b;
  if constexpr (!F.blend) return rgb | int(s.packedColour & 0xFF000000);
  if (s.multiplyPass) return rgb | (old & int(0xFF000000));
  const Ints alpha = byte<F, 3>(s, p, old);
  return rgb | (alpha < 255 ? alpha : all(255)) << 24;
}

// Floats: three in a row for each pixel, so that eight pixels fill three vectors.
template <int i>
Floats separated(const Floats& a, const Floats& b, const Floats& c) {
  const Ints place = 3 * indices + i, from = place / lanes, at = place % lanes;
  return from == 0 ? __builtin_shuffle(a, at) : from == 1 ? __builtin_shuffle(b, at) : __builtin_shuffle(c, at);
}
template <int i>
void storeInterleaved(float* colour, const Floats& r, const Floats& g, const Floats& b, const Ints& mask) {
  const Ints place = indices + lanes * i, pixel = place / 3, channel = place % 3;
  const Floats now = channel == 0   ? __builtin_shuffle(r, pixel)
                     : channel == 1 ? __builtin_shuffle(g, pixel)
                                    : __builtin_shuffle(b, pixel);
  store(colour + lanes * i, __builtin_shuffle(mask, pixel) ? now : load<Floats>(colour + lanes * i));
}
template <Features F>
void storeFloats(const KelvorDrawState& s, const Fragments& p, const Row& row, int at, const Ints& painted,
                 const Ints& seen) {
  float* const colour = row.colour + 3 * ptrdiff_t(at);
  Floats r{}, g{}, b{};
  if constexpr (F.blend) {
    const auto old = load<Floats>(colour), next = load<Floats>(colour + lanes), last = load<Floats>(colour + 2 * lanes);
    r = separated<0>(old, next, last), g = separated<1>(old, next, last), b = separated<2>(old, next, last);
  }
  r = channel<F, 0>(s, p, r), g = channel<F, 1>(s, p, g), b = channel<F, 2>(s, p, b);
  storeInterleaved<0>(colour, r, g, b, seen);
  storeInterleaved<1>(colour, r, g, b, seen);
  storeInterleaved<2>(colour, r, g, b, seen);
  if (!row.alpha) return;
  const Floats before = load<Floats>(row.alpha + at);
  const Floats now = smaller(larger(channel<F, 3>(s, p, before), Floats{}), all(1.0f));
  store(row.alpha + at, painted ? now : before);
}

// Paints the columns from .. to - 1 among the eight that begin at `at`.
template <Features F, class Plane>
void paint(const KelvorDrawState& s, const Plane& plane, const Span& span, const Row& row, int at, int from, int turn) {
  const Floats column = __builtin_convertvector(indices + at, Floats);
  Ints in = (column >= float(from)) & (column < float(span.to)), mark{};
  if constexpr (F.stencil != Stencil::None) {
    mark = __builtin_convertvector(load<Marks>(row.stencil + at), Ints);
    in &= (mark & s.testMask) == s.testRef;
  }
  const Places p = across(plane, span.left, span.right, column);
  const Floats depth = load<Floats>(row.depth + at);
  const Ints seen = in & (p.z + s.depthTestOffset >= depth) & (p.z <= 1) & (p.z >= s.farthest);
  Ints painted = F.target == Target::Float && row.alpha ? in : seen;  // an alpha plane takes hidden pixels too
  if (any(painted)) {
    Fragments fragments{span.left, span.right, p.colour, all(1.0f)};
    if constexpr (F.texel != Texel::None) {
      fragments.cover = covered(s, between(span.left.texture[0], span.right.texture[0], p.colour),
                                between(span.left.texture[1], span.right.texture[1], p.colour));
      painted &= fragments.cover * s.alphaTestScale > s.alphaTestRef;
    }
    if constexpr (F.depthWrite) store(row.depth + at, painted & seen ? p.z + s.depthOffset : depth);
    if constexpr (F.target == Target::Word) {
      const Ints old = load<Ints>(row.word + at);
      store(row.word + at, painted ? newWord<F>(s, fragments, old) : old);
    }
    if constexpr (F.target == Target::Float) storeFloats<F>(s, fragments, row, at, painted, painted & seen);
  }
  if constexpr (F.stencil == Stencil::Mark) {
    const Ints now = seen ? (mark & ~s.passClear) | s.passSet : (mark & ~s.failClear) | s.failSet;
    store(row.stencil + at, __builtin_convertvector(in ? now : mark, Marks));
  }
  if constexpr (F.stencil == Stencil::Count)
    store(row.stencil + at, __builtin_convertvector(mark + (seen & turn), Marks));
}

template <Features F, class Plane>
[[gnu::flatten]] void fill(const KelvorDrawState& s, const Shape& f) {
  const Plane plane{s, f.outside};
  for (int i = 0; i < f.bands; ++i) {
    const Sides<F, Plane> sides(plane, f, f.band[i]);
    for (int y = std::max(f.band[i].top, s.clip.top), last = std::min(f.band[i].end, s.clip.bottom); y < last; ++y) {
      const Row row(s.target, y);
      const Span columns = sides(s, y, row);
      for (int x = columns.from; x < columns.to; x += lanes)  // never beyond the end of the row
        paint<F>(s, plane, columns, row, std::min(x, s.target.width - lanes), x, f.clockwise ? 1 : -1);
    }
  }
}

KELVOR_VECTORS_END

// The feature sets of a table that are painted so.
template <const auto& exist>
constexpr std::array<bool, kinds> some = [] {
  std::array<bool, kinds> all = exist;
  for (size_t i = 0; i < kinds; ++i) {
    const Features f = features(i);
    all[i] = all[i] && f.texel != Texel::Image;
  }
  return all;
}();
template <class Plane, const auto& exist>
constexpr Routines<Fill> fills() {
  return routines<some<exist>, Fill(nullptr)>([]<Features F>() { return &fill<F, Plane>; });
}
extern const Routines<Fill> screenFaces, perspectiveFaces, clippedFaces;  // null for the other sets

}  // namespace kelvor::kelvor_lanes
