// Texels for several pixels at once. One pixel alone takes the same operations, so the bits are the same.
#pragma once

#include "kelvor/raster/lanes.h"
#include "kelvor/raster/texture.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

constexpr float perByte = 0.003921568859368563f;

// Whole numbers go; what is not finite, or too large to have a fraction, becomes 0.
inline Floats fraction(const Floats& v) {
  const Floats n = floats(ints(v));
  return (v < 0x1p23f) & (v > -0x1p23f) ? v - (v < n ? n - 1 : n) : Floats{};
}
inline Floats withoutWhole(const Floats& v) { return (v < 0x1p23f) & (v > -0x1p23f) ? v - floats(ints(v)) : Floats{}; }
// A coordinate within 0..1.
inline Floats wrapped(const Floats& v, bool repeats) {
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

// Texels in the units of bytes: red, green, blue and alpha, or the one byte that they have.
template <int size>
struct Texels {
  Floats channel[size];
};
// Words of a drawing, 0xAARRGGBB, in the colours of its face.
inline Ints drawingAt(const SampledTexture::Recolouring& colours, const uint8_t* texels, const Ints& at) {
  constexpr int rgb = 0xFFFFFF;
  const Ints word = colours.fromBytes ? gatherBytes(texels, at) << 24 : gatherWords(texels, at);
  const Ints alpha = word & ~rgb;
  Ints colour = colours.oneInk ? all(colours.ink) : word & rgb;
  if (colours.whiteToBlack && !colours.oneInk) colour = colour == rgb ? Ints{} : colour;
  return (alpha == 0 ? all(colours.ground) : colour) | alpha;
}
template <int size>
Texels<size> texelsAt(const SampledTexture& t, int level, const Ints& at) {
  const uint8_t* const texels = t.levels[level];
  if constexpr (size == 1) {
    return {{floats(gatherBytes(texels, at))}};
  } else {
    const Ints word = t.recolouring.on ? drawingAt(t.recolouring, texels, at) : gatherWords(texels, at);
    return {{floats(word >> 16 & 255), floats(word >> 8 & 255), floats(word & 255), floats(word >> 24 & 255)}};
  }
}

// The two texels of a row or column around a coordinate, and how near the second one is.
struct Beside {
  Ints first, second;
  Floats weight;
};
inline Beside beside(const Floats& coordinate, int count, bool repeats) {
  const Floats x = coordinate * float(count) - 0.5f;  // texels have their colour in their middle
  const Ints first = ints(x + 1) - 1;
  const int last = count - 1;
  return {first < 0 ? all(repeats ? last : 0) : first, first < last ? first + 1 : all(repeats ? 0 : last),
          x - floats(first)};
}

// The four texels around a place, weighted by how near they are.
template <int size>
Texels<size> bilinear(const SampledTexture& t, int level, const Floats& u, const Floats& v) {
  const int width = t.levelWidth(size_t(level));
  const Beside x = beside(u, width, t.repeatU), y = beside(v, t.levelHeight(size_t(level)), t.repeatV);
  const Ints top = y.first * width, bottom = y.second * width;
  const Texels<size> a = texelsAt<size>(t, level, top + x.first), b = texelsAt<size>(t, level, top + x.second);
  const Texels<size> c = texelsAt<size>(t, level, bottom + x.first), d = texelsAt<size>(t, level, bottom + x.second);
  const Floats wa = (1 - x.weight) * (1 - y.weight), wb = x.weight * (1 - y.weight);
  const Floats wc = (1 - x.weight) * y.weight, wd = x.weight * y.weight;
  Texels<size> sum;
  for (int i = 0; i < size; ++i)
    sum.channel[i] = a.channel[i] * wa + b.channel[i] * wb + c.channel[i] * wc + d.channel[i] * wd;
  return sum;
}

template <int size>
Texels<size> nearest(const SampledTexture& t, int level, const Floats& u, const Floats& v) {
  const int width = t.levelWidth(size_t(level)), height = t.levelHeight(size_t(level));
  // Where a pixel lies on the border of two texels, rounding noise must not choose the first.
  const Ints i = ints(float(width) * u + 1.0f / 256), j = ints(float(height) * v + 1.0f / 256);
  const Ints column = i < width ? i : all(t.repeatU ? 0 : width - 1);
  const Ints row = j < height ? j : all(t.repeatV ? 0 : height - 1);
  Texels<size> texel = texelsAt<size>(t, level, row * width + column);
  for (Floats& c : texel.channel) c *= perByte;
  return texel;
}

// Of pixels that take one level, and the next one if the texture has a choice.
template <int size>
Texels<size> sampleLevel(const SampledTexture& t, int level, bool choice, const Samplings& how, const Floats& u,
                         const Floats& v) {
  if (!t.magnifyLinear) return nearest<size>(t, level, u, v);
  const Ints several = how.count > 1;
  const Floats share = 1 / floats(how.count), start = 0.5f / floats(how.count) - 0.5f;
  Floats du = how.stepU * start, dv = how.stepV * start;
  Texels<size> sum{};
  for (int n = 0; any(n < how.count); ++n, du += how.stepU * share, dv += how.stepV * share) {
    const Floats x = several ? wrapped(u + du, t.repeatU) : u, y = several ? wrapped(v + dv, t.repeatV) : v;
    Texels<size> here = bilinear<size>(t, level, x, y);
    for (Floats& c : here.channel) c *= choice ? how.weight : all(perByte);
    if (choice && any(how.nextWeight > 0)) {
      const Texels<size> next = bilinear<size>(t, level + 1, x, y);
      for (int i = 0; i < size; ++i) here.channel[i] += how.nextWeight * next.channel[i];
    }
    for (int i = 0; i < size; ++i) sum.channel[i] = n < how.count ? sum.channel[i] + here.channel[i] : sum.channel[i];
  }
  if (any(several))
    for (Floats& c : sum.channel) c = several ? c * share : c;
  return sum;
}

// Texture coordinates s, t and q, and depths, of pixels in a row.
template <int size>
Texels<size> sample(const KelvorDrawState& s, const Footprint& f, const Floats (&stq)[3], const Floats& column,
                    const Floats& row, const Floats& z) {
  const SampledTexture& t = *s.texture;
  const Floats q = 1 / stq[2];
  const Floats u = wrapped(stq[0] * q, t.repeatU), v = wrapped(stq[1] * q, t.repeatV);
  if (f.fixed || !f.levels) return sampleLevel<size>(t, f.sampling.level, f.levels, all(f.sampling), u, v);
  const Samplings how = samplingsAt(t, f, column - s.centreX, row - s.centreY, z);
  Texels<size> result{};
  for (int level = 0; level < t.levelCount - 1; ++level) {
    const Ints here = how.level == level;
    if (!any(here)) continue;
    const Texels<size> texels = sampleLevel<size>(t, level, true, how, u, v);
    for (int i = 0; i < size; ++i) result.channel[i] = here ? texels.channel[i] : result.channel[i];
  }
  return result;
}

// A texture of one byte a texel is grey, or white with that alpha.
[[gnu::noinline]] inline Texels<4> sampleTexture(const KelvorDrawState& s, const Footprint& f, const Floats (&stq)[3],
                                                 const Floats& column, const Floats& row, const Floats& z) {
  const Floats one = all(1.0f);
  if (s.texture->oneByte) {
    const Floats v = sample<1>(s, f, stq, column, row, z).channel[0];
    return s.textureAlpha ? Texels<4>{{one, one, one, v}} : Texels<4>{{v, v, v, one}};
  }
  Texels<4> c = sample<4>(s, f, stq, column, row, z);
  if (!s.textureAlpha) c.channel[3] = one;
  return c;
}

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
