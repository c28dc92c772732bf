// Soft sides of lines, points and characters mix with what lies behind them, whichever the host assigns first.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <numbers>
#include <vector>

#include "tests/view/scene.h"

namespace {

// Builds a 64 by 48 view that looks straight along z, where a larger z lies nearer: p0 at -99 is
// the back and p3 at 99 the front. The value of display picks the way of painting: 0 is wireframe
// in a 3D frustum, 1 wireframe in a 2D frustum, 2 smooth shading.
struct Drawing : Scene {
  explicit Drawing(int display) {
    const double p0[] = {0, 0, -99}, p1[] = {64, 0, -99}, p2[] = {0, 48, -99}, p3[] = {0, 0, 99};
    display == 1 ? rd_defineFrustum2d(view, p0, p1, p2, p3) : rd_defineFrustum(view, p0, p1, p2, p3, 1);
    display == 2 ? rd_viewSmooth(view, 0, 0) : rd_viewWireframe(view, 0, 0);
  }
  // Whatever z is, the middle of the line falls on (31, 24), since 40 - z and 8 + z always average
  // 24. Two calls with different z therefore give lines that cross there at different depths. With
  // rise, the right end comes nearer by that amount.
  void line(uint32_t colour, int32_t width, double z, double rise = 0) {
    const double points[] = {4, 40 - z, z, 58, 8 + z, z + rise};
    element(rd_defineMatSymb(colour, colour, width, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, points); });
  }
  void area(uint32_t colour, double left, double z) {
    const double corners[] = {left, 2, z, 62, 2, z, 62, 46, z, left, 46, z};
    element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  }
  Picture whole() {
    rd_paintFrame(view, 9, nullptr, nullptr);
    return picture();
  }
};

// The same area and lines are painted in three orders: area first, area last, and area added after
// the lines were already shown. The first is the easy case and serves as the expected picture for
// the other two.
TEST(SoftSides, LieOverWhatComesLater) {
  for (int display = 0; display < 3; ++display)
    for (const double rise : {0.0, 4.0}) {
      // The 2D frustum is tried with level lines alone, which leaves five of the six combinations.
      if (display == 1 && rise != 0) continue;
      const auto lines = [&](Drawing& d) { d.line(red, 1, 6, rise), d.line(green, 5, 12, rise); };
      Drawing before(display), after(display), added(display);
      before.area(blue, 10, 0), lines(before);
      lines(after), after.area(blue, 10, 0);
      lines(added), added.whole(), added.area(blue, 10, 0);
      // The area joins a picture that already holds the lines, so it is painted by rd_paint and
      // rd_paintLast and not by whole(). Calling whole() here would start over and repeat the case
      // of after.
      rd_paint(added.view, 9, nullptr, nullptr, 0), rd_paintLast(added.view, 9, nullptr, nullptr);
      const Picture expected = before.whole();
      EXPECT_TRUE(samePicture(after.whole(), expected, 2)) << display << ' ' << rise;
      EXPECT_TRUE(samePicture(added.picture(), expected, 2)) << "added, " << display << ' ' << rise;
    }
}

TEST(SoftSides, LieOverOtherLinesBehind) {
  for (int display = 0; display < 3; ++display) {
    Drawing fromAfar(display), fromNear(display);
    // Green at z 9 is nearer than red at z 2, so this view gets its lines from back to front and
    // the other one from front to back. The soft rim of green must mix with red in both.
    fromAfar.line(red, 7, 2), fromAfar.line(green, 3, 9);
    fromNear.line(green, 3, 9), fromNear.line(red, 7, 2);
    EXPECT_TRUE(samePicture(fromNear.whole(), fromAfar.whole())) << display;
  }
}

// Neither edges that lie in the plane of a symbol far away, nor a crowd of lines change what it looks like.
TEST(SoftSides, LieAlikeWhateverElseThereIs) {
  enum Others { None, Solid, Crowd };
  constexpr int devices = 16;  // blend the rims of faces a little differently where no lines wait
  // Paints one symbol over a cable, together with the chosen others, and returns the picture. All
  // of the symbol and cable stays left of column 36, while the others start at x 44, so the left
  // part can be compared between calls.
  const auto paint = [](Others others) {
    Drawing drawing(0);
    rd_viewWireframe(drawing.view, 0, 1);
    const auto add = [&](int32_t width, auto geometry) {
      drawing.element(rd_defineMatSymb(red, blue, width, 0), geometry);
    };
    if (others == Solid)
      add(1, [](RDElement* e) {
        // The floor of the swept solid lies at z 0, the plane of the circle below, so edges and
        // symbol share a depth without touching on the screen.
        const double up[] = {0, 0, 20}, floor[] = {44, 5, 0, 60, 5, 0, 60, 20, 0, 44, 20, 0};
        rd_beginSweepExtrude(e, up, nullptr, 1, 1), rd_addShape(e, 4, floor, 1), rd_endSweep(e);
      });
    for (int i = 0; others == Crowd && i < 2500; ++i)
      add(1, [i](RDElement* e) {
        // The 2500 lines fall on 50 depths from 0 to 49, 50 lines to a depth, and all project onto
        // the same stretch right of the symbol.
        const double z = i % 50, line[] = {44, 5, z, 60, 20, z};
        rd_addLineStrip(e, 2, line);
      });
    add(2, [](RDElement* e) {
      // The line is centred on (16, 25) like the circle and reaches 8 across and 6 up from there,
      // which is just the radius of 10, so its ends lie on the rim. At z 1 it is slightly nearer
      // than the disc.
      const double line[] = {8, 19, 1, 24, 31, 1}, centre[] = {16, 25, 0}, normal[] = {0, 0, 1};
      rd_addLineStrip(e, 2, line), rd_addCircle(e, centre, normal, 10, 1);
    });
    const double cable[] = {2, 20, -5, 30, 28, -5};
    drawing.element(rd_defineMatSymb(green, 0, 9, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, cable); });
    const Picture whole = drawing.whole();
    // Only the left 36 columns are painted again, yet the whole picture is compared: the seam at
    // column 36 and the untouched rest must not change either.
    const double corner[] = {0, 0}, size[] = {36, 48};
    rd_paintFrame(drawing.view, 9, corner, size);
    EXPECT_TRUE(samePicture(drawing.picture(), whole, devices)) << "a part that is painted anew, " << others;
    return whole;
  };
  const Picture alone = paint(None);
  for (const Others others : {Solid, Crowd}) {
    const Picture all = paint(others);
    size_t different = 0;
    // The pixels lie in rows of 64, so i % 64 is the column. Columns from 36 on are left out,
    // because there the others themselves make the difference.
    for (size_t i = 0; i < all.pixels.size(); ++i) different += i % 64 < 36 && all.differsAt(i, alone, devices);
    EXPECT_EQ(different, 0) << others;
  }
}

TEST(SoftSides, OfThinLinesLetOthersThroughOnAnyGround) {
  enum Ground { Paper, Alpha, Viewlet, Area };
  const auto paint = [](Ground ground, int others) {
    Drawing window(0);
    RDView* const whole = window.view;
    if (ground == Alpha) rd_shareAlpha(whole, 1);
    if (ground == Viewlet) {
      // Swapping window.view makes the helpers below add their lines to the viewlet. It is centred
      // at (32, 24) and as large as the window, so its white paper replaces the whole ground.
      window.view = rd_createView();
      const double p0[] = {0, 0, -99}, p1[] = {64, 0, -99}, p2[] = {0, 48, -99}, p3[] = {0, 0, 99}, at[] = {32, 24, 0};
      const float paper[] = {1, 1, 1};
      rd_defineFrustum(window.view, p0, p1, p2, p3, 1), rd_viewWireframe(window.view, 0, 0);
      EXPECT_EQ(rd_attachViewlet(whole, window.view, at, 64, 48, nullptr, paper), 0);
    }
    // A white area at z -90 lies behind the deepest line end at -40, so the ground is a painted
    // face that looks like paper.
    if (ground == Area) window.area(0xFFFFFF, 0, -90);
    const auto line = [&](const std::array<double, 6>& points) {
      window.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, points.data()); });
    };
    // Each of the 11 pairs joins a line that sinks from z 40 to -40 with a level one at z 0. The
    // term y / 30 changes the slope, so the crossing moves from near the left end, for y 3, to
    // beyond the middle, for y 43.
    for (double y = 3; y < 45; y += 4) line({60, y, 40, 3, y + 2 + y / 30, -40}), line({2, y + 2, 0, 61, y + 1, 0});
    // These lines end at x -5 and y -7, outside the view that starts at 0. They add to the number
    // of lines but must leave no trace in the picture.
    for (int i = 0; i < others; ++i) line({-9, -9, 40, -5, -7, 3});
    // The outer view has to be back in place before whole(), which paints and reads window.view.
    window.view = whole;
    return window.whole();
  };
  const Picture expected = paint(Paper, 0);
  for (const int others : {0, 2500})
    for (const Ground ground : {Paper, Alpha, Viewlet, Area}) {
      if (ground == Alpha && rd_isContextAccelerated(nullptr)) continue;  // no device paints that
      EXPECT_TRUE(samePicture(paint(ground, others), expected, 2)) << ground << ' ' << others;
    }
}

// A marking over a street that climbs, of which the view shows a part.
TEST(SoftSides, LieOverWideLinesBehindAlsoOnASlope) {
  const std::array<Vec3d, 4> ways[] = {{{{-67, -19, -30}, {-39, 52, -11}, {34, -8, 2}, {59, 38, 24}}},
                                       {{{-70, 82, -30}, {-13, -36, -7}, {33, 62, 5}, {58, 5, 17}}}};
  for (const std::array<Vec3d, 4>& way : ways) {
    // Seen straight along z, a height does not move a point on the screen. The street that climbs
    // must therefore look like the level one, which is the simpler case for deciding what covers
    // what.
    Drawing level(2), climbing(2);
    for (Drawing* drawing : {&level, &climbing})
      for (const bool isMarking : {false, true}) {
        std::array<Vec3d, 4> line = way;
        // The marking lies 2 above its street at each point. For the first point, the level
        // drawing gets 0 and 2, the climbing one -30 and -28.
        for (Vec3d& p : line) p.z = (drawing == &level ? 0 : p.z) + 2 * isMarking;
        const uint32_t colour = isMarking ? 0xFFFFFF : blue;
        const double width = isMarking ? 1.2 : 10;
        drawing->element(rd_defineFullMatSymb(colour, colour, 0, 0, width, width, 0, nullptr, 0, 0),
                         [&](RDElement* e) { rd_addLineStrip(e, 4, &line[0].x); });
      }
    EXPECT_TRUE(samePicture(climbing.whole(), level.whole(), 2));
  }
}

// A turn of the points gives them another box.
TEST(SoftSides, CrossAlikeHoweverTheHostTurnsTheirLines) {
  constexpr double half = std::numbers::sqrt2 / 2;
  const double turn[] = {half, 0, half, 0, 0, 1, 0, 0, -half, 0, half, 0};
  // Gives the same lines on the screen in two ways: as plain points under a pushed transformation,
  // or as points already turned by the host.
  const auto show = [&](bool ownPoints) {
    Drawing drawing(0);
    if (!ownPoints) rd_defineTransClip(drawing.view, 1, 0, turn, 0, nullptr), rd_pushTransClip(drawing.view, 1);
    const auto line = [&](uint32_t colour, int32_t width, std::array<Vec3d, 3> way) {
      for (Vec3d& p : way)
        if (ownPoints) p = {half * (p.x + p.z), p.y, half * (p.z - p.x)};
      drawing.element(rd_defineMatSymb(colour, 0, width, 0), [&](RDElement* e) { rd_addLineStrip(e, 3, &way[0].x); });
    };
    line(red, 7, {{{5, 5, 0}, {45, 40, 0}, {45, 44, 40}}}), line(green, 3, {{{5, 40, 8}, {45, 5, 8}, {50, 4, 8}}});
    return drawing.whole();
  };
  EXPECT_TRUE(samePicture(show(false), show(true), 8));
}

// What comes later in the plane of a line still covers it.
TEST(SoftSides, KeepTheirOrderInAPlane) {
  for (int display = 0; display < 3; ++display) {
    Drawing covered(display), bare(display);
    // The blue area shares z 5 with the line and spans all of it, so no red may remain. The green
    // area follows at z 0, behind blue, and must not bring the line back out.
    covered.line(red, 3, 5), covered.area(blue, 1, 5), covered.area(green, 30, 0);
    bare.area(blue, 1, 5), bare.area(green, 30, 0);
    EXPECT_TRUE(samePicture(covered.whole(), bare.whole())) << display;
  }
}

// Also where something transparent elsewhere came between them.
TEST(SoftSides, LieOverWhatAnOrderedPlanPaintsLater) {
  Scene scene;
  // Here the frustum runs from z 99 to -99, so a smaller depth is nearer, the reverse of Drawing:
  // the green square at 7 lies over the red and blue one at 10. They overlap from x 30.4 to 40.5.
  const double p0[] = {0, 48, 99}, p1[] = {64, 48, 99}, p2[] = {0, 0, 99}, p3[] = {0, 48, -99};
  rd_defineFrustum2d(scene.view, p0, p1, p2, p3);
  rd_setDispListAttributes(scene.view, 1), rd_viewWireframe(scene.view, 0, 1);
  const auto square = [&](uint32_t line, uint32_t fill, double x, double y, double side, double depth) {
    RDElement* const e = rd_beginElement2d(scene.cache, scene.nextId++, nullptr, depth);
    const double corners[] = {x, y, x + side, y, x + side, y + side, x, y + side};
    rd_setElemMatSymb(e, rd_defineMatSymb(line, fill, 2, 0)), rd_addShape2d(e, 4, corners, 1);
    rd_endElement(e), rd_assignElementToView(scene.view, e, 0);
  };
  square(red, blue, 20.5, 8.4, 20, 10), square(green, 0xA0A0A0, 30.4, 16.3, 20, 7);
  square(red, halfRed, 2, 30, 10, 8);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture whole = scene.picture();
  // The region starts at column 16, while the transparent square ends at x 12. The first paint
  // thus includes it and this one does not, and the overlap of the other two must look the same.
  const double beside[] = {16, 0}, size[] = {48, 48};
  rd_paintFrame(scene.view, 9, beside, size);
  EXPECT_TRUE(samePicture(scene.picture(), whole, 2));
}

TEST(SoftSides, OfTextWaitFromStepToStep) {
  constexpr uint32_t withTheRest = 0x800;
  // The second character starts at x 32.5, so it reaches across the left border of the green area
  // at 36 and its sides have to mix with two colours.
  const double origin[] = {0, 0}, x[] = {20, 0, 0}, y[] = {0, -20, 0}, places[] = {9.5, 40.3, 5, 32.5, 40.3, 5};
  const RDGlyphRecord slope[] = {{0, 0, 0, 1, 0, 0, {}}, {1, 0, 0, 1, 0, 0, {}}, {0.4, 1, 0, 1, 0, 1, {}}};
  const uint16_t text[] = {'S', 'S'};
  rd_addGlyphToFont(1, text[0], origin, 3, slope, 1);
  Drawing drawing(0);
  // The flag is joined to the attributes already set, which would otherwise be lost.
  rd_setViewAttributes(drawing.view, rd_getViewAttributes(drawing.view) | withTheRest);
  drawing.element(rd_defineMatSymb(red, 0, 1, 0),
                  [&](RDElement* e) { rd_addTextString(e, 1, 2, 0, text, places, x, y, nullptr); });
  drawing.area(blue, 2, 0), drawing.area(green, 36, 1);
  const Picture whole = drawing.whole();
  int steps = 1;
  // The loop goes on as long as a step returns 100, and only the first step passes 1 to start
  // anew. Since steps begins at 1, it ends as the number of calls made.
  for (int first = 1; rd_timedPaint(drawing.view, 9, nullptr, nullptr, first, 0) == 100; first = 0) ++steps;
  rd_paintLast(drawing.view, 9, nullptr, nullptr);
  // Without at least one interruption the comparison below would say nothing about waiting from
  // step to step.
  EXPECT_GT(steps, 1);
  EXPECT_TRUE(samePicture(drawing.picture(), whole, 1));
}

}  // namespace
