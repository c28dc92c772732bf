// Faces and wide lines, eight or sixteen columns at once, after as many rows. Each takes the operations that it takes
// alone, so the bits are the same.
#pragma once

#include <algorithm>
#include <array>

#include "kelvor/raster/fill.h"
#include "kelvor/raster/lanes.h"
#include "kelvor/raster/lanes_texture.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

inline Floats between(float from, float to, const Floats& t) {
  return from == to ? all(from) : from * (1 - t) + to * t;
}
inline Floats between(const Floats& from, const Floats& to, const Floats& t) {
  return from == to ? from : from * (1 - t) + to * t;
}

// Lanes lie in one row, or for narrow faces half of them in the next. What holds for a row is one number or a lane
// each.
template <int rows>
constexpr int columnsOf = lanes / rows;
template <int rows>
auto ofRow(const float* all, int row) {
  if constexpr (rows == 1)
    return all[row];
  else
    return __builtin_shuffle(load<Floats>(all), indices / columnsOf<rows> + row);
}
template <int rows>
Ints ofRow(const int* columns, int row) {
  if constexpr (rows == 1)
    return all(columns[row]);
  else
    return __builtin_shuffle(load<Ints>(columns), indices / columnsOf<rows> + row);
}

// An end of a row, or of each lane's row, with what the features need.
template <class V>
struct End {
  V x, z, texture[3], diffuse[3], specular[3];
};

// Points between a and b: the shares of b on the screen, in lit colours, in texture coordinates; and their depths.
struct Places {
  Floats t, colour, texture, z;
};
template <class V>
Places places(const V& from, const Floats& at, const V& factor, const V& za, const V& zb) {
  const Floats t = (at - from) * factor;
  return {t, t, t, between(za, zb, t)};
}
inline Places down(const Screen&, const Corner& a, const Corner& b, const Floats& row) {
  return places(a.y, row, Screen::factor(a, b), a.z, b.z);
}
template <class V>
Places across(const Screen&, const End<V>& a, const End<V>& b, const V& factor, const Floats& column) {
  return places(a.x, column, factor, a.z, b.z);
}
inline Places down(const Perspective& plane, const Corner& a, const Corner& b, const Floats& row) {
  Places p = down(static_cast<const Screen&>(plane), a, b, row);
  p.texture = b.z * p.t / p.z;
  if (plane.outside) p.colour = p.texture;
  return p;
}
template <class V>
Places across(const Perspective& plane, const End<V>& a, const End<V>& b, const V& factor, const Floats& column) {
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
inline Places across(const Clipped& plane, const End<float>& a, const End<float>& b, float, const Floats& column) {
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
inline Ints columns(const Screen& plane, const Corner&, const Corner&, const Floats&, const Floats& x, const Floats&) {
  return snap(x, plane.s.clip.left, plane.s.clip.right);
}
inline Ints columns(const Clipped& plane, const Corner& a, const Corner& b, const Floats& rows, const Floats& x,
                    const Floats& w) {
  const ClipRect& clip = plane.s.clip;
  Corner ends[2];
  if (plane.isOnScreen(a, b, ends)) {
    const Floats t = (rows - ends[0].y) * Screen::factor(ends[0], ends[1]);
    return snap(between(ends[0].x, ends[1].x, t), clip.left, clip.right);
  }
  return x <= -w  ? all(clip.left)
         : x >= w ? all(clip.right)
                  : snap(x / w * plane.s.halfWidth + plane.s.centreX, clip.left, clip.right);
}

// What as many rows cover of a band, up to `last`.
template <Features F, class Plane>
class Spans {
 public:
  Spans(const Plane& plane, const Shape& f, const Band& band, int top, int last) {
    const Ints rows = indices + top;
    const Floats left = set(plane, f, band.left, floats(rows), left_, from_);
    const Floats right = set(plane, f, band.right, floats(rows), right_, to_);
    store(factor_, 1 / (right - left));
    store(to_, rows < last ? load<Ints>(to_) : Ints{});
  }
  const int* from() const { return from_; }
  const int* to() const { return to_; }
  template <int rows>
  auto factor(int row) const {
    return ofRow<rows>(factor_, row);
  }
  template <int rows>
  auto left(int row) const {
    return end<rows>(left_, row);
  }
  template <int rows>
  auto right(int row) const {
    return end<rows>(right_, row);
  }

 private:
  struct Ends {
    alignas(64) float x[lanes], z[lanes], texture[3][lanes], diffuse[3][lanes], specular[3][lanes];
  };
  static Floats set(const Plane& plane, const Shape& f, const Edge& edge, const Floats& rows, Ends& ends, int* column) {
    const Corner &a = f.corner[edge.from], &b = f.corner[edge.to];
    const Places p = down(plane, a, b, rows);
    const Floats x = between(a.x, b.x, p.t);
    store(column, columns(plane, a, b, rows, x, p.z));
    store(ends.x, x), store(ends.z, p.z);
    if constexpr (F.texel != Texel::None)
      for (int i = 0; i < 3; ++i) store(ends.texture[i], between(a.texture[i], b.texture[i], p.texture));
    if constexpr (F.colour == Colour::Vertex) {
      const Floats& t = F.texel == Texel::None ? p.colour : p.texture;
      for (int i = 0; i < 3; ++i) {
        store(ends.diffuse[i], between(a.diffuse[i], b.diffuse[i], t));
        store(ends.specular[i], between(a.specular[i], b.specular[i], t));
      }
    }
    return x;
  }
  template <int rows>
  static auto end(const Ends& ends, int row) {
    End<decltype(ofRow<rows>(ends.x, row))> e;
    e.x = ofRow<rows>(ends.x, row), e.z = ofRow<rows>(ends.z, row);
    for (int i = 0; i < 3; ++i) {
      if constexpr (F.texel != Texel::None) e.texture[i] = ofRow<rows>(ends.texture[i], row);
      if constexpr (F.colour == Colour::Vertex)
        e.diffuse[i] = ofRow<rows>(ends.diffuse[i], row), e.specular[i] = ofRow<rows>(ends.specular[i], row);
    }
    return e;
  }

  Ends left_, right_;
  alignas(64) int from_[lanes], to_[lanes];
  alignas(64) float factor_[lanes];
};

// What pixels show: their texels, of which a wide line has but the alpha, and how colours are shared between the ends
// of their span.
template <class V>
struct Fragments {
  const End<V>&left, &right;
  Floats share;
  Texels<4> texel;
};
// A channel of the new colours in the units of the target: 0 to 2 for red to blue, 3 for alpha.
template <Features F, int i, class V>
Floats channel(const KelvorDrawState& s, const Fragments<V>& p, const Floats& old) {
  constexpr float Rgba::*of = std::array{&Rgba::r, &Rgba::g, &Rgba::b, &Rgba::a}[i];
  constexpr bool image = F.texel == Texel::Image && i < 3,
                 textured = F.texel == Texel::Image || F.texel == Texel::Pattern;
  constexpr float unit = F.target == Target::Word ? 255 : 1;
  const Floats &texel = p.texel.channel[i], &alpha = p.texel.channel[3];
  Floats mul = all(s.destFactors.*of), add = all(s.sourceTerms.*of);
  if constexpr (textured) {
    mul = s.weight - alpha * s.alphaWeight;
    if constexpr (i < 3) mul = (image ? texel * s.colourFactors.*of : all(s.colourFactors.*of)) + mul;
    if constexpr (F.blend || !image) add = add * alpha;
    if constexpr (image) add = add * texel;
  }
  if constexpr (F.colour == Colour::Vertex && i < 3) {
    const Floats diffuse = between(p.left.diffuse[i], p.right.diffuse[i], p.share);
    const Floats c = (image ? texel * diffuse : diffuse) + between(p.left.specular[i], p.right.specular[i], p.share);
    if constexpr (textured)
      add = c * (F.blend ? s.sourceFactor * alpha * unit : all(unit));
    else
      add = c * (F.blend ? s.sourceScale : unit), mul = s.multiplyPass ? c : mul;
  }
  return F.blend ? old * mul + add : add;
}

// The same of a word.
template <Features F, int i, class V>
Ints byte(const KelvorDrawState& s, const Fragments<V>& p, const Ints& old) {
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
template <Features F, class V>
Ints newWord(const KelvorDrawState& s, const Fragments<V>& p, const Ints& old) {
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
void storeFloats(const KelvorDrawState& s, const Fragments<float>& p, ptrdiff_t at, const Ints& painted,
                 const Ints& seen) {
  float *const colour = s.target.colour + 3 * at, *const alpha = s.target.alpha;
  Floats r{}, g{}, b{};
  if constexpr (F.blend) {
    const auto old = load<Floats>(colour), next = load<Floats>(colour + lanes), last = load<Floats>(colour + 2 * lanes);
    r = separated<0>(old, next, last), g = separated<1>(old, next, last), b = separated<2>(old, next, last);
  }
  r = channel<F, 0>(s, p, r), g = channel<F, 1>(s, p, g), b = channel<F, 2>(s, p, b);
  storeInterleaved<0>(colour, r, g, b, seen);
  storeInterleaved<1>(colour, r, g, b, seen);
  storeInterleaved<2>(colour, r, g, b, seen);
  if (!alpha) return;
  const Floats before = load<Floats>(alpha + at);
  const Floats now = smaller(larger(channel<F, 3>(s, p, before), Floats{}), all(1.0f));
  store(alpha + at, painted ? now : before);
}

// Where lanes lie in the planes.
template <int rows>
struct Block {
  ptrdiff_t at[rows]{};
  template <class V, class T>
  V load(const T* plane) const {
    if constexpr (rows == 1)
      return kelvor_lanes::load<V>(plane + at[0]);
    else
      return kelvor_lanes::load<V>(plane + at[0], plane + at[1]);
  }
  template <class V, class T>
  void store(T* plane, const V& v) const {
    if constexpr (rows == 1)
      kelvor_lanes::store(plane + at[0], v);
    else
      kelvor_lanes::store(plane + at[0], plane + at[1], v);
  }
};

// Paints some columns of the spans of `rows` rows, from the k-th on, which is row y: those `after` their first ones.
template <Features F, int rows, class Plane>
void paint(const KelvorDrawState& s, const Plane& plane, const Shape& f, const Spans<F, Plane>& spans, int k, int y,
           int after) {
  const RasterTarget& t = s.target;
  const int end = t.width - columnsOf<rows>;  // never beyond the end of a row
  const Ints start = ofRow<rows>(spans.from(), k) + after;
  const Ints columns = (start < end ? start : all(end)) + indices % columnsOf<rows>;
  const Floats column = floats(columns);
  Block<rows> block{ptrdiff_t(y) * t.width + std::min(spans.from()[k] + after, end)};
  // The row after the last one is not there: its lanes rest on the one before, which is stored later.
  if constexpr (rows == 2)
    block.at[1] =
        spans.to()[k + 1] ? ptrdiff_t(y + 1) * t.width + std::min(spans.from()[k + 1] + after, end) : block.at[0];
  Ints in = (columns >= start) & (columns < ofRow<rows>(spans.to(), k)), mark{};
  if constexpr (F.stencil != Stencil::None) {
    mark = __builtin_convertvector(block.template load<Marks>(t.stencil), Ints);
    in &= (mark & s.testMask) == s.testRef;
  }
  const auto left = spans.template left<rows>(k), right = spans.template right<rows>(k);
  const Places p = across(plane, left, right, spans.template factor<rows>(k), column);
  const Floats depth = block.template load<Floats>(t.depth);
  const Floats z = larger(p.z - f.behind, all(s.farthest));
  const Ints seen = in & (z + s.depthTestOffset >= depth) & (z <= 1) & (p.z >= s.farthest);
  Ints painted = F.target == Target::Float && t.alpha ? in : seen;  // an alpha plane takes hidden pixels too
  if (any(painted)) {
    Fragments<std::remove_const_t<decltype(left.x)>> fragments{
        left, right, F.texel == Texel::None ? p.colour : p.texture, {}};
    if constexpr (F.texel != Texel::None) {
      const auto &from = left.texture, &to = right.texture;
      const Floats stq[]{between(from[0], to[0], p.texture), between(from[1], to[1], p.texture),
                         between(from[2], to[2], p.texture)};
      fragments.texel = texelsOf<F>(s, f.footprint, stq, column, floats(indices / columnsOf<rows> + y), p.z);
      painted &= fragments.texel.channel[3] * s.alphaTestScale > s.alphaTestRef;
    }
    if constexpr (F.depthWrite) block.store(t.depth, painted & seen ? z + s.depthOffset : depth);
    if constexpr (F.target == Target::Word) {
      const Ints old = block.template load<Ints>(t.word);
      block.store(t.word, painted ? newWord<F>(s, fragments, old) : old);
    }
    if constexpr (F.target == Target::Float) storeFloats<F>(s, fragments, block.at[0], painted, painted & seen);
  }
  if constexpr (F.stencil == Stencil::Mark) {
    const Ints now = seen ? (mark & ~s.passClear) | s.passSet : (mark & ~s.failClear) | s.failSet;
    block.store(t.stencil, __builtin_convertvector(in ? now : mark, Marks));
  }
  if constexpr (F.stencil == Stencil::Count)
    block.store(t.stencil, __builtin_convertvector(mark + (seen & (f.clockwise ? 1 : -1)), Marks));
}

template <Features F, class Plane, int rows>
[[gnu::flatten]] void fill(const KelvorDrawState& s, const Shape& f) {
  const Plane plane{s, f.outside};
  for (int i = 0; i < f.bands; ++i) {
    const int last = std::min(f.band[i].end, s.clip.bottom);
    for (int top = std::max(f.band[i].top, s.clip.top); top < last; top += lanes) {
      const Spans<F, Plane> spans(plane, f, f.band[i], top, last);
      const int *const from = spans.from(), *const to = spans.to(), count = std::min(last - top, lanes);
      for (int k = 0; k < count; ++k) expect<F>(Row(s.target, top + k), from[k], to[k]);
      for (int k = 0; k < count; k += rows) {
        const int widest = rows == 1 ? to[k] - from[k] : std::max(to[k] - from[k], to[k + 1] - from[k + 1]);
        for (int after = 0; after < widest; after += columnsOf<rows>)
          paint<F, rows>(s, plane, f, spans, k, top + k, after);
      }
    }
  }
}

KELVOR_VECTORS_END

// Sets of features that wide lines have routines of their own for, where sixteen lanes would take two rows at once.
constexpr bool isPlainLine(const Features& f) {
  return (f.texel == Texel::Pattern || f.texel == Texel::Gap) && f.target == Target::Word && f.colour == Colour::Flat &&
         f.stencil == Stencil::None;
}
template <class Plane, const auto& exist, int rows = 1>
constexpr Routines<Fill> fills() {
  return routines<exist, Fill(nullptr)>([]<Features F>() -> Fill {
    if constexpr (rows > 1 && (F.target == Target::Float || isPlainLine(F)))
      return nullptr;
    else
      return &fill<F, Plane, rows>;
  });
}
extern const Routines<Fill> screenFaces, perspectiveFaces, clippedFaces;  // null for sets that do not exist
#if KELVOR_LANES == 16
extern const Routines<Fill> narrowScreenFaces, narrowPerspectiveFaces;  // null for float targets and plain lines too
extern const Routines<Fill> plainLines;                                 // null for all others
#endif

}  // namespace kelvor::kelvor_lanes
