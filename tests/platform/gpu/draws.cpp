#include "tests/platform/gpu/fixture.h"

namespace gpu {
namespace {

constexpr std::array<float, 4> red{1, 0, 0, 1};

TEST_F(GpuTest, AFanPaintsEveryPixelOnce) {
  std::vector<Corner> fan;
  const std::array<std::array<float, 2>, 9> rim{
      {{-1, -1}, {-1, 0.3f}, {-1, 1}, {0.1f, 1}, {1, 1}, {1, -0.2f}, {1, -1}, {-0.4f, -1}, {-1, -1}}};
  for (size_t i = 0; i + 1 < rim.size(); ++i)
    for (const auto& [x, y] : {std::array<float, 2>{0.13f, -0.21f}, rim[i], rim[i + 1]})
      fan.push_back({x, y, 0.5f, {0.2f, 0, 0, 0}});
  Draw draw = shape(fan);
  draw.blend = Blend::Add;
  EXPECT_TRUE(device->draw(draw));
  EXPECT_EQ(pixels(*colour), std::vector<uint32_t>(size * size, 51));
}

}  // namespace
}  // namespace gpu
