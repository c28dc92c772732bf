// Zoomed in on the rim of something large, a view shows and exports it in its place.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "base/vec.h"
#include "tests/support/exported_picture.h"

namespace {

constexpr int size = 200;  // pixels, which show 2.5 units

TEST(FarZoom, ShowsLargeThingsInTheirPlace) {
  const double turn = 0.7, c = std::cos(turn), s = std::sin(turn);
  const Vec3d up{0, 0, 1}, x{1, 0, 0}, y{0, 1, 0}, middle, foot{0, 0, -5};
  // Each passes through r * c, r * s, and lies inside of it.
  const auto square = [=](double r) {
    return std::vector<Vec3d>{
        {r * (c + s), r * (s - c), 0}, {r * (c - s), r * (s + c), 0}, {-r * s, r * c, 0}, {r * s, -r * c, 0}};
  };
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
      const double r = what == std::string("sphere") ? radius / 10 : radius;
      BoundView view(size, size);
      rd_viewWireframe(view.view, 0, 0);
      const double eye[] = {r * c, r * s, 50}, down[] = {0, 0, -1};
      rd_defineCamera(view.view, eye, down, &y.x, -1.25, 1.25, -1.25, 1.25, 10, 100, 50, 0);
      view.element(rd_defineMatSymb(0, 0, 1, 0), [&, &draw = add](RDElement* e) { draw(e, radius); });
      const Picture painted = view.paint(), exported = exportedPicture(view);
      for (const Picture* picture : {&painted, &exported}) {
        double farthest = -size;  // of what is drawn, beyond the rim
        for (int i = 0; i < size * size; ++i) {
          const double px = i % size - 99.5, py = 99.5 - int(i / size);
          if (picture->pixels[size_t(i)] != paperColour && std::fabs(px * s - py * c) < 50)
            farthest = std::max(farthest, px * c + py * s);
        }
        EXPECT_NEAR(farthest, 0, 2) << what << ' ' << radius << (picture == &exported ? " exported" : "");
      }
    }
}

}  // namespace
