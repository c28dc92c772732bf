#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>

#include "tests/kelvor/painter.h"
#include "tests/support/seeds.h"

namespace {

// What is closed and lies before everything shades nothing, turned either way: each of its pixels is counted up as
// often as down, however far the faces reach beyond the window.
TEST(ShadowCounts, OfClosedSolidsCancelOut) {
  forEachSeed(4, [](uint32_t seed) {
    std::minstd_rand random(seed);
    const auto number = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
    const bool perspective = seed & 1;
    Painter s(160, 120);
    std::fill(s.depth.begin(), s.depth.end(), 1e-9f);
    ASSERT_TRUE(s.kelvor->castsShadows());
    if (perspective) s.perspective(1, 0.75f, 1, 1e6f), s.begin();
    for (int i = 0; i < 1000; ++i) {
      const float reach = std::pow(10.0f, number(0, 4));
      Vec3f corners[4];
      for (Vec3f& c : corners) {
        const float far = number(0, 1) < 0.5f ? reach : 1, z = perspective ? -std::pow(10.0f, number(0.1f, 4)) : 0;
        c = perspective ? Vec3f{number(-1, 1) * far * -z, number(-1, 1) * far * -z, z}
                        : Vec3f{80 + number(-80, 80) * far, 60 + number(-60, 60) * far, number(-0.9f, -0.1f)};
      }
      for (const std::array<uint16_t, 12>& faces :
           {std::array<uint16_t, 12>{0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2}, {0, 2, 1, 0, 3, 2, 0, 1, 3, 1, 2, 3}}) {
        s.kelvor->shadowVolumePass();
        s.kelvor->setVertexArrays(4, corners), s.kelvor->drawIndexed(3, faces.size(), faces.data());
        s.kelvor->markLit({});
        EXPECT_EQ(std::count(s.stencil.begin(), s.stencil.end(), 1), 160 * 120) << i << ' ' << reach;
      }
    }
  });
}

TEST(ShadowCounts, OfHundredsOfThingsStillDarken) {
  constexpr Vec3f corners[] = {{0, 0, -0.5f}, {0, 100, -0.5f}, {100, 0, -0.5f}};
  constexpr uint16_t faces[] = {0, 1, 2};
  Painter s(16, 16);
  std::fill(s.depth.begin(), s.depth.end(), 1e-9f);
  ASSERT_TRUE(s.kelvor->castsShadows());
  for (const int things : {1, 254, 256, 700, 0}) {
    s.kelvor->shadowVolumePass();
    for (int i = 0; i < things; ++i) s.kelvor->setVertexArrays(3, corners), s.kelvor->drawIndexed(3, 3, faces);
    s.kelvor->markLit({});
    EXPECT_EQ(std::count(s.stencil.begin(), s.stencil.end(), 1), things ? 0 : 16 * 16) << things;
  }
}

// What darkens anything that is seen is never left out, and what lies behind all is.
TEST(ShadowCounts, KnowWhereShadowsFall) {
  forEachSeed(8, [](uint32_t seed) {
    std::minstd_rand random(seed);
    const auto number = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
    const auto direction = [&] { return normalized(Vec3f{number(-1, 1), number(-1, 1), number(-1, 1)}); };
    const bool perspective = seed & 1, lamp = seed & 2;
    Painter s(90, 70);
    if (perspective) s.perspective(0.9f, 0.7f, 1, 1000), s.begin();
    for (int y = 0; y < 70; ++y)
      for (int x = 0; x < 90; ++x) s.depth[size_t(y * 90 + x)] = (x + y) % 40 < 8 ? Painter::empty : number(0.01f, 1);
    const auto seen = [&](int x, int y) {
      const float depth = s.depth[size_t(y * 90 + x)], away = 1 / depth;
      return perspective ? Vec3f{(float(x) / 50 - 0.9f) * away, (0.7f - float(y) / 50) * away, -away}
                         : Vec3f{float(x), float(y), depth - 1};
    };
    const Vec3f sun = direction(), at = lamp ? direction() * 50.0f : Vec3f{};
    kelvor::ShadowRays rays{{}, at, lamp, 1e-3f};
    for (Vec3f& d : rays.directions) d = direction(), d = !lamp && dot(d, sun) < 0 ? -d : d;
    rays.directions[0] = sun;
    ASSERT_TRUE(s.kelvor->castsShadows());
    s.kelvor->shadowVolumePass();
    kelvor::ShadowCounts& counts = s.kelvor->shadowCounts();
    counts.follow(rays);
    for (int i = 0; i < 500; ++i) {
      const int x = int(number(0, 90)), y = int(number(0, 70));
      if (s.depth[size_t(y * 90 + x)] == Painter::empty) continue;
      const Vec3f p = seen(x, y), aside = direction(), across = direction();
      const Vec3f q = lamp ? at + (p - at) * number(0.1f, 0.9f) : p - sun * number(0.1f, 100);
      const Vec3f caster[] = {q + aside, q - aside * 0.5f + across, q - aside * 0.5f - across};
      EXPECT_TRUE(counts.darkens(caster)) << seed << ' ' << i;
    }
    const Vec3f behind[] = {sun * 1e4f, sun * 2e4f};
    EXPECT_FALSE(counts.darkens(behind)) << seed;
  });
}

}  // namespace
