// Wide lines in one colour, sixteen pixels at once. Their rows are so short that most lanes would lie beside the line:
// the pixels of many rows are lined up first. Each takes the operations that it takes alone.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::lanes16 {
namespace {

KELVOR_VECTORS

constexpr int widest = 64;  // columns of a row

// Both ends of as many rows, whichever edges bound them.
struct Rows {
  alignas(64) int from[lanes], to[lanes];  // columns
  Floats x, factor;                        // of the left end, and 1 / width
  struct {
    Floats z, u, v;
  } left, right;

  Rows(const KelvorDrawState& s, const Shape& f, int top, int last) {
    const Ints rows = indices + top;
    Ints leftFrom{}, leftTo{}, rightFrom{}, rightTo{};
    for (int i = 0; i < f.bands; ++i) {
      const Band& b = f.band[size_t(i)];
      const Ints begun = rows >= b.top;
      leftFrom = begun ? all(b.left.from) : leftFrom, leftTo = begun ? all(b.left.to) : leftTo;
      rightFrom = begun ? all(b.right.from) : rightFrom, rightTo = begun ? all(b.right.to) : rightTo;
    }
    const auto corners = [&f](auto value) {
      return Floats{value(f.corner[0]), value(f.corner[1]), value(f.corner[2]), value(f.corner[3])};
    };
    const Floats cornerX = corners([](const Corner& c) { return c.x; });
    const Floats cornerY = corners([](const Corner& c) { return c.y; });
    const Floats cornerZ = corners([](const Corner& c) { return c.z; });
    const Floats cornerU = corners([](const Corner& c) { return c.texture[0]; });
    const Floats cornerV = corners([](const Corner& c) { return c.texture[1]; });
    const auto down = [&](const Ints& a, const Ints& b, auto& end) {
      const Floats y = __builtin_shuffle(cornerY, a);
      const Floats t = (floats(rows) - y) * (1 / (__builtin_shuffle(cornerY, b) - y));
      const auto at = [&](const Floats& corner) {
        return between(__builtin_shuffle(corner, a), __builtin_shuffle(corner, b), t);
      };
      end.z = at(cornerZ), end.u = at(cornerU), end.v = at(cornerV);
      return at(cornerX);
    };
    x = down(leftFrom, leftTo, left);
    const Floats rightX = down(rightFrom, rightTo, right);
    factor = 1 / (rightX - x);
    store(from, snap(x, s.clip.left, s.clip.right));
    store(to, rows < last ? snap(rightX, s.clip.left, s.clip.right) : Ints{});
  }
  bool areWide() const { return any(load<Ints>(to) - load<Ints>(from) > widest); }

  // Calls visit(row, column, mask, place) for each piece of a row that fits the lanes, and returns how many pixels
  // there are: `place` counts them.
  template <class Visit>
  [[gnu::always_inline]] int forEachPiece(Visit visit) const {
    int place = 0;
    for (int row = 0; row < lanes; ++row) {
      const int n = to[row] - from[row];
      for (int i = 0; i < n; i += lanes)
        visit(row, from[row] + i, __mmask16(n - i < lanes ? (1 << (n - i)) - 1 : 0xFFFF), place + i);
      place += std::max(n, 0);
    }
    return place;
  }
};

// The pixels of as many rows, one after the other. Pieces are stored as whole vectors, and the next ones over their
// end.
struct Pixels {
  static constexpr int room = lanes * (widest + 1);
  alignas(64) float depth[room], column[room];
  alignas(64) uint32_t word[room];
  alignas(64) int row[room];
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
[[gnu::flatten]] void fillLine(const KelvorDrawState& s, const Shape& f) {
  const RasterTarget& t = s.target;
  const int last = std::min(f.band[size_t(f.bands) - 1].end, s.clip.bottom);
  const bool over = F.texel == Texel::Pattern && liesOver(s);
  Pixels pixels;
  for (int top = std::max(f.band[0].top, s.clip.top); top < last; top += lanes) {
    const Rows rows(s, f, top, last);
    if (rows.areWide()) {
      KelvorDrawState rest = s;
      rest.clip.top = top;
      return screenFaces[number(F)](rest, f);
    }
    const auto at = [&](int row, int column) { return ptrdiff_t(top + row) * t.width + column; };
    const int count = rows.forEachPiece([&](int row, int column, __mmask16 in, int place) {
      store(pixels.depth + place, _mm512_maskz_loadu_ps(in, t.depth + at(row, column)));
      store(pixels.word + place, _mm512_maskz_loadu_epi32(in, t.word + at(row, column)));
      store(pixels.column + place, floats(indices + column));
      store(pixels.row + place, all(row));
    });
    for (int i = 0; i < count; i += lanes) {
      const auto row = load<Ints>(pixels.row + i);
      const auto ofRow = [&row](const Floats& v) { return __builtin_shuffle(v, row); };
      const Floats share = (load<Floats>(pixels.column + i) - ofRow(rows.x)) * ofRow(rows.factor);
      const auto value = [&](const Floats& left, const Floats& right) {
        return between(ofRow(left), ofRow(right), share);
      };
      const Floats place = value(rows.left.z, rows.right.z), z = larger(place - f.behind, all(s.farthest));
      const auto depth = load<Floats>(pixels.depth + i);
      Texels<4> texels{};
      texels.channel[3] = covered(s, value(rows.left.u, rows.right.u), value(rows.left.v, rows.right.v));
      const Floats& alpha = texels.channel[3];
      const Ints painted = (z + s.depthTestOffset >= depth) & (z <= 1) & (place >= s.farthest) &
                           (alpha * s.alphaTestScale > s.alphaTestRef);
      if constexpr (F.depthWrite) store(pixels.depth + i, painted ? z + s.depthOffset : depth);
      const auto old = load<Ints>(pixels.word + i);
      const End<float> none{};
      const Ints now =
          over ? wordBelow(s, alpha, old) : newWord<F>(s, Fragments<float>{none, none, share, texels}, old);
      store(pixels.word + i, painted ? now : old);
    }
    rows.forEachPiece([&](int row, int column, __mmask16 in, int place) {
      if constexpr (F.depthWrite)
        _mm512_mask_storeu_ps(t.depth + at(row, column), in, load<Floats>(pixels.depth + place));
      _mm512_mask_storeu_epi32(t.word + at(row, column), in, load<__m512i>(pixels.word + place));
    });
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
