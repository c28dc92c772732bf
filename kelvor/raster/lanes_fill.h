// Faces and wide lines, eight or sixteen columns at once, after as many rows. Each takes the operations that it takes
// alone, so the bits are the same.
#pragma once

#include <algorithm>
#include <array>

#include "kelvor/raster/fill.h"
#include "kelvor/raster/lanes.h"
#include "kelvor/raster/lanes_coverage.h"
#include "kelvor/raster/sampling.h"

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
// What is known of new colours: nothing, that they lie between black and 16 times white, or that they are bytes.
enum Tones { Any, Bright, Bytes };
// What holds for all columns of one row or two.
template <class V>
struct Run {
  End<V> left, right;
  V factor;         // 1 / width
  bool inside;      // no depth between the ends is beyond the limits
  Ints litInSpace;  // `isLitInSpace`
  bool even;        // some colour is the same at both ends
  Tones tones;      // between them
};

// Points between a and b: the shares of b on the screen and in space, and their depths.
struct Places {
  Floats t, inSpace, z;
};
template <class V>
Places places(const V& from, const Floats& at, const V& factor, const V& za, const V& zb) {
  const Floats t = (at - from) * factor;
  return {t, t, between(za, zb, t)};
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
  p.inSpace = b.z * p.t / p.z;
  return p;
}
template <class V>
Places across(const Perspective& plane, const End<V>& a, const End<V>& b, const V& factor, const Floats& column) {
  Places p = across(static_cast<const Screen&>(plane), a, b, factor, column);
  p.inSpace = p.t * b.z * (1 / p.z);
  return p;
}
inline Places places(float from, float to, const Floats& at, float half, float wa, float wb) {
  const float k = 1 / half;
  const Floats p = at * (wa * k) - from, q = (to - from) - at * ((wb - wa) * k);
  const Floats t = (p == 0) | (q == 0) ? Floats{} : p / q;
  return {t, t, between(wa, wb, t)};
}
inline Places down(const Clipped& plane, const Corner& a, const Corner& b, const Floats& row) {
  return places(a.y, b.y, row - plane.s.centreY, plane.s.halfHeight, a.z, b.z);
}
inline Places across(const Clipped& plane, const End<float>& a, const End<float>& b, float, const Floats& column) {
  Places p = places(a.x, b.x, column - plane.s.centreX, plane.s.halfWidth, a.z, b.z);
  p.z = plane.s.depthScale / p.z;
  return p;
}

// First columns at or after x.
inline Ints snap(const Floats& x, const Ints& low, const Ints& high) {
  const Ints n = ints(x), within = floats(n) + noise < x ? n + 1 : n;
  return x > floats(low) ? x < floats(high) ? within : high : low;
}
inline Ints snap(const Floats& x, int low, int high) { return snap(x, all(low), all(high)); }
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
// Whether all depths between two ends pass the limits, rounding included. The first column may lie before its end.
inline Ints inside(const Screen& plane, const Ints& begun, const Floats& a, const Floats& b) {
  const float low = plane.s.farthest + 0x1p-20f, high = 1 - 0x1p-20f;
  return begun & (a > low) & (a < high) & (b > low) & (b < high);
}
inline Ints inside(const Clipped&, const Ints&, const Floats&, const Floats&) { return Ints{}; }

// `isLitInSpace` for the ends of each lane.
inline Ints areLitInSpace(const End<Floats>& l, const End<Floats>& r) {
  const Floats depth = 255 * larger(l.z - r.z, r.z - l.z), limit = 2 * smaller(l.z, r.z);
  Ints unlike{};
  for (int i = 0; i < 3; ++i) {
    const Floats &a = l.diffuse[i], &b = r.diffuse[i];
    unlike |= larger(a - b, b - a) * depth > limit;
  }
  return unlike;
}

// What as many rows cover of a band, up to `last`.
template <Features F, class Plane>
class Spans {
 public:
  // Whether it depends on the ends how colours run between them.
  static constexpr bool isChosen = F.colour == Colour::Vertex && F.texel == Texel::None && F.target == Target::Word &&
                                   std::is_same_v<Plane, Perspective>;
  // Only where they lie: what they show comes with `mix`.
  Spans(const Plane& plane, const Shape& f, const Band& band, int top, int last) {
    const Ints rows = indices + top;
    const Floats left = set(plane, f, band.left, floats(rows), left_, from_);
    const Floats right = set(plane, f, band.right, floats(rows), right_, to_);
    store(factor_, 1 / (right - left));
    store(to_, rows < last ? load<Ints>(to_) : Ints{});
    store(inside_, inside(plane, left <= floats(load<Ints>(from_)), load<Floats>(left_.z), load<Floats>(right_.z)));
  }
  void mix(const Shape& f, const Band& band) {
    mix(f, band.left, left_), mix(f, band.right, right_);
    if constexpr (isChosen) store(litInSpace_, areLitInSpace(coloured(left_), coloured(right_)));
    if constexpr (F.colour == Colour::Vertex) {
      constexpr float white = 1 - 0x1p-20f;  // and what is rounded
      Ints even{}, bytes = load<Ints>(inside_), bright = bytes;
      for (int i = 0; i < 3; ++i) {
        const Floats a = load<Floats>(left_.diffuse[i]), b = load<Floats>(right_.diffuse[i]);
        Floats first = a, last = b;  // at their brightest: under a white texel
        even |= a == b, bright &= smaller(a, b) >= 0;
        if constexpr (image) {
          const Floats c = load<Floats>(left_.specular[i]), d = load<Floats>(right_.specular[i]);
          even |= c == d, bright &= smaller(c, d) >= 0;
          first += c, last += d;
        }
        bright &= (first < 16) & (last < 16);
        bytes &= (first < white) & (last < white);
      }
      store(even_, even), store(tones_, -bright - (bright & bytes));
    }
  }
  // Whether all of it lies behind what is there, as much of a model does.
  bool areHidden(const RasterTarget& t, int top, float testOffset) const {
    if (any((load<Ints>(from_) < load<Ints>(to_)) & ~load<Ints>(inside_))) return false;
    alignas(64) float nearest[lanes];
    const Floats z = larger(load<Floats>(left_.z), load<Floats>(right_.z)) + 0x1p-20f;  // for what is rounded
    store(nearest, z + testOffset);
    const int end = t.right() - lanes;  // no lane lies beyond the end of a row
    for (int k = 0; k < lanes; ++k) {
      const float* const depth = t.depth + ptrdiff_t(top + k) * t.width;
      Ints seen{};
      for (int x = from_[k]; x < to_[k]; x += lanes) seen |= nearest[k] >= load<Floats>(depth + std::min(x, end));
      if (any(seen)) return false;
    }
    return true;
  }
  // Leaves out the columns beyond the depth limits, where nothing can be seen: of steep faces these are most.
  void keepWithin(const Screen& plane) {
    const Ints from = load<Ints>(from_), to = load<Ints>(to_);
    if (!any((from < to) & ~load<Ints>(inside_))) return;
    const Floats x = load<Floats>(left_.x), width = load<Floats>(right_.x) - x;
    const Floats z = load<Floats>(left_.z), other = load<Floats>(right_.z), rise = other - z;
    const Floats room = 0x1p-16f * (larger(z, -z) + larger(other, -other) + 1);  // for what is rounded
    const auto share = [&](const Floats& limit) { return smaller(larger((limit - z) / rise, all(-1.0f)), all(2.0f)); };
    const Floats a = share(plane.s.farthest - room), b = share(1 + room);
    const Floats beside = 0.0625f + larger(x, -x) * 0x1p-20f;  // likewise
    const Ints first = snap(x + width * smaller(a, b) - beside, plane.s.clip.left, plane.s.clip.right);
    const Ints end = snap(x + width * larger(a, b) + beside, plane.s.clip.left, plane.s.clip.right);
    store(from_, from < first ? first : from), store(to_, to > end ? end : to);
  }
  const int* from() const { return from_; }
  const int* to() const { return to_; }
  template <int rows>
  auto run(int row) const {
    const auto factor = ofRow<rows>(factor_, row);
    const auto both = [row](const int* all) { return all[row] && all[row + rows - 1]; };
    constexpr bool lit = F.colour == Colour::Vertex, alone = lit && !weighs(F.texel) && !F.blend;
    return Run<std::remove_const_t<decltype(factor)>>{
        end<rows>(left_, row),
        end<rows>(right_, row),
        factor,
        both(inside_),
        isChosen ? ofRow<rows>(litInSpace_, row) : Ints{},
        lit && (even_[row] || even_[row + rows - 1]),
        alone ? Tones(std::min(tones_[row], tones_[row + rows - 1])) : Any};
  }

 private:
  static constexpr bool image = F.texel == Texel::Image;  // on which highlights lie apart
  struct Ends {
    alignas(64) float x[lanes], z[lanes], share[lanes], inSpace[lanes], texture[3][lanes], diffuse[3][lanes],
        specular[3][lanes];
  };
  static Floats set(const Plane& plane, const Shape& f, const Edge& edge, const Floats& rows, Ends& ends, int* column) {
    const Corner &a = f.corner[edge.from], &b = f.corner[edge.to];
    const Places p = down(plane, a, b, rows);
    const Floats x = between(a.x, b.x, p.t);
    store(column, columns(plane, a, b, rows, x, p.z));
    store(ends.x, x), store(ends.z, p.z);
    store(ends.share, p.t), store(ends.inSpace, p.inSpace);
    return x;
  }
  static void mix(const Shape& f, const Edge& edge, Ends& ends) {
    const Corner &a = f.corner[edge.from], &b = f.corner[edge.to];
    const Floats inSpace = load<Floats>(ends.inSpace);
    if constexpr (F.texel != Texel::None)
      for (int i = 0; i < 3; ++i) store(ends.texture[i], between(a.texture[i], b.texture[i], inSpace));
    if constexpr (F.colour == Colour::Vertex) {
      const Floats t = !isChosen || isLitInSpace<F>(a, b) ? inSpace : load<Floats>(ends.share);
      for (int i = 0; i < 3; ++i) {
        store(ends.diffuse[i], between(a.diffuse[i], b.diffuse[i], t));
        if constexpr (image) store(ends.specular[i], between(a.specular[i], b.specular[i], t));
      }
    }
  }
  static End<Floats> coloured(const Ends& ends) {
    End<Floats> e{};
    e.z = load<Floats>(ends.z);
    for (int i = 0; i < 3; ++i) e.diffuse[i] = load<Floats>(ends.diffuse[i]);
    return e;
  }
  template <int rows>
  static auto end(const Ends& ends, int row) {
    End<decltype(ofRow<rows>(ends.x, row))> e;
    e.x = ofRow<rows>(ends.x, row), e.z = ofRow<rows>(ends.z, row);
    for (int i = 0; i < 3; ++i) {
      if constexpr (F.texel != Texel::None) e.texture[i] = ofRow<rows>(ends.texture[i], row);
      if constexpr (F.colour == Colour::Vertex) e.diffuse[i] = ofRow<rows>(ends.diffuse[i], row);
      if constexpr (F.colour == Colour::Vertex && image) e.specular[i] = ofRow<rows>(ends.specular[i], row);
    }
    return e;
  }

  Ends left_, right_;
  alignas(64) int from_[lanes], to_[lanes], inside_[lanes], litInSpace_[lanes], even_[lanes], tones_[lanes];
  alignas(64) float factor_[lanes];
};

// What pixels show: their texels, of which a wide line has but the alpha, and how colours are shared between the ends
// of their span.
template <class V>
struct Fragments {
  const End<V>&left, &right;
  Floats share;
  Texels<4> texel;
  Tones tones = Any;
  bool even = true;  // as in Run: otherwise nobody has to look for it at each pixel
  Floats mix(const V& from, const V& to) const {
    return even ? between(from, to, share) : from * (1 - share) + to * share;
  }
};
struct Terms {
  Floats mul, add;
};
// Those of a channel of the new colours in the units of the target: 0 to 2 for red to blue, 3 for alpha.
template <Features F, int i, class V>
Terms termsOf(const KelvorDrawState& s, const Fragments<V>& p) {
  constexpr float Rgba::*of = std::array{&Rgba::r, &Rgba::g, &Rgba::b, &Rgba::a}[i];
  constexpr bool image = F.texel == Texel::Image && i < 3,
                 textured = F.texel == Texel::Image || F.texel == Texel::Pattern;
  constexpr float unit = F.target == Target::Word ? 255 : 1;
  const Floats &texel = p.texel.channel[i], &alpha = p.texel.channel[3];
  Floats mul = all(s.destFactors.*of), add = all(s.sourceTerms.*of);
  if constexpr (textured) {
    mul = s.weight - alpha * s.alphaWeight;
    if constexpr (i < 3) mul = (image ? texel * s.colourFactors.*of : all(s.colourFactors.*of)) + mul;
    if constexpr (F.blend || (i == 3 && !replacesAlpha<F>)) add = add * alpha;
    if constexpr (image) add = add * texel;
  }
  if constexpr (F.colour == Colour::Vertex && i < 3) {
    Floats c = p.mix(p.left.diffuse[i], p.right.diffuse[i]);
    if constexpr (image) c = texel * c + p.mix(p.left.specular[i], p.right.specular[i]);
    if constexpr (textured)
      add = c * (F.blend ? s.sourceFactor * alpha * unit : all(unit));
    else
      add = c * (F.blend ? s.sourceScale : unit), mul = s.multiplyPass ? c : mul;
  }
  return {mul, add};
}
template <Features F, int i, class V>
Floats channel(const KelvorDrawState& s, const Fragments<V>& p, const Floats& old) {
  const Terms t = termsOf<F, i>(s, p);
  return F.blend ? old * t.mul + t.add : t.add;
}

// The same of a word.
template <Features F, int i, class V>
Floats channelOf(const KelvorDrawState& s, const Fragments<V>& p, const Ints& word) {
  return channel<F, i>(s, p, floats(word >> (i < 3 ? 16 - 8 * i : 24) & 255));
}
struct Rgb {
  Ints r, g, b;
};
[[gnu::noinline]] inline Rgb shrunk(const Rgb& c, const Floats& most) {
  using Doubles = double __attribute__((vector_size(8 * lanes)));  // exact for quotients of whole numbers
  const Doubles scale = __builtin_convertvector(most, Doubles);
  const auto part = [&](const Ints& v) {
    return __builtin_convertvector(__builtin_convertvector(v, Doubles) * 255 / scale, Ints);
  };
  return {part(c.r), part(c.g), part(c.b)};
}
// Takes whole numbers up to 4096. Where one is beyond 255, the largest becomes 255 and the others shrink with it.
inline Rgb keepHueOfBright(const Floats& r, const Floats& g, const Floats& b) {
  // Floats give the whole quotient, which lies 1/4096 or more below the next one.
  const Floats share = 255 / larger(larger(larger(r, g), b), all(255.0f));
  return {ints(r * share + 0x1p-13f), ints(g * share + 0x1p-13f), ints(b * share + 0x1p-13f)};
}
// The same of any.
inline Rgb keepHue(const Floats& r, const Floats& g, const Floats& b) {
  const Floats most = larger(larger(larger(r, g), b), all(255.0f));
  if (!any(most > 255)) return {ints(r), ints(g), ints(b)};
  return any(most > 4096) ? shrunk({ints(r), ints(g), ints(b)}, most) : keepHueOfBright(r, g, b);
}
template <Features F, class V>
Ints newWord(const KelvorDrawState& s, const Fragments<V>& p, const Ints& old) {
  if constexpr (F.colour == Colour::Flat && F.texel == Texel::None && !F.blend) return all(int(s.packedColour));
  const Floats r = channelOf<F, 0>(s, p, old), g = channelOf<F, 1>(s, p, old), b = channelOf<F, 2>(s, p, old);
  Rgb c;
  if (p.tones == Bytes)
    c = {ints(r + nearlyHalf), ints(g + nearlyHalf), ints(b + nearlyHalf)};
  else if (p.tones == Bright)
    c = keepHueOfBright(floor(r + nearlyHalf), floor(g + nearlyHalf), floor(b + nearlyHalf));
  else
    c = keepHue(rounded(r), rounded(g), rounded(b));
  const Ints rgb = c.r << 16 | c.g << 8 | c.b;
  if constexpr (F.texel == Texel::None && !F.blend) return rgb | int(s.packedColour & 0xFF000000);
  if (F.blend && s.multiplyPass) return rgb | (old & int(0xFF000000));
  const Ints alpha = whole(channelOf<F, 3>(s, p, old));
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
void storeFloats(const KelvorDrawState& s, const Fragments<float>& p, ptrdiff_t at, const Ints& seen) {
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
  Floats now = channel<F, 3>(s, p, before);
  if (F.blend && s.multiplyPass) {
    const Floats passing = termsOf<F, 0>(s, p).mul + termsOf<F, 1>(s, p).mul + termsOf<F, 2>(s, p).mul;
    const Floats mul = passing * (1 / 3.0f);
    now = before * mul + (1 - mul);
  }
  store(alpha + at, seen ? smaller(larger(now, Floats{}), all(1.0f)) : before);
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

// How far a column lies from the last one where vectors of pixels are even in memory, and faster.
inline int aside(const RasterTarget& t, int column) {
  return int((reinterpret_cast<uintptr_t>(t.depth) / sizeof(float) + size_t(column)) % lanes);
}

// What a routine asks for as it runs, so that fewer are needed.
struct Asked {
  Stencil stencil;
  bool depthWrite;
  Tones tones = Any;
};
// The features of the routine that serves these.
constexpr Features shared(Features f) {
  if (f.stencil != Stencil::None) f.stencil = Stencil::Mark;
  f.depthWrite = true;
  return f;
}
// Whether any old byte mixed with a flat colour gives a byte.
inline bool staysWithin(const KelvorDrawState& s) {
  const auto stays = [](float mul, float add) { return mul >= 0 && add >= 0 && 255 * mul + add <= 255; };
  const Rgba &mul = s.destFactors, &add = s.sourceTerms;
  return stays(mul.r, add.r) && stays(mul.g, add.g) && stays(mul.b, add.b);
}

// Tells which of the columns that are `in` pass the tests with the depths of the face, and marks them. Where it has
// texels these decide whether one that passes gets its mark: `paint` does that.
template <Features F, int rows>
Ints tested(const KelvorDrawState& s, Asked asked, bool inside, const Floats& z, const Block<rows>& block, Ints in) {
  const RasterTarget& t = s.target;
  Ints mark{};
  if constexpr (F.stencil != Stencil::None) {
    mark = __builtin_convertvector(block.template load<Marks>(t.stencil), Ints);
    in &= (mark & s.testMask) == s.testRef;
  }
  const Ints inView = inside ? in : in & (z <= 1) & (z >= s.farthest);
  const Ints seen = inView & (z + s.depthTestOffset >= block.template load<Floats>(t.depth));
  if constexpr (F.stencil != Stencil::None)
    if (asked.stencil == Stencil::Mark) {
      const Ints passed = F.texel == Texel::None ? (mark & ~s.passClear) | s.passSet : mark;
      const Ints marked = seen ? passed : (mark & ~s.failClear) | s.failSet;
      block.store(t.stencil, __builtin_convertvector(in ? marked : mark, Marks));
    }
  return seen;
}

template <int rows>
struct Pixels {
  Block<rows> block;
  Ints seen;
  Floats z, share;  // share: of the right end
};
template <Features F, int rows, class V>
void paint(const KelvorDrawState& s, Asked asked, const Run<V>& run, const Pixels<rows>& p, const Texels<4>& texel) {
  const RasterTarget& t = s.target;
  constexpr bool opaque = F.target != Target::None && !F.blend;  // always writes its depth
  const Fragments<V> fragments{run.left, run.right, p.share, texel, std::max(asked.tones, run.tones), run.even};
  Ints painted = p.seen;  // < 0 chooses in one step, != 0 in three
  if constexpr (F.texel != Texel::None) painted &= texel.channel[3] * s.alphaTestScale > s.alphaTestRef;
  if constexpr (F.texel != Texel::None && F.stencil != Stencil::None)
    if (asked.stencil == Stencil::Mark) {
      const Ints mark = __builtin_convertvector(p.block.template load<Marks>(t.stencil), Ints);
      const Ints marked = painted ? (mark & ~s.passClear) | s.passSet : mark;
      p.block.store(t.stencil, __builtin_convertvector(marked, Marks));
    }
  if (opaque || asked.depthWrite) {
    Ints deep = painted;
    if constexpr (weighs(F.texel)) deep &= texel.channel[3] >= s.leastDeep;
    p.block.store(t.depth, deep < 0 ? p.z + s.depthOffset : p.block.template load<Floats>(t.depth));
  }
  if constexpr (F.target == Target::Word) {
    const Ints old = p.block.template load<Ints>(t.word);
    p.block.store(t.word, painted < 0 ? newWord<F>(s, fragments, old) : old);
  }
  if constexpr (F.target == Target::Float) storeFloats<F>(s, fragments, p.block.at[0], painted);
}

// How many columns are hidden after a block at `column`, in whole blocks: those of many faces mostly are. No depth of
// the row is beyond the limits.
inline int hiddenAfter(const KelvorDrawState& s, const Run<float>& run, Floats column, const float* depth,
                       int columns) {
  const float a = run.left.z, b = run.right.z, factor = a == b ? 0 : run.factor, testOffset = s.depthTestOffset;
  int hidden = 0;
  for (; hidden + lanes <= columns; hidden += lanes) {
    column += float(lanes), depth += lanes;
    const Floats t = (column - run.left.x) * factor, z = a * (1 - t) + b * t;
    if (any(z + testOffset >= load<Floats>(depth))) break;
  }
  return hidden;
}

// Whether columns of which nothing can be seen are looked for: small faces gain nothing.
template <Features F, int rows, class Plane>
constexpr bool isCut = rows == 1 && F.stencil == Stencil::None && !std::is_same_v<Plane, Clipped>;

// Paints the spans of `rows` rows, from the k-th on, which is row y.
template <Features F, int rows, class Plane>
void paintRows(const KelvorDrawState& s, const Plane& plane, const Shape& f, Asked asked, const Spans<F, Plane>& spans,
               int k, int y) {
  const int *const from = spans.from() + k, *const to = spans.to() + k;
  const int width = s.target.width, end = s.target.right() - columnsOf<rows>;  // no lane lies beyond the end of a row
  const int widest = std::max(to[0] - from[0], to[rows - 1] - from[rows - 1]);
  const int farthest = std::max(from[0], from[rows - 1]);
  const auto run = spans.template run<rows>(k);
  const Ints lane = indices % columnsOf<rows>, start = ofRow<rows>(from, 0);
  Floats column = floats(start + lane);
  Ints rest = ofRow<rows>(to, 0) - start - lane;
  constexpr bool isChosen = Spans<F, Plane>::isChosen;
  const bool anyInSpace = isChosen && any(run.litInSpace);
  constexpr bool image = F.texel == Texel::Image;  // then several blocks ask for their texels together
  Pixels<rows> pixels[image ? mostTextured : 1];
  Textured textured[image ? mostTextured : 1];
  int count = 0;
  for (int after = 0; after < widest; after += columnsOf<rows>) {
    Block<rows> block{ptrdiff_t(y) * width + std::min(from[0] + after, end)};
    // The row after the last one is not there: its lanes rest on the one before, which is stored later.
    if constexpr (rows == 2)
      block.at[1] = to[1] ? ptrdiff_t(y + 1) * width + std::min(from[1] + after, end) : block.at[0];
    Floats at = column;
    Ints in = rest > 0;
    if (farthest + after > end) {
      const Ints over = start + after > end ? start + after - end : Ints{};
      at -= floats(over), in = (rest + over > 0) & (lane >= over);
    }
    const Places p = across(plane, run.left, run.right, run.factor, at);
    const Ints seen = tested<F>(s, asked, run.inside, p.z, block, in);
    if (any(seen)) [[likely]] {
      // In space it takes a division, which is not made for hidden pixels.
      const Floats share = !isChosen ? p.inSpace : anyInSpace ? run.litInSpace ? p.inSpace : p.t : p.t;
      const auto &a = run.left.texture, &b = run.right.texture;
      if constexpr (image) {
        textured[count].column = at, textured[count].z = p.z, textured[count].pixels = seen;
        for (int i = 0; i < 3; ++i) textured[count].stq[i] = between(a[i], b[i], share);
        pixels[count++] = {block, seen, p.z, share};
      } else {
        Texels<4> texel{};
        if constexpr (F.texel != Texel::None)
          texel.channel[3] = Coverage{s}(between(a[0], b[0], share), between(a[1], b[1], share));
        paint<F>(s, asked, run, Pixels<rows>{block, seen, p.z, share}, texel);
      }
    } else if constexpr (isCut<F, rows, Plane>) {
      if (run.inside) {
        const int left = widest - after - lanes;
        const int hidden = hiddenAfter(s, run, column, s.target.depth + block.at[0], left);
        after += hidden, column += float(hidden), rest -= hidden;
      }
    }
    column += float(columnsOf<rows>), rest -= columnsOf<rows>;
    if (count == 0 || (count < mostTextured && after + columnsOf<rows> < widest)) continue;
    sampleTexture(s, f.footprint, floats(indices / columnsOf<rows> + y), textured, count);
    for (int i = 0; i < count; ++i) paint<F>(s, asked, run, pixels[i], textured[i].texel);
    count = 0;
  }
}

// The state that paints a face in the colour of a corner, for the flat features.
[[gnu::noinline]] inline KelvorDrawState inColourOf(const Corner& corner, const Features& flat, KelvorDrawState s) {
  const float unit = flat.blend ? s.sourceScale : flat.target == Target::Word ? 255 : 1;
  const auto set = [&](int i, float Rgba::*channel) {
    const float c = corner.diffuse[i];
    s.sourceTerms.*channel = c * unit;
    if (s.multiplyPass) s.destFactors.*channel = c;
  };
  set(0, &Rgba::r), set(1, &Rgba::g), set(2, &Rgba::b);
  const Rgba& c = s.sourceTerms;
  s.packedColour = (pack(Channels{c.r, c.g, c.b, 0}) & 0xFFFFFF) | (s.packedColour & 0xFF000000);
  return s;
}

// Paints a shape that shows a picture in a simpler way, where there is one: kelvor/raster/lanes_picture.h.
template <Features F>
bool paintPicture(const KelvorDrawState& s, const Screen& plane, const Shape& f, Asked asked);

template <Features F, class Plane, int rows>
[[gnu::flatten, gnu::noinline]] void fill(const KelvorDrawState& s, const Shape& f, Asked asked) {
  if constexpr (rows == 1 && F.colour == Colour::Vertex && F.texel == Texel::None) {  // small ones gain nothing
    constexpr Features flat{F.target, F.stencil, F.texel, Colour::Flat, F.blend, F.depthWrite, F.soft};
    if (f.corner[0].diffuse[0] == f.corner[1].diffuse[0] && hasOneColour(f))
      return fill<flat, Plane, rows>(inColourOf(f.corner[f.band[0].left.from], flat, s), f, asked);
  }
  if constexpr (F.blend && F.colour == Colour::Flat && F.texel == Texel::None)
    asked.tones = staysWithin(s) ? Bytes : Any;
  const Plane plane{s};
  if constexpr (F.texel == Texel::Image && std::is_same_v<Plane, Screen>)
    if (paintPicture<F>(s, plane, f, asked)) return;
  // Rows of a band are at hand, others come from far.
  constexpr int near = 1 << 16;  // pixels
  const bool expects = rows == 1 && (s.clip.bottom - s.clip.top) * s.target.width > near;
  for (int i = 0; i < f.bands; ++i) {
    const int last = std::min(f.band[i].end, s.clip.bottom);
    for (int top = std::max(f.band[i].top, s.clip.top); top < last; top += lanes) {
      Spans<F, Plane> spans(plane, f, f.band[i], top, last);
      if constexpr (F.stencil == Stencil::None)
        if (spans.areHidden(s.target, top, s.depthTestOffset)) continue;
      spans.mix(f, f.band[i]);
      if constexpr (isCut<F, rows, Plane>) spans.keepWithin(plane);
      const int count = std::min(last - top, lanes);
      if constexpr (rows > 1)
        for (int k = 0; k < count; ++k) expect<F>(Row(s.target, top + k), spans.from()[k], spans.to()[k]);
      for (int k = 0; k < count; k += rows) {
        if (rows > 1 || spans.from()[k] < spans.to()[k]) paintRows<F, rows>(s, plane, f, asked, spans, k, top + k);
        const int later = top + k + 5;  // which lies much like this one
        if (expects && later < s.clip.bottom) expect<F>(Row(s.target, later), spans.from()[k], spans.to()[k]);
      }
    }
  }
}

template <Features F, class Plane, int rows>
void fill(const KelvorDrawState& s, const Shape& f) {
  fill<shared(F), Plane, rows>(s, f, {F.stencil, F.depthWrite});
}

KELVOR_VECTORS_END

// Sets of features that wide lines have routines of their own for: kelvor/raster/lanes_pieces.h.
constexpr bool isPlainLine(const Features& f) {
  return weighs(f.texel) && f.target == Target::Word && f.colour == Colour::Flat && f.stencil == Stencil::None;
}
template <class Plane, const auto& exist, int rows = 1>
constexpr Routines<Fill> fills() {
  return routines<exist, Fill(nullptr)>([]<Features F>() -> Fill {
    if constexpr (rows > 1 && F.target == Target::Float)
      return nullptr;
    else
      return fill<F, Plane, rows>;
  });
}
extern const Routines<Fill> screenFaces, perspectiveFaces, clippedFaces;  // null for sets that do not exist
#if KELVOR_LANES == 16
extern const Routines<Fill> narrowScreenFaces, narrowPerspectiveFaces;  // null for float targets too
#endif

}  // namespace kelvor::kelvor_lanes
