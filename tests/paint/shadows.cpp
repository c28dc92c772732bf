#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "draw/projection.h"
#include "draw/view_record.h"
#include "platform/os.h"
#include "tests/display/definition.h"
#include "tests/support/bound_view.h"
#include "tests/support/seeds.h"
#include "tests/view/scene.h"

namespace {

struct Triangle {
  Vec3d a, b, c;
};
using Triangles = std::vector<Triangle>;

void add(Triangles& to, const Vec3d& a, const Vec3d& b, const Vec3d& c, const Vec3d& d) {
  to.push_back({a, b, c}), to.push_back({c, d, a});
}
Triangles box(const Vec3d& low, const Vec3d& high) {
  const auto at = [&](int x, int y, int z) {
    return Vec3d{x ? high.x : low.x, y ? high.y : low.y, z ? high.z : low.z};
  };
  Triangles all;
  add(all, at(0, 0, 0), at(0, 1, 0), at(1, 1, 0), at(1, 0, 0)),
      add(all, at(0, 0, 1), at(1, 0, 1), at(1, 1, 1), at(0, 1, 1));
  add(all, at(0, 0, 0), at(1, 0, 0), at(1, 0, 1), at(0, 0, 1)),
      add(all, at(0, 1, 0), at(0, 1, 1), at(1, 1, 1), at(1, 1, 0));
  add(all, at(0, 0, 0), at(0, 0, 1), at(0, 1, 1), at(0, 1, 0)),
      add(all, at(1, 0, 0), at(1, 1, 0), at(1, 1, 1), at(1, 0, 1));
  return all;
}
Triangles square(double half, double z = 0) {
  Triangles all;
  add(all, {-half, -half, z}, {half, -half, z}, {half, half, z}, {-half, half, z});
  return all;
}

// Where a ray meets a triangle, counted in its lengths; below 0 when it does not.
double meet(const Vec3d& from, const Vec3d& ray, const Triangle& t) {
  const Vec3d u = t.b - t.a, v = t.c - t.a, p = cross(ray, v), s = from - t.a;
  const double det = dot(u, p);
  if (std::abs(det) < 1e-12) return -1;
  const Vec3d q = cross(s, u);
  const double x = dot(s, p) / det, y = dot(ray, q) / det;
  return x >= 0 && y >= 0 && x + y <= 1 ? dot(v, q) / det : -1;
}

struct Light {
  int channel;  // 0 red, 1 green: the ambient light is blue
  bool placed;
  Vec3d at;          // position, or the direction of travel
  double angle = 0;  // of a cone
  Vec3d direction = {};
};

struct Camera {
  Vec3d eye, ahead, up;
  double width, height, near, far, distance;
  bool perspective;
  void define(RDView* view) const {
    rd_defineCamera(view, &eye.x, &ahead.x, &up.x, -width / 2, width / 2, -height / 2, height / 2, near, far, distance,
                    perspective);
  }
  // The ray through a place of the view plane.
  std::pair<Vec3d, Vec3d> ray(Vec2d at) const {
    const Vec3d front = normalized(ahead), right = normalized(cross(front, up)), above = cross(right, front);
    const Vec3d aside = right * at.x + above * at.y;
    return perspective ? std::pair(eye, front * distance + aside) : std::pair(eye + aside, front);
  }
};

constexpr int columns = 160, rows = 120;

struct ShadowScene : BoundView {
  RDView* const lit;  // the view itself, or its viewlet
  Camera camera{{30, -60, 60}, {-30, 60, -60}, {0, 0, 1}, 40, 30, 20, 400, 90, false};
  Triangles triangles;
  std::vector<Light> lights;
  double grazing = 0.02;  // cosine of the angle at which light is as good as dark

  explicit ShadowScene(bool perspective = false, RDView* viewlet = nullptr)
      : BoundView(columns, rows, 0, 0, 0), lit(viewlet ? viewlet : view) {
    rd_viewPhong(lit, 0, 0);
    const float blue[] = {0, 0, 0.3f};
    rd_addAmbientLight(lit, blue);
    camera.perspective = perspective;
    camera.define(lit);
  }
  // What hides and is seen; `draw` draws it in its own way.
  template <class Draw>
  RDElement* body(const Triangles& all, Draw draw, uint32_t colour = 0xFFFFFF) {
    RDElement* const e = rd_beginElement(cache, nextId++, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(colour, colour, 1, 0));
    draw(e);
    rd_endElement(e);
    rd_assignElementToView(lit, e, 0);
    triangles.insert(triangles.end(), all.begin(), all.end());
    return e;
  }
  RDElement* mesh(const Triangles& all, uint32_t colour = 0xFFFFFF) {
    std::vector<double> points;
    std::vector<int32_t> indices;
    for (const Triangle& t : all)
      for (const Vec3d& p : {t.a, t.b, t.c}) {
        points.insert(points.end(), {p.x, p.y, p.z});
        indices.push_back(int32_t(indices.size()) + 1);
      }
    const auto draw = [&](RDElement* e) {
      rd_addIndexedPolys(e, 3, int32_t(indices.size()), indices.data(), nullptr, nullptr, points.data(), nullptr,
                         nullptr, nullptr, 0);
    };
    return body(all, draw, colour);
  }
  void light(const Light& l) {
    float colour[3] = {};
    colour[l.channel] = 0.6f;
    const double* direction = l.placed ? l.angle ? &l.direction.x : nullptr : &l.at.x;
    rd_addLight(lit, colour, 1, l.placed ? &l.at.x : nullptr, direction, l.angle, l.angle);
    lights.push_back(l);
  }

  // The view on a page, around its middle.
  Picture plot(int width, double angle, bool mirror) {
    const float black[] = {0, 0, 0};
    EXPECT_EQ(rd_assignPlot(view, columns, rows, 80, 60, width, angle, 1, mirror, 1, columns, rows, black), 0);
    camera.define(view);
    EXPECT_EQ(rd_plotTile(view, 0, nullptr, nullptr), 0);
    Picture page{columns, rows, std::vector<uint32_t>(columns * rows)};
    rd_copyHealToBGRA(view, 0, 0, 4 * columns, columns, rows, page.pixels.data());
    return page;
  }

  // The view in its window again, which keeps the page's turn.
  Picture paintAgain() {
    rd_assignDC(view, rdw_dc(window), size, corner, size, nullptr);
    camera.define(view);
    return paint();
  }

  // Whether the light reaches what is seen there; a negative number where that is not to be seen.
  int reaches(const Light& l, Vec2d at) const {
    const auto [from, ray] = camera.ray(at);
    double nearest = 1e30;
    const Triangle* seen = nullptr;
    for (const Triangle& t : triangles) {
      const double s = meet(from, ray, t), depth = s * dot(ray, normalized(camera.ahead));
      if (s > 0 && depth > camera.near && depth < camera.far && s < nearest) nearest = s, seen = &t;
    }
    if (!seen) return -1;
    const Vec3d p = from + ray * nearest, towards = l.placed ? l.at - p : -l.at;
    const Vec3d normal = normalized(cross(seen->b - seen->a, seen->c - seen->a));
    for (const Vec3d& end : {seen->a, seen->b, seen->c}) {  // the corners are what is lit
      const double slant = dot(normal, normalized(l.placed ? l.at - end : -l.at)) * (dot(normal, ray) > 0 ? -1 : 1);
      if (std::abs(slant) < grazing) return -1;
      if (slant < 0) return 0;
    }
    if (l.angle && dot(normalized(-towards), normalized(l.direction)) < std::cos(l.angle / 2)) return 0;
    for (const Triangle& t : triangles) {
      const double s = meet(p, towards, t);
      if (s > 1e-7 && (!l.placed || s < 1)) return 0;
    }
    return 1;
  }
  // How many pixels in a part of the viewport are not as computed anywhere within a pixel of them.
  int wrong(const Picture& picture) const { return wrong(picture, lit->renderState.viewport); }
  int wrong(const Picture& picture, const Rect& part) const {
    const RDRenderState& state = lit->renderState;
    const Rect& port = state.viewport;
    int count = 0;
    for (const Light& l : lights)
      for (int y = part.y + 1; y + 1 < part.y + part.h; ++y)
        for (int x = part.x + 1; x + 1 < part.x + part.w; ++x) {
          const bool bright = picture.at(x, y) >> (16 - 8 * l.channel) & 0xFF;
          const auto fits = [&](double dx, double dy) {
            Vec2d at{((x - port.x + dx) / port.w - 0.5) * camera.width,
                     (0.5 - (y - port.y + dy) / port.h) * camera.height};
            if (state.plotRotated) at = turned(state.plotInverse, at);
            if (std::abs(at.x) > camera.width / 2 || std::abs(at.y) > camera.height / 2) return !bright;
            return reaches(l, at) != !bright;
          };
          bool found = fits(0, 0);
          for (int i = 0; i < 1600 && !found; ++i) found = fits(i % 40 / 20.0 - 1, i / 40 / 20.0 - 1);
          count += !found;
        }
    return count;
  }
};

const Light sun{0, false, {-1, 0.5, -1.2}}, otherSun{1, false, {0.3, 1, -1}};
const Light lamp{0, true, {-7, -6, 2}}, highLamp{1, true, {9, 0, 14}};

TEST(Shadows, OfABoxFallWhereTheyAreComputed) {
  for (const bool perspective : {false, true})
    for (const std::vector<Light>& lights :
         {std::vector{sun}, {sun, otherSun}, {lamp}, {lamp, otherSun}, {highLamp, sun}}) {
      ShadowScene scene(perspective);
      scene.mesh(square(18)), scene.mesh(box({-3, -2, 0.5}, {3, 2, 5}));
      for (const Light& l : lights) scene.light(l);
      EXPECT_EQ(scene.wrong(scene.paint()), 0) << perspective << ' ' << lights.size() << ' ' << lights[0].at.x;
    }
}

TEST(Shadows, OfAnyTriangles) {
  forEachSeed(20, [](uint32_t seed) {
    std::minstd_rand random(seed);
    const auto number = [&](double low, double high) { return std::uniform_real_distribution(low, high)(random); };
    ShadowScene scene(seed & 1);
    scene.mesh(square(18));
    const auto corner = [&] { return Vec3d{number(-9, 9), number(-9, 9), number(0.2, 9)}; };
    for (int meshes = 0; meshes < 3; ++meshes) {
      Triangles all;
      for (int i = 0; i < 4; ++i) all.push_back({corner(), corner(), corner()});
      scene.mesh(all);
    }
    scene.light({0, false, {number(-1, 1), number(-1, 1), -1}});
    scene.light({1, true, {number(-12, 12), number(-12, 12), number(0, 12)}});
    EXPECT_EQ(scene.wrong(scene.paint()), 0);
  });
}

// A square with a square hole.
Triangles frame(double half, double hole, double z) {
  Triangles all;
  const auto part = [&](double x0, double y0, double x1, double y1) {
    add(all, {x0, y0, z}, {x1, y0, z}, {x1, y1, z}, {x0, y1, z});
  };
  part(-half, -half, half, -hole), part(-half, hole, half, half);
  part(-half, -hole, -hole, hole), part(hole, -hole, half, hole);
  return all;
}
// Around the z axis: from a radius at one height to another one.
Triangles band(double r0, double z0, double r1, double z1) {
  Triangles all;
  constexpr int n = 48;
  for (int i = 0; i < n; ++i) {
    const auto at = [](double r, double z, int k) {
      return Vec3d{r * std::cos(k * 2 * M_PI / n), r * std::sin(k * 2 * M_PI / n), z};
    };
    add(all, at(r0, z0, i), at(r0, z0, i + 1), at(r1, z1, i + 1), at(r1, z1, i));
  }
  return all;
}

// As trees are, which stand in the shadow of houses.
TEST(Shadows, FallOnWhatIsCutOutOfAPicture) {
  constexpr int n = 256;
  std::vector<uint32_t> texels;
  const auto isInside = [](int texel) { return texel >= n / 4 && texel < n * 3 / 4; };
  for (int i = 0; i < n * n; ++i) texels.push_back(isInside(i % n) && isInside(i / n) ? 0 : ~0u);
  rd_defineTexture(1, nullptr, n, n, 1, 6, texels.data());
  rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
  for (const bool perspective : {false, true}) {
    ShadowScene scene(perspective);
    scene.mesh(square(18)), scene.mesh(box({-1, -3, 5}, {5, 1, 6}));
    scene.body(frame(6, 3, 2), [](RDElement* e) {
      const double corners[] = {-6, -6, 2, 6, -6, 2, 6, 6, 2, -6, 6, 2};
      rd_setElemMatSymb(e, rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, 1));
      rd_addShape(e, 4, corners, 1);
    });
    scene.light(sun), scene.light(highLamp);
    EXPECT_EQ(scene.wrong(scene.paint()), 0) << perspective;
  }
}

TEST(Shadows, OfEveryKindOfCaster) {
  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, foot[] = {0, 0, 1}, top[] = {0, 0, 6};
  struct Case {
    const char* name;
    std::function<void(ShadowScene&)> add;
  };
  const Case cases[] = {
      {"open mesh", [](ShadowScene& s) { s.mesh(square(3, 4)); }},
      {"meshes that touch themselves and each other",
       [](ShadowScene& s) {
         Triangles both = box({-4, -2, 1}, {0, 2, 4});
         const Triangles other = box({0, 2, 1}, {3, 5, 4});
         both.insert(both.end(), other.begin(), other.end());
         s.mesh(both), s.mesh(box({-4, -2, 4}, {0, 2, 5}));
       }},
      {"solid in a solid",
       [](ShadowScene& s) {
         s.mesh(box({-3, -3, 1}, {3, 3, 6})), s.mesh(box({-1, -1, 2}, {1, 1, 8}));
       }},
      {"cone",
       [&](ShadowScene& s) {
         s.grazing = 0.2;
         s.body(band(4, 1, 0, 6), [&](RDElement* e) { rd_addCone(e, x, y, foot, top, 4, 0, 0); });
       }},
      {"projection through a point",
       [](ShadowScene& s) {
         const Vec3d waist{0, 0, 4}, corners[] = {{-3, -2, 1}, {3, -2, 1}, {3, 2, 1}, {-3, 2, 1}};
         const auto across = [&](Vec3d p) { return waist * 2.0 - p; };
         Triangles all;
         add(all, corners[3], corners[2], corners[1], corners[0]);
         add(all, across(corners[0]), across(corners[1]), across(corners[2]), across(corners[3]));
         for (size_t i = 0; i < 4; ++i) {
           const Vec3d &a = corners[i], &b = corners[(i + 1) % 4];
           all.push_back({a, b, waist}), all.push_back({across(b), across(a), waist});
         }
         s.body(all, [&](RDElement* e) {
           rd_beginSweepProject(e, 1);
           for (const bool last : {false, true}) {
             std::vector<double> points;
             for (size_t i = 0; i < 5; ++i) {
               const Vec3d p = last ? across(corners[i % 4]) : corners[i % 4];
               points.insert(points.end(), {p.x, p.y, p.z});
             }
             rd_addLineStrip(e, 5, points.data());
           }
           rd_endSweep(e);
         });
       }},
      {"trimmed surface",
       [](ShadowScene& s) {
         s.body(frame(5, 2, 4), [](RDElement* e) {
           rd_beginBSplineSurface(e);
           rd_addBSplineSurface(e, 2, 2, 0, 0, 2, 2, 0, 0, nullptr, nullptr, 1);
           const double poles[2][6] = {{-5, -5, 4, 5, -5, 4}, {-5, 5, 4, 5, 5, 4}};
           for (const double* row : poles) rd_addBSplineRow(e, row, nullptr, 0);
           const double hole[] = {0.3, 0.3, 0.7, 0.3, 0.7, 0.7, 0.3, 0.7};
           rd_addBSplineTrim(e, 4, hole);
           rd_endBSplineSurface(e);
         });
       }},
      {"before the near plane",
       [](ShadowScene& s) {
         s.camera.near = 82, s.camera.define(s.view);
         s.mesh(box({0, -8, 10}, {6, -4, 14}));
       }},
      {"across the near plane",
       [](ShadowScene& s) {
         s.camera.near = 88, s.camera.define(s.view);
         s.mesh(box({-3, -2, 0.5}, {3, 2, 7}));
       }},
  };
  for (const Case& c : cases)
    for (const bool perspective : {false, true}) {
      ShadowScene scene(perspective);
      scene.mesh(square(18)), c.add(scene);
      scene.light(sun), scene.light(highLamp);
      EXPECT_EQ(scene.wrong(scene.paint()), 0) << c.name << ' ' << perspective;
    }
}

// Alone it has no shadow but its own, which begins where no light is left: all looks as without.
TEST(Shadows, OfARoundSurfaceOnItselfHaveNoTeeth) {
  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1}, centre[] = {100, 75, 0}, end[] = {150, 75, 30};
  const double foot[] = {100, 145, 0}, tip[] = {100, 5, 0};
  const std::function<void(RDElement*)> surfaces[] = {
      [&](RDElement* e) { rd_addSphere(e, z, x, centre, 60, nullptr, nullptr); },
      [&](RDElement* e) { rd_addCone(e, y, z, centre, end, 50, 30, 1); },
      // Of long faces, aslant to the light.
      [&](RDElement* e) { rd_addCone(e, x, z, foot, tip, 40, 5, 1); },
      [&](RDElement* e) {  // the front half of a pipe, with holes
        const double round[] = {1, M_SQRT1_2, 1, M_SQRT1_2, 1}, knots[] = {0, 0, 0.5, 0.5, 1, 1}, ends[] = {0, 1};
        rd_beginBSplineSurface(e);
        rd_addBSplineSurface(e, 3, 2, 0, 0, 5, 2, 6, 2, knots, ends, 1);
        for (const double v : {10.0, 140.0}) {
          const double row[] = {160, v, 0, 160, v, -60, 100, v, -60, 40, v, -60, 40, v, 0};
          rd_addBSplineRow(e, row, round, 0);
        }
        for (const double at : {0.25, 0.5, 0.75}) {
          double hole[80];
          for (int i = 0; i < 80; ++i)
            hole[i] = at + 0.1 * (i % 2 ? std::sin(i / 2 * M_PI / 20) : std::cos(i / 2 * M_PI / 20));
          rd_addBSplineTrim(e, 40, hole);
        }
        rd_endBSplineSurface(e);
      },
  };
  const float half[] = {0.5f, 0.5f, 0.5f};
  for (const bool placed : {false, true})
    for (const auto& add : surfaces) {
      Picture pictures[2];
      for (const bool shadows : {false, true}) {
        BoundView scene(200, 150, 0, 0, 0);
        const double from[] = {400, 300, -60}, along[] = {-1, -0.7, 0.3};
        shadows ? rd_viewPhong(scene.view, 0, 0x8000000C) : rd_viewSmooth(scene.view, 0, 12);
        rd_addAmbientLight(scene.view, half);
        rd_addLight(scene.view, half, 1, placed ? from : nullptr, placed ? nullptr : along, 0, 0);
        scene.element(rd_defineMatSymb(0xFFFFFF, 0xFFFFFF, 1, 0), add);
        pictures[shadows] = scene.paint();
      }
      EXPECT_LE(pictures[1].differences(pictures[0], 3), 20u) << placed << &add - surfaces;
      if (const char* folder = std::getenv("PICTURES")) {
        const std::string name = std::string(folder) + "/t" + char('0' + placed) + char('0' + (&add - surfaces));
        pictures[0].writePng(name + "a.png"), pictures[1].writePng(name + "b.png");
      }
    }
}

// Copies and touching parts: the light falls on the face that is seen, whichever light it is and once.
TEST(Shadows, LeaveFacesInOnePlaceAsTheyAre) {
  Picture pictures[2];
  for (const bool shadows : {false, true}) {
    BoundView scene(120, 80, 0, 0, 0);
    shadows ? rd_viewPhong(scene.view, 0, 0) : rd_viewSmooth(scene.view, 0, 0);
    const float dim[] = {0.3f, 0.3f, 0.3f};
    const double one[] = {1, 0.5, -1}, other[] = {-0.5, 1, -1};
    for (const double* along : {one, other}) rd_addLight(scene.view, dim, 1, nullptr, along, 0, 0);
    double x = 0;
    for (const uint32_t colour : {0x3030C0u, 0xC03030u, 0x3030C0u, 0x80C03030u, 0x803030C0u}) {
      const double corners[] = {x, x, 0, x + 40, x, 0, x + 40, x + 40, 0, x, x + 40, 0};
      scene.element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
      x += 10;
    }
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    pictures[shadows] = scene.picture();
  }
  EXPECT_TRUE(samePicture(pictures[1], pictures[0], 2));
}

// On other things it is as wide as the solid, and as round.
TEST(Shadows, OfASphereAreRound) {
  constexpr double r = 30, x = 45, y = 60, z = 105, side[] = {1, 0, 0}, up[] = {0, 0.2, 1}, centre[] = {x, y, z};
  BoundView scene(240, 120);
  const double p0[] = {0, 0, -1000}, p1[] = {240, 0, -1000}, p2[] = {0, 120, -1000}, p3[] = {0, 0, 1000};
  rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
  rd_viewPhong(scene.view, 0, 0x8000000C);
  const float bright[] = {0.7f, 0.7f, 0.7f};
  const double aslant[] = {1, 0, -1}, floor[] = {0, 0, 0, 240, 0, 0, 240, 120, 0, 0, 120, 0};
  rd_addSolarLight(scene.view, bright, aslant);
  const RDMatSymb* const grey = rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0);
  scene.element(grey, [&](RDElement* e) { rd_addShape(e, 4, floor, 1); });
  scene.element(grey, [&](RDElement* e) { rd_addSphere(e, up, side, centre, r, nullptr, nullptr); });
  const Picture picture = scene.paint();
  for (int row = 0; row < 120; ++row)
    for (int column = int(x + r) + 1; column < 240; ++column) {
      const double away = std::hypot((column + 0.5 - x - z) / std::sqrt(2), row + 0.5 - y);
      if (std::abs(away - r) < 1.2) continue;
      ASSERT_EQ(picture.at(column, row) != picture.at(239, 119), away < r) << column << ' ' << row;
    }
}

// Also where the view shows a small part of its border, far from the sphere.
TEST(Shadows, OfASphereAreRoundFromNear) {
  constexpr double r = 10;
  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, centre[] = {0, 0, 0}, aslant[] = {1, 0, -1};
  const double floor[] = {-50, -50, -r, 50, -50, -r, 50, 50, -r, -50, 50, -r};
  const float bright[] = {0.7f, 0.7f, 0.7f};
  const double tip = r + r * std::sqrt(2), eye[] = {tip, 0, 20}, down[] = {0, 0, -1};
  for (const int perspective : {0, 1})
    for (const double half : {1.0, 0.1}) {
      BoundView scene(200, 200);
      rd_viewPhong(scene.view, 0, 0);
      rd_addSolarLight(scene.view, bright, aslant);
      const RDMatSymb* const grey = rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0);
      scene.element(grey, [&](RDElement* e) { rd_addShape(e, 4, floor, 1); });
      scene.element(grey, [&](RDElement* e) { rd_addSphere(e, x, y, centre, r, nullptr, nullptr); });
      rd_defineCamera(scene.view, eye, down, y, -half, half, -half, half, 1, 40, 20 + r, perspective);
      const Picture picture = scene.paint();
      const auto light = [&](int i) { return int(picture.pixels[size_t(i)] & 0xFF); };
      const int dusk = (light(100 * 200) + light(100 * 200 + 199)) / 2;
      int wrong = 0;
      for (int i = 0; i < 200 * 200; ++i) {
        const double px = tip + half * ((i % 200 + 0.5) / 100 - 1), py = half * (1 - (i / 200 + 0.5) / 100),
                     away = std::hypot((px - r) / std::sqrt(2), py) - r;
        wrong += std::abs(away) > 0.03 * half && (light(i) > dusk) != (away > 0);
      }
      EXPECT_EQ(wrong, 0) << perspective << ' ' << half;
    }
}

// Whichever way one looks within a closed tank.
TEST(Shadows, FillAClosedSphere) {
  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, centre[] = {0, 0, 0}, along[] = {0.3, 0.5, -1}, eye[] = {5, 0, 0};
  const float red[] = {1, 0, 0}, blue[] = {0, 0, 0.3f};
  BoundView scene(200, 150);
  rd_viewPhong(scene.view, 0, 0);
  rd_addSolarLight(scene.view, red, along), rd_addAmbientLight(scene.view, blue);
  scene.element(rd_defineMatSymb(0xFFFFFF, 0xFFFFFF, 1, 0),
                [&](RDElement* e) { rd_addSphere(e, x, y, centre, 10, nullptr, nullptr); });
  size_t lit = 0;
  for (const double wide : {0.3, 0.6, 1.0, 1.5})
    for (int i = 0; i < 12; ++i) {
      const double a = i * 2.1, b = i * 0.25 - 1.4,
                   ahead[] = {std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)}, up[] = {0.1, 0.2, 1};
      rd_defineCamera(scene.view, eye, ahead, up, -wide, wide, -0.75 * wide, 0.75 * wide, 0.05, 100, 1, 1);
      const Picture picture = scene.paint();
      lit += size_t(std::ranges::count_if(picture.pixels, [](uint32_t c) { return (c >> 16 & 0xFF) > 20; }));
    }
  EXPECT_LT(lit, 500u);  // of 1.4 million, where light would graze a face
}

// The marks that keep a view to its place stay while volumes are counted.
TEST(Shadows, StayInTheirView) {
  RDView* const viewlet = rd_createView();
  const double middle[] = {80, 60, 0}, opening[] = {40, 30, 0, 130, 30, 0, 130, 80, 0, 40, 80, 0};
  ShadowScene inside(true, viewlet), turnedPlot;
  const auto fill = [](ShadowScene& s) {
    s.mesh(square(18)), s.mesh(box({-3, -2, 0.5}, {3, 2, 5}));
    s.light(sun), s.light(highLamp);
  };
  RDElement* const shape = rd_beginElement(inside.cache, inside.nextId++, nullptr);
  rd_addShape(shape, 4, opening, 1);
  rd_endElement(shape);
  fill(inside);
  ASSERT_EQ(rd_attachViewlet(inside.view, viewlet, middle, 120, 90, shape, nullptr), 0);
  const Picture framed = inside.paint();
  EXPECT_EQ(inside.wrong(framed, {40, 30, 90, 50}), 0);
  EXPECT_EQ(framed.at(38, 60), 0u);
  EXPECT_EQ(framed.at(80, 28), 0u);

  fill(turnedPlot);
  EXPECT_EQ(turnedPlot.wrong(turnedPlot.plot(110, 0.4, false), {0, 0, columns, rows}), 0);
  rd_detachViewlet(inside.view, viewlet), rd_deleteView(viewlet);
}

// Faces turn the other way around on a mirrored page, and in a window that shows its view later, but the same sides of
// them are lit.
TEST(Shadows, AreMirroredWithTheirPage) {
  for (const auto& [perspective, window] : {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
    ShadowScene scene(perspective);
    const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, centre[] = {0, 0, 7};
    scene.mesh(square(17.97));  // of this size no edge runs through corners of pixels
    scene.body({}, [&](RDElement* e) { rd_addSphere(e, x, y, centre, 5, nullptr, nullptr); });
    scene.light(sun);
    const Picture plain = window ? scene.paint() : scene.plot(columns, 0, false), page = scene.plot(columns, 0, true);
    const Picture mirrored = window ? scene.paintAgain() : page;
    int others = 0;
    for (int row = 0; row < rows; ++row)
      for (int column = 0; column < columns; ++column) {
        const auto red = [row](const Picture& p, int at) { return int(p.at(at, row) >> 16 & 0xFF); };
        others += std::abs(red(plain, column) - red(mirrored, columns - 1 - column)) >= 12;
      }
    EXPECT_LT(others, 10) << perspective << window;
  }
}

// Where a pane shows through, both it and what lies behind it are in the shadow.
void lookDown(ShadowScene& scene) {
  scene.camera = {{0, 0, 60}, {0, 0, -1}, {0, 1, 0}, 40, 30, 20, 100, 50, false};
  scene.camera.define(scene.view);
}

TEST(Shadows, FallOnAndThroughPanes) {
  // Brightness in red beside everything, in the pane's shadow, on the pane, and on it in the shadow of the box.
  const auto seen = [](double limit, bool withBox) {
    ShadowScene scene;
    lookDown(scene);
    if (limit > 0) rd_setShadowMaxTransparency(scene.view, limit);
    scene.mesh(square(18)), scene.mesh(square(5, 4), 0x80FFFFFF);
    if (withBox) scene.mesh(box({-2, -2, 8}, {2, 2, 9}));
    scene.light({0, false, {-1, 0, -1}});  // the pane's shadow lies 4 to the left, the box's 4 on the pane
    const Picture picture = scene.paint();
    std::vector<int> red;
    for (const double x : {12.0, -7.0, 4.0, -4.0}) red.push_back(int(picture.at(int(80 + 4 * x), 60) >> 16));
    return red;
  };
  const std::vector<int> casts = seen(0, false), clear = seen(0.3, false), boxed = seen(0.3, true);
  EXPECT_EQ(casts[1], 0);
  EXPECT_EQ(clear[1], clear[0]);
  EXPECT_GT(clear[2], 0);
  EXPECT_EQ(clear[3], clear[2]);
  EXPECT_EQ(boxed[2], clear[2]);
  EXPECT_LT(boxed[3], boxed[2]);
}

// Where the floor behind it is dark, it does not matter which colour that has.
TEST(Shadows, OfAGlassBallAreWholeBehindIt) {
  const double up[] = {0, 0, 1}, side[] = {1, 0, 0}, centre[] = {0, 0, 8};
  const Vec3d way{-0.8, 0.3, -1};
  Picture pictures[2];
  for (const bool white : {false, true}) {
    ShadowScene scene;
    lookDown(scene);
    scene.mesh(square(25), white ? 0xFFFFFF : 0);
    scene.body(
        {}, [&](RDElement* e) { rd_addSphere(e, up, side, centre, 8, nullptr, nullptr); }, 0x80FFFFFF);
    scene.light({0, false, way});
    pictures[white] = scene.paint();
  }
  int shaded = 0, lit = 0;
  for (int y = 0; y < rows; ++y)
    for (int x = 0; x < columns; ++x) {
      const Vec3d p{(x + 0.5 - columns / 2) / 4, (rows / 2 - y - 0.5) / 4, -8};  // from the middle of the ball
      if (std::hypot(p.x, p.y) > 7.5 || length(cross(p, normalized(way))) > 7.5) continue;
      ++shaded, lit += pictures[1].at(x, y) >> 16 != pictures[0].at(x, y) >> 16;
    }
  EXPECT_GT(shaded, 500);
  EXPECT_LT(lit, 5);
}

// Whatever lies in front, a shadow is that of the place which a thing really has.
TEST(Shadows, FallFromLayerToLayer) {
  for (const bool floorInFront : {false, true}) {
    ShadowScene scene;
    lookDown(scene);
    rd_projectDepth(scene.view, floorInFront ? 0.5 : 0);
    scene.mesh(square(25));
    rd_projectDepth(scene.view, floorInFront ? 0 : -0.5);
    scene.mesh(square(5, 4));
    scene.light({0, false, {-1, 0, -1}});
    const Picture picture = scene.paint();
    int dark = 0;
    for (const uint32_t colour : picture.pixels) dark += (colour & 0xFF0000) == 0;
    EXPECT_NEAR(dark, 1600, 50) << floorInFront;
  }
  Picture balls[2];
  for (const bool behind : {false, true}) {
    ShadowScene scene;
    lookDown(scene);
    if (behind) rd_projectDepth(scene.view, -0.5);
    const double up[] = {0, 0, 1}, side[] = {1, 0, 0}, centre[] = {0, 0, 8};
    scene.body({}, [&](RDElement* e) { rd_addSphere(e, up, side, centre, 10, nullptr, nullptr); });
    scene.light({0, false, {-1, 0.3, -1}});
    balls[behind] = scene.paint();
  }
  EXPECT_LT(balls[1].differences(balls[0], 8), 20u);
}

// A clip cuts what casts the shadow too, also where it lies beside the view.
TEST(Shadows, OfWhatAClipLeaves) {
  for (const bool perspective : {false, true}) {
    ShadowScene scene(perspective);
    scene.mesh(square(18));
    const Definition clip{{{1, 0, 0, 0}}};  // x > 0 stays
    rd_defineTransClip(scene.view, 1, 0, nullptr, 0, clip.host());
    rd_pushTransClip(scene.view, 1);
    scene.mesh(box({-40, -1, 3}, {40, 1, 5}));
    rd_popTransClip(scene.view);
    for (Triangle& t : scene.triangles)
      if (&t >= &scene.triangles[2])
        for (Vec3d* p : {&t.a, &t.b, &t.c}) p->x = std::max(p->x, 0.0);
    scene.light({0, false, {-1, 0.5, -1.2}}), scene.light({1, false, {-8, 0, -1}});
    EXPECT_EQ(scene.wrong(scene.paint()), 0) << perspective;
  }
}

// What lies in a plane, and above it, comes in the same order as under a light that casts none.
TEST(Shadows, LeaveLinesBelowTheAreasThatFollowThem) {
  Picture pictures[2];
  for (const bool casts : {false, true}) {
    BoundView s(64, 48);
    const float bright[] = {40, 40, 40};
    const double down[] = {0, 0, -1};
    rd_viewPhong(s.view, 0, 0);
    rd_addLight(s.view, bright, casts, nullptr, down, 0, 0);
    const auto line = [&](uint32_t colour, int width, double y, double z) {
      const double ends[] = {2, y, z, 62, y + 3, z};
      s.element(rd_defineMatSymb(colour, 0, width, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
    };
    const auto area = [&](uint32_t colour, double left, double right) {
      const double corners[] = {left, 4, 0, right, 4, 0, right, 44, 0, left, 44, 0};
      s.element(rd_defineMatSymb(0, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    };
    area(0x40FFFF, 5, 60);
    line(0xFF4040, 5, 10, 0), line(0xFF4040, 1, 18, 0), line(0x4040FF, 1, 24, 5);
    area(0xFFFF40, 20, 45);
    line(0xFF40FF, 1, 30, 0), line(0xFF40FF, 5, 36, 0);
    pictures[casts] = s.paint();
  }
  EXPECT_TRUE(samePicture(pictures[1], pictures[0], 2));
}

TEST(Shadows, HideNoHighlightedElement) {
  ShadowScene scene;
  const float green[] = {0, 1, 0};
  rd_setHighlightMode(scene.view, 0, 2, green, green);  // they lie over everything else
  scene.mesh(square(18)), scene.light(sun);
  RDElement* const below = scene.mesh(box({-3, -2, -5}, {3, 2, -3}));
  const Picture before = scene.paint();
  rd_highlightElement(below, 1);
  EXPECT_GT(scene.paint().differences(before), 300u);
  rd_highlightElement(below, 0);
  EXPECT_TRUE(samePicture(scene.paint(), before));
}

TEST(Shadows, LeaveHighlightedOutlinesTheirColour) {
  ShadowScene scene;
  const float dark[] = {0.2f, 0.4f, 0};
  rd_setHighlightMode(scene.view, 0, 1, dark, dark);  // no fills
  rd_highlightElement(scene.mesh(box({-3, -2, 1}, {3, 2, 3})), 1);
  scene.light(sun), scene.light(highLamp);
  const Picture picture = scene.paint();
  EXPECT_GT(picture.count(0x336600), 30u);
  EXPECT_EQ(picture.count(0x336600) + picture.count(picture.at(0, 0)), picture.pixels.size());
}

// An image of floats, as for a window that shows alpha, looks like one of words.
TEST(Shadows, LookTheSameInFloats) {
  Picture pictures[2];
  for (const bool floats : {false, true}) {
    ShadowScene scene;
    rd_shareAlpha(scene.view, floats);
    scene.mesh(square(18)), scene.mesh(box({-3, -2, 0.5}, {3, 2, 5})), scene.mesh(square(5, 7), 0x80FFFFFF);
    scene.light(sun), scene.light(highLamp);
    pictures[floats] = scene.paint();
  }
  EXPECT_TRUE(samePicture(pictures[1], pictures[0], 3));
}

void fill(ShadowScene& s) {
  for (int i = 0; i < 3; ++i) {
    i == 0 ? s.mesh(square(18)) : i == 1 ? s.mesh(box({-3, -2, 0.5}, {3, 2, 5})) : s.mesh(square(5, 7), 0x80FFFFFF);
    RDElement* const slow = rd_beginElement(s.cache, s.nextId++, nullptr);  // the host is asked after it
    builderOf(slow)->setOriginOnce({0, 0, 0}), builderOf(slow)->add<SlowGeometry>();
    rd_endElement(slow), rd_assignElementToView(s.view, slow, 0);
  }
  s.light(sun), s.light(highLamp);
}

// Each adds a few levels.
TEST(Shadows, WeakLampsOfOneColourGiveOneTint) {
  BoundView window(160, 100);
  const double p0[] = {0, 0, -10}, p1[] = {160, 0, -10}, p2[] = {0, 100, -10}, p3[] = {0, 0, 100};
  rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
  rd_viewPhong(window.view, 0, 0);
  const float dark[] = {0, 0, 0}, warm[] = {0.02f, 0.018f, 0.016f};
  rd_addAmbientLight(window.view, dark);
  for (int i = 0; i < 15; ++i) {
    const double at[] = {10.0 * i + 10, 20.0 * (i % 3) + 30, 40};
    rd_addDAttenuatedLight(window.view, warm, 1, at, nullptr, 0, 0, 60);
  }
  rd_setLuminanceValues(window.view, 0.05f, 1);
  std::vector<Vec3d> floor;
  for (int i = 0; i < 21 * 33; ++i) floor.push_back({5.0 * (i % 33), 5.0 * double(i / 33), 0});
  window.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0),
                 [&](RDElement* e) { rd_addQuadMesh(e, 33, int32_t(floor.size()), &floor[0].x, nullptr, nullptr); });
  const Picture picture = window.paint();
  double most = 0;
  for (const uint32_t p : picture.pixels) {
    const double red = p >> 16 & 255, green = p >> 8 & 255, blue = p & 255;
    most = std::max({most, std::abs(red * 0.9 - green), std::abs(red * 0.8 - blue)});
  }
  EXPECT_GT(picture.at(80, 50) & 255, 30u);
  EXPECT_LT(most, 2);
}

// Each light brings its share of them.
TEST(Shadows, PicturesKeepTheirColoursWhenTheLightsAreWeak) {
  BoundView window(80, 60);
  rd_viewPhong(window.view, 0, 0x8000000C);
  const std::vector<uint8_t> texels(8 * 8 * 3, 255);
  rd_defineTexture(1, nullptr, 8, 8, 0, 2, texels.data());
  const double corners[] = {10, 50, 0, 70, 50, 0, 10, 10, 0, 70, 10, 0};
  const uint32_t texture = 1;
  window.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0), [&](RDElement* e) { rd_addMosaic(e, 1, 1, &texture, corners); });
  EXPECT_EQ(window.paint().at(40, 30) & 0xFFFFFF, 0xFFFFFFu);  // in the default lights
  for (const float level : {0.05f, 0.02f, 0.01f}) {
    const float weak[] = {level, level, level};
    const double ahead[] = {0.2, 0.3, 1};
    rd_addLight(window.view, weak, 1, nullptr, ahead, 0, 0);
    EXPECT_NEAR(window.paint().at(40, 30) & 255, 255, 2) << level;
  }
}

// On pictures a shadow is as deep as the light that it keeps off, seen beside the other lights.
TEST(Shadows, OnPicturesEndWhereTheirLightDoes) {
  const std::vector<uint8_t> texels(8 * 8 * 3, 200);
  rd_defineTexture(1, nullptr, 8, 8, 0, 2, texels.data());
  const double at[] = {40, 75, 40}, down[] = {0, 0, -1}, noon[] = {0, 0, -1};
  const double p[][3] = {{0, 0, -100}, {200, 0, -100}, {0, 150, -100}, {0, 0, 100}};
  const double corners[] = {0, 0, 0, 200, 0, 0, 0, 150, 0, 200, 150, 0},
               wall[] = {50, 60, 0, 50, 90, 0, 50, 90, 20, 50, 60, 20};
  const uint32_t texture = 1;
  const auto depths = [&](float strength, bool inSun) {
    BoundView window(200, 150);
    rd_defineFrustum(window.view, p[0], p[1], p[2], p[3], 1);
    rd_viewPhong(window.view, 0, 0);
    const float light[] = {strength, strength, strength}, bright[] = {1, 1, 1};
    rd_addLight(window.view, light, 1, at, down, 1.2, 1.1);  // up to 27 units from its foot
    if (inSun) rd_addSolarLight(window.view, bright, noon);
    window.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0),
                   [&](RDElement* e) { rd_addMosaic(e, 1, 1, &texture, corners); });
    const Picture before = window.paint();
    window.element(rd_defineMatSymb(0, 0x00FF00, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, wall, 1); });
    const Picture after = window.paint();
    const auto depth = [&](int x) { return int(before.at(x, 75) & 255) - int(after.at(x, 75) & 255); };
    return std::pair(depth(57), depth(90));
  };
  const auto [near, far] = depths(1, false);
  EXPECT_GT(near, 60);
  EXPECT_EQ(far, 0);
  const int strong = depths(1, true).first, weak = depths(0.25f, true).first;
  EXPECT_GT(strong, 40);
  EXPECT_NEAR(weak, strong / 4, 4);
}

TEST(Shadows, AreSeenThroughPictures) {
  const std::vector<uint32_t> texels(64, 0x80FFFFFF);
  rd_defineTexture(1, nullptr, 8, 8, 1, 0, texels.data());
  const uint32_t texture = 1;
  const double corners[] = {-4, -9, 8, 9, -9, 8, -4, 9, 8, 9, 9, 8}, uv[] = {0, 0, 1, 0, 0, 1, 1, 1};
  const int32_t numbers[] = {1, 2, 4, 1, 4, 3};
  const std::vector<float> own(12, 1);
  int depths[3];
  for (const int kind : {0, 1, 2}) {  // nothing, a mosaic, a coloured mesh
    ShadowScene scene;
    lookDown(scene);
    scene.mesh(square(18)), scene.mesh(box({-8, -2, 1}, {-6, 2, 8}), 0x00FF00);
    const auto sheet = [&](RDElement* e) {
      kind == 1 ? rd_addMosaic(e, 1, 1, &texture, corners)
                : rd_addIlluminatedTriMesh(e, 6, numbers, numbers, numbers, corners, own.data(), uv, 1);
    };
    if (kind) scene.body({}, sheet);
    scene.light({0, false, {1, 0, -1}});
    const Picture picture = scene.paint();
    const auto red = [&](double x, double y) { return int(picture.at(int(80 + 4 * x), int(60 - 4 * y)) >> 16); };
    depths[kind] = red(-2, 5) - red(-2, 0);
  }
  EXPECT_GT(depths[0], 100);
  for (const int kind : {1, 2}) EXPECT_GT(depths[kind], depths[0] / 4) << kind;
}

// The host may paint another window while the shadows of a light are being counted.
TEST(Shadows, OutlastThePaintOfAnotherWindow) {
  static ShadowScene* other;
  ShadowScene scene, between;
  fill(scene);
  other = &between;
  between.mesh(square(18)), between.mesh(box({-9, -9, 0.5}, {3, 2, 9})), between.light(lamp);
  const Picture alone = scene.paint();
  EXPECT_EQ(rd_paintCB(scene.view, 9, nullptr, nullptr, 1, []() -> int32_t { return other->paint(), 0; }), 0);
  EXPECT_TRUE(samePicture(scene.picture(), alone));
}

// What a paint with shadows leaves, whether it came to its end or was stopped at so many elements.
TEST(Shadows, LeaveNothingBehind) {
  static int left;
  const auto paint = [](ShadowScene& s, bool phong) {
    phong ? rd_viewPhong(s.view, 0, 0) : rd_viewSmooth(s.view, 0, 0);
    rd_paintFrame(s.view, 9, nullptr, nullptr);
    return s.picture();
  };
  ShadowScene fresh[2];
  Picture expected[2];
  for (const bool phong : {false, true}) fill(fresh[phong]), expected[phong] = paint(fresh[phong], phong);
  bool stopped = true;
  for (int stop = 0; stopped; ++stop) {
    ShadowScene scene;
    fill(scene);
    left = stop;
    const int32_t status = rd_paintCB(scene.view, 9, nullptr, nullptr, 1, []() -> int32_t { return left-- == 0; });
    stopped = left < 0;
    EXPECT_EQ(status, stopped ? 100 : 0) << stop;
    EXPECT_GT(stop, stopped ? -1 : 8);
    EXPECT_EQ(rd_needsPaint(scene.view), stopped) << stop;
    EXPECT_EQ(scene.view->drawContext.shadowPass, 0u);
    if (stop % 2) {  // going on begins the picture anew
      EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 0), 0);
      EXPECT_TRUE(samePicture(scene.picture(), expected[true])) << stop;
    }
    EXPECT_TRUE(samePicture(paint(scene, false), expected[false])) << stop;
    EXPECT_TRUE(samePicture(paint(scene, true), expected[true])) << stop;
  }

  // Pieces of time that are too short for the whole come to an end too.
  ShadowScene scene;
  fill(scene);
  int rounds = 1;
  for (int restart = 1; rd_timedPaint(scene.view, 9, nullptr, nullptr, restart, 100) == 100 && rounds < 20; ++rounds)
    restart = 0;
  EXPECT_GT(rounds, 1);
  EXPECT_LT(rounds, 20);
  EXPECT_TRUE(samePicture(scene.picture(), expected[true]));
}

TEST(Shadows, OfNewElementsFallOnWhatIsThere) {
  ShadowScene scene, whole;
  for (ShadowScene* s : {&scene, &whole}) s->mesh(square(18)), s->light(sun), s->light(highLamp);
  const Picture before = scene.paint();
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_TRUE(samePicture(scene.picture(), before)) << "no light shines twice";
  for (ShadowScene* s : {&scene, &whole}) s->mesh(box({-3, -2, 0.5}, {3, 2, 5}));
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_TRUE(samePicture(scene.picture(), whole.paint()));
}

TEST(Shadows, LeaveAPictureOfTheHostAsItIs) {
  ShadowScene scene, whole;
  for (ShadowScene* s : {&scene, &whole}) s->mesh(square(18)), s->light(sun), s->light(highLamp);
  scene.paint();
  const uint32_t patch = 0x123456;
  rd_copyBGRAToHeal(scene.view, 0, 0, 4, 1, 1, &patch, 1);
  const Picture before = scene.picture();
  for (ShadowScene* s : {&scene, &whole}) s->mesh(box({-3, -2, 0.5}, {3, 2, 5}));
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  const Picture after = scene.picture(), expected = whole.paint();
  int added = 0;
  for (int i = 0; i < after.width * after.height; ++i) {
    const int x = i % after.width, y = i / after.width;
    if (after.at(x, y) == before.at(x, y)) continue;
    ++added;
    EXPECT_EQ(after.at(x, y), expected.at(x, y)) << x << ", " << y;
  }
  EXPECT_GT(added, 100);
}

TEST(Shadows, FollowWhatMoves) {
  ShadowScene scene;
  scene.mesh(square(18)), scene.light(sun);
  rd_pushTransClip(scene.view, 1);
  scene.mesh(box({-3, -2, 0.5}, {3, 2, 5}));
  rd_popTransClip(scene.view);
  scene.paint();
  const double moved[] = {1, 0, 0, 4, 0, 1, 0, -3, 0, 0, 1, 0}, corner[] = {0, 0}, few[] = {5, 5};
  rd_defineTransClip(scene.view, 1, 0, moved, 0, nullptr);
  rd_paint(scene.view, 9, corner, few, 1);
  EXPECT_EQ(rd_needsPaint(scene.view), 1) << "the old shadow lies elsewhere";
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  const Picture picture = scene.picture();
  EXPECT_TRUE(samePicture(picture, scene.paint()));
}

}  // namespace
