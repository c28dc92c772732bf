/*
 * Paints lines, points, arcs and splines into small pictures and compares the pixels with
 * formulas, with points worked out by hand, or with a second picture that must look the same. The
 * usual path is a symbology, an element filled by a callback in a BoundView, a paint and then the
 * Picture; a few tests draw at once between rdi_beginPaint and rdi_endPaint, and one sends its
 * curves to a plot output. Finishes, dash lengths and textures are defined under numbers without
 * naming a view, so a test that reuses a number defines it anew before it paints.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <functional>
#include <limits>
#include <string>
#include <vector>

#include "base/vec.h"
#include "displaylist/element.h"
#include "tests/support/exported_path.h"
#include "tests/support/exported_picture.h"

namespace {

constexpr int width = 200, height = 200;
// Pictures hold red in the highest of the three bytes, while symbologies take it in the lowest.
// The line colour 0x0000C0 of thin() is therefore read back as red, 0xC00000, and its fill
// 0xFFC080 as blue, 0x80C0FF.
constexpr uint32_t red = 0xC00000, blue = 0x80C0FF, paper = 0xFFFFFF;
const RDMatSymb* thin() { return rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0); }

// The eye sees the plane z = 0 as in the first view: pixel for pixel.
void lookInPerspective(RDView* view) {
  // The plane z = 0 lies 400 in front of the eye, which is also the distance passed after 100 and
  // 1000. The window there measures 200 by 200 units for as many pixels, so a unit is a pixel, and
  // the up vector along -y lets y grow downwards as it does in the picture.
  const double eye[] = {width / 2.0, height / 2.0, -400}, direction[] = {0, 0, 1}, up[] = {0, -1, 0};
  rd_defineCamera(view, eye, direction, up, -width / 2.0, width / 2.0, -height / 2.0, height / 2.0, 100, 1000, 400, 1);
}

using Curve = std::function<Vec2d(double t)>;

// Every point of the curve is painted, and nothing further than a pixel and a half from it.
void expectCurve(const Picture& picture, const Curve& curve, const char* what) {
  // The samples lie far closer than pixels: a circle of radius 70 is about 440 pixels long, which
  // 4000 steps divide into 0.11 each. Gaps between samples therefore can't be mistaken for faults
  // of the painted curve.
  std::vector<Vec2d> points;
  for (int i = 0; i <= 4000; ++i) points.push_back(curve(i / 4000.0));
  size_t missing = 0, stray = 0;
  for (const Vec2d p : points) {
    // The search below looks one pixel to each side, so a point nearer to the border than that
    // would read outside the picture. Points that lie beyond the view are skipped in the same way,
    // which lets a caller pass a curve that is only partly visible.
    if (p.x < 1 || p.y < 1 || p.x > width - 2 || p.y > height - 2) continue;
    bool painted = false;
    for (int y = -1; y <= 1; ++y)
      for (int x = -1; x <= 1; ++x)
        painted |= picture.at(int(std::lround(p.x)) + x, int(std::lround(p.y)) + y) != paper;
    missing += !painted;
  }
  // This is the opposite question: each inked pixel looks for its nearest sample. The samples
  // outside the view still count here, as ink at the border may be closest to one of them. The
  // cost is the number of inked pixels times 4001, which suits thin lines and not filled areas.
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      if (picture.at(x, y) == paper) continue;
      double nearest = DBL_MAX;
      for (const Vec2d p : points) nearest = std::min(nearest, length(p - Vec2d{double(x), double(y)}));
      stray += nearest > 1.6;
    }
  EXPECT_EQ(missing, 0u) << what;
  EXPECT_EQ(stray, 0u) << what;
}

Vec2d deBoorCubic(const double (&p)[5][2], double t) {  // knots 0 0 0 0 .5 1 1 1 1
  const double k[] = {0, 0, 0, 0, 0.5, 1, 1, 1, 1};
  // The knot span decides which four poles take part: below 0.5 it is m = 3 with poles 0 to 3,
  // from 0.5 on m = 4 with poles 1 to 4. At t = 1 the second span still holds, so that no divisor
  // is zero.
  const int m = t < 0.5 ? 3 : 4;
  Vec2d d[4];
  for (int i = 0; i < 4; ++i) d[i] = {p[m - 3 + i][0], p[m - 3 + i][1]};
  // Each round blends neighbours in place, and i runs downwards so that d[i - 1] is still the
  // value of the round before. With t = 0.25 the first round uses a = 0.25 for i = 3 and i = 2,
  // and a = 0.5 for i = 1, because there the knots run from 0 to 0.5.
  for (int r = 1; r < 4; ++r)
    for (int i = 3; i >= r; --i) {
      const double a = (t - k[m - 3 + i]) / (k[m + 1 + i - r] - k[m - 3 + i]);
      d[i] = d[i - 1] * (1 - a) + d[i] * a;
    }
  return d[3];
}

TEST(Curves, LieWhereTheirFormulaPutsThem) {
  // These arrays are static so that the lambdas below can use them without a capture, and so that
  // the pointer which around copies into its result stays valid.
  static const double up[] = {0, 0, 1}, x[] = {1, 0, 0}, y[] = {0, 1, 0}, centre[] = {100, 90, 0},
                      corner[] = {190, 10, 0};
  static const double square[4][3] = {{20, 20, 0}, {180, 30, 0}, {170, 180, 0}, {10, 150, 0}};
  static const double poles[5][2] = {{10, 20}, {60, 180}, {100, 10}, {150, 190}, {190, 60}};
  struct Case {
    const char* what;
    std::function<void(RDElement*)> add;
    Curve curve;
  };
  // Gives an ellipse as a function of t from 0 to 1. The y axis points down the picture, as in the
  // elements, so a positive sweep turns from right to down in both.
  const auto around = [](const double* c, double rx, double ry, double from, double sweep) {
    return [=](double t) {
      return Vec2d{c[0] + rx * std::cos(from + sweep * t), c[1] + ry * std::sin(from + sweep * t)};
    };
  };
  const Case cases[] = {
      {"circle", [](RDElement* e) { rd_addCircle(e, centre, up, 70, 0); }, around(centre, 70, 70, 0, 2 * M_PI)},
      {"circle across a corner of the view", [](RDElement* e) { rd_addCircle(e, corner, up, 70, 0); },
       around(corner, 70, 70, 0, 2 * M_PI)},
      {"half an ellipse", [](RDElement* e) { rd_addArc(e, centre, x, y, 80, 40, 0.5, M_PI); },
       around(centre, 80, 40, 0.5, M_PI)},
      {"cubic B-spline",
       [](RDElement* e) {
         // The formula works on pairs, while the element takes three coordinates a pole, so a z of
         // 0 is put in.
         std::vector<double> p;
         for (const auto& pole : poles) p.insert(p.end(), {pole[0], pole[1], 0});
         // No knots are passed, and the expected curve has 0.5 as its one inner knot. The test
         // thereby also fixes which knots are used when the caller gives none: evenly spaced, with
         // the ends repeated so that the curve starts and stops at its outer poles.
         rd_addBSpline(e, 4, 0, 5, 0, p.data(), nullptr, 0, nullptr);
       },
       [](double t) { return deBoorCubic(poles, std::min(t, 0.999999)); }},
      {"closed B-spline", [](RDElement* e) { rd_addBSpline(e, 3, 1, 4, 0, &square[0][0], nullptr, 0, nullptr); },
       [](double t) {
         // Four poles in a ring give four quadratic spans, and span k blends the poles k - 1, k
         // and k + 1. At t = 0 the weights are 1/2, 1/2 and 0, which is the middle of (10, 150)
         // and (20, 20), or (15, 85). The min keeps t = 1 in span 3 with u = 1, where the same
         // point comes out, so the curve closes.
         const int k = std::min(int(t * 4), 3);
         const double u = t * 4 - k, *a = square[(k + 3) % 4], *b = square[k], *c = square[(k + 1) % 4];
         const double wa = (1 - u) * (1 - u) / 2, wc = u * u / 2, wb = 1 - wa - wc;
         return Vec2d{a[0] * wa + b[0] * wb + c[0] * wc, a[1] * wa + b[1] * wb + c[1] * wc};
       }},
      {"rational Bezier: a quarter circle",
       [](RDElement* e) {
         // The middle pole is passed at its own place (180, 20), not multiplied by its weight.
         // With the weight cos 45° the three poles make an exact quarter of the circle of radius
         // 160 around (20, 180).
         const double p[] = {20, 20, 0, 180, 20, 0, 180, 180, 0}, w[] = {1, M_SQRT1_2, 1};
         rd_addBezier(e, 3, 3, p, w, 0);
       },
       [](double t) {
         // The angle here doesn't run at the speed of the Bezier's own parameter. That does no
         // harm, since expectCurve compares sets of points and not the moments at which they are
         // reached.
         return Vec2d{20 + 160 * std::sin(t * M_PI_2), 180 - 160 * std::cos(t * M_PI_2)};
       }},
  };
  for (const Case& c : cases)
    for (const bool perspective : {false, true}) {
      // A new view for each case keeps the ink of the case before out of the picture. The
      // perspective pass expects the very same pixels, as lookInPerspective leaves the plane z = 0
      // where it was.
      BoundView view(width, height);
      if (perspective) lookInPerspective(view.view);
      view.element(thin(), c.add);
      expectCurve(view.paint(), c.curve, c.what);
    }
}

TEST(Curves, EllipsesAreFilledInsideAndAcrossTheView) {
  // With its centre at 180 the circle reaches to x = 240, beyond the 200 columns, so its outline
  // is cut by the border and the fill must still be closed along it.
  for (const double cx : {100.0, 180.0}) {
    const double centre[] = {cx, 100, 0}, up[] = {0, 0, 1};
    BoundView view(width, height);
    view.element(thin(), [&](RDElement* e) { rd_addCircle(e, centre, up, 60, 1); });
    const Picture picture = view.paint();
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        if (const double r = std::hypot(x - cx, y - 100); std::abs(r - 60) > 1.5) {
          ASSERT_EQ(picture.at(x, y), r < 60 ? blue : paper) << x << ' ' << y << " of the circle at " << cx;
        }
  }
}

TEST(Curves, LineStringsBreakAndPointsHaveColours) {
  // A vertex whose x is DBL_MAX is no point but a break. The strip becomes two lines, from (10,
  // 10) to (60, 10) and from (60, 50) to (10, 50), and the pixel (60, 30) would be inked if they
  // were joined. The five passed as the count includes the break.
  const double strip[] = {10, 10, 0, 60, 10, 0, DBL_MAX, 0, 0, 60, 50, 0, 10, 50, 0},
               points[] = {100, 20, 0, 110, 20, 0};
  // Three bytes a point, red first: the first point is red and the second is blue, whatever the
  // line colour of the symbology is.
  const uint8_t colours[] = {255, 0, 0, 0, 0, 255};
  BoundView view(width, height);
  view.element(thin(), [&](RDElement* e) {
    rd_addLineStrip(e, 5, strip);
    rd_addPoints(e, 2, points, colours);
  });
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(30, 10), red);
  EXPECT_EQ(picture.at(30, 50), red);
  EXPECT_EQ(picture.at(60, 30), paper);
  EXPECT_EQ(picture.at(100, 20), 0xFF0000u);
  EXPECT_EQ(picture.at(110, 20), 0x0000FFu);
}

// A wide corner between (40, 40), (120, 40) and (120, 120), 20 wide.
Picture wideCorner(uint32_t caps, uint32_t joins) {
  BoundView view(width, height);
  rd_defineLineFinishes(1, caps, joins, M_PI);
  // The caps and joins come from finishes 1, which the symbology names in its last argument but
  // one. No width in pixels is given, so the 20 are units of the drawing, and the ribbon reaches
  // 10 to each side.
  const double points[] = {40, 40, 0, 120, 40, 0, 120, 120, 0};
  view.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 20, 20, 0, 1, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 3, points); });
  return view.paint();
}

TEST(Curves, PointsHaveTheirColourBesideATexturedLine) {
  BoundView bound(width, height, 0.5f, 0.5f, 0.5f);
  // The same value in the three colour bytes makes the texels read alike in either byte order, so
  // that 0x808080 can be expected as it stands.
  const std::vector<uint32_t> texels(16 * 16, 0xFF808080);
  rd_defineTexture(7, nullptr, 16, 16, 0, 0, texels.data());
  // This ties texture 7 to the line style 4, and the symbology below refers to the style alone.
  rd_setLineTexture(4, 7);
  const double point[] = {100, 75, 0}, ends[] = {20, 150, 0, 180, 150, 0};
  bound.element(rd_defineMatSymbExt(0x0000C0, 0, 9, 0, 0, 0, 0, 4, 0), [&](RDElement* e) {
    // The point stands between two textured lines, so the drawing has to leave the texture for it
    // and take it up again afterwards. If the texture stayed on, the point would turn grey instead
    // of red.
    rd_addLineStrip(e, 2, ends);
    rd_addPoints(e, 1, point, nullptr);
    rd_addLineStrip(e, 2, ends);
  });
  const Picture picture = bound.paint();
  EXPECT_EQ(picture.at(100, 75), red);
  EXPECT_EQ(picture.at(100, 150), 0x808080u);
}

TEST(WideLines, HaveTheirJoinsAndCaps) {
  // Caps and joins are separate arguments that use the same bits, so a Bevel and a Square are both
  // 1 and mean different things by their place.
  enum : uint32_t { Bevel = 1, Miter = 2, Round = 4, Square = 1, Pointed = 2, RoundCap = 4 };
  struct Case {
    uint32_t caps, joins;
    int x, y;
    bool painted;
  };
  // The outer corner of the ribbon is at (130, 30). A mitre fills it, and so paints (128, 32). A
  // bevel cuts along x - y = 90, so that (124, 35) with 89 is inside and (128, 32) with 96 is not.
  // A round join has a radius of 10 around (120, 40): (126, 34) is 8.5 away and inside, (129, 31)
  // is 12.7 away and outside. The caps are tested in the same manner around the start at (40, 40),
  // where a square one reaches back to x = 30.
  const Case cases[] = {
      {0, 0, 80, 40, true},        {0, 0, 126, 33, false},       {0, Miter, 128, 32, true},
      {0, Bevel, 124, 35, true},   {0, Bevel, 128, 32, false},   {0, Round, 126, 34, true},
      {0, Round, 129, 31, false},  {0, Bevel, 115, 55, true},    {0, 0, 35, 40, false},
      {Square, 0, 32, 33, true},   {Pointed, 0, 32, 40, true},   {Pointed, 0, 32, 33, false},
      {RoundCap, 0, 32, 40, true}, {RoundCap, 0, 32, 32, false},
  };
  for (const Case& c : cases)
    EXPECT_EQ(wideCorner(c.caps, c.joins).at(c.x, c.y) == red, c.painted)
        << "caps " << c.caps << ", joins " << c.joins << " at " << c.x << ' ' << c.y;
}

// Also between segments that are shorter than the line is wide.
TEST(WideLines, JoinSegmentsThatTurnBack) {
  for (const uint32_t join : {2u, 4u}) {
    BoundView view(width, height);
    rd_defineLineFinishes(1, 0, join, 0);
    const double line[] = {70, 100, 0, 100, 100, 0, 60, 110, 0};
    view.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 40, 40, 0, 1, 0),
                 [&](RDElement* e) { rd_addLineStrip(e, 3, line); });
    EXPECT_EQ(view.paint().at(112, 102), red) << "join " << join;
  }
}

// No cap, join or dash depends on where the view cuts a line.
TEST(Curves, LookTheSameWhereverTheViewCutsThem) {
  struct Case {
    const char* what;
    double widthFrom, widthTo;
    bool dashed;
    std::function<void(RDElement*, double, double)> add;
  };
  static const double up[] = {0, 0, 1};
  // The adders take an offset and move the geometry itself, while the view stays where it is.
  // Comparing pictures at different offsets thus asks whether the border of the view has any
  // influence.
  const auto corner = [](RDElement* e, double x, double y) {
    const double p[] = {x + 40, y + 40, 0, x + 120, y + 40, 0, x + 120, y + 120, 0};
    rd_addLineStrip(e, 3, p);
  };
  const auto square = [](RDElement* e, double x, double y) {
    const double p[] = {x + 40, y + 40, 0,       x + 160, y + 40, 0,      x + 160, y + 160,
                        0,      x + 40, y + 160, 0,       x + 40, y + 40, 0};
    rd_addLineStrip(e, 5, p);
  };
  const auto circle = [](RDElement* e, double x, double y) {
    const double centre[] = {x + 100, y + 100, 0};
    rd_addCircle(e, centre, up, 60, 0);
  };
  const auto spline = [](RDElement* e, double x, double y) {
    const double p[] = {x + 30, y + 30, 0, x + 180, y + 30, 0, x + 20, y + 170, 0, x + 170, y + 170, 0};
    rd_addBezier(e, 4, 4, p, nullptr, 0);
  };
  const Case cases[] = {{"thin corner", 0, 0, false, corner},     {"wide corner", 20, 20, false, corner},
                        {"dashed square", 20, 20, true, square},  {"thin circle", 0, 0, false, circle},
                        {"wide circle", 20, 20, false, circle},   {"dashed circle", 20, 20, true, circle},
                        {"tapered spline", 4, 30, false, spline}, {"dashed spline", 10, 10, true, spline}};
  const float dashes[] = {23, 11};
  // Number 11 gets dash lengths as well as finishes, number 12 finishes alone. The cases pick 11
  // when dashed, 12 when wide and solid, and 0 when thin.
  rd_defineLineDashLengths(11, 1, dashes), rd_defineLineFinishes(11, 4, 4, M_PI), rd_defineLineFinishes(12, 4, 4, M_PI);
  for (const Case& c : cases) {
    const auto painted = [&](int dx, int dy) {
      BoundView view(width, height);
      // A world width of zero means a thin line here, which gets a width of one pixel instead. The
      // taper is given by two different widths, from 4 to 30.
      const RDMatSymb* symbology = rd_defineMatSymbExt(0x0000C0, 0, c.widthTo ? 0 : 1, 0, c.widthFrom, c.widthTo, 0,
                                                       c.dashed    ? 11
                                                       : c.widthTo ? 12
                                                                   : 0,
                                                       0);
      view.element(symbology, [&](RDElement* e) { c.add(e, dx, dy); });
      return view.paint();
    };
    const Picture whole = painted(0, 0);
    for (const auto& [dx, dy] :
         std::vector<std::pair<int, int>>{{-60, 0}, {-110, 0}, {60, 0}, {100, 0}, {0, -70}, {0, 110}, {90, -80}}) {
      const Picture moved = painted(dx, dy);
      // Inside and at the edge of the view a curve takes different roads: half a pixel may lie between them.
      const auto near = [](const Picture& picture, int x, int y, bool inked) {
        for (int i = 0; i < 9; ++i)
          if ((picture.at(x - 1 + i % 3, y - 1 + i / 3) != paper) == inked) return true;
        return false;
      };
      // The comparison covers the part that both pictures show. For a move of (-60, 0) that is the
      // columns 1 to 138 of the moved picture, which are 61 to 198 of the whole one. One pixel is
      // left out at the rims for the neighbours that near reads. Both directions are needed: the
      // first finds ink that is too much, the second ink that is lacking.
      size_t others = 0;
      for (int y = std::max(0, dy) + 1; y < std::min(height, height + dy) - 1; ++y)
        for (int x = std::max(0, dx) + 1; x < std::min(width, width + dx) - 1; ++x)
          others += !near(whole, x - dx, y - dy, moved.at(x, y) != paper) ||
                    !near(moved, x, y, whole.at(x - dx, y - dy) != paper);
      EXPECT_LE(others, 5u) << c.what << " moved by " << dx << ' ' << dy;
    }
  }
}

// A hundred pixels a unit, far from the origin of the world.
TEST(Curves, LongLinesReachTheEdgesOfTheView) {
  // At 5e6 neighbouring floats are 0.5 units apart, which is 50 pixels at this scale. The
  // positions therefore have to stay doubles until they are taken relative to the view.
  constexpr double x = 5e6, y = 3e6;
  for (const double reach : {1e3, 1e5, 1e6, 4e6, 1e8, 1e10})
    for (const auto& [dx, dy] : {std::pair(1, 0), {0, 1}, {1, 1}, {1, -1}}) {
      BoundView window(width, height);
      // The view spans from -1 to 1 around (x, y), so its 200 pixels show 2 units. Even the
      // shortest reach of 1000 units leaves it on both sides.
      const double far[][3] = {{x - 1, y - 1, -10}, {x + 1, y - 1, -10}, {x - 1, y + 1, -10}},
                   near[] = {x - 1, y - 1, 10};
      rd_defineFrustum(window.view, far[0], far[1], far[2], near, 1);
      const double ends[] = {x - reach * dx, y - reach * dy, 0, x + reach * dx, y + reach * dy, 0};
      window.element(thin(), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
      // The expected line runs from edge to edge of the picture, not between the real ends. As y
      // points upwards in this view, the direction (1, 1) starts at (0, 200) and ends at (200, 0).
      const Curve line = [&, dx = dx, dy = dy](double t) {
        return Vec2d{width * (0.5 + (t - 0.5) * dx), height * (0.5 - (t - 0.5) * dy)};
      };
      SCOPED_TRACE(testing::Message() << dx << ' ' << dy);
      expectCurve(window.paint(), line, std::to_string(reach).c_str());
    }
}

TEST(Curves, GoOnFromACornerOnTheBorder) {
  for (const auto& [outside, border] : {std::pair(Vec3d{-20, 90, 0}, Vec3d{0, 100, 0}),
                                        {{220, 90, 0}, {width, 100, 0}},
                                        {{90, -20, 0}, {100, 0, 0}},
                                        {{90, 220, 0}, {100, height, 0}}}) {
    // The second point lies exactly on the border. Clipping the first segment leaves at most that
    // one point in view, and the next segment must still start from there. The middle of it is
    // checked, for instance (50, 100) for a border point of (0, 100).
    const Vec3d points[] = {outside, border, {100, 100, 0}};
    BoundView bound(width, height);
    // The address of the first x serves as an array of doubles, which asks of Vec3d that it
    // consists of three doubles in a row.
    bound.element(thin(), [&](RDElement* e) { rd_addLineStrip(e, 3, &points[0].x); });
    const Vec3d middle = (points[1] + points[2]) * 0.5;
    EXPECT_NE(bound.paint().at(int(middle.x), int(middle.y)), paper) << border.x << ' ' << border.y;
  }
}

TEST(Curves, DashesStayInTheirPlacesWhenTheViewMoves) {
  // The far line is 6e5 units long and nearly wholly out of view, so its dashes have to be counted
  // from an end that is 3e5 away. The views show 200 units of it at different places.
  static const double points[] = {-50, 40, 0, 150, 40, 0, 150, 160, 0, 20, 160, 0}, centre[] = {40, 90, 0},
                      up[] = {0, 0, 1}, far[] = {-3e5, 90, 0, 3e5, 90, 0};
  struct {
    const char* what;
    std::function<void(RDElement*)> add;
    int lineWidth;
    size_t most;  // pixels that may differ: how a curve is divided depends on rounding
  } const cases[] = {
      {"line", [](RDElement* e) { rd_addLineStrip(e, 4, points); }, 1, 0},
      {"wide line", [](RDElement* e) { rd_addLineStrip(e, 4, points); }, 4, 0},
      {"line from afar", [](RDElement* e) { rd_addLineStrip(e, 2, far); }, 1, 0},
      {"wide line from afar", [](RDElement* e) { rd_addLineStrip(e, 2, far); }, 4, 0},
      {"circle", [](RDElement* e) { rd_addCircle(e, centre, up, 80, 0); }, 1, 40},
      {"spline", [](RDElement* e) { rd_addBSpline(e, 4, 0, 4, 0, points, nullptr, 0, nullptr); }, 1, 40},
  };
  // The clip is a head followed by its planes, so the bytes hold one of each. They are zeroed,
  // aligned for doubles and stay alive for as long as the views of this test use them.
  alignas(8) std::byte memory[sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane)] = {};
  auto* above = reinterpret_cast<ClipDefinitionPiece*>(memory);
  above->count = 1;
  // The normal (0.6, 0.8, 0) has the length 1, and what has 0.6 x + 0.8 y above 50 is kept. The
  // start of the line at (-50, 40) gives 2 and is cut off, the corner (150, 40) gives 122 and
  // stays.
  above->planes[0] = {{0.6, 0.8, 0}, 50, 0};
  for (const auto& c : cases)
    for (const bool clipped : {false, true}) {
      BoundView bound(width, height);
      rd_defineTransClip(bound.view, 1, 0, nullptr, 0, clipped ? above : nullptr);
      rd_pushTransClip(bound.view, 1);
      bound.element(rd_defineMatSymb(0, 0, c.lineWidth, 0xFF00F0F0), c.add);
      // Here the view moves and the element stays as it was stored. The window is 200 units wide
      // for 200 pixels, so moves by whole units are moves by whole pixels and the pictures can be
      // compared exactly.
      const auto look = [&](int x, int y) {
        const double p0[] = {x + 0., y + 0., -9}, p1[] = {x + 200., y + 0., -9}, p2[] = {x + 0., y + 200., -9},
                     near[] = {x + 0., y + 0., 9};
        rd_defineFrustum(bound.view, p0, p1, p2, near, 1);
        return bound.paint();
      };
      const Picture whole = look(-50, 0);
      for (const auto& [x, y] : {std::pair(-23, 0), {0, 60}, {30, 33}, {60, -5}}) {
        const Picture part = look(x, y);
        size_t moved = 0;  // but for the rims of the pictures
        for (int row = 3; row < height - 3; ++row)
          for (int column = 3; column < width - 3; ++column) {
            // Finds the pixel of the whole picture that shows the same place. The whole view
            // starts at x = -50, so column 10 of a part that starts at -23 shows x = -13, which is
            // column 37 there. Rows count downwards while y grows upwards, which is why y is
            // subtracted.
            const int at = column + x + 50, r = row - y;
            if (at >= 3 && r >= 3 && at < width - 3 && r < height - 3) moved += part.at(column, row) != whole.at(at, r);
          }
        EXPECT_LE(moved, c.most) << c.what << ' ' << clipped << ' ' << x << ' ' << y;
      }
    }
}

TEST(Curves, DashesRunOnOverWhatAClipCutsOff) {
  const double points[] = {10, 40, 0, 190, 50, 0, 100, 180, 0};
  alignas(8) std::byte memory[sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane)] = {};
  auto* right = reinterpret_cast<ClipDefinitionPiece*>(memory);
  right->count = 1;
  right->planes[0] = {{1, 0, 0}, 77, 0};
  // The modes are passed as functions, since a line takes its own way to the picture in each of
  // them. The dashes must run on in both.
  for (const auto display : {rd_viewWireframe, rd_viewRasterHLine})
    for (const int lineWidth : {1, 4}) {
      BoundView bound(width, height);
      display(bound.view, 0, 0);
      rd_defineTransClip(bound.view, 1, 0, nullptr, 0, nullptr);
      rd_pushTransClip(bound.view, 1);
      bound.element(rd_defineMatSymb(0, 0, lineWidth, 0xFF00F0F0),
                    [&](RDElement* e) { rd_addLineStrip(e, 3, points); });
      const Picture whole = bound.paint();
      // The clip with the number 1 is replaced between two paints of the same stored element. The
      // dashes must still be counted from the true start of the strip at x = 10, not from the
      // place where the plane at x = 77 cuts it.
      rd_defineClip(bound.view, 1, right);
      const Picture cut = bound.paint();
      size_t moved = 0;
      // The columns begin three pixels beyond the plane at 77, so that the cut edge itself isn't
      // compared. Dashes that began anew at the cut would be shifted along the whole rest of the
      // line.
      for (int y = 0; y < height; ++y)
        for (int x = 80; x < width; ++x) moved += cut.at(x, y) != whole.at(x, y);
      EXPECT_LE(moved, 20u) << lineWidth << ' ' << (display == rd_viewWireframe);  // where dashes begin and end
    }
}

// Of a line along y = 10.
size_t inkedColumns(const Picture& picture) {
  size_t inked = 0;
  for (int x = 0; x < width; ++x) inked += picture.at(x, 10) != paper;
  return inked;
}

TEST(Curves, DashesShowHoweverFarTheLineReaches) {
  const float dashes[] = {8, 8};
  rd_defineLineDashLengths(5, 1, dashes);
  // At 1e8 neighbouring floats lie 8 apart, as much as a whole dash. Lengths along such a line
  // can't be kept in floats without losing the pattern in view.
  for (const double reach : {1e5, 1e7, 1e8})
    for (const bool lengths : {false, true}) {
      BoundView bound(width, 20);
      const double ends[] = {-reach, 10, 0, reach, 10, 0};
      bound.element(lengths ? rd_defineMatSymbExt(0, 0, 1, 0, 0, 0, 0, 5, 0) : rd_defineMatSymb(0, 0, 1, 0xFF00FF00),
                    [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
      // Dashes and gaps of equal length leave about 100 of the 200 columns inked, and 60 to 140
      // are accepted. A solid line would give 200 and a lost one 0, so both are found.
      EXPECT_NEAR(double(inkedColumns(bound.paint())), width / 2, width / 5) << reach << ' ' << lengths;
    }
}

TEST(Curves, DashesShowHoweverLargeTheArcIs) {
  const double right[] = {1, 0, 0}, down[] = {0, 1, 0};
  for (double radius = 1e5; radius < 3e7; radius *= 2) {
    BoundView bound(width, 20);
    // The arc passes (100, 10) at the angle pi / 2, which lies between its start at 0.4 and its
    // end at 1.9. With the smallest radius it leaves the row y = 10 by 100 * 100 / (2 * 1e5) =
    // 0.05 pixels at the sides of the view, so inkedColumns can read it like a straight line.
    const double centre[] = {100, 10 - radius, 0};  // whose lowest point lies in the view
    bound.element(rd_defineMatSymb(0, 0, 1, 0xFF00FF00),
                  [&](RDElement* e) { rd_addArc(e, centre, right, down, radius, radius, 0.4, 1.5); });
    EXPECT_NEAR(double(inkedColumns(bound.paint())), width / 2, width / 5) << radius;
  }
}

TEST(Curves, PassTheEyeAlongTheirCourse) {
  const double eye[] = {0, 0, 0}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  const double poles[] = {-0.2, -0.2, -3, 0, 0.2, -2.8, 0.1, -0.55, -2.2, 0, 0, 200};
  std::vector<double> points;
  for (int i = 0; i <= 1000; ++i)
    for (int axis = 0; axis < 3; ++axis) {
      // The polyline stops at t = 0.3. The eye looks along -z, and by then z has risen from -3 to
      // about 2.7, so the curve is already behind it. From there on the pole at z = 200 outweighs
      // the others, and nothing more can come into view.
      const double t = i / 1000. * 0.3, s = 1 - t, *p = poles + axis;
      points.push_back(s * s * s * p[0] + 3 * s * s * t * p[3] + 3 * s * t * t * p[6] + t * t * t * p[9]);
    }
  Picture pictures[2];
  for (const bool curve : {false, true}) {
    BoundView bound(width, height);
    rd_defineCamera(bound.view, eye, ahead, up, -1, 1, -1, 1, 1, 100, 1, 1);
    bound.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      curve ? rd_addBezier(e, 4, 3, poles, nullptr, 0) : rd_addLineStrip(e, 1001, points.data());
    });
    // The flag is the index: 0 holds the polyline that serves as the model, 1 the Bezier.
    pictures[curve] = bound.paint();
  }
  // Two blank pictures would be equal too, so first make sure that the polyline has painted
  // something.
  EXPECT_LT(pictures[0].count(paper), size_t(width * height - 10));
  EXPECT_LT(pictures[1].differences(pictures[0], 160), 10u);
}

TEST(Curves, ReachTheBorderOfAPerspectiveViewAsTheyPassIt) {
  const double eye[] = {0, 0, 0}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1};
  const double points[] = {-3, 2, -2, 2, 400, -2, 6, 3, -3, -3, 2, 2};
  for (const auto& [lineWidth, style] : {std::pair(9, 0u), {9, 0xFF00F0F0}, {1, 0xFF00F0F0}}) {
    const auto look = [&](int left, int bottom, int columns, int rows) {
      BoundView bound(columns, rows);
      bound.element(rd_defineMatSymb(0, 0, lineWidth, style), [&](RDElement* e) { rd_addLineStrip(e, 4, points); });
      // The camera's window is given in 64ths at the distance 1, so a pixel has the same size for
      // any number of rows. A slice thus shows exactly the rows that it takes up in the whole
      // picture, without scaling.
      rd_defineCamera(bound.view, eye, ahead, up, left / 64., (left + columns) / 64., bottom / 64.,
                      (bottom + rows) / 64., 1, 1000, 1, 1);
      return bound.paint();
    };
    const Picture whole = look(-100, -100, 200, 200);
    for (int top = 0; top < 200; top += 20) {
      // Rows count from the top and the window from below. The slice for top = 0 covers 80 to 100,
      // the highest 20 rows, and the one for top = 180 starts at -100.
      const Picture part = look(-100, 80 - top, 200, 20);
      size_t differing = 0;  // by rounding; the rims are less smooth
      for (int row = 2; row < 18; ++row)
        for (int column = 2; column < 198; ++column) differing += part.at(column, row) != whole.at(column, top + row);
      EXPECT_LT(differing, 12u) << lineWidth << ' ' << style << ' ' << top;
    }
  }
}

TEST(Curves, SidesLookTheSameWhenTheirEndsAreOutsideTheView) {
  const auto side = [](double top, double bottom, bool closed, int32_t lineWidth) {
    // The left side stands at 60.3, not in the middle of a pixel, so a slightly different course
    // can already change the colour of column 60. The fifth point repeats the first for the open
    // strip; the shape gets a count of four and closes itself.
    const double points[] = {60.3, top, 0, 90.3, top, 0, 90.3, bottom, 0, 60.3, bottom, 0, 60.3, top, 0};
    BoundView bound(width, height);
    bound.element(rd_defineMatSymb(0x0000C0, 0xFFC080, lineWidth, 0),
                  [&](RDElement* e) { closed ? rd_addShape(e, 4, points, 0) : rd_addLineStrip(e, 5, points); });
    return bound.paint().at(60, height / 2);
  };
  // The reference is the shape from 40 to 160, which lies fully in the view. The others lose their
  // top, their bottom or both, and the pixel at half height must not notice.
  for (const int32_t lineWidth : {1, 2})
    for (const bool closed : {false, true})
      for (const auto& [top, bottom] : {std::pair(-40.0, 160.0), {40, 240}, {-40, 240}})
        EXPECT_EQ(side(top, bottom, closed, lineWidth), side(40, 160, closed, lineWidth)) << closed << ' ' << top;
}

TEST(Curves, LargeDiscsFillTheView) {
  for (const double radius : {1e3, 1e5, 1e6, 4e6}) {
    BoundView window(width, height);
    const double p0[] = {-1, -1, -10}, p1[] = {1, -1, -10}, p2[] = {-1, 1, -10}, p3[] = {-1, -1, 10};
    rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1};
    // The smallest disc is a thousand times as large as the half view of 1 unit, so its outline is
    // nowhere in sight and each pixel must show the fill. This needs the inside to be known
    // without any border to fill from.
    window.element(thin(), [&](RDElement* e) { rd_addCircle(e, centre, normal, radius, 1); });
    EXPECT_EQ(window.paint().count(blue), size_t(width * height)) << radius;
  }
}

TEST(WideLines, AClosedSquareHasNoGapAtItsSeam) {
  // Near 40 doubles are about 7e-15 apart, so the end misses the start by some four steps. A test
  // for equal points would call this strip open and leave out the joint.
  const double end = 40 - 3e-14;  // as cos and sin of a whole turn leave it
  const double square[] = {40, 40, 0, 160, 40, 0, 160, 160, 0, 40, 160, 0, 40, end, 0};
  rd_defineLineFinishes(1, 0, 2, M_PI);
  // In the units of the drawing, and in pixels.
  for (const RDMatSymb* symbology :
       {rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 20, 20, 0, 1, 0), rd_defineMatSymb(0x0000C0, 0, 20, 0)})
    for (const std::string way : {"strip", "spline", "at once"}) {
      BoundView view(width, height);
      // At once means drawing within a paint, without an element. The symbology is then set on the
      // view and the strip goes directly into the picture, which view.picture() reads for this way
      // and the stored ones alike.
      if (way == "at once") {
        rdi_beginPaint(view.view, 9, nullptr, nullptr, 1);
        rd_setViewMatSymb(view.view, symbology, 0);
        rdi_displayLineStrip(view.view, nullptr, 5, square);
        rdi_endPaint(view.view);
      } else {
        view.element(symbology, [&](RDElement* e) {
          // A spline of order 2 is a row of straight lines between its poles. It gets four of the
          // points, so its closing side comes from the spline itself and not from a repeated end.
          way == "strip" ? rd_addLineStrip(e, 5, square) : rd_addBSpline(e, 2, 2, 4, 0, square, nullptr, 0, nullptr);
        });
        view.paint();
      }
      const Picture picture = view.picture();
      // The checked pixels lie 5 or 6 beyond both centre lines of a corner, where just a join can
      // paint. Three of them have ordinary corners, and (34, 34) belongs to the seam at (40, 40).
      for (const int x : {34, 165})
        for (const int y : {34, 165}) EXPECT_EQ(picture.at(x, y), red) << way << ' ' << x << ' ' << y;
      EXPECT_EQ(picture.at(55, 55), paper);
    }
}

TEST(WideLines, ADoorStaysOpenInAnElementThatReachesFar) {
  // The strip ends at (40, 80), 40 units from its start, and is meant to stay open. The other line
  // stretches the element to 1e8. A tolerance for closing that grew with the extent of the
  // element, say a millionth of it, would be 100 units here and take the two ends for one.
  const double room[] = {40, 40, 0, 160, 40, 0, 160, 160, 0, 40, 160, 0, 40, 80, 0}, far[] = {0, 0, 0, 1e8, 0, 0};
  BoundView view(width, height);
  view.element(rd_defineMatSymb(0x0000C0, 0, 20, 0), [&](RDElement* e) {
    rd_addLineStrip(e, 2, far);
    rd_addLineStrip(e, 5, room);
  });
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(60, 40), red);
  EXPECT_EQ(picture.at(60, 70), paper);
}

// Its sides cross, so that it has two loops, of which the view cuts off most.
TEST(WideLines, ALoopThatBeginsInTheViewHasItsJointThere) {
  // Of the four corners just (74, 66) lies within the 200 by 150 pixels. It is a tip that points
  // downwards, and the pixel (74, 68) below it is covered when both sides meet in a joint rather
  // than stop at the vertex.
  const double corners[] = {260, 137, 0, 80, -70, 0, 74, 66, 0, 10, -47, 0};
  BoundView view(width, 150);
  view.element(rd_defineMatSymb(0x0000C0, 0, 12, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 0); });
  EXPECT_EQ(view.paint().at(74, 68), red);
}

// Their ribbons lie in the plane z = 0, in which this line turns back on itself.
TEST(WideLines, ThinnerThanAPixelStayThinWhereTheyTurnBack) {
  BoundView side(width, height);
  const double eye[] = {100, -400, 100}, direction[] = {0, 1, 0}, up[] = {0, 0, 1};
  rd_defineCamera(side.view, eye, direction, up, -100, 100, -100, 100, 100, 1000, 400, 0);
  // Seen in x and y alone this line runs from (20, 0) to (180, 0.1) and back to (30, 0.2), so it
  // nearly folds onto itself. From the side it climbs from z = 30 to z = 170. A corner worked out
  // in the plane could grow a long spike, which the small number of solid red pixels rules out.
  const double line[] = {20, 0, 30, 180, 0.1, 40, 30, 0.2, 170};
  side.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 0.2, 0.2, 0, 0, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 3, line); });
  EXPECT_LT(side.paint().count(red), 100u);
}

TEST(WideLines, MitresAreWholeInAPartThatIsPaintedAgain) {
  BoundView window(width, height);
  rd_defineLineFinishes(22, 0, 2, 0);
  // The two sides meet at (100, 120) with a half angle whose sine is 30 / 85.4 = 0.35. Half the
  // width, 10, divided by that puts the tip of the mitre 28.5 below the vertex, at about y = 148.
  const double corner[] = {70, 40, 0, 100, 120, 0, 130, 40, 0}, origin[] = {0, 135}, size[] = {width, 30};
  window.element(rd_defineMatSymbExt(0x0000C0, 0, 20, 0, 0, 0, 0, 22, 0),
                 [&](RDElement* e) { rd_addLineStrip(e, 3, corner); });
  const Picture whole = window.paint();
  EXPECT_EQ(whole.at(100, 140), red);
  // The part painted again covers y from 135 to 165. The line's points end at 120 and half its
  // width reaches to 130, so a line skipped by those bounds would lose the tip of its mitre. The
  // picture must come out the same as after the full paint.
  rd_paint(window.view, 9, origin, size, 1);
  EXPECT_TRUE(samePicture(window.picture(), whole));
}

TEST(WideLines, CapsKeepTheirShapeUnderATransform) {
  for (const uint32_t cap : {1, 2, 4}) {
    rd_defineLineFinishes(3, cap, 4, 0);
    const auto scaled = [](double k) {
      BoundView bound(width, height);
      const double rows[16] = {k, 0, 0, 0, 0, k, 0, 0, 0, 0, k, 0, 0, 0, 0, 1};
      // Ends and width are divided by k and the transform multiplies them again, so each picture
      // shows a line from (60, 75) to (140, 75) that is 16 wide. For k = 4 the stored line runs
      // from (15, 18.75) to (35, 18.75) and is 4 wide. A cap sized before the transform without
      // regard to it would differ.
      const double ends[] = {60 / k, 75 / k, 0, 140 / k, 75 / k, 0};
      rd_defineTransClip(bound.view, 1, 0, rows, 0, nullptr);
      rd_pushTransClip(bound.view, 1);
      bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 16 / k, 16 / k, 0, 3, 0),
                    [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
      return bound.paint();
    };
    const Picture plain = scaled(1);
    for (const double k : {4.0, 0.25}) EXPECT_LT(scaled(k).differences(plain, 128), 10u) << cap << ' ' << k;
  }
}

TEST(WideLines, TaperAndDashAlongTheirLength) {
  BoundView view(width, height);
  const double line[] = {20, 50, 0, 180, 50, 0}, dashed[] = {20, 120, 0, 180, 120, 0};
  view.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 4, 40, 0, 0, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  const float dashes[] = {30, 20};
  rd_defineLineDashLengths(2, 1, dashes);
  view.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 10, 10, 0, 2, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 2, dashed); });
  const Picture picture = view.paint();
  // Adds up how far each pixel of a column is covered. The lowest byte is 255 on paper and 0 in
  // the red of the line, so a pixel half covered adds a half, and the sum is the thickness even
  // when the edges are soft.
  const auto thickness = [&](int x, int from, int to) {
    double covered = 0;
    for (int y = from; y < to; ++y) covered += (255 - int(picture.at(x, y) & 255)) / 255.0;
    return covered;
  };
  // The width grows from 4 to 40 over 160 units. At x = 25 that is 4 + 36 * 5 / 160 = 5.1, in the
  // middle 22, and at x = 175 it is 38.9.
  EXPECT_NEAR(thickness(25, 0, 100), 5, 1.1);
  EXPECT_NEAR(thickness(100, 0, 100), 22, 1.1);
  EXPECT_NEAR(thickness(175, 0, 100), 39, 1.1);
  // The pattern of 30 and 20 repeats after 50 units, counted from the start at x = 20. At x = 60
  // the place is 40, within the gap, so nothing may be inked. Places next to a change, such as 0,
  // 29, 30 and 49, are skipped because a dash may cover their pixels in part.
  for (int x = 22; x < 178; ++x) {
    const int along = (x - 20) % 50;
    if (along % 30 > 1 && along != 49 && along != 29) {
      EXPECT_NEAR(thickness(x, 100, 140), along < 30 ? 10 : 0, 0.5) << x;
    }
  }
}

TEST(WideLines, DashesStaySquareBeforeASlightTurn) {
  const float dashes[] = {20, 4, 4, 4};
  rd_defineLineDashLengths(2, 2, dashes);
  BoundView view(width, height);
  const double line[] = {10, 50, 0, 150, 50, 0, 190, 26, 0};
  view.element(rd_defineMatSymbExt(0x0000C0, 0, 4, 0, 0, 0, 0, 2, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 3, line); });
  const Picture picture = view.paint();
  // The line is 4 wide, so the rows 49 to 51 lie inside it. If a dash ended along a slant, as the
  // turn at x = 150 might suggest, its outer rows would begin or end at other columns than the
  // middle one. The columns stop at 144, before the turn.
  for (int x = 12; x < 145; ++x)
    for (const int y : {49, 51})
      EXPECT_NEAR(double(picture.at(x, y) & 255), double(picture.at(x, 50) & 255), 40) << x << " " << y;
}

TEST(WideLines, DashesFollowTheLengthOfCurves) {
  const float dashes[] = {30, 20};
  rd_defineLineDashLengths(2, 1, dashes);
  const double centre[] = {100, 100, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
  // The poles at 10, 20, 30 and 190 make the parameter hurry towards the end: at t = 0.5 the curve
  // is at x = 43.75, although the middle lies at 100. As it is straight, the true length is simply
  // x - 10, and dashes spaced by the parameter would be seen at once.
  const double straight[] = {10, 180, 0, 20, 180, 0, 30, 180, 0, 190, 180, 0};  // its speed changes
  for (const bool pixels : {false, true}) {
    BoundView view(width, height);
    view.element(rd_defineMatSymbExt(0x0000C0, 0, pixels ? 8 : 0, 0, pixels ? 0 : 8, pixels ? 0 : 8, 0, 2, 0),
                 [&](RDElement* e) {
                   rd_addArc(e, centre, x, y, 60, 60, 0.5, 5);
                   rd_addBezier(e, 4, 3, straight, nullptr, 0);
                 });
    const Picture picture = view.paint();
    // Within a period of 50 the first 30 units are dash and the rest is gap. Two units around each
    // change are left out, as rounding to pixels may fall on either side.
    const auto check = [&](int px, int py, double along, const char* what) {
      const double place = std::fmod(along, 50);
      if (place > 2 && place < 48 && std::abs(place - 30) > 2) {
        EXPECT_EQ(picture.at(px, py) != paper, place < 30) << what << " at " << along;
      }
    };
    // The arc has a radius of 60 and a sweep of 5, so it is 300 units long, and a step of one unit
    // turns the angle by 1 / 60.
    for (int s = 2; s < 298; ++s)
      check(int(std::lround(100 + 60 * std::cos(0.5 + s / 60.0))),
            int(std::lround(100 + 60 * std::sin(0.5 + s / 60.0))), s, "arc");
    for (int s = 2; s < 178; ++s) check(10 + s, 180, s, "spline");
  }
}

TEST(Curves, WideLinesFillTheViewHoweverNearTheEyeIs) {
  for (const double size : {10.0, 0.1, 0.01}) {
    BoundView view(width, height);
    const double x = 500, y = 300, p0[] = {x, y, -1}, p1[] = {x + size, y, -1}, p2[] = {x, y + size, -1},
                 p3[] = {x, y, 1};
    ASSERT_EQ(rd_defineFrustum(view.view, p0, p1, p2, p3, 1), 113);
    view.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 1e5, 1e5, 0, 0, 0), [](RDElement* e) {
      const double line[] = {0, 0, 0, 1000, 600, 0};
      rd_addLineStrip(e, 2, line);
    });
    EXPECT_EQ(view.paint().count(red), size_t(width * height)) << size;
  }
}

TEST(Curves, LeaveAVectorOutputAsStripsAndOutlines) {
  // The plot output takes plain functions, so the lambdas can't capture anything and leave their
  // results in static variables. Those outlast the test and are emptied first in case it runs
  // twice in one process.
  static std::vector<Vec2f> strip;
  static std::vector<std::string> outlines;
  static size_t strips;
  strip.clear(), outlines.clear(), strips = 0;
  const double bezier[] = {20, 20, 0, 180, 20, 0, 20, 180, 0, 180, 180, 0}, line[] = {20, 190, 0, 100, 190, 0};
  const double bent[] = {20, 10, 0, 60, 10, 0, 60, 50, 0}, centre[] = {130, 130, 0}, up[] = {0, 0, 1};
  const float dash[] = {10, 6};
  BoundView view(width, height);
  view.element(thin(), [&](RDElement* e) { rd_addBezier(e, 4, 3, bezier, nullptr, 0); });
  rd_defineLineFinishes(3, 4, 4, M_PI);
  view.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 8, 8, 0, 3, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  rd_defineLineDashLengths(4, 1, dash);
  view.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 8, 8, 0, 4, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 3, bent); });
  view.element(rd_defineMatSymbExt(0x0000C0, 0, 0, 0, 8, 8, 0, 4, 0),
               [&](RDElement* e) { rd_addCircle(e, centre, up, 28, 0); });
  ASSERT_EQ(rd_assignPlot(view.view, width, height, 0, 0, 0, 0, 0, 0, 1, width, height, nullptr), 0);
  const auto curves = [](int32_t n, const uint8_t* ops, const float* points, int32_t) {
    ++strips;
    const auto lines = linesOfPath(n, ops, points);
    // The output counts y from below and the curve from above, so y is turned round before the two
    // are compared.
    for (const Vec2f p : lines.at(0)) strip.push_back({p.x, float(height) - p.y});
  };
  const auto polygons = [](int32_t n, const uint8_t* ops, const float*, int32_t) {
    // Keeps just the letters of the path operations: m begins an outline, l and c add a line or a
    // curve, h closes it.
    outlines.emplace_back(ops, ops + n);
  };
  ASSERT_EQ(rd_paintExportPlot2(view.view, 0, polygons, nullptr, nullptr, curves, polygons, curves, polygons, nullptr,
                                nullptr, nullptr),
            0);
  // One for the whole line with its round ends, and one for each dash, of which the third lies around the corner; a
  // circle has dashes as well.
  ASSERT_EQ(outlines.size(), 3u);
  // The circle of radius 28 is 175.9 long, and dashes of 10 with gaps of 6 start at 0, 16 and so
  // on up to 160, which makes eleven closed outlines.
  EXPECT_GE(std::ranges::count(outlines[2], 'h'), 11) << outlines[2];
  // Each round end takes two curves, with one straight side drawn between them and the other left
  // to the closing.
  EXPECT_EQ(outlines[0], "mcclcch");
  // The bent line is 80 long, so its dashes start at 0, 16, 32, 48 and 64. The third runs from 32
  // to 42 past the corner at 40 and needs seven lines; the others are plain rectangles with three
  // lines and a closing.
  EXPECT_EQ(outlines[1], "mlllhmlllhmlllllllhmlllhmlllh");
  ASSERT_EQ(strips, 1u);
  for (double t = 0; t <= 1; t += 0.001) {
    const double u = 1 - t, b[] = {u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t};
    Vec2f p;
    for (int i = 0; i < 4; ++i) p = p + Vec2f{float(b[i] * bezier[3 * i]), float(b[i] * bezier[3 * i + 1])};
    float nearest = FLT_MAX;
    for (size_t i = 1; i < strip.size(); ++i) {
      const Vec2f along = strip[i] - strip[i - 1], from = p - strip[i - 1];
      // The distance goes to the nearest place on a segment of the strip, not to its ends. The
      // clamp keeps that place between them, since otherwise the endless line through a segment
      // could pass close to a point far away from it.
      nearest = std::min(nearest, length(from - along * std::clamp(dot(from, along) / dot(along, along), 0.0f, 1.0f)));
    }
    ASSERT_LE(nearest, 0.55f) << t;
  }
}

TEST(Curves, DrawnAtOnceLookLikeStoredOnes) {
  const double strip[] = {10, 10, 0, 150, 30, 0, 150, 90, 0, 10, 10, 0}, points[] = {100, 150, 0},
               centre[] = {60, 130, 0};
  const double up[] = {0, 0, 1, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
  BoundView stored(width, height);
  stored.element(thin(), [&](RDElement* e) {
    rd_addLineStrip(e, 4, strip);
    rd_addPoints(e, 1, points, nullptr);
    rd_addArcEllipse(e, centre, nullptr, x, y, 40, 20, nullptr, nullptr, 0);
  });
  const Picture expected = stored.paint();
  EXPECT_GT(expected.count(paper), 0u);

  BoundView view(width, height);
  // This point lies at (0, 0) and belongs to the second view alone. The comparison at the end
  // therefore begins at row and column 2.
  view.element(thin(), [&](RDElement* e) { rd_addPoints(e, 1, up, nullptr); });
  ASSERT_EQ(rdi_beginPaint(view.view, 9, nullptr, nullptr, 1), 0);
  RDElement* e = rd_beginElement(view.cache, 99, nullptr);
  rd_setElemMatSymb(e, thin());
  rdi_displayLineStrip(view.view, nullptr, 4, strip);
  EXPECT_EQ(rdi_displayPoints(view.view, nullptr, 1, points, nullptr), 1);
  rdi_displayArcEllipse(view.view, 0, centre, nullptr, x, y, 40, 20, nullptr, nullptr, 0);
  rdi_endPaint(view.view);
  rd_endElement(e);
  // Colours come from the list's symbology; the covered pixels are the same.
  const Picture drawn = view.picture();
  size_t others = 0;
  for (int py = 2; py < height; ++py)
    for (int px = 2; px < width; ++px) others += (expected.at(px, py) == paper) != (drawn.at(px, py) == paper);
  EXPECT_EQ(others, 0u);
}

TEST(Curves, AWideLineIsWholeWhereItsArcBegins) {
  const double line[] = {10, 50.4, 0, 60, 50.4, 0}, centre[] = {60, 80.4, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
  BoundView view(width, height);
  view.element(rd_defineMatSymb(0, 0, 4, 0), [&](RDElement* e) {
    rd_beginComplexString(e);
    rd_addLineStrip(e, 2, line);
    // The arc begins at the top of its circle, 30 above (60, 80.4), which is the end (60, 50.4) of
    // the line. Both run to the right there, so they should meet without a step.
    rd_addArc(e, centre, x, y, 30, 30, -M_PI / 2, M_PI / 2);
    rd_endComplex(e);
  });
  const Picture picture = view.paint();
  for (int px = 55; px < 66; ++px) {
    int covered = 0;
    // The line is black, so the lowest byte tells the coverage, and a column should add up to the
    // width of 4. At x = 65 the arc leans slightly, which makes the vertical cut 4.06, still well
    // within the tolerance. A notch or a double painting at x = 60 would change the sum.
    for (int py = 45; py < 56; ++py) covered += 255 - int(picture.at(px, py) & 255);
    EXPECT_NEAR(covered / 255.0, 4, 0.5) << px;
  }
}

// As many files store circles.
TEST(Curves, AnArcOfAWholeTurnIsClosed) {
  // The cosine and sine of start + turn may differ from those of start in their last digits, so
  // the ends of the arc needn't be equal points although it is a whole circle.
  const double centre[] = {100, 100, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0}, turn = 2 * M_PI;
  BoundView view(width, height);
  for (const double start : {0.3, 2.0, 4.4}) {
    view.element(rd_defineMatSymb(0x0000C0, 0, 12, 0),
                 [&](RDElement* e) { rd_addArc(e, centre, x, y, 20 * start, 20 * start, start, turn); });
    const Picture picture = view.paint();
    // Half the width is 6, so the radii 4 inside and 4 outside the centre line are within the
    // ribbon. Nine angles around the start cross the seam, where two blunt ends would leave a
    // wedge open towards the outside.
    for (const double r : {20 * start - 4, 20 * start + 4})
      for (int i = -4; i <= 4; ++i) {
        const double angle = start + i * 0.01;
        EXPECT_EQ(picture.at(int(100 + r * std::cos(angle)), int(100 + r * std::sin(angle))), red) << start << ' ' << i;
      }
  }
}

TEST(Curves, AFilledArcThatIsDrawnAtOnceHasTheLineOfAnOpenOne) {
  const double centre[] = {100, 100, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0}, start = 0.3, sweep = 4;
  BoundView view(width, height);
  rd_viewWireframe(view.view, 0, 1);
  const auto paint = [&](int32_t fill) {
    EXPECT_EQ(rdi_beginPaint(view.view, 9, nullptr, nullptr, 1), 0);
    // The fill has the colour of the paper, so the fill itself wouldn't stand out. What would show
    // is a black line that closes the arc, which has a sweep of 4 and is far from a whole turn.
    rd_matSymb(view.view, 0, 0x000000, 0xFFFFFF, 5, 0);
    rdi_displayArcEllipse(view.view, 0, centre, nullptr, x, y, 80, 40, &start, &sweep, fill);
    rdi_endPaint(view.view);
    return view.picture();
  };
  const Picture open = paint(0);
  EXPECT_GT(open.count(0), 500u);
  const Picture filled = paint(1);
  // Both directions are asked, so that neither picture may have ink that the other lacks.
  EXPECT_EQ(strays(filled, open) + strays(open, filled), 0);
}

// The corners of circles, arcs and round areas are the same whatever part of them is in view.
TEST(Curves, KeepTheirShapeWhileTheBorderOfTheViewCutsThem) {
  const double centre[] = {60.3, 50.2, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0}, normal[] = {0, 0, 1}, start = 0.4;
  using Add = std::function<void(RDElement*, double)>;
  const std::pair<const char*, Add> kinds[] = {
      {"circle", [&](RDElement* e, double r) { rd_addCircle(e, centre, normal, r, 1); }},
      {"arc", [&](RDElement* e, double r) { rd_addArc(e, centre, x, y, r, r, start, 4); }},
      {"area", [&](RDElement* e, double r) {
         rd_beginComplexShape(e, 1);
         rd_addArc(e, centre, x, y, r, r, start, 4);
         rd_endComplex(e);
       }}};
  const auto unlike = [](uint32_t a, uint32_t b) {
    bool found = false;
    // Takes the three colours apart and calls two pixels unlike when one of them differs by more
    // than 16. Small differences in the soft edges are let through.
    for (const int shift : {0, 8, 16}) found |= std::abs(int(a >> shift & 255) - int(b >> shift & 255)) > 16;
    return found;
  };
  for (const auto& [what, add] : kinds)
    for (const double radius : {6, 12, 30})
      for (const bool edges : {false, true}) {
        BoundView view(120, 100);
        edges ? rd_viewWireframe(view.view, 0, 1) : rd_viewSmooth(view.view, 0, 32);
        view.element(rd_defineMatSymb(0, 0xFFC0FF, 1, 0), [&, &draw = add](RDElement* e) { draw(e, radius); });
        const auto look = [&](double left) {
          // Moves the window by whole units at one pixel a unit, so that the column px of the cut
          // picture shows what the column px + moved of the whole one shows.
          const double p[4][3] = {{left, 0, -1000}, {left + 120, 0, -1000}, {left, 100, -1000}, {left, 0, 1000}};
          EXPECT_NE(rd_defineFrustum(view.view, p[0], p[1], p[2], p[3], 1), 15);
          return view.paint();
        };
        const Picture whole = look(0);
        // The first step cuts off barely the left edge: for a radius of 30 the circle starts at
        // 30.3 and the view at 31. Later steps go on in fives and stop before 60, just short of
        // the centre, so a good part of the shape remains to be compared.
        for (int moved = 61 - int(radius); moved < 60; moved += 5) {
          const Picture cut = look(moved);
          int other = 0;
          for (int py = 0; py < 100; ++py)
            for (int px = 2; px < 120 - moved; ++px) other += unlike(cut.at(px, py), whole.at(px + moved, py));
          EXPECT_LE(other, 2) << what << ' ' << radius << " moved by " << moved;
        }
      }
}

// Of lines with finishes, dash lengths or widths of the world, each pixel gets what is covered of it, and once.
TEST(Curves, StrokesHaveTheSoftEdgesOfOtherLines) {
  const float dashes[] = {20, 10};
  rd_defineLineFinishes(201, 4, 2, 0), rd_defineLineDashLengths(202, 1, dashes);
  const double bent[] = {20, 20, 0, 300, 90, 0, 260, 180, 0};
  const double length = std::hypot(280, 70) + std::hypot(40, 90);
  // The areas are length times width with some allowance for the soft edges. The dashes ink 20 of
  // 30 units, so 9.8 becomes about 6.5, and the line style inks half, which turns 9.8 and 70 into
  // 4.9 and 35.
  const struct {
    const char* what;
    const RDMatSymb* symbology;
    double area;
  } cases[] = {{"finishes", rd_defineMatSymbExt(0x80000000, 0, 9, 0, 0, 0, 0, 201, 0), length * 9.8 + 70},
               {"line style", rd_defineMatSymbExt(0x80000000, 0, 9, 0xFF00FF00, 0, 0, 0, 201, 0), length * 4.9 + 35},
               {"dash lengths", rd_defineMatSymbExt(0x80000000, 0, 9, 0, 0, 0, 0, 202, 0), length * 6.5},
               {"world widths", rd_defineMatSymbExt(0x80000000, 0, 0, 0, 12, 12, 1, 0, 0), length * 12}};
  for (const auto& c : cases) {
    BoundView view(320, 200);
    view.element(c.symbology, [&](RDElement* e) { rd_addLineStrip(e, 3, bent); });
    view.paint(), rd_paintLast(view.view, 9, nullptr, nullptr);
    const Picture picture = view.picture();
    // The darkest colour must be that of the line once painted. Were the join or the overlap of
    // two pieces painted twice, that small spot would be the darkest and the rest would count as
    // soft, so the area would come out far too small.
    uint32_t darkest = paperColour;
    for (const uint32_t pixel : picture.pixels) darkest = std::min(darkest, pixel & 0xFFFFFF);
    const auto whole = picture.count(darkest), soft = picture.pixels.size() - picture.count(paperColour) - whole;
    EXPECT_GT(soft, 200u) << c.what;
    // A soft pixel is on average half covered, so it counts as half.
    EXPECT_NEAR(double(whole) + double(soft) / 2, c.area, c.area * 0.05) << c.what << ": no part of it is darker";
  }
}

// Hosts add the period to some of them.
TEST(Curves, ClosedSplinesMayHaveNoiseInTheirKnots) {
  const double poles[] = {40, 40, 0, 100, 20, 0, 160, 40, 0, 160, 110, 0, 100, 130, 0, 40, 110, 0};
  Picture exact;
  for (const double noise : {0.0, 2.3e-16}) {
    // The noise takes the place of a zero in front of another zero. With 2.3e-16 the second knot
    // is greater than the third, so the row no longer strictly ascends, though by nothing that
    // could be seen.
    const double knots[] = {-0.2, noise, 0, 0.2, 0.4, 0.6, 0.9, 1.1, 1.1, 1.3, 1.5};
    BoundView view(width, height);
    // The first pass has exact knots and stores its picture, the second has to match it.
    view.element(thin(), [&](RDElement* e) { rd_addBSpline(e, 4, 1, 6, 11, poles, nullptr, 0, knots); });
    if (noise == 0)
      exact = view.paint();
    else
      EXPECT_EQ(view.paint().differences(exact, 16), 0u);
  }
}

// However the parts that follow its first point are placed.
TEST(Curves, LieInThePlaneOfAFlatElement) {
  const double twice[] = {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1}, line[] = {10, 10, 12, 10},
               centre[] = {50, 37};
  RDCache* const cache = rd_createCache(0);
  // The transform reaches the element in two ways: by placing it anew after the line has been
  // added, or by ending it and opening it again with the same transform. The circle comes after
  // that in both, and must still lie in the plane of the line.
  for (const bool reopened : {false, true}) {
    RDElement* const e = rd_beginElement2d(cache, 1, reopened ? twice : nullptr, 3);
    rd_addLineStrip2d(e, 2, line);
    if (reopened)
      rd_endElement(e), rd_expandElement(e, twice);
    else
      rd_setPlacementTransform(e, twice);
    rd_addCircle2d(e, centre, 15, 1);
    ASSERT_TRUE(rd_endElement(e));
    // The element belongs to the cache and can still be read after it is ended. A part laid off
    // the plane would widen the range in z, so both limits have to be exactly 0.
    EXPECT_EQ(e->rangeMin.z, 0) << reopened;
    EXPECT_EQ(e->rangeMax.z, 0) << reopened;
  }
  rd_deleteCache(cache);
}

TEST(Curves, DiscsOfPlansHaveTheBorderOfOtherAreas) {
  const double centre[] = {100.3, 75.2};
  const double low[] = {0, 0, -10}, right[] = {width, 0, -10}, high[] = {0, height, -10}, near[] = {0, 0, 10};
  BoundView view(width, height);
  rd_defineFrustum2d(view.view, low, right, high, near);
  rd_setViewAttributes(view.view, rd_getViewAttributes(view.view) | 0x1000);
  RDElement* const e = rd_beginElement2d(view.cache, 1, nullptr, 0);
  // Line and fill have the same colour, so a third colour in the picture can only come from mixing
  // with the paper at the border.
  rd_setElemMatSymb(e, rd_defineMatSymb(red, red, 1, 0)), rd_addCircle2d(e, centre, 50, 1), rd_endElement(e);
  rd_assignElementToView(view.view, e, 0);
  rd_paintFrame(view.view, 9, nullptr, nullptr);
  const Picture picture = view.picture();
  // What is neither paper nor the colour of the middle is the soft border. The outline is 2 * pi *
  // 50 = 314 long, so more than 150 such pixels are about one for every two units.
  EXPECT_GT(size_t(width * height) - picture.count(paper) - picture.count(picture.at(100, 75)), 150u);
}

TEST(Curves, BadInputAddsNothingAndTheElementStillCloses) {
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  const double good[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0, 50, 50, 0, 20, 30, 0},
               bad[] = {nan, 1, 0, 2, 2, 0, 3, 1, 0, 4, 4, 0};
  const double zeros[] = {0, 0, 0, 0, 0, 0}, nanWeights[] = {1, nan, 1, 1}, up[] = {0, 0, 1}, x[] = {1, 0, 0};
  BoundView view(width, height);
  RDElement* e = rd_beginElement(view.cache, 1, nullptr);
  // The calls are made without an element first and then with one. For the first round the strip
  // gets a good count of 3, so that the missing element is its one fault; for the second the count
  // is 0.
  for (RDElement* element : {static_cast<RDElement*>(nullptr), e}) {
    rd_addLineStrip(element, element ? 0 : 3, good), rd_addLineStrip(element, -3, good),
        rd_addLineStrip(element, 3, nullptr);
    rd_addLineStrip(element, 4, bad), rd_addLineStrip(element, 1, good), rd_addPoints(element, -1, good, nullptr);
    rd_addPoints(element, 3, nullptr, nullptr), rd_addPoints(element, 4, bad, nullptr);
    rd_addCircle(element, bad, up, 10, 1), rd_addCircle(element, good, up, nan, 1),
        rd_addCircle(element, nullptr, up, 5, 1);
    rd_addCircle(element, good, nullptr, 5, 1), rd_addArc(element, good, x, nullptr, 1, 1, 0, 1);
    rd_addArc(element, good, x, up, 1, 1, 0, nan), rd_addArcQ(element, good, nullptr, 1, 1, 0, 1);
    // These orders lie outside what is accepted, at both ends, though there are four good poles.
    // The calls after them fail for other reasons: fewer poles than the order, a NaN among the
    // poles, and weights that are zero or NaN.
    for (const int order : {-4, 0, 1, 21, 40}) rd_addBSpline(element, order, 0, 4, 0, good, nullptr, 0, nullptr);
    rd_addBSpline(element, 4, 0, 3, 0, good, nullptr, 0, nullptr),
        rd_addBSpline(element, 4, 0, 4, 0, bad, nullptr, 0, nullptr);
    rd_addBSpline(element, 4, 0, 4, 0, good, zeros, 1, nullptr),
        rd_addBSpline(element, 4, 0, 4, 0, good, nanWeights, 0, nullptr);
    rd_addBezier(element, 4, 2, good, nullptr, 0), rd_addBezier(element, 1, 4, good, nullptr, 0);
    rd_addBezier(element, 4, 3, nullptr, nullptr, 0);
  }
  // Zero says that the element is empty, so not one of the calls above has left anything in it.
  // The view is then used once more to show that a good line still arrives.
  EXPECT_EQ(rd_endElement(e), 0);
  const double line[] = {10, 50, 0, 190, 50, 0};
  view.element(thin(), [&](RDElement* next) { rd_addLineStrip(next, 2, line); });
  EXPECT_EQ(view.paint().at(100, 50), red);
}

// A clip for the time of a paint keeps a copy of the element that defines it.
TEST(Curves, AnEllipseOutlivesTheCacheItCameFrom) {
  BoundView view(width, height);
  const double centre[] = {100, 100, 0}, up[] = {0, 0, 1}, square[] = {10, 10, 0, 190, 10, 0, 190, 190, 0, 10, 190, 0};
  const double identity[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  const float dashes[] = {9, 5};
  rd_defineLineDashLengths(21, 1, dashes);
  RDCache* other = rd_createCache(0);
  RDElement* disc = rd_beginElement(other, 77, nullptr);
  // The disc has a wide dashed outline beside its fill, so the copy needs more than the bare
  // ellipse.
  rd_setElemMatSymb(disc, rd_defineMatSymbExt(0x0000C0, 0xFFC080, 0, 0, 6, 6, 0, 21, 0));
  rd_addCircle(disc, centre, up, 60, 1);
  rd_endElement(disc);
  RDElement* area = rd_beginElement(view.cache, 78, nullptr);
  rd_setElemMatSymb(area, thin());
  rd_addShape(area, 4, square, 1);
  rd_endElement(area);

  ASSERT_EQ(rdi_beginPaint(view.view, 9, nullptr, nullptr, 1), 0);
  rdi_displayElement(view.view, disc);
  rdi_pushTransClipFill(view.view, 0, identity, 0, disc);
  // From here on disc points to memory that is gone, as the cache owned the element. The clip
  // pushed before must live on its own copy while area is painted, and it is popped before the
  // paint ends.
  rd_deleteCache(other);
  rdi_displayElement(view.view, area);
  rd_popTransClip(view.view);
  rdi_endPaint(view.view);
  EXPECT_EQ(view.picture().at(100, 100), blue);
}

}  // namespace
