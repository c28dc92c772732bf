// Cones painted at every size: they look like the surface that has their shape.
#include "displaylist/builder.h"
#include "tests/geometry/any_input.h"
#include "tests/geometry/surfaces/solids/beside_surface.h"

namespace {

struct HostCone {
  Vec3d a, b, centre1, centre2;
  double radius1, radius2;
  bool capped = false;

  void add(RDElement* e) const { rd_addCone(e, &a.x, &b.x, &centre1.x, &centre2.x, radius1, radius2, capped); }
  HostCone placed(double scale, Vec3d at) const {
    return {a, b, centre1 * scale + at, centre2 * scale + at, radius1 * scale, radius2 * scale, capped};
  }
  HostSurface sides() const {
    HostSurface s = revolved({{1, 0}, {1, 1}}, {1, 1}, {0, 1});
    s.order[1] = 2;
    return s.mapped([&](Vec3d p) {
      const Vec3d along = a * p.x + b * p.y;
      return p.z == 0 ? centre1 + along * radius1 : centre2 + along * radius2;
    });
  }
};

const Vec3d tilted{0.8, 0, 0.6}, down{0, 1, 0}, axis{-0.6, 0, 0.8};

TEST(Cone, LooksLikeItsSurface) {
  const std::pair<const char*, HostCone> cones[] = {
      {"cylinder", {tilted, down, {}, axis * 2.0, 1, 1}},  {"cone", {tilted, down, {}, axis * 2.0, 1, 0.3}},
      {"growing", {tilted, down, {}, axis * 2.0, 0.3, 1}}, {"oblique", {tilted, down, {}, {0.5, 1, 1}, 1, 0.7}},
      {"apex", {tilted, down, {}, axis * 1.5, 1, 0}},      {"ring", {tilted, down, {}, {}, 1, 0.5}},
      {"ellipses", {tilted, down * 0.5, {}, axis, 1, 0.5}}};
  const SolidDisplay displays[] = {{"parallel"},
                                   {"perspective", rd_viewSmooth, true},
                                   {"clipped", rd_viewSmooth, false, true},
                                   {"clipped perspective", rd_viewSmooth, true, true},
                                   {"sheared", rd_viewSmooth, false, false, sheared}};
  for (const auto& [name, cone] : cones)
    for (const SolidDisplay& display : displays)
      for (const double scale : {4.0, 45.0, 320.0, 3000.0, 49e3, 51e3}) {  // 50000 pixels are the limit
        const Vec3d at =
            scale < 100 ? Vec3d{80, 80, 0} : Vec3d{80, 80, 0} - (cone.a * 0.6 + cone.b * 0.8) * (cone.radius1 * scale);
        const HostCone placed = cone.placed(scale, at);
        const Picture solid = paintSolid(display, [&](RDElement* e) { placed.add(e); });
        const Picture exact = paintSolid(display, [&](RDElement* e) { placed.sides().add(e); });
        expectSamePicture(solid, exact, std::string(name) + " " + display.what + " " + std::to_string(int(scale)));
      }
}

// Up to its tip, whose points differ in their last bits; also where a part of it cannot be seen.
TEST(Cone, HasAContourAsASurfaceToo) {
  const Vec3d a = normalized(tilted + down), b = normalized(down - tilted);  // the surface has lines along them
  for (const double scale : {60.0, 150.0})
    for (const bool perspective : {false, true})
      for (int i = 0; i < 12; ++i) {
        const Vec3d away{0.8 * std::cos(i), 0.8 * std::sin(i), 0.6};
        const SolidDisplay display{"", rd_viewRasterHLine, perspective};
        const HostCone cone = HostCone{a, b, {}, away, 0.7, 0}.placed(scale, {70, 60, 0});
        const Picture solid = paintSolid(display, [&](RDElement* e) { cone.add(e); });
        const Picture surface = paintSolid(display, [&](RDElement* e) { cone.sides().add(e); });
        EXPECT_GT(solid.count(0xC00000), 50u);
        EXPECT_LE(strays(solid, surface, false), 1) << scale << ' ' << perspective << ' ' << i;
      }
}

// From within a closed room nothing of the paper is seen.
TEST(Cone, HasNoGapsAlongItsRimsHoweverNearTheyAre) {
  const Vec3d x{1, 0, 0}, y{0, 1, 0}, up{0, 0, 1};
  const auto extruded = [&](RDElement* e) {
    const Vec3d left{-1, 0, 0}, right{1, 0, 0}, way = up * 3.0;
    const Vec3d front[] = {left - y * 2.0, right - y * 2.0}, back[] = {right + y * 2.0, left + y * 2.0};
    rd_beginSweepExtrude(e, &way.x, nullptr, 1, 1), rd_beginComplexShape(e, 1);
    rd_addLineStrip(e, 2, &front[0].x), rd_addArc(e, &right.x, &x.x, &y.x, 2, 2, -M_PI / 2, M_PI);
    rd_addLineStrip(e, 2, &back[0].x), rd_addArc(e, &left.x, &x.x, &y.x, 2, 2, M_PI / 2, M_PI);
    rd_endComplex(e), rd_endSweep(e);
  };
  const HostCone room{x, y, {}, up * 3.0, 2, 2, true};
  const std::pair<const char*, AddSolid> rooms[] = {{"a cone", [&](RDElement* e) { room.add(e); }},
                                                    {"an extrusion", extruded}};
  for (const auto& [name, add] : rooms)
    for (int i = 0; i < 40; ++i) {
      const Vec3d eye{0.9 * std::cos(2.3 * i), 0.9 * std::sin(2.3 * i), 1 + i % 7 * 0.1};
      const Vec3d ahead = Vec3d{2 * std::cos(1.7 * i), 2 * std::sin(1.7 * i), i % 5 * 0.2} - eye;
      BoundView view(250, 200);
      rd_viewSmooth(view.view, 0, 0);
      rd_defineCamera(view.view, &eye.x, &ahead.x, &up.x, -0.025, 0.025, -0.02, 0.02, 0.02, 30, 0.05, 1);
      view.element(rd_defineMatSymb(0x0000C0, 0x0000C0, 1, 0), add);
      EXPECT_LE(view.paint().count(0xFFFFFF), 1u) << "in " << name << ' ' << i;
    }
}

// A slanted one whose ends differ has no gaps in it.
TEST(Cone, HasAWholeContour) {
  for (const bool perspective : {false, true})
    for (int i = 0; i < 12; ++i) {
      const HostCone cone =
          HostCone{tilted, down, {}, {std::cos(i), std::sin(i), 0.9}, 0.7, 0.17}.placed(60, {70, 75, 0});
      const auto paint = [&](auto mode) {
        return paintSolid({"", mode, perspective}, [&](RDElement* e) { cone.add(e); });
      };
      const Picture filled = paint(rd_viewSmooth), lines = paint(rd_viewRasterHLine);
      int gaps = 0;
      for (int y = 2; y < pictureSize - 2; ++y)
        for (int x = 2; x < pictureSize - 2; ++x) {
          const auto around = [&](const Picture& p, int reach, bool drawn) {
            for (int k = 0; k < 25; ++k) {
              const int u = k % 5 - 2, v = k / 5 - 2;
              if (std::abs(u) + std::abs(v) <= reach && (p.at(x + u, y + v) != paperColour) == drawn) return true;
            }
            return false;
          };
          gaps += filled.at(x, y) != paperColour && around(filled, 1, false) && !around(lines, 4, true);
        }
      EXPECT_LE(gaps, 1) << perspective << ' ' << i;
    }
}

// However the few corners of its rings are turned.
TEST(Cone, HasBothContoursWhenItIsThin) {
  for (const double radius : {1.0, 1.5, 2.0})
    for (int i = 0; i < 8; ++i) {
      const Vec3d side{std::cos(0.2 * i), 0, std::sin(0.2 * i)}, depth{-side.z, 0, side.x};
      const HostCone tube{side, depth, {60, 10, 0}, {70, 150, 0}, radius, radius};
      const Picture lines = paintSolid({"", rd_viewRasterHLine}, [&](RDElement* e) { tube.add(e); });
      int gaps = 0;
      for (int y = 20; y < 140; ++y) {
        int drawn = 0;
        for (int x = 0; x < pictureSize; ++x) drawn += lines.at(x, y) != paperColour;
        gaps += drawn < 2;
      }
      EXPECT_EQ(gaps, 0) << radius << ' ' << i;
    }
}

// What a clip leaves has the rims and normals that it had.
TEST(Cone, KeepsItsEndsUnderAClip) {
  const HostCone drum{{0, 1, 0}, {1, 0, 0}, {60, 80, 0}, {60, 80, -30}, 40, 40, true};
  for (const bool swapped : {false, true}) {
    HostCone cone = drum;
    if (swapped) std::swap(cone.a, cone.b);
    double ink[2] = {};
    for (const bool clipped : {false, true}) {
      const Picture p = paintSolid({"", rd_viewWireframe, true, clipped}, [&](RDElement* e) { cone.add(e); });
      for (int i = 0; i < pictureSize * 50; ++i) ink[clipped] += 255 - int(p.at(i % 50, i / 50) >> 8 & 255);
    }
    EXPECT_NEAR(ink[1] / ink[0], 1, 0.1) << swapped;

    BoundView view(pictureSize, pictureSize);
    rd_viewSmooth(view.view, 0, 0);
    const Definition left{{{-1, 0, 0, -90}}};
    rd_defineTransClip(view.view, 1, 0, nullptr, 0, left.host());
    rd_pushTransClip(view.view, 1);
    RDElement* const e = view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* open) { cone.add(open); });
    view.paint();
    const double at[] = {50, 75};
    Vec3d hit, normal;
    ASSERT_TRUE(rdi_locateSurface(view.view, e, at, 1, 1, &hit.x, &normal.x, nullptr));
    EXPECT_NEAR(normal.z * (hit.z < -15 ? -1 : 1), 1, 0.01) << swapped;
  }
}

// The nearer quarter on the right is cut away: through sides of facets, and across many small ones.
TEST(Cone, HasAllEdgesOfACutBetweenPiecesOfAClip) {
  const HostCone drum{{1, 0, 0}, {0, 0, 1}, {60, 10, 0}, {60, 110, 0}, 30, 30};
  const auto sheet = [](RDElement* e) {
    constexpr int rows = 1000;
    std::vector<Vec3d> points;
    std::vector<int32_t> corners;
    for (int i = 0; i <= rows; ++i)
      for (const double x : {30, 90}) points.push_back({x, 10 + 0.1 * i, -5});
    for (int i = 1; i < 2 * rows; i += 2) corners.insert(corners.end(), {-i, i + 1, -(i + 3), i + 2});
    rd_addIndexedPolys(e, 4, 4 * rows, corners.data(), nullptr, nullptr, &points[0].x, nullptr, nullptr, nullptr, 0);
  };
  const Definition rest{{{-1, 0, 0, -60, true}}, {{1, 0, 0, 60, true}, {0, 0, 1, 0}}};
  for (const bool fine : {false, true}) {
    BoundView view(120, 120);
    rd_viewRasterHLine(view.view, 0, 0);
    rd_defineTransClip(view.view, 1, 0, nullptr, 0, rest.host());
    rd_pushTransClip(view.view, 1);
    view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { fine ? sheet(e) : drum.add(e); });
    const Picture picture = view.paint();
    int missing = 0;
    for (int y = 15; y < 105; ++y) missing += picture.at(59, y) == 0xFFFFFF && picture.at(60, y) == 0xFFFFFF;
    EXPECT_EQ(missing, 0) << fine;
  }
}

TEST(Cone, HasSharpSidesUnderAClip) {
  const HostCone upright{{1, 0, 0}, {0, 0, 1}, {60, 10, 0}, {60, 110, 0}, 20.3, 20.3, true};
  const Definition below{{{0, 1, 0, 30}}};
  BoundView view(120, 120);
  rd_defineTransClip(view.view, 1, 0, nullptr, 0, nullptr);
  rd_pushTransClip(view.view, 1);
  view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { upright.add(e); });
  const Picture whole = view.paint();
  rd_defineClip(view.view, 1, below.host());
  const Picture cut = view.paint();
  EXPECT_GT(whole.count(0), 200u);
  for (int y = 35; y < 120; ++y)
    for (int x = 0; x < 120; ++x) ASSERT_EQ(cut.at(x, y), whole.at(x, y)) << x << ", " << y;
}

// From inside, its wall is evenly shaded up to the far end.
TEST(Cone, IsATunnel) {
  for (const double radius : {10.0, 1000.0, 1e5}) {
    BoundView view(200, 200);
    const double eye[] = {0.2, 0.1, 0.3}, up[] = {0, 1, 0}, direction[] = {0.1, -0.2, -1};
    rd_defineCamera(view.view, eye, direction, up, -1, 1, -1, 1, 0.01, 1e6, 1, 1);
    rd_viewSmooth(view.view, 0, 1);
    const HostCone tunnel{{1, 0, 0}, {0, 1, 0}, {0, 0, -20 * radius}, {0, 0, 20 * radius}, radius, radius};
    view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) { tunnel.add(e); });
    const Picture picture = view.paint();
    if (const char* folder = std::getenv("PICTURES")) picture.writePng(std::string(folder) + "/tunnel.png");
    int jumps = 0;
    for (int y = 0; y < 199; ++y)
      for (int x = 0; x < 199; ++x) {
        if (std::hypot(x - 90, y - 80) < 20) continue;  // the far end
        for (const uint32_t next : {picture.at(x + 1, y), picture.at(x, y + 1)})
          jumps += std::abs(int(picture.at(x, y) & 255) - int(next & 255)) > 12;
      }
    EXPECT_EQ(jumps, 0) << radius;
  }
}

// Both ends are closed, whatever way the cone takes.
TEST(Cone, KeepsItsCaps) {
  HostCone cone{tilted, down, {}, {0.5, 0.2, 1}, 1, 0.8, true};
  HostCone open = cone;
  open.capped = false;
  for (const bool clipped : {false, true}) {
    const SolidDisplay display{"", rd_viewSmooth, false, clipped};
    Picture last;
    for (const double scale : {49999.0, 50001.0}) {
      const HostCone placed = cone.placed(scale, Vec3d{80, 80, 0} - tilted * (0.8 * scale));
      const Picture closed = paintSolid(display, [&](RDElement* e) { placed.add(e); });
      EXPECT_GT(
          closed.differences(paintSolid(display, [&](RDElement* e) { open.placed(scale, placed.centre1).add(e); })),
          1000u);
      if (!last.pixels.empty()) { EXPECT_LT(closed.differences(last, 10), 700u) << clipped; }
      last = closed;
    }
  }
}

// Smooth lines blend with what is there.
TEST(Cone, LiesUnderTheLinesOfItsElement) {
  const auto both = [](bool lineFirst) {
    return [=](RDElement* e) {
      const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, back[] = {80, 80, 40}, front[] = {80, 80, 0};
      const double line[] = {40, 60, -10, 120, 95, -10};
      if (lineFirst) rd_addLineStrip(e, 2, line);
      rd_addCone(e, x, y, back, front, 60, 60, 1);
      if (!lineFirst) rd_addLineStrip(e, 2, line);
    };
  };
  EXPECT_TRUE(samePicture(paintSolid({}, both(false)), paintSolid({}, both(true))));
}

TEST(Cone, IsTheSameDrawnAtOnce) {
  const HostCone cone{tilted, down, {80, 80, 0}, {95, 60, 40}, 40, 25, true};
  const double range[] = {30, 20, -50, 130, 130, 90};
  const Picture stored = paintSolid({"stored"}, [&](RDElement* e) { cone.add(e); });
  for (const double* given : {static_cast<const double*>(nullptr), range}) {
    BoundView view(pictureSize, pictureSize);
    rd_viewSmooth(view.view, 0, 0);
    ASSERT_EQ(rdi_beginPaint(view.view, 9, nullptr, nullptr, 1), 0);
    RDElement* const e = rd_beginElement(view.cache, 99, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0));
    rdi_displayCone(view.view, given, &cone.a.x, &cone.b.x, &cone.centre1.x, &cone.centre2.x, 40, 25, 1);
    rdi_endPaint(view.view);
    rd_endElement(e);
    const Picture drawn = view.picture();
    EXPECT_GT(drawn.pixels.size(), drawn.count(paperColour));
    EXPECT_EQ(strays(stored, drawn) + strays(drawn, stored), 0);
  }
}

TEST(Cone, LeavesOutWhatIsNone) {
  BoundView view;
  RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, p[] = {5, 5, 5}, far[] = {1e300, 0, 0};
  rd_addCone(nullptr, x, y, p, p, 1, 2, 0);
  rd_addCone(e, x, nullptr, p, p, 1, 2, 0);
  rd_addCone(e, x, y, far, p, 1, 2, 0);
  rd_addCone(e, x, y, p, p, NAN, 2, 0);
  rd_addCone(e, x, y, p, far, 0, 0, 0);
  EXPECT_FALSE(builderOf(e)->originSet) << "none of them becomes the origin";
  rd_addCone(e, x, y, p, p, 2, -2, 1);
  EXPECT_FALSE(e->geometry) << "two equal ends in one place";
  rd_addCone(e, x, y, p, p, 1, -2, 0);
  EXPECT_TRUE(e->geometry);
  EXPECT_EQ(e->rangeMax, (Vec3f{2, 2, 0}));
  // However small its element makes it.
  const double tiny[] = {1e-7, 0, 0, 0, 0, 1e-7, 0, 0, 0, 0, 1e-7, 0}, top[] = {5, 5, 6};
  const RDGeom* const last = e->geometry;
  rd_setPlacementTransform(e, tiny);
  rd_addCone(e, x, y, p, top, 1, 1, 0);
  EXPECT_NE(e->geometry, last);
  EXPECT_TRUE(rd_endElement(e));
  rdi_displayCone(nullptr, nullptr, x, y, p, p, 1, 2, 0);
}

TEST(Cone, TakesAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    const std::vector<double> n = in.numbers(14);
    rd_addCone(e, &n[0], &n[3], &n[6], &n[9], n[12], n[13], in.below(2));
  });
}

}  // namespace
