#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <vector>

#include "rendara/displaylist.h"
#include "tests/display/definition.h"
#include "tests/view/scene.h"

namespace {

constexpr double unturned[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

TEST(FilledClip, ShowsElementsInsideItsShape) {
  Scene scene;
  rd_defineTransClipFill(scene.view, 1, 0, unturned, 0, scene.makeSquare(green, 10, 10, 10));
  rd_defineTransClipFill(scene.view, 2, 0, unturned, 0, scene.makeSquare(green, 100, 100, 10));
  ASSERT_EQ(rd_pushTransClip(scene.view, 1), 1);
  scene.square(red, 0, 0, 40);
  rd_popTransClip(scene.view);
  ASSERT_EQ(rd_pushTransClip(scene.view, 2), 1);
  scene.square(green, 0, 0, 64);
  rd_popTransClip(scene.view);
  scene.square(blue, 30, 30, 10);
  for (const uint32_t flags : {9u, 2u}) {
    rd_paint(scene.view, flags, nullptr, nullptr, 1);
    const Picture picture = scene.picture();
    EXPECT_EQ(picture.at(15, 15), seenRed);
    EXPECT_EQ(picture.at(5, 5), seenWhite);
    EXPECT_EQ(picture.at(25, 15), seenWhite);
    EXPECT_EQ(picture.at(35, 35), seenBlue) << "the clip has ended";
    EXPECT_EQ(picture.count(seenGreen), 0u) << "a shape outside the view leaves nothing";
  }
}

TEST(FilledClip, HoldsForImmediateDrawing) {
  void (*const pops[])(RDView*) = {rd_popTransClip, rd_popAll, [](RDView* v) { rd_defineRootTransform(v, nullptr); }};
  for (const auto pop : pops) {
    Scene scene;
    RDElement* const shape = scene.makeSquare(green, 10, 10, 10);
    RDElement* const wide = scene.makeSquare(red, 0, 0, 40);
    ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
    rdi_pushTransClipFill(scene.view, 0, unturned, 0, shape);
    rdi_displayElement(scene.view, wide);
    pop(scene.view);
    rdi_displayElement(scene.view, scene.makeSquare(blue, 30, 30, 10));
    rdi_endPaint(scene.view);
    const Picture picture = scene.picture();
    EXPECT_EQ(picture.at(15, 15), seenRed);
    EXPECT_EQ(picture.at(5, 5), seenWhite);
    EXPECT_EQ(picture.at(35, 35), seenBlue);
    // The next paint knows nothing of it.
    scene.square(red, 40, 5);
    EXPECT_EQ(scene.paint().at(45, 10), seenRed);
  }
}

// Wide lines are painted by pairs of rows, which must not begin before the picture.
TEST(FilledClip, HidesWideEdgesWhenItLiesBesideTheView) {
  Scene scene;
  const double eye[] = {29, 20, -44}, ahead[] = {0.1, 0.3, 1}, up[] = {0, -1, 0};
  rd_defineCamera(scene.view, eye, ahead, up, -32, 32, -24, 24, 5, 1000, 40, 0);
  rd_viewRasterHLine(scene.view, 0, 96);
  RDElement* const disc = rd_beginElement2d(scene.cache, 1, nullptr, 19.0757);
  const double middle[] = {25, 21.3941, 5}, turn[] = {0, -1, 0, -0.25};
  rd_addEllipseQ(disc, middle, turn, 45, 55, 0);
  rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1);
  rdi_pushTransClipFill(scene.view, 0, nullptr, 47.3928, disc);
  rd_setEdgeStyle(scene.view, 0, 8, 0, nullptr, 0);
  RDElement* const vase = rd_beginElement(scene.cache, 2, nullptr);
  const double x[] = {0.25, 0.5, -1}, y[] = {-0.5, 0.5, -0.5}, foot[] = {65, 17.5168, 50};
  const double poles[] = {12.2451, 30, 35, 60, 30, 34.2538, 15, 0, 20.7424, 50, 35, 10, 55, 35, 55};
  rd_beginSweepRevolve(vase, x, y, foot, 26.719, 68.075, 0, -0.25, 1);
  rd_addBSpline(vase, 6, 1, 5, 0, poles, 0, 1, nullptr);
  rd_endSweep(vase);
  rd_endElement(vase);
  rdi_displayElement(scene.view, vase);
  rdi_endPaint(scene.view);
  EXPECT_EQ(scene.picture().count(seenWhite), 64u * 48u);
}

// They wait for the faces that come after them, whenever the host stops the paint.
TEST(FilledClip, KeepsItsLinesWhenAPaintIsStopped) {
  Scene scene;
  look(scene.view, 0);
  rd_viewRasterHLine(scene.view, 0, 1);
  rd_defineTransClipFill(scene.view, 1, 0, nullptr, 0, scene.makeSquare(red, 10, 8, 30));
  rd_pushTransClip(scene.view, 1);
  scene.element(rd_defineMatSymb(blue, 0, 1, 0), [](RDElement* e) {
    const double ends[] = {0, 5, 5, 60, 40, 5};
    rd_addLineStrip(e, 2, ends);
  });
  scene.square(green, 5, 5, 40);
  rd_popTransClip(scene.view);
  const double ends[] = {60, 5, 8, 0, 40, 8};
  scene.element(rd_defineMatSymb(red, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture once = scene.picture();
  int32_t status = rd_timedPaint(scene.view, 9, nullptr, nullptr, 1, 0);
  EXPECT_EQ(status, 100);
  while (status == 100) status = rd_timedPaint(scene.view, 9, nullptr, nullptr, 0, 0);
  EXPECT_TRUE(samePicture(scene.picture(), once, 0));
}

// What shows through a filled clip is what clicks find, whatever fills the clip.
TEST(FilledClip, IsCutOutForClicks) {
  const double origin[] = {0, 0}, x[] = {20, 0, 0}, y[] = {0, 20, 0}, place[] = {20, 10, 0};
  const double bottom[] = {30, 20, 0}, top[] = {30, 20, 5}, a[] = {1, 0, 0}, b[] = {0, 1, 0};
  RDGlyphRecord frame[4] = {};
  for (int i = 0; i < 4; ++i) frame[i].x = i == 1 || i == 2, frame[i].y = i > 1, frame[i].weight = 1;
  frame[3].flags = 1;
  rd_addGlyphToFont(77, 1, origin, 4, frame, 1);
  const struct {
    const char* name;
    std::function<void(RDElement*)> add;
  } shapes[] = {{"a character",
                 [&](RDElement* e) {
                   const uint16_t code = 1;
                   const uint8_t flags = 0;
                   rd_addTextString(e, 77, 1, 0, &code, place, x, y, &flags);
                 }},
                {"a cone", [&](RDElement* e) { rd_addCone(e, a, b, bottom, top, 10, 10, 1); }},
                {"a ring", [&](RDElement* e) {
                   rd_beginComplexShape(e, 1);
                   for (const double r : {10, 5}) {
                     const double corners[] = {30 - r, 20 - r, 0, 30 + r, 20 - r, 0,
                                               30 + r, 20 + r, 0, 30 - r, 20 + r, 0};
                     rd_addShape(e, 4, corners, 1);
                   }
                   rd_endComplex(e);
                 }}};
  enum { Wireframe, Smooth, Perspective };
  for (const int view : {Wireframe, Smooth, Perspective})
    for (const auto& shape : shapes) {
      Scene scene;
      if (view != Wireframe) rd_viewSmooth(scene.view, 0, 32);
      if (view == Perspective) look(scene.view, 0, 0, 0.3);
      RDElement* const boundary = rd_beginElement(scene.cache, 900, nullptr);
      shape.add(boundary);
      rd_endElement(boundary);
      rd_defineTransClipFill(scene.view, 1, 0, unturned, 0, boundary);
      rd_pushTransClip(scene.view, 1);
      scene.square(red, 5, 5, 40);
      rd_popTransClip(scene.view);
      const Picture picture = scene.paint();
      EXPECT_GT(picture.count(seenRed), 200u) << shape.name;
      for (int v = 4; v < 44; v += 3)
        for (int u = 4; u < 60; u += 3) {
          const auto isSeen = [&](int du, int dv) { return picture.at(u + du, v + dv) == seenRed; };
          const int around = isSeen(-3, -3) + isSeen(3, -3) + isSeen(-3, 3) + isSeen(3, 3) + isSeen(0, 0);
          if (around % 5) continue;  // near the border
          const double at[] = {u + 0.5, v + 0.5};
          rd_bookmark(scene.view, 0, 0);
          EXPECT_EQ(rd_locate(scene.view, at, 0.1, 0, nullptr, nullptr) != 0, around == 5)
              << shape.name << ", view " << view << ", " << u << ' ' << v;
          rd_bookmark(scene.view, 0, 1);
        }
    }
}

// What the last click found out of a clip holds only while the clip looks the same.
TEST(FilledClip, IsCutOutAnewWhenItHasChanged) {
  Scene scene;
  const auto define = [&](double x) {
    rd_defineTransClipFill(scene.view, 1, 0, unturned, 0, scene.makeSquare(green, x, 19, 10));
  };
  const auto isFound = [&](double x) {
    const double at[] = {x, 24};
    rd_bookmark(scene.view, 0, 0);
    const bool found = rd_locate(scene.view, at, 0.1, 0, nullptr, nullptr);
    rd_bookmark(scene.view, 0, 1);
    return found;
  };
  define(10);
  rd_pushTransClip(scene.view, 1);
  scene.square(red, 0, 0, 60);
  scene.paint();
  EXPECT_TRUE(isFound(15) && !isFound(35));
  define(30);
  EXPECT_TRUE(!isFound(15) && isFound(35));
  look(scene.view, 20);
  EXPECT_TRUE(isFound(15) && !isFound(35));
}

// A clip changes nothing of a line but what it cuts off: neither the places of its dashes nor its soft or sharp sides.
TEST(Clips, LeaveTheRestOfALineAsItWas) {
  const float dashes[] = {14, 8};
  rd_defineLineDashLengths(71, 1, dashes);
  rd_defineLineFinishes(72, 4, 4, 2);
  const Definition gap{{{-1, 0, 0, -30}}, {{1, 0, 0, 50}}};
  constexpr uint32_t dashed = 0xFFFFF0F0;
  const std::vector<double> across{5, 8, 0, 190, 100, 0}, bent{5, 8, 0, 120, 20, 0, 190, 100, 0},
      closed{10, 10, 0, 180, 15, 0, 170, 100, 0, 20, 90, 0, 10, 10, 0}, level{20.3, 50.4, 0, 190, 50.4, 0};
  const struct {
    const char* name;
    const RDMatSymb* look;
    const std::vector<double>& points;
    bool hasBow = false;  // before them
  } lines[] = {{"dashed", rd_defineMatSymb(red, red, 5, dashed), across},
               {"dashed, bent", rd_defineMatSymb(red, red, 5, dashed), bent},
               {"dashed, closed", rd_defineMatSymb(red, red, 9, dashed), closed},
               {"dash lengths", rd_defineMatSymbExt(red, red, 6, 0, 0, 0, 0, 71, 0), across},
               {"finishes", rd_defineMatSymbExt(red, red, 6, 0, 0, 0, 0, 72, 0), bent},
               {"a width in units", rd_defineMatSymbExt(red, red, 0, 0, 7, 7, 0, 0, 0), closed},
               {"level", rd_defineMatSymb(red, red, 1, 0), level},
               {"level, dashed", rd_defineMatSymb(red, red, 1, dashed), level},
               {"level, wide and dashed", rd_defineMatSymb(red, red, 4, dashed), level},
               {"level behind a bow", rd_defineMatSymb(red, red, 1, 0), level, true}};
  for (const auto& line : lines) {
    Picture seen[2];
    for (const bool clipped : {false, true}) {
      Scene scene(200, 110);
      rd_defineTransClip(scene.view, 1, 0, unturned, 0, gap.host());
      if (clipped) rd_pushTransClip(scene.view, 1);
      scene.element(line.look, [&](RDElement* e) {
        const double centre[] = {20.3, 70.4, 0}, x[] = {-1, 0, 0}, y[] = {0, -1, 0};
        if (line.hasBow) rd_beginComplexString(e), rd_addArc(e, centre, x, y, 20, 20, 0, M_PI / 2);
        rd_addLineStrip(e, int32_t(line.points.size() / 3), line.points.data());
        if (line.hasBow) rd_endComplex(e);
      });
      seen[clipped] = scene.paint();
    }
    size_t different = 0;
    for (int y = 0; y < 110; ++y)
      for (int x = 62; x < 200; ++x)
        for (int shift = 0; shift < 24; shift += 8)
          different += std::abs(int(seen[0].at(x, y) >> shift & 255) - int(seen[1].at(x, y) >> shift & 255)) > 40;
    EXPECT_LE(different, 12u) << line.name;
  }
}

// In wireframe display an element can show its areas as outlines alone. What a clip leaves of them has one, too.
TEST(Clips, CutOutlinesWithoutTheirFill) {
  const Definition right{{{1, 0, 0, 30}}};
  for (const bool complex : {false, true}) {
    Scene scene;
    rd_defineTransClip(scene.view, 1, 0, unturned, 0, right.host());
    rd_pushTransClip(scene.view, 1);
    scene.element(rd_defineMatSymb(red, blue, 1, 0), [&](RDElement* e) {
      const double corners[] = {10, 10, 0, 50, 10, 0, 50, 40, 0, 10, 40, 0};
      if (complex) rd_beginComplexShape(e, 1);
      rd_addShape(e, 4, corners, 1);
      if (complex) rd_endComplex(e);
      rd_setElemWireMode(e, 1, 0);
    });
    const Picture picture = scene.paint();
    const auto isRed = [&](int x, int y, int dx, int dy) {
      return picture.at(x, y) == seenRed || picture.at(x - dx, y - dy) == seenRed;
    };
    EXPECT_TRUE(isRed(40, 10, 0, 1) && isRed(40, 40, 0, 1) && isRed(50, 25, 1, 0)) << complex;
    EXPECT_TRUE(isRed(30, 25, 1, 0)) << "along the cut";
    EXPECT_EQ(picture.at(40, 25), seenWhite);
    EXPECT_EQ(picture.at(20, 10), seenWhite);
  }
}

TEST(Clips, CutEdgesThatHaveColoursOfTheirOwn) {
  const double points[] = {5, 5, 0, 55, 5, 0, 55, 40, 0, 5, 40, 0};
  const int32_t corners[] = {1, 2, 3, 4};
  const float colours[] = {1, 0, 0, 1, 0, 0, 0, 1, 0, 0, 1, 0};
  std::vector<char> buffer(sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane));
  auto* const half = reinterpret_cast<ClipDefinitionPiece*>(buffer.data());
  half->count = 1, half->planes[0] = {{-1, 0, 0}, -30, 0};
  for (const bool filled : {false, true}) {
    for (const bool smooth : {false, true}) {
      Scene scene;
      if (smooth) rd_viewSmooth(scene.view, 0, 1);
      if (filled)
        rd_defineTransClipFill(scene.view, 1, 0, unturned, 0, scene.makeSquare(green, -20, 0, 50));
      else
        rd_defineTransClip(scene.view, 1, 0, unturned, 0, half);
      rd_pushTransClip(scene.view, 1);
      scene.element(rd_defineMatSymb(blue, blue, 3, 0), [&](RDElement* e) {
        rd_addIndexPolys(e, 4, 4, corners, nullptr, corners, points, nullptr, nullptr, colours);
      });
      rd_popTransClip(scene.view);
      const Picture picture = scene.paint();
      EXPECT_EQ(picture.at(20, 5) & 0xFF00FF, seenRed) << filled << smooth;
      for (int x = 33; x < 64; ++x) EXPECT_EQ(picture.at(x, 5), seenWhite) << x << filled << smooth;
    }
  }
}

TEST(Clips, LeavePointsThatReachIntoTheView) {
  Scene scene;
  std::vector<char> buffer(sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane));
  auto* const half = reinterpret_cast<ClipDefinitionPiece*>(buffer.data());
  half->count = 1, half->planes[0] = {{0, 1, 0}, 20, 0};
  rd_defineTransClip(scene.view, 1, 0, unturned, 0, half);
  rd_pushTransClip(scene.view, 1);
  const double points[] = {-1, 10, 0, -1, 30, 0};
  scene.element(rd_defineMatSymb(red, red, 8, 0), [&](RDElement* e) { rd_addPoints(e, 2, points, nullptr); });
  const Picture picture = scene.paint();
  EXPECT_EQ(picture.at(1, 10), seenWhite);
  EXPECT_EQ(picture.at(1, 30), seenRed);
}

TEST(Clips, LeaveBothContoursOfACone) {
  Scene scene;
  rd_viewWireframe(scene.view, 0, 0);
  const double x[] = {1, 0, 0}, z[] = {0, 0, 1}, base[] = {32, 42, 0}, tip[] = {32, 4, 0};
  std::vector<char> buffer(sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane));
  auto* const half = reinterpret_cast<ClipDefinitionPiece*>(buffer.data());
  half->count = 1;
  for (const int side : {1, -1}) {
    half->planes[0] = {{0, side * 0.6, side * 0.8}, side * 0.6 * 24, 0};
    rd_defineTransClip(scene.view, uint32_t(2 + side), 0, unturned, 0, half);
    rd_pushTransClip(scene.view, uint32_t(2 + side));
    scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) { rd_addCone(e, x, z, base, tip, 15, 0, 0); });
    rd_popTransClip(scene.view);
  }
  const Picture picture = scene.paint();
  for (int y = 8; y < 40; ++y) {
    const double reach = 15 * (y + 0.5 - 4) / 38;
    for (const double edge : {32 - reach, 32 + reach}) {
      const int at = int(edge);
      EXPECT_TRUE(picture.at(at - 1, y) != seenWhite || picture.at(at, y) != seenWhite ||
                  picture.at(at + 1, y) != seenWhite)
          << at << ' ' << y;
    }
  }
}

// A clip with this many upright planes: a polygon around (32, 24).
Picture paintInPolygon(int corners) {
  Scene scene;
  std::vector<char> buffer(sizeof(ClipDefinitionPiece) + size_t(corners) * sizeof(ClipDefinitionPlane));
  auto* const piece = reinterpret_cast<ClipDefinitionPiece*>(buffer.data());
  piece->count = corners;
  for (int i = 0; i < corners; ++i) {
    const double angle = 2 * M_PI * i / corners, x = -std::cos(angle), y = -std::sin(angle);
    piece->planes[i] = {{x, y, 0}, x * 32 + y * 24 - 15, 0};
  }
  rd_defineTransClip(scene.view, 1, 0, unturned, 0, piece);
  rd_pushTransClip(scene.view, 1);
  scene.square(red, 0, 0, 64);
  rd_popAll(scene.view);
  scene.square(blue, 0, 0, 5);
  return scene.paint();
}

TEST(RasterClip, LooksLikeTheCutWithPlanes) {
  setenv("RD_RASTERCLIP", "1", 1);
  for (const int corners : {32, 33, 60}) {
    const Picture picture = paintInPolygon(corners);
    EXPECT_EQ(picture.at(32, 24), seenRed) << corners;
    EXPECT_EQ(picture.at(45, 24), seenRed) << corners;
    EXPECT_EQ(picture.at(50, 24), seenWhite) << corners;
    EXPECT_EQ(picture.at(20, 12), seenWhite) << corners;
    EXPECT_EQ(picture.at(2, 2), seenBlue) << corners;
    EXPECT_NEAR(double(picture.count(seenRed)), M_PI * 15 * 15, 40) << corners;
  }
}

struct RasterClips {
  RasterClips() { setenv("RD_RASTERCLIP", "1", 1); }
};
// Strips side by side from x = 10 to 50 and above y = 40, with more planes than are cut with.
struct StripScene : RasterClips, Scene {
  Definition strips;
  StripScene() {
    for (double x = 10; x < 50; x += 2.5) strips.add({{1, 0, 0, x, true}, {-1, 0, 0, -x - 2.5, true}, {0, -1, 0, -40}});
    rd_defineTransClip(view, 1, 0, unturned, 0, strips.host());
    rd_pushTransClip(view, 1);
  }
};

TEST(RasterClip, HoldsForAllUnderItHoweverLittleComesFirst) {
  StripScene scene;
  scene.square(blue, 30, 30, 5);
  const double across[] = {0, 20, 0, 64, 20, 0};
  rd_defineLineFinishes(1, 4, 4, 2);
  scene.element(rd_defineMatSymbExt(red, red, 6, 0, 0, 0, 0, 1, 0),
                [&](RDElement* e) { rd_addLineStrip(e, 2, across); });
  const Picture picture = scene.paint();
  for (const int x : {0, 9, 51, 63}) EXPECT_EQ(picture.at(x, 20), seenWhite) << x;
  for (const int x : {11, 25, 49}) EXPECT_EQ(picture.at(x, 20), seenRed) << x;
}

TEST(RasterClip, LeavesToPlanesWhatIsSeenInPerspective) {
  StripScene scene;
  const double eye[] = {32, 24, -100}, ahead[] = {0, 0, 1}, up[] = {0, -1, 0};
  rd_defineCamera(scene.view, eye, ahead, up, -32, 32, -24, 24, 10, 500, 100, 1);
  scene.square(red, 0, 0, 64);
  const Picture picture = scene.paint();
  EXPECT_NEAR(double(picture.count(seenRed)), 40 * 40, 60);
}

TEST(RasterClip, LeavesRoundThingsTheirLight) {
  StripScene scene;
  const float bright[] = {1, 1, 1};
  const double ahead[] = {0.3, 0.2, -1}, middle[] = {30, 22, 0}, a[] = {1, 0, 0}, b[] = {0, 0, 1};
  const double eye[] = {32, 24, 100}, into[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(scene.view, eye, into, up, -32, 32, -24, 24, 10, 500, 100, 0);
  rd_viewPhong(scene.view, 0, 0);
  rd_addSolarLight(scene.view, bright, ahead);
  scene.element(rd_defineMatSymb(red, red, 1, 0),
                [&](RDElement* e) { rd_addSphere(e, b, a, middle, 14, nullptr, nullptr); });
  const Picture picture = scene.paint();
  int dark = 0;
  for (int y = 20; y < 32; ++y)
    for (int x = 24; x < 36; ++x) dark += picture.at(x, y) < 0x500000;
  EXPECT_EQ(dark, 0);
}

// All of them pass through the middle of the view, where only rounding tells them apart.
TEST(Clips, SidesThatPiecesShareAreNoEdges) {
  for (const double turn : {0.0, 0.1, 0.5, 0.8, 1.3}) {
    Scene scene;
    rd_viewRasterHLine(scene.view, 0, 1);
    Definition wedges;
    for (int i = 0; i < 3; ++i) {
      const double from = turn + i * 2 * M_PI / 3, to = turn + (i + 1) * 2 * M_PI / 3;
      const Vec2d a{-std::sin(from), std::cos(from)}, b{std::sin(to), -std::cos(to)};
      wedges.add({{a.x, a.y, 0, a.x * 32 + a.y * 24, true}, {b.x, b.y, 0, b.x * 32 + b.y * 24, true}});
    }
    rd_defineTransClip(scene.view, 1, 0, unturned, 0, wedges.host());
    rd_pushTransClip(scene.view, 1);
    scene.square(red, 0, 0, 64);
    const Picture picture = scene.paint();
    for (int y = 14; y < 34; ++y)
      for (int x = 22; x < 42; ++x) ASSERT_EQ(picture.at(x, y), seenRed) << turn << ' ' << x << ' ' << y;
  }
}

}  // namespace
