/*
 * Checks Bezier segments, the change of B-splines into chains of them, and the small linear solver
 * with numbers that can be worked out by hand. Segments are split, raised in degree and measured,
 * and must stay the same curve throughout. B-splines go through toBezier with many forms of knots,
 * and expectPoints compares the control points in x and y.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kernel/splines/bezier.h"
#include "kernel/splines/bspline.h"

namespace {

using Points = std::vector<Vec3f>;

// A wrong number of points ends this function only, before any index goes past the end; the
// calling test goes on to its next case.
void expectPoints(const Points& points, const std::vector<std::array<float, 2>>& expected, const char* what) {
  ASSERT_EQ(points.size(), expected.size()) << what;
  for (size_t i = 0; i < points.size(); ++i) {
    EXPECT_NEAR(points[i].x, expected[i][0], 1e-5) << what << ", point " << i;
    EXPECT_NEAR(points[i].y, expected[i][1], 1e-5) << what << ", point " << i;
  }
}

TEST(Bezier, SplitsWhereItIsAsked) {
  const Points cubic = {{0, 0, 7}, {1, 2, 7}, {3, 2, 7}, {4, 0, 7}};
  // Two cubics share the point where they meet, so halves holds 4 + 4 - 1 points and halves[3] is
  // the point of the split.
  Points halves(7);
  const BezierSeg segment{3, cubic.data(), nullptr};
  segment.split(0.5f, halves.data(), nullptr);
  expectPoints(halves, {{0, 0}, {0.5f, 1}, {1.25f, 1.5f}, {2, 1.5f}, {2.75f, 1.5f}, {3.5f, 1}, {4, 0}}, "halves");
  for (const Vec3f& p : halves) EXPECT_EQ(p.z, 7) << "a flat curve stays flat to the last bit";
  segment.split(0.25f, halves.data(), nullptr);
  const Vec3f quarter = segment.pointAt(0.25f);
  EXPECT_NEAR(length(halves[3] - quarter), 0, 1e-6);

  // A quarter of a circle, also when split and raised.
  const Points corner = {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  // With the cosine of 45 degrees as middle weight the quadratic is an exact quarter circle, so
  // every point of it is at distance 1 from the origin, whichever form it takes.
  const float weights[] = {1, float(M_SQRT1_2), 1};
  float splitWeights[5], raisedWeights[4];
  const BezierSeg arc{2, corner.data(), weights};
  arc.split(0.5f, halves.data(), splitWeights);
  Points raised(4);
  arc.elevateDegree(raised.data(), raisedWeights);
  // The second half starts at index 2, in points and weights alike, because the halves share that
  // entry.
  for (const BezierSeg& s : {arc, BezierSeg{2, halves.data(), splitWeights}, BezierSeg{2, &halves[2], &splitWeights[2]},
                             BezierSeg{3, raised.data(), raisedWeights}})
    for (const float t : {0.1f, 0.5f, 0.8f}) EXPECT_NEAR(length(s.pointAt(t)), 1, 1e-6);
}

TEST(Bezier, MeasuresTheWayAlongIt) {
  struct Case {
    Points points;
    std::vector<float> weights, expected;  // length at t = 1/4, 1/2, 1
    float tolerance;
  };
  // Lengths are measured across this direction: the third case climbs to 9 and still measures 2,
  // and the one that goes straight up measures 0.
  const Vec3f up{0, 0, 1};
  std::vector<Case> cases = {
      {{{0, 0, 0}, {4, 0, 0}}, {}, {1, 2, 4}, 1e-6f},
      {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, {}, {0.5f, 1, 2}, 1e-5f},
      {{{0, 0, 0}, {1, 0, 5}, {2, 0, 9}}, {}, {0.5f, 1, 2}, 1e-5f},  // only across the direction
      {{{0, 0, 0}, {0, 0, 5}, {0, 0, 9}}, {}, {0, 0, 0}, 0},
      {{{3, 3, 0}, {3, 3, 0}, {3, 3, 0}, {3, 3, 0}}, {}, {0, 0, 0}, 0},
      {{{1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {1, float(M_SQRT1_2), 1}, {0.377f, float(M_PI / 4), float(M_PI / 2)}, 1e-3f}};
  cases.push_back(cases.back());  // with more control points
  for (Case& c = cases.back(); c.points.size() < 12;) {
    // The segment reads from a copy, since its result goes into the vectors of the case itself.
    // Each round adds one point, until the same arc has 12.
    const Case given = c;
    c.points.emplace_back(), c.weights.emplace_back();
    BezierSeg{given.points.size() - 1, given.points.data(), given.weights.data()}.elevateDegree(c.points.data(),
                                                                                                c.weights.data());
  }
  for (const Case& c : cases) {
    // The length takes one coefficient more than there are control points, so its polynomial is
    // one degree higher.
    std::vector<float> s(c.points.size() + 1);
    BezierSeg{c.points.size() - 1, c.points.data(), c.weights.empty() ? nullptr : c.weights.data()}.arcLengthPolynomial(
        s.data(), &up);
    for (size_t i = 0; i < 3; ++i)
      EXPECT_NEAR(bernsteinValue(s, i == 2 ? 1 : 0.25f * float(i + 1)), c.expected[i], c.tolerance);
  }
}

TEST(BSpline, BecomesBezierPieces) {
  const Points quad = {{0, 0, 0}, {2, 0, 0}, {4, 2, 0}, {6, 2, 0}},
               square = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}};
  // A full knot vector of an open curve has poles + degree - 1 entries here, so 4 poles of degree
  // 2 take 5. An empty expected list means that no points may come out.
  struct Case {
    const char* what;
    size_t degree;
    int closure;
    Points poles;
    std::vector<double> knots;
    std::vector<std::array<float, 2>> expected;
  };
  // The pieces of a closed quadratic meet halfway between its poles, so this one starts at (0, 2),
  // between the last pole and the first.
  const std::vector<std::array<float, 2>> round = {{0, 2}, {0, 0}, {2, 0}, {4, 0}, {4, 2},
                                                   {4, 4}, {2, 4}, {0, 4}, {0, 2}};
  // A knot in the middle puts the joint halfway from (2, 0) to (4, 2), at (3, 1). A knot at 0.3
  // puts it at 0.7 * 2 + 0.3 * 4 = 2.6.
  const std::vector<std::array<float, 2>> even = {{0, 0}, {2, 0}, {3, 1}, {4, 2}, {6, 2}};
  const std::vector<std::array<float, 2>> corners = {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}};
  const Case cases[] = {
      {"one piece", 3, 0, quad, {0, 0, 0, 1, 1, 1}, {{0, 0}, {2, 0}, {4, 2}, {6, 2}}},
      {"two pieces", 2, 0, quad, {0, 0, 0.5, 1, 1}, even},
      {"another range", 2, 0, quad, {3, 3, 4, 5, 5}, even},
      {"no knots", 2, 0, quad, {}, even},
      {"a knot too near to the start", 2, 0, quad, {0, 0, 1e-7, 1, 1}, even},
      {"a wrong number of knots", 2, 0, quad, {0, 1}, even},
      {"three tenths", 2, 0, quad, {0, 0, 0.3, 1, 1}, {{0, 0}, {2, 0}, {2.6f, 0.6f}, {4, 2}, {6, 2}}},
      {"cubic",
       3,
       0,
       {{0, 0, 0}, {1, 2, 0}, {2, 3, 0}, {4, 2, 0}, {5, 0, 0}},
       {0, 0, 0, 0.5, 1, 1, 1},
       {{0, 0}, {1, 2}, {1.5f, 2.5f}, {2.25f, 2.5f}, {3, 2.5f}, {4, 2}, {5, 0}}},
      {"closed", 2, 1, square, {}, round},
      {"closed, with its first pole again", 2, 1, {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}, {0, 0, 0}}, {}, round},
      {"closed, with one knot that says little", 3, 1, square, {0}, {}},
      {"closed, with knots of an open curve", 2, 1, square, {0, 0, 0.25, 0.5, 0.75, 1, 1}, round},
      {"closed polygon", 1, 1, square, {}, {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}}},
      {"double knots around the closed curve, from the last pole", 2, 1, square, {-1, 0, 0, 1, 1, 2, 2}, corners},
      {"double knots around the closed curve, from the first pole", 2, 2, square, {0, 0, 1, 1, 2, 2, 3}, corners},
      {"a double knot within the vector at the end", 2, 0, quad, {0, 1, 2, 2, 3}, {{1, 0}, {2, 0}, {4, 2}}},
      {"two parts", 1, 0, quad, {0, 1, 1, 2}, {{0, 0}, {2, 0}, {4, 2}, {6, 2}}},
      {"open, with as many knots as a closed one has inside", 2, 0, quad, {0.2, 0.4, 0.6}, even},
  };
  for (const Case& c : cases) {
    expectPoints(toBezier(c.degree, c.closure, c.poles, {}, c.knots).points, c.expected, c.what);
    // Equal weights change nothing.
    const BezierChain rational =
        toBezier(c.degree, c.closure, c.poles, std::vector<float>(c.poles.size(), 2.0f), c.knots);
    // All weights are 2, yet the same points are expected, so they come out as places and not
    // multiplied by their weights.
    expectPoints(rational.points, c.expected, c.what);
    EXPECT_EQ(rational.weights.size(), rational.points.size());
  }
}

// Else patches that share their poles would not quite meet.
TEST(BSpline, OfOnePieceKeepsItsPolesToTheLastBit) {
  Points poles;
  for (size_t degree = 1; degree <= maxSplineDegree; ++degree) {
    // These coordinates are mostly not exact in floats, so blending a pole with parts that add up
    // to 1 could change its last bit. The comparison has no tolerance.
    for (poles.clear(); poles.size() <= degree;)
      poles.push_back({std::sqrt(float(poles.size())) * 1e4f, 1 / float(3 + poles.size()), 0.1f});
    EXPECT_EQ(toBezier(degree, 0, poles, {}, {}).points, poles) << degree;
  }
}

TEST(BSpline, OfMillionsOfPolesHasAllPieces) {
  constexpr size_t pieces = 2'000'000, degree = 3;
  // An open curve of n poles has n - degree pieces. Neighbours share an end, which leaves 3 *
  // 2,000,000 + 1 points.
  EXPECT_EQ(toBezier(degree, 0, std::vector<Vec3f>(pieces + degree), {}, {}).points.size(), degree * pieces + 1);
}

TEST(Solver, TellsASingularSystem) {
  // The rows say 2y = 4 and 3x = 9. The first pivot is 0, so the solver has to exchange rows.
  double rows[] = {0, 2, 3, 0}, rhs[] = {4, 9}, x[2];
  ASSERT_TRUE(solveLinearSystem(2, rows, rhs, x));
  EXPECT_DOUBLE_EQ(x[0], 3);
  EXPECT_DOUBLE_EQ(x[1], 2);
  // The second equation is twice the first, right side included. It has endless solutions rather
  // than none, and is refused all the same.
  double singular[] = {1, 2, 2, 4}, other[] = {1, 2};
  EXPECT_FALSE(solveLinearSystem(2, singular, other, x));
}

}  // namespace
