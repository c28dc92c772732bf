// Pieces of wide lines in one colour. Most are so small that their own pixels would fill few lanes: a lane is a piece,
// then one of their rows, then one of the pixels of these rows. Each takes the operations that it takes alone, so the
// bits are the same.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_fill.h"
#include "kelvor/raster/line_pieces.h"

namespace kelvor::lanes16 {
namespace {

KELVOR_VECTORS

static_assert(LinePieces::most == lanes);

// One corner of each lane's piece.
struct Corners {
  Ints at, isLate;
  Corners(const Ints& corner, const Ints& piece) : at(corner * lanes + piece), isLate(corner > 1) {}
  template <class V, class T>
  V of(const T (&values)[4][lanes]) const {
    const auto two = [&](int i) {
      const auto first = load<__m512i>(values[i]), second = load<__m512i>(values[i + 1]);
      return V(_mm512_permutex2var_epi32(first, __m512i(at), second));
    };
    return isLate ? two(2) : two(0);
  }
};

struct Point {
  Floats x, y;
};
Point choose(const Ints& mask, const Point& a, const Point& b) { return {mask ? a.x : b.x, mask ? a.y : b.y}; }
Ints isLater(const Point& q, const Point& p) { return (q.y > p.y) | ((q.y == p.y) & (q.x > p.x)); }

// How pieces lie: their rows, and the way from their uppermost corner down their left side.
struct Outlines {
  alignas(64) int row[4][lanes], top[lanes], end[lanes];
  Ints first, left;

  explicit Outlines(const LinePieces& p) {
    const Ints start = load<Ints>(p.top), stop = load<Ints>(p.bottom);
    Floats x[4], y[4];
    Ints rows[4];
    for (int i = 0; i < 4; ++i) {
      x[i] = load<Floats>(p.x.of[i]), y[i] = load<Floats>(p.y.of[i]);
      rows[i] = snap(y[i], start, stop), store(row[i], rows[i]);
    }
    Point upper{x[0], y[0]}, lower = upper;
    Ints topRow = rows[0], endRow = rows[0];
    first = Ints{};
    for (int i = 1; i < 4; ++i) {
      const Point c{x[i], y[i]};
      const Ints isUpper = isLater(upper, c), isLower = ~isLater(lower, c);
      upper = choose(isUpper, c, upper), lower = choose(isLower, c, lower);
      first = isUpper ? all(i) : first;
      topRow = isUpper ? rows[i] : topRow, endRow = isLower ? rows[i] : endRow;
    }
    store(top, topRow), store(end, endRow);
    const auto neighbour = [&](int steps) {
      const Ints i = (first + steps) & 3;
      Point found{x[0], y[0]};
      for (int k = 1; k < 4; ++k) found = choose(i == k, {x[k], y[k]}, found);
      return found;
    };
    const Point next = neighbour(1), opposite = neighbour(2), previous = neighbour(3);
    const Ints nextIsUpper = isLater(previous, next);
    const Point beside = choose(nextIsUpper, next, previous), below = choose(nextIsUpper, previous, next);
    const auto turn = [&](const Point& c) {
      return (c.x - upper.x) * (below.y - upper.y) - (c.y - upper.y) * (below.x - upper.x);
    };
    const Floats a = turn(beside), b = turn(opposite), right = larger(a, -a) > larger(b, -b) ? a : b;
    left = (right > 0) == nextIsUpper ? all(3) : all(1);
  }
};

// What the pieces of a draw need of their pixels.
struct Needs {
  bool over;            // they lie over what was there
  bool depth;           // which is not the same for all
  bool pattern, sides;  // places along the line and across it
  float sameDepth;
  Needs(const KelvorDrawState& s, const LinePieces& p, bool lieOver)
      : over(lieOver), pattern(s.pattern), sides(s.smoothed && s.lineWidth >= 1), sameDepth(p.z.of[0][0]) {
    Ints others{};
    for (const float(&z)[lanes] : p.z.of) others |= (load<Floats>(z) != sameDepth) & (indices < int(p.count));
    depth = any(others);
  }
};

// Rows of several pieces and what lies at their ends.
struct Rows {
  alignas(64) int start[lanes], from[lanes], to[lanes];  // their first pixel in the planes, and their columns
  Floats x, factor;                                      // of the left end, and 1 / width
  struct {
    Floats z, u, v;
  } left, right;
  __mmask16 wide, wider;  // those that keep others from being painted with them, four at once and two at once
  bool inner;             // so many lanes behind each row are this painter's pixels, too

  Rows(const KelvorDrawState& s, const LinePieces& p, const Needs& needs, const Outlines& o, const int* pieces,
       const int* ys, int count) {
    const Ints piece = load<Ints>(pieces), y = load<Ints>(ys);
    const Ints first = __builtin_shuffle(o.first, piece), step = __builtin_shuffle(o.left, piece);
    const Ints left_ = (first + step) & 3, opposite = (first + 2) & 3, right_ = (first - step) & 3;
    const auto isAbove = [&](const Ints& corner) { return y < Corners(corner, piece).of<Ints>(o.row); };
    const Ints aboveOpposite = isAbove(opposite);
    // The side begins at the uppermost corner, and turns at its own one and at the opposite one.
    const auto down = [&](const Ints& own, const Ints& other, auto& end) {
      const Ints aboveOwn = isAbove(own);
      const Corners a(aboveOwn        ? first
                      : aboveOpposite ? own
                                      : opposite,
                      piece),
          b(aboveOwn        ? own
            : aboveOpposite ? opposite
                            : other,
            piece);
      const Floats begin = a.of<Floats>(p.y.of), t = (floats(y) - begin) * (1 / (b.of<Floats>(p.y.of) - begin));
      const auto at = [&](const LinePieces::Values& v) { return between(a.of<Floats>(v.of), b.of<Floats>(v.of), t); };
      if (needs.depth) end.z = at(p.z);
      if (needs.pattern) end.u = at(p.u);
      if (needs.sides) end.v = at(p.v);
      return at(p.x);
    };
    x = down(left_, right_, left);
    const Floats rightX = down(right_, left_, right);
    factor = 1 / (rightX - x);
    const Ints low = __builtin_shuffle(load<Ints>(p.left), piece), high = __builtin_shuffle(load<Ints>(p.right), piece);
    const Ints begin = snap(x, low, high), end = indices < count ? snap(rightX, low, high) : begin;
    Ints at = y * s.target.width + begin;
    at = indices < count ? at : all(at[0]);  // what is left over is read, too
    store(from, begin), store(to, end), store(start, at);
    inner = !any(at + (end - begin) > s.clip.bottom * s.target.width + s.target.left - lanes);
    // Where some are the same row and have columns in common, each needs what the one before it leaves.
    Ints same{};
    for (int i = 1; i < 4; ++i) {
      const Ints other = (indices + i) % lanes;
      same |= (y == __builtin_shuffle(y, other)) & (begin < __builtin_shuffle(end, other)) &
              (__builtin_shuffle(begin, other) < end);
    }
    const Ints width = end - begin;
    wide = _mm512_movepi32_mask(__m512i(same | (width > 4))), wider = _mm512_movepi32_mask(__m512i(same | (width > 8)));
  }
};

// Whether the line lies over what was there, and no channel can leave 0 to 255: so it is nearly always.
bool liesOver(const KelvorDrawState& s) {
  const auto within = [&s](float c) { return c >= 0 && c <= 255 * s.alphaWeight; };
  const Rgba& c = s.sourceTerms;
  return !s.multiplyPass && s.colourFactors == Rgba{} && s.weight == 1 && s.alphaWeight <= 1 && within(c.r) &&
         within(c.g) && within(c.b) && within(c.a);
}
// `newWord` of such lines.
Ints wordBelow(const KelvorDrawState& s, const Floats& alpha, const Ints& old) {
  const Floats rest = 1 - alpha * s.alphaWeight;
  const auto channel = [&](float source, int shift) {
    return ints(floats(old >> shift & 255) * rest + source * alpha + nearlyHalf) << shift;
  };
  const Rgba& c = s.sourceTerms;
  return channel(c.r, 16) | channel(c.g, 8) | channel(c.b, 0) | channel(c.a, 24);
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
template <bool inner>
struct Parts<1, inner> {
  ptrdiff_t at;
  __mmask16 in;
  Parts(const int* start, int after, __mmask16 inside) : at(ptrdiff_t(*start) + after), in(inside) {}
  Floats load(const float* plane) const {
    return inner ? _mm512_loadu_ps(plane + at) : _mm512_maskz_loadu_ps(in, plane + at);
  }
  void store(float* plane, const Floats& v, __mmask16 seen) const {
    _mm512_mask_storeu_ps(plane + at, __mmask16(in & seen), v);
  }
};
template <bool inner>
struct Parts<2, inner> {
  const int* at;
  __mmask16 in;
  Parts(const int* start, int, __mmask16 inside) : at(start), in(inside) {}
  __m256 one(const float* plane, int i) const {
    return inner ? _mm256_loadu_ps(plane + at[i]) : _mm256_maskz_loadu_ps(__mmask8(in >> 8 * i), plane + at[i]);
  }
  Floats load(const float* plane) const {
    return _mm512_maskz_insertf32x8(0xFFFF, _mm512_castps256_ps512(one(plane, 0)), one(plane, 1), 1);
  }
  void store(float* plane, const Floats& v, __mmask16 seen) const {
    const int now = in & seen;
    _mm256_mask_storeu_ps(plane + at[0], __mmask8(now), apart(_mm512_maskz_extractf32x8_ps(0xFF, v, 0)));
    _mm256_mask_storeu_ps(plane + at[1], __mmask8(now >> 8), apart(_mm512_maskz_extractf32x8_ps(0xFF, v, 1)));
  }
};
template <bool inner>
struct Parts<4, inner> {
  const int* at;
  __mmask16 in;
  Parts(const int* start, int, __mmask16 inside) : at(start), in(inside) {}
  __m128 one(const float* plane, int i) const {
    return inner ? _mm_loadu_ps(plane + at[i]) : _mm_maskz_loadu_ps(__mmask8(in >> 4 * i & 15), plane + at[i]);
  }
  Floats load(const float* plane) const {
    __m512 all = _mm512_castps128_ps512(one(plane, 0));
    all = _mm512_maskz_insertf32x4(0xFFFF, all, one(plane, 1), 1);
    all = _mm512_maskz_insertf32x4(0xFFFF, all, one(plane, 2), 2);
    return _mm512_maskz_insertf32x4(0xFFFF, all, one(plane, 3), 3);
  }
  void store(float* plane, const Floats& v, __mmask16 seen) const {
    const int now = in & seen;
    _mm_mask_storeu_ps(plane + at[0], __mmask8(now & 15), apart(_mm512_maskz_extractf32x4_ps(15, v, 0)));
    _mm_mask_storeu_ps(plane + at[1], __mmask8(now >> 4 & 15), apart(_mm512_maskz_extractf32x4_ps(15, v, 1)));
    _mm_mask_storeu_ps(plane + at[2], __mmask8(now >> 8 & 15), apart(_mm512_maskz_extractf32x4_ps(15, v, 2)));
    _mm_mask_storeu_ps(plane + at[3], __mmask8(now >> 12), apart(_mm512_maskz_extractf32x4_ps(15, v, 3)));
  }
};

// Paints columns of as many rows, from the k-th on.
template <Features F, int rows, bool inner>
[[gnu::flatten]] void paint(const KelvorDrawState& s, const Needs& needs, const Rows& r, int k, int after) {
  constexpr int columns = lanes / rows;
  const Ints row = indices / columns + k;
  const auto ofRow = [&](const Floats& v) { return __builtin_shuffle(v, row); };
  const Ints column = __builtin_shuffle(load<Ints>(r.from), row) + indices % columns + after;
  const __mmask16 inside = _mm512_movepi32_mask(__m512i(column < __builtin_shuffle(load<Ints>(r.to), row)));
  const Parts<rows, inner> parts(r.start + k, after, inside);
  const Floats before = parts.load(s.target.depth);
  const Ints old = Ints(__m512i(parts.load(reinterpret_cast<const float*>(s.target.word))));
  const Floats share = (floats(column) - ofRow(r.x)) * ofRow(r.factor);
  const auto value = [&](const Floats& left, const Floats& right) { return between(ofRow(left), ofRow(right), share); };
  const Floats z = needs.depth ? value(r.left.z, r.right.z) : all(needs.sameDepth);
  Texels<4> texels{};
  texels.channel[3] = covered<true>(s, needs.pattern ? value(r.left.u, r.right.u) : Floats{},
                                    needs.sides ? value(r.left.v, r.right.v) : Floats{});
  const Floats& alpha = texels.channel[3];
  const Ints painted =
      (z + s.depthTestOffset >= before) & (z <= 1) & (z >= s.farthest) & (alpha * s.alphaTestScale > s.alphaTestRef);
  const __mmask16 seen = _mm512_movepi32_mask(__m512i(painted));
  const End<float> none{};
  const Floats depth = z + s.depthOffset;
  const Ints word =
      needs.over ? wordBelow(s, alpha, old) : newWord<F>(s, Fragments<float>{none, none, share, texels}, old);
  if constexpr (F.depthWrite)
    parts.store(s.target.depth, depth, seen & _mm512_movepi32_mask(__m512i(alpha >= s.leastDeep)));
  parts.store(reinterpret_cast<float*>(s.target.word), Floats(__m512i(word)), seen);
}

template <Features F, bool inner>
void paintRows(const KelvorDrawState& s, const Needs& needs, const Rows& r, int count) {
  for (int k = 0; k < count; k += 4) {
    if (!(r.wide >> k & 15)) {
      paint<F, 4, inner>(s, needs, r, k, 0);
    } else if (!(r.wider >> k & 15)) {
      paint<F, 2, inner>(s, needs, r, k, 0), paint<F, 2, inner>(s, needs, r, k + 2, 0);
    } else {
      for (int i = k; i < k + 4; ++i)
        for (int after = 0; after < r.to[i] - r.from[i]; after += lanes) paint<F, 1, inner>(s, needs, r, i, after);
    }
  }
}

template <Features F>
[[gnu::flatten]] void drawPieces(const KelvorDrawState& s, const LinePieces& pieces) {
  const Outlines outlines(pieces);
  const Needs needs(s, pieces, F.texel == Texel::Pattern && liesOver(s));
  alignas(64) int piece[2 * lanes] = {}, y[2 * lanes] = {};
  int count = 0;
  const auto paintFirst = [&](int rows) {
    const Rows r(s, pieces, needs, outlines, piece, y, rows);
    (r.inner ? paintRows<F, true> : paintRows<F, false>)(s, needs, r, rows);
  };
  for (int i = 0; i < int(pieces.count); ++i)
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

KELVOR_VECTORS_END

}  // namespace

constinit const Routines<DrawPieces> linePieces =
    routines<facesAndWideLines, DrawPieces(nullptr)>([]<Features F>() -> DrawPieces {
      if constexpr (isPlainLine(F))
        return &drawPieces<F>;
      else
        return nullptr;
    });

}  // namespace kelvor::lanes16
