// Zoomed in on the rim of something large, a view shows and exports it in its place.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

#include "base/vec.h"
#include "tests/support/exported_picture.h"

namespace {

constexpr int size = 200;  // pixels, which show 2.5 units

TEST(FarZoom, ShowsLargeThingsInTheirPlace) {
  // A slanted direction, about 40 degrees, so that the rim follows neither rows nor columns of
  // pixels.
  const double turn = 0.7, c = std::cos(turn), s = std::sin(turn);
  const Vec3d up{0, 0, 1}, x{1, 0, 0}, y{0, 1, 0}, middle, foot{0, 0, -5};
  // Each passes through r * c, r * s, and lies inside of it.
  const auto square = [=](double r) {
    // The first side has its middle at r * c, r * s and is at right angles to that direction; the
    // other two corners lie on a line through the origin. The side can thus be compared with the
    // rim of a circle.
    return std::vector<Vec3d>{
        {r * (c + s), r * (s - c), 0}, {r * (c - s), r * (s + c), 0}, {-r * s, r * c, 0}, {r * s, -r * c, 0}};
  };
  // The vector from square() lives until the end of the call it is passed to, and no longer, so a
  // pointer into it must not be kept.
  const std::pair<const char*, std::function<void(RDElement*, double)>> kinds[] = {
      {"line", [&](RDElement* e, double r) { rd_addLineStrip(e, 2, &square(r)[0].x); }},
      {"circle", [&](RDElement* e, double r) { rd_addCircle(e, &middle.x, &up.x, r, 0); }},
      {"shape", [&](RDElement* e, double r) { rd_addShape(e, 4, &square(r)[0].x, 1); }},
      {"disc",
       [&](RDElement* e, double r) {
         rd_beginComplexShape(e, 1);
         rd_addArc(e, &middle.x, &x.x, &y.x, r, r, 0, 2 * M_PI);
         rd_endComplex(e);
       }},
      {"cylinder", [&](RDElement* e, double r) { rd_addCone(e, &x.x, &y.x, &foot.x, &middle.x, r, r, 1); }},
      {"sphere", [&](RDElement* e, double r) { rd_addSphere(e, &up.x, &x.x, &middle.x, r / 10, nullptr, nullptr); }}};
  for (const auto& [what, add] : kinds)
    for (const double radius : {1e4, 1e6, 3e6}) {
      // The sphere is drawn with a tenth of the radius, and the eye has to stand over that smaller
      // rim. The division here must match the one in its lambda.
      const double r = what == std::string("sphere") ? radius / 10 : radius;
      BoundView view(size, size);
      rd_viewWireframe(view.view, 0, 0);
      // Straight over the rim, with a window of 2.5 units around it.
      const double eye[] = {r * c, r * s, 50}, down[] = {0, 0, -1};
      rd_defineCamera(view.view, eye, down, &y.x, -1.25, 1.25, -1.25, 1.25, 10, 100, 50, 0);
      view.element(rd_defineMatSymb(0, 0, 1, 0), [&, &draw = add](RDElement* e) { draw(e, radius); });
      const Picture painted = view.paint(), exported = exportedPicture(view);
      for (const Picture* picture : {&painted, &exported}) {
        // Lower than any pixel can give, so an empty picture keeps -200 and fails the check below.
        double farthest = -size;  // of what is drawn, beyond the rim
        for (int i = 0; i < size * size; ++i) {
          // Pixel centres from the middle of the picture, with y upwards: column 0 is at -99.5 and
          // column 199 at 99.5. The rim should pass through 0, 0.
          const double px = i % size - 99.5, py = 99.5 - int(i / size);
          if (picture->pixels[size_t(i)] != paperColour && std::fabs(px * s - py * c) < 50)
            farthest = std::max(farthest, px * c + py * s);
        }
        // Two pixels are 2 * 2.5 / 200 = 0.025 units, even at a radius of three million.
        EXPECT_NEAR(farthest, 0, 2) << what << ' ' << radius << (picture == &exported ? " exported" : "");
      }
    }
}

// Divided as finely as all of the view would need it, each of these would take minutes.
TEST(FarZoom, CostsWhatThePageShowsOfTheView) {
  const struct {
    const char* what;
    const RDMatSymb* symbology;
    void (*add)(RDElement*);
  } cases[] = {{"twisted patch", rd_defineMatSymb(0xC0, 0xC0, 1, 0),
                [](RDElement* e) {
                  rd_beginBSplineSurface(e);
                  rd_addBSplineSurface(e, 2, 2, 0, 0, 2, 2, 0, 0, nullptr, nullptr, 0);
                  // Opposite corners have the same height and neighbours the opposite one, so the
                  // patch is twisted and passes through z = 0 in its middle, where the page looks.
                  const double rows[2][6] = {{0, 0, 30, 64, 0, -30}, {0, 48, -30, 64, 48, 30}};
                  for (const double* row : rows) rd_addBSplineRow(e, row, nullptr, 0);
                  rd_endBSplineSurface(e);
                }},
               {"wide line", rd_defineMatSymbExt(0xC0, 0xC0, 0, 0, 12, 12, 1, 0, 0), [](RDElement* e) {
                  const double line[] = {0, 0, 0, 64, 48, 0};
                  rd_addLineStrip(e, 2, line);
                }}};
  const double eye[] = {32, 24, 50}, down[] = {0, 0, -1}, up[] = {0, 1, 0};
  const float paper[] = {1, 1, 1};
  for (const auto& [what, symbology, add] : cases)
    for (const int width : {1 << 22, 1 << 26}) {
      // The page stays at 64 by 48 pixels while the view is millions of pixels wide, so it shows a
      // tiny part around the middle.
      BoundView view(64, 48);
      rd_assignPlot(view.view, 64, 48, 32, 24, width, 0, 1, 0, 1, 64, 48, paper);
      rd_defineCamera(view.view, eye, down, up, -32, 32, -24, 24, 10, 100, 50, 0);
      rd_viewSmooth(view.view, 0, 0);
      view.element(symbology, add);
      rd_paintFrame(view.view, 9, nullptr, nullptr);
      uint32_t pixels[64 * 48] = {};
      ASSERT_EQ(rd_readPixels(view.view, 8, 0, 0, 1, 64 * 4, 64, 48, 1, pixels), 0);
      // Both things cover the middle of the view by far more than the page, so not one pixel of
      // paper may remain.
      EXPECT_EQ(std::ranges::count(pixels, paperColour & 0xFFFFFF), 0) << what << ' ' << width;
    }
}

// The page is 48 pixels of a plot so high that its coordinates tell no pixels apart.
TEST(FarZoom, ShowsWideLinesInPlotsOfAnyHeight) {
  for (const double height : {1e8, 1e12, 1e20}) {
    BoundView view(64, 48);
    const float paper[] = {1, 1, 1};
    rd_assignPlot(view.view, 64, 48, 32, 24, 64, 0, 1, 0, 1, 64, 48, paper);
    // Origin, right, top and front of the view. Only the height grows; at 1e20 neighbouring
    // doubles are 16384 apart, far more than the 48 rows of the page.
    const double corners[][3] = {{0, 0, -100}, {64, 0, -100}, {0, height, -100}, {0, 0, 100}};
    rd_defineFrustum(view.view, corners[0], corners[1], corners[2], corners[3], 1);
    rd_viewSmooth(view.view, 0, 0);
    view.element(rd_defineMatSymbExt(0xC0, 0xC0, 0, 0, 12, 12, 1, 0, 0), [&](RDElement* e) {
      // From bottom to top of the view, so that the line crosses the page at any height. Its slant
      // is lost within 48 rows.
      const double line[] = {10, 0, 0, 50, height, 0};
      rd_addLineStrip(e, 2, line);
    });
    rd_paintFrame(view.view, 9, nullptr, nullptr);
    uint32_t pixels[64 * 48] = {};
    ASSERT_EQ(rd_readPixels(view.view, 8, 0, 0, 1, 64 * 4, 64, 48, 1, pixels), 0);
    // What is not paper is the line, about 13 pixels in each of the 48 rows; the tolerance is one
    // pixel a row.
    EXPECT_NEAR(64 * 48 - int(std::ranges::count(pixels, paperColour & 0xFFFFFF)), 13 * 48, 48) << height;
  }
}

// Of a huge view beside its window there is only paper, and all of it once it is back.
TEST(FarZoom, ShowsNothingBesideItsWindow) {
  const float paper[] = {1, 1, 1};
  for (const int mirrored : {0, 1}) {
    BoundView view(64, 48);
    const double eye[] = {32, 24, 50}, down[] = {0, 0, -1}, up[] = {0, 1, 0}, centre[] = {32, 24, 0};
    view.element(rd_defineMatSymb(0xC0, 0xC0, 1, 0),
                 [&](RDElement* e) { rd_addSphere(e, down, up, centre, 20, nullptr, nullptr); });
    // Assigns the plot anew with its middle at the given column and the given width, then paints
    // and reads the page.
    const auto paint = [&](double at, double width) {
      rd_assignPlot(view.view, 64, 48, at, 24, width, 0, 1, mirrored, 1, 64, 48, paper);
      rd_defineCamera(view.view, eye, down, up, -32, 32, -24, 24, 10, 100, 50, 0);
      EXPECT_EQ(rd_paintFrame(view.view, 9, nullptr, nullptr), 0);
      std::vector<uint32_t> pixels(64 * 48);
      EXPECT_EQ(rd_readPixels(view.view, 8, 0, 0, 1, 64 * 4, 64, 48, 1, pixels.data()), 0);
      return pixels;
    };
    // The middle picture puts a view 2^20 wide around column 2^24. It starts at 16777216 - 524288
    // = 16252928, far to the right of the 64 columns of the page.
    const auto before = paint(32, 64), beside = paint(1 << 24, 1 << 20), after = paint(32, 64);
    EXPECT_EQ(beside, std::vector<uint32_t>(64 * 48, paperColour & 0xFFFFFF)) << mirrored;
    // Makes sure that the sphere was seen at first; otherwise three empty pages would pass.
    EXPECT_NE(before, beside) << mirrored;
    EXPECT_EQ(before, after) << mirrored;
  }
}

// In micrometres the sides of a site are billions of units long.
TEST(SmallUnits, ShowTheSamePicture) {
  const float light[] = {0.6f, 0.6f, 0.6f};
  const double eye[] = {-60, -140, 120}, ahead[] = {0.5, 1, -1}, up[] = {0, 0, 1}, ray[] = {1, 0.3, -1};
  rd_defineLineFinishes(1, 4, 4, 1);
  Picture pictures[2];
  // A power of two changes only the exponents of the lengths, so the larger scene has no rounding
  // of its own. The floor is then 160 * 2^28, about 43 billion units long.
  for (const double unit : {1.0, 0x1p28}) {
    const auto inUnits = [unit](std::vector<double> lengths) {
      for (double& length : lengths) length *= unit;
      return lengths;
    };
    const std::vector<double> floor = inUnits({-80, -80, 0, 80, -80, 0, 80, 80, 0, -80, 80, 0}),
                              line = inUnits({-60, -50, 1, 60, -50, 1, 60, 50, 1});
    std::vector<double> box;
    // The bits of i choose the sides: 5 is binary 101, which gives x = 30, y = -20, z = 40.
    for (int i = 0; i < 8; ++i) box.insert(box.end(), {i & 1 ? 30.0 : -30.0, i & 2 ? 20.0 : -20.0, i & 4 ? 40.0 : 0.0});
    BoundView view(200, 200);
    // Lengths such as the eye, the extents and the depths are scaled; ahead, up and the ray of
    // light are directions and stay as they are.
    rd_defineCamera(view.view, inUnits({eye, eye + 3}).data(), ahead, up, -60 * unit, 60 * unit, -60 * unit, 60 * unit,
                    20 * unit, 500 * unit, 180 * unit, 1);
    rd_viewPhong(view.view, 0, 0x8000000D);
    rd_addAmbientLight(view.view, light), rd_addSolarLight(view.view, light, ray);
    view.element(rd_defineMatSymb(0, 0xE0E0E0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, floor.data(), 1); });
    view.element(rd_defineMatSymb(0, 0x80C0FF, 2, 0), [&](RDElement* e) {
      // Six faces of four corners, counted from 1, make the 24 entries.
      const int32_t faces[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
      rd_addIndexedPolys(e, 4, 24, faces, nullptr, nullptr, inUnits(box).data(), nullptr, nullptr, nullptr, 0);
    });
    view.element(rd_defineMatSymbExt(0xC0, 0, 6, 0, 0, 0, 0, 1, 0),
                 [&](RDElement* e) { rd_addLineStrip(e, 3, line.data()); });
    pictures[unit > 1] = view.paint();
    if (const char* folder = std::getenv("PICTURES"))
      pictures[unit > 1].writePng(folder + ("/units" + std::to_string(unit > 1) + ".png"));
  }
  EXPECT_LE(pictures[1].differences(pictures[0], 24), 10u);
}

// Layers lie some units apart, in whatever unit the plan is.
TEST(SmallUnits, KeepTheAreasOfExportedPlans) {
  for (const double unit : {1.0, 1e8}) {
    BoundView view(64, 48);
    const double w = 64 * unit, h = 48 * unit, area[] = {w / 4, h / 4, 0, w / 2, h / 4, 0, w / 2, h / 2, 0};
    // The depth from -100 to 100 stays the same while width and height grow with the unit.
    const double corners[][3] = {{0, 0, -100}, {w, 0, -100}, {0, h, -100}, {0, 0, 100}};
    rd_defineFrustum2d(view.view, corners[0], corners[1], corners[2], corners[3]);
    view.element(rd_defineMatSymb(0xC0, 0xC0, 1, 0), [&](RDElement* e) { rd_addShape(e, 3, area, 1); });
    // The triangle has legs of a quarter of the page, 16 and 12 pixels, and so covers 96.
    EXPECT_NEAR(double(exportedPicture(view).count(0x808080)), 16 * 12 / 2, 20) << unit;
  }
}

}  // namespace
