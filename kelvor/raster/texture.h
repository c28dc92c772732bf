// Texels of a face: how large a pixel is on the texture, the level that fits, and the filtered texel.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/draw_state.h"

struct ColorBlock;
struct TextureRecord;
struct TextureSampling;

namespace kelvor {

// What sampling reads of a texture. Its record may change while a draw still waits; its texels may not.
struct SampledTexture {
  static constexpr size_t maxLevels = 16;
  // A drawing takes colours of its face, 0xRRGGBB: where nothing is drawn, and perhaps for all that is.
  struct Recolouring {
    bool on = false, oneInk = false, whiteToBlack = false;
    bool asSeen = false;     // the ground is not: colours are mixed by how much of each texel is
    bool fromBytes = false;  // which only say whether something is drawn
    int32_t ground = 0, ink = 0;
    bool operator==(const Recolouring&) const = default;
  };
  struct Level {
    const uint8_t* texels = nullptr;
    const uint8_t *upper = nullptr, *lower = nullptr;  // the first two rows, to read two texels of each at once
    int32_t width = 1, height = 1;
    int32_t lastLeft = -1, lastUpper = -1;  // texels that have one to the right, and one below
    float columns = 1, rows = 1;            // width and height
    bool operator==(const Level&) const = default;
  };
  int32_t storageWidth = 0, storageHeight = 0, levelCount = 0;
  bool fewSamples = false, oneByte = false;
  bool linear = false;  // texels are mixed, and levels
  bool repeatU = false, repeatV = false;
  Vec2f intoPixel;  // of TextureSampling
  Level levels[maxLevels];
  Recolouring recolouring;

  SampledTexture() = default;
  // `alpha`: texels are seen as much as their alpha says.
  SampledTexture(const TextureRecord& texture, const TextureSampling& sampling, bool alpha = false,
                 const ColorBlock* colours = nullptr);
  bool operator==(const SampledTexture& o) const {
    return storageWidth == o.storageWidth && storageHeight == o.storageHeight && levelCount == o.levelCount &&
           fewSamples == o.fewSamples && oneByte == o.oneByte && linear == o.linear && repeatU == o.repeatU &&
           repeatV == o.repeatV && intoPixel == o.intoPixel && recolouring == o.recolouring &&
           std::equal(levels, levels + levelCount, o.levels);
  }
};

constexpr float perByte = 0.003921568859368563f;

// The levels and samples that make up the texel of a pixel.
struct Sampling {
  int level = 0;
  float weight = perByte, nextWeight = 0;  // of the level and of the next smaller one, for bytes
  int count = 1;                           // samples along the step
  float stepU = 0, stepV = 0;
};

// Of one face: how the texture coordinates change on the screen. In perspective the coordinates, counted from those of
// a corner, times the depth do so evenly; then u and v are their values at the centre of the view.
struct Footprint {
  bool fixed = true;  // all pixels take `sampling`
  Sampling sampling;
  float u = 0, dudx = 0, dudy = 0, v = 0, dvdx = 0, dvdy = 0;
  float halfDzdx = 0, halfDzdy = 0;
  float fromU = 0, fromV = 0;  // of that corner
};

// What the corners hold when a footprint is made of them.
enum class CornerKind { Parallel, Projected, Undivided };

// Three or four corners as the face has them. Undivided ones are cut at the sides of the view first.
Footprint footprintOf(const KelvorDrawState& s, const Corner* corners, int n, CornerKind kind);

// The texel at texture coordinates s, t, q for a pixel of that place and depth.
// A texture of one byte a texel is grey, or white with that alpha.
Channels sampleTexture(const KelvorDrawState& s, const Footprint& f, const float* stq, int column, int row,
                       float depth);

}  // namespace kelvor
