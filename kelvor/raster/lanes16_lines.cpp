// Wide lines in one colour, sixteen pixels at once. Their rows are so short that most lanes would lie beside the line:
// the lanes take the pixels of one row after the other. Each takes the operations that it takes alone.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::lanes16 {
namespace {

KELVOR_VECTORS

// Both ends of as many rows, whichever edges bound them.
struct Rows {
  alignas(64) int from[lanes], to[lanes];  // columns
  Floats x, factor;                        // of the left end, and 1 / width
  struct {
    Floats z, u, v;
  } left, right;

  Rows(const KelvorDrawState& s, const Shape& f, int top, int last) {
    const Ints rows = indices + top;
    Ints edges{};  // a byte for each of their corners
    for (int i = 0; i < f.bands; ++i) {
      const Band& b = f.band[size_t(i)];
      const Edge both[]{b.left, b.right};
      edges = rows >= b.top ? all(load<int>(both)) : edges;
    }
    const Floats xyzu = corners(f, 0), yzuv = corners(f, 1);
    const auto down = [&](int edge, auto& end) {
      const Ints a = (edges >> edge & 3) * 4, b = (edges >> (edge + 8) & 3) * 4;
      const Floats y = __builtin_shuffle(xyzu, a + 1);
      const Floats t = (floats(rows) - y) * (1 / (__builtin_shuffle(xyzu, b + 1) - y));
      const auto at = [&](const Floats& values, int i) {
        return between(__builtin_shuffle(values, a + i), __builtin_shuffle(values, b + i), t);
      };
      end.z = at(xyzu, 2), end.u = at(xyzu, 3), end.v = at(yzuv, 3);
      return at(xyzu, 0);
    };
    x = down(0, left);
    const Floats rightX = down(16, right);
    factor = 1 / (rightX - x);
    store(from, snap(x, s.clip.left, s.clip.right));
    store(to, rows < last ? snap(rightX, s.clip.left, s.clip.right) : Ints{});
  }

 private:
  // Four numbers of each corner, from one of its first on.
  static Floats corners(const Shape& f, int first) {
    const auto of = [&](size_t i) { return _mm_loadu_ps(&f.corner[i].x + first); };
    __m512 all = _mm512_maskz_broadcast_f32x4(0xFFFF, of(0));
    all = _mm512_maskz_insertf32x4(0xFFFF, all, of(1), 1);
    all = _mm512_maskz_insertf32x4(0xFFFF, all, of(2), 2);
    return _mm512_maskz_insertf32x4(0xFFFF, all, of(3), 3);
  }
};

// As many pixels: those of each row take the next lanes.
struct Pixels {
  int count = 0, runs = 0;
  Ints row{}, column{}, word{};
  Floats depth{};
  // Where the first lane would lie if all were in the row, and the lanes that are.
  ptrdiff_t at[lanes];
  __mmask16 in[lanes];

  // Takes pixels from a column on until the lanes are full, and returns how many.
  int add(const RasterTarget& t, int top, int y, int from, int end) {
    const int n = std::min(end - from, lanes - count);
    const auto mask = __mmask16(((1 << n) - 1) << count);
    const ptrdiff_t start = ptrdiff_t(top + y) * t.width + from - count;
    row = Ints(_mm512_mask_set1_epi32(__m512i(row), mask, y));
    column = Ints(_mm512_mask_set1_epi32(__m512i(column), mask, from - count));
    depth = _mm512_mask_loadu_ps(depth, mask, t.depth + start);
    word = Ints(_mm512_mask_loadu_epi32(__m512i(word), mask, t.word + start));
    at[runs] = start, in[runs++] = mask;
    count += n;
    return n;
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
    return ints(floats(old >> shift & 255) * rest + source * alpha + 0.49999997f) << shift;
  };
  const Rgba& c = s.sourceTerms;
  return channel(c.r, 16) | channel(c.g, 8) | channel(c.b, 0) | channel(c.a, 24);
}

template <Features F>
void paint(const KelvorDrawState& s, const Shape& f, const Rows& rows, Pixels& pixels, bool over) {
  const auto ofRow = [&](const Floats& v) { return __builtin_shuffle(v, pixels.row); };
  const Floats share = (floats(pixels.column + indices) - ofRow(rows.x)) * ofRow(rows.factor);
  const auto value = [&](const Floats& left, const Floats& right) { return between(ofRow(left), ofRow(right), share); };
  const Floats place = value(rows.left.z, rows.right.z), z = larger(place - f.behind, all(s.farthest));
  Texels<4> texels{};
  texels.channel[3] = covered(s, value(rows.left.u, rows.right.u), value(rows.left.v, rows.right.v));
  const Floats& alpha = texels.channel[3];
  const Ints painted = (z + s.depthTestOffset >= pixels.depth) & (z <= 1) & (place >= s.farthest) &
                       (alpha * s.alphaTestScale > s.alphaTestRef);
  const __mmask16 seen = _mm512_movepi32_mask(__m512i(painted));
  const End<float> none{};
  const Floats depth = z + s.depthOffset;
  const Ints word =
      over ? wordBelow(s, alpha, pixels.word) : newWord<F>(s, Fragments<float>{none, none, share, texels}, pixels.word);
  for (int i = 0; i < pixels.runs; ++i) {
    const auto in = __mmask16(pixels.in[i] & seen);
    if constexpr (F.depthWrite) _mm512_mask_storeu_ps(s.target.depth + pixels.at[i], in, depth);
    _mm512_mask_storeu_epi32(s.target.word + pixels.at[i], in, __m512i(word));
  }
  pixels.count = pixels.runs = 0;
}

template <Features F>
[[gnu::flatten]] void fillLine(const KelvorDrawState& s, const Shape& f) {
  if (!f.bands) return;
  const int last = std::min(f.band[size_t(f.bands) - 1].end, s.clip.bottom);
  const bool over = F.texel == Texel::Pattern && liesOver(s);
  for (int top = std::max(f.band[0].top, s.clip.top); top < last; top += lanes) {
    const Rows rows(s, f, top, last);
    Pixels pixels;
    for (int y = 0, count = std::min(last - top, lanes); y < count; ++y)
      for (int x = rows.from[y]; x < rows.to[y];) {
        x += pixels.add(s.target, top, y, x, rows.to[y]);
        if (pixels.count == lanes) paint<F>(s, f, rows, pixels, over);
      }
    if (pixels.count) paint<F>(s, f, rows, pixels, over);
  }
}

KELVOR_VECTORS_END

}  // namespace

constinit const Routines<Fill> plainLines = routines<facesAndWideLines, Fill(nullptr)>([]<Features F>() -> Fill {
  if constexpr (isPlainLine(F))
    return &fillLine<F>;
  else
    return nullptr;
});

}  // namespace kelvor::lanes16
