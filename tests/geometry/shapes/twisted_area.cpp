// Outlines that lie in no plane: seen from above they cover what the same outline does when it is flat.
#include "tests/geometry/surfaces/solids/beside_surface.h"

namespace {

using Points = std::vector<Vec3d>;

// The points are handed over as bare doubles from the first x on, so they must lie without gaps in
// the vector, and the list must not be empty.
void addLine(RDElement* e, const Points& p) { rd_addLineStrip(e, int(p.size()), &p[0].x); }
// The degree is one less than the number of points, so all of them shape a single arc: three
// points give a parabola, four a cubic.
void addCurve(RDElement* e, const Points& p) { rd_addBezier(e, int(p.size()), int(p.size()) - 1, &p[0].x, nullptr, 0); }

// Corners around a circle, up and down in turns.
Points crown(int n) {
  Points all;
  for (int i = 0; i < n; ++i) {
    const double a = 2 * M_PI * i / n + 0.2;
    // With an even n the heights alternate all the way round. With five, corners 4 and 0 both lie
    // at -50, so one side is level.
    all.push_back({80 + 60 * std::cos(a), 80 + 60 * std::sin(a), i % 2 ? 50.0 : -50.0});
  }
  return all;
}

TEST(TwistedArea, CoversWhatItsOutlineDoes) {
  const Vec3d a{20, 30, 40}, b{130, 20, -40}, c{140, 120, 40}, d{30, 140, -40};
  struct Case {
    const char* what;
    // The outline goes through the second argument before it is drawn, so one case can be added
    // both twisted and flat.
    std::function<void(RDElement*, const std::function<Points(Points)>&)> add;
  };
  const auto polygon = [](int n) {
    return [n](RDElement* e, const auto& placed) {
      const Points p = placed(crown(n));
      rd_addShape(e, n, &p[0].x, 1);
    };
  };
  const auto pieces = [](std::vector<Points> all) {
    return [all](RDElement* e, const auto& placed) {
      rd_beginComplexShape(e, 1);
      // Two points make a straight side, more make a curve.
      for (const Points& p : all) p.size() == 2 ? addLine(e, placed(p)) : addCurve(e, placed(p));
      rd_endComplex(e);
    };
  };
  const Case cases[] = {
      {"quadrilateral", polygon(4)},
      {"pentagon", polygon(5)},
      {"hexagon", polygon(6)},
      {"lines", pieces({{a, b}, {b, c}, {c, d}, {d, a}})},
      {"one line", pieces({{a, b}, {b, c}, {c, d}})},
      {"two curves", pieces({{a, b}, {b, {155, 60, 0}, c}, {c, d}, {d, {10, 80, 0}, a}})},
      {"a nose", pieces({{a, b}, {b, {155, 60, 80}, {150, 90, 0}, c}, {c, d}, {d, a}})},
      {"two long curves", pieces({{a, {80, -20, 90}, b, c}, {c, {100, 170, -90}, {10, 150, 50}, a}})},
      {"petals", pieces({{a, {75, 5, 80}, b}, {b, {155, 70, 80}, c}, {c, {85, 150, 80}, d}, {d, {5, 85, 80}, a}})},
  };
  for (const Case& test : cases) {
    const auto flat = [](Points p) {
      for (Vec3d& v : p) v.z = 0;
      return p;
    };
    const Picture twisted = paintSolid({}, [&](RDElement* e) { test.add(e, [](Points p) { return p; }); });
    const Picture plane = paintSolid({}, [&](RDElement* e) { test.add(e, flat); });
    if (const char* folder = std::getenv("PICTURES"))
      twisted.writePng(std::string(folder) + "/twisted " + test.what + ".png");
    // Two empty pictures would agree as well, so the flat shape must first cover a fair area.
    EXPECT_GT(plane.pixels.size() - plane.count(paperColour), 5000u) << test.what;
    // Compared in both orders, so that neither picture may cover more than the other.
    EXPECT_EQ(strays(twisted, plane) + strays(plane, twisted), 0) << test.what;
  }
}

// As in a plane: a surface of 5,000 faces one over the other would only take time.
TEST(TwistedArea, EnclosesNothingWhereItsOutlineCrossesTooOften) {
  const auto paintStar = [](int corners) {
    Points star;
    for (int i = 0; i < corners; ++i) {
      // Each side leads over about two fifths of the circle. Five corners step by 2, which gives 5
      // crossings; 10001 step by 4000, which gives some 40 million.
      const double a = 2 * M_PI * i * (corners * 2 / 5) / corners;
      star.push_back({32 + 20 * std::cos(a), 24 + 20 * std::sin(a), i % 2 * 10.0});
    }
    BoundView view;
    rd_viewSmooth(view.view, 0, 0);
    view.element(rd_defineMatSymb(0, 0x00FF00, 1, 0), [&](RDElement* e) { rd_addShape(e, corners, &star[0].x, 1); });
    // Shading may darken the green, so any strength of it counts as long as red and blue are zero.
    const auto isGreen = [](uint32_t pixel) { return (pixel & 0xFF00FF) == 0 && (pixel & 0xFF00) > 0; };
    return std::ranges::count_if(view.paint().pixels, isGreen);
  };
  EXPECT_GT(paintStar(5), 100);
  EXPECT_EQ(paintStar(10001), 0);
}

}  // namespace
