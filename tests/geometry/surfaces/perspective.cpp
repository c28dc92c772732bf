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

}  // namespace
