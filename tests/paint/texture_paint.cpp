// Drawings as textures on faces.
#include <cmath>
#include <vector>

#include "resources/texture.h"
#include "tests/view/scene.h"

#include <gtest/gtest.h>

namespace {

// In squares of 100 units: left a red one at the bottom, a white one at the top; right one in the table's second
// colour.
struct DrawingScene : Scene {
  RDElement* drawing;

  DrawingScene() : Scene(200, 120) {
    const double p0[] = {0, 0, -10}, p1[] = {200, 0, -10}, p2[] = {0, 120, -10}, p3[] = {0, 0, 10};
    rd_defineFrustum(view, p0, p1, p2, p3, 1);
    rd_viewSmooth(view, 0, 8 | 16 | 32);
    drawing = rd_beginElement(cache, 1000, nullptr);
    const auto add = [&](const RDMatSymb* symbology, double x, double y) {
      rd_setElemMatSymb(drawing, symbology);
      const double corners[] = {x, y, 0, x + 40, y, 0, x + 40, y + 40, 0, x, y + 40, 0};
      rd_addShape(drawing, 4, corners, 1);
    };
    add(rd_defineMatSymb(red, red, 1, 0), 5, 5);
    add(rd_defineMatSymb(0xFFFFFF, 0xFFFFFF, 1, 0), 5, 55);
    add(rd_defineMatSymbCI(1, 1, 0, 0, 1, 0), 155, 5);
    rd_endElement(drawing);
    const uint32_t colours[] = {0, blue};
    rd_defineColorTable(7, 2, colours, -1);
  }
  int32_t define(uint32_t texture, uint32_t flags = 0, double right = 100, uint32_t table = 0) {
    const double area[] = {right, 0, right - 100, 100};
    return rd_defineGeometryTexture(texture, "drawing", drawing, area, flags, table);
  }
  // A face of 100 x 100 with black lines, on which the drawing stands upright.
  void face(uint32_t texture, double x, uint32_t colour = green, double transparency = 0) {
    constexpr double upright[] = {1, 0, 0, 0, -1, 1};
    rd_defineFullRenderMaterial(texture, nullptr, nullptr, nullptr, 1, 1, 0, 0, transparency, 0, 0, "m", 0);
    rd_defineGeometryMapping(texture, texture, upright, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr);
    element(rd_defineMatSymbExt(0, colour, 1, 0, 0, 0, 0, 0, texture), [&](RDElement* e) {
      const double corners[] = {x, 10, 0, x + 100, 10, 0, x + 100, 110, 0, x, 110, 0};
      rd_addShape(e, 4, corners, 1);
    });
  }
};

}  // namespace

TEST(DrawingTexture, ShowsOnAFaceInItsColoursOrInTheFaces) {
  DrawingScene scene;
  EXPECT_EQ(scene.define(1), 0);
  EXPECT_EQ(scene.define(2, 1), 0);
  EXPECT_EQ(findTexture(1)->colorBlock->conversionWord, ColorBlock::HasWhite);
  scene.face(1, 0);
  scene.face(2, 100);
  const Picture picture = scene.paint();
  EXPECT_EQ(picture.at(25, 85), seenRed);
  EXPECT_EQ(picture.at(25, 35), seenWhite);
  EXPECT_EQ(picture.at(75, 60), seenGreen);
  EXPECT_EQ(picture.at(125, 85), 0u);
  EXPECT_EQ(picture.at(125, 35), 0u);
  EXPECT_EQ(picture.at(175, 60), seenGreen);
}

// However high it lies.
TEST(DrawingTexture, HasBlankAreasAndUnderlinesAsTheDrawingItself) {
  DrawingScene scene;
  const double low[] = {0, 50, 300, 50, 50, 300, 50, 100, 300, 0, 100, 300};
  const double high[] = {10, 60, 301, 40, 60, 301, 40, 90, 301, 10, 90, 301};
  const double place[] = {10, 30, 0}, x[] = {80, 0, 0}, y[] = {0, 80, 0};
  const uint16_t gap = 7;  // no character
  const uint8_t underlined = 1;
  RDElement* const e = rd_beginElement(scene.cache, 1001, nullptr);
  rd_setElemMatSymb(e, rd_defineMatSymb(red, red, 1, 0));
  rd_addShape(e, 4, low, 1);
  rd_addTextString(e, 1, 1, 0, &gap, place, x, y, &underlined);
  rd_setElemMatSymb(e, rd_defineBlankMatSymb(blue));
  rd_addShape(e, 4, high, 1);
  rd_endElement(e);
  const double area[] = {0, 0, 100, 100};
  ASSERT_EQ(rd_defineGeometryTexture(1, nullptr, e, area, 0, 0), 0);
  scene.face(1, 0);
  const Picture picture = scene.paint();
  EXPECT_EQ(picture.at(5, 35), seenRed);
  EXPECT_EQ(picture.at(25, 35), seenBlue);
  int bar = 0;
  for (int row = 60; row < 110; ++row) bar += picture.at(30, row) == seenRed;
  EXPECT_GT(bar, 2);
}

// Faces share the drawing, and each shows it in colours of its own.
TEST(DrawingTexture, LooksTheSameOnGlassBesideOtherGlass) {
  const auto paint = [](bool hasLeft, bool hasRight) {
    DrawingScene scene;
    scene.define(1);
    rd_viewSmooth(scene.view, 0, 8 | 16);
    if (hasLeft) scene.face(1, 0, red, 0.5);
    if (hasRight) scene.face(1, 100, blue, 0.5);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    return scene.picture();
  };
  const Picture left = paint(true, false), right = paint(false, true), both = paint(true, true);
  EXPECT_NE(left.at(75, 60), right.at(175, 60));
  for (int y = 0; y < 120; ++y)
    for (int x = 0; x < 200; ++x) ASSERT_EQ(both.at(x, y), (x < 100 ? left : right).at(x, y)) << x << ' ' << y;
}

// Hidden-line display can leave out the ground: on white paper nobody sees that.
TEST(DrawingTexture, HasItsColoursWithoutItsGround) {
  const auto paint = [](uint32_t flags) {
    DrawingScene scene;
    scene.define(1, flags);
    rd_viewRasterHLine(scene.view, 0, 16);
    scene.face(1, 0.7, 0xFFFFFF);  // borders of squares lie within pixels
    return scene.paint();
  };
  const Picture with = paint(0), without = paint(ColorBlock::Alpha);
  int seen = 0;
  for (int x = 2; x < 60; ++x) {
    if (without.at(x, 85) == seenWhite) continue;
    ++seen;
    EXPECT_EQ(without.at(x, 85), with.at(x, 85)) << x;
  }
  EXPECT_EQ(seen, 41);
}

TEST(DrawingTexture, IsDefinedAnewWhileAFrameIsOpen) {
  DrawingScene scene;
  scene.define(1);
  scene.face(1, 0);
  scene.paint();
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rdi_displayElement(scene.view, scene.makeSquare(red, 110, 50));
  EXPECT_EQ(scene.define(1, 0, 250, 7), 0);
  rdi_displayElement(scene.view, scene.makeSquare(blue, 130, 50));
  rdi_displayElement(scene.view, rd_findElementByID(scene.cache, 1));
  rdi_endPaint(scene.view);
  EXPECT_EQ(scene.at(115, 65), seenRed);
  EXPECT_EQ(scene.at(135, 65), seenBlue);
  const Picture picture = scene.paint();
  EXPECT_EQ(picture.at(25, 85), seenBlue);
  EXPECT_EQ(picture.at(25, 35), seenGreen);
}

TEST(DrawingTexture, HasTheProportionsOfItsArea) {
  DrawingScene scene;
  const auto storage = [&](double width, double height) {
    const double area[] = {0, 0, width, height};
    EXPECT_EQ(rd_defineGeometryTexture(1, nullptr, scene.drawing, area, 0, 0), 0);
    const TextureRecord& t = *findTexture(1);
    EXPECT_EQ(t.levelCount, 10);
    return std::pair(t.storageWidth, t.storageHeight);
  };
  EXPECT_EQ(storage(100, 100), std::pair(1024, 1024));
  EXPECT_EQ(storage(400, 100), std::pair(1024, 256));
  EXPECT_EQ(storage(0.1, 0.8), std::pair(128, 1024));
}

// Lines at 45 degrees, which run on beyond the border, have a texel in each row, one further than in the next.
TEST(DrawingTexture, GoesOnFromTileToTileAndShowsWhatLiesOnItsSides) {
  DrawingScene scene;
  const auto define = [&](std::initializer_list<std::vector<double>> lines) {
    RDElement* const e = rd_beginElement2d(scene.cache, scene.nextId++, nullptr, 0);
    rd_setElemMatSymb(e, rd_defineMatSymb(red, red, 1, 0));
    for (const auto& line : lines) rd_addLineStrip2d(e, int32_t(line.size() / 2), line.data());
    rd_endElement(e);
    const double area[] = {0, 0, 256, 256};
    EXPECT_EQ(rd_defineGeometryTexture(1, nullptr, e, area, 0, 0), 0);
  };
  const auto isDrawn = [](size_t level, int x, int y) {
    const int side = findTexture(1)->levelWidth(level);
    return findTexture(1)->levels[level][4 * ((y + side) % side * side + (x + side) % side) + 3] != 0;
  };
  define({{-128, 0, 256, 384}, {0, -128, 384, 256}});
  for (size_t level = 0; level < 8; ++level) {
    int drawn = 0, kinks = 0;
    for (int side = 1024 >> level, i = 0; i < side * side; ++i) {
      const int x = i % side, y = i / side;
      if (!isDrawn(level, x, y)) continue;
      ++drawn, kinks += !isDrawn(level, x - 1, y + 1) || isDrawn(level, x - 1, y);
    }
    EXPECT_EQ(drawn, 1024 >> level) << level;
    EXPECT_EQ(kinks, 0) << level;
  }
  define({{0, 0, 256, 0, 256, 256, 0, 256, 0, 0}});
  for (size_t level = 0; level < 8; ++level)
    for (const auto& [x, y] : {std::pair(0, 3), {-1, 3}, {3, 0}, {3, -1}}) EXPECT_TRUE(isDrawn(level, x, y)) << level;
  define({{0, 128, 0, 128}, {128, 256, 128, 256}});  // dots
  EXPECT_TRUE(isDrawn(4, 0, 32));
  EXPECT_TRUE(isDrawn(4, 32, 0));
}

// So much of it that smaller levels are not painted, but made of the first.
TEST(DrawingTexture, ShowsADenseHatchOnAllLevels) {
  DrawingScene scene;
  std::vector<double> hatch;
  for (int i = 0; i < 140'000; ++i) hatch.insert(hatch.end(), {i * 49.0 / 140'000, i % 2 ? 0.0 : 12.0, 0});
  RDElement* const dense = rd_beginElement(scene.cache, 1001, nullptr);
  rd_setElemMatSymb(dense, rd_defineMatSymb(red, red, 1, 0));
  rd_addLineStrip(dense, int32_t(hatch.size() / 3), hatch.data());
  rd_endElement(dense);
  const double area[] = {0, 0, 100, 12.5};
  for (const uint32_t grey : {0u, 1u}) {
    ASSERT_EQ(rd_defineGeometryTexture(1, nullptr, dense, area, grey, 0), 0);
    const TextureRecord& t = *findTexture(1);
    for (size_t i = 0; i < t.levelCount; ++i) {
      const int32_t width = t.levelWidth(i);
      const uint8_t* const row = t.levels[i] + t.levelHeight(i) / 2 * width * t.bytesPerTexel;
      EXPECT_EQ(row[t.bytesPerTexel - 1], 255) << i;
      EXPECT_EQ(row[width * t.bytesPerTexel - 1], 0) << i;
    }
  }
}

TEST(DrawingTexture, StaysWhenTheNewOneCannotBe) {
  DrawingScene scene;
  scene.define(1);
  const auto refused = [&](RDElement* element, double x, double y) {
    const double area[] = {0, 0, x, y};
    return rd_defineGeometryTexture(1, nullptr, element, area, 1, 0);
  };
  EXPECT_EQ(refused(nullptr, 1, 1), 12);
  EXPECT_EQ(rd_defineGeometryTexture(1, nullptr, scene.drawing, nullptr, 0, 0), 15);
  for (const double side : {0.0, 1e-9, double(NAN), double(INFINITY), 1e300}) {
    EXPECT_EQ(refused(scene.drawing, side, 100), 15) << side;
    EXPECT_EQ(refused(scene.drawing, 100, side), 15) << side;
  }
  scene.face(1, 0);
  EXPECT_EQ(scene.paint().at(25, 85), seenRed);
}

TEST(DrawingTexture, HasAViewThatNoDeadHandleMeans) {
  DrawingScene scene;
  RDView* const dead = rd_createView();
  rd_deleteView(dead);
  EXPECT_EQ(scene.define(1), 0);
  rd_deleteView(dead);
  EXPECT_EQ(scene.define(2), 0);
}

TEST(DrawingTexture, LeavesTheLibraryFreeForAnotherWindow) {
  const HWND other = rdw_create(0, 0, 10, 10);
  {
    DrawingScene scene;
    scene.define(1);
    rd_deleteView(scene.view);
    EXPECT_EQ(rd_init(other, 0), 0);
  }
  rd_deleteAll();
  DrawingScene scene;
  EXPECT_EQ(scene.define(1), 0);
}
