// Images of many levels: what a view shows of them, and what it asks the host for.
#include <gtest/gtest.h>

#include <cmath>

#include "tests/geometry/shapes/raster/image_host.h"

namespace {

using Corners = std::vector<double>;

// Corners of an image that is turned, and stretched toward the last corner.
Corners cornersOf(double x, double y, double width, double height, double angle = 0, double warp = 0) {
  Corners corners;
  for (int i = 0; i < 4; ++i) {
    const double k = i == 3 ? 1 + warp : 1, u = k * (i % 2) * width, v = k * (i / 2) * height;
    corners.insert(corners.end(),
                   {x + u * std::cos(angle) - v * std::sin(angle), y + u * std::sin(angle) + v * std::cos(angle), 0});
  }
  return corners;
}

// Half transparent, a pixel shows how often it was painted.
const RDMatSymb* glass() { return rd_defineMatSymb(0x80000000, 0x80000000, 1, 0); }
enum Times { Never, Once, Often };
Times timesPainted(uint32_t pixel) { return (pixel & 255) == 255 ? Never : (pixel & 255) > 150 ? Once : Often; }

// But for the rim, where a row of tiles may be rounded in another way than a shape.
void expectEachPixelOnce(PlotView& plot, const Picture& picture, const Corners& c) {
  const double ring[] = {c[0], c[1], c[2], c[3], c[4], c[5], c[9], c[10], c[11], c[6], c[7], c[8]};
  rd_resetMainList(plot.view);
  plot.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, ring, 1); });
  const Picture shape = plot.paint();
  size_t inner = 0, missing = 0, beside = 0, often = 0;
  for (int y = 1; y < picture.height - 1; ++y)
    for (int x = 1; x < picture.width - 1; ++x) {
      int inside = 0;
      for (int i = 0; i < 9; ++i) inside += shape.at(x + i % 3 - 1, y + i / 3 - 1) != 0xFFFFFF;
      const Times times = timesPainted(picture.at(x, y));
      inner += inside == 9;
      missing += inside == 9 && times == Never;
      beside += inside == 0 && times != Never;
      often += times == Often;
    }
  EXPECT_GT(inner, 100u);
  EXPECT_EQ(missing, 0u);
  EXPECT_EQ(beside, 0u);
  EXPECT_EQ(often, 0u);
}

}  // namespace

TEST(ImageTile, CoversEachPixelOnceAtEveryZoom) {
  const struct {
    double zoom, angle, warp;
  } cases[] = {{0.04, 0, 0},   {0.2, 0, 0}, {0.35, 0.3, 0}, {0.77, 0, 0},
               {0.77, 1, 0.5}, {1, 0, 0},   {2.3, 0.1, 0},  {0.5, 0.2, 2}};
  for (const auto& [zoom, angle, warp] : cases) {
    SCOPED_TRACE(zoom);
    ImageHost host;
    PlotView plot(400, 300);
    rd_setViewMatSymb(plot.view, glass(), 0);
    const Corners corners = cornersOf(100, 20, 1000 * zoom, 600 * zoom, angle, warp);
    RDMultiResImage* const image = rd_defineMultiResImage(corners.data(), 1000, 600, 256, 256, 0, 1, 0, 5);
    ASSERT_EQ(plot.capture(image), -1);
    const Picture picture = plot.paint();
    host.asked.clear();
    plot.paint();
    EXPECT_EQ(host.asked.size(), 0u);
    expectEachPixelOnce(plot, picture, corners);
    rd_deleteMultiResImage(image);
  }
}

TEST(ImageTile, CoversEachPixelOnceWhereLevelsMeet) {
  for (const double warp : {0.0, 0.3}) {
    ImageHost host;
    host.width = 100000, host.height = 60000;
    PlotView plot(400, 300);
    const double eye[] = {0, 0, 2}, ahead[] = {0, 1, -0.2}, up[] = {0, 0.2, 1};
    rd_defineCamera(plot.view, eye, ahead, up, -4, 4, -3, 3, 1, 10000, 5, 1);
    rd_setViewMatSymb(plot.view, glass(), 0);
    const Corners corners = cornersOf(-50, 0, 100, 100, 0, warp);
    RDMultiResImage* const image = rd_defineMultiResImage(corners.data(), 100000, 60000, 256, 256, 0, 1, 0, 12);
    ASSERT_EQ(plot.capture(image), -1);
    const Picture picture = plot.paint();
    std::set<int32_t> levels;
    for (const auto& [level, row, column] : host.asked) levels.insert(level);
    EXPECT_GT(levels.size(), 4u);
    expectEachPixelOnce(plot, picture, corners);
    rd_deleteMultiResImage(image);
  }
}
