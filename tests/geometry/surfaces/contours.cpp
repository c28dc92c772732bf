// Where a smooth surface turns away from the eye there is a line, in every display and at the exact place.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "tests/display/definition.h"
#include "tests/geometry/surfaces/host_surface.h"
#include "tests/support/exported_picture.h"

namespace {

constexpr int size = 500;
constexpr size_t steps = 1200;  // of an exact surface, each way

// The eye is at the origin and looks along -z.
struct Scene {
  const char* what;
  bool perspective;
  double width, distance;  // of the view, and where it has this width
  std::function<void(RDElement*)> add;
  // There are steps + 1 points in a row and as many rows, which is how ExactLines finds them.
  std::vector<Vec3d> points;  // of the exact surface, row after row
  // Set where the ends of the grid meet, so that they are not taken for a border.
  bool closed = false;

  // From eye space to pixels, with y turned over because rows count downwards. In perspective p.z
  // must be negative. With width 16 and distance 30, the point (5, 0, -30) has a scale of 31.25
  // and lands at (406.25, 250); twice as far away it would be half as far from the middle.
  Vec2d seen(Vec3d p) const {
    const double scale = size / width * (perspective ? distance / -p.z : 1);
    return {size / 2 + p.x * scale, size / 2 - p.y * scale};
  }
};

// Pixels on the contour and the border of the exact surface.
class ExactLines {
 public:
  // Keeps a reference to the scene, which must outlive this object.
  explicit ExactLines(const Scene& scene) : scene_(scene), contour_(size * size), all_(size * size) {
    const auto at = [&](size_t i, size_t j) -> const Vec3d& { return scene.points[j * (steps + 1) + i]; };
    std::vector<bool> front(steps * steps);
    for (size_t j = 0; j < steps; ++j)
      for (size_t i = 0; i < steps; ++i) {
        // The cross product of a cell's diagonals is its normal. In perspective its sign is taken
        // against the ray from the eye at the origin to the cell; in parallel all rays run along
        // z, so normal.z is enough.
        const Vec3d normal = cross(at(i + 1, j + 1) - at(i, j), at(i, j + 1) - at(i + 1, j));
        const bool here = front[j * steps + i] = (scene.perspective ? -dot(normal, at(i, j)) : normal.z) > 0;
        // Where two neighbouring cells face different ways, the side they share is a piece of the
        // contour. This finds it between columns, the next line between rows.
        if (i > 0 && here != front[j * steps + i - 1]) add(at(i, j), at(i, j + 1), contour_);
        if (j > 0 && here != front[(j - 1) * steps + i]) add(at(i, j), at(i + 1, j), contour_);
      }
    // The border joins only all_, since the checks for gaps and hits ask for the contour alone.
    all_ = contour_;
    for (size_t i = 0; i < steps && !scene.closed; ++i)
      for (const size_t end : {size_t(0), steps})
        add(at(i, end), at(i + 1, end), all_), add(at(end, i), at(end, i + 1), all_);
  }
  // Unlike isNear, which cuts its square off at the picture's edge, this needs x and y inside the
  // picture.
  bool isContour(int x, int y) const { return contour_[size_t(y * size + x)]; }
  bool isNear(int x, int y, int reach) const {
    for (int j = std::max(y - reach, 0); j <= std::min(y + reach, size - 1); ++j)
      for (int i = std::max(x - reach, 0); i <= std::min(x + reach, size - 1); ++i)
        if (all_[size_t(j * size + i)]) return true;
    return false;
  }

 private:
  void add(Vec3d a, Vec3d b, std::vector<bool>& pixels) const {
    // Drops what lies behind the eye or nearer than the camera's near plane at 0.1. The bend
    // starts at z = 10, and seen() would mirror such points or divide by zero.
    if (a.z > -0.1 || b.z > -0.1) return;
    const Vec2d p = scene_.seen(a), q = scene_.seen(b);
    // At least two samples a pixel leave no holes: a piece 3 pixels long gets n = 7, so 8 samples.
    // The limit keeps pieces close to the eye, which can be huge in the picture, from taking
    // forever.
    const int n = int(std::min(2 * length(q - p), 1000.0)) + 1;
    for (int k = 0; k <= n; ++k) {
      const Vec2d s = p + (q - p) * (double(k) / n);
      if (s.x >= 0 && s.y >= 0 && s.x < size && s.y < size) pixels[size_t(s.y) * size + size_t(s.x)] = true;
    }
  }
  const Scene& scene_;
  std::vector<bool> contour_, all_;
};

std::vector<Scene> scenes() {
  std::vector<Scene> all;
  // Hills that fold as they are seen from aslant.
  const Vec3d eye{6, -31, 17}, ahead = normalized(Vec3d{0, 37, -15}), up = cross({1, 0, 0}, ahead);
  HostSurface hills{{4, 4}, {5, 5}, {}, {}, {}, {evenKnots(4, 5), evenKnots(4, 5)}};
  for (int i = 0; i < 25; ++i) {
    // Rows have five poles, an odd number, so i % 2 makes a chessboard of heights 0 and 5.
    const Vec3d p = Vec3d{3.0 * (i % 5), 3.0 * (i / 5), i % 2 * 5.0} - eye;
    // Poles move into eye space, where what lies ahead has a negative z.
    hills.poles.push_back({p.x, dot(p, up), -dot(p, ahead)});
  }
  std::vector<Vec3d> points;
  hills.forEachPoint(int(steps), [&](Vec3d p, Vec2d) { points.push_back(p); });
  for (const bool perspective : {false, true})
    all.push_back({"hills", perspective, 14, 40, [=](RDElement* e) { hills.add(e); }, points});

  // A pipe that begins at a point, and bends to the left around an axis that leans to the eye.
  const auto addPipe = [&](Scene scene, Vec3d start, double radius, double tube, double sweep, double lean) {
    // The centre lies one radius to the left of start, so the sweep begins exactly there; away is
    // the direction in which it sets out.
    const Vec3d x{1, 0, 0}, axis{0, std::cos(lean), std::sin(lean)}, away = cross(axis, x), centre = start - x * radius;
    for (size_t j = 0; j <= steps; ++j)
      for (size_t i = 0; i <= steps; ++i) {
        const double a = sweep * double(i) / steps, b = 2 * M_PI * double(j) / steps, r = radius + tube * std::cos(b);
        // Angle a runs along the pipe and b around its tube. These points must describe the same
        // torus as the call below, or the displays are measured against the wrong surface.
        scene.points.push_back(centre + (x * std::cos(a) + away * std::sin(a)) * r + axis * (tube * std::sin(b)));
      }
    scene.add = [=](RDElement* e) {
      rd_addTorus(e, &x.x, &axis.x, &start.x, tube, tube, &x.x, &away.x, &centre.x, radius, radius, nullptr, sweep, 0);
    };
    all.push_back(std::move(scene));
  };
  // From inside, where the near wall hides the far one.
  addPipe({"bend", true, 100, 150, {}, {}}, {-15, 0, 10}, 1000, 20, M_PI / 2, 0);
  // A full turn closes the grid both ways. The ring reaches 5 + 2 = 7 to each side, just within
  // the half width of 8.
  addPipe({"ring", true, 16, 30, {}, {}, true}, {5, 0, -30}, 5, 2, 2 * M_PI, 0.5);
  return all;
}

TEST(Contour, LiesWhereTheSurfaceTurnsAway) {
  struct Display {
    const char* what;
    void (*mode)(RDView*, int32_t, uint32_t);
    uint32_t flags;
    bool clipped, exported;
  };
  const Display displays[] = {{"wires", rd_viewWireframe, 0, false, false},
                              {"clipped wires", rd_viewWireframe, 0, true, false},
                              {"exported", rd_viewWireframe, 0, false, true},
                              {"edges", rd_viewSmooth, 1, false, false},
                              {"hidden lines", rd_viewRasterHLine, 0, false, false}};
  const Definition left{{{-1, 0, 0, 0}}};
  // The loop keeps the list alive, and with it the scene that ExactLines refers to.
  for (const Scene& scene : scenes()) {
    const ExactLines exact(scene);
    for (const Display& display : displays) {
      BoundView view(size, size);
      const double eye[] = {0, 0, 0}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0}, reach = scene.width / 2;
      // Width and distance are the ones seen() uses, so that exact and drawn pixels can be
      // compared directly.
      rd_defineCamera(view.view, eye, ahead, up, -reach, reach, -reach, reach, 0.1, 4000, scene.distance,
                      scene.perspective);
      display.mode(view.view, 0, display.flags);
      if (display.clipped) {
        rd_defineTransClip(view.view, 1, 0, nullptr, 0, left.host());
        rd_pushTransClip(view.view, 1);
      }
      RDElement* const e = view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), scene.add);
      const Picture picture = display.exported ? exportedPicture(view) : view.paint();
      const std::string name = std::string(scene.what) + (scene.perspective ? ", " : " in parallel, ") + display.what;
      if (const char* folder = std::getenv("PICTURES")) picture.writePng(std::string(folder) + "/" + name + ".png");

      // Picking is tried in plain wires only.
      const bool wires = display.mode == rd_viewWireframe, located = wires && !display.clipped && !display.exported;
      const auto isLine = [&](int x, int y) {
        // In wires whatever is not paper is a line. The other displays also paint faces, so there
        // the line's colour decides: 0x0000C0 of the material is 0xC00000 in a picture.
        return wires ? picture.at(x, y) != paperColour : picture.at(x, y) == 0xC00000;
      };
      // Strays are line pixels with no exact line within 2 pixels, gaps are contour pixels with no
      // drawn line within 2, and unlocated counts picks that give the wrong answer.
      int lines = 0, strays = 0, gaps = 0, unlocated = 0;
      // The margin keeps the 5 by 5 squares below inside the picture.
      for (int y = 3; y < size - 3; ++y)
        for (int x = 3; x < size - 3; ++x) {
          // Only the left half is left after clipping, and the cut itself is kept out of the
          // count.
          if (display.clipped && x > size / 2 - 4) continue;
          lines += isLine(x, y);
          strays += isLine(x, y) && !exact.isNear(x, y, 2);
          bool drawn = false;
          // k runs through the square from -2 to 2 each way: k = 7 looks at (x, y - 1).
          for (int k = 0; k < 25; ++k) drawn |= isLine(x + k % 5 - 2, y + k / 5 - 2);
          // Asked of wires only, because faces may rightly hide a part of the contour.
          gaps += wires && exact.isContour(x, y) && !drawn;
          // Picks at about one pixel in 397. Those beside a line but not on the contour are left
          // out, as either answer would do there.
          if (!located || (x + y * 3) % 397 || (!exact.isContour(x, y) && exact.isNear(x, y, 5))) continue;
          const double point[] = {x + 0.5, y + 0.5, 0};
          double hit[3];
          // Counts both a contour that is not hit and a hit where there is none.
          unlocated += (rdi_locateElement(view.view, e, point, 3, 1, hit, nullptr) > 0) != exact.isContour(x, y);
        }
      // An empty picture would have no strays, so some lines must be there.
      EXPECT_GT(lines, 50) << name;
      EXPECT_EQ(strays, 0) << name;
      EXPECT_EQ(gaps, 0) << name;
      EXPECT_EQ(unlocated, 0) << name;
    }
  }
}

// The faces of a wavy surface may reach over its true contour, but must not hide its line.
TEST(Contour, HasNoGapsAroundWaves) {
  const HostSurface waves =
      sheet(4, 8, [](double x, double y) { return 0.3 * std::sin(9 * x + 2 * y) * std::cos(7 * y - 3 * x); });
  BoundView view(size, size);
  rd_viewSmooth(view.view, 0, 1);
  view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) { waves.add(e); });
  for (const int turn : {52, 242, 276, 372}) {
    // Lean runs from about -0.44 for turn 52, which looks down on the sheet, to 0.52 for turn 372,
    // which looks up at it from below.
    const double angle = turn * 2.4, lean = -0.6 + 0.003 * turn;
    const Vec3d ahead{std::cos(angle) * std::cos(lean), std::sin(angle) * std::cos(lean), std::sin(lean)};
    // Five units back from the middle of the sheet, the distance also given to the camera.
    const Vec3d eye = Vec3d{0.5, 0.5, 0} - ahead * 5.0;
    const double up[] = {0, 0, 1};
    rd_defineCamera(view.view, &eye.x, &ahead.x, up, -0.8, 0.8, -0.8, 0.8, 1, 9, 5, 0);
    const Picture picture = view.paint();
    const auto isPaper = [&](int x, int y) { return picture.at(x, y) == paperColour; };
    int gaps = 0;
    for (int y = 3; y < size - 3; ++y)
      for (int x = 3; x < size - 3; ++x) {
        // The outline is taken from the picture itself: painted pixels with paper on at least one
        // of their four sides.
        if (isPaper(x, y) || !(isPaper(x - 1, y) || isPaper(x + 1, y) || isPaper(x, y - 1) || isPaper(x, y + 1)))
          continue;
        bool drawn = false;
        for (int k = 0; k < 25; ++k) drawn |= picture.at(x + k % 5 - 2, y + k / 5 - 2) == 0xC00000;
        gaps += !drawn;
      }
    EXPECT_EQ(gaps, 0) << turn;
  }
}

// At the far end of a cylinder the contour turns into the rim without a notch.
TEST(Contour, IsOneLineWithTheRim) {
  // A wide line makes a notch at the joint large enough to be seen.
  constexpr double radius = 100, wide = 9;
  for (const double lean : {0.15, 0.5, 0.9, 1.3})
    for (const double turn : {0.0, 0.4, 1.1, 2.0}) {
      const Vec3d across{std::cos(turn), std::sin(turn), 0}, ahead{-std::sin(turn), std::cos(turn), 0}, eye{0, 0, 1};
      // The axis leans out of the picture towards the eye, so foot is the far end. As across stays
      // in the picture plane, the contour lies at plus and minus across.
      const Vec3d axis = ahead * std::cos(lean) + eye * std::sin(lean), side = cross(axis, across);
      const Vec3d foot = Vec3d{0, 0, -500} - axis * 60.0, top = foot + axis * 120.0;
      BoundView view(size, size);
      // The view is 500 units wide for 500 pixels, so one unit is one pixel and expectLine needs
      // no scale.
      const double origin[] = {0, 0, 0}, away[] = {0, 0, -1}, up[] = {0, 1, 0}, reach = size / 2.0;
      rd_defineCamera(view.view, origin, away, up, -reach, reach, -reach, reach, 1, 1000, 500, 0);
      rd_viewRasterHLine(view.view, 0, 0);
      rd_setRasterLineScale(view.view, wide);
      view.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0),
                   [&](RDElement* e) { rd_addCone(e, &across.x, &side.x, &foot.x, &top.x, radius, radius, 1); });
      const Picture picture = view.paint();
      int missing = 0;
      const auto expectLine = [&](const Vec3d& p) {
        // The half pixel turns a position into the index of the pixel centred there. Of the half
        // width of 4.5 only 3.3 is tested, which leaves room for rounding at the line's edges. The
        // cylinder stays within 117 pixels of the middle, so no index leaves the picture.
        const double x = reach + p.x - 0.5, y = reach - p.y - 0.5, most = wide / 2 - 1.2;
        for (int j = int(y - most); j <= int(y + most) + 1; ++j)
          for (int i = int(x - most); i <= int(x + most) + 1; ++i)
            missing += std::hypot(i - x, j - y) <= most && picture.at(i, j) != 0;
      };
      for (double t = 0; t <= M_PI; t += 0.01) {
        const Vec3d out = across * (radius * std::cos(t)) + side * (radius * std::sin(t));
        // Half a circle is enough, since directions away from the eye are turned round: the body
        // hides that half of the rim. Steps of 0.01 on a radius of 100 are one pixel apart.
        expectLine(foot + (out.z > 0 ? out : -out));
      }
      // Both contour lines start on the rim, where the half circle above ends, so the joints are
      // tested from both sides.
      for (double t = 0; t < 100; ++t)
        expectLine(foot + across * radius + axis * t), expectLine(foot - across * radius + axis * t);
      EXPECT_EQ(missing, 0) << "leaning " << lean << ", turned " << turn;
    }
}

}  // namespace
