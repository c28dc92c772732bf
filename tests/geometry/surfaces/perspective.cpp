// Seen from near, where the depth decides how fine a surface is.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <string>

#include "tests/geometry/surfaces/host_surface.h"
#include "tests/support/bound_view.h"

namespace {

// A sphere of radius 1 around the origin, seen from ever nearer: its outline is a circle, and close to it, it fills the
// view.
TEST(Surface, IsRoundInPerspective) {
  for (const double distance : {20.0, 3.0, 1.5, 1.01}) {
    BoundView view(200, 200);
    const double eye[] = {0.3 * distance, -0.4 * distance, distance * std::sqrt(0.75)}, up[] = {0, 1, 0};
    const double direction[] = {-eye[0], -eye[1], -eye[2]};
    rd_defineCamera(view.view, eye, direction, up, -1, 1, -1, 1, 0.001, 100, 1, 1);
    rd_viewSmooth(view.view, 0, 0);
    view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) { unitSphere().add(e); });
    const Picture picture = view.paint();
    if (const char* folder = std::getenv("PICTURES"))
      picture.writePng(std::string(folder) + "/eye" + std::to_string(int(100 * distance)) + ".png");
    const double radius = 100 / std::sqrt(distance * distance - 1);
    int wrong = 0;
    for (int y = 0; y < 200; ++y)
      for (int x = 0; x < 200; ++x) {
        const double off = std::hypot(x + 0.5 - 100, y + 0.5 - 100) - radius;
        wrong += std::fabs(off) > 2 && (off < 0) == (picture.at(x, y) == 0xFFFFFF);
      }
    EXPECT_EQ(wrong, 0) << "from " << distance;
  }
}

// The sides of a revolved outline share their ends with its caps, which need fewer points there.
TEST(Surface, ShadesAShaftThatPassesTheEyeLikeACone) {
  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1}, middle[] = {0, 0, 0};
  const double outline[] = {-80, 0, 0, -80, 0, 12, 80, 0, 12, 80, 0, 0}, eye[] = {25, -15, 7.5},
               ahead[] = {1, 0.6, -0.3};
  const auto paint = [&](auto add) {
    BoundView view(150, 200);
    rd_defineCamera(view.view, eye, ahead, z, -30, 30, -40, 40, 1, 500, 30, 1);
    rd_viewSmooth(view.view, 0, 4 | 8);
    const float white[] = {1, 1, 1};
    rd_defineFullRenderMaterial(1, white, white, nullptr, 0.7, 0.3, 40, 0, 0, 0.4, 0, nullptr, 0);
    view.element(rd_defineMatSymbExt(0x808080, 0x808080, 1, 0, 0, 0, 0, 0, 1), add);
    return view.paint();
  };
  const Picture cone = paint([&](RDElement* e) { rd_addCone(e, y, z, outline, outline + 9, 12, 12, 1); });
  const Picture revolved = paint([&](RDElement* e) {
    rd_beginSweepRevolve(e, nullptr, nullptr, middle, 0, 0, x, 2 * M_PI, 1);
    rd_addLineStrip(e, 4, outline), rd_endSweep(e);
  });
  EXPECT_LE(revolved.differences(cone, 3), 20u);  // pixels of the outline
}

}  // namespace
