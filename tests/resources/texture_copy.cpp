#include <gtest/gtest.h>

#include <numeric>

#include "resources/texture.h"
#include "tests/support/device.h"

namespace {

class TextureCopy : public testing::Test {
 protected:
  void SetUp() override {
    if (!device) GTEST_SKIP() << "no driver is installed";
  }
  // Every level of the copy holds what memory has.
  void expectCopy(TextureRecord& texture) {
    const gpu::Texture* const copy = texture.copyOn(*device);
    ASSERT_TRUE(copy);
    for (size_t level = 0; level < texture.levelCount; ++level) {
      const int32_t w = texture.levelWidth(level), h = texture.levelHeight(level);
      const size_t bytes = size_t(w) * size_t(h) * texture.bytesPerTexel;
      std::vector<uint8_t> read(bytes);
      ASSERT_TRUE(device->read(const_cast<gpu::Texture&>(*copy), {0, 0, w, h}, read.data(),
                               size_t(w) * texture.bytesPerTexel, {.level = int32_t(level)}));
      for (size_t i = 0; i < bytes; ++i) ASSERT_EQ(read[i], texture.levels[level][i]) << level << " " << i;
    }
  }
  static void load(TextureRecord& texture, uint32_t format, int32_t width, int32_t height) {
    std::vector<uint8_t> texels(size_t(width) * size_t(height) * 4);
    std::iota(texels.begin(), texels.end(), uint8_t(1));
    ASSERT_TRUE(texture.load({.width = width,
                              .height = height,
                              .storageWidth = storageSize(width),
                              .storageHeight = storageSize(height),
                              .alpha = true,
                              .format = format,
                              .texels = texels.data(),
                              .makeLevels = true}));
  }

  gpu::Device* const device = testDevice();
};

TEST_F(TextureCopy, HoldsTheTexelsOfAllLevels) {
  TextureRecord texture;
  for (const auto& [format, width, height] : {std::tuple{1u, 20, 13}, {4u, 64, 2}, {4u, 1, 1}, {1u, 33, 64}}) {
    load(texture, format, width, height);
    expectCopy(texture);
  }
  texture.release();
  EXPECT_EQ(texture.copyOn(*device), nullptr);
}

// What nobody tells of stays behind: so it is not uploaded again.
TEST_F(TextureCopy, TakesOnlyWhatChanged) {
  TextureRecord texture;
  load(texture, 4, 64, 64);
  const gpu::Texture* const copy = texture.copyOn(*device);
  std::fill_n(texture.levels[0], 64 * 64, uint8_t(7));
  texture.noteChange({10, 20, 5, 4}), texture.noteChange({12, 30, 9, 2});
  EXPECT_EQ(texture.copyOn(*device), copy);
  std::vector<uint8_t> read(64 * 64);
  ASSERT_TRUE(device->read(const_cast<gpu::Texture&>(*copy), {0, 0, 64, 64}, read.data(), 64));
  size_t changed = 0;
  for (int y = 0; y < 64; ++y)
    for (int x = 0; x < 64; ++x) {
      const bool inside = x >= 10 && x < 21 && y >= 20 && y < 32;
      const bool taken = read[size_t(64 * y + x)] == 7;
      EXPECT_TRUE(taken || !inside) << x << " " << y;
      changed += taken;
    }
  EXPECT_LT(changed, 11u * 12 + 64);
}

// Draws may wait for it while the texture gets others.
TEST_F(TextureCopy, KeepsTheTexelsOfWhoHoldsIt) {
  TextureRecord texture;
  load(texture, 4, 8, 8);
  ASSERT_TRUE(texture.copyOn(*device));
  const std::shared_ptr<const gpu::Texture> held = texture.keptCopy();
  const std::vector<uint8_t> before(texture.levels[0], texture.levels[0] + 64);
  std::fill_n(texture.levels[0], 64, uint8_t(7)), texture.noteChange({0, 0, 8, 8});
  expectCopy(texture);
  std::vector<uint8_t> read(64);
  ASSERT_TRUE(device->read(const_cast<gpu::Texture&>(*held), {0, 0, 8, 8}, read.data(), 8));
  EXPECT_EQ(read, before);
}

TEST_F(TextureCopy, OutlivesItsDevice) {
  TextureRecord texture;
  load(texture, 1, 8, 8);
  {
    const auto other = gpu::Device::create(gpu::adapters(true).front());
    ASSERT_TRUE(texture.copyOn(*other));
    other->lose(gpu::Loss::Removed);
    texture.noteChange({0, 0, 1, 1});
    EXPECT_EQ(texture.copyOn(*other), nullptr);
  }
  expectCopy(texture);
}

}  // namespace
