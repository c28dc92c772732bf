/*
 * Builds regions from lines and curves and checks them against what is known of their shape:
 * areas, numbers of loops, leftovers, flags, or the parity of outlines around random points. For
 * the last of these, compare builds the region and sets Cover, which counts how often the region
 * lies over a point, beside Outlines, which follows the same contours on its own. The random tests
 * use fixed seeds, so a failure comes back with the same input.
 */
#include <gtest/gtest.h>

#include "tests/kernel/regions/outlines.h"
#include "tests/support/seeds.h"

namespace {

// Puts in one loop of its own, whose flag has to be pending before the contour is added. With
// closed false the points go in as an open polyline, and the side from the last to the first is
// missing.
void add(RegionTessellator& contours, const std::vector<Vec2f>& points, bool closed = true) {
  contours.pendingFlags = ContourRecord::NewLoop;
  const PointArray array(points.size(), points.data());
  closed ? contours.addClosedContour(array) : contours.addPolylineContours(1, array);
}

// The region covers once what an odd number of outlines encloses, and nothing else. Nearer to an outline than `blur`
// the tolerance decides, or the steps in which the test follows curves.
void compare(RegionTessellator& contours, std::mt19937& random, double blur) {
  const BuiltRegion region = buildRegion(contours);
  const Outlines outlines(contours.contours);
  const Cover cover(region);
  // The range reaches 1 beyond the square from 0 to 1000, so some points fall outside of it.
  std::uniform_real_distribution<double> anywhere(-1, 1001);
  for (int i = 0; i < 200; ++i) {
    const Vec2d p{anywhere(random), anywhere(random)};
    const Ring::Around expected = outlines.around(p);
    if (expected.nearest < blur) continue;
    // The parity compares as 0 or 1, so a point that is covered twice fails just like one that is
    // missed.
    ASSERT_EQ(cover.at(p), expected.odd) << p.x << ", " << p.y;
  }
}

TEST(Region, IsWhatAnOddNumberOfLinesEncloses) {
  forEachSeed(150, [](uint32_t seed) {
    std::mt19937 random(seed);
    RegionTessellator contours;
    contours.setPlane({});
    // Few places, so that corners and edges coincide; or many.
    const int places = seed % 2 ? 5 : 10000;
    // With 5 places the coordinates are 0, 200, 400, 600 and 800; with 10000 they are 0.1 apart.
    const auto place = [&] { return float(random() % uint32_t(places)) * (1000.0f / float(places)); };
    for (size_t loops = 1 + random() % 4; loops--;) {
      std::vector<Vec2f> points(3 + random() % 12);
      for (Vec2f& p : points) p = {place(), place()};
      add(contours, points);
    }
    compare(contours, random, 0.01);
  });
}

TEST(Region, KeepsCurves) {
  forEachSeed(50, [](uint32_t seed) {
    std::mt19937 random(seed);
    RegionTessellator contours;
    contours.setPlane({});
    for (size_t loops = 1 + random() % 3; loops--;) addRandomLoop(contours, random, 1000);
    // Ring follows a curve in 10 to 400 straight steps and so cuts its bends a little. That needs
    // a wider blur than the 0.01 that does for lines.
    compare(contours, random, 0.5);
  });
}

TEST(Region, OfCurvesThatTouch) {
  struct Piece {
    std::vector<Vec2f> points;
    bool newLoop = false;
    float weight = 1;  // of the middle point of three
  };
  struct Case {
    const char* what;
    std::vector<Piece> pieces;
  };
  // The number of points gives the degree: two make a line, three a conic with the weight in its
  // middle, four a cubic.
  const Case cases[] = {
      {"cuts that come to nothing",
       {{{{600, 600}, {300, 600}, {900, 600}}},
        {{{900, 600}, {300, 900}, {600, 300}}},
        {{{900, 600}, {600, 900}, {600, 900}, {300, 600}}, true}}},
      {"along a line and back",
       {{{{600, 850}, {350, 100}, {600, 100}}},
        {{{600, 100}, {1350, 850}, {1350, 850}, {850, 350}}},
        {{{850, 350}, {850, 350}, {100, 850}}}}},
      {"another way back between the same tangents",
       {{{{450, 900}, {900, 900}, {0, 0}}, false, 0.3f}, {{{0, 0}, {900, 900}, {450, 900}}, false, 1.3f}}},
      {"an end given twice", {{{{800, 0}, {800, 800}, {0, 0}, {0, 0}}}, {{{0, 0}, {400, 800}}}}},
      {"a loop of one point on a side", {{{{600, 600}, {600, 600}}}, {{{600, 0}, {300, 600}, {600, 900}}, true}}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    RegionTessellator contours;
    contours.setPlane({});
    for (const Piece& piece : c.pieces) {
      const size_t n = piece.points.size();
      const float weights[] = {1, piece.weight, 1};
      // Without the flag a piece goes on with the loop before it, so these cases depend on the
      // order of their pieces.
      contours.pendingFlags = piece.newLoop ? ContourRecord::NewLoop : 0;
      // Weights go along with three points only. A middle weight of 1 makes all three equal, which
      // is the plain parabola.
      contours.addPolylineContours(n - 1, PointArray(n, piece.points.data()), n == 3 ? weights : nullptr);
    }
    std::mt19937 random(1);
    compare(contours, random, 3);
  }
}

// Where an outline crosses its arc, lines may have to stand for that: they are as near to it as all else.
TEST(Region, OfAnArcLiesOnIt) {
  constexpr float radius = 1000;
  for (int i = 0; i < 100; ++i) {
    // The arcs open by twice this angle, from 0.6 to nearly 1 radian, so the crossing falls on
    // another place each time.
    const double half = 0.3 + 0.002 * i;
    const auto at = [](double r, double angle) {
      return Vec2f{float(r * std::sin(angle)), float(-r * std::cos(angle))};
    };
    // A circular arc as a rational quadratic: its middle control point is where the tangents at
    // both ends meet, at radius / cos(half), and its weight is cos(half). For half = 0.3 that is a
    // distance of about 1046.8 and a weight of about 0.955.
    const std::vector<Vec2f> arc = {at(radius, 0), at(radius / std::cos(half), half), at(radius, 2 * half)};
    // The radius to the end, turned by a right angle, is the tangent there. The way back first
    // follows it for a tenth of the radius, so it leaves the arc without a corner.
    const Vec2f end = arc[2], along{-end.y, end.x};
    const std::vector<Vec2f> back = {end, {end.x + along.x * 0.1f, end.y + along.y * 0.1f}, {-20, -1020}, arc[0]};
    const float weights[] = {1, float(std::cos(half)), 1};
    RegionTessellator contours;
    contours.addPolylineContours(2, PointArray(arc.size(), arc.data()), weights);
    contours.addPolylineContours(1, PointArray(back.size(), back.data()));
    const BuiltRegion region = buildRegion(contours);
    for (const CurvePiece& piece : region.pieces) {
      if (!(piece.word & CurvePiece::Straight)) continue;
      for (size_t k = size_t(piece.firstPoint) + 1; k < size_t(piece.firstPoint) + piece.count(); ++k) {
        const Vec3f a = region.points[k - 1], b = region.points[k];
        const bool onArc = std::abs(length(a) - radius) < 0.01f && std::abs(length(b) - radius) < 0.01f;
        // The middle of a chord of length c lies about c * c / 8000 inside this circle, so a
        // tolerance of 0.01 allows chords of about 9. Lines of 50 and more are passed over: the
        // way back may also have both ends on the circle, with its middle far inside.
        if (onArc && length(b - a) < radius / 20) { EXPECT_NEAR(length((a + b) * 0.5f), radius, 0.01) << i; }
      }
    }
  }
}

// The sides between the control points all lie on lines through the origin, so the polygon they
// form has an area of 0. The curve with its closing line still has a net area of 250, so a test
// for emptiness must not rest on the control points.
TEST(Region, IsThereThoughItsControlPointsEncloseNothing) {
  RegionTessellator contours;
  const std::vector<Vec2f> side = {{0, 0}, {10, 0}}, curve = {{10, 0}, {30, 0}, {0, 0}, {20, -50}};
  contours.addPolylineContours(1, PointArray(side.size(), side.data()));
  contours.addPolylineContours(3, PointArray(curve.size(), curve.data()));
  EXPECT_FALSE(buildRegion(contours).empty());
}

// Sums signed areas, so a clockwise triangle would take away from the result. The parts beside
// curves are not triangles and are not counted.
double area(const BuiltRegion& region) {
  double sum = 0;
  for (size_t i = 0; i < region.triangles.size(); i += 3) {
    const Vec3f a = region.points[region.triangles[i]], b = region.points[region.triangles[i + 1]],
                c = region.points[region.triangles[i + 2]];
    sum += cross(Vec2d{b.x - a.x, b.y - a.y}, Vec2d{c.x - a.x, c.y - a.y}) / 2;
  }
  return sum;
}

TEST(Region, OutlinesThatCrossOrNest) {
  using Square = std::array<float, 3>;  // the lower left corner and the size; below 0 clockwise
  const auto square = [](Square s) -> std::vector<Vec2f> {
    const float x = s[0], y = s[1], a = std::abs(s[2]);
    // A negative size walks the same four corners the other way round.
    if (s[2] < 0) return {{x, y}, {x, y + a}, {x + a, y + a}, {x + a, y}};
    return {{x, y}, {x + a, y}, {x + a, y + a}, {x, y + a}};
  };
  struct Case {
    const char* what;
    std::vector<Square> squares;
    // Areas by parity and with unite. Two squares of 4 that share a 2 by 2 corner give 16 + 16 - 2
    // * 4 = 24 by parity, where the shared part drops out, and 32 - 4 = 28 united.
    double odd, united;
    size_t regions, holes, leftovers;  // united
  };
  // Under unite, directions matter where outlines cross: the same overlap is kept if both run
  // alike and drops out if they run against each other. A square wholly inside another is a hole
  // in either direction.
  const Case cases[] = {
      {"one", {{0, 0, 9}}, 81, 81, 1, 0, 0},
      {"one inside the other", {{0, 0, 9}, {2, 2, 3}}, 72, 72, 1, 1, 0},
      {"the same, the other way round", {{0, 0, -9}, {2, 2, -3}}, 72, 72, 1, 1, 0},
      {"an island in the hole", {{4, 4, 1}, {0, 0, 9}, {2, 2, -5}}, 57, 57, 2, 1, 0},
      {"crossing", {{0, 0, 4}, {2, 2, 4}}, 24, 28, 1, 0, 0},
      {"crossing against each other", {{0, 0, 4}, {2, 2, -4}}, 24, 24, 2, 0, 0},
      {"a crossing pair in a hole", {{0, 0, 20}, {1, 1, 15}, {3, 3, 4}, {5, 5, 4}}, 199, 203, 2, 1, 0},
      {"a hole in a crossing pair", {{0, 0, 9}, {8, 0, 9}, {2, 2, 3}}, 135, 144, 1, 1, 0},
      {"side by side", {{0, 0, 4}, {4, 0, 4}}, 32, 32, 1, 0, 0},
      {"the same twice", {{0, 0, 4}, {0, 0, 4}}, 0, 16, 1, 0, 0},
      {"the same, forth and back", {{0, 0, 4}, {0, 0, -4}}, 0, 0, 0, 0, 0},
  };
  for (const Case& c : cases)
    for (const bool unite : {false, true}) {
      RegionTessellator contours;
      for (const Square& s : c.squares) add(contours, square(s));
      const BuiltRegion region = buildRegion(contours, {.unite = unite});
      // The sign is dropped, so this compares the size of the region and not which way its
      // triangles run.
      EXPECT_NEAR(std::abs(area(region)), unite ? c.united : c.odd, 1e-4) << c.what;
      // The numbers of loops and leftovers in the table hold for unite only, so parity is checked
      // by area alone.
      if (!unite) continue;
      const auto loops = [&](uint32_t bit) {
        return size_t(std::ranges::count_if(region.pieces, [bit](const CurvePiece& p) { return p.word & bit; }));
      };
      EXPECT_EQ(loops(CurvePiece::NewRegion), c.regions) << c.what;
      EXPECT_EQ(loops(CurvePiece::FurtherLoop), c.holes) << c.what;
      EXPECT_EQ(region.leftovers.size(), c.leftovers) << c.what;
    }
}

TEST(Region, GapsAreClosedAndTheRestIsLeft) {
  RegionTessellator contours;
  add(contours, {{0, 0}, {9, 0}, {9, 9}, {0, 9}}, false);
  add(contours, {{9, 4}, {12, 4}, {14, 6}}, false);  // goes on outside
  const BuiltRegion region = buildRegion(contours);
  // The open square is closed to 81. The second line starts on its side at (9, 4) and is closed to
  // a triangle outside, with base 3 and height 2, which adds 3.
  EXPECT_NEAR(area(region), 81 + 3, 1e-4);
  ASSERT_EQ(region.pieces.size(), 2u);
  EXPECT_EQ(region.pieces[0].count(), 6u) << "its corners, the one that touches it, and the first again";
  EXPECT_TRUE(region.leftovers.empty());

  RegionTessellator line;
  add(line, {{0, 0}, {9, 0}, {9, 9}}, false);
  add(line, {{20, 0}, {29, 5}}, false);
  const BuiltRegion triangle = buildRegion(line);
  // The first line closes to half of a 9 by 9 square. The second has just two points, encloses
  // nothing and has to come back as a leftover.
  EXPECT_NEAR(area(triangle), 40.5, 1e-4);
  ASSERT_EQ(triangle.leftovers.size(), 1u);
  EXPECT_EQ(triangle.leftovers[0].points.size(), 2u);
}

// As a wall is at its doors, however its corners were rounded.
TEST(Region, IsOpenWhereAHoleTouchesItsBorder) {
  std::mt19937 random(1);
  const auto any = [&](double low, double high) { return std::uniform_real_distribution(low, high)(random); };
  int closed = 0;
  for (int i = 0; i < 1000; ++i) {
    // Even rounds have level walls, odd ones sloping. The hole ends below 3.4 and the wall is at
    // least 5 wide, so the hole stays between the wall's ends.
    const double width = any(5, 9), slope = i % 2 * any(0.05, 0.4), left = any(0.5, 2), right = left + any(0.6, 1.4);
    RegionTessellator wall;
    const auto addLoop = [&](double from, double to, double height) {
      const auto at = [&](double x, double y) { return Vec2f{float(x), float(y + slope * x)}; };
      add(wall, {at(from, 0), at(to, 0), at(to, height), at(from, height)});
    };
    // Both loops have their lower side on the same line, up to rounding. There the hole must open
    // the border instead of staying a loop of its own.
    addLoop(0, width, 3), addLoop(left, right, 2);
    closed += std::ranges::any_of(buildRegion(wall).pieces,
                                  [](const CurvePiece& p) { return p.word & CurvePiece::FurtherLoop; });
  }
  EXPECT_EQ(closed, 0);
}

TEST(Region, TellsWhichSidesOfTrianglesAreOutlines) {
  // Two squares that touch, and a hole that touches both sides of one: each edge is the side of one triangle.
  RegionTessellator contours;
  add(contours, {{0, 0}, {8, 0}, {8, 8}, {0, 8}});
  add(contours, {{8, 8}, {12, 8}, {12, 12}, {8, 12}});
  add(contours, {{0, 4}, {4, 2}, {8, 4}, {4, 6}});
  const BuiltRegion region = buildRegion(contours);
  int sides = 0;
  double length = 0;
  // Bit k of a triangle's outline entry stands for the side from corner k to the next. For i = 5
  // that is bit 2 of triangle 1, and its side runs from index 5 back to index 3.
  for (size_t i = 0; i < region.triangles.size(); ++i)
    if (region.outline[i / 3] >> i % 3 & 1) {
      const Vec3f a = region.points[region.triangles[i]], b = region.points[region.triangles[i / 3 * 3 + (i + 1) % 3]];
      ++sides, length += ::length(b - a);
    }
  // The hole touches the first square at (0, 4) and (8, 4) and halves two of its sides, which
  // makes 6. With 4 of the second square and 4 of the hole that is 14. An edge marked in two
  // triangles would count twice.
  EXPECT_EQ(sides, 14);
  EXPECT_NEAR(length, 32 + 16 + 4 * std::sqrt(20.0), 1e-3);
}

TEST(Region, StaircasesAreSmoothed) {
  RegionTessellator contours;
  std::vector<Vec2f> stairs;
  // The division i / 2 drops the rest, so the stairs rise by 1 for every 2 to the right, and 62
  // points go in with the two upper corners.
  for (int i = 0; i < 30; ++i)
    stairs.push_back({float(i), float(i / 2)}), stairs.push_back({float(i + 1), float(i / 2)});
  stairs.push_back({30, 40}), stairs.push_back({0, 40});
  add(contours, stairs);
  const BuiltRegion region = buildRegion(contours, {.smoothing = 2});
  ASSERT_EQ(region.pieces.size(), 1u);
  EXPECT_LT(region.pieces[0].count(), 12u);
  // A straight slope in place of the stairs leaves 1200 - 225 = 975.
  EXPECT_NEAR(area(region), 30 * 40 - 30 * 15 / 2, 20);

  RegionTessellator square;
  add(square, {{0, 0}, {5, 0}, {5, 5}, {0, 5}});
  EXPECT_NEAR(area(buildRegion(square, {.smoothing = 2})), 25, 1e-5) << "long sides stay";
}

TEST(Region, IsTheSameFarFromTheOrigin) {
  const auto build = [](float x, float y) {
    RegionTessellator contours;
    // The third side crosses the first at x = 100 + 800 * 200 / 900, about 277.8, so a computed
    // crossing is part of the comparison and not just the given corners.
    add(contours, {{x, y}, {x + 900, y}, {x + 900, y + 700}, {x + 100, y - 200}});
    const std::vector<Vec2f> arc = {{x + 400, y + 100}, {x + 600, y + 100}, {x + 600, y + 300}};
    contours.pendingFlags = ContourRecord::NewLoop;
    contours.addPolylineContours(2, PointArray(3, arc.data()));
    return buildRegion(contours);
  };
  const BuiltRegion near = build(0, 0), far = build(1e6, -1e6);
  EXPECT_NEAR(area(near), area(far), 20) << "floats resolve a sixteenth there";
  ASSERT_EQ(near.pieces.size(), far.pieces.size());
  // The flags have to agree piece by piece: where the outline lies may change its numbers a
  // little, but not how it is divided.
  for (size_t i = 0; i < near.pieces.size(); ++i) EXPECT_EQ(near.pieces[i].word, far.pieces[i].word);
}

// Where floats are as coarse as the outlines, edges that were moved onto points pass others. That has an end.
TEST(Region, IsThereHoweverCloseItsLinesAre) {
  std::mt19937 random(1);
  for (int i = 0; i < 100; ++i) {
    std::vector<Vec2f> points(30);
    // Near 2,000,000 neighbouring floats are exactly 1/8 apart, so x has no value between two
    // places. The 30 points share 15 by 15 places, and a crossing between them can only be rounded
    // onto such a column.
    for (Vec2f& p : points) p = {2e6f + float(random() % 15) / 8, float(random() % 15) / 8};
    RegionTessellator contours;
    add(contours, points);
    EXPECT_FALSE(buildRegion(contours).isTangled) << i;
  }
}

// A country on both sides of a river: what one covers, the other leaves.
TEST(Region, NeighboursLeaveNoGap) {
  forEachSeed(20, [](uint32_t seed) {
    std::mt19937 random(seed);
    const auto place = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
    std::vector<Vec2f> river = {{0, 500}};
    // Ten points in a chain of degree 3 are three cubics, from x = 0 to x = 999.
    for (int i = 1; i < 10; ++i) river.push_back({float(i) * 111, place(300, 700)});
    RegionTessellator banks[2];
    for (const bool upper : {false, true}) {
      const float edge = upper ? 1000 : 0;
      const std::vector<Vec2f> shore = {river.back(), {river.back().x, edge}, {0, edge}, river.front()};
      banks[upper].setPlane({});
      // Both banks get the very same river points, and the shore then leads along the lower or
      // upper edge back to the start.
      banks[upper].addPolylineContours(3, PointArray(river.size(), river.data()));
      banks[upper].addPolylineContours(1, PointArray(shore.size(), shore.data()));
    }
    // Cover keeps a reference to its region, so both regions need names and have to outlive the
    // covers.
    const BuiltRegion lower = buildRegion(banks[0]), upper = buildRegion(banks[1]);
    const Cover below(lower), above(upper);
    for (int i = 0; i < 2000; ++i) {
      const Vec2d p{place(1, 998), place(290, 710)};
      // No blur here: even right beside the river one bank must cover the point and the other not.
      // A sum of 0 is a gap, 2 an overlap.
      ASSERT_EQ(below.at(p) + above.at(p), 1) << p.x << ", " << p.y;
    }
  });
}

// Curves in each other's way everywhere are taken for lines, and lines that cross a million times enclose nothing.
TEST(Region, IsGivenUpWhereOutlinesCrossTooOften) {
  std::mt19937 random(1);
  // One chain in which each piece starts at the end of the one before, hence degree * pieces + 1
  // points.
  const auto outline = [&](size_t degree, size_t pieces) {
    std::vector<Vec2f> points(degree * pieces + 1);
    for (Vec2f& p : points) p = {float(random() % 100000) * 0.01f, float(random() % 100000) * 0.01f};
    RegionTessellator contours;
    contours.setPlane({});
    contours.addPolylineContours(degree, PointArray(points.size(), points.data()));
    return buildRegion(contours);
  };
  // 4000 lines make about 8 million pairs, enough for more than a million crossings at random
  // places.
  EXPECT_TRUE(outline(1, 4000).empty());
  const BuiltRegion tangled = outline(3, 300);
  EXPECT_FALSE(tangled.empty());
  EXPECT_TRUE(std::ranges::all_of(tangled.pieces, [](const CurvePiece& p) { return p.word & CurvePiece::Straight; }));
  const BuiltRegion few = outline(3, 20);
  // With 20 cubics at least one piece must still be a curve, so the change to lines is not made
  // for every tangle.
  EXPECT_FALSE(std::ranges::all_of(few.pieces, [](const CurvePiece& p) { return p.word & CurvePiece::Straight; }));

  // Of very many pieces a sample decides: 70,000 that overlap the next ones do not cross too often, but those that lie
  // over thousands of others do.
  for (const float side : {1.1f, 60.0f}) {
    RegionTessellator boxes;
    boxes.setPlane({});
    for (int i = 0; i < 270 * 270; ++i) {
      // With side 1.1 a box is 0.9 high: it overlaps its neighbours in the row by 0.1 and leaves
      // 0.1 between rows. With side 60 it overlaps up to 119 * 119 - 1 others.
      const float x = float(i % 270), y = float(i / 270), top = y + side - 0.2f;
      add(boxes, {{x, y}, {x + side, y}, {x + side, top}, {x, top}});
    }
    const BuiltRegion all = buildRegion(boxes, {.unite = true, .triangles = false});
    EXPECT_EQ(all.empty(), side > 2);
  }
}

// However many there are: where they cross is one point.
TEST(Region, OfRaysThroughOnePlace) {
  RegionTessellator rays;
  rays.setPlane({});
  constexpr int count = 400;
  const auto end = [](double i, float radius) {
    const double angle = i * M_PI / count;
    return Vec2f{radius * float(std::cos(angle)), radius * float(std::sin(angle))};
  };
  // Each loop goes through the centre twice and makes two thin wedges opposite each other, half a
  // step wide. The next half step stays free, so all wedges together cover half of the disc.
  for (int i = 0; i < count; ++i) add(rays, {end(i, 500), end(i, -500), end(i + 0.5, -500), end(i + 0.5, 500)});
  EXPECT_NEAR(area(buildRegion(rays)), M_PI / 2 * 500 * 500, 100);
}

}  // namespace
