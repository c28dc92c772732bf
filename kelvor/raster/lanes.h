// Faces without texture, eight columns at once, on processors with 256-bit vectors. Each column takes the operations
// that it takes alone, so the bits are the same.
#pragma once

#include <immintrin.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "kelvor/raster/fill.h"

namespace kelvor::lanes {

constexpr int lanes = 8;
using Floats = float __attribute__((vector_size(4 * lanes)));
using Ints = int32_t __attribute__((vector_size(4 * lanes)));
using Marks = uint8_t __attribute__((vector_size(lanes)));

// Only functions from here on use such vectors: what other files share stays free of them, whichever copy is linked.
#pragma GCC push_options
#pragma GCC target("avx2")

[[gnu::always_inline]] inline Floats all(float v) { return _mm256_set1_ps(v); }
[[gnu::always_inline]] inline Ints all(int v) { return Ints(_mm256_set1_epi32(v)); }
[[gnu::always_inline]] inline bool any(const Ints& mask) { return _mm256_movemask_ps(Floats(mask)) != 0; }
template <class V, class T>
[[gnu::always_inline]] inline V load(const T* from) {
  V v;
  std::memcpy(&v, from, sizeof v);
  return v;
}
template <class V, class T>
[[gnu::always_inline]] inline void store(T* to, const V& v) {
  std::memcpy(to, &v, sizeof v);
}

[[gnu::always_inline]] inline Floats between(float from, float to, const Floats& t) {
  return from == to ? all(from) : from * (1 - t) + to * t;
}

// Where columns lie between the ends of a span: the share of the right one in lit colours, and the depth.
struct Places {
  Floats colour, z;
};
[[gnu::always_inline]] inline Places across(const Screen&, const Corner& a, const Corner& b, const Floats& column) {
  const Floats t = (column - a.x) * (1 / (b.x - a.x));
  return {t, between(a.z, b.z, t)};
}
[[gnu::always_inline]] inline Places across(const Perspective& plane, const Corner& a, const Corner& b,
                                            const Floats& column) {
  Places p = across(static_cast<const Screen&>(plane), a, b, column);
  if (plane.outside) p.colour = p.colour * b.z * (1 / p.z);
  return p;
}
[[gnu::always_inline]] inline Places across(const Clipped& plane, const Corner& a, const Corner& b,
                                            const Floats& column) {
  const float k = 1 / plane.s.halfWidth;
  const Floats at = column - plane.s.centreX, p = at * (a.z * k) - a.x, q = (b.x - a.x) - at * ((b.z - a.z) * k);
  const Floats t = (p == 0) | (q == 0) ? Floats{} : p / q, w = between(a.z, b.z, t);
  return {plane.outside ? t : b.z * t / w, plane.s.depthScale / w};
}

struct Rgb {
  Ints r, g, b;
};
// One channel of old * mul + add, or of add: a whole number, halves up, never negative.
template <Features F>
[[gnu::always_inline]] inline Ints channel(const Ints& old, int shift, const Floats& mul, const Floats& add) {
  const Floats value = F.blend ? __builtin_convertvector(old >> shift & 255, Floats) * mul + add : add;
  const Floats v = _mm256_min_ps(_mm256_max_ps(value, Floats{}), all(8388607.0f));
  const Ints n = __builtin_convertvector(v, Ints);
  return n - (v - __builtin_convertvector(n, Floats) >= 0.5f);  // true is -1
}
template <Features F>
[[gnu::always_inline]] inline Ints litChannel(const KelvorDrawState& s, const Corner& a, const Corner& b,
                                              const Floats& t, int i, const Ints& old, float destFactor) {
  const Floats lit = between(a.diffuse[i], b.diffuse[i], t) + between(a.specular[i], b.specular[i], t);
  return channel<F>(old, 16 - 8 * i, s.multiplyPass ? lit : all(destFactor), lit * (F.blend ? s.sourceScale : 255));
}
// Where a channel is beyond 255, the largest becomes 255 and the others shrink with it.
[[gnu::noinline]] inline void keepHue(Rgb& c) {
  using Doubles = double __attribute__((vector_size(8 * lanes)));  // exact for quotients of whole numbers
  Ints most = all(255);
  for (const Ints& v : {c.r, c.g, c.b}) most = v > most ? v : most;
  const Doubles scale = __builtin_convertvector(most, Doubles);
  for (Ints* v : {&c.r, &c.g, &c.b})
    *v = __builtin_convertvector(__builtin_convertvector(*v, Doubles) * 255 / scale, Ints);
}
template <Features F>
[[gnu::always_inline]] inline Ints newWord(const KelvorDrawState& s, const Corner& a, const Corner& b, const Floats& t,
                                           const Ints& old) {
  const Rgba &D = s.destFactors, &S = s.sourceTerms;
  Rgb c;
  if constexpr (F.colour == Colour::Vertex)
    c = {litChannel<F>(s, a, b, t, 0, old, D.r), litChannel<F>(s, a, b, t, 1, old, D.g),
         litChannel<F>(s, a, b, t, 2, old, D.b)};
  else if constexpr (F.blend)
    c = {channel<F>(old, 16, all(D.r), all(S.r)), channel<F>(old, 8, all(D.g), all(S.g)),
         channel<F>(old, 0, all(D.b), all(S.b))};
  else
    return all(int(s.packedColour));
  if (any((c.r | c.g | c.b) > 255)) keepHue(c);
  const Ints rgb = c.r << 16 | c.g << 8 | c.b;
  if constexpr (!F.blend) return rgb | int(s.packedColour & 0xFF000000);
  if (s.multiplyPass) return rgb | (old & int(0xFF000000));
  const Ints alpha = channel<F>(old, 24, all(D.a), all(S.a));
  return rgb | (alpha < 255 ? alpha : all(255)) << 24;
}

// Paints the columns from .. to - 1 among the eight that begin at `at`.
template <Features F, class Plane>
[[gnu::always_inline]] inline void paint(const KelvorDrawState& s, const Plane& plane, const Span& span, const Row& row,
                                         int at, int from, int count) {
  const Floats column = all(float(at)) + Floats{0, 1, 2, 3, 4, 5, 6, 7};
  Ints in = (column >= float(from)) & (column < float(span.to)), mark{};
  if constexpr (F.stencil != Stencil::None) {
    mark = __builtin_convertvector(load<Marks>(row.stencil + at), Ints);
    in &= (mark & s.testMask) == s.testRef;
  }
  const Places p = across(plane, span.left, span.right, column);
  const Floats depth = load<Floats>(row.depth + at);
  const Ints seen = in & (p.z + s.depthTestOffset >= depth) & (p.z <= 1) & (p.z >= s.farthest);
  if (any(seen)) {
    if constexpr (F.depthWrite) store(row.depth + at, seen ? p.z + s.depthOffset : depth);
    if constexpr (F.target == Target::Word) {
      const Ints old = load<Ints>(row.word + at);
      store(row.word + at, seen ? newWord<F>(s, span.left, span.right, p.colour, old) : old);
    }
  }
  if constexpr (F.stencil == Stencil::B) {
    const Ints now = seen ? (mark & ~s.passClear) | s.passSet : (mark & ~s.failClear) | s.failSet;
    store(row.stencil + at, __builtin_convertvector(in ? now : mark, Marks));
  }
  if constexpr (F.stencil == Stencil::C) store(row.stencil + at, __builtin_convertvector(mark + (seen & count), Marks));
}

template <Features F, class Plane>
[[gnu::flatten]] void fill(const KelvorDrawState& s, const Shape& f) {
  const Plane plane{s, f.outside};
  for (int i = 0; i < f.bands; ++i)
    for (int y = std::max(f.band[i].top, s.clip.top), last = std::min(f.band[i].end, s.clip.bottom); y < last; ++y) {
      const Row row(s.target, y);
      const Span columns = span<F>(s, plane, f, f.band[i], y, row);
      for (int x = columns.from; x < columns.to; x += lanes)  // never beyond the end of the row
        paint<F>(s, plane, columns, row, std::min(x, s.target.width - lanes), x, f.clockwise ? 1 : -1);
    }
}

#pragma GCC pop_options

// Every feature set that is painted so.
constexpr auto untextured = [] {
  std::array<bool, kinds> all = faces;
  for (size_t i = 0; i < kinds; ++i)
    all[i] = all[i] && features(i).texel == Texel::None && features(i).target != Target::Float;
  return all;
}();
template <class Plane>
constexpr std::array<Fill, kinds> fills() {
  return routines<untextured, Fill>(nullptr, []<Features F>() { return &fill<F, Plane>; });
}
extern const std::array<Fill, kinds> screenFaces, perspectiveFaces, clippedFaces;  // null for the other sets

}  // namespace kelvor::lanes
