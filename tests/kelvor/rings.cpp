// Surfaces between rings of points.
#include <gtest/gtest.h>

#include "tests/kelvor/painter.h"

namespace {

struct RingPainter : Painter {
  RingPainter() : Painter(64, 64) {
    kelvor->blendOn();
    setColor(0, 0, 0, 0.5f);
  }
  // A ring of n segments in a set of `total` vertices.
  void ring(size_t total, size_t start, int n, float radius) {
    kelvor->setMesh(
        {.total = total, .start = start, .ring = {{32, 32, -0.5f}, {radius, 0, 0}, {0, radius, 0}, size_t(n)}});
  }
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
    p.ring(size_t(outer + inner + 2), 0, outer, 30), p.ring(0, size_t(outer) + 1, inner, 4);
    const int32_t counts[] = {outer, inner}, tooMany[] = {outer, inner + 1}, negative[] = {outer, -1};
    p.kelvor->drawStitchedRows(2, tooMany), p.kelvor->drawStitchedRows(2, negative),
        p.kelvor->drawStitchedRows(1, counts);
    EXPECT_EQ(p.painted(), 0u);
    p.kelvor->drawStitchedRows(2, counts);
    p.kelvor->drawPolygonFan(size_t(outer) + 1, size_t(inner) + 1, {32, 32, -0.5f}, {1, 0, 0}, {0, 1, 0});
    p.expectWhole(1000);
  }
}

TEST(Rings, AConeEndsInAPoint) {
  RingPainter p;
  p.ring(26, 0, 12, 30);
  p.kelvor->offsetVertexRange(13, 13, {{32, 32, -0.5f}, {}, {}}, 0);
  p.kelvor->drawQuadStrip();
  p.expectWhole(2500);
}

}  // namespace
