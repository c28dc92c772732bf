// Pictures that are only moved and scaled. Their texels lie in rows as the pixels do: where they are is worked out once
// for each column and once for each row.
#pragma once

#include <limits>

#include "kelvor/raster/flat_rows.h"
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::kelvor_lanes {

// Paints textured rectangles with upright sides, where u depends on the column alone and v on the
// row alone. paintPicture asks shows() whether a shape is one; if it returns false, nothing was
// painted and the caller has to paint the shape in another way. Otherwise it cuts the width into
// strips and makes a LevelPicture for each, whose constructor works out the texels of its columns.
// The rows of the strip follow from top to bottom, each through the mixed, the flat or the
// ordinary painter. They share columns_ and the mixed texel rows made from it, so columns_ must
// not change after construction.
KELVOR_VECTORS

template <Features F>
class LevelPicture {
 public:
  // With other features paintPicture returns false at compile time and makes no LevelPicture.
  static constexpr bool exists =
      F.target == Target::Word && F.stencil == Stencil::None && F.texel == Texel::Image && F.colour == Colour::Flat;

  // Whether one sees through parts of it.
  static bool isMixed(const KelvorDrawState& s) { return F.blend || s.textureAlpha; }
  // Whether this is what the shape shows, as it is or in less light. Mixed ones have single texels, as icons do.
  static bool shows(const KelvorDrawState& s, const Shape& f) {
    const SampledTexture& t = *s.texture;
    const Sampling& how = f.footprint.sampling;
    if (f.bands != 1 || t.oneByte || t.recolouring.on || !f.footprint.fixed) return false;
    const auto within = [](float c) { return c >= 0 && c <= 255; };
    const Rgba& c = s.sourceTerms;
    // Opaque single texels are copied as they are, so they need full light: a red term of 200 is
    // refused. Linear ones are multiplied by the light anyway, and it need only lie in 0 .. 255; a
    // larger one could carry a channel into the bits of its neighbour.
    const bool plain = c.r == 255 && c.g == 255 && c.b == 255;
    const bool blended = how.count == 1 && !(how.nextWeight > 0) && within(c.r) && within(c.g) && within(c.b);
    if (!(isMixed(s) ? !t.linear : t.linear ? blended : plain)) return false;
    const auto corner = [&](uint8_t i) -> const Corner& { return f.corner[i]; };
    const Corner &topLeft = corner(f.band[0].left.from), &bottomLeft = corner(f.band[0].left.to);
    const Corner &topRight = corner(f.band[0].right.from), &bottomRight = corner(f.band[0].right.to);
    // u and v are used below without a division by this third term, so it has to be one.
    for (const Corner* p : {&topLeft, &bottomLeft, &topRight, &bottomRight})
      if (p->texture[2] != 1) return false;
    // Compared exactly: the columns are worked out from the first row and serve all others, which
    // holds only if x and u do not change along a side. Likewise one v serves a whole row.
    return topLeft.x == bottomLeft.x && topRight.x == bottomRight.x && topLeft.y == topRight.y &&
           bottomLeft.y == bottomRight.y && topLeft.texture[0] == bottomLeft.texture[0] &&
           topRight.texture[0] == bottomRight.texture[0] && topLeft.texture[1] == topRight.texture[1] &&
           bottomLeft.texture[1] == bottomRight.texture[1];
  }

  // The columns from .. to - 1 of all rows.
  template <class Run>
  LevelPicture(const KelvorDrawState& s, const Shape& f, const Run& run, int from, int to)
      : s_(s), t_(*s.texture), level_(t_.levels[f.footprint.sampling.level]), weight_(f.footprint.sampling.weight) {
    const int end = s.target.right() - lanes;  // no lane lies beyond the end of a row
    for (int at = from, next; at < to; at = next) {
      // With eight lanes, if aside gives 5 for column 13, the next block starts at 16. A strip no
      // wider than a vector stays a single block.
      next = at + lanes - (to - from > lanes ? aside(s.target, at) : 0);
      Columns& c = columns_[count_++];
      c.start = std::min(at, end);
      const Ints column = indices + c.start;
      // Lanes before `at` occur where the start was moved back from the end of the row: with eight
      // lanes and a row that ends at 100, the block for column 96 starts at 92 and has only its
      // lanes 4 .. 7 in.
      c.in = (column >= at) & (column < std::min(next, to)), c.whole = !any(c.in == 0);
      const Floats share = (floats(column) - run.left.x) * run.factor;
      const Floats u = wrapped(between(all(run.left.texture[0]), all(run.right.texture[0]), share), t_.repeatU);
      const Ints first =
          t_.linear ? cell(u, level_.columns, c.part) : nearest(u, level_.columns, level_.width, t_.repeatU);
      c.texel[0] = within(first, level_.width, t_.repeatU), c.texel[1] = within(first + 1, level_.width, t_.repeatU);
      c.first = c.texel[0][0];
      const Ints steps = c.texel[0] - c.first;
      // One load does if it stays inside the texel row, all steps are 0 .. lanes - 1 (negative
      // ones have high bits set, too) and no second texel was wrapped or clamped. Texels 40 40 41
      // 41 42 42 43 43 become steps 0 0 1 1 2 2 3 3 from 40.
      c.together = c.first + lanes + t_.linear <= level_.width && !any((steps & ~(lanes - 1)) != 0) &&
                   !(t_.linear && any(c.texel[1] != c.texel[0] + 1));
      if (c.together) c.texel[0] = steps;
    }
  }
  static constexpr int mostBlocks = 512 / lanes, mostColumns = mostBlocks * lanes;

  // The depth of the row is one, and not written here.
  template <class Run>
  void paintFlatRow(const Run& run, int y) {
    // paintPicture comes here only if the row spans the whole target and depthTestOffset is
    // infinite, so one number can stand for all its depths.
    s_.target.flat->set(y, run.left.z + s_.depthOffset);
    t_.linear ? paintRow<true, true, false>(run, y) : paintRow<false, true, false>(run, y);
  }
  template <class Run>
  void paintRow(const Run& run, int y) {
    // Equal depths at both ends save the interpolation in each block.
    if (t_.linear)
      run.left.z == run.right.z ? paintRow<true, true>(run, y) : paintRow<true, false>(run, y);
    else
      run.left.z == run.right.z ? paintRow<false, true>(run, y) : paintRow<false, false>(run, y);
  }
  // Of a mixed picture.
  template <class Run>
  void paintMixedRow(const Run& run, int y, Asked asked) const {
    // v is the same in all lanes, so the first lane gives the row. shows() lets no linear texture
    // come here, so one texel for each pixel is enough.
    const Floats v = wrapped(all(run.left.texture[1]), t_.repeatV);
    const Ints row = within(nearest(v, level_.rows, level_.height, t_.repeatV), level_.height, t_.repeatV);
    const uint8_t* const texels = level_.texels + 4 * ptrdiff_t(row[0]) * level_.width;
    for (const Columns *c = columns_, *const end = c + count_; c < end; ++c) {
      const Block<1> block{ptrdiff_t(y) * s_.target.width + c->start};
      const Floats z = run.left.z == run.right.z ? all(run.left.z)
                                                 : between(all(run.left.z), all(run.right.z),
                                                           (floats(indices + c->start) - run.left.x) * run.factor);
      const Ints seen = tested<F>(s_, asked, run.inside, z, block, c->in);
      if (!any(seen)) continue;
      const Ints word = words(texels, *c, 0);
      const auto part = [&]<int i>() { return channel<4, i>(word) * (perByte * units<4>[i]); };
      const Texels<4> texel{{part.template operator()<0>(), part.template operator()<1>(),
                             part.template operator()<2>(),
                             s_.textureAlpha ? part.template operator()<3>() : all(1.0f)}};
      kelvor_lanes::paint<F>(s_, asked, run, Pixels<1>{block, seen, z, {}}, texel);
    }
  }

 private:
  struct Columns {
    Ints in, texel[2];  // the texels; where they lie together, how far the first ones lie from that of the first pixel
    Floats part;        // how near the second ones are
    int start, first;
    bool together, whole;  // whole: all are in
  };
  template <bool linear, bool level, bool depths = true, class Run>
  [[gnu::noinline, gnu::flatten]] void paintRow(const Run& run, int y) {
    const Floats v = wrapped(all(run.left.texture[1]), t_.repeatV);
    Floats below{};
    // For linear textures this may be -1, above the first texel row; texels() then takes the last
    // row if the picture repeats, else row 0.
    const int row = (linear ? cell(v, level_.rows, below) : nearest(v, level_.rows, level_.height, t_.repeatV))[0];
    const auto texels = [&](int i) {
      return level_.texels + 4 * ptrdiff_t(within(all(i), level_.height, t_.repeatV)[0]) * level_.width;
    };
    const uint8_t* const upper = texels(row);
    const uint8_t* const ahead = texels(row + 1 + linear);  // of the next row: they come from far
    // Replaces the top byte of each texel, whose own alpha is masked out or never mixed.
    const Ints alpha = whole(all(s_.sourceTerms.a)), opaque = (alpha < 255 ? alpha : all(255)) << 24;
    // Pixels cannot change copies.
    const Row pixels(s_.target, y);
    const float testOffset = s_.depthTestOffset, offset = s_.depthOffset, farthest = s_.farthest;
    const Mixed *above = nullptr, *under = nullptr;
    Floats share[2][3];  // of both rows, in each channel
    if constexpr (linear) {
      const uint8_t* const lower = texels(row + 1);
      // Each call names the other row, so that neither throws out the one that this row of pixels
      // still needs.
      above = mixedRow(upper, lower), under = mixedRow(lower, upper);
      const float light[] = {s_.sourceTerms.r, s_.sourceTerms.g, s_.sourceTerms.b};
      for (int i = 0; i < 3; ++i) {
        // Light, level weight and the share of the texel row are the same for all columns, so each
        // pixel needs just two products and a sum for each channel.
        const float full = light[i] * (weight_ * units<3>[i]);
        share[0][i] = (1 - below) * full, share[1][i] = below * full;
      }
    }
    const Floats nan = all(__builtin_nanf(""));
    const ptrdiff_t next = y + 1 < s_.clip.bottom ? s_.target.width : 0;  // row, which nobody may have fetched
    for (const Columns *c = columns_, *const end = c + count_; c < end; ++c) {
      float* const depth = pixels.depth + c->start;
      uint32_t* const word = pixels.word + c->start;
      __builtin_prefetch(ahead + 4 * ptrdiff_t(c->first));
      __builtin_prefetch(word + next, 1);
      Ints now;
      if constexpr (linear) {
        const auto byte = [&](int i) {
          return ints(above->channel[i] * share[0][i] + under->channel[i] * share[1][i] + nearlyHalf);
        };
        now = byte(0) << 16 | byte(1) << 8 | byte(2) | opaque;
        ++above, ++under;
      } else {
        now = (words(upper, *c, 0) & 0xFFFFFF) | opaque;
      }
      if constexpr (!depths) {
        store(word, c->whole ? now : c->in ? now : load<Ints>(word));
        continue;
      }
      __builtin_prefetch(depth + next, 1);
      Floats z = all(run.left.z);
      if (!level) z = between(z, all(run.right.z), (floats(indices + c->start) - run.left.x) * run.factor);
      // A depth beyond the range becomes NaN, which fails any comparison, so the one test below
      // hides it as well.
      const Floats old = load<Floats>(depth), tested = (z <= 1) & (z >= farthest) ? z + testOffset : nan;
      // Must stay the negation of >=: with tested < old, NaN would count as visible.
      const Ints hidden = c->whole ? ~(tested >= old) : ~(c->in & (tested >= old));
      if (any(hidden)) {
        store(depth, hidden ? old : z + offset), store(word, hidden ? load<Ints>(word) : now);
      } else {
        store(depth, z + offset), store(word, now);
      }
    }
  }

  // Between the middles of which two texels a place lies.
  static Ints cell(const Floats& u, float size, Floats& part) {
    // ints() cuts towards zero; adding one first makes it round down for places from -1 on. u = 0
    // gives x = -0.5, first = -1 and part = 0.5: half of each neighbour.
    const Floats x = u * size - 0.5f;
    const auto first = Ints(Words(ints(x + 1)) - 1);
    part = x - floats(first);
    return first;
  }
  static Ints nearest(const Floats& u, float size, int count, bool repeats) {
    const Ints x = ints(size * u + 1.0f / 256);  // as for single pixels
    // u = 1 in 64 texels gives 64, one too many: it becomes 0 if the picture repeats, else 63.
    return x < count ? x : all(repeats ? 0 : count - 1);
  }
  static Ints within(const Ints& i, int count, bool repeats) {
    // Mends an index that is one step outside; it does not take a true remainder.
    return i < 0 ? all(repeats ? count - 1 : 0) : i < count ? i : all(repeats ? 0 : count - 1);
  }
  static Ints words(const uint8_t* row, const Columns& c, int which) {
    // If they lie together, texel[0] holds steps and no longer texels, so this has to be asked
    // first.
    if (c.together) return __builtin_shuffle(load<Ints>(row + 4 * ptrdiff_t(c.first + which)), c.texel[0]);
    int at[lanes];
    store(at, c.texel[which]);
    return loadEach<int32_t, 4>(row, at, std::make_index_sequence<lanes>());
  }
  // Texels for a block of pixels, mixed with the next ones in the row.
  struct Mixed {
    Floats channel[3];
  };
  struct MixedRow {
    const uint8_t* texels = nullptr;  // none
    Mixed block[mostBlocks + 1];
  };
  // A row of them. It may take the place of one, but not of `other`.
  const Mixed* mixedRow(const uint8_t* texels, const uint8_t* other) {
    for (const MixedRow& m : mixed_)
      if (m.texels == texels) return m.block;
    // Going down from rows A, B to B, C: B is found in the second place, and C replaces A in the
    // first. Then D replaces B, as the first place holds C.
    MixedRow& m = mixed_[mixed_[0].texels == other];
    m.texels = texels;
    for (int i = 0; i < count_; ++i) {
      const Columns& c = columns_[i];
      const Ints first = words(texels, c, 0), second = words(texels, c, 1);
      const auto mix = [&]<int k>() { return channel<3, k>(first) * (1 - c.part) + channel<3, k>(second) * c.part; };
      m.block[i] = {{mix.template operator()<0>(), mix.template operator()<1>(), mix.template operator()<2>()}};
    }
    return m.block;
  }

  const KelvorDrawState& s_;
  const SampledTexture& t_;
  const SampledTexture::Level& level_;
  const float weight_;
  int count_ = 0;
  // One block more than 512 columns fill, as the first may be short: 3 columns and then 509 take 1
  // + 64 blocks of eight.
  Columns columns_[mostBlocks + 1];
  MixedRow mixed_[2];  // the last ones: where a picture is enlarged, several rows of pixels lie between them
};

template <Features F>
[[gnu::flatten]] bool paintPicture(const KelvorDrawState& s, const Screen& plane, const Shape& f, Asked asked) {
  if constexpr (!LevelPicture<F>::exists) {
    return false;
  } else {
    if (!LevelPicture<F>::shows(s, f)) return false;
    const int first = std::max(f.band[0].top, s.clip.top), last = std::min(f.band[0].end, s.clip.bottom);
    // True, since there is nothing left for another routine to paint.
    if (first >= last) return true;
    const auto spansFrom = [&](int top) {
      Spans<F, Screen> spans(plane, f, f.band[0], top, last);
      spans.mix(f, f.band[0]);
      return spans;
    };
    const Spans<F, Screen> begun = spansFrom(first);  // all rows have the same columns
    const int end = begun.to()[0];
    const bool covers = s.target.flat && s.depthTestOffset == std::numeric_limits<float>::infinity() &&
                        begun.from()[0] == s.target.left && end == s.target.right();
    // 1280 columns become strips of 512, 512 and 256. All rows of one are painted before the next
    // begins.
    for (int from = begun.from()[0]; from < end; from += LevelPicture<F>::mostColumns) {
      LevelPicture<F> picture(s, f, begun.template run<1>(0), from, std::min(end, from + LevelPicture<F>::mostColumns));
      const auto paintRows = [&](const Spans<F, Screen>& spans, int top) {
        // Spans hold as many rows as there are lanes; the last group may use fewer.
        for (int k = 0; k < std::min(last - top, lanes); ++k) {
          const auto run = spans.template run<1>(k);
          if (LevelPicture<F>::isMixed(s))
            picture.paintMixedRow(run, top + k, asked);
          else if (covers && run.left.z == run.right.z)
            picture.paintFlatRow(run, top + k);
          else
            picture.paintRow(run, top + k);
        }
      };
      paintRows(begun, first);
      for (int top = first + lanes; top < last; top += lanes) paintRows(spansFrom(top), top);
    }
    return true;
  }
}

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
