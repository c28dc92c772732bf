// Long strips keep what can be seen: a point for each half pixel, turning points and breaks.
#include "draw/thinning.h"

#include <gtest/gtest.h>

#include <vector>

#include "tests/draw/drawing_state.h"

namespace {

// One pixel a unit; perspective with the eye at 0 and the window at 100.
struct Thinning : testing::Test, DrawingState {
  Thinning() {
    state.pixelsPerUnit[0] = state.pixelsPerUnit[1] = 1;
    state.depthEpsilon = 0.001f;
    state.def.distance = 100;
    state.depthScale = 1.0 * 100 / 99;
  }
  template <class Point>
  std::vector<Vec3f> thin(const std::vector<Point>& points) {
    std::vector<Vec3f> out(points.size());
    out.resize(thinning::thin(context, points.size(), points.data(), out.data()));
    return out;
  }
};

TEST_F(Thinning, keepsAPointForEachHalfPixel) {
  std::vector<Vec3f> points;
  for (int i = 0; i < 1000; ++i) points.push_back({static_cast<float>(i) * 0.003f, 0, 0});
  const std::vector<Vec3f> kept = thin(points);
  EXPECT_GE(kept.size(), 6u);
  EXPECT_LE(kept.size(), 13u);
  EXPECT_EQ(kept.front(), points.front());
  EXPECT_EQ(kept.back(), points.back());
  for (size_t i = 1; i < kept.size(); ++i) EXPECT_LE(kept[i].x - kept[i - 1].x, 0.51f);
}

TEST_F(Thinning, allFormsTransformAlike) {
  context.placement.rotation = {{{0, 2, 0}, {1, 0, 0}, {0, 0, 1}}};
  context.placement.originView = {10, 20, 30};
  context.placement.rotationD = to<double>(context.placement.rotation);
  context.placement.translation = {10, 20, 30};
  const std::vector<Vec3f> expected = {{14, 21, 30}, {18, 23, 30}};
  EXPECT_EQ(thin<Vec3d>({{1, 2, 0}, {3, 4, 0}}), expected);
  EXPECT_EQ(thin<Vec2d>({{1, 2}, {3, 4}}), expected);
  EXPECT_EQ(thin<Vec3f>({{1, 2, 0}, {3, 4, 0}}), expected);
  EXPECT_EQ(thin<Vec2f>({{1, 2}, {3, 4}}), expected);
}

TEST_F(Thinning, keepsTurningPointsBreaksAndSteps) {
  const float none = FLT_MAX;
  struct Case {
    const char* what;
    std::vector<Vec3d> points;
    std::vector<Vec3f> kept;
  };
  const Case cases[] = {
      {"two equal points", {{1, 1, 0}, {1, 1, 0}}, {{1, 1, 0}, {1, 1, 0}}},
      {"out and back",
       {{0, 0, 0}, {0.3, 0, 0}, {0.4, 0, 0}, {9, 0, 0}, {0, 0, 0}},
       {{0, 0, 0}, {0.4f, 0, 0}, {9, 0, 0}, {0, 0, 0}}},
      {"the last of a heap", {{0, 0, 0}, {0.1, 0, 0}, {0.2, 0, 0}}, {{0, 0, 0}, {0.2f, 0, 0}}},
      {"a step in depth alone", {{0, 0, 0}, {0, 0, 1}, {0, 0, 2}}, {{0, 0, 0}, {0, 0, 1}, {0, 0, 2}}},
      {"a break",
       {{0, 0, 0}, {0.1, 0, 0}, {DBL_MAX, 0, 0}, {0.1, 0, 0}, {5, 0, 0}},
       {{0, 0, 0}, {0.1f, 0, 0}, {none, none, none}, {0.1f, 0, 0}, {5, 0, 0}}},
  };
  for (const Case& c : cases) EXPECT_EQ(thin(c.points), c.kept) << c.what;
}

TEST_F(Thinning, measuresPixelsAtTheDepthOfAPerspectiveView) {
  state.def.perspective = true;
  // Half a pixel is 0.5 at the window and 0.005 next to the eye.
  EXPECT_EQ(thin<Vec3d>({{0, 0, -100}, {0.4, 0, -100}, {0.45, 0, -100}}).size(), 2u);
  EXPECT_EQ(thin<Vec3d>({{0, 0, -1}, {0.4, 0, -1}, {0.45, 0, -1}}).size(), 3u);
  // A point at the eye cannot be compared, and neither can what follows.
  EXPECT_EQ(thin<Vec3d>({{0, 0, -100}, {0, 0, 0}, {0, 0, -100}, {0, 0, -100}, {0, 0, -100}}).size(), 5u);
}

}  // namespace
