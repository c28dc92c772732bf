// Where the characters of a string stand on the raster, and which of them look alike.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "draw/glyph_run.h"
#include "kelvor/project.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

// From a glyph's units to pixels, of which x reaches from x to x + 1.
struct GlyphPlace {
  // Each has x, y and what they are divided by in perspective.
  Vec3f alongX, alongY, origin;
  bool divided = false;

  Vec2f operator()(Vec2f p) const {
    const float x = alongX.x * p.x + alongY.x * p.y + origin.x, y = alongX.y * p.x + alongY.y * p.y + origin.y;
    if (!divided) return {x, y};
    const float w = alongX.z * p.x + alongY.z * p.y + origin.z;
    return {x / w, y / w};
  }
  // The pixels that it can touch; none when it has no place.
  ClipRect box(const GlyphShape& shape) const;
};

// A small character of a parallel view, at one size and direction and a quarter of a pixel: all that have the same key
// cover the same parts of their pixels.
struct GlyphKey {
  static constexpr int phaseBits = 2, phases = 1 << phaseBits;  // in a pixel, each way
  static constexpr float steps = 64;                            // likewise, in which directions are told apart

  uint32_t glyph = 0;  // its id; 0: none looks like it
  uint8_t phaseX = 0, phaseY = 0;
  alignas(8) std::array<int16_t, 4> frame{};  // x and y along both directions, in steps: copied as a word

  GlyphPlace place() const;
  bool operator==(const GlyphKey& k) const {
    return glyph == k.glyph && phaseX == k.phaseX && phaseY == k.phaseY &&
           std::bit_cast<uint64_t>(frame) == std::bit_cast<uint64_t>(k.frame);
  }
  size_t hash() const {
    const uint64_t which = uint64_t(glyph) << 8 | uint64_t(phaseY) << 4 | phaseX;
    uint64_t h = (which * 0x9E3779B97F4A7C15 ^ std::bit_cast<uint64_t>(frame)) * 0xD6E8FEB86659FD93;
    h = (h ^ h >> 32) * 0xD6E8FEB86659FD93;
    return size_t(h ^ h >> 32);
  }
};

struct PlacedGlyph {
  const GlyphShape* shape;
  GlyphKey key;
  float pixels;         // that a unit takes, about
  int column, row;      // the pixel from which on its place is counted
  GlyphPlace ownPlace;  // when the key has no glyph
  float z, dzdx, dzdy;  // the depth in the middle of that pixel, and from pixel to pixel

  GlyphPlace place() const { return key.glyph ? key.place() : ownPlace; }
};

class GlyphPlaces {
 public:
  // Both are used until the next call.
  void begin(const Projection& projection, const GlyphRun& run);
  // False when nothing of a character shows on a raster.
  bool find(size_t i, PlacedGlyph& out);
  // The middle of a line, which lies before the eye; its ends stay until the next call. That of one that has left its
  // depths is as near as those.
  LineMiddle onRaster(LineMiddle middle, const PlacedGlyph* left);

 private:
  void clip(std::span<const Vec3f> points);
  void useFrame(size_t k);
  bool findParallel(size_t i, PlacedGlyph& out) const;
  bool findInPerspective(const Vec3f& at, PlacedGlyph& out) const;

  const Projection* projection_ = nullptr;
  const GlyphRun* run_ = nullptr;
  std::vector<Vec3f> places_;
  std::vector<uint8_t> clipCodes_;
  Vec3f x_, y_;  // of the characters at hand
  // In a parallel view.
  float pixels_ = 0, dzdx_ = 0, dzdy_ = 0;
  std::array<int16_t, 4> frame_{};
  bool seen_ = false, small_ = false;
};

}  // namespace kelvor
