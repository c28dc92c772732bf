// Pages whose views lie turned, coarse or beside their border on them: plots and exports show what the window does.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <stdexcept>
#include <utility>

#include "tests/support/exported_picture.h"
#include "tests/support/one_core.h"
#include "tests/view/scene.h"

namespace {

int32_t assignPage(RDView* view, int w, int h, int extent, double angle = 0, double scale = 1) {
  const float paper[] = {1, 1, 1};
  return rd_assignPlot(view, w, h, w / 2.0, h / 2.0, extent, angle, 0, 0, scale, w, h, paper);
}

Picture plotted(RDView* view, int w, int h) {
  Picture page{w, h, std::vector<uint32_t>(size_t(w * h))};
  EXPECT_EQ(rd_plotTile(view, 0, nullptr, nullptr), 0);
  rd_copyHealToBGRA(view, 0, 0, 4 * w, w, h, page.pixels.data());
  return page;
}

// The last picture that an export hands over.
struct Raster {
  double width = 0, opacity = 0;  // in its middle
  uint32_t corner = 0;
};
Raster exportedRaster(RDView* exported, uint32_t flags = 0) {
  static Raster found;
  static RDView* view;
  found = {}, view = exported;
  const RDExportRaster raster = [](const double* a, const double* b, int32_t x, int32_t y, int32_t w, int32_t h,
                                   uint32_t, const void*, double transparency, int32_t) {
    uint8_t c[4];
    rd_copyImage32ToBands(view, x + w / 2, y + h / 2, 1, 4, 4, 1, 1, c, c + 1, c + 2, c + 3);
    found.width = b[0] - a[0], found.opacity = c[3] / 255.0 * (1 - transparency);
    rd_copyImageToBands(view, x, y, 1, 3, 3, 1, 1, c, c + 1, c + 2);
    found.corner = uint32_t(c[0] << 16 | c[1] << 8 | c[2]);
  };
  rd_paintExportPlot2(view, flags, 0, 0, 0, 0, 0, 0, 0, 0, 0, raster);
  return found;
}

TEST(Pages, PicturesAreAsLargeAndClearAsInTheWindow) {
  const std::vector<uint8_t> grey(32 * 32 * 3, 100);
  rd_defineIcon(81, nullptr, 32, 32, 0, 2, grey.data());
  for (const auto& [angle, scale] : {std::pair(0.0, 1.0), {M_PI / 2, 1.0}, {0.0, 0.5}, {0.0, 0.25}}) {
    Scene scene(200, 150);
    const double middle[] = {100, 75, 0};
    scene.element(rd_defineMatSymb(0x80FFFFFF, 0, 1, 0), [&](RDElement* e) { rd_addIcon(e, 81, 0, middle, nullptr); });
    assignPage(scene.view, 200, 200, 200, angle, scale);
    const Raster icon = exportedRaster(scene.view);
    EXPECT_NEAR(icon.width, 32, 2 / scale) << angle << ", " << scale;
    EXPECT_NEAR(icon.opacity, 0.5, 0.1) << angle << ", " << scale;
  }
}

// Also what lies on the border of the view, and photos in their own size.
TEST(Pages, HaveTheSamePixelsWhenTheyAreTurned) {
  constexpr int w = 64, h = 48;
  const float paper[] = {1, 1, 1};
  const uint32_t photo = 83;
  std::vector<uint8_t> texels;
  for (int i = 0; i < 8 * 8; ++i) texels.insert(texels.end(), {uint8_t(i % 8 * 30), uint8_t(i / 8 * 30), 0});
  rd_defineTexture(photo, nullptr, 8, 8, 0, 2, texels.data());
  for (const bool backdrop : {false, true}) {
    Picture upright;
    for (int quarters = 0; quarters < 4; ++quarters)
      for (const bool mirrored : {false, true}) {
        Scene scene(w, h);
        look(scene.view, 0), rd_viewSmooth(scene.view, 0, 4);
        if (backdrop) rd_addBackdrop(scene.view, photo);
        for (const auto& [x, colour] : {std::pair(0.2, red), {30.6, green}, {63.2, blue}})
          scene.element(rd_defineMatSymb(colour, 0, 1, 0), [x = x](RDElement* e) {
            const double line[] = {x, 10.2, 0, x, 15.8, 0};
            rd_addLineStrip(e, 2, line);
          });
        scene.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0), [&](RDElement* e) {
          const double corners[] = {40, 20, 0, 48, 20, 0, 40, 28, 0, 48, 28, 0};
          rd_addMosaic(e, 1, 1, &photo, corners);
        });
        const int pw = quarters % 2 ? h : w, ph = quarters % 2 ? w : h;
        rd_assignPlot(scene.view, pw, ph, pw / 2.0, ph / 2.0, w, quarters * M_PI / 2, 0, mirrored, 1, pw, ph, paper);
        const Picture page = plotted(scene.view, pw, ph);
        Picture back{w, h, {}};
        for (int i = 0; i < w * h; ++i) {
          int x = i % w, y = i / w, width = w, height = h;
          for (int n = quarters; n; --n) x = std::exchange(y, width - 1 - x), std::swap(width, height);
          back.pixels.push_back(page.pixels[size_t(y * pw + (mirrored ? pw - 1 - x : x))] & 0xFFFFFF);
        }
        if (upright.pixels.empty()) upright = back;
        EXPECT_EQ(back.differences(upright, 1), 0u) << quarters << mirrored << backdrop;
      }
    EXPECT_EQ(upright.count(seenWhite), backdrop ? 0u : size_t(w * h - 3 * 7 - 8 * 8));
  }
}

TEST(Pages, ArePaperAroundABackdrop) {
  const std::vector<uint8_t> grey(16 * 16 * 3, 90);
  rd_defineTexture(82, nullptr, 16, 16, 0, 2, grey.data());
  std::vector<uint32_t> disc(20 * 20);
  for (int i = 0; i < 400; ++i) disc[size_t(i)] = std::hypot(i % 20 - 9.5, i / 20 - 9.5) < 9 ? 0xFF0000FF : 0;
  rd_defineIcon(83, nullptr, 20, 20, 1, 0, disc.data());
  Scene scene;
  rd_addBackdrop(scene.view, 82);
  const double middle[] = {32, 24, 0};
  scene.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addIcon(e, 83, 0, middle, nullptr); });
  assignPage(scene.view, 100, 48, 64);
  const Picture page = plotted(scene.view, 100, 48);
  EXPECT_EQ(page.at(90, 20), seenWhite);
  EXPECT_EQ(page.at(20, 20), 0x5A5A5Au);
  EXPECT_EQ(exportedRaster(scene.view, 2).corner, seenWhite) << "pictures that show their ground";
}

TEST(Pages, CutViewletsAtTheBorderOfTheirView) {
  for (const double angle : {0.0, M_PI / 6}) {
    Scene scene(120, 120);
    RDView* const viewlet = rd_createView();
    const double top[] = {60, 120, 0}, p[4][3] = {{0, 0, -9}, {120, 0, -9}, {0, 120, -9}, {0, 0, 9}};
    const float yellow[] = {1, 1, 0};
    for (RDView* view : {scene.view, viewlet}) rd_defineFrustum(view, p[0], p[1], p[2], p[3], 1);
    ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, top, 60, 60, nullptr, yellow), 0);  // half of it lies beyond
    rd_viewWireframe(viewlet, 0, 0);
    assignPage(scene.view, 240, 240, 120, angle);
    EXPECT_NEAR(double(plotted(scene.view, 240, 240).count(0xFFFF00)), 1800, 100) << angle;
    static double area;
    area = 0;
    const RDExportPath measure = [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
      for (const std::vector<Vec2f>& loop : linesOfPath(count, ops, points))
        for (size_t i = 2; i < loop.size(); ++i) area += cross(loop[i - 1] - loop[0], loop[i] - loop[0]) / 2;
    };
    rd_paintExportPlot2(scene.view, 0, 0, 0, 0, 0, measure, 0, 0, 0, 0, 0);
    EXPECT_NEAR(std::abs(area), 1800, 60) << angle;
  }
}

// Also those without a background of their own, those that an element frames, and those that stretch their view.
TEST(Pages, HideWhatLiesUnderATurnedViewlet) {
  const double middle[] = {60, 60, 0}, all[4][3] = {{0, 0, -9}, {120, 0, -9}, {0, 120, -9}, {0, 0, 9}};
  const double shape[] = {45, 30, 0, 120, 30, 0, 120, 90, 0, 45, 90, 0};
  Picture first;
  for (const auto& [framed, height] : {std::pair(true, 40.0), {false, 40.0}, {false, 80.0}}) {
    const double part[4][3] = {{30, 20, -9}, {90, 20, -9}, {30, 20 + height, -9}, {30, 20, 9}};
    Scene scene(120, 120);
    RDView* const plan = rd_createView();
    rd_viewWireframe(plan, 0, 0);
    rd_defineFrustum(scene.view, all[0], all[1], all[2], all[3], 1);
    rd_defineFrustum(plan, part[0], part[1], part[2], part[3], 1);
    RDElement* const frame = rd_beginElement(scene.cache, scene.nextId++, nullptr);
    rd_addShape(frame, 4, shape, 1), rd_endElement(frame);
    ASSERT_EQ(rd_attachViewlet(scene.view, plan, middle, 60, 40, framed ? frame : nullptr, nullptr), 0);
    scene.square(red, 0, 0, 120, 5);
    rd_assignElementToView(plan, scene.makeSquare(green, 0, 0, 120, -5), 0);
    assignPage(scene.view, 240, 240, 120, M_PI / 6);
    const Picture page = plotted(scene.view, 240, 240);
    const double seen = framed ? 45 * 40 : 60 * 40;
    EXPECT_NEAR(double(page.count(seenGreen)), seen, 60) << framed;
    EXPECT_NEAR(double(page.count(seenRed)), 120 * 120 - seen, 120) << framed;
    if (height > 40)
      EXPECT_TRUE(samePicture(page, first));
    else
      first = page;
  }
}

TEST(Pages, LookTheSameAfterAnExport) {
  const std::vector<uint8_t> grey(16 * 16 * 3, 90);
  const uint32_t photo = 84;
  rd_defineTexture(photo, nullptr, 16, 16, 0, 2, grey.data());
  Scene scene;
  RDView* const plan = rd_createView();
  const double middle[] = {32, 24, 0}, corners[] = {0, 0, 0, 64, 0, 0, 0, 48, 0, 64, 48, 0};
  look(scene.view, 0), look(plan, 0), rd_viewWireframe(plan, 0, 0);
  ASSERT_EQ(rd_attachViewlet(scene.view, plan, middle, 40, 30, nullptr, nullptr), 0);
  rd_setDispListAttributes(plan, 0x100), rd_collapseViewletZ(plan, 1);
  RDElement* const e = rd_beginElement(scene.cache, scene.nextId++, nullptr);
  rd_addMosaic(e, 1, 1, &photo, corners);
  rd_endElement(e), rd_assignElementToView(plan, e, 0);
  scene.square(red, 28, 20, 8, -5);  // deeper than the photo
  assignPage(scene.view, 64, 48, 64);
  const Picture page = plotted(scene.view, 64, 48);
  EXPECT_EQ(page.at(32, 24), seenRed);
  EXPECT_EQ(exportedRaster(scene.view).width, 40);
  EXPECT_TRUE(samePicture(plotted(scene.view, 64, 48), page));
}

TEST(Pages, KeepTheProportionsOfAViewThatIsDefinedForThemLater) {
  Scene scene(200, 50);
  const auto define = [&](double w, double h) {
    const double p[4][3] = {{0, 0, -9}, {w, 0, -9}, {0, h, -9}, {0, 0, 9}};
    EXPECT_LT(rd_defineFrustum(scene.view, p[0], p[1], p[2], p[3], 1), 114);
  };
  scene.square(red, 10, 10, 20);
  define(50, 50), assignPage(scene.view, 200, 50, 0), define(200, 50);
  EXPECT_EQ(plotted(scene.view, 200, 50).count(seenRed), 400u);
}

// What is as wide as a few pixels or units shows on the page, too, in each display that has it on areas.
TEST(Pages, HaveWideLinesOnAreasAndBesideTheBorder) {
  static double area;
  static int32_t width;
  const auto measure = [](const Scene& scene) {
    area = 0, width = 0;
    rd_assignPlot(scene.view, 64, 48, 0, 0, 0, 0, 0, 0, 1, 64, 48, nullptr);
    rd_paintExportPlot2(
        scene.view, 0, 0, 0, [](uint32_t, uint32_t, int32_t w, uint32_t, int32_t, int32_t) { width = w; },
        [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
          for (const std::vector<Vec2f>& line : linesOfPath(count, ops, points))
            area += width * length(line.back() - line[0]);
        },
        [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
          for (const std::vector<Vec2f>& loop : linesOfPath(count, ops, points))
            for (size_t i = 2; i < loop.size(); ++i)
              area += std::abs(cross(loop[i - 1] - loop[0], loop[i] - loop[0])) / 2;
        },
        0, 0, 0, 0, 0);
    return area;
  };
  const double beside[] = {10, -4, 0, 50, -4, 0}, points[] = {10, 10, 0, 30, 10, 0};
  Scene border, dots;
  border.element(rd_defineMatSymb(0, 0, 15, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, beside); });
  EXPECT_NEAR(measure(border), 600, 1);
  dots.element(rd_defineFullMatSymb(0, 0, 0, 0, 6, 6, 0, nullptr, 0, 0),
               [&](RDElement* e) { rd_addPoints(e, 2, points, nullptr); });
  EXPECT_NEAR(measure(dots), M_PI / 2, 0.1) << "two points of a pixel";
}

TEST(Pages, SendTheSameInTheSameOrderWhenTheyAreTurned) {
  static std::vector<int32_t> order;
  Scene scene;
  scene.square(red, 5, 5, 10, 5), scene.square(green, 40, 5, 10, 0), scene.square(blue, 42, 8, 10, -5);
  std::vector<int32_t> upright;
  for (const double angle : {0.0, M_PI / 2, M_PI}) {
    order.clear(), assignPage(scene.view, 64, 64, 64, angle);
    rd_paintExportPlot2(
        scene.view, 0, 0, 0, 0, 0, [](int32_t, const uint8_t*, const float*, int32_t id) { order.push_back(id); }, 0, 0,
        0, 0, 0);
    if (upright.empty()) upright = order;
    EXPECT_EQ(order, upright) << angle;
    EXPECT_EQ(order.size(), 3u) << angle;
  }
}

TEST(Pages, SendTheSameFromOneCore) {
  static std::vector<float> sent;
  Scene scene(400, 300);
  for (int i = 0; i < 300; ++i)  // pairs that cross: where the first is in front it comes once more
    for (const double rise : {5, -5}) {
      const double x = i % 20 * 20, y = i / 20 * 20;
      const double corners[] = {x, y, -rise, x + 15, y + i % 7, rise, x + 15, y + 15, rise, x, y + 15, -rise};
      scene.element(rd_defineMatSymb(red, rise > 0 ? red : green, 0, 0),
                    [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    }
  rd_viewSmooth(scene.view, 0, 0), assignPage(scene.view, 400, 300, 400);
  const auto exported = [&] {
    sent.clear();
    const RDExportPath areas = [](int32_t count, const uint8_t* ops, const float* p, int32_t id) {
      sent.push_back(float(id)), sent.insert(sent.end(), p, p + 2 * (count - std::count(ops, ops + count, 'h')));
    };
    EXPECT_EQ(rd_paintExportPlot2(scene.view, 0, 0, 0, 0, 0, areas, 0, 0, 0, 0, 0), 0);
    return sent;
  };
  const std::vector<float> together = exported();
  EXPECT_GT(together.size(), 900 * 8u);
  const OneCore scope;
  EXPECT_EQ(exported(), together);
}

TEST(Pages, LeaveADeviceAsItIsBelowThem) {
  Scene scene;
  const HDC device = rdw_memoryDC(4, 8, 32, 1);
  auto* const pixels = static_cast<uint32_t*>(const_cast<void*>(rdw_pixels(device, nullptr, nullptr, nullptr)));
  const float paper[] = {1, 1, 1};
  const double below[] = {0, -2};
  for (const double* const origin : {static_cast<const double*>(nullptr), below}) {  // the tile ends above the page
    std::fill_n(pixels, 32, seenRed);
    ASSERT_EQ(rd_assignPlotDC(scene.view, device, 4, 4, 4, 1 << 30, 1, paper), 0);
    ASSERT_EQ(rd_plotTile(scene.view, 0, origin, nullptr), 0);
    for (int i = 0; i < 32; ++i) EXPECT_EQ(pixels[i] & seenWhite, i < 16 ? seenWhite : seenRed) << i;
  }
  rdw_releaseDC(device);
}

// An exception of a callback goes through to the host.
TEST(Pages, ShowNothingOfAnExportThatWasStopped) {
  static bool stops;
  static std::vector<float> sent;
  Scene scene;
  rd_viewRasterHLine(scene.view, 0, 1);
  RDElement* const deleted = scene.square(blue, 40, 10);
  scene.square(red, 5, 5), scene.square(green, 60, 40, 20);
  const auto bind = [&] { rd_assignPlot(scene.view, 64, 48, 0, 0, 0, 0, 1, 0, 1, 64, 48, nullptr); };
  const auto send = [&](bool stopped) {
    stops = stopped, sent.clear();
    const RDExportPath path = [](int32_t, const uint8_t* ops, const float* points, int32_t) {
      if (stops) throw std::runtime_error("no room on the disk");
      sent.insert(sent.end(), points, points + (ops[0] == 'm' ? 2 : 0));
    };
    rd_paintExportPlot2(scene.view, 0, 0, 0, 0, path, path, 0, 0, 0, 0, 0);
    return sent;
  };
  bind();
  EXPECT_THROW(send(true), std::runtime_error);
  rd_deleteElement(deleted);
  const std::vector<float> after = send(false);
  bind();
  EXPECT_EQ(after, send(false));
  for (size_t i = 0; i < after.size(); i += 2) EXPECT_FALSE(after[i] > 38 && after[i] < 52) << after[i];
}

}  // namespace
