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
inline Floats withoutWhole(const Floats& v) { return (v < 0x1p23f) & (v > -0x1p23f) ? v - floats(ints(v)) : Floats{}; }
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

// For pixels whose sides are (ux, vx) and (uy, vy) on the texture.
inline Samplings samplingsFor(const SampledTexture& t, const Floats& ux, const Floats& vx, const Floats& uy,
                              const Floats& vy) {
  const int mostSamples = t.fewSamples ? 4 : 16;
  const Floats lx = ux * ux + vx * vx, ly = uy * uy + vy * vy;
  const Ints alongX = lx > ly;
  const Floats major = alongX ? lx : ly, minor = alongX ? ly : lx, longer = root(major), shorter = root(minor);
  // Stretched pixels take several samples in a row, up to a limit.
  const Ints round = 4 * minor > major, stretched = (round | (minor == 0)) == 0;
  const Ints few = stretched & (float(mostSamples * mostSamples) * minor > major);
  Samplings s;
  s.count = few ? ints(longer / shorter) : stretched ? all(mostSamples) : all(1);
  s.stepU = stretched ? withoutWhole(alongX ? ux : uy) : Floats{};
  s.stepV = stretched ? withoutWhole(alongX ? vx : vy) : Floats{};
  const Floats length = round | few ? shorter : stretched ? longer * (1.0f / float(mostSamples)) : longer;
  const auto size = float(int(__builtin_sqrt(double(t.storageWidth) * t.storageHeight)));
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
template <class Texel>
Ints texelsAt(const uint8_t* texels, const Ints& at) {
  int place[lanes];
  store(place, at);
  return loadEach<Texel, sizeof(Texel)>(texels, place, std::make_index_sequence<lanes>());
}
#if KELVOR_LANES > 1
template <class Texel, size_t... k>
void loadPairs(const uint8_t* texels, const int* at, Ints* pair, std::index_sequence<k...>) {
  asm("" ::: "memory");  // the compiler would take all places out of their vector first, more than it has room for
  if constexpr (sizeof(Texel) == 1) {
    const Ints both = loadEach<uint16_t, 1>(texels, at, std::make_index_sequence<lanes>());
    pair[0] = both & 255, pair[1] = both >> 8;
  } else {
    // Pixels come in the order in which their texels fall into place.
    using Pairs = int64_t __attribute__((vector_size(4 * lanes)));
    const auto a = Ints(Pairs{load<int64_t>(texels + 4 * ptrdiff_t(at[k / 2 * 4 + k % 2]))...});
    const auto b = Ints(Pairs{load<int64_t>(texels + 4 * ptrdiff_t(at[k / 2 * 4 + k % 2 + 2]))...});
    constexpr Ints even = indices / 4 * 4 + indices % 2 * 2 + indices % 4 / 2 * lanes;
    pair[0] = __builtin_shuffle(a, b, even), pair[1] = __builtin_shuffle(a, b, even + 1);
  }
}
#endif

// The texels around places on a level: two in a row and two in the next one, and how near the second ones are.
struct Around {
  Ints texel[4];
  Floats right, below;
};
// Where some of them lie beyond a border.
template <class Texel>
[[gnu::noinline]] void loadWrapped(const SampledTexture& t, int level, const Ints& column, const Ints& row,
                                   Ints* texel) {
  const uint8_t* const texels = t.levels[level];
  const int width = t.levelWidth(size_t(level)), lastColumn = width - 1, lastRow = t.levelHeight(size_t(level)) - 1;
  const Ints left = column < 0 ? all(t.repeatU ? lastColumn : 0) : column;
  const Ints right = column < lastColumn ? column + 1 : all(t.repeatU ? 0 : lastColumn);
  const Ints top = width * (row < 0 ? all(t.repeatV ? lastRow : 0) : row);
  const Ints bottom = width * (row < lastRow ? row + 1 : all(t.repeatV ? 0 : lastRow));
  texel[0] = texelsAt<Texel>(texels, top + left), texel[1] = texelsAt<Texel>(texels, top + right);
  texel[2] = texelsAt<Texel>(texels, bottom + left), texel[3] = texelsAt<Texel>(texels, bottom + right);
}
template <class Texel>
void loadAround(const SampledTexture& t, int level, const Floats& u, const Floats& v, Around& a) {
  const int width = t.levelWidth(size_t(level)), height = t.levelHeight(size_t(level));
  // Texels have their colour in their middle.
  const Floats x = u * float(width) - 0.5f, y = v * float(height) - 0.5f;
  const Ints column = ints(x + 1) - 1, row = ints(y + 1) - 1;
  a.right = x - floats(column), a.below = y - floats(row);
#if KELVOR_LANES > 1
  if (!any(column | row | (width - 2 - column) | (height - 2 - row))) {  // none is negative
    const uint8_t* const texels = t.levels[level];
    alignas(64) int at[lanes];
    store(at, row * width + column);
    loadPairs<Texel>(texels, at, a.texel, std::make_index_sequence<lanes / 2>());
    loadPairs<Texel>(texels + sizeof(Texel) * size_t(width), at, a.texel + 2, std::make_index_sequence<lanes / 2>());
    return;
  }
#endif
  loadWrapped<Texel>(t, level, column, row, a.texel);
}
template <int size>
void findAround(const SampledTexture& t, int level, const Floats& u, const Floats& v, Around& a) {
  if constexpr (size == 1) return loadAround<uint8_t>(t, level, u, v, a);
  if (!t.recolouring.on) return loadAround<int32_t>(t, level, u, v, a);
  if (t.recolouring.fromBytes)
    loadAround<uint8_t>(t, level, u, v, a);
  else
    loadAround<int32_t>(t, level, u, v, a);
  for (Ints& texel : a.texel) recolour(t.recolouring, texel);
}
// Adds a share of them, weighted by how near they are.
template <int size, size_t... i>
void add(const Around& a, const Floats& share, Texels<size>& sum, std::index_sequence<i...>) {
  const Floats right = a.right, below = a.below, left = 1 - right, above = 1 - below;
  const Floats wa = left * above, wb = right * above, wc = left * below, wd = right * below;
  ((sum.channel[i] += (channel<size, i>(a.texel[0]) * wa + channel<size, i>(a.texel[1]) * wb +
                       channel<size, i>(a.texel[2]) * wc + channel<size, i>(a.texel[3]) * wd) *
                      (share * units<size>[i])),
   ...);
}
// Texels in between, of a level and perhaps the next one.
template <int size>
Texels<size> blended(const SampledTexture& t, int level, const Samplings& how, const Floats& u, const Floats& v) {
  constexpr std::make_index_sequence<size> channels;
  Texels<size> sum{};
  Around here, next;
  const bool two = any(how.nextWeight > 0);
  findAround<size>(t, level, u, v, here);
  if (two) findAround<size>(t, level + 1, u, v, next);
  add(here, how.weight, sum, channels);
  if (two) add(next, how.nextWeight, sum, channels);
  return sum;
}

template <int size, size_t... i>
Texels<size> nearest(const SampledTexture& t, int level, const Floats& u, const Floats& v, std::index_sequence<i...>) {
  const uint8_t* const texels = t.levels[level];
  const int width = t.levelWidth(size_t(level)), height = t.levelHeight(size_t(level));
  // Where a pixel lies on the border of two texels, rounding noise must not choose the first.
  const Ints x = ints(float(width) * u + 1.0f / 256), y = ints(float(height) * v + 1.0f / 256);
  const Ints column = x < width ? x : all(t.repeatU ? 0 : width - 1);
  const Ints row = y < height ? y : all(t.repeatV ? 0 : height - 1);
  const Ints at = row * width + column;
  Ints texel = size == 1 || t.recolouring.fromBytes ? texelsAt<uint8_t>(texels, at) : texelsAt<int32_t>(texels, at);
  if (size > 1 && t.recolouring.on) recolour(t.recolouring, texel);
  return {{channel<size, i>(texel) * (perByte * units<size>[i])...}};
}

// Of pixels that take one level, and perhaps the next one.
template <int size>
Texels<size> sampleLevel(const SampledTexture& t, int level, const Samplings& how, const Floats& u, const Floats& v) {
  if (!t.magnifyLinear) return nearest<size>(t, level, u, v, std::make_index_sequence<size>());
  const Ints several = how.count > 1;
  if (!any(several)) return blended<size>(t, level, how, u, v);
  const Floats share = 1 / floats(how.count), start = 0.5f / floats(how.count) - 0.5f;
  Floats du = how.stepU * start, dv = how.stepV * start;
  Texels<size> sum{};
  for (int n = 0; any(n < how.count); ++n, du += how.stepU * share, dv += how.stepV * share) {
    const Floats x = several ? wrapped(u + du, t.repeatU) : u, y = several ? wrapped(v + dv, t.repeatV) : v;
    const Texels<size> here = blended<size>(t, level, how, x, y);
    for (int i = 0; i < size; ++i) sum.channel[i] = n < how.count ? sum.channel[i] + here.channel[i] : sum.channel[i];
  }
  for (Floats& c : sum.channel) c = several ? c * share : c;
  return sum;
}

// Texture coordinates s, t and q, and depths, of pixels in a row.
template <int size>
Texels<size> sample(const KelvorDrawState& s, const Footprint& f, const Floats (&stq)[3], const Floats& column,
                    const Floats& row, const Floats& z) {
  const SampledTexture& t = *s.texture;
  const Floats q = any(stq[2] != 1) ? 1 / stq[2] : all(1.0f);
  const Floats u = wrapped(stq[0] * q, t.repeatU), v = wrapped(stq[1] * q, t.repeatV);
  if (f.fixed) return sampleLevel<size>(t, f.sampling.level, all(f.sampling), u, v);
  const Samplings how = samplingsAt(t, f, column - s.centreX, row - s.centreY, z);
  Texels<size> result{};
  for (int level = 0; level < t.levelCount - 1; ++level) {
    const Ints here = how.level == level;
    if (!any(here)) continue;
    const Texels<size> texels = sampleLevel<size>(t, level, how, u, v);
    for (int i = 0; i < size; ++i) result.channel[i] = here ? texels.channel[i] : result.channel[i];
  }
  return result;
}

// A texture of one byte a texel is grey, or white with that alpha.
[[gnu::noinline, gnu::flatten]] inline Texels<4> sampleTexture(const KelvorDrawState& s, const Footprint& f,
                                                               const Floats (&stq)[3], const Floats& column,
                                                               const Floats& row, const Floats& z) {
  const Floats one = all(1.0f);
  if (s.texture->oneByte) {
    const Floats v = sample<1>(s, f, stq, column, row, z).channel[0];
    return s.textureAlpha ? Texels<4>{{one, one, one, v}} : Texels<4>{{v, v, v, one}};
  }
  if (s.textureAlpha) return sample<4>(s, f, stq, column, row, z);
  const auto [c] = sample<3>(s, f, stq, column, row, z);
  return {{c[0], c[1], c[2], one}};
}

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
