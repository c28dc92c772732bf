// Surfaces between rings of points.
#include <gtest/gtest.h>

#include "tests/kelvor/painter.h"

namespace {

struct RingPainter : Painter {
  RingPainter() : Painter(64, 64) {
    kelvor->look().blends = true;
    setColor(0, 0, 0, 0.5f);
  }
  static Ring ring(int n, float radius) { return {{32, 32, -0.5f}, {radius, 0, 0}, {0, radius, 0}, size_t(n)}; }
  // All pixels of a convex shape are painted once.
  void expectWhole(size_t least) const {
    size_t count = 0;
    for (int y = 0; y < height; ++y) {
      int changes = 0;
      for (int x = 1; x < width; ++x) {
        const uint32_t grey = at(x, y) & 255;
        EXPECT_TRUE(grey == 255 || grey == 128) << x << ' ' << y << ": " << grey;
        changes += grey != (at(x - 1, y) & 255), count += grey == 128;
      }
      EXPECT_LE(changes, 2) << y;
    }
    EXPECT_GT(count, least);
  }
};

TEST(Rings, RowsOfDifferentLengthsJoin) {
  for (const auto& [outer, inner] : {std::pair{8, 3}, {3, 3}, {5, 40}, {40, 5}}) {
    RingPainter p;
    const Ring rings[] = {p.ring(outer, 30), p.ring(inner, 4)};
    RingStack stack;
    stack.rings = {rings, 1};
    p.kelvor->drawSolid(stack);
    EXPECT_EQ(p.painted(), 0u);
    stack.rings = rings, stack.caps[1] = true;
    p.kelvor->drawSolid(stack);
    p.expectWhole(1000);
  }
}

TEST(Rings, AConeEndsInAPoint) {
  RingPainter p;
  ConeSet cone;
  cone.rings[0] = p.ring(12, 30), cone.rings[1].centre = cone.rings[0].centre;
  p.kelvor->drawSolid(cone);
  p.expectWhole(2500);
}

}  // namespace
