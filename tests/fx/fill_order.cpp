#include "fx/fill_order.h"

#include <gtest/gtest.h>

#include "tests/support/exported_path.h"

// Of its triangles, which are smaller than pixels, most are forgotten; then something behind it comes.
TEST(FillOrder, SendsAFineMeshWhole) {
  FillOrder fills;
  const auto addSquare = [&](uint32_t colour, float x, float y, float size, float depth) {
    FillOrder::Source source;
    source.looks.fill = colour;
    fills.add(source, {{{x, y, depth}, {x + size, y, depth}, {x + size, y + size, depth}, {x, y + size, depth}}});
  };
  for (float y = 0; y < 40; y += 0.25f)
    for (float x = 0; x < 40; x += 0.25f) addSquare(1, x, y, 0.25f, 1);
  const size_t all = fills.size();
  fills.dropUnseen();
  EXPECT_LT(fills.size(), all / 4);
  addSquare(2, -10, -10, 60, 0);

  static double area;
  area = 0;
  ExportCallbacks host;
  host.polygons.function = [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
    for (const std::vector<Vec2f>& loop : linesOfPath(count, ops, points))
      for (size_t i = 0; i < loop.size(); ++i) area += cross(loop[i], loop[(i + 1) % loop.size()]) / 2;
  };
  EXPECT_TRUE(fills.sendCovered(host).empty());
  EXPECT_NEAR(area, 40 * 40, 100);
}
