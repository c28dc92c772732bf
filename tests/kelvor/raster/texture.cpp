#include "kelvor/raster/texture.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "resources/texture.h"

namespace {

using namespace kelvor;

// All texels of a level have one value, ten times its number, but for the first column of level 0, which is 255.
struct Stripes {
  TextureRecord texture;
  TextureSampling sampling;
  std::vector<std::vector<uint8_t>> levels;
  mutable SampledTexture sampled;
  KelvorDrawState state;

  Stripes(int width, int height, size_t levelCount) {
    texture.width = texture.storageWidth = width, texture.height = texture.storageHeight = height;
    texture.bytesPerTexel = 1, texture.levelCount = uint16_t(levelCount);
    for (size_t i = 0; i < levelCount; ++i)
      levels.emplace_back(size_t(texture.levelWidth(i)) * texture.levelHeight(i), uint8_t(10 * i));
    for (int y = 0; y < height; ++y) levels[0][size_t(y) * width] = 255;
    for (size_t i = 0; i < levelCount; ++i) texture.levels[i] = levels[i].data();
    state.texture = &sampled, sampled = SampledTexture(texture, sampling);
    state.depthScale = 1, state.halfWidth = state.halfHeight = state.centreX = state.centreY = 50;
  }
  // The byte at (u, v), for a face on which a pixel covers so many texels along each axis.
  float at(float u, float v, float texelsX = 1, float texelsY = 1) const {
    const float x = 100 * texelsX / float(texture.storageWidth), y = 100 * texelsY / float(texture.storageHeight);
    const Corner corners[] = {
        {0, 0, 1, {0, 0, 1}, {}, {}}, {100, 0, 1, {x, 0, 1}, {}, {}}, {0, 100, 1, {0, y, 1}, {}, {}}};
    const float stq[] = {u, v, 1};
    sampled = SampledTexture(texture, sampling);
    return sampleTexture(state, footprintOf(state, corners, 3, CornerKind::Parallel), stq, 0, 0, 1)[0] * 255;
  }
};

TEST(Texture, RepeatsOrStops) {
  Stripes s(4, 4, 1);
  s.sampling.magnifyLinear = false;
  const float cases[][3] = {{0.1f, 255, 255}, {1, 255, 0},     {1.1f, 255, 0}, {-0.2f, 0, 255},
                            {0.9f, 0, 0},     {NAN, 255, 255}, {1e30f, 255, 0}};
  for (const auto& [u, repeated, stopped] : cases) {
    s.sampling.repeatU = true;
    EXPECT_NEAR(s.at(u, 0), repeated, 1e-3) << u;
    s.sampling.repeatU = false;
    EXPECT_NEAR(s.at(u, 0), stopped, 1e-3) << u;
  }
  s.sampling.repeatU = true;
  EXPECT_NEAR(s.at(0.24999f, 0), 0, 1e-3);  // noise beside the border of two texels
  EXPECT_NEAR(s.at(0.99999f, 0), 255, 1e-3);
  s.sampling.repeatU = false;
  s.sampling.magnifyLinear = true;
  EXPECT_NEAR(s.at(0.125f, 0), 255, 1e-3);    // the middle of the first column
  EXPECT_NEAR(s.at(0.25f, 0), 127.5f, 1e-3);  // half way to the next one
  EXPECT_NEAR(s.at(0.9375f, 0), 0, 1e-3);     // the last column stands alone
  s.sampling.repeatU = true;
  EXPECT_NEAR(s.at(0.9375f, 0), 0.25f * 255, 1e-3);
}

TEST(Texture, LevelsFollowTheFootprint) {
  const Stripes s(64, 64, 7);
  const float cases[][2] = {{0.5f, 0}, {1, 0}, {1.5f, 5}, {2, 10}, {3, 15}, {4, 20}, {16, 40}, {32, 50}, {1000, 60}};
  for (const auto& [texels, byte] : cases) EXPECT_NEAR(s.at(0.5f, 0.5f, texels, texels), byte, 1e-3) << texels;
  // Stretched footprints take several samples of a finer level, up to sixteen.
  EXPECT_NEAR(s.at(0.5f, 0.5f, 1.5f, 6), 5, 1e-3);
  EXPECT_NEAR(s.at(0.5f, 0.5f, 1, 32), 10, 1e-3);
  // Long textures have those of square ones.
  const Stripes wide(256, 16, 9);
  for (const auto& [texels, byte] : {std::pair{1.5f, 5.0f}, {2.0f, 10.0f}, {4.0f, 20.0f}})
    EXPECT_NEAR(wide.at(0.5f, 0.5f, texels, texels), byte, 1e-3) << texels;
  // Without a choice of levels the first one serves.
  const Stripes two(64, 64, 2);
  EXPECT_NEAR(two.at(0.5f, 0.5f, 8, 8), 0, 1e-3);
  // A narrow texture stops where a side is used up.
  const Stripes narrow(4, 64, 7);
  EXPECT_NEAR(narrow.at(0.5f, 0.5f, 32, 32), 20, 1e-3);
}

// All its columns count, wherever the pixel lies.
TEST(Texture, RepeatsWithinAPixel) {
  const Stripes s(16, 16, 5);
  for (const float u : {0.03f, 0.3f, 0.9f}) EXPECT_NEAR(s.at(u, 0.5f, 16, 1), 255 / 16.0f, 1) << u;
}

// A floor seen at a slant: the level changes from pixel to pixel, the same for divided and undivided corners.
TEST(Texture, LevelsInPerspective) {
  const Stripes s(64, 64, 7);
  const auto texel = [&](bool divided, int row) {
    Corner corners[3] = {{-1, 1, 1, {0, 0, 1}, {}, {}}, {1, 1, 1, {1, 0, 1}, {}, {}}, {-1, 1, 100, {0, 50, 1}, {}, {}}};
    if (divided)
      for (Corner& c : corners) c.x = c.x / c.z * 50 + 50, c.y = c.y / c.z * 50 + 50, c.z = 1 / c.z;
    const Footprint f = footprintOf(s.state, corners, 3, divided ? CornerKind::Projected : CornerKind::Undivided);
    const float stq[] = {0.5f, 0.5f, 1};
    return sampleTexture(s.state, f, stq, 50, row, float(row - 50) / 50)[0] * 255;
  };
  EXPECT_LT(texel(true, 98), 1);
  EXPECT_GT(texel(true, 55), 10);
  for (const int row : {55, 60, 70, 98}) EXPECT_NEAR(texel(true, row), texel(false, row), 0.01);
}

// A texel of a drawing and what is seen of it: 0xAARRGGBB.
TEST(Texture, DrawingsTakeTheColoursOfTheirFace) {
  const ColorBlock own{.backgroundColor = 0xFF112233, .foregroundColor = 0xAABBCC};
  ColorBlock oneInk = own, printed = own;
  oneInk.foregroundColor |= 0xFF000000;
  printed.conversionWord = ColorBlock::WhiteToBlack;
  const struct {
    const ColorBlock& colours;
    uint16_t bytes;
    uint32_t texel, seen;
  } cases[] = {
      {own, 1, 0, 0x00112233},
      {own, 1, 255, 0xFFAABBCC},
      {own, 4, 0x00808080, 0x00112233},
      {own, 4, 0xFF808080, 0xFF808080},
      {own, 4, 0xFFFFFFFF, 0xFFFFFFFF},
      {oneInk, 4, 0x80808080, 0x80AABBCC},
      {oneInk, 4, 0, 0x00112233},
      {printed, 4, 0xFFFFFFFF, 0xFF000000},
      {printed, 4, 0xFF808080, 0xFF808080},
  };
  for (const auto& c : cases) {
    uint32_t texel = c.texel;
    TextureRecord drawing;
    drawing.width = drawing.height = drawing.storageWidth = drawing.storageHeight = drawing.levelCount = 1;
    drawing.bytesPerTexel = c.bytes, drawing.levels[0] = reinterpret_cast<uint8_t*>(&texel);
    drawing.colorBlock = c.colours;
    const SampledTexture sampled(drawing, {});
    KelvorDrawState state;
    state.texture = &sampled, state.textureAlpha = true;
    const float stq[] = {0.5f, 0.5f, 1};
    const Channels seen = sampleTexture(state, {}, stq, 0, 0, 1) * 255;
    for (int i = 0; i < 4; ++i)
      EXPECT_NEAR(seen[i], c.seen >> (i == 3 ? 24 : 16 - 8 * i) & 255, 0.01) << std::hex << c.texel;
  }
}

}  // namespace
