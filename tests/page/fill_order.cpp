#include "page/fill_order.h"

#include <gtest/gtest.h>

#include "tests/support/exported_path.h"

namespace {

void addArea(FillOrder& fills, uint32_t colour, Vec2f low, Vec2f high, float depth) {
  FillOrder::Source source;
  source.looks.fill = colour;
  fills.add(source, {{{low.x, low.y, depth}, {high.x, low.y, depth}, {high.x, high.y, depth}, {low.x, high.y, depth}}});
}

// What follows once more of this colour.
double areaSentAgain(FillOrder& fills, uint32_t colour) {
  static double area;
  static uint32_t wanted, current;
  area = 0, wanted = colour;
  ExportCallbacks host;
  host.symbology.function = [](uint32_t, uint32_t fill, int32_t, uint32_t, int32_t, int32_t) { current = fill; };
  host.polygons.function = [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
    if (current != wanted) return;
    for (const std::vector<Vec2f>& loop : linesOfPath(count, ops, points))
      for (size_t i = 0; i < loop.size(); ++i) area += cross(loop[i], loop[(i + 1) % loop.size()]) / 2;
  };
  EXPECT_TRUE(fills.sendCovered(host).empty());
  return area;
}

}  // namespace

// Of its triangles, which are smaller than pixels, most are forgotten; then something behind it comes.
TEST(FillOrder, SendsAFineMeshWhole) {
  FillOrder fills;
  for (float y = 0; y < 40; y += 0.25f)
    for (float x = 0; x < 40; x += 0.25f) addArea(fills, 1, {x, y}, {x + 0.25f, y + 0.25f}, 1);
  const size_t all = fills.size();
  fills.dropUnseen();
  EXPECT_LT(fills.size(), all / 4);
  addArea(fills, 2, {-10, -10}, {50, 50}, 0);
  EXPECT_NEAR(areaSentAgain(fills, 1), 40 * 40, 100);
}

// Its border lies where pixels do, and rounding puts it to either side of them.
TEST(FillOrder, SendsAFineMeshUpToItsBorder) {
  for (const float moved : {-0.001f, 0.0f, 0.001f}) {
    FillOrder fills;
    for (float y = 0; y < 40; y += 0.25f)
      for (float x = 0; x < 40; x += 0.25f)
        addArea(fills, 1, {x + moved, y + moved}, {x + moved + 0.25f, y + moved + 0.25f}, 1);
    fills.dropUnseen();
    addArea(fills, 2, {moved, moved}, {40 + moved, 40 + moved}, 0);
    EXPECT_NEAR(areaSentAgain(fills, 1), 40.5 * 40.5, 0.5) << moved;
  }
}

// Its bars cross each other too often for the outline of what is seen between them.
TEST(FillOrder, SendsWhatAGratingLeavesOfAPlate) {
  FillOrder fills;
  constexpr float size = 600, step = 4;
  addArea(fills, 1, {0, 0}, {size, size}, 1);
  for (float at = 0; at < size; at += step)
    addArea(fills, 2, {at, 0}, {at + 2, size}, 2), addArea(fills, 2, {0, at}, {size, at + 2}, 3);
  addArea(fills, 3, {0, 0}, {size, size}, 0);
  EXPECT_NEAR(areaSentAgain(fills, 1), size * size / 4, size * size / 40);
}

// Its sides are then longer than floats tell.
TEST(FillOrder, TakesNarrowFillsWithoutAnEnd) {
  for (const float far : {1e20f, 1e30f, 1e38f, 3e38f}) {
    FillOrder fills;
    FillOrder::Source source;
    source.looks.fill = 2;
    addArea(fills, 1, {0, 0}, {50, 50}, 1);
    fills.add(source, {{{-far, 20, 0}, {far, 20, 0}, {far, 20.5f, 0}}});
    fills.add(source, {{{-far, -far, 0}, {far, far, 0}, {far / 2, far / 2 + 0.3f, 0}}});
    EXPECT_LE(areaSentAgain(fills, 1), 2501) << far;
  }
}

// The page got it first, for the rest of its solid lies behind.
TEST(FillOrder, ShowsTheLastOfTheListInAPlane) {
  for (const float size : {30.0f, 300.0f}) {
    FillOrder fills;
    fills.enter(0, 1), addArea(fills, 1, {0, 0}, {size, size}, 1);
    fills.enter(0, 0), addArea(fills, 2, {0, 0}, {size / 2, size}, 1);
    EXPECT_NEAR(areaSentAgain(fills, 1), size * size / 2, 4 * size);
  }
}

// They reach the middle of no pixel, and yet show where they were sent after what hides them.
TEST(FillOrder, CoversNarrowStripsBehindAHill) {
  struct Strip {
    Vec2f from, to, width;
  };
  for (const auto& [from, to, width] :
       {Strip{{10, 30.2f}, {80, 30.2f}, {0, 0.6f}}, Strip{{30.2f, 80}, {30.2f, 10}, {0.6f, 0}},
        Strip{{10, 20.3f}, {70, 80.3f}, {0, 0.4f}}})
    for (const float depth : {0.0f, 2.0f}) {
      FillOrder fills;
      addArea(fills, 1, {0, 0}, {100, 100}, 1);
      const auto corner = [&](Vec2f p) { return Vec3f{p.x, p.y, depth}; };
      FillOrder::Source source;
      source.looks.fill = 2;
      fills.add(source, {{corner(from), corner(to), corner(to + width), corner(from + width)}});
      const double area = areaSentAgain(fills, 1);
      EXPECT_TRUE(depth < 1 ? area > 60 : area == 0) << from.x << ' ' << depth << ": " << area;
    }
}

// One of the two letters reaches the middle of no pixel. What covers them looks like the area on which they are seen.
TEST(FillOrder, SendsAllLettersOfALabel) {
  FillOrder fills;
  addArea(fills, 2, {0, 0}, {50, 50}, 1);
  FillOrder::Source label;
  label.looks.fill = 1, label.isNarrow = true;
  fills.add(label, {{{10, 10, 2}, {14, 10, 2}, {14, 20, 2}, {10, 20, 2}}});
  fills.add(label, {{{20.2f, 10, 2}, {20.8f, 10, 2}, {20.8f, 20, 2}, {20.2f, 20, 2}}});
  addArea(fills, 2, {0, 0}, {50, 50}, 0);
  EXPECT_NEAR(areaSentAgain(fills, 1), 40 + 6, 0.1);
}

// Strips stand for them, on a slope with hundreds of others right behind it, which come later.
TEST(FillOrder, SendsThousandsOfLettersWithTheirOutlines) {
  constexpr int letters = 4000, slopes = 1000;
  FillOrder fills;
  FillOrder::Source source;
  source.isNarrow = true;
  const auto add = [&](float behind, std::initializer_list<Vec2f> corners) {
    std::vector<Vec3f> points;
    for (const Vec2f& p : corners) points.push_back({p.x, p.y, p.x - behind});
    fills.add(source, points);
  };
  source.looks.fill = 1;
  for (int i = 0; i < letters; ++i) {
    const float x = float(i % 80 * 4), y = float(i / 80 * 4);
    add(0, {{x, y}, {x + 1, y}, {x + 3, y + 3}, {x + 2, y + 3}});
  }
  source.isNarrow = false;
  for (int i = 0; i < slopes; ++i) {
    source.looks.fill = uint32_t(2 + i % 2);
    add(float(2 + i % 7), {{0, 0}, {320, 0}, {320, 200}, {0, 200}});
  }
  static int slanting, upright;  // sides of what follows
  static uint32_t current;
  slanting = upright = 0;
  ExportCallbacks host;
  host.symbology.function = [](uint32_t, uint32_t fill, int32_t, uint32_t, int32_t, int32_t) { current = fill; };
  host.polygons.function = [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
    for (const std::vector<Vec2f>& loop : linesOfPath(count, ops, points))
      for (size_t i = 0; i < loop.size() && current == 1; ++i) {
        const Vec2f side = loop[(i + 1) % loop.size()] - loop[i];
        slanting += side.x != 0 && side.y != 0, upright += side.x == 0 && side.y != 0;
      }
  };
  fills.sendCovered(host);
  EXPECT_GE(slanting, 2 * letters);
  EXPECT_EQ(upright, 0);
}
