// Pieces of wide lines in one colour. Most are so small that their own pixels would fill few lanes: a lane is a piece,
// then one of their rows, then one of the pixels of these rows. Each takes the operations that it takes alone, so the
// bits are the same.
#pragma once

#include <cstdlib>
#include <limits>
#include <utility>

#include "kelvor/raster/lanes_fill.h"
#include "kelvor/raster/line_pieces.h"
#if KELVOR_LANES == 8
#include "kelvor/raster/lanes_pair.h"
#endif

namespace kelvor::kelvor_lanes {
namespace {

KELVOR_VECTORS

#if KELVOR_LANES == 16
// Comparisons as masks: of vectors gcc would make others first.
using Which = __mmask16;
Which isLess(const Ints& a, const Ints& b) { return _mm512_cmplt_epi32_mask(__m512i(a), __m512i(b)); }
Which isOdd(const Ints& v) { return _mm512_test_epi32_mask(__m512i(v), __m512i(all(1))); }
Which isAbove(const Floats& a, const Floats& b) { return _mm512_cmp_ps_mask(a, b, _CMP_GT_OQ); }
Which notAbove(const Floats& a, const Floats& b) { return _mm512_cmp_ps_mask(a, b, _CMP_LE_OQ); }
Floats choose(Which mask, const Floats& a, const Floats& b) { return _mm512_mask_mov_ps(b, mask, a); }
bool isNone(Which mask) { return !mask; }
#else
using Which = Ints;
Which isLess(const Ints& a, const Ints& b) { return a < b; }
Which isOdd(const Ints& v) { return (v & 1) != 0; }
Which isAbove(const Floats& a, const Floats& b) { return a > b; }
Which notAbove(const Floats& a, const Floats& b) { return a <= b; }
using kelvor_lanes::choose;
bool isNone(const Which& mask) { return !any(mask); }
#endif

struct Point {
  Floats x, y;
};
Point choose(const Ints& mask, const Point& a, const Point& b) { return {mask ? a.x : b.x, mask ? a.y : b.y}; }
Ints isLater(const Point& q, const Point& p) { return (q.y > p.y) | ((q.y == p.y) & (q.x > p.x)); }

// What the pieces of a draw need of their pixels, and what these have in common.
struct Needs {
  bool over;                     // they lie over what was there
  bool depth;                    // which is not the same for all
  bool pattern, sides;           // places along the line and across it
  Floats sameTested, sameDepth;  // what old depths are compared with, and what is written
  Coverage coverage;
  Floats red, green, blue, alpha, alphaWeight, leastDeep;

  Needs(const KelvorDrawState& s, const LinePieces& p, bool lieOver)
      : over(lieOver && s.alphaTestRef <= 0),
        pattern(s.pattern),
        sides(s.smoothed),
        coverage{s},
        red(all(s.sourceTerms.r)),
        green(all(s.sourceTerms.g)),
        blue(all(s.sourceTerms.b)),
        alpha(all(s.sourceTerms.a)),
        alphaWeight(all(s.alphaWeight)),
        leastDeep(all(s.leastDeep)) {
    const float z = p.z.of[0][0];
    Ints others{};
    for (const float(&of)[LinePieces::most] : p.z.of)
      for (int i = 0; i < int(LinePieces::most); i += lanes)
        others |= (load<Floats>(of + i) != z) & (indices + i < int(p.count));
    depth = any(others);
    sameTested = all(z <= 1 && z >= s.farthest ? z + s.depthTestOffset : NAN), sameDepth = all(z + s.depthOffset);
    // Gaps leave words below as they are, so only the depths must ask for them.
    if (over && s.alphaTestRef == 0) leastDeep = larger(leastDeep, all(std::numeric_limits<float>::min()));
  }
};

// How as many pieces lie: their rows, and their corners from the uppermost one down the left side and up the right one.
struct Outlines {
  struct Values {
    alignas(64) float of[4][lanes];
  };
  alignas(64) int row[4][lanes], top[lanes], end[lanes];
  Values x, y, z, u, v;
  const int *left, *right;  // what each may paint

  Outlines(const LinePieces& p, size_t from, const Needs& needs) : left(p.left + from), right(p.right + from) {
    const Ints start = load<Ints>(p.top + from), stop = load<Ints>(p.bottom + from);
    Point corner[4];
    Ints rows[4];
    for (int i = 0; i < 4; ++i) {
      corner[i] = {load<Floats>(p.x.of[i] + from), load<Floats>(p.y.of[i] + from)};
      rows[i] = snap(corner[i].y, start, stop);
    }
    Point upper = corner[0], lower = upper;
    Ints topRow = rows[0], endRow = rows[0], first{};
    for (int i = 1; i < 4; ++i) {
      const Point& c = corner[i];
      const Ints isUpper = isLater(upper, c), isLower = ~isLater(lower, c);
      upper = choose(isUpper, c, upper), lower = choose(isLower, c, lower);
      first = isUpper ? all(i) : first;
      topRow = isUpper ? rows[i] : topRow, endRow = isLower ? rows[i] : endRow;
    }
    store(top, topRow), store(end, endRow);
    const auto neighbour = [&](int steps) {
      const Ints i = (first + steps) & 3;
      Point found = corner[0];
      for (int k = 1; k < 4; ++k) found = choose(i == k, corner[k], found);
      return found;
    };
    const Point next = neighbour(1), opposite = neighbour(2), previous = neighbour(3);
    const Ints nextIsUpper = isLater(previous, next);
    const Point beside = choose(nextIsUpper, next, previous), below = choose(nextIsUpper, previous, next);
    const auto turn = [&](const Point& c) {
      return (c.x - upper.x) * (below.y - upper.y) - (c.y - upper.y) * (below.x - upper.x);
    };
    const Floats a = turn(beside), b = turn(opposite), side = larger(a, -a) > larger(b, -b) ? a : b;
    const Ints step = (side > 0) == nextIsUpper ? all(3) : all(1);
    for (int k = 0; k < 4; ++k) {
      const Ints corners = (first + k * step) & 3;
      const Which late = isLess(all(1), corners), odd = isOdd(corners);
      const auto chosen = [&](const auto& value) {
        return choose(late, choose(odd, value(3), value(2)), choose(odd, value(1), value(0)));
      };
      const auto copy = [&](const LinePieces::Values& values, Values& to) {
        store(to.of[k], chosen([&](int i) { return load<Floats>(values.of[i] + from); }));
      };
      store(row[k], chosen([&](int i) { return Floats(rows[i]); }));
      copy(p.x, x), copy(p.y, y);
      if (needs.depth) copy(p.z, z);
      if (needs.pattern) copy(p.u, u);
      if (needs.sides) copy(p.v, v);
    }
  }
};

// Rows of several pieces and what lies at their ends.
struct Rows {
  alignas(64) int start[lanes], from[lanes], to[lanes];  // their first pixel in the planes, and their columns
  Floats x, factor;                                      // of the left end, and 1 / width
  struct {
    Floats z, u, v;
  } left, right;
  bool inner;  // so many lanes behind each row are this painter's pixels, too
  // Those that keep others from being painted with them, four at once and two at once: among sixteen lanes that pays.
  unsigned wide, wider;

  Rows(const KelvorDrawState& s, const Needs& needs, const Outlines& o, const int* pieces, const int* ys, int count) {
    const Ints piece = load<Ints>(pieces), y = load<Ints>(ys);
    const auto ofPiece = [&](const auto(&values)[lanes]) { return __builtin_shuffle(load<Ints>(values), piece); };
    const Which aboveLeft = isLess(y, ofPiece(o.row[1])), aboveOpposite = isLess(y, ofPiece(o.row[2])),
                aboveRight = isLess(y, ofPiece(o.row[3]));
    // A side begins at the uppermost corner, and turns at its own one and at the opposite one.
    struct Sides {
      Floats from[2], to[2];
    };
    const auto sides = [&](const Outlines::Values& values) {
      Floats c[4];
      for (int i = 0; i < 4; ++i) c[i] = Floats(ofPiece(values.of[i]));
      const auto begin = [&](const Which& aboveOwn, const Floats& own) {
        return choose(aboveOwn, c[0], choose(aboveOpposite, own, c[2]));
      };
      const auto end = [&](const Which& aboveOwn, const Floats& own, const Floats& other) {
        return choose(aboveOwn, own, choose(aboveOpposite, c[2], other));
      };
      return Sides{{begin(aboveLeft, c[1]), begin(aboveRight, c[3])},
                   {end(aboveLeft, c[1], c[3]), end(aboveRight, c[3], c[1])}};
    };
    const Sides rows = sides(o.y);
    Floats t[2];
    for (int i = 0; i < 2; ++i) t[i] = (floats(y) - rows.from[i]) * (1 / (rows.to[i] - rows.from[i]));
    const auto find = [&](const Outlines::Values& values, Floats& atLeft, Floats& atRight) {
      const Sides of = sides(values);
      atLeft = between(of.from[0], of.to[0], t[0]), atRight = between(of.from[1], of.to[1], t[1]);
    };
    Floats rightX;
    find(o.x, x, rightX);
    if (needs.depth) find(o.z, left.z, right.z);
    if (needs.pattern) find(o.u, left.u, right.u);
    if (needs.sides) find(o.v, left.v, right.v);
    factor = 1 / (rightX - x);
    const Ints low = __builtin_shuffle(load<Ints>(o.left), piece), high = __builtin_shuffle(load<Ints>(o.right), piece);
    Ints begin = snap(x, low, high), end = indices < count ? snap(rightX, low, high) : begin;
    if (needs.depth) leaveOut(s, rightX, begin, end);
    Ints at = y * s.target.width + begin;
    at = indices < count ? at : all(at[0]);  // what is left over is read, too
    store(from, begin), store(to, end), store(start, at);
    inner = !any(at + (end - begin) > s.clip.bottom * s.target.width + s.target.left - lanes);
    for (int i = 0; i < count; ++i)
      __builtin_prefetch(s.target.depth + start[i]), __builtin_prefetch(s.target.word + start[i]);
    if constexpr (lanes == 16) findWide(y, begin, end);
  }

 private:
  void findWide(const Ints& y, const Ints& begin, const Ints& end) {
    // Where some are the same row and have columns in common, each needs what the one before it leaves.
    Ints same{};
    for (int i = 1; i < 4; ++i) {
      const Ints other = (indices + i) % lanes;
      same |= (y == __builtin_shuffle(y, other)) & (begin < __builtin_shuffle(end, other)) &
              (__builtin_shuffle(begin, other) < end);
    }
    const Ints width = end - begin;
    wide = bits(same | (width > 4)), wider = bits(same | (width > 8));
  }
  // Columns at whose depths nothing is painted.
  void leaveOut(const KelvorDrawState& s, const Floats& rightX, Ints& begin, Ints& end) const {
    const Floats &a = left.z, &b = right.z;
    const Floats nearest = larger(a, b), least = smaller(a, b);
    if (!any((nearest > 1) | (least < s.farthest))) return;
    const Floats room = 0x1p-16f * (larger(nearest, -least) + 1), width = rightX - x;  // for what is rounded
    const Floats one = (s.farthest - room - a) / (b - a), other = (1 + room - a) / (b - a);
    const Floats beside = 0x1p-19f * (larger(x, -x) + larger(width, -width)) + 2;
    // Where there are no numbers, all stay. The first may lie behind the last.
    const Floats first = floats(begin), last = floats(end);
    const Floats low = larger(x + smaller(one, other) * width - beside, first);
    const Floats high = smaller(x + larger(one, other) * width + beside, last);
    begin = ints(smaller(low, larger(first, last))), end = ints(larger(high, smaller(first, last)));
  }
};

// `newWord` of such lines.
template <class V, class I>
I wordBelow(const Needs& n, const V& alpha, const I& old) {
  const V rest = n.coverage.one - alpha * n.alphaWeight;
  const auto channel = [&](const Floats& source, int shift) {
    const I before = old >> shift & all(255);
    return ints(floats(before) * rest + source * alpha + all(nearlyHalf)) << shift;
  };
  return channel(n.red, 16) | channel(n.green, 8) | channel(n.blue, 0) | channel(n.alpha, 24);
}
// The same of others; apart, for it takes more registers than there are.
template <Features F>
[[gnu::noinline]] Ints otherWord(const KelvorDrawState& s, Floats alpha, Ints old) {
  const End<float> none{};
  Texels<4> texels{};
  texels.channel[3] = alpha;
  return newWord<F>(s, Fragments<float>{none, none, {}, texels}, old);
}

// Keeps the part in a register of its own. gcc would join the extraction and the masked store into one instruction,
// which faults for lanes that the mask leaves out.
template <class Part>
Part apart(Part v) {
  asm("" : "+v"(v));
  return v;
}

// Where the lanes of some rows lie in the planes. Each row is read and written by itself and no wider than it must:
// processors wait where it meets what was just written. Reads of inner rows leave no lane out, so they need not wait
// until it is known which ones count.
template <int rows, bool inner>
struct Parts;
#if KELVOR_LANES == 16
template <bool inner>
struct Parts<1, inner> {
  ptrdiff_t at;
  Which in;
  Parts(const int* start, int after, Which inside) : at(ptrdiff_t(*start) + after), in(inside) {}
  Floats load(const float* plane) const {
    return inner ? _mm512_loadu_ps(plane + at) : _mm512_maskz_loadu_ps(in, plane + at);
  }
  void store(float* plane, const Floats& v, Which seen) const {
    _mm512_mask_storeu_ps(plane + at, Which(in & seen), v);
  }
};
template <bool inner>
struct Parts<2, inner> {
  const int* at;
  Which in;
  Parts(const int* start, int, Which inside) : at(start), in(inside) {}
  __m256 one(const float* plane, int i) const {
    return inner ? _mm256_loadu_ps(plane + at[i]) : _mm256_maskz_loadu_ps(__mmask8(in >> 8 * i), plane + at[i]);
  }
  Floats load(const float* plane) const {
    return _mm512_maskz_insertf32x8(0xFFFF, _mm512_castps256_ps512(one(plane, 0)), one(plane, 1), 1);
  }
  void store(float* plane, const Floats& v, Which seen) const {
    const int now = in & seen;
    _mm256_mask_storeu_ps(plane + at[0], __mmask8(now), apart(_mm512_maskz_extractf32x8_ps(0xFF, v, 0)));
    _mm256_mask_storeu_ps(plane + at[1], __mmask8(now >> 8), apart(_mm512_maskz_extractf32x8_ps(0xFF, v, 1)));
  }
};
template <bool inner>
struct Parts<4, inner> {
  const int* at;
  Which in;
  Parts(const int* start, int, Which inside) : at(start), in(inside) {}
  __m128 one(const float* plane, int i) const {
    return inner ? _mm_loadu_ps(plane + at[i]) : _mm_maskz_loadu_ps(__mmask8(in >> 4 * i & 15), plane + at[i]);
  }
  Floats load(const float* plane) const {
    __m512 all = _mm512_castps128_ps512(one(plane, 0));
    all = _mm512_maskz_insertf32x4(0xFFFF, all, one(plane, 1), 1);
    all = _mm512_maskz_insertf32x4(0xFFFF, all, one(plane, 2), 2);
    return _mm512_maskz_insertf32x4(0xFFFF, all, one(plane, 3), 3);
  }
  void store(float* plane, const Floats& v, Which seen) const {
    const int now = in & seen;
    _mm_mask_storeu_ps(plane + at[0], __mmask8(now & 15), apart(_mm512_maskz_extractf32x4_ps(15, v, 0)));
    _mm_mask_storeu_ps(plane + at[1], __mmask8(now >> 4 & 15), apart(_mm512_maskz_extractf32x4_ps(15, v, 1)));
    _mm_mask_storeu_ps(plane + at[2], __mmask8(now >> 8 & 15), apart(_mm512_maskz_extractf32x4_ps(15, v, 2)));
    _mm_mask_storeu_ps(plane + at[3], __mmask8(now >> 12), apart(_mm512_maskz_extractf32x4_ps(15, v, 3)));
  }
};
#else
// Masked stores take long: lanes of inner rows that do not count are written as they are.
template <bool inner>
struct Parts<1, inner> {
  ptrdiff_t at;
  Which in;
  Parts(const int* start, int after, const Which& inside) : at(ptrdiff_t(*start) + after), in(inside) {}
  Floats load(const float* plane) const {
    return inner ? _mm256_loadu_ps(plane + at) : _mm256_maskload_ps(plane + at, __m256i(in));
  }
  void store(float* plane, const Floats& v, const Which& seen) const {
    const Which now = in & seen;
    if (inner)
      kelvor_lanes::store(plane + at, choose(now, v, load(plane)));
    else
      _mm256_maskstore_ps(plane + at, __m256i(now), v);
  }
};
#endif

// Paints columns of as many rows, from the k-th on.
template <Features F, int rows, bool inner>
[[gnu::flatten]] void paint(const KelvorDrawState& s, const Needs& needs, const Rows& r, int k, int after) {
  constexpr int columns = lanes / rows;
  const auto ofRow = [k]<class V>(const V& v) {
    if constexpr (rows == 1)
      return all(v[k]);
    else if constexpr (std::is_array_v<V>)
      return __builtin_shuffle(load<Ints>(v), indices / columns + k);
    else
      return __builtin_shuffle(v, indices / columns + k);
  };
  const Ints column = ofRow(r.from) + indices % columns + after;
  const Which inside = isLess(column, ofRow(r.to));
  const Parts<rows, inner> parts(r.start + k, after, inside);
  const Floats before = parts.load(s.target.depth);
  const Floats share = (floats(column) - ofRow(r.x)) * ofRow(r.factor);
  const auto value = [&](const Floats& left, const Floats& right) { return between(ofRow(left), ofRow(right), share); };
  Which seen;
  Floats depth;
  if (needs.depth) {
    const Floats z = value(r.left.z, r.right.z);
    seen = notAbove(before, z + s.depthTestOffset) & notAbove(z, all(1.0f)) & notAbove(all(s.farthest), z);
    depth = z + s.depthOffset;
  } else {
    seen = notAbove(before, needs.sameTested), depth = needs.sameDepth;
  }
  if (isNone(seen)) return;  // as most of a tangle
  const auto old = Ints(parts.load(reinterpret_cast<const float*>(s.target.word)));
  const Floats alpha = needs.coverage(needs.pattern ? value(r.left.u, r.right.u) : Floats{},
                                      needs.sides ? value(r.left.v, r.right.v) : Floats{});
  if (!needs.over) seen &= isAbove(alpha * s.alphaTestScale, all(s.alphaTestRef));
  const Ints word = needs.over ? wordBelow(needs, alpha, old) : otherWord<F>(s, alpha, old);
  if constexpr (F.depthWrite) parts.store(s.target.depth, depth, seen & notAbove(needs.leastDeep, alpha));
  parts.store(reinterpret_cast<float*>(s.target.word), Floats(word), seen);
}

#if KELVOR_LANES == 8
// Columns of a row.
struct Columns {
  int row, after;
};
// The same for two that have no pixel in common, of inner rows with one depth that lie over what was there.
template <Features F>
[[gnu::flatten]] void paintBoth(const KelvorDrawState& s, const Needs& needs, const Rows& r, Columns a, Columns b) {
  const auto ofRows = [&](const auto& v) { return Pair(all(v[a.row]), all(v[b.row])); };
  const auto pixels = [&](auto* plane) {
    return std::pair(plane + r.start[a.row] + a.after, plane + r.start[b.row] + b.after);
  };
  const auto depth = pixels(s.target.depth);
  const auto word = pixels(s.target.word);
  const PairOfInts column = ofRows(r.from) + Pair(all(a.after), all(b.after)) + indices, end = ofRows(r.to);
  const PairOfInts seen{(column.first < end.first) & (load<Floats>(depth.first) <= needs.sameTested),
                        (column.second < end.second) & (load<Floats>(depth.second) <= needs.sameTested)};
  if (!any(seen.first | seen.second)) return;
  const PairOfFloats share = (floats(column) - ofRows(r.x)) * ofRows(r.factor), rest = needs.coverage.one - share;
  const auto value = [&](const Floats& left, const Floats& right) {  // `between`
    const PairOfFloats from = ofRows(left), to = ofRows(right);
    return choose({from.first == to.first, from.second == to.second}, from, from * rest + to * share);
  };
  const PairOfFloats none{Floats{}}, u = needs.pattern ? value(r.left.u, r.right.u) : none,
                                     v = needs.sides ? value(r.left.v, r.right.v) : none, alpha = needs.coverage(u, v);
  const PairOfInts words = wordBelow(needs, alpha, Pair(load<Ints>(word.first), load<Ints>(word.second)));
  const auto write = [](auto* to, const Ints& which, const Floats& now) {
    store(to, choose(which, now, load<Floats>(to)));
  };
  if constexpr (F.depthWrite) {
    write(depth.first, seen.first & (needs.leastDeep <= alpha.first), needs.sameDepth);
    write(depth.second, seen.second & (needs.leastDeep <= alpha.second), needs.sameDepth);
  }
  write(word.first, seen.first, Floats(words.first)), write(word.second, seen.second, Floats(words.second));
}

template <Features F, bool inner>
void paintRows(const KelvorDrawState& s, const Needs& needs, const Rows& r, int count) {
  const bool byPairs = inner && needs.over && !needs.depth;
  Columns waiting{-1, 0};
  const auto paintAlone = [&](Columns c) { paint<F, 1, inner>(s, needs, r, c.row, c.after); };
  for (int row = 0; row < count; ++row)
    for (int after = 0; after < r.to[row] - r.from[row]; after += lanes) {
      const Columns now{row, after};
      if (!byPairs) {
        paintAlone(now);
      } else if (waiting.row < 0) {
        waiting = now;
      } else {
        const int way = r.start[row] + after - r.start[waiting.row] - waiting.after;
        std::abs(way) >= lanes ? paintBoth<F>(s, needs, r, waiting, now) : (paintAlone(waiting), paintAlone(now));
        waiting.row = -1;
      }
    }
  if (waiting.row >= 0) paintAlone(waiting);
}
#else
template <Features F, bool inner>
void paintRows(const KelvorDrawState& s, const Needs& needs, const Rows& r, int count) {
  for (int k = 0; k < count; k += 4) {
    if (!(r.wide >> k & 15)) {
      paint<F, 4, inner>(s, needs, r, k, 0);
      continue;
    }
    if (!(r.wider >> k & 15)) {
      paint<F, 2, inner>(s, needs, r, k, 0), paint<F, 2, inner>(s, needs, r, k + 2, 0);
      continue;
    }
    for (int i = k; i < k + 4; ++i)
      for (int after = 0; after < r.to[i] - r.from[i]; after += lanes) paint<F, 1, inner>(s, needs, r, i, after);
  }
}
#endif

template <Features F>
[[gnu::flatten]] void drawPieces(const KelvorDrawState& s, const LinePieces& pieces) {
  const Needs needs(s, pieces, F.texel == Texel::Pattern && liesOver(s));
  for (size_t from = 0; from < pieces.count; from += lanes) {
    const Outlines outlines(pieces, from, needs);
    alignas(64) int piece[2 * lanes] = {}, y[2 * lanes] = {};
    int count = 0;
    const auto paintFirst = [&](int rows) {
      const Rows r(s, needs, outlines, piece, y, rows);
      (r.inner ? paintRows<F, true> : paintRows<F, false>)(s, needs, r, rows);
    };
    for (int i = 0; i < std::min(int(pieces.count - from), lanes); ++i)
      for (int top = outlines.top[i], end = outlines.end[i]; top < end; top += lanes) {
        store(piece + count, all(i)), store(y + count, indices + top);
        count += std::min(end - top, lanes);
        if (count < lanes) continue;
        paintFirst(lanes);
        store(piece, load<Ints>(piece + lanes)), store(y, load<Ints>(y + lanes));
        count -= lanes;
      }
    if (count) paintFirst(count);
  }
}

KELVOR_VECTORS_END

}  // namespace

constinit const Routines<DrawPieces> linePieces =
    routines<facesAndWideLines, DrawPieces(nullptr)>([]<Features F>() -> DrawPieces {
      if constexpr (isPlainLine(F))
        return &drawPieces<F>;
      else
        return nullptr;
    });

}  // namespace kelvor::kelvor_lanes
