/*
 * Feeds rings of points to a Triangulator and checks the triangles that come back by number, area
 * and direction. The helper triangulate passes the points with their indices, closes each ring,
 * and looks the returned indices up again to add up the area. Fixed cases cover holes, touching
 * and flat rings, crossings and numbers that are not finite; random stars compare the sum with the
 * area of their rings.
 */
#include "kernel/regions/triangulator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "tests/support/seeds.h"

namespace {

using Ring = std::vector<Vec2f>;

struct Result {
  std::vector<uint32_t> indices;
  double area = 0;  // of all triangles; each is counter-clockwise
  bool covered = false;
};

Result triangulate(const std::vector<Ring>& rings) {
  Triangulator triangulator(0);
  std::vector<Vec2f> points;
  for (const Ring& ring : rings) {
    // The index counts through all rings, so it has to be taken before the point is appended. The
    // triangles then refer straight into points.
    for (const Vec2f p : ring) triangulator.point(p.x, p.y, uint32_t(points.size())), points.push_back(p);
    triangulator.closeRing();
  }
  Result result;
  const size_t count = triangulator.triangulate(result.indices);
  EXPECT_EQ(count, result.indices.size() / 3);
  result.covered = triangulator.covered();
  for (size_t i = 0; i < result.indices.size(); i += 3) {
    const Vec2f a = points[result.indices[i]], b = points[result.indices[i + 1]], c = points[result.indices[i + 2]];
    // The coordinates are widened before they are subtracted, so the check adds no float rounding
    // of its own. It is twice the signed area.
    const double area = (double(b.x) - a.x) * (double(c.y) - a.y) - (double(b.y) - a.y) * (double(c.x) - a.x);
    EXPECT_GE(area, -1e-3) << "a triangle that runs clockwise";
    result.area += area / 2;
  }
  return result;
}

// Signed: a clockwise ring gives a negative area, which lets holes be added like outlines.
double area(const Ring& ring) {
  double sum = 0;
  for (size_t i = 0; i < ring.size(); ++i) {
    const Vec2f a = ring[i], b = ring[(i + 1) % ring.size()];
    sum += double(a.x) * b.y - double(a.y) * b.x;
  }
  return sum / 2;
}

TEST(Triangulator, CoversWhatItsRingsEnclose) {
  const Ring square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}}, hole = {{3, 3}, {3, 6}, {6, 6}, {6, 3}};
  struct Case {
    const char* what;
    std::vector<Ring> rings;
    size_t triangles;
    double area;
  };
  // The square with a hole has 8 corners and needs 8 triangles; the island adds two, and the area
  // is 100 - 9 + 1 = 92. Rings without any area give no triangles but still count as covered.
  const Case cases[] = {
      {"a square", {square}, 2, 100},
      {"its first point repeated", {{{0, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 0}}}, 2, 100},
      {"clockwise", {{{0, 10}, {10, 10}, {10, 0}, {0, 0}}}, 2, 100},
      {"a hole", {square, hole}, 8, 91},
      {"an island in the hole", {square, hole, {{4, 4}, {5, 4}, {5, 5}, {4, 5}}}, 10, 92},
      {"a hole that touches a side and a corner", {square, {{0, 5}, {5, 6}, {10, 10}, {4, 8}}}, 5, 87.5},
      {"a point on the side of another", {square, {{10, 2}, {12, 5}, {10, 8}}}, 5, 106},
      {"a spike", {{{0, 0}, {5, 0}, {5, -4}, {5, 0}, {10, 0}, {10, 10}, {0, 10}}}, 3, 100},
      {"two points", {{{0, 0}, {10, 0}}}, 0, 0},
      {"a line", {{{0, 0}, {10, 0}, {5, 0}}}, 0, 0},
  };
  for (const Case& c : cases) {
    const Result result = triangulate(c.rings);
    EXPECT_EQ(result.indices.size() / 3, c.triangles) << c.what;
    EXPECT_NEAR(result.area, c.area, 1e-5) << c.what;
    EXPECT_TRUE(result.covered) << c.what;
  }
  for (const Ring& crossing : {Ring{{0, 0}, {1, 1}, {1, 0}, {0, 1}}, Ring{{0, 0}, {9, 0}, {9, 9}, {4, -3}},
                               Ring{{0, 0}, {4, 4}, {8, 0}, {8, 3}, {4, -1}, {0, 3}}}) {
    const Result result = triangulate({crossing});
    // A ring that crosses itself is reported and gives no triangles at all, not a part of them.
    EXPECT_FALSE(result.covered);
    EXPECT_TRUE(result.indices.empty());
  }
  EXPECT_TRUE(triangulate({{{0, 0}, {INFINITY, 0}, {1, 1}}}).indices.empty());
  EXPECT_TRUE(triangulate({{{0, 0}, {NAN, 0}, {1, 1}}}).indices.empty());
}

// Star-shaped outlines with holes of the same kind: every corner at its own angle, at any distance.
TEST(Triangulator, CoversRandomOutlines) {
  forEachSeed(200, [](uint32_t seed) {
    std::mt19937 random(seed);
    std::vector<Ring> rings;
    double expected = 0;
    const bool coarse = seed % 3 == 0;  // many corners in one column
    const auto star = [&](Vec2f at, double least, double most, int sign) {
      const size_t n = (sign > 0 ? 8 : 3) + random() % 60;
      std::uniform_real_distribution<double> radius(least, most);
      Ring ring;
      for (size_t i = 0; i < n; ++i) {
        const double angle = sign * 2 * M_PI * double(i) / double(n), r = radius(random);
        const Vec2f p{at.x + float(r * std::cos(angle)), at.y + float(r * std::sin(angle))};
        ring.push_back(coarse && n < 12 ? Vec2f{std::round(p.x), std::round(p.y)} : p);
      }
      expected += area(ring);
      rings.push_back(ring);
    };
    star({0, 0}, 500, 900, 1);
    // The centres are 150 apart and the radii at most 70, so holes stay clear of each other. The
    // farthest reaches about 282 from the middle, well inside the outline. They run clockwise, so
    // expected shrinks by their areas.
    for (int i = 0; i < 9; ++i) star({float(i % 3) * 150 - 150, float(i / 3) * 150 - 150}, 20, 70, -1);
    const Result result = triangulate(rings);
    EXPECT_TRUE(result.covered);
    EXPECT_NEAR(result.area, expected, 1);
  });
}

}  // namespace
