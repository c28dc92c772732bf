#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "rendara/displaylist.h"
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
  EXPECT_EQ(scene.picture().differences(once, 0), 0u);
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

}  // namespace
