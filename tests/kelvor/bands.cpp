// Faces painted on all cores look as if painted one by one.
#include <gtest/gtest.h>

#include <atomic>
#include <random>

#include "kelvor/workers.h"
#include "tests/kelvor/painter.h"

namespace {

TEST(Bands, TheSamePicture) {
  uint8_t texels[8 * 8 * 4];
  std::mt19937 random(23);
  const auto value = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
  for (uint8_t& t : texels) t = uint8_t(random());
  TextureRecord texture;
  texture.width = texture.height = texture.storageWidth = texture.storageHeight = 8;
  texture.bytesPerTexel = 4, texture.levelCount = 1, texture.alphaMode = 1, texture.levels[0] = texels;
  LightRecord light;
  light.hasDirection = 1, light.viewDirection = {0, 0, -1}, std::fill_n(light.colour, 3, 1.0f);
  RenderMaterial material;

  constexpr size_t count = 400;
  for (int kind = 0; kind < 8; ++kind) {
    const bool perspective = kind & 1, textured = kind & 2, lit = kind & 4;
    std::vector<Vec3f> points(3 * count), normals;
    std::vector<Vec2f> uvs;
    std::vector<uint16_t> indices;
    for (size_t i = 0; i < points.size(); ++i) {
      const float x = value(-40, 240), y = value(-40, 190), z = value(-1, 0);
      points[i] = perspective ? Vec3f{value(-3, 3), value(-3, 3), value(-4, 0.5f)} : Vec3f{x, y, z};
      normals.push_back({value(-1, 1), value(-1, 1), 1}), uvs.push_back({value(0, 3), value(0, 3)});
      indices.push_back(uint16_t(i));
    }
    Painter together(200, 150), apart(200, 150);
    for (Painter* p : {&together, &apart}) {
      if (perspective) p->perspective(1, 0.75f, 0.1f, 100);
      if (kind % 3 == 0) p->useFloats();
      p->context.material = &material;
      p->setColor(1, 0.5f, 0, 0.3f), p->kelvor->blendOn();
      if (textured) p->kelvor->setTexture(&texture, 1);
      if (lit) p->kelvor->applyLights(&light);
      p->kelvor->setVertexArrays(points.size(), points.data(), normals.data(), nullptr, uvs.data());
    }
    together.kelvor->drawIndexed(3, indices.size(), indices.data());
    for (size_t i = 0; i < indices.size(); i += 3) apart.kelvor->drawIndexed(3, 3, &indices[i]);
    EXPECT_TRUE(together.word == apart.word) << kind;
    EXPECT_TRUE(together.depth == apart.depth) << kind;
    EXPECT_TRUE(together.colour == apart.colour) << kind;
    EXPECT_TRUE(together.alpha == apart.alpha) << kind;
    EXPECT_GT(together.painted(), 25000u);
  }
}

TEST(Bands, WorkersDoEachJobOnce) {
  kelvor::Workers workers;
  std::vector<std::atomic<int>> done(100);
  for (int round = 0; round < 500; ++round) workers.run(round % 100 + 1, [&](int i) { ++done[size_t(i)]; });
  for (int i = 0; i < 100; ++i) EXPECT_EQ(done[size_t(i)], 5 * (100 - i));
}

}  // namespace
