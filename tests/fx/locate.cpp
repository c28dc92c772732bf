#include "tests/fx/fx_fixture.h"

namespace {

struct Locate : FxFixture {
  RDElement* const elements[2] = {reinterpret_cast<RDElement*>(8), reinterpret_cast<RDElement*>(16)};

  // An aperture of 6 x 6 units around (50, 50) on the plane z = -100.
  void begin(bool perspective, uint32_t mode = 5) {
    setView(perspective);
    const auto side = [&](float x, float sign) -> Plane {
      const Vec3f n = perspective ? normalized(Vec3f{100, 0, x}) : Vec3f{1, 0, 0};
      return {{perspective ? 0 : x, 0, 0}, n * sign};
    };
    const auto turned = [](const Plane& p) -> Plane {
      return {{p.point.y, p.point.x, p.point.z}, {p.normal.y, p.normal.x, p.normal.z}};
    };
    view.planes[0] = side(53, -1), view.planes[1] = side(47, 1);
    view.planes[2] = turned(view.planes[0]), view.planes[3] = turned(view.planes[1]);
    context.locate.mode = mode;
    context.locate.aperture = {50, 50, -100};
    context.locate.ray = perspective ? normalized(context.locate.aperture) : Vec3f{0, 0, 1};
    context.locate.hitElement = nullptr;
    context.element = elements[0];
    fx.attach(&context, FxMode::Locate);
  }
  void line(const Vec3f& a, const Vec3f& b) {
    const Vec3f points[] = {a, b};
    fx.lines({0, {2, points}});
  }
  void triangle(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
    const Vec3f points[] = {a, b, c};
    const uint16_t indices[] = {0, 1, 2};
    fx.faces({FaceKind::Triangles, 3, indices, 3, points});
  }
};

}  // namespace

TEST_F(Locate, TheNearestLineWinsAndAFaceBeatsAllLines) {
  for (const bool perspective : {false, true}) {
    begin(perspective);
    line({0, 60, -100}, {100, 60, -100});  // beside the aperture
    line({60, 0, -100}, {100, 40, -100});
    EXPECT_EQ(context.locate.hitElement, nullptr);
    line({0, 52, -100}, {100, 52, -100});
    EXPECT_EQ(context.locate.hitElement, elements[0]);
    EXPECT_NEAR(context.locate.hitPoint.x, 50, 1);
    EXPECT_NEAR(context.locate.hitPoint.y, 52, 0.01);

    context.element = elements[1];
    line({0, 47.5f, -100}, {100, 47.5f, -100});
    EXPECT_EQ(context.locate.hitElement, elements[0]) << "a line further off";
    line({0, 51, -100}, {100, 51, -100});
    EXPECT_EQ(context.locate.hitElement, elements[1]) << "a nearer line";

    context.element = elements[0];
    triangle({0, 0, -100}, {100, 0, -100}, {0, 300, -100});
    EXPECT_EQ(context.locate.hitElement, elements[0]) << "a face";
    EXPECT_EQ(context.locate.hitDistance2, 0);
    EXPECT_NEAR(context.locate.hitPoint.z, -100, 0.01);

    context.element = elements[1];
    triangle({0, 0, -200}, {400, 0, -200}, {0, 600, -200});
    EXPECT_EQ(context.locate.hitElement, elements[0]) << "a face behind it";
    triangle({0, 0, -50}, {100, 0, -50}, {0, 300, -50});
    EXPECT_EQ(context.locate.hitElement, elements[1]) << "a face before it";
    EXPECT_NEAR(context.locate.hitPoint.z, -50, 0.01);
    fx.detach();
  }
}

// The cursor is exactly on the edge between two faces; another face lies behind them.
TEST_F(Locate, FindsNothingThroughTheEdgeBetweenTwoFaces) {
  for (const bool perspective : {false, true})
    for (int i = 1; i < 100; ++i) {
      begin(perspective);
      context.element = elements[1];
      triangle({0, 0, -200}, {400, 0, -200}, {0, 600, -200});
      context.element = elements[0];
      const float z = -110 - float(i) / 7, k = perspective ? z / -100 : 1, x = 30 * std::cos(i), y = 30 * std::sin(i);
      const Vec3f a{50 * k + x, 50 * k + y, z}, b{50 * k - 2 * x, 50 * k - 2 * y, z};
      triangle(a, b, {50 * k - y, 50 * k + x, z});
      triangle(b, a, {50 * k + y, 50 * k - x, z});
      EXPECT_EQ(context.locate.hitElement, elements[0]) << perspective << ' ' << i;
      EXPECT_NEAR(context.locate.hitPoint.z, z, 0.01);
      fx.detach();
    }
}

TEST_F(Locate, ReportsTheNormalOfTheSideThatTheFaceTurnsToTheEye) {
  begin(false, 8 | 5);
  triangle({0, 0, -10}, {100, 0, -10}, {0, 200, -10});
  EXPECT_EQ(context.locate.hitNormal, (Vec3f{0, 0, 1}));
  context.locate.hitElement = nullptr;
  fx.setSideFlag(1);
  triangle({0, 0, -10}, {100, 0, -10}, {0, 200, -10});
  EXPECT_EQ(context.locate.hitNormal, (Vec3f{0, 0, -1}));
}

TEST_F(Locate, IgnoresWhatIsNoPlace) {
  const float nan = NAN, inf = INFINITY;
  for (const bool perspective : {false, true}) {
    begin(perspective);
    line({nan, 50, -100}, {100, 50, -100});
    line({0, 50, -100}, {inf, 50, -100});
    triangle({0, 0, nan}, {100, 0, -100}, {0, 200, -100});
    line({0, 50, 0}, {100, 50, 0});  // through the eye's plane
    EXPECT_EQ(context.locate.hitElement, nullptr);
    line({0, 52, -100}, {100, 52, -100});
    EXPECT_EQ(context.locate.hitElement, elements[0]);
    fx.detach();
  }
}

TEST_F(Locate, FindsSegmentsOfEveryKindOfLineString) {
  // Only the last segment of each passes the cursor.
  const Vec3f strip[] = {{0, 0, -5}, {0, 50, -5}, {100, 50, -5}};
  const Vec3f pairs[] = {{0, 0, -5}, {100, 0, -5}, {0, 50, -5}, {100, 50, -5}};
  const Vec2d flat[] = {{0, 0}, {0, 50}, {100, 50}};
  const uint16_t indices[] = {0, 1, 2, 3};
  context.placement.translation.z = -5;
  const LineSet sets[] = {
      {0, {3, strip}}, {LineFlag::Segments, {4, pairs}}, {0, {4, pairs}, nullptr, 4, indices}, {0, {3, flat}}};
  for (const LineSet& set : sets) {
    begin(false);
    fx.lines(set);
    EXPECT_EQ(context.locate.hitDistance2, 0);
    EXPECT_EQ(context.locate.hitElement, elements[0]);
    fx.detach();
  }
}
