// Textures: formats, storage, levels, resampling, redefinition, binding.
#include "resources/texture.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "rendara/resources.h"
#include "resources/texels.h"
#include "tests/support/seeds.h"

namespace {

std::vector<int> bytesOf(const TextureRecord& texture, size_t level, size_t count) {
  return {texture.levels[level], texture.levels[level] + count};
}

TEST(Textures, FormatsAreStoredInOneOrder) {
  const uint8_t texels[] = {10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120, 130, 140, 150, 160};
  const struct {
    uint32_t format;
    uint16_t modeOff, modeOn, iconMode;
    std::vector<int> first, level1;  // of 2 x 2 texels
  } cases[] = {
      {0, 0, 2, 1, {30, 20, 10, 40}, {90, 80, 70, 100}},
      {1, 0, 2, 1, {10, 20, 30, 40}, {70, 80, 90, 100}},
      {2, 0, 0, 0, {30, 20, 10, 255}, {75, 65, 55, 255}},
      {3, 0, 0, 0, {10, 20, 30, 255}, {55, 65, 75, 255}},
      {4, 0, 0, 0, {10}, {25}},
      {5, 2, 2, 2, {10}, {25}},
      {6, 0, 1, 1, {30, 20, 10, 40}, {90, 80, 70, 100}},
      {7, 0, 1, 1, {10, 20, 30, 40}, {70, 80, 90, 100}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.format);
    rd_defineTexture(1, "name", 2, 2, 0, c.format, texels);
    const TextureRecord& texture = *findTexture(1);
    EXPECT_EQ(texture.alphaMode, c.modeOff);
    EXPECT_EQ(texture.levelCount, 2);
    EXPECT_EQ(bytesOf(texture, 0, c.first.size()), c.first);
    EXPECT_EQ(bytesOf(texture, 1, c.level1.size()), c.level1);
    rd_defineTexture(1, "name", 2, 2, 1, c.format, texels);
    EXPECT_EQ(texture.alphaMode, c.modeOn);
    rd_defineIcon(1, nullptr, 2, 2, 1, c.format, texels);
    EXPECT_EQ(texture.alphaMode, c.iconMode);
    EXPECT_EQ(texture.levelCount, 1);
  }
  // Refused: nothing changes.
  rd_defineTexture(1, "name", 4, 4, 0, 8, texels);
  rd_defineTile(1, "name", 4, 0, 0, 1, texels);
  rd_defineIcon(100, "name", -1, 4, 0, 1, texels);
  EXPECT_EQ(findTexture(1)->width, 2);
  EXPECT_FALSE(rd_haveTexture(100));
}

TEST(Textures, StorageHasPowersOfTwo) {
  const struct {
    int width, height, textureWidth, textureHeight, tileWidth, tileHeight;
  } cases[] = {{300, 200, 256, 256, 512, 256},
               {90, 100, 64, 128, 128, 128},
               {5000, 10, 2048, 8, 2048, 16},
               {3, 1, 4, 1, 4, 1},
               {2048, 1, 2048, 1, 2048, 1}};
  for (const auto& c : cases) {
    std::vector<uint8_t> texels(size_t(c.width) * size_t(c.height));
    for (size_t i = 0; i < texels.size(); ++i) texels[i] = uint8_t(i % size_t(c.width));
    rd_defineTexture(1, nullptr, c.width, c.height, 0, 4, texels.data());
    rd_defineTile(2, nullptr, c.width, c.height, 0, 4, texels.data());
    const TextureRecord &texture = *findTexture(1), &tile = *findTexture(2);
    EXPECT_EQ(texture.storageWidth, c.textureWidth);
    EXPECT_EQ(texture.storageHeight, c.textureHeight);
    EXPECT_EQ(texture.width, c.textureWidth);
    EXPECT_EQ(tile.storageWidth, c.tileWidth);
    EXPECT_EQ(tile.storageHeight, c.tileHeight);
    EXPECT_EQ(tile.width, std::min(c.width, 2048));
    const uint8_t* row = tile.levels[0] + size_t(c.tileWidth) * size_t(c.tileHeight - 1);
    if (c.width < 2048) { EXPECT_EQ(row[c.tileWidth - 1], uint8_t(c.width - 1)) << "the last texel is repeated"; }
  }
  EXPECT_EQ(findTexture(1)->levelCount, 12);
}

TEST(Textures, ResamplingTakesTheMeanOfWhatATexelCovers) {
  const TexelFormat rgba{4, 4, true, 0, 2}, grey{1, 1, false, 0, 0};
  const uint8_t ramp[] = {0, 100, 200};
  uint8_t two[2];
  resampleTexels(grey, {ramp, 3, 3, 1}, false, two, 2, 1, 2);
  EXPECT_EQ(two[0], 33);  // 0 and half of 100
  EXPECT_EQ(two[1], 167);
  // An opaque red texel beside an invisible green one.
  const uint8_t pair[] = {200, 0, 0, 255, 0, 200, 0, 0};
  uint8_t one[4];
  resampleTexels(rgba, {pair, 8, 2, 1}, true, one, 1, 1, 1);
  EXPECT_EQ(std::vector<int>(one, one + 4), (std::vector<int>{0, 0, 200, 128}));
  resampleTexels(rgba, {pair, 8, 2, 1}, false, one, 1, 1, 1);
  EXPECT_EQ(std::vector<int>(one, one + 4), (std::vector<int>{0, 100, 100, 128}));
}

TEST(Textures, LevelsJoinTexels) {
  const uint8_t block[] = {0, 0, 255, 255, 9, 9, 9, 0, 9, 9, 9, 0, 7, 8, 9, 0};
  uint8_t joined[4];
  const auto join = [&](TexelJoin how, int width, int height, uint32_t key = 0) {
    joinTexels(how, block, width, height, joined, key);
    return std::vector<int>(joined, joined + 4);
  };
  EXPECT_EQ(join(TexelJoin::AlphaWeighted, 2, 2), (std::vector<int>{0, 0, 255, 63}));
  EXPECT_EQ(join(TexelJoin::Plain, 1, 2), (std::vector<int>{4, 4, 132, 127}));
  EXPECT_EQ(join(TexelJoin::KeyColour, 2, 2, 0x00090807), (std::vector<int>{7, 8, 9, 0}));
  EXPECT_EQ(join(TexelJoin::KeyColour, 2, 2, 1), (std::vector<int>{9, 9, 9, 0}));
}

// Else the soft border of what is cut out would be as dark as the nothing around it.
TEST(Textures, WhatShowsNothingHasTheColoursBesideIt) {
  uint32_t texels[8 * 8] = {};
  texels[0] = 0xFF3060C0;
  TextureRecord texture;
  texture.kind = TextureKind::Texture;
  ASSERT_TRUE(texture.load({.width = 8,
                            .height = 8,
                            .storageWidth = 8,
                            .storageHeight = 8,
                            .alpha = true,
                            .format = 1,
                            .texels = texels,
                            .makeLevels = true}));
  for (size_t level = 0; level < 2; ++level) {
    uint32_t beside;
    std::memcpy(&beside, texture.levels[level] + 4, 4);
    EXPECT_EQ(beside, 0x3060C0u) << level;
  }
}

TEST(Textures, AnIdKeepsItsRecord) {
  const uint32_t texels[16] = {1, 2, 3, 4};
  rd_setRenderTexture(1, 7, 0, nullptr, 0, 0);
  TextureRecord* texture = findTexture(7);
  EXPECT_FALSE(rd_haveTexture(7));
  rd_defineTexture(7, nullptr, 2, 2, 0, 1, texels);
  rd_defineTexture(7, nullptr, 4, 4, 0, 1, texels);
  EXPECT_EQ(findTexture(7), texture);
  EXPECT_EQ(texture->storageWidth, 4);
  rd_deleteTexture(7);
  EXPECT_FALSE(rd_haveTexture(7));
  EXPECT_EQ(texture->levels[0], nullptr);
  rd_defineTile(7, nullptr, 1, 2, 0, 1, texels);
  EXPECT_TRUE(findTexture(7) == texture && rd_haveTexture(7));
}

// Sources are exactly as long as the host must make them: the sanitizer sees every byte too many.
TEST(Textures, FuzzLoading) {
  forEachSeed(20, [](uint32_t seed) {
    std::mt19937 random(seed);
    const auto below = [&](uint32_t n) { return int32_t(random() % n); };
    const int bytes[] = {4, 4, 3, 3, 1, 1, 4, 4};
    for (int step = 0; step < 100; ++step) {
      const uint32_t format = below(500) ? uint32_t(below(8)) : 8;
      const int32_t width = below(20) ? below(70) - 1 : 1 + below(5000), height = below(70) - 1;
      const int32_t rowBytes = std::max(width, 0) * (format < 8 ? bytes[format] : 4) + below(3);
      std::vector<uint8_t> texels(size_t(rowBytes) * size_t(std::max(height, 0)));
      for (uint8_t& byte : texels) byte = uint8_t(random());
      const void* source = below(10) ? texels.data() : nullptr;
      const uint32_t id = uint32_t(below(4));
      switch (below(4)) {
        case 0:
          rd_defineTexture(id, "t", width, height, below(2), format, source);
          break;
        case 1:
          rd_defineTileSection(id, "t", rowBytes, width, height, below(2), format, source);
          break;
        case 2:
          rd_defineIcon(id, "t", width, height, below(2), format, source);
          break;
        default:
          rd_deleteTexture(id);
      }
      if (const TextureRecord* texture = findTexture(id); texture && texture->levelCount) {
        const size_t last = texture->levelCount - size_t(1);
        volatile uint8_t end = texture->levels[last][size_t(texture->levelWidth(last)) *
                                                         size_t(texture->levelHeight(last)) * texture->bytesPerTexel -
                                                     1];
        (void)end;
      }
    }
  });
}

TEST(Textures, FuzzRunLengths) {
  forEachSeed(20, [](uint32_t seed) {
    std::mt19937 random(seed);
    const auto below = [&](uint32_t n) { return int32_t(random() % n); };
    for (int step = 0; step < 100; ++step) {
      const int32_t width = 1 + below(40);
      std::vector<uint16_t> runs(size_t(2 * width + 3));
      for (uint16_t& run : runs) run = uint16_t(below(3) ? 0 : below(20));
      std::vector<uint32_t> row(size_t(width), 3);
      const auto* start = reinterpret_cast<const uint8_t*>(runs.data());
      const uint8_t* next = expandRuns(start, {1, 2}, row.data(), width);
      int32_t covered = 0;
      for (size_t i = 0; i + 1 < runs.size(); ++i) covered += runs[i];
      EXPECT_EQ(next != nullptr, covered >= width);
      if (next) {
        EXPECT_EQ((next - start) / 2 % 2, 1);
        EXPECT_EQ(std::count(row.begin(), row.end(), 3), 0);
      }
    }
  });
}

}  // namespace
