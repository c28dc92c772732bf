#include <gtest/gtest.h>

#include "tests/kernel/regions/outlines.h"
#include "tests/support/seeds.h"

namespace {

float lengthOf(const ContourList& list) {
  float sum = 0;
  for (const ContourRecord& piece : list)
    for (int i = 1; i <= 100; ++i) {
      if (piece.isCurve())
        sum += length(piece.segment().pointAt(float(i) / 100) - piece.segment().pointAt(float(i - 1) / 100));
      else if (uint32_t(i) < piece.count)
        sum += length(piece.points[i] - piece.points[i - 1]);
    }
  return sum;
}

TEST(Clip, BothSidesTogetherAreTheWhole) {
  forEachSeed(100, [](uint32_t seed) {
    std::mt19937 random(seed);
    RegionTessellator contours;
    contours.setPlane({});
    for (size_t loops = 1 + random() % 3; loops--;) addRandomLoop(contours, random, 1000);
    const double angle = std::uniform_real_distribution<double>(0, 7)(random);
    const Vec3f normal{float(std::cos(angle)), float(std::sin(angle)), 0};
    const float offset = dot(normal, {500, 500, 0});

    const Outlines whole(contours.contours);
    RegionTessellator::Sides closed = contours.clipToPlane(true, normal, offset);
    const Outlines front(closed.front), back(closed.back);
    std::uniform_real_distribution<float> anywhere(0, 1000);
    for (int i = 0; i < 100; ++i) {
      const Vec3f p{anywhere(random), anywhere(random), 0};
      const Vec2d at{p.x, p.y};
      const float height = dot(normal, p) - offset;
      const Ring::Around expected = whole.around(at);
      if (expected.nearest < 0.1 || std::abs(height) < 0.1f) continue;
      ASSERT_EQ(front.around(at).odd, expected.odd && height > 0) << p.x << ", " << p.y;
      ASSERT_EQ(back.around(at).odd, expected.odd && height < 0) << p.x << ", " << p.y;
    }

    const RegionTessellator::Sides open = contours.clipToPlane(false, normal, offset);
    const float all = lengthOf(contours.contours);
    EXPECT_NEAR(lengthOf(open.front) + lengthOf(open.back), all, 2e-3f * all) << "a piece lost or doubled";
  });
}

TEST(Clip, LoopsThatTouchThePlane) {
  const std::vector<Vec2f> square = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  struct Case {
    const char* what;
    std::vector<Vec2f> points;
    bool closed;
    float offset;
    std::vector<size_t> front, back;  // points of the pieces
  };
  const Case cases[] = {
      {"open", square, false, 0.5f, {4}, {3, 2}},
      {"closed", square, true, 0.5f, {4, 2}, {3, 2, 2}},
      {"a side in the plane", square, true, 1, {}, {5}},
      {"a corner in the plane", {{0, 0}, {2, 1}, {2, -1}}, true, 0, {4}, {}},
      {"all in the plane", {{1, 0}, {1, 5}, {1, 3}}, true, 1, {}, {}},
      {"through corners", {{0, 0}, {1, -1}, {2, 0}, {1, 1}}, true, 1, {3, 2}, {2, 2, 2}},
  };
  for (const Case& c : cases) {
    RegionTessellator contours;
    contours.setPlane({});
    contours.addClosedContour(PointArray(c.points.size(), c.points.data()));
    const RegionTessellator::Sides sides = contours.clipToPlane(c.closed, {1, 0, 0}, c.offset);
    const auto counts = [](const ContourList& list) {
      std::vector<size_t> result;
      for (const ContourRecord& piece : list) result.push_back(piece.count);
      return result;
    };
    EXPECT_EQ(counts(sides.front), c.front) << c.what;
    EXPECT_EQ(counts(sides.back), c.back) << c.what;
  }
}

TEST(Contours, LoopsAreOrientedByTheirDepth) {
  RegionTessellator contours;
  contours.setPlane({});
  for (const float size : {1.0f, 3.0f, 2.0f}) {
    contours.pendingFlags = ContourRecord::NewLoop;
    const std::vector<Vec2f> square = {{-size, -size}, {size, -size}, {size, size}, {-size, size}};
    contours.addClosedContour(PointArray(4, square.data()));
  }
  contours.orientLoops();
  std::vector<Vec3f> seconds;
  for (const ContourRecord& piece : contours.contours) seconds.push_back(piece.points[1]);
  EXPECT_EQ(seconds, (std::vector<Vec3f>{{3, -3, 0}, {-2, 2, 0}, {1, -1, 0}}));
}

TEST(Contours, CurvesBecomeCubics) {
  RegionTessellator contours;
  const std::vector<Vec2f> half = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}};
  const float weights[] = {1, float(M_SQRT1_2), 1, float(M_SQRT1_2), 1};
  contours.addPolylineContours(2, PointArray(half.size(), half.data()), weights);
  contours.reduceToCubics(1e-8f);
  EXPECT_GT(contours.contours.size(), 2u);
  for (const ContourRecord& piece : contours.contours) {
    EXPECT_EQ(piece.kind, 3);
    EXPECT_EQ(piece.weights, nullptr);
    for (const float t : {0.0f, 0.3f, 0.5f, 1.0f}) EXPECT_NEAR(length(piece.segment().pointAt(t)), 1, 1e-4);
  }
}

// Floats are so coarse there that the inner points of no two curves meet.
TEST(Contours, ArcsOnHugePagesAreFewCubics) {
  constexpr float r = 100000;
  const Vec3f centre{1500000, 900000, 0};
  RegionTessellator contours;
  const std::vector<Vec2f> quarter = {{centre.x + r, centre.y}, {centre.x + r, centre.y + r}, {centre.x, centre.y + r}};
  const float weights[] = {1, float(M_SQRT1_2), 1};
  contours.addPolylineContours(2, PointArray(quarter.size(), quarter.data()), weights);
  contours.reduceToCubics(1);
  EXPECT_LE(contours.contours.size(), 8u);
  for (const ContourRecord& piece : contours.contours)
    for (float t = 0; t <= 1; t += 0.125f) EXPECT_NEAR(length(piece.segment().pointAt(t) - centre), r, 1);
}

}  // namespace
