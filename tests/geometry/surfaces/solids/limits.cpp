// Solids on both sides of the size at which they become patches, and on every road that leaves the element.
#include "tests/fx/texcoords/mapped_scene.h"
#include "tests/geometry/surfaces/solids/beside_surface.h"
#include "tests/support/exported_picture.h"

namespace {

constexpr double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1}, o[] = {0, 0, 0};
constexpr double top[] = {0, 0, 0.6}, aside[] = {0.3, 0.2, 0.6};

void save(const Picture& picture, const std::string& what) {
  if (const char* folder = std::getenv("PICTURES")) picture.writePng(std::string(folder) + "/" + what + ".png");
}

struct Seen {
  const char* what;
  AddSolid add;    // the larger radius is 1
  Vec3d at, from;  // a point of it, and from where it is seen
};

// `pixels`: of the radius.
Picture paintTextured(const Seen& solid, double pixels, uint32_t kind, const SolidDisplay& display) {
  MappedScene scene(200, 200);
  const double height = 200 / pixels, h = height / 2;
  const Vec3d direction = normalized(-solid.from), up{0, 0, 1}, eye = solid.at - direction * (20 * height);
  rd_defineCamera(scene.view, &eye.x, &direction.x, &up.x, -h, h, -h, h, height, 40 * height, 20 * height,
                  display.perspective);
  const Definition clip{{{0.8, -0.6, 0, 0.8 * solid.at.x - 0.6 * solid.at.y}}};
  if (display.clipped) {
    rd_defineTransClip(scene.view, 1, 0, nullptr, 0, clip.host());
    rd_pushTransClip(scene.view, 1);
  }
  scene.element(scene.symbology(scene.material({.kind = kind})), solid.add);
  return scene.paint();
}

// A view of 200 x 200 pixels has rings up to a radius of 400 pixels.
TEST(Limits, TexturesRunTheSameWayOnBothSides) {
  const auto cone = [&](const double* to, double r1, double r2, bool capped) {
    return [=](RDElement* e) { rd_addCone(e, x, y, o, to, r1, r2, capped); };
  };
  const Seen solids[] = {{"cylinder", cone(top, 1, 1, false), {0.8, 0.6, 0.3}, {1, 0.5, 0.4}},
                         {"cone", cone(top, 0.5, 1, false), {0.6, 0.45, 0.3}, {1, 0.5, 0.4}},
                         {"oblique", cone(aside, 1, 0.7, false), {0.9, 0.5, 0.3}, {1, 0.5, 0.4}},
                         {"top cap", cone(top, 1, 1, true), {0.6, 0.5, 0.6}, {0.1, 0.1, 1}},
                         {"bottom cap", cone(top, 1, 0.5, true), {0.6, 0.5, 0}, {0.1, 0.1, -1}},
                         {"oblique cap", cone(aside, 0.7, 1, true), {0.9, 0.6, 0.6}, {0.1, 0.1, 1}}};
  for (const Seen& solid : solids)
    for (const uint32_t kind : {MappingKind::Parametric, MappingKind::WorldSize})
      for (const SolidDisplay& display : {SolidDisplay{""},
                                          {" perspective", nullptr, true},
                                          {" clipped", nullptr, false, true},
                                          {" clipped perspective", nullptr, true, true}}) {
        const std::string name = std::string(solid.what) + display.what + (kind ? " in world size" : "");
        const Picture below = paintTextured(solid, 399.5, kind, display),
                      above = paintTextured(solid, 400.5, kind, display);
        save(below, name + " below"), save(above, name + " above");
        EXPECT_LT(below.count(paperColour), below.pixels.size()) << name;
        EXPECT_EQ(strays(below, above) + strays(above, below), 0) << name;
        EXPECT_LT(below.differences(above, 12 + deviceTolerance()), below.pixels.size() / 40) << name;
      }
}

// Halves of long faces would have it aslant.
TEST(Limits, TexturesRunStraightUpACone) {
  constexpr double size = 200, pixels = 90;
  for (const double tip : {0.0, 0.2, 0.6})
    for (const bool clipped : {false, true}) {
      MappedScene scene(size, size);
      scene.look({0, 0, 0.8}, {0, -1, 0}, size / pixels);
      const Definition section{{{-1, 0, 0, -0.95}}};
      if (clipped) rd_defineTransClip(scene.view, 1, 0, nullptr, 0, section.host()), rd_pushTransClip(scene.view, 1);
      const double end[] = {0, 0, 1.6};
      scene.element(scene.symbology(scene.material({})), [&](RDElement* e) { rd_addCone(e, x, y, o, end, 1, tip, 0); });
      const Picture seen = scene.paint();
      for (double turns = 0.65; turns < 0.85; turns += 0.013)
        for (double up = 0.1; up < 0.85; up += 0.05) {
          const Vec3d at = around(turns, 1 + (tip - 1) * up, 1.6 * up);
          const auto column = size_t(size / 2 + at.x * pixels), row = size_t(size / 2 - (at.z - 0.8) * pixels);
          const int red = int(seen.pixels[row * size_t(size) + column] >> 16 & 255);
          EXPECT_NEAR(red, 255 * turns, 3) << tip << clipped << " at " << turns << ", " << up;
        }
    }
}

// The far end of a pipe has fewer corners than the near one.
TEST(Limits, TexturesRunStraightUpAPipeInPerspective) {
  constexpr double size = 200;
  for (const bool clipped : {false, true}) {
    MappedScene scene(size, size);
    const Vec3d eye{0, -4, 5}, ahead = normalized(Vec3d{0, 4, -4.2}), right{1, 0, 0}, up = cross(right, ahead);
    rd_defineCamera(scene.view, &eye.x, &ahead.x, &up.x, -1, 1, -1, 1, 1, 20, 4, 1);
    const Definition section{{{-1, 0, 0, -0.95}}};
    if (clipped) rd_defineTransClip(scene.view, 1, 0, nullptr, 0, section.host()), rd_pushTransClip(scene.view, 1);
    const double end[] = {0, 0, 2};
    scene.element(scene.symbology(scene.material({})), [&](RDElement* e) { rd_addCone(e, x, y, o, end, 1, 1, 0); });
    const Picture seen = scene.paint();
    for (double turns = 0.62; turns < 0.88; turns += 0.013)
      for (double high = 0.1; high < 1.95; high += 0.1) {
        const Vec3d away = around(turns, 1, high) - eye;
        const double scale = 4 * size / 2 / dot(away, ahead);
        const int column = int(size / 2 + dot(away, right) * scale), row = int(size / 2 - dot(away, up) * scale);
        EXPECT_NEAR(int(seen.at(column, row) >> 16), 255 * turns, 4) << clipped << " at " << turns << ", " << high;
      }
  }
}

// A pole is a point like any other.
TEST(Limits, PolesHaveNoLines) {
  const Vec3d side{0.8, 0, 0.6}, axis{-0.6, 0, 0.8};
  for (const double radius : {45.0, 200.0, 2000.0}) {
    const Picture picture = paintSolid({"", rd_viewSmooth, false, false, nullptr, 1}, [&](RDElement* e) {
      const Vec3d centre = Vec3d{80, 80, 0} + axis * radius;
      rd_addSphere(e, &axis.x, &side.x, &centre.x, radius, nullptr, nullptr);
    });
    save(picture, "pole " + std::to_string(int(radius)));
    int lines = 0;
    for (int i = 0; i < 400; ++i) lines += picture.at(70 + i % 20, 70 + i / 20) == 0xC00000;
    EXPECT_EQ(lines, 0) << radius;
  }
}

// Cones have rings up to a radius of 50000 pixels; a sphere has them as long as all of it can be seen.
TEST(Limits, EveryDisplayIsTheSameOnBothSides) {
  const Vec3d tilted{0.8, 0, 0.6}, down{0, 1, 0}, axis{-0.6, 0, 0.8};
  const SolidDisplay modes[] = {{"wires", rd_viewWireframe},
                                {"faces"},
                                {"edges", rd_viewSmooth, false, false, nullptr, 1},
                                {"hidden lines", rd_viewRasterHLine},
                                {"clipped wires", rd_viewWireframe, false, true},
                                {"clipped edges", rd_viewSmooth, false, true, nullptr, 1},
                                {"edges in perspective", rd_viewSmooth, true, false, nullptr, 1}};
  const auto compare = [](const Picture& a, const Picture& b, const std::string& name) {
    save(a, name + " below"), save(b, name + " above");
    EXPECT_LT(a.count(paperColour), a.pixels.size()) << name;
    const bool filled = a.count(paperColour) < a.pixels.size() / 2;
    EXPECT_EQ(strays(a, b, filled) + strays(b, a, filled), 0) << name;
  };
  for (const SolidDisplay& mode : modes) {
    const auto cone = [&](double size, bool capped) {
      return paintSolid(mode, [&](RDElement* e) {
        const Vec3d from = Vec3d{80, 80, 0} - (tilted * 0.6 + down * 0.8) * size, to = from + Vec3d{20, 10, 60};
        rd_addCone(e, &tilted.x, &down.x, &from.x, &to.x, size, 0.9 * size, capped);
      });
    };
    for (const bool capped : {false, true})
      compare(cone(49999, capped), cone(50001, capped), std::string(capped ? "solid " : "tube ") + mode.what);
    if (mode.clipped || mode.perspective) continue;
    const auto sphere = [&](double from) {
      Picture picture = paintSolid(mode, [&](RDElement* e) {
        const Vec3d centre{from, 80, 0};
        rd_addSphere(e, &axis.x, &tilted.x, &centre.x, 45, nullptr, nullptr);
      });
      const size_t shift = size_t(from) - 44;
      picture.pixels.erase(picture.pixels.begin(), picture.pixels.begin() + ptrdiff_t(shift));
      picture.pixels.resize(picture.pixels.size() + shift, paperColour);
      return picture;
    };
    compare(sphere(47), sphere(44), std::string("sphere ") + mode.what);
  }
}

// Whoever looks at a solid sees the same outline: the painter, the cursor and an export.
TEST(Limits, SolidsAreTheSameToAll) {
  const Vec3d tilted{0.8, 0, 0.6}, down{0, 1, 0}, axis{-0.6, 0, 0.8};
  const auto cone = [&](RDElement* e, Vec3d at, double size) {
    const Vec3d end = at + Vec3d{0.5, 0.3, 1} * size;
    rd_addCone(e, &tilted.x, &down.x, &at.x, &end.x, size, 0.6 * size, 1);
  };
  const auto sphere = [&](RDElement* e, Vec3d at, double size) {
    rd_addSphere(e, &axis.x, &tilted.x, &at.x, size, nullptr, nullptr);
  };
  const auto bend = [&](RDElement* e, Vec3d at, double size) {
    const Vec3d start = at + tilted * size;
    rd_addTorus(e, &tilted.x, &axis.x, &start.x, size / 3, size / 3, &tilted.x, &down.x, &at.x, size, size, nullptr,
                M_PI / 2, 1);
  };
  using Add = std::function<void(RDElement*, Vec3d, double)>;
  for (const auto& [what, add] : {std::pair<const char*, Add>{"cone", cone}, {"sphere", sphere}, {"bend", bend}})
    for (const double size : {45.0, 600.0})
      for (const bool filled : {true, false})
        for (const bool clipped : {false, true}) {
          const std::string name = std::string(what) + " " + std::to_string(int(size)) + (filled ? "" : " wires") +
                                   (clipped ? " clipped" : "");
          BoundView view(pictureSize, pictureSize);
          (filled ? rd_viewSmooth : rd_viewWireframe)(view.view, 0, 0);
          const Definition clip{{{-1, 0.2, 0.1, -80}}};
          if (clipped) {
            rd_defineTransClip(view.view, 1, 0, nullptr, 0, clip.host());
            rd_pushTransClip(view.view, 1);
          }
          const Vec3d middle{80, 80, 0}, at = size < 100 ? middle : middle - (tilted * 0.7 + down * 0.7) * size;
          RDElement* const e =
              view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* open) { add(open, at, size); });
          const Picture painted = view.paint();
          int unlike = 0, found = 0;
          for (int j = 5; j < pictureSize; j += 10)
            for (int i = 5; i < pictureSize; i += 10) {
              // The cursor finds what lies up to 3 pixels away.
              int covered = 0;
              for (int k = 0; k < 81; ++k) covered += painted.at(i + k % 9 - 4, j + k / 9 - 4) != paperColour;
              if (covered != 0 && covered != 81) continue;
              const double point[] = {double(i), double(j), 0};
              double hit[3];
              const bool located = rdi_locateElement(view.view, e, point, 1, 1, hit, nullptr) > 0;
              unlike += located != (covered > 0), found += located;
            }
          const Picture exported = exportedPicture(view);
          save(painted, name), save(exported, name + " exported");
          EXPECT_EQ(unlike, 0) << name << " located";
          EXPECT_TRUE(found || !filled) << name;
          // Between lines that meet, single pixels are free by chance.
          EXPECT_EQ(strays(painted, exported, filled) + strays(exported, painted, filled), 0) << name << " exported";
        }
}

// Solids that are drawn at once go into a capture instead, and from there into the next paint.
TEST(Limits, CapturesKeepSolids) {
  const double middle[] = {60, 60, 0}, end[] = {70, 50, 40}, other[] = {80, 90, 0};
  const auto draw = [&](RDView* view) {
    rd_matSymb(view, 0, 0x0000C0, 0xFFC080, 1, 0);
    rdi_displayCone(view, nullptr, x, y, middle, end, 30, 20, 1);
    rdi_displayTorus(view, nullptr, x, y, other, 40, 10, 0, 2, 1);
    rdi_endPaint(view);
  };
  BoundView atOnce(pictureSize, pictureSize), captured(pictureSize, pictureSize);
  for (BoundView* view : {&atOnce, &captured}) rd_viewSmooth(view->view, 0, 0);
  ASSERT_EQ(rdi_beginPaint(atOnce.view, 9, nullptr, nullptr, 1), 0);
  draw(atOnce.view);
  const Picture drawn = atOnce.picture();
  EXPECT_LT(drawn.count(paperColour), drawn.pixels.size() - 3000);

  ASSERT_EQ(rdi_beginPaintCapture(captured.view), 0);
  draw(captured.view);
  EXPECT_EQ(captured.picture().count(0), captured.picture().pixels.size()) << "nothing is drawn yet";
  EXPECT_TRUE(samePicture(captured.paint(), drawn, 2));
}

}  // namespace
