// Surfaces painted and read back: their outline is that of the exact surface, and nothing shows through them.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <string>
#include <tuple>

#include "base/restore.h"
#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "tests/display/definition.h"
#include "tests/fx/texcoords/mapped_scene.h"
#include "tests/geometry/surfaces/host_surface.h"
#include "tests/support/exported_picture.h"
#include "tests/support/recording_fx.h"
#include "view/view.h"

namespace {

constexpr int size = 200;
constexpr uint32_t line = 0x0000C0, lineSeen = 0xC00000;  // red is the low byte of what a host gives

Vec3d turned(Vec3d p, double a, double b) {
  p = {p.x * std::cos(a) - p.y * std::sin(a), p.x * std::sin(a) + p.y * std::cos(a), p.z};
  return {p.x, p.y * std::cos(b) - p.z * std::sin(b), (p.y * std::sin(b) + p.z * std::cos(b)) * 0.3};
}

// Pixels that points of the exact surface fall into.
class Covered {
 public:
  using Keeps = std::function<bool(Vec2d)>;  // by u and v, from 0 to 1
  explicit Covered(
      const HostSurface& s, int steps = 1000, const Keeps& keeps = [](Vec2d) { return true; })
      : seen_(size * size) {
    s.forEachPoint(steps, [&](Vec3d p, Vec2d uv) {
      if (!keeps(uv) || !(p.x >= 0 && p.y >= 0 && p.x < size && p.y < size)) return;
      seen_[size_t(p.y) * size + size_t(p.x)] = true;
    });
  }
  // Whether all, or any, pixels within `reach` are covered.
  bool all(int x, int y, int reach) const { return count(x, y, reach, false) == 0; }
  bool any(int x, int y, int reach) const { return count(x, y, reach, true) > 0; }

 private:
  int count(int x, int y, int reach, bool what) const {
    int n = 0;
    for (int j = std::max(y - reach, 0); j <= std::min(y + reach, size - 1); ++j)
      for (int i = std::max(x - reach, 0); i <= std::min(x + reach, size - 1); ++i)
        n += seen_[size_t(j * size + i)] == what;
    return n;
  }
  std::vector<bool> seen_;
};

void expectCoverage(const Picture& picture, const Covered& exact, const std::string& what) {
  if (const char* folder = std::getenv("PICTURES")) picture.writePng(std::string(folder) + "/" + what + ".png");
  int holes = 0, strays = 0;
  for (int y = 3; y < size - 3; ++y)
    for (int x = 3; x < size - 3; ++x) {
      const bool paper = picture.at(x, y) == 0xFFFFFF;
      holes += paper && exact.all(x, y, 2);
      // Lines run along the outline alone.
      strays += !paper && (!exact.any(x, y, 2) || (picture.at(x, y) == lineSeen && exact.all(x, y, 3)));
    }
  EXPECT_EQ(holes, 0) << what;
  EXPECT_EQ(strays, 0) << what;
}

struct Case {
  const char* what;
  HostSurface surface;  // about one unit wide, around the origin
  int steps = 1000;
};

std::vector<Case> cases() {
  const auto centred = [](HostSurface s) { return s.mapped([](Vec3d p) { return p - Vec3d{0.5, 0.5, 0}; }); };
  const auto bumps = [](double x, double y) { return 0.4 * std::sin(9 * x) * std::cos(7 * y); };
  return {
      {"sphere", unitSphere().mapped([](Vec3d p) { return p * 0.5; })},
      {"torus",
       revolved(
           {{0.5, 0}, {0.5, 0.2}, {0.3, 0.2}, {0.1, 0.2}, {0.1, 0}, {0.1, -0.2}, {0.3, -0.2}, {0.5, -0.2}, {0.5, 0}},
           {1, M_SQRT1_2, 1, M_SQRT1_2, 1, M_SQRT1_2, 1, M_SQRT1_2, 1},
           {0, 0, 0.25, 0.25, 0.5, 0.5, 0.75, 0.75, 1, 1})},
      {"saddle", centred(sheet(2, 2, [](double x, double y) { return x * y * 0.8; }))},
      {"patches", centred(sheet(4, 9, bumps))},
      {"10 x 10", centred(sheet(11, 11, bumps)), 500}};
}

TEST(Surface, HasTheOutlineOfTheExactOne) {
  for (const Case& c : cases())
    for (const double scale : {5.0, 60.0, 170.0, 2000.0}) {
      const Vec3d focus = scale > 1000 ? c.surface.point(0.35, 0.55) : Vec3d();
      const HostSurface placed = c.surface.mapped([&](Vec3d p) {
        return turned(p - focus, 0.4, 0.9) * scale + Vec3d{100, 100, 0};
      });
      BoundView view(size, size);
      rd_viewSmooth(view.view, 0, 0);
      view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* e) { placed.add(e); });
      const Picture picture = view.paint();
      if (scale > 1000)
        EXPECT_EQ(picture.count(0xFFFFFF), 0u) << c.what << " fills the view";
      else
        expectCoverage(picture, Covered(placed, c.steps), c.what + std::to_string(int(scale)));
    }
}

// A strip along a hyperbola or parabola. Lines that cross faces would count as strays.
TEST(Surface, ReachesThroughTheInfinite) {
  for (const double weight : {-2.0, -1.01, -1.0}) {
    HostSurface strip{{3, 2}, {3, 2}, {}, {}, {1, weight, 1, 1, weight, 1}, {evenKnots(3, 3), evenKnots(2, 2)}};
    for (int i = 0; i < 6; ++i) {
      const Vec3d p{0.3 * (i % 3 - 1), 0.5 * (i % 3 == 1), double(i / 3)};
      strip.poles.push_back(turned(p, 0.4, 0.9) * 60.0 + Vec3d{100, 100, 0});
    }
    BoundView view(size, size);
    rd_viewSmooth(view.view, 0, weight > -2);
    view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* e) { strip.add(e); });
    expectCoverage(view.paint(), Covered(strip, 3000), "strip" + std::to_string(weight));
  }
}

struct Circle {
  Vec2d centre;
  double radius;
  bool holds(Vec2d p) const { return length(p - centre) < radius; }

  void addPolygon(RDElement* e, int corners) const {
    std::vector<Vec2d> uv;
    for (int i = 0; i < corners; ++i) {
      const double a = 2 * M_PI * i / corners;
      uv.push_back(centre + Vec2d{std::cos(a), std::sin(a)} * radius);
    }
    rd_addBSplineTrim(e, corners, &uv[0].x);
  }
  void addCurve(RDElement* e, int id) const {
    const Vec2d corners[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
    const double knots[] = {0, 1, 2, 3, 4};
    const int32_t times[] = {3, 2, 2, 2, 3};
    std::vector<double> poles;
    for (size_t i = 0; i < 9; ++i) {
      const Vec2d p = centre + corners[i] * radius;
      const double w = i % 2 ? M_SQRT1_2 : 1;
      poles.insert(poles.end(), {p.x * w, p.y * w, w});
    }
    rd_addBSplineTrimCurve(e, 0, id, 0, 2, 9, 1, poles.data(), 5, times, knots, nullptr);
  }
};

TEST(Surface, IsTrimmedAlikeWhicheverWayItsTrimsRun) {
  using Loop = std::vector<Vec2d>;
  const auto rectangle = [](double x0, double y0, double x1, double y1) {
    return Loop{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}};
  };
  const Loop outline = rectangle(0.1, 0.1, 0.9, 0.9), inside = rectangle(0.3, 0.3, 0.5, 0.7);
  const struct {
    const char* what;
    bool holes;
    std::vector<Loop> loops;
    double area;
  } cases[] = {
      {"a hole", false, {outline, inside}, 0.56},
      {"a hole at a side", false, {outline, rectangle(0.1, 0.3, 0.5, 0.7)}, 0.48},
      {"a hole in a corner", false, {rectangle(0.1, 0.1, 0.5, 0.5), outline}, 0.48},
      {"two holes that overlap at a side",
       false,
       {outline, rectangle(0.1, 0.3, 0.5, 0.5), rectangle(0.3, 0.3, 0.7, 0.5)},
       0.52},
      {"an island that touches its hole", false, {outline, inside, rectangle(0.3, 0.4, 0.4, 0.5)}, 0.57},
      {"a hole that sticks out", false, {outline, rectangle(0.02, 0.3, 0.5, 0.7)}, 0.512},
      {"an island that sticks out of its hole", false, {outline, inside, rectangle(0.35, 0.4, 0.58, 0.6)}, 0.574},
      {"outlines that overlap", false, {outline, rectangle(0.5, 0.5, 1, 1)}, 0.73},
      {"an outline given twice", false, {outline, outline}, 0.64},
      {"a hole given twice", true, {inside, inside}, 0.92}};
  for (const auto& c : cases)
    for (size_t back = 0; back < size_t(1) << c.loops.size(); ++back) {
      HostSurface flat = sheet(2, 2, [](double, double) { return 0; }).mapped([](Vec3d p) { return p * double(size); });
      flat.holes = c.holes;
      BoundView view(size, size);
      rd_viewSmooth(view.view, 0, 32);
      view.element(rd_defineMatSymb(line, line, 1, 0), [&](RDElement* e) {
        flat.add(e, [&] {
          for (size_t i = 0; i < c.loops.size(); ++i) {
            Loop loop = c.loops[i];
            if (back >> i & 1) std::ranges::reverse(loop);
            rd_addBSplineTrim(e, int(loop.size()), &loop[0].x);
          }
        });
      });
      const Picture picture = view.paint();
      EXPECT_NEAR(1 - double(picture.count(0xFFFFFF)) / (size * size), c.area, 0.01) << c.what << " " << back;
    }
}

// Patches meet at x = 100, which the hole touches.
TEST(Surface, IsWholeBesideAHoleThatTouchesABorderOfPatches) {
  for (const double offset : {0.0, 1e-6, -1e-6, 1e-5, -1e-5, 4e-5}) {
    HostSurface flat{{2, 2}, {3, 2}, {}, {}, {}, {evenKnots(2, 3), evenKnots(2, 2)}, true};
    for (const double y : {0, 200})
      for (const double x : {0, 100, 200}) flat.poles.push_back({x, y, 0});
    BoundView view(size, size);
    rd_viewSmooth(view.view, 0, 32);
    view.element(rd_defineMatSymb(line, line, 1, 0), [&](RDElement* e) {
      flat.add(e, [&] { Circle{{0.7 + offset, 0.7}, 0.2}.addCurve(e, 1); });
    });
    const Picture picture = view.paint();
    int open = 0;
    for (int y = 0; y < 115; ++y)
      for (int x = 95; x < 105; ++x) open += picture.at(x, y) == 0xFFFFFF;
    EXPECT_EQ(open, 0) << offset;
  }
}

// The floor and the wall of a cup, which the border of the view cuts.
TEST(Surface, MeetsTheTrimsOfItsNeighbours) {
  for (const int angle : {263, 276, 293}) {
    const double radius = 3 + 0.1 * angle, up[] = {0, 0, 1};
    const Vec3d eye{300 * std::cos(angle), 300 * std::sin(angle), 500}, ahead = -eye;
    BoundView view(400, 400);
    rd_defineCamera(view.view, &eye.x, &ahead.x, up, -40, 40, -40, 40, 100, 3000, 583, 1);
    rd_viewSmooth(view.view, 0, 32);
    view.element(rd_defineMatSymb(line, line, 1, 0), [&](RDElement* e) {
      HostSurface wall = revolved({{radius, 0}, {radius, -30}}, {1, 1}, evenKnots(2, 2));
      wall.order[1] = 2;
      wall.add(e);
      for (const double z : {0, -30}) {  // the plate around the cup, and its floor
        HostSurface plate = sheet(2, 2, [](double, double) { return 0; }).mapped([&](Vec3d p) {
          return Vec3d{p.x * 400 - 200, p.y * 400 - 200, z};
        });
        plate.holes = z == 0;
        plate.add(e, [&] { Circle{{0.5, 0.5}, radius / 400}.addCurve(e, 1); });
      }
    });
    EXPECT_LE(view.paint().count(0xFFFFFF), 1u) << angle;
  }
}

// Its faces there had the normals at the ends of the whole border.
TEST(Surface, IsShadedAlikeUpToAStraightBorder) {
  HostSurface dome{{4, 4}, {4, 4}, {}, {}, {}, {evenKnots(4, 4), evenKnots(4, 4)}};
  for (int j = 0; j < 4; ++j)
    for (int i = 0; i < 4; ++i) {
      const bool inside = (i == 1 || i == 2) && (j == 1 || j == 2);
      dome.poles.push_back({10 + i * 60.0, 10 + j * 60.0, inside ? 60.0 : 0});
    }
  BoundView bound(size, size);
  rd_viewSmooth(bound.view, 0, 0);
  const float bright[] = {0.8f, 0.8f, 0.8f};
  const double aslant[] = {0.5, 0.6, -1};
  rd_addSolarLight(bound.view, bright, aslant);
  bound.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0), [&](RDElement* e) { dome.add(e); });
  const Picture picture = bound.paint();
  int most = 0;
  for (int x = 15; x < 185; ++x)
    most = std::max(most, std::abs(int(picture.at(x, 11) & 255) - int(picture.at(x, 15) & 255)));
  EXPECT_LT(most, 20);
}

// Straight lines between two borders, along which it turns: each has points enough to show that.
TEST(Surface, IsShadedAlikeAlongStraightLines) {
  HostSurface twisted{{3, 2}, {4, 2}, {}, {}, {}, {evenKnots(3, 4), evenKnots(2, 2)}};
  for (const int j : {0, 1})
    for (const double x : {0.0, 50.0, 150.0, 200.0}) twisted.poles.push_back({x, 200.0 * j, (x - 100) * (j - 0.5) * 3});
  BoundView bound(size, size);
  rd_viewSmooth(bound.view, 0, 0);
  const float bright[] = {0.8f, 0.8f, 0.8f};
  const double ahead[] = {0, 0, -1};
  rd_addSolarLight(bound.view, bright, ahead);
  bound.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0), [&](RDElement* e) { twisted.add(e); });
  const Picture picture = bound.paint();
  int most = 0;  // between neighbours, across the line where its patches meet
  for (int y = 10; y < 190; ++y)
    for (int x = 90; x < 110; ++x)
      most = std::max(most, std::abs(int(picture.at(x, y) & 255) - int(picture.at(x + 1, y) & 255)));
  EXPECT_LT(most, 8);
}

TEST(Surface, LeavesOutItsHoles) {
  const HostSurface wave = sheet(4, 9, [](double x, double y) { return 0.15 * std::sin(5 * x) * std::cos(4 * y); });
  std::vector<Circle> many;
  for (int i = 0; i < 1000; ++i) many.push_back({{(i % 40 + 0.5) / 40, (i / 40 + 0.5) / 25}, 0.01});
  struct Trimmed {
    const char* what;
    HostSurface surface;
    std::vector<Circle> circles;
    bool holes;
    size_t polygons;  // the first ones; all others are curves
    Vec2d seenAt{};   // of the parameters, where the circles are given
  };
  constexpr size_t all = 1000;
  // The borders of the wave's patches lie at sixths.
  const Trimmed cases[] = {
      {"in a patch", wave, {{{0.25, 0.25}, 0.06}}, true, all},
      {"in a patch as a curve", wave, {{{0.25, 0.25}, 0.06}}, true, 0},
      {"across borders", wave, {{{0.5, 0.5}, 0.2}, {{0.2, 0.8}, 0.1}}, true, all},
      {"across borders as curves", wave, {{{0.5, 0.5}, 0.2}, {{0.2, 0.8}, 0.1}}, true, 0},
      {"overlapping", wave, {{{0.4, 0.5}, 0.2}, {{0.6, 0.5}, 0.2}}, true, 0},
      {"over the edge", wave, {{{0, 0.5}, 0.2}, {{1, 1}, 0.3}}, true, 0},
      {"half over the last edge", wave, {{{1, 0.5}, 0.2}}, true, all},
      {"mostly beside the surface", wave, {{{0.5, -0.1}, 0.2}}, true, 0},
      {"a period away", wave, {{{1.4, 0.5}, 0.2}}, true, 0, {1, 0}},
      {"outline", wave, {{{0.5, 0.5}, 0.4}, {{0.5, 0.5}, 0.1}}, false, all},
      {"outline of curves", wave, {{{0.5, 0.5}, 0.4}, {{0.5, 0.5}, 0.1}}, false, 0},
      {"polygons and a curve", wave, {{{0.2, 0.2}, 0.1}, {{0.8, 0.3}, 0.1}, {{0.5, 0.7}, 0.2}}, true, 2},
      {"a thousand", sheet(4, 4, [](double x, double y) { return x * y * 0.2; }), many, true, all}};
  for (const Trimmed& c : cases)
    for (const double scale : {40.0, 180.0}) {
      const bool tiny = c.circles.size() > 100;
      if (tiny && scale < 100) continue;  // single pixels tell nothing
      const HostSurface placed = c.surface.mapped([&](Vec3d p) {
        return turned(p - Vec3d{0.5, 0.5, 0}, 0.2, 0.5) * scale + Vec3d{100, 100, 0};
      });
      BoundView view(size, size);
      rd_viewSmooth(view.view, 0, 1);
      view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* e) {
        HostSurface holed = placed;
        holed.holes = c.holes;
        holed.add(e, [&] {
          int id = 1;
          for (size_t i = 0; i < c.circles.size(); ++i)
            i < c.polygons ? c.circles[i].addPolygon(e, 60) : c.circles[i].addCurve(e, id++);
        });
      });
      const auto keeps = [&](Vec2d uv) {
        const auto around =
            std::ranges::count_if(c.circles, [&](const Circle& circle) { return circle.holds(uv + c.seenAt); });
        return c.holes ? around == 0 : around == 1;
      };
      expectCoverage(view.paint(), Covered(placed, tiny ? 400 : 1000, keeps), c.what + std::to_string(int(scale)));
    }
}

// A sphere that meets itself along a meridian, with trims whose pieces each lie in the first period.
TEST(Surface, IsTrimmedAcrossItsSeamAndAroundIt) {
  using Loop = std::vector<Vec2d>;
  const Loop patch{{0.8, 0.3}, {1.2, 0.3}, {1.2, 0.6}, {0.8, 0.6}, {0.8, 0.3}};
  const Loop low{{0, 0.3}, {0.5, 0.3}, {1, 0.3}}, high{{1.3, 0.7}, {0.8, 0.7}, {0.3, 0.7}};
  const auto inPatch = [](Vec2d p) { return (p.x < 0.2 || p.x > 0.8) && p.y > 0.3 && p.y < 0.6; };
  const auto inBand = [](Vec2d p) { return p.y > 0.3 && p.y < 0.7; };
  const struct {
    const char* what;
    std::vector<Loop> loops;
    Covered::Keeps keeps;
  } cases[] = {{"across the seam", {patch}, inPatch},
               {"between two loops", {high, low}, inBand},
               {"with a hole", {low, patch, high}, [&](Vec2d p) { return inBand(p) && !inPatch(p); }},
               {"above a loop", {low}, [](Vec2d p) { return p.y > 0.3; }},
               {"below a loop", {high}, [](Vec2d p) { return p.y < 0.7; }}};
  for (const auto& c : cases)
    for (const bool fromAbove : {false, true}) {
      const HostSurface sphere = unitSphere().mapped([&](Vec3d p) {
        return (fromAbove ? p : turned(p, 0.4, 0.6)) * 90.0 + Vec3d{100, 100, 0};
      });
      std::vector<double> poles;  // column after column
      for (size_t i = 0; i < 9; ++i)
        for (size_t j = 0; j < 5; ++j) {
          const double w = sphere.weights[j * 9 + i];
          const Vec3d p = sphere.poles[j * 9 + i] * w;
          poles.insert(poles.end(), {p.x, p.y, p.z, w});
        }
      BoundView view(size, size);
      rd_viewSmooth(view.view, 0, fromAbove);
      view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* e) {
        const double knots[] = {0, 0.25, 0.5, 0.75, 1}, halves[] = {0, 0.5, 1};
        const int32_t times[] = {3, 2, 2, 2, 3}, twice[] = {3, 2, 3}, once[] = {2, 2};
        rd_beginBSplineSurface(e);
        rd_addBSplineMesh(e, 2, 2, 9, 5, 1, poles.data(), 5, 3, times, twice, knots, halves, 0, 0, 1, 0);
        for (size_t i = 0; i < c.loops.size(); ++i)
          for (size_t k = 1; k < c.loops[i].size(); ++k) {
            Vec2d ends[] = {c.loops[i][k - 1], c.loops[i][k]};
            const double period = std::floor(std::min(ends[0].x, ends[1].x));
            for (Vec2d& p : ends) p.x -= period;
            rd_addBSplineTrimCurve(e, 0, int(i), 0, 1, 2, 0, &ends[0].x, 2, once, halves, nullptr);
          }
        rd_endBSplineSurface(e);
      });
      const Picture picture = view.paint();
      if (!fromAbove) expectCoverage(picture, Covered(sphere, 1000, c.keeps), c.what);
      if (fromAbove && c.keeps({0, 1})) {
        EXPECT_NE(picture.at(100, 100), lineSeen) << c.what << ": a pole is no line";
      }
    }
}

// Sides that run along the borders between patches, which lie at sixths.
TEST(Surface, MayBeTrimmedAlongPatchBorders) {
  const HostSurface wave = sheet(4, 9, [](double x, double y) { return 0.1 * std::sin(5 * x) * std::cos(4 * y); });
  const HostSurface placed = wave.mapped([](Vec3d p) {
    return turned(p - Vec3d{0.5, 0.5, 0}, 0.2, 0.5) * 170.0 + Vec3d{100, 100, 0};
  });
  for (const auto& [low, high] : {std::pair{1 / 3.0, 2 / 3.0}, {1 / 3.0, 0.6}, {0.0, 0.5}})
    for (const bool holes : {true, false}) {
      BoundView view(size, size);
      rd_viewSmooth(view.view, 0, 1);
      const double corners[] = {low, low, high, low, high, high, low, high};
      view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* e) {
        HostSurface trimmed = placed;
        trimmed.holes = holes;
        trimmed.add(e, [&] { rd_addBSplineTrim(e, 4, corners); });
      });
      const auto keeps = [&](Vec2d uv) { return holes != (uv.x > low && uv.x < high && uv.y > low && uv.y < high); };
      expectCoverage(view.paint(), Covered(placed, 1000, keeps),
                     (holes ? "square hole " : "square ") + std::to_string(high));
    }
}

// A pipe whose lower end is a parabola in pieces of a high degree, of which one ends just before a patch does.
TEST(Surface, HasNoLineWhereTrimsCrossPatchBorders) {
  constexpr int degree = 8, pieces = 9;
  const double turn = 2 * M_PI, around[] = {0, turn / 3, 2 * turn / 3, turn}, along[] = {0, 1};
  const int32_t times[] = {3, 2, 2, 3}, ends[] = {2, 2};
  std::vector<double> net;
  for (int i = 0; i < 7; ++i)
    for (const double end : {0, 1}) {
      const double t = i * M_PI / 3, w = i % 2 ? 0.5 : 1;
      net.insert(net.end(), {100 * w + 60 * std::cos(t), (20 + 160 * end) * w, -60 * std::sin(t), w});
    }
  const struct {
    double gap, tip;
  } cases[] = {{4e-5, 0.02}, {4e-5, 0.31}, {4e-5, 0.51}, {2e-5, 3.5}, {2e-5, 3.85}, {2e-5, 4.1}};
  for (const auto& [gap, tip] : cases) {
    const double level[] = {turn, 0.9, 0, 0.9};
    const double knots[] = {0, 0.9, 1.8, turn / 3 - gap, 2.3, 3.1, 3.9, 4.7, 5.5, turn};
    std::vector<int32_t> repeated(pieces + 1, degree);
    ++repeated.front(), ++repeated.back();
    std::vector<Vec2d> lower;
    for (int k = 0; k < pieces; ++k)
      for (int i = k > 0; i <= degree; ++i) {
        const double from = knots[k], wide = knots[k + 1] - from, t = double(i) / degree;
        const double square = (from - tip) * (from - tip + 2 * wide * t) + wide * wide * t * (i - 1) / (degree - 1);
        lower.push_back({from + wide * t, 0.1 + 0.01 * square});
      }
    BoundView view(size, size);
    rd_viewRasterHLine(view.view, 0, 0);
    view.element(rd_defineMatSymb(line, line, 1, 0), [&](RDElement* e) {
      rd_beginBSplineSurface(e);
      rd_addBSplineMesh(e, 2, 1, 7, 2, 1, net.data(), 4, 2, times, ends, around, along, 0, 0, 1, 0);
      rd_addBSplineTrimCurve(e, 0, 1, 0, degree, int(lower.size()), 0, &lower[0].x, pieces + 1, repeated.data(), knots,
                             nullptr);
      rd_addBSplineTrimCurve(e, 0, 2, 0, 1, 2, 0, level, 2, ends, along, nullptr);
      rd_endBSplineSurface(e);
    });
    const Picture picture = view.paint();
    int inked = 0;
    for (int x = 50; x < 150; ++x) inked += picture.at(x, 120) != 0xFFFFFF;
    EXPECT_EQ(inked, 0) << tip;
  }
}

// In views along an axis the contour of a round surface runs along its patches: of each a hair may seem to be behind.
TEST(Surface, HasItsWholeContourFromInFront) {
  const double turn = 2 * M_PI, around[] = {0, turn / 4, turn / 2, 3 * turn / 4, turn}, along[] = {0, 1};
  const int32_t times[] = {3, 2, 2, 2, 3}, ends[] = {4, 4}, once[] = {3, 3};
  const double low[] = {0, 0.15, turn / 2, 0.25, turn, 0.15}, high[] = {turn, 0.85, turn / 2, 0.95, 0, 0.85};
  const double up[] = {0, 0, 1};
  for (const Vec3d ahead : {Vec3d{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}})
    for (const double waist : {14, 24, 28}) {
      BoundView view(200, 150);
      const Vec3d eye = ahead * -400.0;
      rd_defineCamera(view.view, &eye.x, &ahead.x, up, -100, 100, -75, 75, 1, 800, 400, 0);
      rd_viewRasterHLine(view.view, 0, 0);
      std::vector<double> net;
      for (int i = 0; i < 9; ++i)
        for (int j = 0; j < 4; ++j) {
          const double t = i * M_PI / 4, w = i % 2 ? M_SQRT1_2 : 1, radius = j == 2 ? waist : 40 + 2 * j;
          net.insert(net.end(), {radius * std::cos(t), radius * std::sin(t), (40 * j - 60) * w, w});
        }
      view.element(rd_defineMatSymb(line, line, 1, 0), [&](RDElement* e) {
        rd_beginBSplineSurface(e);
        rd_addBSplineMesh(e, 2, 3, 9, 4, 1, net.data(), 5, 2, times, ends, around, along, 0, 0, 1, 0);
        rd_addBSplineTrimCurve(e, 0, 1, 0, 2, 3, 0, low, 2, once, along, nullptr);
        rd_addBSplineTrimCurve(e, 0, 2, 0, 2, 3, 0, high, 2, once, along, nullptr);
        rd_endBSplineSurface(e);
      });
      const Picture picture = view.paint();
      int missing = 0;
      for (int y = 55; y < 95; ++y)
        for (const int side : {0, 101}) {
          bool inked = false;
          for (int x = side; x < side + 99; ++x) inked |= picture.at(x, y) != 0xFFFFFF;
          missing += !inked;
        }
      EXPECT_EQ(missing, 0) << ahead.x << ' ' << ahead.y << ", waist " << waist;
    }
}

TEST(Surface, HasTheLineOfAnEndThatIsSeenFromTheSide) {
  const double ahead[] = {-1, 0, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0}, up[] = {0, 0, 1};
  const double eye[] = {300, 0, 0}, middle[] = {0, 0, -10}, profile[] = {20, 0, -10};
  BoundView view(200, 150);
  rd_defineCamera(view.view, eye, ahead, up, -50, 50, -37.5, 37.5, 25, 900, 300, 1);
  rd_viewRasterHLine(view.view, 0, 0);
  view.element(rd_defineMatSymb(line, line, 1, 0),
               [&](RDElement* e) { rd_addTorus(e, x, up, profile, 6, 6, x, y, middle, 20, 20, up, 2, 1); });
  const Picture picture = view.paint();
  int inked = 0;
  for (int v = 85; v < 110; ++v) inked += picture.at(99, v) != 0xFFFFFF || picture.at(100, v) != 0xFFFFFF;
  EXPECT_GT(inked, 20);
}

// Like all level lines of two points.
TEST(Surface, LevelPipesHaveSharpContoursFromTheSide) {
  const double eye[] = {0, -300, 0}, ahead[] = {0, 1, 0}, y[] = {0, 1, 0}, up[] = {0, 0, 1};
  const double from[] = {-40, 0, 3}, to[] = {40, 0, 3};
  BoundView view(200, 150);
  rd_defineCamera(view.view, eye, ahead, up, -50, 50, -37.5, 37.5, 1, 600, 300, 0);
  rd_viewWireframe(view.view, 0, 0);
  view.element(rd_defineMatSymb(line, line, 3, 0), [&](RDElement* e) { rd_addCone(e, y, up, from, to, 9.3, 9.3, 0); });
  const Picture picture = view.paint();
  int inked = 0;
  for (int v = 0; v < 150; ++v) inked += picture.at(100, v) != 0xFFFFFF;
  EXPECT_EQ(inked, 6);
}

double facesOf(RDElement* e, BoundView& view) {
  RecordingFx fx;
  RDDrawContext& context = view.view->drawContext;
  const Restore painting(context.fx, &fx);
  e->geometry->draw(context);
  double faces = 0;
  for (const RecordingFx::Call& call : fx.named("surface")) faces += call.values[1] + call.values[2];
  return faces;
}

// From afar a polygon of many corners is as good with few of them.
TEST(Surface, ThinsOutLongTrims) {
  const auto border = [](double angle) { return 0.3 + 0.05 * std::sin(9 * angle); };
  std::vector<Vec2d> star;
  for (int i = 0; i < 5000; ++i) {
    const double a = 2 * M_PI * i / 5000;
    star.push_back({0.5 + border(a) * std::cos(a), 0.5 + border(a) * std::sin(a)});
  }
  const auto keeps = [&](Vec2d uv) {
    const Vec2d off = uv - Vec2d{0.5, 0.5};
    return length(off) > border(std::atan2(off.y, off.x));
  };
  const HostSurface wave = sheet(4, 9, [](double x, double y) { return 0.1 * std::sin(5 * x) * std::cos(4 * y); });
  for (const double scale : {180.0, 60.0, 20.0}) {
    const HostSurface placed = wave.mapped([&](Vec3d p) {
      return turned(p - Vec3d{0.5, 0.5, 0}, 0.2, 0.5) * scale + Vec3d{100, 100, 0};
    });
    BoundView view(size, size);
    rd_viewSmooth(view.view, 0, 1);
    RDElement* const e = view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* open) {
      HostSurface holed = placed;
      holed.holes = true;
      holed.add(open, [&] { rd_addBSplineTrim(open, int(star.size()), &star[0].x); });
    });
    expectCoverage(view.paint(), Covered(placed, 1000, keeps), "star" + std::to_string(int(scale)));

    const double faces = facesOf(e, view);
    EXPECT_GT(faces, 0) << scale;
    EXPECT_LT(faces, 1500) << scale;
  }
}

// A ring is as round with an outline of many pieces, as kernels give it where parts meet, as with one of few.
TEST(Surface, IsRoundWithinATrimOfManyPieces) {
  HostSurface ring;  // three arcs around the axis and three around the tube
  ring.order = {3, 3}, ring.count = {7, 7};
  ring.knots.fill({0, 0, 1, 1, 2, 2, 3, 3});
  const auto pole = [](int i) { return Vec2d{std::cos(i * M_PI / 3), std::sin(i * M_PI / 3)} * (1.0 + i % 2); };
  for (int j = 0; j < 7; ++j)
    for (int i = 0; i < 7; ++i) {
      const double r = 58 + 25 * pole(j).x;
      ring.poles.push_back(turned({r * pole(i).x, r * pole(i).y, 25 * pole(j).y}, 0, 1) + Vec3d{100, 100, 0});
      ring.weights.push_back((i % 2 ? 0.5 : 1) * (j % 2 ? 0.5 : 1));
    }
  const Vec2d corners[] = {{3, 2.05}, {3, 3}, {0.57, 3}, {0.46, 2.99}, {0, 3},       {0, 2.05}, {0.48, 2.23},
                           {0.57, 0}, {3, 0}, {3, 1.21}, {2.47, 0.54}, {2.62, 1.91}, {3, 2.05}};
  const auto paint = [&](int pieces) {
    BoundView view(size, size);
    rd_viewSmooth(view.view, 0, 32);
    view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* e) {
      ring.add(e, [&] {
        for (size_t k = 1; k < std::size(corners); ++k) {
          const Vec2d from = corners[k - 1], way = corners[k] - from;
          const double bow = way.x == 0 || way.y == 0 ? 0 : 0.08;
          std::vector<Vec2d> poles;
          std::vector<double> knots;
          std::vector<int32_t> times;
          for (int i = 0; i <= 3 * pieces; ++i) {
            const double t = i / (3.0 * pieces);
            poles.push_back(from + way * t + Vec2d{-way.y, way.x} * (bow * std::sin(M_PI * t)));
          }
          for (int i = 0; i <= pieces; ++i) knots.push_back(i), times.push_back(i % pieces ? 3 : 4);
          rd_addBSplineTrimCurve(e, 0, 1, 0, 3, int(poles.size()), 0, &poles[0].x, int(knots.size()), times.data(),
                                 knots.data(), nullptr);
        }
      });
    });
    return view.paint();
  };
  EXPECT_LE(paint(8).differences(paint(100), 40), 40u);
}

// Where weights change their sign a surface passes the infinite, and is nowhere flat.
TEST(Surface, HasNoMoreFacesThanItsPictureShows) {
  std::mt19937 random(1);
  const auto below = [&](int n) { return int(random() % uint32_t(n)); };
  MappedScene view(64, 48);
  for (int round = 0; round < 60; ++round) {
    HostSurface wild{{2 + below(5), 2 + below(5)}, {6 + below(5), 6 + below(5)}, {below(3), below(3)}, {}, {}, {}};
    for (int i = 0; i < wild.count[0] * wild.count[1]; ++i) {
      wild.poles.push_back({double(below(70)), double(below(70)), double(below(70))});
      wild.weights.push_back(below(3) ? 1 + below(2) : (below(9) - 4) * 0.25);
    }
    const double trim[] = {0.1 * below(9), 0.1 * below(9), 0.1 * below(9), 0.1 * below(9), 1.3, -0.2};
    RDElement* const e = view.element(view.symbology(view.material({})), [&](RDElement* open) {
      wild.add(open, [&] {
        if (round % 2) rd_addBSplineTrim(open, 3, trim);
      });
    });
    view.paint();
    EXPECT_LT(facesOf(e, view), 6000) << round;
    rd_deleteElement(e);
  }
}

// Curves by the thousands that lie all over each other are not divided as if each could be seen.
TEST(Surface, IsCoarseUnderManyLayers) {
  std::mt19937 random(1);
  constexpr int curves = 20000;
  std::vector<Vec3d> poles;
  for (int i = 0; i < curves + 2; ++i)
    poles.push_back({double(random() % 64), double(random() % 48), double(random() % 64)});
  MappedScene view(64, 48);
  RDElement* const e = view.element(view.symbology(view.material({})), [&](RDElement* open) {
    const double way[] = {20, 30, 10};
    rd_beginSweepExtrude(open, way, nullptr, 1, 0);
    rd_addBSpline(open, 3, 0, int(poles.size()), 0, &poles[0].x, nullptr, 0, nullptr);
    rd_endSweep(open);
  });
  view.paint();
  const double faces = facesOf(e, view);
  EXPECT_GT(faces, curves);
  EXPECT_LT(faces, 3 * curves);
}

// Strips of a tube that are far longer than wide are flat all the same.
TEST(Surface, HasFewFacesFromVeryNear) {
  MappedScene view(64, 48);
  RDElement* const e = view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* open) {
    const double way[] = {1500, 0, 0}, centre[] = {0, 0, 0};
    rd_beginSweepExtrude(open, way, nullptr, 1, 0);
    rd_addCircle(open, centre, way, 200, 1);
    rd_endSweep(open);
  });
  for (const double height : {10.0, 1.0, 0.1}) {
    view.look({700, 160, 120}, {1, 0.6, 0.5}, height);
    view.paint();
    const double faces = facesOf(e, view);
    EXPECT_GT(faces, 0) << height;
    EXPECT_LT(faces, 100) << height;
  }
}

// All of a gallery that runs past the eye casts shadows, also what lies behind it.
TEST(Surface, HasFewFacesInShadows) {
  BoundView view(960, 600);
  RDElement* const e = view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* open) {
    const double way[] = {1100, 0, 0}, centre[] = {0, 0, 0};
    rd_beginSweepExtrude(open, way, nullptr, 1, 0);
    rd_addCircle(open, centre, way, 6, 1);
    rd_endSweep(open);
  });
  const double eye[] = {970, -132, 140}, ahead[] = {0.49, 0.66, -0.56}, up[] = {0, 0, 1};
  rd_defineCamera(view.view, eye, ahead, up, -125, 125, -78, 78, 13, 780, 260, 1);
  view.paint();
  RDDrawContext& context = view.view->drawContext;
  const Restore casts(context.shadowPass, uint32_t(ShadowPass::Volume));
  const Restore whole(context.insideView, true);
  EXPECT_LT(facesOf(e, view), 1000);
}

// What shows through is drawn in several passes.
TEST(Surface, IsDividedOnceForAllPassesOfAPaint) {
  struct : RecordingFx {
    std::vector<const TessTriangle*> sent;
    void surface(const TessLists& lists) override { sent.push_back(lists.triangles); }
  } fx;
  BoundView view(size, size);
  RDElement* const e = view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [](RDElement* open) {
    sheet(4, 9, [](double x, double y) { return x * y; }).mapped([](Vec3d p) { return p * 100.0; }).add(open);
  });
  view.paint();
  RDDrawContext& context = view.view->drawContext;
  const Restore painting(context.fx, &fx);
  const Restore again(context.drawsAgain, true);
  const auto draw = [&] {
    fx.sent.clear();
    e->geometry->draw(context);
    return fx.sent;
  };
  const auto first = draw();
  ASSERT_FALSE(first.empty());
  EXPECT_EQ(draw(), first);
  {
    const Restore casts(context.shadowPass, uint32_t(ShadowPass::Volume));  // where faces turn otherwise
    const auto volumes = draw();
    EXPECT_NE(volumes, first);
    EXPECT_EQ(draw(), volumes);
  }
  EXPECT_EQ(draw(), first);
  const Restore place(context.placement.originView.x, 5.0);  // shown there as well
  EXPECT_NE(draw(), first);
  context.keptSurfaces.reset();
}

// A waved sheet with a hole, as lines, as faces with lines, and cut by a clip.
TEST(Surface, HasOneOutlineInEveryDisplay) {
  const HostSurface placed =
      sheet(4, 9, [](double x, double y) { return 0.1 * std::sin(5 * x) * std::cos(4 * y); }).mapped([](Vec3d p) {
        return turned(p - Vec3d{0.5, 0.5, 0}, 0.2, 0.5) * 170.0 + Vec3d{100, 100, 0};
      });
  const Circle hole{{0.45, 0.55}, 0.2};
  const Definition clip{{{-1, 0, 0, -120}}};  // x below 120
  using Display = void (*)(RDView*, int32_t, uint32_t);
  for (const auto& [what, display, flags] : {std::tuple<const char*, Display, uint32_t>{"wires", rd_viewWireframe, 0},
                                             {"faces", rd_viewSmooth, 0},
                                             {"edges", rd_viewSmooth, 1},
                                             {"hidden lines", rd_viewRasterHLine, 0}})
    for (const bool clipped : {false, true}) {
      BoundView view(size, size);
      display(view.view, 0, flags);
      if (clipped) {
        rd_defineTransClip(view.view, 1, 0, nullptr, 0, clip.host());
        rd_pushTransClip(view.view, 1);
      }
      RDElement* const e = view.element(rd_defineMatSymb(line, 0xFFC080, 1, 0), [&](RDElement* open) {
        HostSurface holed = placed;
        holed.holes = true;
        holed.add(open, [&] { hole.addCurve(open, 1); });
      });
      const Covered exact(placed, 1000, [&](Vec2d uv) { return !hole.holds(uv); });
      const Picture picture = view.paint();
      const std::string name = std::string(what) + (clipped ? ", clipped" : "");
      if (const char* folder = std::getenv("PICTURES")) picture.writePng(std::string(folder) + "/" + name + ".png");
      const bool filled = display == rd_viewSmooth;
      int missing = 0, strays = 0, unlocated = 0;
      for (int y = 3; y < size - 3; ++y)
        for (int x = 3; x < size - 3; ++x) {
          if (clipped && std::abs(x - 120) < 3) continue;
          const bool seen = !clipped || x < 120, inside = seen && exact.all(x, y, 2);
          const bool outside = !seen || !exact.any(x, y, 2), paper = picture.at(x, y) == 0xFFFFFF;
          missing += filled && inside && paper;
          strays += (outside && !paper) || (picture.at(x, y) == lineSeen && inside && exact.all(x, y, 3));
          if (x % 10 || y % 10 || !filled || inside == outside) continue;
          const double point[] = {double(x), double(y), 0};
          double hit[3];
          unlocated += (rdi_locateElement(view.view, e, point, 1, 1, hit, nullptr) > 0) != inside;
        }
      EXPECT_EQ(missing, 0) << name;
      EXPECT_EQ(strays, 0) << name;
      EXPECT_EQ(unlocated, 0) << name;
      EXPECT_NE(picture.count(0xFFFFFF), picture.pixels.size()) << name;
      if (display == rd_viewRasterHLine) continue;  // its areas are white
      const Picture exported = exportedPicture(view);
      if (const char* folder = std::getenv("PICTURES"))
        exported.writePng(std::string(folder) + "/" + name + " exported.png");
      const bool lines = display == rd_viewWireframe;
      EXPECT_LE(::strays(picture, exported, !lines) + ::strays(exported, picture, !lines), 1) << name;
    }
}

}  // namespace
