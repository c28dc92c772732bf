// Ranges against the view, and the bounding ranges of a paint.
#include <gtest/gtest.h>

#include <cfloat>

#include "frame/window_context.h"
#include "paint/placement.h"
#include "paint/ranges.h"
#include "resources/symbology.h"
#include "tests/displaylist/fixture.h"

namespace {

// A view of 480 x 480 pixels that shows x and y from -240 to 240; in perspective at a distance of 1000.
struct Ranges : Workplace {
  explicit Ranges(bool perspective = false) {
    RDRenderState& state = view->renderState;
    state.viewport = state.sidePlaneRect = {0, 0, 480, 480};
    ViewDefinition& def = state.def;
    def.perspective = perspective;
    for (int i = 0; i < 3; ++i) def.rows[i][i] = 1;
    def.origin[2] = 1000;
    def.xMin = def.yMin = -240, def.xMax = def.yMax = 240;
    def.near = 500, def.far = 2000, def.distance = 1000;
    state.pixelsPerUnit[0] = state.pixelsPerUnit[1] = 1;
    const float side = 240, distance = perspective ? 1000 : 0;
    const float n = std::sqrt(distance * distance + side * side);
    const auto plane = [&](float x, float y) {  // through the eye, or straight ahead
      return perspective ? Plane{{}, {-x * distance / n, -y * distance / n, -side / n}}
                         : Plane{{x * side, y * side, 0}, {-x, -y, 0}};
    };
    const Plane planes[] = {
        plane(1, 0), plane(-1, 0), plane(0, 1), plane(0, -1), {{0, 0, -500}, {0, 0, -1}}, {{0, 0, -2000}, {0, 0, 1}}};
    std::copy(planes, planes + 6, state.planes);
  }
  int32_t push(double x0, double y0, double x1, double y1, double z = 0) {
    const double range[] = {x0, y0, z, x1, y1, z + 1};
    return rdi_pushBoundingRange(view, range);
  }
};

TEST(BoundingRange, SaysWhereItLies) {
  for (const bool perspective : {false, true}) {
    Ranges s(perspective);
    EXPECT_EQ(s.push(-100, -100, 100, 100), 1);
    EXPECT_EQ(s.push(200, 0, 300, 10), 0);
    EXPECT_EQ(s.push(-9999, -9999, 9999, 9999), 0);
    for (auto [x, y, z] : {std::tuple(400, 0, 0), {-500, 0, 0}, {0, 400, 0}, {0, -500, 0}, {0, 0, 600}, {0, 0, -1100}})
      EXPECT_EQ(s.push(x, y, x + 10, y + 10, z), -1) << x << ' ' << y << ' ' << z;
    EXPECT_EQ(s.push(300, 0, 310, 10, -500), perspective ? 1 : -1) << "farther away more is seen";
    const double flat[] = {230, 0, 250, 10};
    EXPECT_EQ(rdi_pushBoundingRange2d(s.view, flat, -10), 0);
    EXPECT_EQ(s.list().shownIn(*s.view).ranges.top()->corners[1], s.list().shownIn(*s.view).ranges.top()->corners[5]);
    for (int i = 0; i < 20; ++i) rdi_popBoundingRange(s.view);
    EXPECT_EQ(s.list().shownIn(*s.view).ranges.top(), nullptr);
    s.view->renderState.noBoundingRanges = true;
    EXPECT_EQ(s.push(400, 0, 500, 10), 1);
    EXPECT_EQ(s.list().shownIn(*s.view).ranges.top(), nullptr);
  }
}

TEST(ClassifyRange, GivesDamage) {
  Ranges s;
  RDDrawContext& context = s.view->drawContext;
  const auto classify = [&](double x0, double y0, double x1, double y1) {
    RangeRecord range;
    const double box[] = {x0, y0, 0, x1, y1, 0};
    range.set3d(box);
    prepareElement(context, &s.list().clips.root, &range.origin.x);
    return classifyRange(range, context);
  };
  MatSymb line = MatSymb::ofColor(0);
  context.symbology = &line;
  DamageRecord damage;
  context.damageRecord = &damage;
  EXPECT_TRUE(classify(-238, 205, -210, 238));
  EXPECT_TRUE(context.insideView);
  EXPECT_FALSE(context.subPixel);
  EXPECT_EQ(classify(100.2, 0, 100.9, 0.5), context.subPixel);
  EXPECT_TRUE(classify(-300, -300, 300, 300));
  EXPECT_FALSE(context.insideView);
  EXPECT_EQ(damage.x0, 0);
  EXPECT_EQ(damage.y1, 480);
  EXPECT_FALSE(classify(245, 0, 250, 1));
  line.width = 20;
  EXPECT_TRUE(classify(245, 0, 250, 1)) << "a thick line reaches into the view";
  s.view->renderState.rangeCulling = false;
  EXPECT_TRUE(classify(900, 0, 950, 1));
  EXPECT_TRUE(context.insideView);
  context.damageRecord = nullptr;
}

TEST(Ranges, HoldPointsAndSkipBreaks) {
  const Vec3d strip[] = {{1, 1, 1}, {3, 0, 1}, {DBL_MAX, 9, 9}, {2, 4, 1}};
  RangeRecord range;
  range.setFromLineStrip3d(4, strip);
  EXPECT_EQ(range.rangeMin, (Vec3f{0, -1, 0}));
  EXPECT_EQ(range.rangeMax, (Vec3f{2, 3, 0}));
  range.setFromPoints3d(0, nullptr);
  EXPECT_EQ(range.rangeMax, Vec3f());
  const double flat[] = {0, 0, 2, 2}, edge[] = {2, 1}, out[] = {2.5, 1};
  EXPECT_TRUE(pointInRange2d(flat, edge));
  EXPECT_FALSE(pointInRange2d(flat, out));
  EXPECT_FALSE(pointInRange3d(nullptr, flat));
}

}  // namespace
