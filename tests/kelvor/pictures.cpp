#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "resources/texture.h"
#include "tests/kelvor/painter.h"

namespace {

// A picture that is only moved and scaled takes a way of its own.
TEST(Pictures, ThatAreLevelLookLikeTheirTriangles) {
  std::mt19937 random(11);
  const auto number = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
  for (int round = 0; round < 400; ++round) {
    TextureRecord texture;
    const int width = int(number(1, 40)), height = int(number(1, 40));
    std::vector<uint8_t> texels(size_t(width) * size_t(height) * 4);
    for (uint8_t& t : texels) t = uint8_t(random());
    TextureRecord::Source source;
    source.width = source.storageWidth = width, source.height = source.storageHeight = height;
    source.texels = texels.data();
    ASSERT_TRUE(texture.load(source));
    const TextureSampling sampling{
        .magnifyLinear = bool(random() % 2), .repeatU = bool(random() % 2), .repeatV = bool(random() % 2)};
    const float left = number(-60, 70), top = number(-60, 40), right = left + number(1, 200),
                below = top + number(1, 90);
    const float u = number(-1, 0.5f), v = number(-1, 0.5f), s = u + number(0.1f, 2), t = v + number(0.1f, 2);
    const Vec3f corners[] = {{left, top, -0.5f}, {right, top, -0.5f}, {right, below, -0.5f}, {left, below, -0.5f}};
    const Vec2f places[] = {{u, v}, {s, v}, {s, t}, {u, t}};
    const uint16_t quad[] = {0, 1, 2, 3}, triangles[] = {0, 1, 2, 2, 3, 0};
    Painter whole(96, 48), parts(96, 48);
    for (Painter* p : {&whole, &parts}) {
      p->setColor(1, 1, 1);
      const Vec3f before[] = {{20, 0, -0.2f}, {31, 0, -0.2f}, {31, 48, -0.2f}, {20, 48, -0.2f}};  // hides a part
      p->kelvor->setVertexArrays(4, before), p->kelvor->drawIndexed(4, 4, quad);
      if (round % 3 == 0) p->setColor(0.5f, 0.25f, 1);
      useTexture(*p->kelvor, &texture, 0, sampling);
      p->kelvor->setVertexArrays(4, corners, nullptr, nullptr, places);
      p == &whole ? p->kelvor->drawIndexed(4, 4, quad) : p->kelvor->drawIndexed(3, 6, triangles);
    }
    ASSERT_TRUE(samePicture(whole.picture(), parts.picture(), 1)) << round;
    ASSERT_EQ(whole.depth, parts.depth) << round;
  }
}

}  // namespace
