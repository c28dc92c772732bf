// Texels for several pixels at once. One pixel alone takes the same operations, so the bits are the same.
#pragma once

#include <utility>

#include "kelvor/raster/lanes.h"
#include "kelvor/raster/texture.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

// Whole numbers go; what is not finite, or too large to have a fraction, becomes 0.
inline Floats fraction(const Floats& v) {
  const Floats n = floats(ints(v));
  return (v < 0x1p23f) & (v > -0x1p23f) ? v - (v < n ? n - 1 : n) : Floats{};
}
// A coordinate within 0..1.
inline Floats wrapped(const Floats& v, bool repeats) {
  if (!any(((v >= 0) & (v < 1)) == 0)) return v;
  return repeats ? fraction(v) : v > 1 ? all(1.0f) : v > 0 ? v : Floats{};
}

// The levels and samples that make up the texels of pixels.
struct Samplings {
  Ints level, count;
  Floats weight, nextWeight, stepU, stepV;
};
inline Samplings all(const Sampling& s) {
  return {all(s.level), all(s.count), all(s.weight), all(s.nextWeight), all(s.stepU), all(s.stepV)};
}

// The largest level that may be chosen; the next one is blended in.
inline int lastLevel(const SampledTexture& t) {
  const int side = t.storageWidth < t.storageHeight ? t.storageWidth : t.storageHeight, last = t.levelCount - 2;
  const int oneTexel = 31 - __builtin_clz(uint32_t(side));  // the level in which that side is used up
  return side > 2 && oneTexel - 1 < last ? oneTexel - 1 : last;
}

// For pixels whose sides are (ux, vx) and (uy, vy) on the texture. What they cover of it counts in texels, which a long
// texture has more of along one side.
inline Samplings samplingsFor(const SampledTexture& t, const Floats& ux, const Floats& vx, const Floats& uy,
                              const Floats& vy) {
  const int mostSamples = t.fewSamples ? 4 : 16;
  const auto size = float(int(__builtin_sqrt(double(t.storageWidth) * t.storageHeight)));
  const float wide = float(t.storageWidth) / size, high = float(t.storageHeight) / size;
  const auto squared = [=](const Floats& u, const Floats& v) { return u * wide * (u * wide) + v * high * (v * high); };
  const Floats lx = squared(ux, vx), ly = squared(uy, vy);
  const Ints alongX = lx > ly;
  const Floats major = alongX ? lx : ly, minor = alongX ? ly : lx, longer = root(major), shorter = root(minor);
  // Stretched pixels take several samples in a row, up to a limit.
  const Ints round = 4 * minor > major, stretched = (round | (minor == 0)) == 0;
  const Ints few = stretched & (float(mostSamples * mostSamples) * minor > major);
  Samplings s;
  s.count = few ? ints(longer / shorter) : stretched ? all(mostSamples) : all(1);
  s.stepU = stretched ? alongX ? ux : uy : Floats{};
  s.stepV = stretched ? alongX ? vx : vy : Floats{};
  const Floats length = round | few ? shorter : stretched ? longer * (1.0f / float(mostSamples)) : longer;
  const Floats footprint = size * length;
  s.level = Ints{};
  for (int level = 0, last = lastLevel(t); level < last; ++level)
    s.level = footprint > float(2 << level) ? all(level + 1) : s.level;
  const Floats low = floats(all(1) << s.level);
  s.nextWeight = footprint >= low ? (smaller(footprint, 2 * low) - low) * (perByte / low) : Floats{};
  s.weight = perByte - s.nextWeight;
  return s;
}

// For pixels at (x, y) from the centre of the view, with depths z.
inline Samplings samplingsAt(const SampledTexture& t, const Footprint& f, const Floats& x, const Floats& y,
                             const Floats& z) {
  const Floats u = f.u + f.dudx * x + f.dudy * y, v = f.v + f.dvdx * x + f.dvdy * y;
  // From half a pixel before to half a pixel behind.
  const Floats afterX = 1 / (z + f.halfDzdx), beforeX = 1 / (z - f.halfDzdx);
  const Floats afterY = 1 / (z + f.halfDzdy), beforeY = 1 / (z - f.halfDzdy);
  const float ux = f.dudx * 0.5f, vx = f.dvdx * 0.5f, uy = f.dudy * 0.5f, vy = f.dvdy * 0.5f;
  return samplingsFor(t, (u + ux) * afterX - (u - ux) * beforeX, (v + vx) * afterX - (v - vx) * beforeX,
                      (u + uy) * afterY - (u - uy) * beforeY, (v + vy) * afterY - (v - vy) * beforeY);
}

// Red, green, blue and perhaps alpha of texels, or the one byte that they have.
template <int size>
struct Texels {
  Floats channel[size];
};
// The same channel of a word in memory, red and green as high as they stand there, and what makes them bytes.
template <int size, int i>
Floats channel(const Ints& texel) {
  if constexpr (size == 1) return floats(texel);
  if constexpr (i == 3) return floats(Ints(Words(texel) >> 24));
  return floats(texel & 0xFF0000 >> 8 * i);
}
template <int size>
constexpr float units[]{size == 1 ? 1 : 0x1p-16f, 0x1p-8f, 1, 1};

// Words of a drawing, 0xAARRGGBB, in the colours of its face.
inline void recolour(const SampledTexture::Recolouring& colours, Ints& word) {
  constexpr int rgb = 0xFFFFFF;
  if (colours.fromBytes) word <<= 24;
  const Ints alpha = word & ~rgb;
  Ints colour = colours.oneInk ? all(colours.ink) : word & rgb;
  if (colours.whiteToBlack && !colours.oneInk) colour = colour == rgb ? Ints{} : colour;
  word = (alpha == 0 ? all(colours.ground) : colour) | alpha;
}

// Loads one after the other take as long as a gather, and bring two texels of a row each.
template <class T, int size, size_t... k>
Ints loadEach(const uint8_t* texels, const int* at, std::index_sequence<k...>) {
  return Ints{int(load<T>(texels + size * ptrdiff_t(at[k])))...};
}
template <class Texel, size_t... k>
void loadPairs(const uint8_t* texels, const int* at, Ints* pair, std::index_sequence<k...>) {
#if KELVOR_LANES > 1
  if constexpr (sizeof(Texel) == 1) {
    const Ints both = loadEach<uint16_t, 1>(texels, at, std::make_index_sequence<lanes>());
    pair[0] = both & 255, pair[1] = both >> 8;
  } else {
    // Pixels come in the order in which their texels fall into place; floats do so in one step.
    using Pairs = int64_t __attribute__((vector_size(4 * lanes)));
    const auto a = Floats(Pairs{load<int64_t>(texels + 4 * ptrdiff_t(at[k / 2 * 4 + k % 2]))...});
    const auto b = Floats(Pairs{load<int64_t>(texels + 4 * ptrdiff_t(at[k / 2 * 4 + k % 2 + 2]))...});
    constexpr Ints even = indices / 4 * 4 + indices % 2 * 2 + indices % 4 / 2 * lanes;
    pair[0] = Ints(__builtin_shuffle(a, b, even)), pair[1] = Ints(__builtin_shuffle(a, b, even + 1));
  }
#else
  const uint8_t* const first = texels + sizeof(Texel) * ptrdiff_t(*at);
  pair[0] = load<Texel>(first), pair[1] = load<Texel>(first + sizeof(Texel));
#endif
}

// Blocks of pixels that may ask for their texels together.
constexpr int mostTextured = 8;

// Samples that wait for their texels: first the places of several are found, then the texels there are read. Thus they
// arrive while others are at work.
template <class Texel, int size>
class Samples {
 public:
  explicit Samples(const SampledTexture& t) : t_(t), recolours_(t.recolouring.on) {}
  // What lies around (u, v) on a level, and perhaps on the next one, becomes the sum, or is added to those of `pixels`.
  void add(int level, const Floats& weight, const Floats& nextWeight, const Floats& u, const Floats& v,
           const Ints& pixels, Texels<size>& sum, bool alone) {
    if (next_ == samples_ + mostTextured) finish();
    Sample& s = *next_++;
    s.pixels = pixels, s.sum = &sum, s.alone = alone, s.two = any(nextWeight > 0);
    find(t_.levels[level], weight, u, v, pixels, s.here);
    if (s.two) find(t_.levels[level + 1], nextWeight, u, v, pixels, s.next);
  }
  void finish() {
    for (const Sample* s = samples_; s != next_; ++s) finish(*s, std::make_index_sequence<size>());
    next_ = samples_;
  }

 private:
  // Places on a level, each between the middles of two texels in a row and two in the next one.
  struct Spots {
    const SampledTexture::Level* level;
    bool beyond;                   // some texels lie beyond a border
    Floats weight, right, below;   // of the level, and how near the second texels are
    alignas(64) int at[4][lanes];  // the texels; the last three only if there are some beyond
  };
  struct Sample {
    Spots here, next;
    Ints pixels;
    Texels<size>* sum;
    bool alone, two;
  };
  struct Around {
    Ints texel[4];
  };

  template <size_t... i>
  void finish(const Sample& s, std::index_sequence<i...> channels) const {
    Texels<size> texels{};
    add(s.here, around(s.here), texels, channels);
    if (s.two) add(s.next, around(s.next), texels, channels);
    Floats* const sum = s.sum->channel;
    if (s.alone)
      ((sum[i] = texels.channel[i]), ...);
    else
      ((sum[i] = s.pixels ? sum[i] + texels.channel[i] : sum[i]), ...);
  }
  struct Cells {
    Words column, row;  // any numbers far beyond the borders
  };
  static Cells cells(const SampledTexture::Level& level, const Floats& u, const Floats& v, Spots& s) {
    const Floats x = u * level.columns - 0.5f, y = v * level.rows - 0.5f;
    const Cells c{Words(ints(x + 1)) - 1, Words(ints(y + 1)) - 1};
    s.right = x - floats(Ints(c.column)), s.below = y - floats(Ints(c.row));
    return c;
  }
  // Negative where a texel lies beyond a border.
  static Ints room(const SampledTexture::Level& level, const Cells& c) {
    return Ints(c.column | c.row | (level.lastLeft - c.column) | (level.lastUpper - c.row));
  }
  void find(const SampledTexture::Level& level, const Floats& weight, const Floats& u, const Floats& v,
            const Ints& pixels, Spots& s) const {
    s.level = &level, s.weight = weight, s.beyond = false;
    const Cells c = cells(level, u, v, s);
    store(s.at[0], c.row * level.width + c.column);
    if (anyNegative(room(level, c))) findBeyond(u, v, pixels, s);  // else u and v are within 0..1
  }
  // The texel itself, or what is seen instead of one beyond the border.
  static Ints within(const Ints& i, int count, bool repeats) {
    return i < 0 ? all(repeats ? count - 1 : 0) : i < count ? i : all(repeats ? 0 : count - 1);
  }
  [[gnu::noinline]] void findBeyond(const Floats& u, const Floats& v, const Ints& pixels, Spots& s) const {
    const SampledTexture::Level& level = *s.level;
    const Cells c = cells(level, wrapped(u, t_.repeatU), wrapped(v, t_.repeatV), s);
    const Ints beyond = room(level, c) < 0, column = Ints(c.column), row = Ints(c.row);
    s.beyond = any(beyond & pixels);
    if (!s.beyond) return store(s.at[0], beyond ? Ints{} : row * level.width + column);
    const Ints columns[]{within(column, level.width, t_.repeatU), within(column + 1, level.width, t_.repeatU)};
    const Ints rows[]{within(row, level.height, t_.repeatV), within(row + 1, level.height, t_.repeatV)};
    for (int k = 0; k < 4; ++k) store(s.at[k], rows[k / 2] * level.width + columns[k % 2]);
  }
  Around around(const Spots& s) const {
    Around a;
    constexpr std::make_index_sequence<lanes / 2> half;
    if (s.beyond)
      for (int k = 0; k < 4; ++k)
        a.texel[k] = loadEach<Texel, sizeof(Texel)>(s.level->texels, s.at[k], std::make_index_sequence<lanes>());
    else {
      asm("" ::: "memory");  // else the places are taken out of their vector, which is slower
      loadPairs<Texel>(s.level->upper, s.at[0], a.texel, half);
      loadPairs<Texel>(s.level->lower, s.at[0], a.texel + 2, half);
    }
    if (size > 1 && recolours_)
      for (Ints& texel : a.texel) recolour(t_.recolouring, texel);
    return a;
  }
  // Adds their share, weighted by how near they are.
  template <size_t... i>
  void add(const Spots& s, const Around& a, Texels<size>& sum, std::index_sequence<i...>) const {
    const Floats right = s.right, below = s.below, left = 1 - right, above = 1 - below;
    Floats wa = left * above, wb = right * above, wc = left * below, wd = right * below;
    if constexpr (size == 4)
      if (t_.recolouring.asSeen) {
        addChannel<3>(s, a, sum, wa, wb, wc, wd);
        const auto seen = [&](int k) { return channel<4, 3>(a.texel[k]) * perByte; };
        wa *= seen(0), wb *= seen(1), wc *= seen(2), wd *= seen(3);
        addChannel<0>(s, a, sum, wa, wb, wc, wd);
        addChannel<1>(s, a, sum, wa, wb, wc, wd);
        return addChannel<2>(s, a, sum, wa, wb, wc, wd);
      }
    (addChannel<i>(s, a, sum, wa, wb, wc, wd), ...);
  }
  template <size_t i>
  static void addChannel(const Spots& s, const Around& a, Texels<size>& sum, const Floats& wa, const Floats& wb,
                         const Floats& wc, const Floats& wd) {
    sum.channel[i] += (channel<size, i>(a.texel[0]) * wa + channel<size, i>(a.texel[1]) * wb +
                       channel<size, i>(a.texel[2]) * wc + channel<size, i>(a.texel[3]) * wd) *
                      (s.weight * units<size>[i]);
  }

  const SampledTexture& t_;
  const bool recolours_;
  Sample samples_[mostTextured], *next_ = samples_;
};

template <class Texel, int size, size_t... i>
Texels<size> nearest(const SampledTexture& t, const SampledTexture::Level& level, const Floats& u, const Floats& v,
                     std::index_sequence<i...>) {
  // Where a pixel lies on the border of two texels, rounding noise must not choose the first.
  const Ints x = ints(level.columns * u + 1.0f / 256), y = ints(level.rows * v + 1.0f / 256);
  const Ints column = x < level.width ? x : all(t.repeatU ? 0 : level.width - 1);
  const Ints row = y < level.height ? y : all(t.repeatV ? 0 : level.height - 1);
  int at[lanes];
  store(at, row * level.width + column);
  Ints texel = loadEach<Texel, sizeof(Texel)>(level.texels, at, std::make_index_sequence<lanes>());
  if (size > 1 && t.recolouring.on) recolour(t.recolouring, texel);
  return {{channel<size, i>(texel) * (perByte * units<size>[i])...}};
}

// Of pixels that take various levels, or several samples each.
template <class Texel, int size>
[[gnu::noinline, gnu::flatten]] void addVarious(Samples<Texel, size>& samples, const SampledTexture& t,
                                                const Footprint& f, const Samplings& how, const Floats& s,
                                                const Floats& r, const Ints& pixels, Texels<size>& sum) {
  const Floats u = wrapped(s, t.repeatU), v = wrapped(r, t.repeatV);
  for (Floats& c : sum.channel) c = Floats{};
  const Ints several = how.count > 1;
  const Floats share = 1 / floats(how.count), start = 0.5f / floats(how.count) - 0.5f;
  const int first = f.fixed ? f.sampling.level : 0, last = f.fixed ? first : t.levelCount - 2;
  for (int level = first; level <= last; ++level) {
    const Ints here = (how.level == level) & pixels;
    if (!any(here)) continue;
    if (!t.linear) {
      const Texels<size> texels = nearest<Texel, size>(t, t.levels[level], u, v, std::make_index_sequence<size>());
      for (int i = 0; i < size; ++i) sum.channel[i] = here ? texels.channel[i] : sum.channel[i];
      continue;
    }
    Floats du = how.stepU * start, dv = how.stepV * start;
    for (int n = 0; any(here & (n < how.count)); ++n, du += how.stepU * share, dv += how.stepV * share)
      samples.add(level, how.weight, how.nextWeight, several ? wrapped(u + du, t.repeatU) : u,
                  several ? wrapped(v + dv, t.repeatV) : v, here & (n < how.count), sum, false);
  }
  if (!t.linear || !any(several)) return;
  samples.finish();
  for (Floats& c : sum.channel) c = several ? c * share : c;
}

// A block of pixels that show a texture.
struct Textured {
  Floats stq[3], column, z;  // texture coordinates, places and depths
  Ints pixels;               // the others may get any texel
  Texels<4> texel;
};

template <class Texel, int size>
[[gnu::flatten]] void sample(const KelvorDrawState& s, const Footprint& f, const Floats& row, Textured* blocks,
                             int count) {
  const SampledTexture& t = *s.texture;
  Samples<Texel, size> samples(t);
  Texels<size> sums[mostTextured];
  for (int i = 0; i < count; ++i) {
    const Textured& b = blocks[i];
    const Floats q = any(b.stq[2] != 1) ? 1 / b.stq[2] : all(1.0f);
    const Floats u = b.stq[0] * q, v = b.stq[1] * q;
    if (f.fixed && f.sampling.count == 1 && t.linear)
      samples.add(f.sampling.level, all(f.sampling.weight), all(f.sampling.nextWeight), u, v, b.pixels, sums[i], true);
    else
      addVarious(samples, t, f,
                 f.fixed ? all(f.sampling) : samplingsAt(t, f, b.column - s.centreX, row - s.centreY, b.z), u, v,
                 b.pixels, sums[i]);
  }
  samples.finish();
  const Floats one = all(1.0f);
  for (int i = 0; i < count; ++i) {
    Floats* const c = sums[i].channel;
    if (size == 4 && t.recolouring.asSeen) {
      const Floats seen = c[size - 1] > 0 ? c[size - 1] : one;
      for (int k = 0; k < 3; ++k) c[k] /= seen;
    }
    if constexpr (size == 1)
      blocks[i].texel = s.textureAlpha ? Texels<4>{{one, one, one, c[0]}} : Texels<4>{{c[0], c[0], c[0], one}};
    else
      blocks[i].texel = {{c[0], c[1], c[2], size == 4 && s.textureAlpha ? c[size - 1] : one}};
  }
}

// Up to `mostTextured` blocks in one row. A texture of one byte a texel is grey, or white with that alpha.
[[gnu::noinline]] inline void sampleTexture(const KelvorDrawState& s, const Footprint& f, const Floats& row,
                                            Textured* blocks, int count) {
  const auto way = s.texture->oneByte                 ? sample<uint8_t, 1>
                   : s.texture->recolouring.fromBytes ? sample<uint8_t, 4>
                   : s.textureAlpha                   ? sample<int32_t, 4>
                                                      : sample<int32_t, 3>;
  way(s, f, row, blocks, count);
}

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
