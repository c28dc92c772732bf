// Frusta and cameras, the pixels that world points fall on, and what a new definition says about the last frame.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "tests/draw/drawing_state.h"

namespace {

struct Definition : testing::Test, DrawingState {
  // A view from above on the rectangle from (x, y), 100 x 100 units and pixels, 1 to 1001 deep.
  int32_t define(double x, double y, double fraction = 1, double size = 100) {
    return state.defineFrustum({x, y, -1000}, {x + size, y, -1000}, {x, y + size, -1000}, {x, y, 0}, fraction, false,
                               false);
  }
  Vec2f pixelOf(const Vec3d& p) const {
    const ViewDefinition& d = state.def;
    const Vec3d q = p - d.origin;
    const auto along = [&](size_t i) { return static_cast<float>(dot(q, d.rows[i])); };
    const float scale = d.perspective ? -d.distance / along(2) : 1;
    return {static_cast<float>(state.viewport.x) + (along(0) * scale - d.xMin) * state.pixelsPerUnit[0],
            static_cast<float>(state.viewport.y) + (d.yMax - along(1) * scale) * state.pixelsPerUnit[1]};
  }
  // Which planes a point in view coordinates lies outside of.
  uint32_t outside(Vec3f p) const {
    uint32_t code = 0;
    for (int i = 0; i < 6; ++i) code |= uint32_t(distance(state.planes[i], p) < 0) << i;
    return code;
  }
};

void expectNear(Vec2f a, Vec2f b) {
  EXPECT_NEAR(a.x, b.x, 1e-3f);
  EXPECT_NEAR(a.y, b.y, 1e-3f);
}

TEST_F(Definition, mapsTheBackRectangleToTheViewport) {
  state.viewport = {10, 20, 200, 100};
  for (const double fraction : {1.0, 0.9995, 0.999, 0.5}) {
    define(300, 400, fraction);
    EXPECT_EQ(state.def.perspective, fraction <= 0.999);
    expectNear(pixelOf({300, 400, -1000}), {10, 120});
    expectNear(pixelOf({400, 500, -1000}), {210, 20});
    EXPECT_EQ(outside({0, 0, -(state.def.near + state.def.far) / 2}), 0u);
  }
  // Along the edge from the back corner to the front one everything falls on one pixel, also in a skewed box.
  state.defineFrustum({0, 0, 0}, {100, 0, 0}, {0, 100, 0}, {30, -20, 50}, 1, false, false);
  expectNear(pixelOf({0, 0, 0}), {10, 120});
  expectNear(pixelOf({15, -10, 25}), {10, 120});
}

TEST_F(Definition, refusesWhatIsNoFrustum) {
  define(0, 0);
  const ViewDefinition before = state.def;
  const double nan = std::numeric_limits<double>::quiet_NaN(), huge = 1e300;
  const Vec3d o{}, x{10, 0, 0}, y{0, 10, 0}, z{0, 0, 10};
  struct Case {
    Vec3d p0, p1, p2, p3;
    double fraction;
  };
  const Case cases[] = {{o, x, y, o, 1},
                        {o, o, y, z, 1},
                        {o, x, x, z, 1},
                        {o, x, y, x, 1},
                        {o, {nan, 0, 0}, y, z, 1},
                        {o, x, y, z, nan},
                        {o, x, y, {0, 0, huge}, 1},
                        {o, {huge, 0, 0}, y, z, 0.5},
                        {o, y, x, z, 1},  // mirrored
                        {o, x, y, -z, 1},
                        {o, x, y, -z, 10}};  // the near side lies behind the far one
  for (const Case& c : cases) {
    EXPECT_EQ(state.defineFrustum(c.p0, c.p1, c.p2, c.p3, c.fraction, false, false), 15) << &c - cases;
    EXPECT_EQ(state.def.origin, before.origin);
    EXPECT_EQ(state.viewDefined, 1);
  }
}

TEST_F(Definition, holdsSpecialFrusta) {
  // Deeper than 100,000 times its width: parallel.
  EXPECT_EQ(state.defineFrustum({0, 0, -2e6}, {10, 0, -2e6}, {0, 10, -2e6}, {0, 0, 0}, 0.5, false, false), 114);
  EXPECT_FALSE(state.def.perspective);
  // Two-dimensional depths stay whole numbers as floats.
  state.defineFrustum({0, 0, -2e7}, {10, 0, -2e7}, {0, 10, -2e7}, {0, 0, 0}, 1, true, false);
  EXPECT_TRUE(state.view2d && state.axisAligned);
  EXPECT_NEAR(state.def.far - state.def.near, 16777211.0f, 4);
  // A viewport that was never given a size.
  state.viewport = {};
  define(0, 0);
  EXPECT_EQ(state.viewport, (Rect{0, 0, 1024, 1024}));
  // A height that follows from the view.
  state.viewport = {0, 0, 200, 0};
  state.defineFrustum({0, 0, -10}, {100, 0, -10}, {0, 50, -10}, {0, 0, 0}, 1, false, false);
  state.viewport.h = 0;
  state.updatePixelScales();
  EXPECT_EQ(state.viewport.h, 100);
}

TEST_F(Definition, saysWhatChangedSinceTheLastFrame) {
  EXPECT_EQ(define(0, 0), 113);
  state.recordDefinition(8);
  EXPECT_EQ(define(0, 0), 0);
  EXPECT_EQ(define(10, 0), 110);
  EXPECT_FLOAT_EQ(state.scrollShift[0], 10);
  EXPECT_FLOAT_EQ(state.scrollShift[1], 0);
  EXPECT_EQ(define(0, 0, 1, 120), 113);  // zoom
  EXPECT_EQ(define(0, 0, 0.5), 113);     // now with perspective
  EXPECT_EQ(state.defineFrustum({0, 0, 0}, {100, 0, 0}, {0, 0, 100}, {0, -1000, 0}, 1, false, false), 112);
  state.recordDefinition(1);
  define(0, 0);
  state.recordDefinition(1);
  EXPECT_EQ(define(10, 0), 113);  // no scrolling
  define(0, 0, 0.5);
  state.recordDefinition(8);
  EXPECT_EQ(define(10, 0, 0.5), 111);
}

TEST_F(Definition, noticesSmallTurnsAndAnotherSlant) {
  state.viewport = {0, 0, 1000, 800};
  // In perspective from the middle, else through it.
  const auto look = [&](const Vec3d& x, const Vec3d& y, const Vec3d& ahead, double fraction) {
    const Vec3d corner = ahead * 1000.0 - x * 500.0 - y * 400.0;
    const Vec3d front = fraction < 1 ? corner * fraction : corner - ahead * 2000.0;
    return state.defineFrustum(corner, corner + x * 1000.0, corner + y * 800.0, front, fraction, false, false);
  };
  const Vec3d x{1, 0, 0}, y{0, 1, 0}, ahead{0, 0, -1};
  for (const auto& [degrees, status] : {std::pair{0.001, 0}, {0.1, 112}}) {
    const double angle = degrees * M_PI / 180, c = std::cos(angle), s = std::sin(angle);
    const struct {
      Vec3d x, y, ahead;
      double fraction;
    } turns[] = {{{c, s, 0}, {-s, c, 0}, ahead, 1},
                 {{c, s, 0}, {-s, c, 0}, ahead, 0.5},
                 {{c, 0, s}, y, {s, 0, -c}, 1},
                 {{c, 0, s}, y, {s, 0, -c}, 0.5},
                 {x, y, {s, 0, -1}, 1}};
    for (const auto& to : turns) {
      look(x, y, ahead, to.fraction), state.recordDefinition(8);
      EXPECT_EQ(look(to.x, to.y, to.ahead, to.fraction), status) << degrees << " " << &to - turns;
    }
  }
}

TEST_F(Definition, noticesWhatChangesInSmallViewsAndInDepthAlone) {
  const auto change = [&](double fraction, double x, double z) {
    const auto look = [&](double u, double w) {
      return state.defineFrustum({u, 0, w - 1}, {u + 0.1, 0, w - 1}, {u, 0.1, w - 1}, {u, 0, w}, fraction, false,
                                 false);
    };
    look(0, 0), state.recordDefinition(8);
    return look(x, z);
  };
  EXPECT_EQ(change(1, 0.01, 0), 110);
  EXPECT_NEAR(state.scrollShift[0], 10, 1e-3);
  EXPECT_EQ(change(1, 0, 0.1), 113);
  EXPECT_EQ(change(1, 0.01, 0.1), 113) << "what has moved lies at other depths";
  EXPECT_EQ(change(1, 1e-5, 1e-5), 0);
  EXPECT_EQ(change(0.5, 0.01, 0), 111);
  EXPECT_EQ(change(0.5, 0, 0.1), 111);
}

TEST_F(Definition, narrowsAndRestoresItsPlanes) {
  for (const double fraction : {1.0, 0.5}) {
    define(0, 0, fraction);
    const float z = -state.def.far * 0.999f, scale = fraction < 1 ? 0.999f : 1;
    const auto at = [&](float x, float y) {
      return Vec3f{(state.def.xMin + x) * scale, (state.def.yMax - y) * scale, z};
    };
    state.setSidePlanes({10, 20, 30, 40});
    EXPECT_EQ(outside(at(11, 21)), 0u);
    EXPECT_EQ(outside(at(41, 30)), 1u);  // right, left, top, bottom
    EXPECT_EQ(outside(at(9, 30)), 2u);
    EXPECT_EQ(outside(at(20, 19)), 4u);
    EXPECT_EQ(outside(at(20, 61)), 8u);
    // A pixel view in between does not widen them.
    state.enterPixelView();
    expectNear(pixelOf({30, 40, 0}), {30, 40});
    state.restoreDefinition();
    EXPECT_EQ(outside(at(9, 30)), 2u);
    state.restoreViewBounds();
    EXPECT_EQ(outside(at(9, 30)), 0u);
  }
  // In a rotated plot they enclose what the rectangle shows: a quarter turn brings the right side to the top.
  define(0, 0);
  state.plotRotated = true;
  const float m[] = {0, 1, -1, 0}, q[] = {0, -1, 1, 0};
  std::copy(m, m + 4, state.plotMatrix);
  std::copy(q, q + 4, state.plotInverse);
  state.setSidePlanes({0, 0, 100, 10});
  EXPECT_EQ(outside({45, 0, -500}), 0u);
  EXPECT_EQ(outside({35, 0, -500}), 2u);
}

TEST_F(Definition, movesByPartsOfAPixel) {
  for (const double fraction : {1.0, 0.5}) {
    define(0, 0, fraction);
    const Vec2f before = pixelOf({50, 50, -1000});
    state.shiftByPixels(0.25f, -0.5f);
    expectNear(pixelOf({50, 50, -1000}), {before.x - 0.25f, before.y - 0.5f});
  }
}

}  // namespace
