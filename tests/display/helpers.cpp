// The small helpers that other folders share: outcodes, arcs, rings, pixels and boxes.
#include "base/arcs.h"
#include "base/clip_params.h"
#include "base/rings.h"
#include "draw/project.h"
#include "tests/display/scene.h"

TEST(Helpers, SegmentsAreCutAtTheViewBox) {
  const Plane box[] = {{{10, 0, 0}, {-1, 0, 0}}, {{-10, 0, 0}, {1, 0, 0}}, {{0, 10, 0}, {0, -1, 0}},
                       {{0, -10, 0}, {0, 1, 0}}, {{0, 0, 10}, {0, 0, -1}}, {{0, 0, -10}, {0, 0, 1}}};
  const struct {
    Vec3f a, b;
    uint32_t codeA, codeB;
    bool inside;
    float keptOfA, keptOfB;
  } cases[] = {
      {{0, 0, 0}, {10, 10, 10}, 0, 0, true, 1, 1},  // on the bounds
      {{-20, 0, 0}, {0, 0, 0}, 0x2, 0, true, 0.5f, 1},
      {{-20, 0, 0}, {20, 0, 0}, 0x2, 0x1, true, 0.75f, 0.75f},
      {{0, 12, 11}, {0, 8, 9}, 0x14, 0, true, 0.5f, 1},
      {{-22, 0, 0}, {0, 22, 0}, 0x2, 0x4, false, 0, 0},  // past a corner
  };
  for (const auto& c : cases) {
    float da[6], db[6];
    EXPECT_EQ(viewBoxOutcode(box, c.a, da), c.codeA);
    EXPECT_EQ(viewBoxOutcode(box, c.b, db), c.codeB);
    const SegmentCut cut = cutSegment(c.codeA, da, c.codeB, db);
    ASSERT_EQ(cut.inside, c.inside);
    if (!cut) continue;
    EXPECT_FLOAT_EQ(cut.a, c.keptOfA);
    EXPECT_FLOAT_EQ(cut.b, c.keptOfB);
  }
  float d[6];
  EXPECT_EQ(viewBoxOutcode(box, {9.5f, 0, 0}, d, {-1}), 0x1u);
  EXPECT_EQ(viewBoxOutcode(box, {10.5f, 0, 0}, d, {1}), 0u);
}

TEST(Helpers, ArcsAreRationalPiecesOfTheEllipse) {
  const Vec3d centre{1, 2, 3}, a{4, 0, 0}, b{0, 2, 1};
  constexpr size_t n = 7;
  Vec3d points[n];
  double weights[n];
  computeArcControlPoints(centre, a, b, 0.3, 2.7, n, points, weights);
  for (size_t piece = 0; piece + 2 < n; piece += 2) {
    for (const double t : {0.0, 0.3, 0.5, 1.0}) {
      const double blend[] = {(1 - t) * (1 - t) * weights[piece], 2 * t * (1 - t) * weights[piece + 1],
                              t * t * weights[piece + 2]};
      const Vec3d p = (points[piece] * blend[0] + points[piece + 1] * blend[1] + points[piece + 2] * blend[2]) *
                      (1 / (blend[0] + blend[1] + blend[2]));
      const double u = (p.x - centre.x) / 4, v = (p.y - centre.y) / 2;
      EXPECT_NEAR(u * u + v * v, 1, 1e-12);
    }
  }
  EXPECT_NEAR(points[n - 1].x, 1 + 4 * std::cos(3.0), 1e-12);
}

TEST(Helpers, RingsSpreadStitchAndFace) {
  const auto slots = [](size_t n, size_t m) {
    std::string text;
    int point = -1;
    spread({{}, {1, 0, 0}, {0, 1, 0}, m - 1}, n, [&](size_t, const Vec3f&, bool repeated) {
      point += !repeated;
      text += char('0' + point);
    });
    return text;
  };
  EXPECT_EQ(slots(5, 2), "00011");
  EXPECT_EQ(slots(5, 5), "01234");
  EXPECT_EQ(slots(4, 1), "0000");

  for (const auto& [m, n, still] :
       {std::array{8, 3, 5}, std::array{3, 8, 5}, std::array{4, 4, 0}, std::array{5, 0, 5}}) {
    size_t i = 0, j = 0;
    int stands = 0;
    stitch(size_t(m), size_t(n), [&](size_t i1, size_t i2, size_t j1, size_t j2) {
      EXPECT_TRUE(i1 == i && j1 == j);
      stands += i1 == i2 || j1 == j2;
      i = i2, j = j2;
    });
    EXPECT_TRUE(i == size_t(m) && j == size_t(n)) << m << ' ' << n;
    EXPECT_EQ(stands, still);
  }

  // A cylinder of 8 and 5 points, closed; its normals point outward.
  std::vector<Vec3f> positions, normals;
  for (const size_t count : {8u, 5u}) {
    RingWalk ring({{}, {1, 0, 0}, {0, 1, 0}, count});
    for (size_t i = 0; i <= count; ++i) {
      normals.push_back(ring.next());
      EXPECT_NEAR(length(normals.back()), 1, 1e-5);
      positions.push_back(normals.back() + Vec3f{0, 0, count == 8 ? 0.0f : 2.0f});
    }
  }
  EXPECT_TRUE(ringsFaceNormals(positions.data(), normals.data(), 9, 6, 1e-12f));
  for (Vec3f& normal : normals) normal = -normal;
  EXPECT_FALSE(ringsFaceNormals(positions.data(), normals.data(), 9, 6, 1e-12f));
}

TEST(Helpers, PointsBecomePixels) {
  Scene scene(Scene::Perspective);
  scene.view.pixelsPerUnit[0] = 2;
  scene.view.deviceOrigin[1] = 7;
  Vec3f points[] = {{10, 20, -200}};
  float weights[] = {3};
  Vec2f pixel;
  projectPointsToPixels2d(scene.context, 1, points, &pixel);
  EXPECT_EQ(pixel, (Vec2f{110, 67}));
  projectPointsToPixels(scene.context, 1, points, weights, points, weights);
  EXPECT_EQ(points[0], (Vec3f{110, 67, 0}));
  EXPECT_EQ(weights[0], 6);
  const Vec2f element[] = {{10, 20}};  // the eye is 100 above
  transformAndProjectPoints(scene.context, {1, element}, &pixel);
  EXPECT_EQ(pixel, (Vec2f{120, 77}));
}
