#include "kelvor/page_tile.h"

#include <gtest/gtest.h>

namespace {

using kelvor::RasterTarget;

// Small tiles in the buffers of a whole page.
TEST(PageTile, TakesPlanesOnlyForWhatIsPainted) {
  constexpr int32_t width = 4000, height = 100;
  std::vector<float> depth(size_t(width) * height, 1.0f);
  kelvor::TilePlanes planes;
  const RasterTarget page{.width = width, .height = height, .depth = depth.data()};
  // The tile begins at (900, 40), and a margin around it is painted as well.
  const RasterTarget t = planes.place(page, {{900, 40, 24, 12}, width, height, {898, 38, 28, 16}});
  EXPECT_EQ(areaOf(t), (kelvor::ClipRect{898, 38, 926, 54}));
  for (const int x : {898, 900, 925}) t.depth[ptrdiff_t(40) * t.width + x] = float(x);
  planes.copyToTile();
  EXPECT_EQ(depth[0], 900);
  EXPECT_EQ(depth[25], 925);
  EXPECT_EQ(depth[26], 1);
  EXPECT_EQ(depth[width], 1);
}

}  // namespace
