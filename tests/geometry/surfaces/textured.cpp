// Textures on surfaces: they run by the length of the surface, and what they leave free cuts it out.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <string>

#include "tests/fx/texcoords/mapped_scene.h"
#include "tests/geometry/surfaces/host_surface.h"

namespace {

// Writes only when PICTURES is set, so an ordinary run leaves no files behind.
void save(const Picture& picture, const std::string& what) {
  if (const char* folder = std::getenv("PICTURES")) picture.writePng(std::string(folder) + "/" + what + ".png");
}

// Red is the way along the rows, green the way from row to row.
TEST(SurfaceTexture, RunsByTheLengthOfTheSurface) {
  const auto flat = [](double, double) { return 0.0; };
  const auto onView = [](Vec3d p) { return p * 80.0 + Vec3d{10, 10, 0}; };
  // Squaring x and taking the root of y shifts the inner poles but leaves 0 and 1 in place, so the
  // outline still runs from 10 to 90. A pole at x 0.5 lands on 30 instead of 50, yet the expected
  // colour stays even over the pixels.
  HostSurface uneven = sheet(4, 9, flat).mapped([&](Vec3d p) { return onView({p.x * p.x, std::sqrt(p.y), 0}); });
  HostSurface weighted = sheet(3, 3, flat).mapped(onView);
  // The heavier middle pole of each three draws the parameter lines together without moving the
  // flat outline.
  weighted.weights = {1, 1.5, 1, 1, 1.5, 1, 1, 1.5, 1};
  // Half a tube around the y axis, seen from outside.
  HostSurface tube = revolved({{1, 0}, {1, 2}}, {1, 1}, {0, 1});
  // Five poles with a double knot at 0.5 make two quarter arcs that meet there; order 2 keeps the
  // other direction straight.
  tube.order[1] = 2, tube.count[0] = 5, tube.knots[0] = {0, 0, 0.5, 0.5, 1, 1};
  std::vector<Vec3d> poles;
  std::vector<double> weights;
  // A full turn has nine poles to a row, so the second row starts at 9; the first five of each
  // make the half.
  for (size_t i : {0, 1, 2, 3, 4, 9, 10, 11, 12, 13})
    poles.push_back(tube.poles[i]), weights.push_back(tube.weights[i]);
  tube.poles = poles, tube.weights = weights;
  tube = tube.mapped([](Vec3d p) { return Vec3d{50 - 40 * p.x, 10 + 40 * p.z, 40 * p.y}; });

  const auto even = [](double x) { return (x - 10) / 80; };
  // Arc length goes with the angle: at x 30 this gives acos(0.5) / pi, a third, where the even
  // rule gives a quarter.
  const auto byAngle = [](double x) { return std::acos((50 - x) / 40) / M_PI; };
  struct Case {
    const char* what;
    HostSurface surface;
    std::function<double(double)> u;
  };
  for (const Case& c : {Case{"uneven", uneven, even}, {"weighted", weighted, even}, {"tube", tube, byAngle}})
    for (const bool holed : {false, true}) {
      MappedScene scene(100, 100);
      scene.element(scene.symbology(scene.material({})), [&](RDElement* e) {
        HostSurface s = c.surface;
        s.holes = holed;
        const double hole[] = {0.3, 0.3, 0.6, 0.3, 0.6, 0.6, 0.3, 0.6};
        s.add(e, [&] { holed ? rd_addBSplineTrim(e, 4, hole) : void(); });
      });
      const Picture picture = scene.paint();
      save(picture, std::string("texture ") + c.what + (holed ? " holed" : ""));
      int wrong = 0, free = 0;
      // Staying three pixels inside the outline keeps its border out of the count, so white here
      // means a hole.
      for (int y = 13; y < 87; ++y)
        for (int x = 13; x < 87; ++x) {
          const uint32_t colour = picture.at(x, y);
          if (colour == 0xFFFFFF) {
            ++free;
            continue;
          }
          // Pixel centres are compared; 8 levels of 255 allow about 2.5 of the 80 pixels.
          wrong += std::fabs((colour >> 16) - 255 * c.u(x + 0.5)) > 8 ||
                   std::fabs((colour >> 8 & 255) - 255 * even(y + 0.5)) > 8;
        }
      EXPECT_EQ(wrong, 0) << c.what << holed;
      EXPECT_EQ(free > 0, holed) << c.what;
    }
}

// As a shape of its form is, with the same edges.
TEST(SurfaceTexture, CutsOutAQuad) {
  std::vector<uint8_t> texels;
  for (int i = 0; i < 400; ++i) {
    // Columns 5 to 9 and rows 10 to 14 are clear. At four pixels a texel that is x 30 to 50 and y
    // 50 to 70, with (40, 60) in the middle.
    const bool hole = i % 20 >= 5 && i % 20 < 10 && i / 20 >= 10 && i / 20 < 15;
    texels.insert(texels.end(), {200, 0, 0, uint8_t(hole ? 0 : 255)});
  }
  const double corners[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0};
  const HostSurface quad = sheet(2, 2, [](double, double) { return 0.0; }).mapped([](Vec3d p) {
    return p * 80.0 + Vec3d{10, 10, 0};
  });
  for (const uint32_t edges : {0, 1}) {
    Picture pictures[2];
    for (const bool asShape : {false, true}) {
      BoundView view(100, 100);
      rd_viewSmooth(view.view, 0, 4 + 8 + 32 + edges);
      rd_defineTexture(1, "t", 20, 20, 1, 0, texels.data());
      rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
      rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
      view.element(rd_defineFullMatSymb(0x00FF00, 0xFFFFFF, 1, 0, 0, 0, 0, nullptr, 0, 1),
                   [&](RDElement* e) { asShape ? rd_addShape(e, 4, corners, 1) : quad.add(e); });
      rd_paintFrame(view.view, 9, nullptr, nullptr);
      // Index 0 holds the surface and index 1 the shape, both drawn with the same view flags.
      pictures[asShape] = view.picture();
      save(pictures[asShape], std::string("cut out ") + (asShape ? "shape" : "surface") + (edges ? " edges" : ""));
    }
    EXPECT_EQ(pictures[0].at(40, 60), 0xFFFFFFu) << "in the hole";
    EXPECT_EQ(pictures[0].at(70, 70), 0xC80000u);
    EXPECT_TRUE(samePicture(pictures[0], pictures[1], 8)) << edges;
  }
}

}  // namespace
