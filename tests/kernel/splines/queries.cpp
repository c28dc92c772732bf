#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "kernel/splines/bezier_roots.h"
#include "kernel/splines/bezier_shape.h"
#include "kernel/splines/patch.h"
#include "tests/support/seeds.h"

namespace {

using Points = std::vector<Vec3f>;
const float quarter[] = {1, float(M_SQRT1_2), 1};

BezierSeg curve(const Points& points, const float* weights = nullptr) {
  return {points.size() - 1, points.data(), weights};
}

// A random curve in a plane, some of them rational.
struct RandomCurve {
  Points points;
  std::vector<float> weights;
  RandomCurve(std::mt19937& random, size_t degree) : points(degree + 1) {
    std::uniform_real_distribution<float> place(-1, 1), weight(0.3f, 3);
    for (Vec3f& p : points) p = {place(random), place(random), 0};
    if (random() % 2)
      for (size_t i = 0; i <= degree; ++i) weights.push_back(weight(random));
  }
  BezierSeg seg() const { return curve(points, weights.empty() ? nullptr : weights.data()); }
};

// The same curves every time, unless SEED or ROUNDS ask for others.
template <class F>
void withRandom(F run) {
  forEachSeed(
      1,
      [&](uint32_t seed) {
        std::mt19937 random(seed);
        run(random);
      },
      1);
}

void expectParameters(const BezierParameters& found, const std::vector<float>& expected, const char* what) {
  ASSERT_EQ(found.size(), expected.size()) << what;
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(found[i], expected[i], 1e-4) << what;
}

TEST(Roots, AreThoseOfTheExamples) {
  struct Case {
    const char* what;
    std::vector<float> coefficients, expected;
  };
  const Case cases[] = {{"two", {1, -2, 1}, {0.2113f, 0.7887f}},
                        {"a double one", {1, -1, 1}, {0.5f}},
                        {"a constant", {1, 1, 1}, {}},
                        {"outside", {1, 2, 3}, {}},
                        {"a line", {-1, 1}, {0.5f}},
                        {"three", {1, -2, 2, -1}, {0.1727f, 0.5f, 0.8273f}},
                        {"two of a cubic", {1, -1, -1, 1}, {0.2113f, 0.7887f}},
                        {"ends", {0, 1, -1, 0}, {0, 0.5f, 1}},
                        {"nothing but zeros", {0, 0, 0, 0}, {}},
                        {"no number", {1, NAN, -1, 2}, {}}};
  for (const Case& c : cases) expectParameters(bezierRoots(c.coefficients), c.expected, c.what);
}

TEST(Roots, NoneIsLost) {
  withRandom([](std::mt19937& random) {
    for (int round = 0; round < 20000; ++round) {
      const RandomCurve c(random, 2 + random() % 9);
      PlaneSides sides;
      const BezierParameters found = intersectPlane(c.seg(), {1, 0, 0}, 0, sides);
      // Between two samples on different sides there is one.
      const size_t samples = 400;
      size_t next = 0;
      float before = c.points[0].x;
      for (size_t i = 1; i <= samples; ++i) {
        const float t = float(i) / float(samples), x = c.seg().pointAt(t).x;
        if (std::fabs(x) < 1e-6f) continue;
        if ((x > 0) != (before > 0)) {
          while (next < found.size() && found[next] < t - 1.5f / float(samples)) ++next;
          ASSERT_TRUE(next < found.size() && found[next] < t + 1e-4f) << "round " << round << ", t = " << t;
        }
        before = x;
      }
      for (const float t : found) EXPECT_NEAR(c.seg().pointAt(t).x, 0, 1e-5);
    }
  });
}

TEST(Curves, MeetPlanesLinesAndPoints) {
  const Points arch = {{0, 0, 0}, {1, 2, 0}, {2, 0, 0}};
  PlaneSides sides;
  expectParameters(intersectPlane(curve(arch), {0, 1, 0}, 0.5f, sides), {0.1464f, 0.8536f}, "a plane");
  expectParameters(intersectPlane(curve(arch), {0, 1, 0}, -1, sides), {}, "a plane below");
  EXPECT_EQ(sides.positive, 4u);
  EXPECT_EQ(sides.negative, 2u);

  struct Case {
    const char* what;
    Vec2f a, b;
    std::vector<float> expected;
  };
  const Case cases[] = {{"crossed twice", {-1, 0.5f}, {3, 0.5f}, {0.1464f, 0.8536f}},
                        {"crossed once", {-1, 0.5f}, {1, 0.5f}, {0.1464f}},
                        {"touched at the top", {0, 1}, {2, 1}, {0.5f}},
                        {"touched at an end", {-1, 0}, {0.5f, 0}, {0}},
                        {"beside it", {5, 0.5f}, {9, 0.5f}, {}},
                        {"no line", {1, 1}, {1, 1}, {}}};
  for (const Case& c : cases) {
    expectParameters(intersectSegment(curve(arch), c.a, c.b, 1e-10f), c.expected, c.what);
    expectParameters(intersectSegment(curve(arch), c.b, c.a, 1e-10f), c.expected, c.what);
  }
  // A curve that leaves a line along it touches it once.
  const Points leaving = {{1, 0, 0}, {2, 0, 0}, {3, 1, 0}};
  expectParameters(intersectSegment(curve(leaving), {0, 0}, {4, 0}, 1e-10f), {0}, "along the line");

  withRandom([](std::mt19937& random) {
    for (int round = 0; round < 2000; ++round) {
      const RandomCurve c(random, 1 + random() % 5);
      const Vec3f p = c.seg().pointAt(float(random() % 1000) / 999);
      const auto t = findPointParameter(c.seg(), {p.x, p.y}, 1e-10f);
      ASSERT_TRUE(t) << round;
      EXPECT_LT(length(c.seg().pointAt(*t) - p), 1.1e-5f);
      EXPECT_FALSE(findPointParameter(c.seg(), {p.x + 3, p.y}, 1e-10f));
    }
  });
}

TEST(Curves, MeetEachOther) {
  const Points arch = {{0, 0, 0}, {1, 2, 0}, {2, 0, 0}}, bowl = {{0, 1, 0}, {1, -1, 0}, {2, 1, 0}},
               arc = {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}},
               wider = {{1.00001f, 0, 0}, {1.00001f, 1.00001f, 0}, {0, 1.00001f, 0}};
  EXPECT_EQ(intersectCurve(curve(arch), curve(bowl), 1e-12f).size(), 2u);
  EXPECT_EQ(intersectCurve(curve(arc, quarter), curve(wider, quarter), 1e-12f).size(), 0u) << "near, but apart";
  const auto same = intersectCurve(curve(arc, quarter), curve(arc, quarter), 1e-12f);
  ASSERT_EQ(same.size(), 2u) << "one curve twice: the ends of what they share";
  EXPECT_EQ(same[0].first, 0);
  EXPECT_EQ(same[1].second, 1);

  withRandom([](std::mt19937& random) {
    for (int round = 0; round < 1000; ++round) {
      const RandomCurve a(random, 2 + random() % 2), b(random, 2 + random() % 2);
      const auto found = intersectCurve(a.seg(), b.seg(), 1e-12f);
      for (const CurveCrossing& c : found)
        EXPECT_LT(length(a.seg().pointAt(c.first) - b.seg().pointAt(c.second)), 2e-6f);
      // Fine polygons cross as often, but for a few that touch.
      const int steps = 128;
      std::vector<Vec3f> p, q;
      for (int i = 0; i <= steps; ++i)
        p.push_back(a.seg().pointAt(float(i) / steps)), q.push_back(b.seg().pointAt(float(i) / steps));
      const auto side = [](Vec3f u, Vec3f v, Vec3f w) { return cross(v - u, w - u).z; };
      for (int i = 0; i < steps; ++i)
        for (int j = 0; j < steps; ++j) {
          const float s0 = side(p[i], p[i + 1], q[j]), s1 = side(p[i], p[i + 1], q[j + 1]);
          const float r0 = side(q[j], q[j + 1], p[i]), r1 = side(q[j], q[j + 1], p[i + 1]);
          const float clear = 1e-6f;
          if (s0 * s1 >= 0 || r0 * r1 >= 0 ||
              std::min({std::fabs(s0), std::fabs(s1), std::fabs(r0), std::fabs(r1)}) < clear)
            continue;
          const float s = (i + r0 / (r0 - r1)) / steps, t = (j + s0 / (s0 - s1)) / steps;
          EXPECT_TRUE(std::ranges::any_of(found,
                                          [&](const CurveCrossing& c) {
                                            return std::fabs(c.first - s) < 0.02f && std::fabs(c.second - t) < 0.02f;
                                          }))
              << "round " << round << " loses a crossing at " << s << ", " << t;
        }
    }
  });
}

TEST(Shapes, BoxesHoldTheCurve) {
  Vec3f low{0, 0, 0}, high{2, 0, 0};
  const Points arch = {{0, 0, 0}, {1, 2, 0}, {2, 0, 0}};
  extendBox(curve(arch), low, high);
  EXPECT_NEAR(high.y, 1, 1e-3);

  withRandom([](std::mt19937& random) {
    for (int round = 0; round < 2000; ++round) {
      const RandomCurve c(random, 2 + random() % 6);
      Vec3f lowest = c.points[0], highest = lowest;
      extendBox(c.seg(), lowest, highest);
      Vec3f least = c.points[0], most = least;
      for (int i = 1; i <= 500; ++i) {
        const Vec3f p = c.seg().pointAt(float(i) / 500);
        for (size_t k = 0; k < 2; ++k) least[k] = std::min(least[k], p[k]), most[k] = std::max(most[k], p[k]);
      }
      for (size_t k = 0; k < 2; ++k) {
        EXPECT_LE(lowest[k], least[k] + 1e-6f);
        EXPECT_GE(lowest[k], least[k] - 2e-3f);
        EXPECT_GE(highest[k], most[k] - 1e-6f);
        EXPECT_LE(highest[k], most[k] + 2e-3f);
      }
    }
  });
}

TEST(Shapes, CubicsComeNearest) {
  struct Case {
    const char* what;
    Points points;
    const float* weights;
    Points inner;
    float error;
  };
  const Case cases[] = {
      {"quadratic", {{0, 0, 0}, {3, 3, 0}, {6, 0, 0}}, nullptr, {{2, 2, 0}, {4, 2, 0}}, 0},
      {"cubic", {{0, 0, 0}, {1, 2, 0}, {3, 1, 0}, {4, 0, 0}}, nullptr, {{1, 2, 0}, {3, 1, 0}}, 0},
      {"arc", {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, quarter, {{1, 0.5523f, 0}, {0.5523f, 1, 0}}, 0.00112f}};
  for (const Case& c : cases) {
    const CubicFit fit = approxCubic(curve(c.points, c.weights));
    EXPECT_NEAR(length(fit.points[1] - c.inner[0]), 0, 1e-4) << c.what;
    EXPECT_NEAR(length(fit.points[2] - c.inner[1]), 0, 1e-4) << c.what;
    EXPECT_NEAR(fit.error, c.error, 1e-5) << c.what;
  }
}

TEST(Shapes, TurnOnceBetweenTurnParameters) {
  struct Case {
    const char* what;
    Points points;
    std::vector<float> expected;
  };
  const Case cases[] = {{"an S", {{0, 0, 0}, {1, 1, 0}, {2, -1, 0}, {3, 0, 0}}, {0.5f}},
                        {"an arch", {{0, 0, 0}, {0, 1, 0}, {1, 2, 0}, {2, 2, 0}}, {}},
                        {"a line", {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}}, {}}};
  for (const Case& c : cases) expectParameters(findTurnParameter(curve(c.points)), c.expected, c.what);
  withRandom([](std::mt19937& random) {
    for (int round = 0; round < 1000; ++round) {
      const RandomCurve c(random, 3 + random() % 3);
      const BezierParameters cuts = findTurnParameter(c.seg());
      EXPECT_LT(cuts.size(), 8u);
      for (size_t i = 0; i <= cuts.size(); ++i) {
        // Without the places next to a cut, where the bend is nothing.
        const float from = (i ? cuts[i - 1] : 0) + 0.025f, to = (i < cuts.size() ? cuts[i] : 1) - 0.025f;
        float left = 0, right = 0;
        for (float t = from; t + 0.01f < to; t += 0.005f) {
          const Vec2f a = c.seg().pointAndTangent2d(t).tangent, b = c.seg().pointAndTangent2d(t + 0.005f).tangent;
          const float turn = std::atan2(cross(a, b), dot(a, b));
          (turn > 0 ? left : right) += std::fabs(turn);
        }
        EXPECT_LT(std::min(left, right), 0.01f) << "round " << round;
        EXPECT_LT(std::max(left, right), 3.3f) << "round " << round;
      }
    }
  });
}

// Patches of high degree are cut in another way.
TEST(Patches, HoldTheCurvesBetweenTheirParameters) {
  std::minstd_rand random(3);
  for (const size_t n : {3, 19}) {
    std::vector<Vec3f> points;
    for (size_t i = 0; i < 2 * (n + 1); ++i)
      points.push_back({float(i % (n + 1)), float(i / (n + 1)) * 9, float(random() % 100) / 20});
    const Patch<Vec3f> patch{n, 1, points.data()};
    const Vec2f ends[] = {{0, 0}, {0.3f, 0.6f}, {0.7f, 0.6f}, {0.7f, 0}, {1, 1}};
    for (const Vec2f& from : ends)
      for (const Vec2f& to : ends) {
        Vec3f curve[maxBezierDegree + 1];
        const size_t degree = patch.curveBetween(from, to, curve);
        for (size_t k = degree; k > 0; --k)
          for (size_t i = 0; i < k; ++i) curve[i] = curve[i] * 0.75f + curve[i + 1] * 0.25f;
        EXPECT_LT(length(curve[0] - patch.pointAt(from * 0.75f + to * 0.25f)), 1e-4f) << n << from.x << to.x;
      }
  }
}

}  // namespace
