// Sweeps painted beside the solid, or the shapes and surfaces, that they stand for.
#include <malloc.h>

#include <span>

#include "displaylist/element.h"
#include "geometry/surfaces/sweeps/swept_surf.h"
#include "tests/fx/texcoords/mapped_scene.h"
#include "tests/geometry/any_input.h"
#include "tests/geometry/surfaces/solids/beside_surface.h"

namespace {

// Order matters here: the test of turned profiles takes the first three, and the one of the
// leaning circle takes only the first. The last passes 1 as the second argument of rd_viewSmooth,
// where the other tests pass 0.
const SolidDisplay displays[] = {{"parallel"},
                                 {"perspective", rd_viewSmooth, true},
                                 {"clipped", rd_viewSmooth, false, true},
                                 {"edges", [](RDView* v, int32_t, uint32_t) { rd_viewSmooth(v, 0, 1); }}};
// tilted, down and across are unit vectors at right angles, with tilted × down = across. Solids
// built on them stand askew to the x and z axes, and distances along them are true lengths.
const Vec3d tilted{0.8, 0, 0.6}, down{0, 1, 0}, across{-0.6, 0, 0.8}, middle{80, 80, 0};

// Two ways to draw one solid: `sweep` goes through the sweep calls, and `direct` builds what the
// result must look like.
struct Case {
  const char* what;
  AddSolid sweep, direct;
};

// Paints each case in all the displays, and once more in the default display under a placement
// transform. The name of the case and of the display go into the message, since one call covers
// many pictures.
void expectSameSolids(std::span<const Case> cases) {
  // Three rows of four, the last of each being the shift. Its columns are not at right angles, so
  // circles become ellipses. It keeps the solid in view: the middle (80, 80, 0) goes to (0.7·80 +
  // 0.3·80, -0.1·80 + 0.8·80 + 20, 0.1·80 + 5) = (80, 76, 13).
  const double sheared[] = {0.7, 0.3, 0, 0, -0.1, 0.8, 0.2, 20, 0, 0.1, 1.2, 5};
  // The transform is set before anything is added. What this returns only refers to `add` and
  // `sheared`, so it must be used while both still exist, as in the calls below.
  const auto placed = [&](const AddSolid& add) {
    return [&](RDElement* e) { rd_setPlacementTransform(e, sheared), add(e); };
  };
  for (const Case& c : cases) {
    for (const SolidDisplay& display : displays)
      expectSamePicture(paintSolid(display, c.sweep), paintSolid(display, c.direct),
                        std::string(c.what) + " " + display.what);
    expectSamePicture(paintSolid({}, placed(c.sweep)), paintSolid({}, placed(c.direct)),
                      std::string(c.what) + " sheared");
  }
}

// Without the last two arguments this is a whole circle or ellipse. With them it is an arc that
// begins at angle `start`, measured from x towards y, and runs on by `sweep` radians.
void addCircle(RDElement* e, Vec3d centre, Vec3d x, Vec3d y, double rx, double ry, double start = 0,
               double sweep = 2 * M_PI) {
  rd_addArc(e, &centre.x, &x.x, &y.x, rx, ry, start, sweep);
}
// Needs at least one point, because it takes the address of p[0], and reads the vector as one run
// of doubles. A line that is to close must repeat its first point; a face, added below, must not.
void addLine(RDElement* e, const std::vector<Vec3d>& p) { rd_addLineStrip(e, int(p.size()), &p[0].x); }
void addFace(RDElement* e, const std::vector<Vec3d>& p) { rd_addShape(e, int(p.size()), &p[0].x, 1); }

// Around `across` through the middle.
void revolve(RDElement* e, double angle, int capped, const std::function<void()>& profile) {
  // No axes and radii of 0 leave a circular path, on which each point keeps its own distance from
  // the axis. The elliptic turn further down gives axes and radii instead.
  rd_beginSweepRevolve(e, nullptr, nullptr, &middle.x, 0, 0, &across.x, angle, capped);
  profile();
  rd_endSweep(e);
}
// Places a point by its distance from the axis of revolve() and its height along it. at(50, -20)
// is (80 + 40 + 12, 80, 30 - 16) = (132, 80, 14).
Vec3d at(double radius, double height) { return middle + tilted * radius + across * height; }

TEST(Sweep, BecomesTheSolidThatItIs) {
  const double whole = 2 * M_PI, third = M_PI / 3, right = M_PI / 2, start = 0.4, sweep = 1.1;
  const Vec3d top = at(10, 50), none;
  // `from` and `over` bound the polar angle, counted from the pole on the side of `across`; null
  // leaves that bound at its default. The lambda copies the pointers and not the numbers, so what
  // they point to has to outlive the cases.
  const auto sphere = [&](double polar, double equatorial, const double* from, const double* over) {
    return [=](RDElement* e) { rd_addSpheroid(e, &across.x, &tilted.x, &middle.x, polar, equatorial, from, over); };
  };
  // The tube is an ellipse of 15 by 10 around at(45, 0), and its path a circle of radius 45 around
  // the middle. This is what addCircle(e, at(45, 0), tilted, across, 15, 10) sweeps when it is
  // turned.
  const auto torus = [&](double angle, int capped) {
    return [=](RDElement* e) {
      const Vec3d centre = at(45, 0);
      rd_addTorus(e, &tilted.x, &across.x, &centre.x, 15, 10, &tilted.x, &down.x, &middle.x, 45, 45, &across.x, angle,
                  capped);
    };
  };
  const auto cone = [&](Vec3d from, Vec3d to, double r1, double r2, int capped) {
    return [=](RDElement* e) { rd_addCone(e, &tilted.x, &down.x, &from.x, &to.x, r1, r2, capped); };
  };
  // Everything is captured by value, the profile too, because the result is kept in the table of
  // cases long after this call has returned.
  const auto turned = [&](double angle, int capped, auto profile) {
    return [=](RDElement* e) { revolve(e, angle, capped, [&] { profile(e); }); };
  };
  // Angles of 3.2 are just over half a turn. That is enough for a whole circle centred on the
  // axis, since each half of it covers half of the sphere. A whole turn has no ends, so the ring
  // that asks for caps there is held against a torus without them.
  const Case cases[] = {
      {"two circles",
       [&](RDElement* e) {
         // Each circle is one profile of the projection. The upper one lies 10 to the side, so the
         // cone is oblique as well as tapered.
         rd_beginSweepProject(e, 1);
         addCircle(e, middle, tilted, down, 40, 40), addCircle(e, top, tilted, down, 20, 20);
         rd_endSweep(e);
       },
       cone(middle, top, 40, 20, 1)},
      {"line",
       turned(whole, 1,
              [](RDElement* e) {
                // Distances from the axis become radii: the ends of this line give a cone of
                // radius 50 at height -20 and of radius 20 at height 30. The line bounds no area,
                // so the cone stays open.
                addLine(e, {at(50, -20), at(20, 30)});
              }),
       cone(at(0, -20), at(0, 30), 50, 20, 0)},
      {"ellipse beside the axis",
       turned(whole, 1, [](RDElement* e) { addCircle(e, at(45, 0), tilted, across, 15, 10); }), torus(whole, 0)},
      {"part of a ring", turned(third * 4, 1, [](RDElement* e) { addCircle(e, at(45, 0), tilted, across, 15, 10); }),
       torus(third * 4, 1)},
      {"circle on the axis", turned(3.2, 1, [](RDElement* e) { addCircle(e, middle, down, across, 50, 50); }),
       sphere(50, 50, nullptr, nullptr)},
      {"circle above the centre", turned(3.2, 0, [](RDElement* e) { addCircle(e, at(0, 5), across, -down, 40, 40); }),
       [](RDElement* e) {
         // The circle's centre lies on the axis, 5 above the middle, so turning it only shifts the
         // sphere and gives no ring.
         const Vec3d centre = at(0, 5);
         rd_addSphere(e, &across.x, &tilted.x, &centre.x, 40, nullptr, nullptr);
       }},
      {"half ellipse", turned(whole, 0, [](RDElement* e) { addCircle(e, middle, across, tilted, 60, 30, 0, M_PI); }),
       sphere(60, 30, nullptr, nullptr)},
      {"half disc",
       turned(whole, 0,
              [](RDElement* e) {
                rd_beginComplexShape(e, 1);
                // The arc runs from the pole at height 50 through the equator to the one at -50,
                // and the line closes it along the axis. Turning a line on the axis yields no
                // surface, so the sphere alone must remain.
                addCircle(e, middle, across, tilted, 50, 50, 0, M_PI), addLine(e, {at(0, -50), at(0, 50)});
                rd_endComplex(e);
              }),
       sphere(50, 50, nullptr, nullptr)},
      {"quarter circle",
       turned(whole, 0, [](RDElement* e) { addCircle(e, middle, tilted, -across, 50, 50, -M_PI / 2, M_PI / 2); }),
       sphere(50, 50, nullptr, &right)},
      {"band", turned(whole, 0, [&](RDElement* e) { addCircle(e, middle, across, tilted, 50, 50, start, sweep); }),
       sphere(50, 50, &start, &sweep)}};
  // Equal pictures alone would let a finely divided sweep pass for the solid, so the loop below
  // also compares the kind of geometry that was stored.
  expectSameSolids(cases);
  for (const Case& c : cases) {
    BoundView view;
    RDElement *a = view.element(nullptr, c.sweep), *b = view.element(nullptr, c.direct);
    // classify() fills this in, but only the kind that it returns matters here.
    GeomByType unused;
    // Ends the test when either side has no geometry, since the next lines follow both pointers.
    ASSERT_TRUE(a->geometry && b->geometry) << c.what;
    EXPECT_EQ(a->geometry->classify(unused), b->geometry->classify(unused)) << c.what;
    // The sweep must have become a single part, with no caps or walls beside it.
    EXPECT_FALSE(a->geometry->next) << c.what;
  }
}

// A box, or what else lies between two polygons.
AddSolid faces(std::vector<Vec3d> foot, std::vector<Vec3d> top, bool capped) {
  // Copies both polygons, since callers pass temporaries and run the result later. They must have
  // equally many corners: the loop over foot also indexes top.
  return [=](RDElement* e) {
    // One wall for each edge, with the index wrapping at the end: of four corners the last wall
    // joins 3 to 0.
    for (size_t i = 0, n = foot.size(); i < n; ++i) addFace(e, {foot[i], foot[(i + 1) % n], top[(i + 1) % n], top[i]});
    if (capped) addFace(e, foot), addFace(e, top);
  };
}

TEST(Sweep, CarriesAProfileAlong) {
  // Coordinates in the plane of tilted and down, whose normal is `across`.
  const auto on = [](double x, double y) { return middle + tilted * x + down * y; };
  const std::vector<Vec3d> square{on(-30, -20), on(20, -20), on(20, 20), on(-30, 20)};
  // `way` leans by 20 along the profile's own plane, so the boxes are oblique. Scaling is about a
  // corner rather than the centre, so a wrong fixed point shows as a shift.
  const Vec3d way = across * 45.0 + tilted * 20.0, corner = square[0];
  // Where the profile is after the fraction `far` of the way, scaled about the corner. With a
  // scale of 0.5, square[1], which is 50 from the corner, ends up 25 from corner + way. A scale of
  // 0 puts all four points on corner + way, the tip of the pyramid.
  const auto moved = [&](double scale, double far = 1) {
    std::vector<Vec3d> all = square;
    for (Vec3d& p : all) p = corner + (p - corner) * scale + way * far;
    return all;
  };
  // Without a point the scale has no effect: box and tube pass 3 and still expect a top of the
  // same size.
  const auto extruded = [&](const Vec3d* point, double scale, int capped) {
    return [=](RDElement* e) {
      rd_beginSweepExtrude(e, &way.x, point ? &point->x : nullptr, scale, capped);
      addFace(e, square);
      rd_endSweep(e);
    };
  };
  const auto projected = [&](std::vector<std::vector<Vec3d>> profiles, int capped) {
    return [=](RDElement* e) {
      rd_beginSweepProject(e, capped);
      for (const auto& p : profiles) addFace(e, p);
      rd_endSweep(e);
    };
  };
  // Three corners against the square's four. Nothing tells which corner belongs to which, so the
  // case below expects the two ends and no walls.
  const std::vector<Vec3d> away{square[0] + way, square[1] + way, square[2] + way};
  const Case cases[] = {
      {"box", extruded(nullptr, 3, 1), faces(square, moved(1), true)},
      {"tube", extruded(nullptr, 3, 0), faces(square, moved(1), false)},
      {"frustum", extruded(&corner, 0.5, 1), faces(square, moved(0.5), true)},
      {"pyramid", extruded(&corner, 0, 1), faces(square, moved(0), true)},
      {"hourglass", extruded(&corner, -0.5, 1),
       [=](RDElement* e) {
         // The scale runs from 1 to -0.5 as 1 - 1.5t and is 0 at t = 2/3. There all corners meet
         // in one point, and the expected walls are split at it, because beyond it the profile is
         // turned about.
         const std::vector<Vec3d> top = moved(-0.5), waist(4, corner + way * (2.0 / 3));
         faces(square, waist, false)(e), faces(waist, top, false)(e), addFace(e, square), addFace(e, top);
       }},
      {"projected box", projected({square, moved(1)}, 1), faces(square, moved(1), true)},
      {"two steps", projected({square, moved(0.3, 0.5), moved(1.5)}, 0),
       [=](RDElement* e) { faces(square, moved(0.3, 0.5), false)(e), faces(moved(0.3, 0.5), moved(1.5), false)(e); }},
      {"other profile", projected({square, away}, 1), [=](RDElement* e) { addFace(e, square), addFace(e, away); }},
      {"gap",
       [&](RDElement* e) {
         // Two lines that do not touch: the end of the first, square[1], and the start of the
         // second, square[2], are to be joined by a wall.
         rd_beginSweepExtrude(e, &way.x, nullptr, 1, 0);
         addLine(e, {square[0], square[1]}), addLine(e, {square[2], square[3]});
         rd_endSweep(e);
       },
       [=](RDElement* e) {
         const std::vector<Vec3d> top = moved(1);
         // i = 1 is the wall over the gap. None is expected from square[3] back to square[0],
         // since an uncapped profile is not closed.
         for (size_t i = 0; i < 3; ++i) addFace(e, {square[i], square[i + 1], top[i + 1], top[i]});
       }}};
  expectSameSolids(cases);
}

TEST(Sweep, DrawsEachLineBetweenItsFacesOnce) {
  // Five points, the last equal to the first. The loops below stop at 4, or the upright at the
  // shared corner would be counted twice in the reference.
  const std::vector<Vec3d> foot{at(-30, 0), at(20, 0), at(20, 40), at(-30, 40), at(-30, 0)};
  const Vec3d way = down * 60.0 + tilted * 13.0;
  const SolidDisplay lines{"lines", rd_viewWireframe};
  // Adds up how far green departs from the paper instead of counting pixels, so a line that gets
  // darker shows even where it covers no further pixel.
  const auto ink = [](const Picture& p) {
    int sum = 0;
    for (const uint32_t pixel : p.pixels) sum += std::abs(int(pixel >> 8 & 0xFF) - int(paperColour >> 8 & 0xFF));
    return sum;
  };
  // The reference is made of plain lines: the outline at both ends and one upright per corner,
  // twelve edges with each drawn once.
  const int once = ink(paintSolid(lines, [&](RDElement* e) {
    addLine(e, foot);
    std::vector<Vec3d> top = foot;
    for (Vec3d& p : top) p += way;
    addLine(e, top);
    for (size_t i = 0; i < 4; ++i) addLine(e, {foot[i], top[i]});
  }));
  // First the outline as one line, then as four separate ones within the same sweep. Neighbouring
  // walls share an upright either way, and the total may differ from the reference by no more than
  // 2 percent.
  for (const bool pieces : {false, true})
    EXPECT_NEAR(ink(paintSolid(lines,
                               [&](RDElement* e) {
                                 rd_beginSweepExtrude(e, &way.x, nullptr, 1, 0);
                                 if (!pieces) addLine(e, foot);
                                 for (size_t i = 0; i < 4 && pieces; ++i) addLine(e, {foot[i], foot[i + 1]});
                                 rd_endSweep(e);
                               })),
                once, once / 50)
        << pieces;
}

TEST(Sweep, OfARoundProfileIsRound) {
  const Vec3d top = at(0, 60), centre = at(0, 0), way = top - centre;
  // `start` is where the half begins. Halves at 0.3 and 0.3 + π make up the circle and meet at two
  // points away from its axes.
  const auto half = [&](RDElement* e, double start) { addCircle(e, centre, tilted, down, 40, 40, start, M_PI); };
  const std::pair<const char*, std::function<void(RDElement*)>> profiles[] = {
      {"circle", [&](RDElement* e) { addCircle(e, centre, tilted, down, 40, 40); }}, {"halves", [&](RDElement* e) {
                                                                                        // The complex shape makes one profile of both arcs.
                                                                                        // Where they meet the surface runs on smoothly, so
                                                                                        // no line may be drawn along the sweep.
                                                                                        rd_beginComplexShape(e, 1);
                                                                                        half(e, 0.3),
                                                                                            half(e, 0.3 + M_PI);
                                                                                        rd_endComplex(e);
                                                                                      }}};
  const SolidDisplay lines{"lines", rd_viewRasterHLine};
  const Picture cylinder =
      paintSolid(lines, [&](RDElement* e) { rd_addCone(e, &tilted.x, &down.x, &centre.x, &top.x, 40, 40, 1); });
  // Counts painted pixels, whatever their colour, unlike the ink of the test above.
  const auto ink = [](const Picture& p) { return int(p.pixels.size() - p.count(paperColour)); };
  for (const auto& [what, profile] : profiles) {
    // The init-capture gives the lambda a plain reference to the structured binding, which not
    // every compiler lets [&] capture by itself.
    const Picture swept = paintSolid(lines, [&, &draw = profile](RDElement* e) {
      rd_beginSweepExtrude(e, &way.x, nullptr, 1, 1);
      draw(e);
      rd_endSweep(e);
    });
    EXPECT_NEAR(ink(swept), ink(cylinder), 20) << what << ": no lines run along it";
  }
}

TEST(Sweep, CappedProfilesCloseByThemselves) {
  // Three sides of a rectangle, open at distance 50 from the axis. With `closed`, a second line
  // adds the missing side, which the caps should otherwise supply.
  const auto profile = [](RDElement* e, Vec3d moved, bool closed) {
    const Vec3d end = at(50, 20) + moved, start = at(50, -20) + moved;
    addLine(e, {start, at(20, -20) + moved, at(20, 20) + moved, end});
    if (closed) addLine(e, {end, start});
  };
  const auto swept = [&](int kind, bool closed) {
    return paintSolid({"", rd_viewSmooth, true}, [&](RDElement* e) {
      // Two radians are less than a whole turn, so there are ends to be capped.
      if (kind == 0) return revolve(e, 2, 1, [&] { profile(e, {}, closed); });
      const Vec3d way{0, 40, 30};
      kind == 1 ? rd_beginSweepExtrude(e, &way.x, nullptr, 1, 1) : rd_beginSweepProject(e, 1);
      // `kind` is also the number of profiles: one for an extrusion, two for a projection.
      for (int i = 0; i < kind; ++i) {
        // Holds the two lines together as one profile. In a projection each of them would
        // otherwise count as a profile of its own.
        rd_beginComplexShape(e, 1);
        profile(e, way * double(i), closed);
        rd_endComplex(e);
      }
      rd_endSweep(e);
    });
  };
  for (const int kind : {0, 1, 2}) expectSamePicture(swept(kind, false), swept(kind, true), std::to_string(kind));
}

// As at the threshold of a door, which the area does not have either. What an open loop has beside its area stays: the
// flanges of a channel.
TEST(Sweep, NothingStandsWhereLoopsRunAlongEachOther) {
  using Loops = std::vector<std::vector<Vec2d>>;
  // Corners as distance from the axis and height, as at() takes them, with the first repeated so
  // that the loop is closed.
  const auto box = [](double x0, double y0, double x1, double y1) {
    return std::vector<Vec2d>{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}, {x0, y0}};
  };
  // `touching` has loops that share stretches of their borders; `apart` draws the outline that
  // should be left. The door's inner box shares the side at distance 20 from height -10 to 15, so
  // its outline steps around that stretch. The gap's inner box reaches from side to side and
  // leaves two boxes. The channel closes from (40, 40) back to (40, -40), along both of its
  // flanges.
  const struct {
    const char* what;
    Loops touching, apart;
    bool open = false;
  } cases[] = {
      {"a door",
       {box(20, -40, 70, 40), box(20, -10, 50, 15)},
       {{{20, -40}, {70, -40}, {70, 40}, {20, 40}, {20, 15}, {50, 15}, {50, -10}, {20, -10}, {20, -40}}}},
      {"a gap", {box(20, -40, 70, 40), box(20, -10, 70, 15)}, {box(20, -40, 70, -10), box(20, 15, 70, 40)}},
      {"a channel",
       {{{40, -40}, {40, -15}, {70, -15}, {70, 15}, {40, 15}, {40, 40}}},
       {box(40, -15, 70, 15), {{40, -40}, {40, -15}}, {{40, 15}, {40, 40}}},
       true},
  };
  // An angle of 0 stands for an extrusion, 2 for a part of a turn with ends, and 7, which is more
  // than 2π, for a whole turn.
  for (const auto& c : cases)
    for (const double angle : {0, 2, 7}) {
      if (c.open && angle > 6) continue;  // a whole turn has no ends that close it
      const auto swept = [&](const Loops& loops) {
        return paintSolid({"", rd_viewSmooth, true, false, nullptr, 1}, [&](RDElement* e) {
          const auto profile = [&] {
            rd_beginComplexShape(e, 1);
            for (size_t i = 0; i < loops.size(); ++i) {
              // Comes before each loop but the first, and keeps the end of one loop from being
              // joined to the start of the next.
              if (i) rd_addDisconnect(e);
              std::vector<Vec3d> points;
              for (const Vec2d p : loops[i]) points.push_back(at(p.x, p.y));
              addLine(e, points);
            }
            rd_endComplex(e);
          };
          if (angle != 0) return revolve(e, angle, 1, profile);
          // The profile lies in the plane of tilted and across, where y is constant, so the 40
          // along y is what gives the extrusion its depth.
          const Vec3d way{10, 40, 30};
          rd_beginSweepExtrude(e, &way.x, nullptr, 1, 1), profile(), rd_endSweep(e);
        });
      };
      // Allows two pixels to differ, for rounding along edges that the two sides build from
      // different points.
      EXPECT_LE(swept(c.touching).differences(swept(c.apart), 2), 2u) << c.what << ", turned by " << angle;
    }
}

// Through a gap between them one would see the inside, in another shade than all around.
TEST(Sweep, WallsMeetTheirCaps) {
  for (int i = 0; i < 12; ++i) {
    const double radius = 10 + 3 * i, angle = 0.5 * i;
    const Vec3d x{1, 0, 0}, y{0, 1, 0}, left{-20, 0, 0}, right{20, 0, 0}, way{0, 0, 25};
    // The eye circles the solid at a distance of 300 in x and y and as high above it, looking at
    // the origin, so each round shows the seam of wall and cap from another side.
    const Vec3d ahead{-std::cos(angle), -std::sin(angle), -1}, eye = ahead * -300.0;
    BoundView view(400, 300);
    rd_viewSmooth(view.view, 0, 0);
    rd_defineCamera(view.view, &eye.x, &ahead.x, &way.x, -80, 80, -60, 60, 20, 1500, 300, 0);
    view.element(rd_defineMatSymb(0, 0x00FF00, 1, 0), [&](RDElement* e) {
      rd_beginSweepExtrude(e, &way.x, nullptr, 1, 1);
      rd_beginComplexShape(e, 1);
      // Half a circle on the left, a straight side below and half a circle on the right. The arcs
      // end at left - y·radius and right + y·radius; the upper side is not given and has to be
      // closed by the sweep.
      addCircle(e, left, x, y, radius, radius, M_PI / 2, M_PI);
      addLine(e, {left - y * radius, right - y * radius});
      addCircle(e, right, x, y, radius, radius, -M_PI / 2, M_PI);
      rd_endComplex(e);
      rd_endSweep(e);
    });
    const Picture picture = view.paint();
    const auto green = [&](int u, int v) { return int(picture.at(u, v) >> 8 & 255); };
    // Leaves out the outermost pixels, so that the neighbours read below are inside the picture.
    for (int v = 1; v < 299; ++v)
      for (int u = 1; u < 399; ++u) {
        bool alone = true;
        // A speck is a painted pixel with eight painted neighbours whose green all differ from its
        // own by more than 12. One similar neighbour or one pixel of paper is enough to clear it,
        // which spares the silhouette.
        for (int k = 0; k < 9 && alone; ++k) {
          // k counts through a block of 3 by 3: k = 4 is the pixel itself and k = 5 the one to its
          // right.
          const int a = u + k % 3 - 1, b = v + k / 3 - 1;
          alone = picture.at(a, b) != paperColour && (k == 4 || std::abs(green(a, b) - green(u, v)) > 12);
        }
        EXPECT_FALSE(alone) << "radius " << radius << ": a speck at " << u << ", " << v;
      }
  }
}

// Nor where the view cuts the solid: what lies inside has another colour.
TEST(Sweep, WallsMeetTheirCapsAtTheBorderOfTheView) {
  int inside = 0;
  for (int i = 0; i < 12; ++i) {
    // From 150 to 205, in a view of 300 by 300, so that its borders cut through the solid.
    const double radius = 150 + 5 * i;
    BoundView view(300, 300);
    rd_viewSmooth(view.view, 0, 32);
    // A green cylinder and a second of nine tenths its size within it. Both are centred on the
    // middle of the view, so the inner one can only show through a gap in the outer.
    for (const double part : {1.0, 0.9}) {
      // Symbology has red in the lowest byte and the picture has it in the third, so 0x0000FF here
      // is counted as 0xFF0000 below. Green is the same in both.
      const uint32_t colour = part == 1 ? 0x00FF00 : 0x0000FF;
      view.element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) {
        // As high as it is wide. Starting half of `way` before the centre keeps both cylinders
        // around the same point.
        const Vec3d way = across * (2 * radius * part), foot = Vec3d{150, 150, 0} - way * 0.5;
        rd_beginSweepExtrude(e, &way.x, nullptr, 1, 1);
        addCircle(e, foot, tilted, down, radius * part, radius * part);
        rd_endSweep(e);
      });
    }
    const Picture picture = view.paint();
    // More than half of the 90000 pixels must be green, or the check for the inner colour would
    // also pass on an empty picture.
    EXPECT_GT(picture.count(0x00FF00), 50000u);
    inside += int(picture.count(0xFF0000));
  }
  EXPECT_EQ(inside, 0);
}

TEST(Sweep, OfManyLinesIsRound) {
  constexpr int lines = 3000;
  const Vec3d foot = at(0, -50), top = at(0, 50);
  std::vector<Vec3d> profile;
  // `<=` gives 3001 points for 3000 lines. 100.0 makes the division one of doubles; in integers
  // the heights would fall into steps of 1.
  for (int i = 0; i <= lines; ++i) profile.push_back(at(70, -50 + 100.0 * i / lines));
  expectSamePicture(
      paintSolid({}, [&](RDElement* e) { revolve(e, 2 * M_PI, 0, [&] { addLine(e, profile); }); }),
      paintSolid({}, [&](RDElement* e) { rd_addCone(e, &tilted.x, &down.x, &foot.x, &top.x, 70, 70, 0); }), "cylinder");
}

TEST(Sweep, TurnsAProfile) {
  const std::vector<Vec3d> corners{at(20, -20), at(50, -20), at(40, 30)};
  const auto profile = [&](RDElement* e) { addLine(e, corners); };
  // The same turned by the arc's control points.
  const auto surfaces = [&](double angle, double flat) {
    return [=](RDElement* e) {
      // An exact arc as rational quadratic pieces. Each has its middle control point at half its
      // angle, 1 / weight times as far out, with weight cos(step / 2). For a whole turn, step is
      // π/2, the weight 0.707 and the distance 1.414 times the radius. One piece could not do it,
      // as the weight must stay above 0.
      const int parts = 4;
      const double step = angle / parts, weight = std::cos(step / 2);
      // `reach` scales only the distance from the axis, not the height, since control points move
      // outwards within the plane of the path. `flat` squeezes the path along `down` to make an
      // ellipse.
      const auto placed = [=](Vec3d p, double t, double reach) {
        const Vec3d d = p - middle;
        const double out = dot(d, tilted) * reach;
        return middle + across * dot(d, across) + tilted * (out * std::cos(t)) + down * (out * std::sin(t) * flat);
      };
      for (int i = 0; i < parts; ++i)
        for (size_t k = 0; k < 2; ++k) {
          // Two poles along the profile, for a straight line, and three along the turn, for the
          // arc. The poles have to follow in that order, so m, along the profile, is the inner
          // loop.
          HostSurface s{{2, 3}, {2, 3}, {}, {}, {}, {evenKnots(2, 2), evenKnots(3, 3)}};
          for (int j = 0; j < 3; ++j)
            for (size_t m = 0; m < 2; ++m) {
              s.poles.push_back(placed(corners[k + m], (i + j * 0.5) * step, j == 1 ? 1 / weight : 1));
              s.weights.push_back(j == 1 ? weight : 1);
            }
          s.add(e);
        }
    };
  };
  const auto turned = [&](double angle) { return [=](RDElement* e) { revolve(e, angle, 0, [&] { profile(e); }); }; };
  // The whole turn asks for 7 and is held against 2π: an angle beyond a full turn adds nothing. A
  // negative angle turns the other way.
  const Case cases[] = {{"whole turn", turned(7), surfaces(2 * M_PI, 1)},
                        {"quarter turn", turned(M_PI / 2), surfaces(M_PI / 2, 1)},
                        {"turn back", turned(-4), surfaces(-4, 1)},
                        {"elliptic turn",
                         [&](RDElement* e) {
                           // With radii of 1, the axes of length 2 and 1 give a path half as wide
                           // along `down` as along `tilted`, hence 0.5 on the other side. The
                           // profile keeps its distances along `tilted`.
                           const Vec3d x = tilted * 2.0;
                           rd_beginSweepRevolve(e, &x.x, &down.x, &middle.x, 1, 1, &across.x, 4, 0);
                           profile(e);
                           rd_endSweep(e);
                         },
                         surfaces(4, 0.5)}};
  for (const Case& c : cases)
    for (const SolidDisplay& display : std::span(displays).first(3))
      expectSamePicture(paintSolid(display, c.sweep), paintSolid(display, c.direct),
                        std::string(c.what) + " " + display.what);
}

// Also where its element leaves no more than a line of the profile.
TEST(Sweep, TurnsAProfileInAFlatElement) {
  // Maps (x, y, z) to (x, y, 0.5x + 0.2y), so z is lost and everything falls into one plane.
  const double flat[] = {1, 0, 0, 0, 0, 1, 0, 0, 0.5, 0.2, 0, 0};
  const SolidDisplay flatView{"", rd_viewSmooth, false, false, flat};
  const Vec3d up{0, 1, 0}, away{0, 0, 1};
  // With the side along x the triangle keeps an area. Along z the map takes that extent away, and
  // the three corners fall on a line from (80, 80) to (80, 130).
  for (const Vec3d& side : {Vec3d{1, 0, 0}, away})
    for (const double angle : {7.0, 2.0}) {
      const AddSolid add = [&](RDElement* e) {
        rd_beginSweepRevolve(e, nullptr, nullptr, &middle.x, 0, 0, &up.x, angle, 1);
        addFace(e, {middle + side * 20.0, middle + side * 60.0, middle + side * 20.0 + up * 50.0});
        rd_endSweep(e);
      };
      // The same matrix is given once to the element and once through the display, and both must
      // look alike.
      expectSamePicture(paintSolid({}, [&](RDElement* e) { rd_setPlacementTransform(e, flat), add(e); }),
                        paintSolid(flatView, add), (side == away ? "line by " : "area by ") + std::to_string(angle));
    }
}

TEST(Sweep, ShowsNothingOfItsAxis) {
  const Picture drawn = paintSolid({"lines", rd_viewRasterHLine}, [&](RDElement* e) {
    // The last side runs from at(0, 60) to at(0, 0), on the axis itself. Turned, it has no width
    // and must leave no line.
    revolve(e, 7, 0, [&] { addLine(e, {at(0, 0), at(40, 0), at(40, 60), at(0, 60), at(0, 0)}); });
  });
  EXPECT_LT(drawn.count(paperColour), drawn.pixels.size());
  // Looks at 7 by 7 pixels around the middle, where the axis begins: i = 0 is 3 to the left and 3
  // up, i = 24 the middle itself.
  for (int i = 0; i < 49; ++i)
    EXPECT_EQ(drawn.at(int(middle.x) - 3 + i % 7, int(middle.y) - 3 + i / 7), paperColour) << i;
}

// Also where it lies nearly in the plane of its path, so that the ring is almost flat.
TEST(Sweep, OfALeaningCircleLooksLikeThatOfItsSpline) {
  // The control points of a circle as four quadratic arcs: the square's corners and the middles of
  // its sides. The 10 knots are two fewer than 9 poles of order 3 usually have, the outermost at
  // either end being left out.
  constexpr double corners[][2] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
  constexpr double knots[] = {0, 0, 1, 1, 2, 2, 3, 3, 4, 4};
  // Lean and distance from the axis. At 0 the circle lies in the plane of its path and the ring is
  // flat; 0.1 is nearly so. The last circle is centred on the axis.
  const std::pair<double, double> cases[] = {{0, 45}, {0.1, 45}, {0.5, 45}, {0.5, 0}};
  for (const auto& [lean, away] : cases) {
    const Vec3d centre = at(away, 0), up = across * std::sin(lean) + down * std::cos(lean);
    std::vector<Vec3d> poles;
    std::vector<double> weights;
    for (const auto& [x, y] : corners) {
      poles.push_back(centre + tilted * (15 * x) + up * (15 * y));
      // The middles of the sides, where x or y is 0, lie on the circle and weigh 1. The corners
      // weigh cos 45°, as a quarter arc requires.
      weights.push_back(x * y == 0 ? 1 : M_SQRT1_2);
    }
    const auto circle = [&](RDElement* e) { revolve(e, 5, 0, [&] { addCircle(e, centre, tilted, up, 15, 15); }); };
    const auto spline = [&](RDElement* e) {
      revolve(e, 5, 0, [&] { rd_addBSpline(e, 3, 0, 9, 10, &poles[0].x, weights.data(), 0, knots); });
    };
    expectSamePicture(paintSolid(displays[0], circle), paintSolid(displays[0], spline),
                      "leaning by " + std::to_string(lean) + " at " + std::to_string(away));
  }
}

TEST(Sweep, LeavesThePlaneOfA2dElement) {
  Picture pictures[2];
  // The flag is also the index: pictures[0] comes from an ordinary element and pictures[1] from a
  // 2d one.
  for (const bool flat : {false, true}) {
    BoundView view(pictureSize, pictureSize);
    rd_viewSmooth(view.view, 0, 0);
    RDElement* const e = flat ? rd_beginElement2d(view.cache, 1, nullptr, 0) : rd_beginElement(view.cache, 1, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0));
    revolve(e, 4, 1, [&] { addFace(e, {at(10, -40), at(50, -20), at(40, 30), at(10, 30)}); });
    ASSERT_TRUE(rd_endElement(e));
    rd_assignElementToView(view.view, e, 0);
    pictures[flat] = view.paint();
  }
  // At least a fifth must be painted, so that two empty pictures do not pass as the same.
  EXPECT_LT(pictures[0].count(paperColour), pictures[0].pixels.size() * 4 / 5);
  EXPECT_TRUE(samePicture(pictures[0], pictures[1]));
}

// Wherever one sees it, through its sides and through its ends.
TEST(Sweep, IsFoundWithItsFacesOutwards) {
  // Unit vectors at right angles with x × y = z, none of them along an axis of the view, so the
  // rays below meet sides as well as ends.
  const Vec3d x{0.36, -0.8, 0.48}, y{0.48, 0.6, 0.64}, z{-0.8, 0, 0.6};
  const auto square = [&](double height) {
    std::vector<Vec3d> p;
    for (const Vec2d c : {Vec2d{-30, -20}, {30, -20}, {30, 20}, {-30, 20}})
      p.push_back(middle + x * c.x + y * c.y + z * height);
    return p;
  };
  const auto back = [](std::vector<Vec3d> p) {
    std::ranges::reverse(p);
    return p;
  };
  const auto extruded = [&](double way, bool backwards) {
    // `way` and `backwards` are copied, as they end with this call. The rest refers to locals of
    // the test, which outlive the cases.
    return [&, way, backwards](RDElement* e) {
      const Vec3d direction = z * way;
      rd_beginSweepExtrude(e, &direction.x, nullptr, 1, 1);
      // Starts half of `way` before the middle, so the box surrounds it whichever sign `way` has.
      // At -50 it runs from height 25 to -25.
      addFace(e, backwards ? back(square(way / -2)) : square(way / -2));
      rd_endSweep(e);
    };
  };
  const auto turned = [&](double angle, bool backwards) {
    return [&, angle, backwards](RDElement* e) {
      // A drum has its axis through the middle. Half a drum has it 20 to the side, and turning y
      // by -π sweeps over +x, so the middle is inside there too.
      const Vec3d side = angle > 6 ? middle : middle - x * 20.0;
      const std::vector<Vec3d> p = {side - z * 20.0, side - z * 20.0 + y * 45.0, side + z * 20.0 + y * 45.0,
                                    side + z * 20.0};
      rd_beginSweepRevolve(e, nullptr, nullptr, &side.x, 0, 0, &z.x, angle, 1);
      addLine(e, backwards ? back(p) : p);
      rd_endSweep(e);
    };
  };
  const auto projected = [&](std::vector<double> heights) {
    return [&, heights](RDElement* e) {
      rd_beginSweepProject(e, 1);
      for (const double height : heights) addFace(e, square(height));
      rd_endSweep(e);
    };
  };
  const AddSolid leaning = [&](RDElement* e) {  // its last profile is no image of the first
    rd_beginSweepProject(e, 1);
    for (const double height : {-25.0, 0.0, 25.0}) {
      std::vector<Vec3d> p = square(height);
      // Shifts the third corner by 0, 5 and 10 at the heights -25, 0 and 25.
      p[2] += x * (height / 5 + 5);
      addFace(e, p);
    }
    rd_endSweep(e);
  };
  const std::pair<const char*, AddSolid> cases[] = {
      {"box", extruded(50, false)},
      {"box the other way", extruded(-50, false)},
      {"box around a profile that runs back", extruded(50, true)},
      {"projected box", projected({-25, 5, 25})},
      {"box projected the other way", projected({25, 5, -25})},
      {"box through unlike profiles", leaning},
      {"half a drum", turned(-M_PI, false)},
      {"half a drum around a profile that runs back", turned(-M_PI, true)},
      {"drum", turned(7, false)},
      {"drum around a profile that runs back", turned(7, true)}};
  for (const auto& [what, add] : cases) {
    BoundView view(pictureSize, pictureSize);
    rd_viewSmooth(view.view, 0, 0);
    RDElement* const e = view.element(rd_defineMatSymb(0, 0, 1, 0), add);
    view.paint();
    GeomByType geometry;
    RDGeom* part = e->geometry;  // behind ends that stand alone
    while (part && part->classify(geometry) != GeomCode::SweptSurf) part = part->next;
    ASSERT_TRUE(part) << what;
    // The points of a piece are floats relative to the element's origin, so the centre is brought
    // there before they are compared.
    const Vec3f centre = to<float>(middle - e->origin);
    for (const SweptSurf::Piece& piece : geometry.sweptSurf->pieces) {
      const Vec3f* const p = piece.net.points;
      // Rows have count[0] points, so p[count[0] + 1] is the neighbour of p[1] in the next row.
      // The product of the two edges gives the side to which the net faces.
      const Vec3f normal = cross(p[1] - p[0], p[piece.net.count[0] + 1] - p[1]);
      EXPECT_GE(dot(normal, (p[0] + p[1]) * 0.5f - centre), -1) << what << ": textures are mirrored inside";
    }
    int rays = 0;
    for (int i = 0; i < 256; ++i) {
      // A grid of 16 by 16 rays, 5 apart: i = 17 aims at (45.3, 45.6). The fractions keep them off
      // round coordinates, where edges might lie.
      const Vec3d aim{40.3 + i % 16 * 5, 40.6 + i / 16 * 5, 0};
      Vec3d hit, normal;
      if (!rdi_locateSurface(view.view, e, &aim.x, 0.1, 1, &hit.x, &normal.x, nullptr)) continue;
      ++rays;
      // The middle is inside each solid, so an outward normal points the same way as the line from
      // the middle to the hit.
      EXPECT_GT(dot(normal, hit - middle), 0) << what << i;
    }
    // Rays that miss are skipped above, so this makes sure that enough of them were tested.
    EXPECT_GT(rays, 100) << what;
  }
}

// A texture spans all pieces of a profile together, and all steps of a projection.
TEST(Sweep, HasOneTexture) {
  using Profile = std::vector<std::vector<Vec3d>>;
  const auto painted = [](const Profile& profile, int steps) {
    MappedScene view(pictureSize, pictureSize);
    view.element(view.symbology(view.material({})), [&](RDElement* e) {
      rd_beginSweepProject(e, 0);
      // n steps need n + 1 profiles. With three steps they lie at 0, 40, 80 and 120, with one step
      // at 0 and 120.
      for (int i = 0; i <= steps; ++i) {
        rd_beginComplexString(e);
        // Takes each piece by value, because the shift below would otherwise add up from step to
        // step.
        for (std::vector<Vec3d> piece : profile) {
          for (Vec3d& p : piece) p += Vec3d{0, 120.0 * i / steps, 0};
          addLine(e, piece);
        }
        rd_endComplex(e);
      }
      rd_endSweep(e);
    });
    return view.paint();
  };
  // Pieces of 20, 60 and 40: unequal, so a texture that gave each piece the same share would
  // differ from that of the whole line.
  const Vec3d a{20, 20, 0}, b{40, 20, 0}, c{100, 20, 0}, d{140, 20, 0};
  const Picture whole = painted({{a, d}}, 1), pieces = painted({{a, b}, {b, c}, {c, d}}, 3);
  if (const char* folder = std::getenv("PICTURES")) pieces.writePng(std::string(folder) + "/texture.png");
  EXPECT_TRUE(samePicture(whole, pieces, 6));
  const auto red = [&](int x, int y) { return int(whole.at(x, y) >> 16 & 0xFF); };
  const auto green = [&](int x, int y) { return int(whole.at(x, y) >> 8 & 0xFF); };
  // Red must rise along the profile and green along the sweep. Two pictures that agree only
  // because neither shows the texture fail here.
  EXPECT_GT(red(135, 80), red(25, 80) + 100);
  EXPECT_GT(green(80, 135), green(80, 25) + 100);
}

TEST(Sweep, HasTheTextureOfItsProfileAtBothEnds) {
  const Vec3d centre{80, 80, 0};
  const auto painted = [&](double way) {
    MappedScene view(pictureSize, pictureSize);
    view.element(view.symbology(view.material({})), [&](RDElement* e) {
      const Vec3d direction{0, 0, way};
      // With `way` 0 no sweep is opened and the bare face is painted, as the reference for both
      // ends.
      if (way != 0) rd_beginSweepExtrude(e, &direction.x, &centre.x, 1, 1);
      addFace(e, {{30, 30, 0}, {20, 110, 0}, {120, 130, 0}, {130, 40, 0}});
      if (way != 0) rd_endSweep(e);
    });
    return view.paint();
  };
  const Picture face = painted(0);
  EXPECT_LT(face.count(paperColour), face.pixels.size() * 3 / 4);
  // The two directions put first the one and then the other end of the sweep in front, and each
  // must show the texture as the face alone does.
  for (const double way : {-40, 40}) EXPECT_LT(face.differences(painted(way), 10), 20u) << way;
}

// Walls and caps meet in edges: dashes that each of them drew in its own way would fill the gaps.
TEST(Sweep, HasGapsInTheDashesOfAllEdges) {
  const Vec3d way = across * 60.0 + tilted * 13.0;
  // The second corner is 8 off the plane of the other three, so this profile is not quite flat.
  const std::vector<Vec3d> foot{at(-30, 0), at(25, -8), at(20, 0) + down * 40.0, at(-30, 0) + down * 40.0};
  const auto extruded = [&](const std::function<void(RDElement*)>& profile) {
    return [&way, profile](RDElement* e) {
      rd_beginSweepExtrude(e, &way.x, nullptr, 1, 1);
      profile(e);
      rd_endSweep(e);
    };
  };
  const std::pair<const char*, AddSolid> solids[] = {
      {"prism", extruded([&](RDElement* e) { addFace(e, foot); })},
      {"round", extruded([](RDElement* e) { addCircle(e, middle, tilted, down, 40, 30, 0.3); })},
      {"twisted", [&](RDElement* e) {
         std::vector<Vec3d> top = foot;
         for (Vec3d& p : top) p += way;
         // Moves one corner of the upper profile, so that it is no shifted copy of the lower one
         // and the walls beside that corner are twisted.
         top[1] += down * 25.0;
         rd_beginSweepProject(e, 1);
         addFace(e, foot), addFace(e, top);
         rd_endSweep(e);
       }}};
  for (const auto& [what, add] : solids)
    for (const int width : {1, 3}) {
      size_t ink[2];
      // The flag picks the slot: ink[0] is the solid line and ink[1] the dashed one.
      for (const bool dashed : {false, true}) {
        BoundView view(480, 480);
        const double eye[] = {380, -420, 390}, ahead[] = {-300, 500, -390}, up[] = {0, 0, 1};
        rd_defineCamera(view.view, eye, ahead, up, -80, 80, -80, 80, 100, 1500, 700, 1);
        rd_viewRasterHLine(view.view, 0, 0);
        // Half of the bits of the pattern are set, so dashes should leave half of the ink. An edge
        // drawn twice with its dashes out of step would fill gaps and raise the share above 0.5.
        view.element(rd_defineMatSymb(0, 0xFFFFFF, width, dashed ? 0xF0F0F0F0 : 0), add);
        ink[dashed] = view.paint().count(0);
      }
      EXPECT_GT(ink[0], 400u) << what;
      EXPECT_NEAR(double(ink[1]) / double(ink[0]), 0.5, 0.02) << what << ", width " << width;
    }
}

// The ends have the lines of the sides, whose dashes others would fill.
TEST(Sweep, HasNoFurtherLinesAtItsEndsInWireframe) {
  const auto painted = [](int capped) {
    BoundView view(pictureSize, pictureSize);
    rd_viewWireframe(view.view, 0, 0);
    view.element(rd_defineMatSymb(0, 0, 1, 0xFF00FF00), [&](RDElement* e) {
      rd_beginSweepProject(e, capped);
      // The height moves the second corner along x as well, so the upper profile is no plain copy
      // of the lower.
      for (const double height : {0.0, 30.0})  // unlike profiles
        addFace(e, {{30, 30 + height, 0}, {100 + height, 40 + height, 0}, {90, 110 + height, 9}, {40, 90 + height, 9}});
      rd_endSweep(e);
    });
    return view.paint();
  };
  const Picture open = painted(0);
  // Asks for enough ink first; two blank pictures would also have no differences.
  EXPECT_GT(open.pixels.size() - open.count(paperColour), 300u);
  EXPECT_EQ(open.differences(painted(1), 10), 0u);
}

TEST(Sweep, IsCutAtItsEndsInWireframe) {
  const std::vector<Vec3d> foot{{30, 40, 40}, {120, 40, 40}, {120, 40, -40}, {30, 40, -40}};
  const auto top = [&](double leaning) {
    std::vector<Vec3d> p = foot;
    // Tilts the upper end by its x: at 0.1, a corner at x = 120 gets y = 129. This has to come
    // before p[0].x is moved, or that corner's y would change as well.
    for (Vec3d& corner : p) corner.y = 120 + leaning * (corner.x - 30);
    p[0].x += 300 * leaning;
    return p;
  };
  for (const double leaning : {0.0, 0.1}) {  // like and unlike profiles
    const auto painted = [&](void (*mode)(RDView*, int32_t, uint32_t)) {
      return paintSolid({"", mode, true, true}, [&](RDElement* e) {
        rd_beginSweepProject(e, 1);
        addFace(e, foot), addFace(e, top(leaning));
        rd_endSweep(e);
      });
    };
    // Both modes paint the same solid, cut by the same view, so the lines that are seen can be
    // held against all lines that it has.
    const Picture seen = painted(rd_viewRasterHLine), all = painted(rd_viewWireframe);
    EXPECT_GT(seen.pixels.size() - seen.count(paperColour), 300u);
    EXPECT_EQ(strays(seen, all, false), 0) << leaning;
  }
}

TEST(Sweep, GivesBackWhatItTookFromItsCache) {
  MappedScene view(pictureSize, pictureSize);
  const RDMatSymb* const symbology = view.symbology(view.material({}));
  // Adds, paints, takes out of the view and deletes one textured sweep. It is painted because
  // drawing may take memory as well, and it leaves the view before it is deleted, so the view does
  // not refer to a deleted element. nextId - 1 is the id that it was just given.
  const auto round = [&] {
    RDElement* const e = view.element(symbology, [&](RDElement* open) {
      rd_beginSweepExtrude(open, &down.x, nullptr, 1, 1);
      addCircle(open, middle, tilted, across, 30, 40);
      rd_endSweep(open);
    });
    view.paint();
    rd_removeElementIDFromView(view.view, view.nextId - 1, nullptr);
    rd_deleteElement(e);
  };
  // The first rounds may set up buffers that are kept for later ones; they are run before
  // measuring.
  for (int i = 0; i < 5; ++i) round();
  // The bytes that malloc has handed out and not got back, as glibc counts them.
  const size_t before = mallinfo2().uordblks;
  for (int i = 0; i < 200; ++i) round();
  // 10000 bytes over 200 rounds are 50 a round, so even a small block left behind each time would
  // show.
  EXPECT_LT(mallinfo2().uordblks, before + 10000);
}

TEST(Sweep, IsLeftOutWhenItIsNone) {
  const double z[] = {0, 0, 10}, zero[] = {0, 0, 0}, odd[] = {0, NAN, 1}, centre[] = {10, 10, 0};
  // Each `begin` opens a sweep that cannot yield a solid. For the projection the reason is what
  // follows: it gets a single profile.
  const struct {
    const char* what;
    std::function<void(RDElement*)> begin;
  } cases[] = {
      {"no direction", [&](RDElement* e) { rd_beginSweepExtrude(e, nullptr, nullptr, 1, 1); }},
      {"odd direction", [&](RDElement* e) { rd_beginSweepExtrude(e, odd, nullptr, 1, 1); }},
      {"odd scale", [&](RDElement* e) { rd_beginSweepExtrude(e, z, zero, INFINITY, 1); }},
      {"one profile", [&](RDElement* e) { rd_beginSweepProject(e, 1); }},
      {"no axis", [&](RDElement* e) { rd_beginSweepRevolve(e, z, nullptr, centre, 1, 1, nullptr, 1, 1); }},
      {"zero axis", [&](RDElement* e) { rd_beginSweepRevolve(e, nullptr, nullptr, centre, 1, 1, zero, 1, 1); }},
      {"no centre", [&](RDElement* e) { rd_beginSweepRevolve(e, nullptr, nullptr, nullptr, 1, 1, z, 1, 1); }},
      {"radius 0", [&](RDElement* e) { rd_beginSweepRevolve(e, z, centre, centre, 1, 0, odd, 1, 1); }}};
  for (const auto& c : cases) {
    BoundView view;
    RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
    // Even a sweep with bad arguments counts as open. What is added until its end belongs to it
    // and must not appear as plain lines in the element.
    c.begin(e);
    rd_beginSweepProject(e, 0);  // does nothing now
    addLine(e, {{0, 0, 0}, {20, 0, 0}, {20, 20, 0}});
    EXPECT_FALSE(rd_endElement(e)) << c.what;
    // Opens a string within the sweep. The end of the sweep is then not accepted, and the element
    // cannot be ended either until the string is closed.
    rd_beginComplexString(e);
    rd_endSweep(e);
    EXPECT_FALSE(rd_endElement(e)) << c.what << ": the string is still open";
    // Now in the right order, inside first. Both are closed, and the element is left with no
    // geometry, which is why it still does not end with success.
    rd_endComplex(e), rd_endSweep(e);
    EXPECT_FALSE(e->geometry) << c.what;
    EXPECT_FALSE(rd_endElement(e)) << c.what;
  }
  // A null element must be passed over by all three calls.
  rd_beginSweepExtrude(nullptr, z, nullptr, 1, 1), rd_beginSweepProject(nullptr, 1), rd_endSweep(nullptr);
}

TEST(Sweep, TakesAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    // Makes 1 to 12 calls in any order, so sweeps and complexes are also ended unopened, opened
    // twice or left open.
    for (int i = in.below(12); i >= 0; --i) {
      // Twenty numbers are enough for each call below: the most are read by the shape, 6 points or
      // 18 numbers.
      const std::vector<double> n = in.numbers(20);
      // Null in one of three cases, else a pointer into `n`, which is good for this turn of the
      // loop only.
      const auto maybe = [&](size_t k) { return in.below(3) ? &n[k] : nullptr; };
      switch (in.below(9)) {
        case 0:
          rd_beginSweepExtrude(e, &n[0], maybe(3), n[6], in.below(2));
          break;
        case 1:
          rd_beginSweepProject(e, in.below(2));
          break;
        case 2:
          rd_beginSweepRevolve(e, maybe(0), maybe(3), &n[6], n[9], n[10], maybe(11), n[14], in.below(2));
          break;
        case 3:
          rd_endSweep(e);
          break;
        case 4:
          in.below(2) ? rd_beginComplexShape(e, uint32_t(in.below(3))) : rd_beginComplexString(e);
          break;
        case 5:
          rd_endComplex(e);
          break;
        case 6:
          rd_addShape(e, 2 + in.below(5), &n[0], 1);
          break;
        default:
          addAnyCurve(in, e);
      }
    }
    // Closes what may still be open, the complex before the sweep, since a sweep does not end
    // while a complex inside it is open.
    rd_endComplex(e), rd_endSweep(e);
  });
}

}  // namespace
