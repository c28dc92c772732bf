// A plain painter that asks for features at run time, to check every routine of the tables against.
#pragma once

#include <algorithm>
#include <cmath>

#include "kelvor/raster/fill.h"
#include "kelvor/raster/line.h"
#include "kelvor/raster/point.h"

struct Reference {
  const kelvor::KelvorDrawState& s;
  kelvor::Features f;

  // `isDeep`: whether enough of the pixel is covered for it to take the depth.
  // `goesUnder`: what covers little of the pixel does not hide it.
  void pixel(size_t at, float z, float weight, const kelvor::Fragment& p, bool isDeep = true,
             bool goesUnder = false) const {
    using namespace kelvor;
    const RasterTarget& t = s.target;
    const uint8_t mark = f.stencil != Stencil::None ? t.stencil[at] : 0;
    if (f.stencil != Stencil::None && (mark & s.testMask) != s.testRef) return;
    const bool inRange = z <= 1 && z >= s.farthest, isNearest = inRange && z + s.depthTestOffset >= t.depth[at];
    const uint32_t alpha = f.target == Target::Word ? t.word[at] >> 24 : 0;
    const bool seen = isNearest || (goesUnder && inRange && alpha > 0 && alpha < 128);
    const bool cutOut = f.texel != Texel::None && !(p.texel[3] * s.alphaTestScale > s.alphaTestRef);
    if (!cutOut) {
      if (weighs(f.texel)) isDeep = p.texel[3] >= s.leastDeep;
      if (isNearest && f.depthWrite && isDeep) t.depth[at] = z + s.depthOffset;
      if (f.target == Target::Word && seen) t.word[at] = word(t.word[at], p, weight);
      if (f.target == Target::Float && seen) {
        float old[4] = {t.colour[3 * at], t.colour[3 * at + 1], t.colour[3 * at + 2], t.alpha ? t.alpha[at] : 0}, c[4];
        colour(old, p, weight, 1, c);
        std::copy(c, c + 3, t.colour + 3 * at);
        if (t.alpha) t.alpha[at] = c[3] > 0 ? std::min(c[3], 1.0f) : 0;
      }
    }
    if (f.stencil == Stencil::Mark)
      t.stencil[at] = !seen ? (mark & ~s.failClear) | s.failSet : cutOut ? mark : (mark & ~s.passClear) | s.passSet;
  }

  template <class Plane>
  void face(const kelvor::Shape& shape) {
    using namespace kelvor;
    const Plane plane{s};
    const auto mixed = [&](const Corner& a, const Corner& b, const Place& p) {
      Corner c{between(a.x, b.x, p.t), 0, p.z, {}, {}, {}};
      float most = 0;
      for (int i = 0; i < 3; ++i) most = std::max(most, std::abs(a.diffuse[i] - b.diffuse[i]));
      const bool plain = f.texel == Texel::None && f.target != Target::Float;
      const bool isAlike = most * (255 * std::abs(a.z - b.z)) <= 2 * std::min(a.z, b.z);
      const float share = plain && isAlike ? p.t : p.inSpace;
      for (int i = 0; i < 3; ++i) {
        c.texture[i] = between(a.texture[i], b.texture[i], p.inSpace);
        c.diffuse[i] = between(a.diffuse[i], b.diffuse[i], share);
        c.specular[i] = between(a.specular[i], b.specular[i], share);
      }
      return c;
    };
    for (int y = s.clip.top; y < s.clip.bottom; ++y)
      for (int i = 0; i < shape.bands; ++i) {
        const Band& band = shape.band[i];
        if (y < band.top || y >= band.end) continue;
        const Corner &a = shape.corner[band.left.from], &b = shape.corner[band.left.to];
        const Corner &c = shape.corner[band.right.from], &d = shape.corner[band.right.to];
        const Corner left = mixed(a, b, plane.down(a, b, y, plane.factor(a, b))),
                     right = mixed(c, d, plane.down(c, d, y, plane.factor(c, d)));
        const int from = columnOf(plane, a, b, y, left), to = columnOf(plane, c, d, y, right);
        for (int x = from; x < to; ++x) {
          const Corner here = mixed(left, right, plane.across(left, right, x));
          Fragment p;
          std::copy_n(here.diffuse, 3, p.diffuse);
          if (f.texel == Texel::Image) std::copy_n(here.specular, 3, p.specular);
          if (f.texel == Texel::Image) p.texel = sampleTexture(s, shape.footprint, here.texture, x, y, here.z);
          if (weighs(f.texel)) p.texel[3] = covered(here.texture[0], here.texture[1]);
          pixel(size_t(y) * s.target.width + x, here.z, 1, p);
        }
      }
  }

  // `w` is the segment in the whole view, of which the clip rectangle shows a part.
  void line(const kelvor::Corner& a, const kelvor::Corner& b, kelvor::Steps w) const {
    const auto paint = [&](int at, float z, const kelvor::Fragment& p, float weight = 1, bool isDeep = true,
                           bool isSoft = false) {
      const int x = at % s.target.width, y = at / s.target.width;
      if (x >= s.clip.left && x < s.clip.right && y >= s.clip.top && y < s.clip.bottom)
        pixel(size_t(at), z, weight, p, isDeep, isSoft);
    };
    for (int i = w.begin; i < w.end; ++i, w.at += w.along) {
      const float t = float(i) * w.dt + w.t, z = i * w.dz + w.z;
      kelvor::Fragment p;
      for (int k = 0; k < 3; ++k) p.diffuse[k] = t * (b.diffuse[k] - a.diffuse[k]) + a.diffuse[k];
      const bool on = w.pattern.nextPixel();
      if (w.smooth) {
        const float m = i * w.dm + w.m, low = std::floor(m), up = m - low;
        for (const int side : {0, 1})
          if (on && low + side >= w.low && low + side < w.high)
            paint(w.at + (int(low) + side) * w.across, z, p, s.ramp[int((side ? up : 1 - up) * 255)],
                  side ? up > 0.5f : up <= 0.5f, true);
        continue;
      }
      if (on) paint(w.at, z, p);
      if ((w.error += w.slope) >= w.full) w.error -= w.full, w.at += w.across;
    }
  }

 private:
  static int channel(float v) {  // halves up, never negative
    return v > 0 ? int(std::floor(std::min(double(v), 8388607.0) + 0.5)) : 0;
  }
  float covered(float u, float v) const {
    float c = 1;
    if (s.pattern) {
      const int at = int(std::floor(u * 256)) & 255;
      const auto on = [&](int bit) { return int(s.pattern >> (31 - bit % 32) & 1); };
      c = s.patternSteps[16 * on(at / 8) + 8 * on(at / 8 + 1) + at % 8];
    }
    if (!s.smoothed) return c;
    const float inside = std::min(v, 1 - v) * (s.lineWidth * 255);  // each side takes a pixel
    return c * s.ramp[std::clamp(int(inside), 0, 255)];
  }
  // The new colour, red, green, blue and alpha, where 1 stands for `unit`.
  void colour(const float* old, const kelvor::Fragment& p, float weight, float unit, float* out) const {
    using namespace kelvor;
    const auto four = [](const Rgba& c, float* to) { to[0] = c.r, to[1] = c.g, to[2] = c.b, to[3] = c.a; };
    float S[4], D[4], F[4];
    const Channels& texel = p.texel;
    four(s.sourceTerms, S), four(s.destFactors, D), four(s.colourFactors, F);
    const bool textured = f.texel != Texel::None && f.texel != Texel::Gap, vertex = f.colour == Colour::Vertex;
    const float a = texel[3], rest = s.weight - a * s.alphaWeight;
    const bool floats = f.target == Target::Float;
    float passing = 0;
    for (int i = 0; i < 4; ++i) {
      const float v = i < 3 ? (textured ? texel[i] * p.diffuse[i] : p.diffuse[i]) + p.specular[i] : 1;
      float mul = D[i], add = S[i];
      if (f.colour == Colour::Array) {
        mul = s.multiplyPass ? v : s.destFactor;
        add = !f.blend ? v * unit : s.multiplyPass ? 0 : v * s.sourceFactor * unit;
      } else if (textured) {
        mul = i < 3 ? texel[i] * F[i] + rest : rest;
        if (i == 3)
          add = floats && !f.blend ? S[i] : S[i] * a;
        else if (vertex)
          add = v * (f.blend ? s.sourceFactor * a * unit : unit);
        else
          add = f.blend ? S[i] * a * texel[i] : S[i] * texel[i];
      } else if (vertex && i < 3) {
        mul = s.multiplyPass ? v : D[i], add = v * (f.blend ? s.sourceScale : unit);
      } else if (vertex && s.multiplyPass) {
        mul = 1;
      }
      if (floats && f.blend && s.multiplyPass && i == 3) mul = passing * (1 / 3.0f), add = 1 - mul;
      passing += mul;
      out[i] = f.blend ? old[i] * mul + add : add;
      if (f.soft && weight != 1) out[i] = out[i] * weight + (1 - weight) * old[i];
    }
  }
  uint32_t word(uint32_t old, const kelvor::Fragment& p, float weight) const {
    const bool plain = f.texel == kelvor::Texel::None && !f.blend;
    if (plain && f.colour == kelvor::Colour::Flat && !f.soft) return s.packedColour;
    const float from[] = {float(old >> 16 & 255), float(old >> 8 & 255), float(old & 255), float(old >> 24)};
    float c[4];
    colour(from, p, weight, 255, c);
    uint32_t alpha = std::min<uint32_t>(uint32_t(channel(c[3])), 255);
    if (f.blend && s.multiplyPass) alpha = old >> 24;
    if (plain && f.colour == kelvor::Colour::Vertex) alpha = s.packedColour >> 24;
    uint32_t rgb[3];
    for (int i = 0; i < 3; ++i) rgb[i] = uint32_t(channel(c[i]));
    const uint32_t most = std::max({rgb[0], rgb[1], rgb[2], 255u});
    for (uint32_t& v : rgb) v = v * 255 / most;
    return alpha << 24 | rgb[0] << 16 | rgb[1] << 8 | rgb[2];
  }
};
