// Small triangles, as many at once as there are lanes: a lane is a triangle, then one of their rows, then one of the
// pixels of these rows. Each takes the operations that it takes in `fill`, so the bits are the same.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "kelvor/raster/lanes_fill.h"
#include "kelvor/raster/little.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

// Parts of so many numbers change places between vectors that lie as far apart.
template <int part>
void exchange(Floats (&v)[lanes]) {
  const Ints first = (indices & part) == 0 ? indices : indices - part + lanes;
#pragma GCC unroll 16
  for (int i = 0; i < lanes; ++i) {
    if (i & part) continue;
    const Floats a = v[i], b = v[i + part];
    v[i] = __builtin_shuffle(a, b, first), v[i + part] = __builtin_shuffle(a, b, first + part);
  }
}
// Rows become columns: in blocks of four, for which there are instructions that take one step, then the blocks.
inline void transpose(Floats (&v)[lanes]) {
  const Ints block = indices & ~3, even = indices & 1, upper = indices >> 1 & 1;
  const Ints numbers = block + upper + even * lanes, pairs = block + even + upper * lanes;
#pragma GCC unroll 4
  for (int i = 0; i < lanes; i += 4) {
    const Floats a = __builtin_shuffle(v[i], v[i + 1], numbers), b = __builtin_shuffle(v[i + 2], v[i + 3], numbers);
    const Floats c = __builtin_shuffle(v[i], v[i + 1], numbers + 2),
                 d = __builtin_shuffle(v[i + 2], v[i + 3], numbers + 2);
    v[i] = __builtin_shuffle(a, b, pairs), v[i + 1] = __builtin_shuffle(a, b, pairs + 2);
    v[i + 2] = __builtin_shuffle(c, d, pairs), v[i + 3] = __builtin_shuffle(c, d, pairs + 2);
  }
  exchange<4>(v);
  if constexpr (lanes == 16) exchange<8>(v);
}

struct Point {
  Floats x, y, z;
  Ints vertex;
};
// Brings two corners into their order down the screen; true where they change places.
inline Ints sort(Point& a, Point& b) {
  const Ints swap = (a.y > b.y) | ((a.y == b.y) & (a.x > b.x));
  const Point upper{swap ? b.x : a.x, swap ? b.y : a.y, swap ? b.z : a.z, swap ? b.vertex : a.vertex};
  b = {swap ? a.x : b.x, swap ? a.y : b.y, swap ? a.z : b.z, swap ? a.vertex : b.vertex};
  a = upper;
  return swap;
}

inline void outlines(const KelvorDrawState& s, const LittleVertices& v, FoundOutline* out) {
  const ClipRect& clip = s.clip;
  for (int from = 0; from < v.count; from += lanes, out += lanes) {
    Point p[3];
    Ints alone{};
    for (int i = 0; i < 3; ++i) {
      const Ints vertex = load<Ints>(v.vertex[i] + from), at = 3 * vertex;
      p[i] = {gather(&v.places->x, at), gather(&v.places->y, at), gather(&v.places->z, at), vertex};
      if (!v.divide) continue;
      const Floats w = p[i].z;
      p[i].x = s.halfWidth * p[i].x / w + s.centreX + 6144.0f - 6144.0f;
      p[i].y = s.halfHeight * p[i].y / w + s.centreY + 6144.0f - 6144.0f;
      p[i].z = s.depthScale / w;
      const Floats &x = p[i].x, &y = p[i].y, &z = p[i].z;
      alone |= ~((z > 0) & (z <= 2) & (x >= -16384) & (x <= 16384) & (y >= -16384) & (y <= 16384));  // `isExact`
    }
    const Floats left = smaller(smaller(p[0].x, p[1].x), p[2].x), right = larger(larger(p[0].x, p[1].x), p[2].x);
    const Ints odd = sort(p[0], p[1]) ^ sort(p[1], p[2]) ^ sort(p[0], p[1]);
    const Point &upper = p[0], &middle = p[1], &lower = p[2];
    const Floats side = (middle.x - upper.x) * (lower.y - upper.y) - (middle.y - upper.y) * (lower.x - upper.x);
    const Ints toRight = side > 0;
    const Ints top = snap(upper.y, clip.top, clip.bottom), turn = snap(middle.y, clip.top, clip.bottom),
               end = snap(lower.y, clip.top, clip.bottom);
    // Rounding moves what lies between two columns hardly into the next.
    const Ints empty =
        (top == end) | (snap(left - 0x1p-6f, clip.left, clip.right) == snap(right + 0x1p-6f, clip.left, clip.right));
    alone |= ~empty & ((right - left > lanes - 2) | (end - top > lanes));
    const Ints flags = (toRight & Outline::Right) | ((toRight ^ odd) & Outline::Clockwise) | (alone & Outline::Alone);
    Floats words[16];
    for (int i = 0; i < 3; ++i) {
      words[3 * i] = p[i].x, words[3 * i + 1] = p[i].y, words[3 * i + 2] = p[i].z;
      words[13 + i] = Floats(p[i].vertex);
    }
    words[9] = Floats(top), words[10] = Floats(turn), words[11] = Floats(empty ? top : end), words[12] = Floats(flags);
    for (int part = 0; part < 16; part += lanes) {
      Floats block[lanes];
      std::copy_n(words + part, lanes, block);
      transpose(block);
      for (int i = 0; i < lanes; ++i) store(reinterpret_cast<float*>(out + i) + part, block[i]);
    }
  }
}

// A word of each face, for the lanes that name them.
struct FaceWords {
  Floats word[24];
  bool anyInSpace = false;
  Ints wholeInSpace, firstInSpace, secondInSpace;  // `isLitInSpace` for the long side and for the short ones
  Floats of(int k, const Ints& face) const { return __builtin_shuffle(word[k], face); }
};

inline Floats lowest(const Floats& a, const Floats& b, const Floats& c) { return smaller(smaller(a, b), c); }
inline Floats highest(const Floats& a, const Floats& b, const Floats& c) { return larger(larger(a, b), c); }
// Whether `isLitInSpace` can hold for anything in these faces, with room for what rounding adds.
inline bool mayBeLitInSpace(const FaceWords& w) {
  const Floats* const z = w.word + 2;
  const Floats far = lowest(z[0], z[3], z[6]), depth = 255 * (highest(z[0], z[3], z[6]) - far);
  Ints unlike{};
  for (const Floats* c = w.word + 13; c < w.word + 16; ++c)
    unlike |= (highest(c[0], c[3], c[6]) - lowest(c[0], c[3], c[6])) * depth > far;
  return any(unlike);
}
inline End<Floats> cornerOf(const FaceWords& w, int corner) {
  End<Floats> e{};
  e.z = w.word[3 * corner + 2];
  for (int i = 0; i < 3; ++i) e.diffuse[i] = w.word[13 + 3 * corner + i];
  return e;
}
[[gnu::noinline]] inline void findLitInSpace(FaceWords& w) {
  const End<Floats> upper = cornerOf(w, 0), middle = cornerOf(w, 1), lower = cornerOf(w, 2);
  w.wholeInSpace = areLitInSpace(upper, lower);
  w.firstInSpace = areLitInSpace(upper, middle), w.secondInSpace = areLitInSpace(middle, lower);
}

// What lies on the edges of some rows, and their columns.
struct LittleRows {
  Floats left[6], right[6];  // column, row, depth and colour
  Floats factor;
  Ints start;         // of the row in the planes
  Ints litInSpace{};  // `isLitInSpace`
  bool anyInSpace;
  alignas(64) int from[lanes], count[lanes];
};
template <Features F>
End<Floats> endsOf(const Floats (&ends)[6], const Ints& row) {
  End<Floats> e{};
  e.x = __builtin_shuffle(ends[0], row), e.z = __builtin_shuffle(ends[2], row);
  for (int i = 0; F.colour == Colour::Vertex && i < 3; ++i) e.diffuse[i] = __builtin_shuffle(ends[3 + i], row);
  return e;
}

// Where rows lie on the two sides of their faces: the share of the lower end of each.
struct LittleSides {
  Ints below, toRight;
  Floats whole, part;
};
// The numbers of both ends: those of the corners are words `at` and so many further on.
inline void findEnds(const FaceWords& w, const Ints& face, const LittleSides& s, int at, int step, Floats& left,
                     Floats& right) {
  const Floats upper = w.of(at, face), middle = w.of(at + step, face), lower = w.of(at + 2 * step, face);
  const Floats a = between(upper, lower, s.whole);
  const Floats b = between(s.below ? middle : upper, s.below ? lower : middle, s.part);
  left = s.toRight ? a : b, right = s.toRight ? b : a;
}
template <Features F>
void findRows(const KelvorDrawState& s, const FaceWords& w, const Ints& face, const Ints& y, LittleRows& rows) {
  // Words: three places from 0 on, the rows from 9 on, the flags, three colours from 13 on.
  const Ints below = y >= Ints(w.of(10, face)), toRight = (Ints(w.of(12, face)) & Outline::Right) != 0;
  const Floats row = floats(y), yUpper = w.of(1, face), yMiddle = w.of(4, face), yLower = w.of(7, face);
  const Floats yFrom = below ? yMiddle : yUpper, yTo = below ? yLower : yMiddle;
  LittleSides sides{below, toRight, (row - yUpper) * (1 / (yLower - yUpper)), (row - yFrom) * (1 / (yTo - yFrom))};
  for (const int k : {0, 2}) findEnds(w, face, sides, k, 3, rows.left[k], rows.right[k]);
  if (F.colour == Colour::Vertex && w.anyInSpace) [[unlikely]] {
    const Ints partInSpace = below ? __builtin_shuffle(w.secondInSpace, face) : __builtin_shuffle(w.firstInSpace, face);
    const Floats za = toRight ? rows.left[2] : rows.right[2], zb = toRight ? rows.right[2] : rows.left[2];
    const Floats zMiddle = w.of(5, face), zLower = w.of(8, face);
    sides.whole = __builtin_shuffle(w.wholeInSpace, face) ? zLower * sides.whole / za : sides.whole;
    sides.part = partInSpace ? (below ? zLower : zMiddle) * sides.part / zb : sides.part;
  }
  for (int k = 3; F.colour == Colour::Vertex && k < 6; ++k)
    findEnds(w, face, sides, k + 10, 3, rows.left[k], rows.right[k]);
  rows.anyInSpace = w.anyInSpace;
  if (w.anyInSpace) rows.litInSpace = areLitInSpace(endsOf<F>(rows.left, indices), endsOf<F>(rows.right, indices));
  rows.factor = 1 / (rows.right[0] - rows.left[0]);
  const Ints from = snap(rows.left[0], s.clip.left, s.clip.right), to = snap(rows.right[0], s.clip.left, s.clip.right);
  store(rows.from, from), store(rows.count, to > from ? to - from : Ints{});
  rows.start = Ints(Words(y) * uint32_t(s.target.width));  // lanes without a row hold anything
}

inline bool repeats(const Ints& v) {
  Ints same{};
  for (int step = 1; step <= lanes / 2; ++step) same |= v == __builtin_shuffle(v, (indices + step) % lanes);
  return any(same);
}

template <Features F>
void paintPixels(const KelvorDrawState& s, const LittleRows& rows, const Ints& row, const Ints& column, int count) {
  const RasterTarget& t = s.target;
  const Ints places = Ints(Words(__builtin_shuffle(rows.start, row)) + Words(column));
  alignas(64) int at[lanes], word[lanes];
  alignas(64) float tested[lanes], depth[lanes];
  store(at, places);
  Ints old{};
  if constexpr (F.blend) {
    if (count > 1 && repeats(indices < count ? places : -1 - indices)) {  // each needs what the one before it leaves
      for (int i = 0; i < count; ++i) paintPixels<F>(s, rows, all(row[i]), all(column[i]), 1);
      return;
    }
    for (int i = 0; i < lanes; ++i) word[i] = i < count ? int(t.word[at[i]]) : 0;
    old = load<Ints>(word);
  }
  const End<Floats> left = endsOf<F>(rows.left, row), right = endsOf<F>(rows.right, row);
  Places p = kelvor_lanes::places(left.x, floats(column), __builtin_shuffle(rows.factor, row), left.z, right.z);
  if (rows.anyInSpace) p.t = __builtin_shuffle(rows.litInSpace, row) ? p.t * right.z * (1 / p.z) : p.t;
  store(tested, (p.z <= 1) & (p.z >= s.farthest) ? p.z + s.depthTestOffset : all(-INFINITY));
  store(depth, p.z + s.depthOffset);
  if constexpr (F.target == Target::Word) store(word, newWord<F>(s, Fragments<Floats>{left, right, p.t, {}}, old));
  for (int i = 0; i < count; ++i) {
    if (!(tested[i] >= t.depth[at[i]])) continue;
    if constexpr (F.depthWrite) t.depth[at[i]] = depth[i];
    if constexpr (F.target == Target::Word) t.word[at[i]] = uint32_t(word[i]);
  }
}

template <Features F>
[[gnu::flatten]] void paintLittle(const KelvorDrawState& s, const LittleFace* const* faces, int count) {
  constexpr int most = lanes * lanes + lanes;
  alignas(64) int face[most], y[most], row[most], column[most];
  for (; count > 0; faces += lanes, count -= lanes) {
    FaceWords words;
    constexpr int size = LittleFace::size(F.colour == Colour::Vertex) / sizeof(float);
    for (int next = 0; next < size; next += lanes) {
      const int part = std::min(next, size - lanes);
      Floats block[lanes];
      for (int i = 0; i < lanes; ++i)
        block[i] = load<Floats>(reinterpret_cast<const float*>(faces[std::min(i, count - 1)]) + part);
      transpose(block);
      std::copy_n(block, lanes, words.word + part);
    }
    words.anyInSpace = F.colour == Colour::Vertex && s.farthest > 0 && mayBeLitInSpace(words);  // 0: a parallel view
    if (words.anyInSpace) findLitInSpace(words);
    int rowCount = 0;
    for (int i = 0; i < std::min(count, lanes); ++i) {
      const int top = std::max(faces[i]->outline.top, s.clip.top), end = std::min(faces[i]->outline.end, s.clip.bottom);
      store(face + rowCount, all(i)), store(y + rowCount, indices + top);
      rowCount += std::max(end - top, 0);
    }
    for (int i = 0; i < rowCount; i += lanes) {
      LittleRows rows;
      findRows<F>(s, words, load<Ints>(face + i), load<Ints>(y + i), rows);
      int pixels = 0;
      for (int k = 0; k < std::min(rowCount - i, lanes); ++k) {
        store(row + pixels, all(k)), store(column + pixels, indices + rows.from[k]);
        pixels += rows.count[k];
      }
      for (int k = 0; k < pixels; k += lanes)
        paintPixels<F>(s, rows, load<Ints>(row + k), load<Ints>(column + k), std::min(pixels - k, lanes));
    }
  }
}

KELVOR_VECTORS_END

constinit const LittleTable littleFaces = []<size_t... I>(std::index_sequence<I...>) {
  return LittleTable{{{outlines, paintLittle<littleFeatures[I]>}...}};
}
(std::make_index_sequence<std::size(littleFeatures)>());

}  // namespace kelvor::kelvor_lanes
