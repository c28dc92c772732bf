// Surfaces painted and read back: their outline is that of the exact surface, and nothing shows through them.
#include <gtest/gtest.h>

#include <cstdlib>

#include "tests/geometry/surfaces/host_surface.h"
#include "tests/support/bound_view.h"

namespace {

constexpr int size = 200;

Vec3d turned(Vec3d p, double a, double b) {
  p = {p.x * std::cos(a) - p.y * std::sin(a), p.x * std::sin(a) + p.y * std::cos(a), p.z};
  return {p.x, p.y * std::cos(b) - p.z * std::sin(b), (p.y * std::sin(b) + p.z * std::cos(b)) * 0.3};
}

// Pixels that points of the exact surface fall into.
class Covered {
 public:
  explicit Covered(const HostSurface& s, int steps = 1000) : seen_(size * size) {
    s.forEachPoint(steps, [&](Vec3d p) {
      const int x = int(std::floor(p.x)), y = int(std::floor(p.y));
      if (x >= 0 && y >= 0 && x < size && y < size) seen_[size_t(y * size + x)] = true;
    });
  }
  // Whether all, or any, pixels within `reach` are covered.
  bool all(int x, int y, int reach) const { return count(x, y, reach, false) == 0; }
  bool any(int x, int y, int reach) const { return count(x, y, reach, true) > 0; }

 private:
  int count(int x, int y, int reach, bool what) const {
    int n = 0;
    for (int j = std::max(y - reach, 0); j <= std::min(y + reach, size - 1); ++j)
      for (int i = std::max(x - reach, 0); i <= std::min(x + reach, size - 1); ++i)
        n += seen_[size_t(j * size + i)] == what;
    return n;
  }
  std::vector<bool> seen_;
};

struct Case {
  const char* what;
  HostSurface surface;  // about one unit wide, around the origin
  int steps = 1000;
};

std::vector<Case> cases() {
  const auto centred = [](HostSurface s) { return s.mapped([](Vec3d p) { return p - Vec3d{0.5, 0.5, 0}; }); };
  const auto bumps = [](double x, double y) { return 0.4 * std::sin(9 * x) * std::cos(7 * y); };
  return {
      {"sphere", unitSphere().mapped([](Vec3d p) { return p * 0.5; })},
      {"torus",
       revolved(
           {{0.5, 0}, {0.5, 0.2}, {0.3, 0.2}, {0.1, 0.2}, {0.1, 0}, {0.1, -0.2}, {0.3, -0.2}, {0.5, -0.2}, {0.5, 0}},
           {1, M_SQRT1_2, 1, M_SQRT1_2, 1, M_SQRT1_2, 1, M_SQRT1_2, 1},
           {0, 0, 0.25, 0.25, 0.5, 0.5, 0.75, 0.75, 1, 1})},
      {"saddle", centred(sheet(2, 2, [](double x, double y) { return x * y * 0.8; }))},
      {"patches", centred(sheet(4, 9, bumps))},
      {"10 x 10", centred(sheet(11, 11, bumps)), 500}};
}

TEST(Surface, HasTheOutlineOfTheExactOne) {
  for (const Case& c : cases())
    for (const double scale : {5.0, 60.0, 170.0, 2000.0}) {
      const Vec3d focus = scale > 1000 ? c.surface.point(0.35, 0.55) : Vec3d();
      const HostSurface placed = c.surface.mapped([&](Vec3d p) {
        return turned(p - focus, 0.4, 0.9) * scale + Vec3d{100, 100, 0};
      });
      BoundView view(size, size);
      rd_viewSmooth(view.view, 0, 0);
      view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) { placed.add(e); });
      const Picture picture = view.paint();
      if (const char* folder = std::getenv("PICTURES"))
        picture.writePng(std::string(folder) + "/" + c.what + std::to_string(int(scale)) + ".png");
      if (scale > 1000) {
        EXPECT_EQ(picture.count(0xFFFFFF), 0u) << c.what << " fills the view";
        continue;
      }
      const Covered exact(placed, c.steps);
      int holes = 0, strays = 0;
      for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
          const bool paper = picture.at(x, y) == 0xFFFFFF;
          holes += paper && exact.all(x, y, 2) && std::min(x, y) > 2 && std::max(x, y) < size - 3;
          strays += !paper && !exact.any(x, y, 2);
        }
      EXPECT_EQ(holes, 0) << c.what << " at " << scale;
      EXPECT_EQ(strays, 0) << c.what << " at " << scale;
    }
}

}  // namespace
