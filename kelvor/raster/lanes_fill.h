// Faces and wide lines, eight or sixteen columns at once, after as many rows. Each takes the operations that it takes
// alone, so the bits are the same.
#pragma once

#include <algorithm>
#include <array>

#include "kelvor/raster/fill.h"
#include "kelvor/raster/lanes.h"
#include "kelvor/raster/sampling.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

inline Floats between(float from, float to, const Floats& t) {
  return from == to ? all(from) : from * (1 - t) + to * t;
}

// Points between a and b: the shares of b on the screen, in lit colours, in texture coordinates; and their depths.
struct Places {
  Floats t, colour, texture, z;
};
inline Places places(float from, const Floats& at, const Floats& factor, const Corner& a, const Corner& b) {
  const Floats t = (at - from) * factor;
  return {t, t, t, between(a.z, b.z, t)};
}
inline Places down(const Screen&, const Corner& a, const Corner& b, const Floats& row) {
  return places(a.y, row, all(Screen::factor(a, b)), a, b);
}
inline Places across(const Screen&, const Corner& a, const Corner& b, float factor, const Floats& column) {
  return places(a.x, column, all(factor), a, b);
}
inline Places down(const Perspective& plane, const Corner& a, const Corner& b, const Floats& row) {
  Places p = down(static_cast<const Screen&>(plane), a, b, row);
  p.texture = b.z * p.t / p.z;
  if (plane.outside) p.colour = p.texture;
  return p;
}
inline Places across(const Perspective& plane, const Corner& a, const Corner& b, float factor, const Floats& column) {
  Places p = across(static_cast<const Screen&>(plane), a, b, factor, column);
  p.texture = p.t * b.z * (1 / p.z);
  if (plane.outside) p.colour = p.texture;
  return p;
}
inline Places places(const Clipped& plane, float from, float to, const Floats& at, float half, float wa, float wb) {
  const float k = 1 / half;
  const Floats p = at * (wa * k) - from, q = (to - from) - at * ((wb - wa) * k);
  const Floats t = (p == 0) | (q == 0) ? Floats{} : p / q, w = between(wa, wb, t);
  return {t, plane.outside ? t : wb * t / w, t, w};
}
inline Places down(const Clipped& plane, const Corner& a, const Corner& b, const Floats& row) {
  return places(plane, a.y, b.y, row - plane.s.centreY, plane.s.halfHeight, a.z, b.z);
}
inline Places across(const Clipped& plane, const Corner& a, const Corner& b, float, const Floats& column) {
  Places p = places(plane, a.x, b.x, column - plane.s.centreX, plane.s.halfWidth, a.z, b.z);
  p.z = plane.s.depthScale / p.z;
  return p;
}

// First columns at or after x.
inline Ints snap(const Floats& x, int low, int high) {
  const Ints n = ints(x), next = floats(n) < x ? n + 1 : n;
  const Ints within = (x > 0) & (x <= 1.5e-8f) ? Ints{} : next;
  return x > float(low) ? x < float(high) ? within : all(high) : all(low);
}
inline Ints columns(const Screen& plane, const Floats& x, const Floats&) {
  return snap(x, plane.s.clip.left, plane.s.clip.right);
}
inline Ints columns(const Clipped& plane, const Floats& x, const Floats& w) {
  const ClipRect& clip = plane.s.clip;
  return x <= -w  ? all(clip.left)
         : x >= w ? all(clip.right)
                  : snap(x / w * plane.s.halfWidth + plane.s.centreX, clip.left, clip.right);
}

// What as many rows cover of a band.
template <Features F, class Plane>
class Spans {
 public:
  Spans(const Plane& plane, const Shape& f, const Band& band, int top) {
    const Floats rows = floats(indices + top);
    const Floats left = set(plane, f, band.left, rows, left_, from_),
                 right = set(plane, f, band.right, rows, right_, to_);
    store(factor_, 1 / (right - left));
  }
  int from(int row) const { return from_[row]; }
  int to(int row) const { return to_[row]; }
  float factor(int row) const { return factor_[row]; }
  // Their corners, with what F needs.
  Corner left(int row) const { return corner(left_, row); }
  Corner right(int row) const { return corner(right_, row); }

 private:
  struct End {  // in each row
    alignas(64) float x[lanes], z[lanes], texture[3][lanes], diffuse[3][lanes], specular[3][lanes];
  };
  static Floats set(const Plane& plane, const Shape& f, const Edge& edge, const Floats& rows, End& end, int* column) {
    const Corner &a = f.corner[edge.from], &b = f.corner[edge.to];
    const Places p = down(plane, a, b, rows);
    const Floats x = between(a.x, b.x, p.t);
    store(column, columns(plane, x, p.z));
    store(end.x, x), store(end.z, p.z);
    if constexpr (F.texel != Texel::None)
      for (int i = 0; i < 3; ++i) store(end.texture[i], between(a.texture[i], b.texture[i], p.texture));
    if constexpr (F.colour == Colour::Vertex) {
      const Floats& t = F.texel == Texel::None ? p.colour : p.texture;
      for (int i = 0; i < 3; ++i) {
        store(end.diffuse[i], between(a.diffuse[i], b.diffuse[i], t));
        store(end.specular[i], between(a.specular[i], b.specular[i], t));
      }
    }
    return x;
  }
  static Corner corner(const End& end, int row) {
    Corner c;
    c.x = end.x[row], c.y = 0, c.z = end.z[row];
    for (int i = 0; i < 3; ++i) {
      if constexpr (F.texel != Texel::None) c.texture[i] = end.texture[i][row];
      if constexpr (F.colour == Colour::Vertex)
        c.diffuse[i] = end.diffuse[i][row], c.specular[i] = end.specular[i][row];
    }
    return c;
  }

  End left_, right_;
  alignas(64) int from_[lanes], to_[lanes];
  alignas(64) float factor_[lanes];
};

// What lies above the floor.
inline Floats part(const Floats& x) {
  const Floats f = x - floats(ints(x));
  return (x < 0x1p23f) & (x > -0x1p23f) ? f < 0 ? f + 1 : f : Floats{};
}
inline Floats entry(const float* table, const Floats& x, int last) {
  const Ints i = x > 0 ? ints(x) : Ints{};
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

// What pixels show: their texels, of which a wide line has but the alpha, and how colours are shared between the ends
// of their span.
struct Fragments {
  const Corner &left, &right;
  Floats share;
  Texels<4> texel;
};
// A channel of the new colours in the units of the target: 0 to 2 for red to blue, 3 for alpha.
template <Features F, int i>
Floats channel(const KelvorDrawState& s, const Fragments& p, const Floats& old) {
  constexpr float Rgba::*c = std::array{&Rgba::r, &Rgba::g, &Rgba::b, &Rgba::a}[i];
  constexpr bool image = F.texel == Texel::Image && i < 3,
                 textured = F.texel == Texel::Image || F.texel == Texel::Pattern;
  constexpr float unit = F.target == Target::Word ? 255 : 1;
  const Floats &texel = p.texel.channel[i], &alpha = p.texel.channel[3];
  Floats mul = all(s.destFactors.*c), add = all(s.sourceTerms.*c);
  if constexpr (textured) {
    mul = s.weight - alpha * s.alphaWeight;
    if constexpr (i < 3) mul = (image ? texel * s.colourFactors.*c : all(s.colourFactors.*c)) + mul;
    if constexpr (F.blend || !image) add = add * alpha;
    if constexpr (image) add = add * texel;
  }
  if constexpr (F.colour == Colour::Vertex && i < 3) {
    const Floats diffuse = between(p.left.diffuse[i], p.right.diffuse[i], p.share);
    const Floats v = (image ? texel * diffuse : diffuse) + between(p.left.specular[i], p.right.specular[i], p.share);
    if constexpr (textured)
      add = v * (F.blend ? s.sourceFactor * alpha * unit : all(unit));
    else
      add = v * (F.blend ? s.sourceScale : unit), mul = s.multiplyPass ? v : mul;
  }
  return F.blend ? old * mul + add : add;
}

// The same of a word.
template <Features F, int i>
Ints byte(const KelvorDrawState& s, const Fragments& p, const Ints& old) {
  return whole(channel<F, i>(s, p, floats(old >> (i < 3 ? 16 - 8 * i : 24) & 255)));
}
struct Rgb {
  Ints r, g, b;
};
// Where a channel is beyond 255, the largest becomes 255 and the others shrink with it.
[[gnu::noinline]] inline void keepHue(Rgb& c) {
  Ints most = all(255);
  for (const Ints& v : {c.r, c.g, c.b}) most = v > most ? v : most;
  if (!any(most > 4096)) {  // up to there floats give the whole quotient, which lies 1/4096 or more below the next one
    const Floats share = 255 / floats(most);
    for (Ints* v : {&c.r, &c.g, &c.b}) *v = ints(floats(*v) * share + 0x1p-13f);
    return;
  }
  using Doubles = double __attribute__((vector_size(8 * lanes)));  // exact for quotients of whole numbers
  const Doubles scale = __builtin_convertvector(most, Doubles);
  for (Ints* v : {&c.r, &c.g, &c.b})
    *v = __builtin_convertvector(__builtin_convertvector(*v, Doubles) * 255 / scale, Ints);
}
template <Features F>
Ints newWord(const KelvorDrawState& s, const Fragments& p, const Ints& old) {
  if constexpr (F.colour == Colour::Flat && F.texel == Texel::None && !F.blend) return all(int(s.packedColour));
  Rgb c{byte<F, 0>(s, p, old), byte<F, 1>(s, p, old), byte<F, 2>(s, p, old)};
  if (any((c.r | c.g | c.b) > 255)) keepHue(c);
  const Ints rgb = c.r << 16 | c.g << 8 | c.b;
  if constexpr (F.texel == Texel::None && !F.blend) return rgb | int(s.packedColour & 0xFF000000);
  if (F.blend && s.multiplyPass) return rgb | (old & int(0xFF000000));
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

// Paints the columns of a span from `first` on, among those that begin at `at`.
template <Features F, class Plane>
void paint(const KelvorDrawState& s, const Plane& plane, const Footprint& footprint, const Span& span, float factor,
           const Row& row, int y, int at, int first, int turn) {
  const Corner &left = span.left, &right = span.right;
  const Floats column = floats(indices + at);
  Ints in = (column >= float(first)) & (column < float(span.to)), mark{};
  if constexpr (F.stencil != Stencil::None) {
    mark = __builtin_convertvector(load<Marks>(row.stencil + at), Ints);
    in &= (mark & s.testMask) == s.testRef;
  }
  const Places p = across(plane, left, right, factor, column);
  const Floats depth = load<Floats>(row.depth + at);
  const Ints seen = in & (p.z + s.depthTestOffset >= depth) & (p.z <= 1) & (p.z >= s.farthest);
  Ints painted = F.target == Target::Float && row.alpha ? in : seen;  // an alpha plane takes hidden pixels too
  if (any(painted)) {
    Fragments fragments{left, right, F.texel == Texel::None ? p.colour : p.texture, {}};
    if constexpr (F.texel != Texel::None) {
      const float *from = left.texture, *to = right.texture;
      const Floats u = between(from[0], to[0], p.texture), v = between(from[1], to[1], p.texture);
      if constexpr (F.texel == Texel::Image)
        fragments.texel = sampleTexture(s, footprint, {u, v, between(from[2], to[2], p.texture)}, column, y, p.z);
      else
        fragments.texel.channel[3] = covered(s, u, v);
      painted &= fragments.texel.channel[3] * s.alphaTestScale > s.alphaTestRef;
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
    const int last = std::min(f.band[i].end, s.clip.bottom);
    for (int top = std::max(f.band[i].top, s.clip.top); top < last; top += lanes) {
      const Spans<F, Plane> spans(plane, f, f.band[i], top);
      const int rows = std::min(last - top, lanes);
      for (int k = 0; k < rows; ++k) expect<F>(Row(s.target, top + k), spans.from(k), spans.to(k));
      for (int k = 0; k < rows; ++k) {
        const Row row(s.target, top + k);
        const Span span{spans.left(k), spans.right(k), spans.from(k), spans.to(k)};
        for (int x = span.from; x < span.to; x += lanes)  // never beyond the end of the row
          paint<F>(s, plane, f.footprint, span, spans.factor(k), row, top + k, std::min(x, s.target.width - lanes), x,
                   f.clockwise ? 1 : -1);
      }
    }
  }
}

KELVOR_VECTORS_END

template <class Plane, const auto& exist>
constexpr Routines<Fill> fills() {
  return routines<exist, Fill(nullptr)>([]<Features F>() { return &fill<F, Plane>; });
}
extern const Routines<Fill> screenFaces, perspectiveFaces, clippedFaces;  // null for sets that do not exist

}  // namespace kelvor::kelvor_lanes
