#include <gtest/gtest.h>

#include "draw/view_record.h"
#include "paint/furniture.h"
#include "rendara/resources.h"
#include "rendara/view.h"
#include "resources/texture.h"
#include "tests/view/scene.h"

namespace {

TEST(Backdrop, LiesBehindTheElements) {
  Scene scene;
  // Left half green, right half blue, one row of each below the other way round.
  std::vector<uint8_t> texels;
  for (int row = 0; row < 64; ++row)
    for (int column = 0; column < 64; ++column) {
      const bool first = (column < 32) == (row < 32);
      texels.insert(texels.end(), {0, uint8_t(first ? 255 : 0), uint8_t(first ? 0 : 255)});
    }
  rd_defineTexture(7, "backdrop", 64, 64, 0, 2, texels.data());
  rd_addBackdrop(scene.view, 7);
  scene.square(red, 20, 10, 20);
  const Picture picture = scene.paint();
  EXPECT_EQ(picture.at(5, 5), seenGreen);
  EXPECT_EQ(picture.at(60, 5), seenBlue);
  EXPECT_EQ(picture.at(5, 43), seenBlue) << "the first row is at the top";
  EXPECT_EQ(picture.at(60, 43), seenGreen);
  EXPECT_EQ(picture.at(30, 20), seenRed);
  rd_addBackdrop(scene.view, 0);
  EXPECT_EQ(scene.paint().at(5, 5), seenWhite);
}

TEST(Backdrop, IsSampledAsItsExportSaysWhateverElseTheTextureIs) {
  Scene scene;
  const uint32_t texels[] = {0xFF, 0xFF00, 0xFF0000, 0xFFFFFF};
  const auto define = [&] { rd_defineTexture(8, nullptr, 2, 2, 0, 1, texels); };
  define();
  rd_addBackdropPlot(scene.view, 8);
  const Picture hard = scene.paint();
  rd_addBackdrop(scene.view, 8);
  const Picture soft = scene.paint();
  EXPECT_GT(soft.differences(hard, 20), 500u);
  define();
  EXPECT_TRUE(samePicture(scene.paint(), soft));
  EXPECT_EQ(scene.view->renderState.backdrop->kind, TextureKind::Texture);
  const uint32_t colours[] = {0x0000FF, 0xFF0000};
  rd_addBackdropGradient(scene.view, rd_defineGradientFill(M_PI / 2, 0, 1, 2, colours, nullptr, nullptr, nullptr));
  const Picture picture = scene.paint();
  EXPECT_GT(picture.at(30, 45) >> 16 & 255, 200u) << "red, from which it rises";
  EXPECT_GT(picture.at(30, 2) & 255, 200u) << "blue";
}

TEST(Backdrop, HasATestImage) {
  Scene scene;
  EXPECT_EQ(makeTestBackdrop(), makeTestBackdrop());
  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 47821), 0);
  const Picture picture = scene.picture();
  EXPECT_LT(picture.count(seenWhite), picture.pixels.size() / 2);
}

TEST(Grid, HasLinesAtItsCells) {
  Scene scene;
  const double corner[] = {4, 2}, opposite[] = {20, 10};
  rd_windowGrid(scene.view, 1, corner, opposite, nullptr, nullptr);
  Picture picture = scene.paint();
  EXPECT_EQ(picture.at(4, 7), 0u) << "black on white";
  EXPECT_EQ(picture.at(20, 7), 0u);
  EXPECT_EQ(picture.at(12, 10), 0u);
  EXPECT_EQ(picture.at(12, 7), seenWhite);
  const double inset[] = {10, 6}, extent[] = {54, 42};
  const float paper[] = {1, 1, 1};
  rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, inset, extent, paper);
  picture = scene.paint();
  EXPECT_EQ(picture.at(20, 12), 0u) << "pixels of the window, wherever the view lies";
  EXPECT_EQ(picture.at(26, 12), seenWhite);
  rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, scene.corner, scene.size, paper);
  scene.square(red, 0, 0, 40);
  picture = scene.paint();
  EXPECT_EQ(picture.at(20, 7), seenRed) << "it lies behind the elements";
  rd_windowGrid(scene.view, 0, corner, opposite, nullptr, nullptr);
  EXPECT_EQ(scene.paint().count(0), 0u);

  // On a page the lines of the tile are enough.
  rd_assignPlot(scene.view, 64, 48, 0, 0, 1 << 30, 0, 1, 0, 1, 64, 48, paper);
  rd_windowGrid(scene.view, 1, corner, opposite, nullptr, nullptr);
  EXPECT_EQ(rd_plotTile(scene.view, 0, nullptr, nullptr), 0);
  rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, scene.corner, scene.size, paper);
  rd_windowGrid(scene.view, 0, corner, opposite, nullptr, nullptr);

  const float green[] = {0, 1, 0};
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rdi_displayGrid(scene.view, green);
  rdi_displayElement(scene.view, scene.makeSquare(blue, 30, 30, 10));
  rdi_endPaint(scene.view);
  EXPECT_EQ(scene.at(20, 7), seenGreen);
  EXPECT_EQ(scene.at(38, 38), seenBlue);
}

TEST(Grid, IsTheSameInTheTilesOfATurnedPage) {
  Scene scene;
  const float paper[] = {1, 1, 1};
  const double corner[] = {4, 2}, opposite[] = {20, 10};
  rd_assignPlot(scene.view, 64, 48, 32, 24, 64, 0.5, 1, 0, 1, 64, 48, paper);
  rd_windowGrid(scene.view, 1, corner, opposite, nullptr, nullptr);
  Picture pages[2];
  for (const int side : {64, 16}) {
    Picture& page = pages[side == 16] = {64, 48, std::vector<uint32_t>(64 * 48)};
    for (int top = 0; top < 48; top += side)
      for (int left = 0; left < 64; left += side) {
        const int height = std::min(side, 48);
        const double origin[] = {double(left), double(48 - top - height)}, size[] = {double(side), double(height)};
        ASSERT_EQ(rd_plotTile(scene.view, 0, origin, size), 0);
        rd_copyHealToBGRA(scene.view, 0, 0, 4 * 64, side, height, &page.pixels[size_t(64 * top + left)]);
      }
  }
  EXPECT_GT(pages[0].count(0), 200u);
  EXPECT_TRUE(samePicture(pages[1], pages[0]));
}

TEST(Grid, IsNoHiddenEdgeAndStaysBehindInEveryFrame) {
  const double corner[] = {4, 2}, opposite[] = {20, 10};
  for (const bool smooth : {false, true}) {
    Scene scene;
    if (smooth) rd_viewSmooth(scene.view, 0, 1);
    rd_setEdgeStyle(scene.view, 0, 3, 0xFF00FF00, 0, 1);
    rd_windowGrid(scene.view, 1, corner, opposite, nullptr, nullptr);
    scene.square(red, 30, 0, 30);
    const Picture first = scene.paint();
    for (uint32_t y = 0; y < 48; ++y) EXPECT_EQ(first.at(20, y), 0u) << y;
    EXPECT_NE(first.at(36, 7), 0u);
    EXPECT_TRUE(samePicture(scene.paint(), first));
  }
}

}  // namespace
