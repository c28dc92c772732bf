// Spheres and tori painted at every size: they look like the surface that has their shape.
#include "base/restore.h"
#include "displaylist/builder.h"
#include "geometry/surfaces/solids/sphere.h"
#include "tests/geometry/any_input.h"
#include "tests/geometry/surfaces/solids/beside_surface.h"
#include "tests/support/recording_fx.h"
#include "view/view.h"

namespace {

const SolidDisplay displays[] = {{"parallel"},
                                 {"perspective", rd_viewSmooth, true},
                                 {"clipped", rd_viewSmooth, false, true},
                                 {"clipped perspective", rd_viewSmooth, true, true},
                                 {"sheared", rd_viewSmooth, false, false, sheared}};
const Vec3d tilted{0.8, 0, 0.6}, down{0, 1, 0}, across{-0.6, 0, 0.8};

// Frames of a surface around the z axis: x along `tilted`, y along `down`, z along `across`.
Vec3d turned(Vec3d p) { return tilted * p.x + down * p.y + across * p.z; }

TEST(Sphere, LooksLikeItsSurface) {
  const double quarter = M_PI / 2, start = 0.4, sweep = 1.1, w = std::cos(sweep / 2);
  const auto at = [](double angle, double scale) { return Vec2d{std::sin(angle) * scale, std::cos(angle) * scale}; };
  const HostSurface band =
      revolved({at(start, 1), at(start + sweep / 2, 1 / w), at(start + sweep, 1)}, {1, w, 1}, {0, 0, 1, 1});
  const HostSurface half = revolved({at(0, 1), {1, 1}, at(quarter, 1)}, {1, M_SQRT1_2, 1}, {0, 0, 1, 1});
  struct Case {
    const char* what;
    double polar;
    const double *start, *sweep;
    HostSurface surface;
  };
  const Case cases[] = {{"sphere", 1, nullptr, nullptr, unitSphere()},
                        {"egg", 1.5, nullptr, nullptr, unitSphere()},
                        {"hemisphere", 1, nullptr, &quarter, half},
                        {"band", 1, &start, &sweep, band}};
  for (const Case& c : cases)
    for (const SolidDisplay& display : displays)
      for (const double scale : {3.0, 45.0, 90.0, 1000.0}) {
        const Vec3d centre = Vec3d{80, 80, 0} - (scale > 500 ? turned({scale * 0.8, scale * 0.6, 0}) : Vec3d());
        const Picture solid = paintSolid(display, [&](RDElement* e) {
          rd_addSpheroid(e, &across.x, &tilted.x, &centre.x, scale * c.polar, scale, c.start, c.sweep);
        });
        const HostSurface placed = c.surface.mapped([&](Vec3d p) {
          return centre + turned({p.x, p.y, p.z * c.polar}) * scale;
        });
        const Picture exact = paintSolid(display, [&](RDElement* e) { placed.add(e); });
        const std::string name = std::string(c.what) + " " + display.what + " " + std::to_string(int(scale));
        if (scale > 500 && exact.count(paperColour) == exact.pixels.size()) continue;
        expectSamePicture(solid, exact, name);
      }
}

TEST(Sphere, LooksTheSameWhenItsElementLeavesTheView) {
  const Vec3d middle{80, 80, 0}, outside{-50, 80, 0};
  for (const SolidDisplay& display : {displays[0], displays[1]}) {
    const auto paint = [&](bool leaves) {
      return paintSolid(display, [&](RDElement* e) {
        rd_addSphere(e, &across.x, &tilted.x, &middle.x, 60, nullptr, nullptr);
        if (leaves) rd_addSphere(e, &across.x, &tilted.x, &outside.x, 10, nullptr, nullptr);
      });
    };
    EXPECT_TRUE(samePicture(paint(false), paint(true))) << display.what;
  }
}

// Its longest half axis is none of those that it keeps.
TEST(Sphere, IsSeenAtTheEndToWhichItIsStretched) {
  const double stretched[] = {3, 0, 0, -160, 0, 1, 0, 0, 0, 0, 1, 0};  // of x, around 80
  const Vec3d middle{80, 80, 0}, axis{1, 1, 0}, side{1, -1, 0};
  BoundView view(pictureSize, pictureSize);
  rd_viewSmooth(view.view, 0, 0);
  view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) {
    rd_setPlacementTransform(e, stretched);
    rd_addSphere(e, &axis.x, &side.x, &middle.x, 20, nullptr, nullptr);
  });
  const double near[4][3] = {{130, 77, -100}, {136, 77, -100}, {130, 83, -100}, {130, 77, 100}};
  rd_defineFrustum(view.view, near[0], near[1], near[2], near[3], 1);
  EXPECT_EQ(view.paint().count(paperColour), 0u);
}

// Another solid that comes first in their element is its origin.
TEST(Solids, KeepTheirShapeFarFromTheirOrigin) {
  constexpr double far = 1 << 30;
  const Vec3d centre{-256, -128, 0}, end{-256, -128, 512}, origin{far, far, 0};
  const AddSolid solids[] = {
      [&](RDElement* e) { rd_addSphere(e, &across.x, &tilted.x, &centre.x, 440, nullptr, nullptr); },
      [&](RDElement* e) { rd_addCone(e, &tilted.x, &down.x, &centre.x, &end.x, 440, 400, 0); }};
  for (const AddSolid& add : solids) {
    const Picture apart = paintSolid(displays[0], [&](RDElement* e) {
      rd_addSphere(e, &across.x, &tilted.x, &origin.x, 1, nullptr, nullptr);
      add(e);
    });
    expectSamePicture(apart, paintSolid(displays[0], add), &add == solids ? "far sphere" : "far cone");
  }
}

// Its element is there, but has no place.
TEST(Sphere, IsLeftOutWithoutASoundPlacement) {
  for (const double wrong : {double(NAN), double(INFINITY), 1e300})
    for (const size_t at : {0, 3}) {
      double transform[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
      transform[at] = wrong;
      BoundView view;
      rd_viewPhong(view.view, 0, 0);
      RDElement* const e = rd_beginElement(view.cache, 1, transform);
      const double centre[] = {30, 20, 0};
      rd_addSphere(e, &across.x, &tilted.x, centre, 10, nullptr, nullptr);
      rd_endElement(e);
      rd_assignElementToView(view.view, e, 0);
      const Picture picture = view.paint();
      EXPECT_EQ(picture.count(paperColour), picture.pixels.size()) << wrong << at;
    }
}

// Angles as hosts give them, and the band that is left.
TEST(Sphere, TakesTheLongerSideOfAPole) {
  const struct {
    double start, sweep, expectedStart, expectedSweep;
  } cases[] = {{0, M_PI, 0, M_PI},
               {-M_PI / 2, M_PI, M_PI / 2, -M_PI / 2},
               {0, 2 * M_PI, M_PI, -M_PI},
               {3 * M_PI, -M_PI / 2, M_PI, -M_PI / 2},
               {M_PI / 2, -M_PI / 4, M_PI / 2, -M_PI / 4}};
  for (const auto& c : cases) {
    BoundView view;
    RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
    const double z[] = {0, 0, 5}, x[] = {1, 0, 1}, centre[] = {0, 0, 0};
    rd_addSphere(e, z, x, centre, 3, &c.start, &c.sweep);
    GeomByType found;
    ASSERT_TRUE(e->geometry);
    e->geometry->classify(found);
    EXPECT_NEAR(found.sphere->startAngle, c.expectedStart, 1e-6);
    EXPECT_NEAR(found.sphere->sweepAngle, c.expectedSweep, 1e-6);
    EXPECT_EQ(e->rangeMax, (Vec3f{3, 3, 3}));
  }
}

// Its border is the circle that the eye sees.
TEST(Sphere, HasItsOutlineInWireframe) {
  for (const bool perspective : {false, true})
    for (const Vec3d centre : {Vec3d{80, 80, 0}, Vec3d{50, 60, -60}}) {
      const auto add = [&](RDElement* e) { rd_addSphere(e, &across.x, &tilted.x, &centre.x, 35, nullptr, nullptr); };
      const Picture wires = paintSolid({"", rd_viewWireframe, perspective}, add);
      const Picture filled = paintSolid({"", rd_viewSmooth, perspective}, add);
      if (const char* folder = std::getenv("PICTURES")) wires.writePng(std::string(folder) + "/wires.png");
      const auto bounds = [](const Picture& p) {
        std::array<int, 4> box{999, 999, 0, 0};
        for (int y = 0; y < p.height; ++y)
          for (int x = 0; x < p.width; ++x)
            if (p.at(x, y) != paperColour)
              box = {std::min(box[0], x), std::min(box[1], y), std::max(box[2], x), std::max(box[3], y)};
        return box;
      };
      const auto a = bounds(wires), b = bounds(filled);
      for (size_t k = 0; k < 4; ++k) EXPECT_NEAR(a[k], b[k], 2) << k << perspective;
      EXPECT_LT(wires.pixels.size() - wires.count(paperColour), 1500u) << "three lines";
    }
}

// A quarter or a whole turn of a circle around the z axis.
HostSurface pipe(double tube, double sweep) {
  std::vector<Vec2d> ring;
  const Vec2d corners[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
  for (const Vec2d& c : corners) ring.push_back({1 + c.x * tube, c.y * tube});
  const double h = M_SQRT1_2;
  HostSurface s = revolved(ring, {1, h, 1, h, 1, h, 1, h, 1}, {0, 0, 0.25, 0.25, 0.5, 0.5, 0.75, 0.75, 1, 1});
  if (sweep > 6) return s;
  // The first of four parts of the turn.
  HostSurface part = s;
  part.count[0] = 3, part.knots[0] = {0, 0, 1, 1};
  part.poles.clear(), part.weights.clear();
  for (size_t j = 0; j < 9; ++j)
    for (size_t i = 0; i < 3; ++i)
      part.poles.push_back(s.poles[9 * j + i]), part.weights.push_back(s.weights[9 * j + i]);
  return part;
}

struct HostTorus {
  Vec3d centre;
  double radius, tube, sweep;
  bool capped = false;
  void add(RDElement* e) const {
    const Vec3d start = centre + tilted * radius;
    rd_addTorus(e, &tilted.x, &across.x, &start.x, tube, tube, &tilted.x, &down.x, &centre.x, radius, radius, nullptr,
                sweep, capped);
  }
};

TEST(Torus, LooksLikeItsSurface) {
  const std::pair<const char*, HostTorus> cases[] = {{"ring", {{}, 1, 0.3, 2 * M_PI}},
                                                     {"thin ring", {{}, 1, 0.05, 2 * M_PI}},
                                                     {"hair", {{}, 1, 0.001, 2 * M_PI}},
                                                     {"bend", {{}, 1, 0.3, M_PI / 2}},
                                                     {"bend around its axis", {{}, 1, 1.7, M_PI / 2}}};
  for (const auto& [what, torus] : cases)
    for (const SolidDisplay& display : displays)
      for (const double scale : {5.0, 50.0, 200.0, 4000.0, 60000.0}) {
        if ((torus.tube < 0.01) != (scale > 10000)) continue;  // there one step is longer than the view
        const Vec3d centre = Vec3d{80, 80, 0} - (scale > 100 ? turned({0.8, 0.6, 0}) * scale : Vec3d());
        const HostTorus placed{centre, scale, scale * torus.tube, torus.sweep};
        const Picture solid = paintSolid(display, [&](RDElement* e) { placed.add(e); });
        const HostSurface surface =
            pipe(torus.tube, torus.sweep).mapped([&](Vec3d p) { return centre + turned(p) * scale; });
        const Picture exact = paintSolid(display, [&](RDElement* e) { surface.add(e); });
        if (scale * torus.tube < 1 || exact.count(paperColour) == exact.pixels.size()) continue;
        expectSamePicture(solid, exact, std::string(what) + " " + display.what + " " + std::to_string(int(scale)));
      }
}

// Both its sides lie in one place: each would have the other's edges.
TEST(Torus, IsAPlainBandWhenItsProfileIsFlat) {
  const Vec3d centre{80, 80, 0}, start = centre + tilted * 45.0, half = across * 15.0;
  const auto lines = [&](double width) {
    const Picture band = paintSolid({"", rd_viewSmooth, true, false, nullptr, 1}, [&](RDElement* e) {
      rd_addTorus(e, &tilted.x, &half.x, &start.x, width, 1, &tilted.x, &down.x, &centre.x, 45, 45, nullptr, 5, 1);
    });
    return double(band.count(0xC00000));
  };
  EXPECT_GT(lines(0.02), 300);
  EXPECT_NEAR(lines(0), lines(0.02), 30);
}

TEST(Torus, HasItsNormalsOutsideAlsoBeyondItsAxis) {
  BoundView view(pictureSize, pictureSize);
  rd_viewSmooth(view.view, 0, 0);
  const HostTorus bend{{80, 80, 0}, 30, 50, 2, true};
  RDElement* const e = view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* open) { bend.add(open); });
  view.paint();
  int met = 0, inwards = 0;
  for (int i = 0; i < 400; ++i) {
    const double at[] = {i % 20 * 8 + 0.5, i / 20 * 8 + 0.5};
    Vec3d hit, normal;
    if (!rdi_locateSurface(view.view, e, at, 0.5, 1, &hit.x, &normal.x, nullptr)) continue;
    ++met, inwards += normal.z > 0;  // away from the eye
  }
  EXPECT_GT(met, 100);
  EXPECT_LE(inwards, met / 20);  // where it turns away from the eye
}

// However near one comes.
TEST(Torus, IsFoundWhereItLies) {
  BoundView view(pictureSize, pictureSize);
  rd_viewSmooth(view.view, 0, 0);
  const Vec3d x{1, 0, 0}, z{0, 0, 1}, y{0, 1, 0}, middle, start{2000, 0, 0};
  RDElement* const e = view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* open) {
    rd_addTorus(open, &x.x, &z.x, &start.x, 1000, 1000, &x.x, &y.x, &middle.x, 2000, 2000, nullptr, 2 * M_PI, 0);
  });
  for (const double turn : {0.7, 2.0, 3.0}) {
    const double u = 2700 * std::cos(turn), v = 2700 * std::sin(turn);
    const double near[4][3] = {
        {u - 1, v - 1, -2000}, {u + 1, v - 1, -2000}, {u - 1, v + 1, -2000}, {u - 1, v - 1, 2000}};
    rd_defineFrustum(view.view, near[0], near[1], near[2], near[3], 1);
    view.paint();
    const double at[] = {80, 80};
    Vec3d hit;
    ASSERT_TRUE(rdi_locateElement(view.view, e, at, 1, 1, &hit.x, nullptr));
    EXPECT_NEAR(std::hypot(std::hypot(hit.x, hit.y) - 2000, hit.z), 1000, 0.2) << turn;
  }
}

// From within a closed pipe nothing of the paper is seen, though each part is an element of its own.
TEST(Torus, HasNoGapsWhereItMeetsPipes) {
  const Vec3d x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}, back = -y, joints[] = {{0.1, 0.2, 0.3}, {3.1, 3.2, 0.3}};
  const Vec3d centre = joints[0] + y * 3.0, ends[] = {joints[0] - x * 7.3, joints[1] + y * 9.1};
  const Vec3d tips[] = {ends[0] - x, ends[1] + y};
  for (int i = 0; i < 40; ++i) {
    BoundView view(250, 200);
    rd_viewSmooth(view.view, 0, 0);
    const Vec3d eye = joints[0] + Vec3d{-0.1 - i % 7 * 0.3, 0.6 * std::cos(2.3 * i), 0.6 * std::sin(2.3 * i)};
    const Vec3d ahead{1, 0.6 * std::cos(1.7 * i), 0.6 * std::sin(1.7 * i)};
    rd_defineCamera(view.view, &eye.x, &ahead.x, &z.x, -0.05, 0.05, -0.04, 0.04, i % 2 ? 0.02 : 0.0005, 30, 0.05, 1);
    const auto add = [&](const AddSolid& part) { view.element(rd_defineMatSymb(0x0000C0, 0x0000C0, 1, 0), part); };
    add([&](RDElement* e) {
      rd_addTorus(e, &y.x, &z.x, &joints[0].x, 1, 1, &back.x, &x.x, &centre.x, 3, 3, nullptr, M_PI / 2, 0);
    });
    for (const size_t k : {0, 1}) {
      const Vec3d& side = k ? x : y;
      add([&](RDElement* e) { rd_addCone(e, &side.x, &z.x, &ends[k].x, &joints[k].x, 1, 1, 0); });
      add([&](RDElement* e) { rd_addCone(e, &z.x, &side.x, &ends[k].x, &tips[k].x, 1, 0, 0); });
    }
    EXPECT_LE(view.paint().count(0xFFFFFF), 1u) << i;
  }
}

// A transform of the element does what the same one does in the view.
TEST(Torus, IsShearedWithItsElement) {
  for (const double sweep : {4.0, 2 * M_PI}) {
    const HostTorus ring{{80, 80, 0}, 45, 15, sweep, true};
    expectSamePicture(paintSolid({""}, [&](RDElement* e) { rd_setPlacementTransform(e, sheared), ring.add(e); }),
                      paintSolid(displays[4], [&](RDElement* e) { ring.add(e); }), "sheared ring");
  }
}

// Whichever way one looks in a tunnel, its walls are all around.
TEST(Torus, HasNoHolesFromWithin) {
  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1}, profile[] = {20, 0, 0}, middle[] = {0, 0, 0};
  BoundView view(200, 150);
  rd_viewSmooth(view.view, 0, 32);
  view.element(rd_defineMatSymb(0, 0x80C0F0, 1, 0),
               [&](RDElement* e) { rd_addTorus(e, x, z, profile, 5, 5, x, y, middle, 20, 20, z, 2 * M_PI, 0); });
  const double eye[] = {21, 0, 2};
  for (int i = 0; i < 200; ++i) {
    const double a = i * 2.4, b = std::asin((i + 0.5) / 100 - 1), up[] = {0.3, 0.5, 0.8},
                 ahead[] = {std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)};
    rd_defineCamera(view.view, eye, ahead, up, -2, 2, -1.5, 1.5, 0.02, 100, 1, 1);
    EXPECT_EQ(std::ranges::count(view.paint().pixels, 0xFFFFFFu), 0) << i;
  }
}

// Where a part of it lies outside the view, no line shows where the rest ends.
TEST(Torus, HasNoLinesWhereItLeavesTheView) {
  for (const bool clipped : {false, true}) {
    const SolidDisplay display{"", [](RDView* v, int32_t, uint32_t) { rd_viewSmooth(v, 0, 1); }, false, clipped};
    const HostTorus ring{{80, 180, 0}, 120, 20, 2 * M_PI};
    const Picture picture = paintSolid(display, [&](RDElement* e) { ring.add(e); });
    if (const char* folder = std::getenv("PICTURES"))
      picture.writePng(std::string(folder) + "/torus edges" + (clipped ? " clipped" : "") + ".png");
    int lines = 0;
    for (int y = 70; y < 155; ++y) lines += picture.at(80, y) == 0xC00000;
    EXPECT_LE(lines, 4);
  }
}

// Neither its lines nor its colours depend on how much of a solid the window shows.
TEST(Solids, LookTheSameWhereTheWindowEnds) {
  const uint32_t colours[] = {0x0000FF, 0x00FF00, 0xFF0000};
  RDGradientFill* const gradient = rd_defineGradientFill(M_PI / 2, 0, 1, 3, colours, nullptr, nullptr, nullptr);
  const RDMatSymb *const lines = rd_defineMatSymb(0, 0, 9, 0), *const graded = rd_defineFullMatSymb(0, 0, 1, 0, 0, 0, 0,
                                                                                                    gradient, 0, 0);
  const Vec3d x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}, middle{100, 80, 0}, top{100, 80, 40}, start{145, 80, 0};
  const AddSolid ring = [&](RDElement* e) {
    rd_addTorus(e, &x.x, &z.x, &start.x, 12, 12, &x.x, &y.x, &middle.x, 45, 45, &z.x, 2 * M_PI, 0);
  };
  const AddSolid ball = [&](RDElement* e) { rd_addSphere(e, &z.x, &x.x, &middle.x, 50, nullptr, nullptr); };
  const AddSolid drum = [&](RDElement* e) { rd_addCone(e, &x.x, &y.x, &middle.x, &top.x, 50, 50, 1); };
  const AddSolid dome = [&](RDElement* e) { unitSphere().mapped([&](Vec3d p) { return middle + p * 50.0; }).add(e); };
  const struct {
    const char* what;
    const AddSolid& add;
    const RDMatSymb* looks;
    double left;  // of the window
  } cases[] = {{"graded ring", ring, graded, 110},
               {"ring", ring, lines, 101},
               {"sphere", ball, lines, 151},
               {"cylinder", drum, lines, 151},
               {"surface", dome, lines, 151}};
  for (const auto& c : cases) {
    Picture pictures[2];
    for (const bool part : {false, true}) {
      BoundView view(part ? 80 : 320, 160);
      const double left = part ? c.left : 0, right = left + view.size[0];
      const double p[][3] = {{left, 0, -200}, {right, 0, -200}, {left, 160, -200}, {left, 0, 200}};
      rd_defineFrustum(view.view, p[0], p[1], p[2], p[3], 1);
      c.looks == lines ? rd_viewRasterHLine(view.view, 0, 0) : rd_viewSmooth(view.view, 0, 12 | 32);
      view.element(c.looks, c.add);
      pictures[part] = view.paint();
    }
    size_t wrong = 0, seen = 0;
    for (int i = 0; i < 80 * 160; ++i) {
      const uint32_t is = pictures[1].at(i % 80, i / 80), was = pictures[0].at(int(c.left) + i % 80, i / 80);
      seen += was != paperColour;
      for (int shift = 0; shift < 24; shift += 8)
        if (std::abs(int(is >> shift & 255) - int(was >> shift & 255)) > 60) ++wrong, shift = 24;
    }
    EXPECT_GT(seen, 50u) << c.what;
    EXPECT_LT(wrong, 25u) << c.what;
  }
}

// A clip beside a bend leaves the textures of its ends as they are, also after more than half a turn.
TEST(Torus, KeepsItsEndsBesideAClip) {
  uint32_t texels[64];
  for (uint32_t i = 0; i < 64; ++i) texels[i] = 0xFF400000 | (i % 8 < 4 ? 0xFF : 0) | (i < 32 ? 0xFF00 : 0);
  const float bright[] = {1, 1, 1};
  rd_defineTexture(7, nullptr, 8, 8, 0, 0, texels);
  rd_defineFullRenderMaterial(9, bright, bright, nullptr, 1, 0, 1, 0, 0, 0, 0, nullptr, 0);
  rd_setRenderTexture(9, 7, 0, nullptr, 0, 0);
  const HostTorus bend{{80, 80, 0}, 45, 20, 4, true};
  const Definition beside{{{1, 0, 0, 5}}};
  Picture pictures[2];
  for (const bool clipped : {false, true}) {
    BoundView view(pictureSize, pictureSize);
    rd_viewSmooth(view.view, 0, 12 | 32);
    if (clipped) rd_defineTransClip(view.view, 1, 0, nullptr, 0, beside.host()), rd_pushTransClip(view.view, 1);
    view.element(rd_defineFullMatSymb(0, 0, 1, 0, 0, 0, 0, nullptr, 0, 9), [&](RDElement* e) { bend.add(e); });
    pictures[clipped] = view.paint();
  }
  EXPECT_LT(pictures[0].differences(pictures[1], 60), 50u);
}

// Also close to the cursor nothing of it is taken for its end.
TEST(Torus, IsFoundByItsLinesAloneInWireframe) {
  BoundView view(pictureSize, pictureSize);
  view.element(rd_defineMatSymb(0, 0, 5, 0), [&](RDElement* e) { HostTorus{{80, 80, 0}, 45, 12, 2 * M_PI}.add(e); });
  const Picture picture = view.paint();
  int empty = 0, found = 0;
  for (int y = 6; y < pictureSize - 6; y += 3)
    for (int x = 6; x < pictureSize - 6; x += 3) {
      bool beside = true;
      for (int i = 0; i < 121; ++i) beside &= picture.at(x + i % 11 - 5, y + i / 11 - 5) == paperColour;
      if (!beside) continue;
      const double at[] = {x + 0.5, y + 0.5};
      rd_bookmark(view.view, 0, 0);
      ++empty, found += rd_locate(view.view, at, 1, 0, nullptr, nullptr) != nullptr;
      rd_bookmark(view.view, 0, 1);
    }
  EXPECT_GT(empty, 100);
  EXPECT_EQ(found, 0);
}

TEST(Torus, IsTheSameDrawnAtOnce) {
  constexpr double start = 2;  // from where its path begins
  const HostTorus bend{{60, 60, 0}, 50, 15, M_PI / 2, true};
  const Vec3d x = tilted * std::cos(start) - down * std::sin(start),
              y = tilted * std::sin(start) + down * std::cos(start);
  const Picture stored = paintSolid({"stored"}, [&](RDElement* e) { bend.add(e); });
  BoundView view(pictureSize, pictureSize);
  rd_viewSmooth(view.view, 0, 0);
  ASSERT_EQ(rdi_beginPaint(view.view, 9, nullptr, nullptr, 1), 0);
  RDElement* const e = rd_beginElement(view.cache, 99, nullptr);
  rd_setElemMatSymb(e, rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0));
  rdi_displayTorus(view.view, nullptr, &x.x, &y.x, &bend.centre.x, 50, 15, start, M_PI / 2, 1);
  rdi_endPaint(view.view);
  rd_endElement(e);
  const Picture drawn = view.picture();
  EXPECT_GT(drawn.pixels.size(), drawn.count(paperColour));
  EXPECT_EQ(strays(stored, drawn) + strays(drawn, stored), 0);
}

// Its faces may miss the surface by half a pixel; as corners of a line that would be seen.
TEST(Torus, HasASmoothContour) {
  constexpr double radius = 140, thickness = 30;
  const Vec3d centre{200, 200, 0}, rim = centre + tilted * radius, axis = across * thickness, up = tilted * thickness;
  std::vector<Vec3d> contour;  // where the surface turns away from the eye
  for (double u = 0; u < 2 * M_PI; u += 0.001) {
    const Vec3d out = tilted * std::cos(u) + down * std::sin(u);
    const double v = std::atan2(-out.z, across.z);
    for (const double side : {-thickness, thickness})
      contour.push_back(centre + out * (radius + side * std::cos(v)) + across * (side * std::sin(v)));
  }
  for (const double turn : {-1.0, 1.0}) {
    BoundView view(400, 400);
    rd_setViewAttributes(view.view, 7);  // hard lines
    const Vec3d side = up * turn;
    view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      rd_addTorus(e, &side.x, &axis.x, &rim.x, 1, 1, &tilted.x, &down.x, &centre.x, radius, radius, nullptr, 7, 0);
    });
    const Picture picture = view.paint();
    double farthest = 0;
    for (int y = 0; y < 400; ++y)
      for (int x = 0; x < 400; ++x) {
        if (picture.at(x, y) == paperColour) continue;
        double nearest = 1e9;
        for (const Vec3d& p : contour) nearest = std::min(nearest, std::hypot(p.x - x, p.y - y));
        farthest = std::max(farthest, nearest);
      }
    EXPECT_GT(farthest, 0);
    EXPECT_LT(farthest, 0.77) << turn;
  }
}

// Its next face was in front of it: contours that lie almost level had long gaps, and those of thin pipes were missing.
TEST(Cone, HasWholeContours) {
  BoundView view(400, 200);
  rd_viewSmooth(view.view, 0, 1);
  const Vec3d ends[] = {{50, 100, 0}, {350, 101.5, 0}};
  for (const double radius : {6.2, 7.2, 15.2, 60.0}) {
    int gaps = 0;
    for (double turn = 0; turn < 0.8; turn += 0.02) {
      const Vec3d a{0, std::cos(turn), std::sin(turn)}, b{0, -std::sin(turn), std::cos(turn)};
      RDElement* cone = view.element(rd_defineMatSymb(0, 0x3030D0, 1, 0), [&](RDElement* e) {
        rd_addCone(e, &a.x, &b.x, &ends[0].x, &ends[1].x, radius, radius, 1);
      });
      const Picture picture = view.paint();
      for (int x = 60; x < 340; ++x) {
        int y = 0;
        while (y < 199 && picture.at(x, y) == paperColour) ++y;
        gaps += picture.at(x, y) != 0;
      }
      rd_deleteElement(cone);
    }
    EXPECT_EQ(gaps, 0) << radius;
  }
}

// Its faces lie inside the true contour by up to a pixel: paper showed between both.
TEST(Sphere, FillsItsContour) {
  for (const double radius : {15, 60, 120, 190}) {
    BoundView view(400, 400);
    rd_viewSmooth(view.view, 0, 1);
    const Vec3d centre{200, 200, 0};
    view.element(rd_defineMatSymb(0, 0x3030D0, 1, 0),
                 [&](RDElement* e) { rd_addSphere(e, &across.x, &tilted.x, &centre.x, radius, nullptr, nullptr); });
    const Picture picture = view.paint();
    int gaps = 0;
    for (int y = 0; y < 400; ++y) {
      const auto row = picture.pixels.begin() + y * 400, end = row + 400;
      const auto isPaper = [](uint32_t c) { return c == paperColour; };
      const auto first = std::find_if_not(row, end, isPaper);
      const auto last = std::find_if_not(std::reverse_iterator(end), std::reverse_iterator(first), isPaper).base();
      gaps += int(std::count_if(first, last, isPaper));
    }
    EXPECT_LE(gaps, 2) << radius;
  }
}

TEST(Torus, HasNoMoreRingsThanItsPictureShows) {
  struct : RecordingFx {
    size_t rings = 0;
    void ringStack(const RingStack& stack) override { rings += stack.rings.size(); }
  } fx;
  BoundView view(64, 48);
  RDElement* const e = view.element(rd_defineMatSymb(0, 0x80C0FF, 1, 0), [](RDElement* open) {
    HostTorus{{}, 1e9, 1e9, 2 * M_PI}.add(open);
  });
  view.paint();
  RDDrawContext& context = view.view->drawContext;
  const Restore painting(context.fx, &fx);
  e->geometry->draw(context);
  EXPECT_GT(fx.rings, 0u);
  EXPECT_LT(fx.rings, 500u);
}

// Points that are no numbers equal none, and each of a hundred thousand was compared with all others.
TEST(Torus, IsLeftOutBeyondAllFloats) {
  BoundView view(300, 200);
  const Vec3d ahead = normalized(Vec3d{-0.5, 1, -0.6}), right = normalized(cross(ahead, {0, 0, 1}));
  const Vec3d up = cross(right, ahead), middle{500010, 4500010, 103}, rim = middle + Vec3d{4, 0, 0};
  const Vec3d p0 = middle + ahead * 200.0 - right * 12.0 - up * 8.0, p1 = p0 + right * 24.0, p2 = p0 + up * 16.0;
  const Vec3d p3 = p0 - ahead * 400.0, x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
  rd_defineFrustum(view.view, &p0.x, &p1.x, &p2.x, &p3.x, 1);
  const double wide[] = {1e38, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
  rd_defineTransClip(view.view, 1, 0, wide, 0, nullptr);
  rd_pushTransClip(view.view, 1);
  view.element(rd_defineMatSymb(0, 0x80C0FF, 1, 0), [&](RDElement* e) {
    rd_addTorus(e, &x.x, &z.x, &rim.x, 1, 1, &x.x, &y.x, &middle.x, 4, 4, nullptr, 7, 0);
  });
  rd_popAll(view.view);
  rd_viewPhong(view.view, 0, 12);
  const Picture picture = view.paint();
  EXPECT_EQ(picture.count(paperColour), picture.pixels.size());
}

TEST(Torus, TakesAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    const std::vector<double> n = in.numbers(30);
    const auto angle = [&] { return in.below(4) ? in.below(60) * 0.2 - 6 : in.number(); };
    const double a = angle(), b = angle();
    const double *const start = in.below(2) ? &a : nullptr, *const sweep = in.below(2) ? &b : nullptr;
    if (in.below(2))
      rd_addSpheroid(e, &n[0], &n[3], &n[6], n[9], n[10], start, sweep);
    else
      rd_addTorus(e, &n[0], &n[3], &n[6], n[9], n[10], &n[11], &n[14], &n[17], n[20], n[21],
                  in.below(2) ? &n[22] : nullptr, a, in.below(2));
  });
}

}  // namespace
