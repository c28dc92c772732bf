#include <gtest/gtest.h>

#include <cmath>

#include "geometry/surfaces/kernel/bezier.h"
#include "geometry/surfaces/kernel/bspline.h"

namespace {

void expectNear(std::span<const Vec3f> points, std::span<const Vec3f> expected, float tolerance = 1e-5f) {
  ASSERT_EQ(points.size(), expected.size());
  for (size_t i = 0; i < points.size(); ++i)
    EXPECT_LT(length(points[i] - expected[i]), tolerance)
        << "point " << i << ": " << points[i].x << ' ' << points[i].y << ' ' << points[i].z;
}

TEST(Bezier, SplitsIntoTwoSegmentsOnTheSameCurve) {
  const Vec3f cubic[] = {{0, 0, 0}, {1, 2, 0}, {3, 2, 0}, {4, 0, 0}};
  Vec3f halves[7];
  BezierSeg{3, cubic, nullptr}.split(0.5f, halves, nullptr);
  expectNear(halves, std::array<Vec3f, 7>{{{0, 0, 0}, {0.5f, 1, 0}, {1.25f, 1.5f, 0}, {2, 1.5f, 0}, {2.75f, 1.5f, 0},
                                           {3.5f, 1, 0}, {4, 0, 0}}});

  // A quarter circle stays one.
  const Vec3f arc[] = {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  const float weights[] = {1, float(M_SQRT1_2), 1};
  float splitWeights[5];
  BezierSeg{2, arc, weights}.split(0.25f, halves, splitWeights);
  EXPECT_NEAR(length(halves[2]), 1, 1e-6f);
  for (const float t : {0.1f, 0.5f, 0.9f}) {
    const Vec3f p = BezierSeg{2, halves + 2, splitWeights + 2}.pointAt(t);
    EXPECT_NEAR(length(p), 1, 1e-6f);
    EXPECT_LT(length(p - BezierSeg{2, arc, weights}.pointAt(0.25f + t * 0.75f)), 1e-6f);
  }
}

TEST(Bezier, TellsDistancesAlongTheCurve) {
  const Vec3f straight[] = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, upright[] = {{0, 0, 0}, {0, 0, 1}, {0, 0, 3}};
  float s[5];
  BezierSeg{2, straight, nullptr}.arcLengthPolynomial(s, nullptr);
  for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(s[i], float(i) * 2 / 3, 1e-5f);
  const Vec3f up{0, 0, 1};
  BezierSeg{2, upright, nullptr}.arcLengthPolynomial(s, &up);
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(s[i], 0);

  const Vec3f arc[] = {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  const float weights[] = {1, float(M_SQRT1_2), 1};
  BezierSeg{2, arc, weights}.arcLengthPolynomial(s, nullptr);
  EXPECT_NEAR(s[3], M_PI_2, 1e-4);
  EXPECT_NEAR(bernsteinValue({s, 4}, 0.5f), M_PI_4, 1e-3);
}

TEST(BSpline, BecomesBezierPieces) {
  struct Case {
    const char* what;
    size_t degree;
    int closure;
    std::vector<Vec3f> poles;
    std::vector<double> knots;
    std::vector<Vec3f> expected;
  };
  const std::vector<Vec3f> square = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}};
  const std::vector<Vec3f> halved = {{0, 0, 0}, {4, 0, 0}, {4, 2, 0}, {4, 4, 0}, {0, 4, 0}};
  const std::vector<Vec3f> round = {{0, 2, 0}, {0, 0, 0}, {2, 0, 0}, {4, 0, 0}, {4, 2, 0},
                                    {4, 4, 0}, {2, 4, 0}, {0, 4, 0}, {0, 2, 0}};
  std::vector<Vec3f> repeated = square;
  repeated.push_back(square[0]);
  const Case cases[] = {
      {"one piece is its poles", 3, 0, square, {0, 0, 0, 1, 1, 1}, square},
      {"a knot in the middle", 2, 0, square, {0, 0, 0.5, 1, 1}, halved},
      {"knots in another range", 2, 0, square, {3, 3, 5, 7, 7}, halved},
      {"knots that do not fit are made even", 2, 0, square, {0, 0, 1e-7, 1, 1}, halved},
      {"no knots", 2, 0, square, {}, halved},
      {"closed", 2, 1, square, {}, round},
      {"a cubic", 3, 0, {{0, 0, 0}, {1, 2, 0}, {2, 3, 0}, {4, 2, 0}, {5, 0, 0}}, {0, 0, 0, 0.5, 1, 1, 1},
       {{0, 0, 0}, {1, 2, 0}, {1.5f, 2.5f, 0}, {2.25f, 2.5f, 0}, {3, 2.5f, 0}, {4, 2, 0}, {5, 0, 0}}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    expectNear(toBezier(c.degree, c.closure, c.poles, {}, c.knots).points, c.expected);
  }
  // A repeated first pole is the seam, not a corner of its own.
  const BezierChain seam = toBezier(2, 1, repeated, {}, {});
  expectNear(std::span(seam.points).first(3), std::span(round).first(3));
  EXPECT_LT(length(seam.points.back() - seam.points.front()), 1e-5f);
}

}  // namespace
