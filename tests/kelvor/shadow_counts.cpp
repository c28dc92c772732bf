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
        s.kelvor->setupStencil(255, 1), s.kelvor->shadowVolumePass();
        s.kelvor->setVertexArrays(4, corners), s.kelvor->drawIndexed(3, faces.size(), faces.data());
        s.kelvor->endStencil(255), s.kelvor->markLit({});
        EXPECT_EQ(std::count(s.stencil.begin(), s.stencil.end(), 1), 160 * 120) << i << ' ' << reach;
      }
    }
  });
}

}  // namespace
