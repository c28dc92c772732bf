#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "draw/view_record.h"
#include "tests/support/bound_view.h"
#include "tests/support/seeds.h"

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
  void body(const Triangles& all, Draw draw, uint32_t colour = 0xFFFFFF) {
    RDElement* const e = rd_beginElement(cache, nextId++, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(colour, colour, 1, 0));
    draw(e);
    rd_endElement(e);
    rd_assignElementToView(lit, e, 0);
    triangles.insert(triangles.end(), all.begin(), all.end());
  }
  void mesh(const Triangles& all, uint32_t colour = 0xFFFFFF) {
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
    body(all, draw, colour);
  }
  void light(const Light& l) {
    float colour[3] = {};
    colour[l.channel] = 0.6f;
    const double* direction = l.placed ? l.angle ? &l.direction.x : nullptr : &l.at.x;
    rd_addLight(lit, colour, 1, l.placed ? &l.at.x : nullptr, direction, l.angle, l.angle);
    lights.push_back(l);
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
    const double slant = dot(normal, normalized(towards)) * (dot(normal, ray) > 0 ? -1 : 1);
    if (std::abs(slant) < 0.02) return -1;  // as good as dark
    if (slant < 0) return 0;
    if (l.angle && dot(normalized(-towards), normalized(l.direction)) < std::cos(l.angle / 2)) return 0;
    for (const Triangle& t : triangles) {
      const double s = meet(p, towards, t);
      if (s > 1e-7 && (!l.placed || s < 1)) return 0;
    }
    return 1;
  }
  // How many pixels of a rectangle are not as computed anywhere within a pixel of them.
  int wrong(const Picture& picture, const Rect& area = {0, 0, columns, rows}, const float* turn = nullptr) const {
    int count = 0;
    for (const Light& l : lights)
      for (int y = 1; y + 1 < area.h; ++y)
        for (int x = 1; x + 1 < area.w; ++x) {
          const bool bright = picture.at(area.x + x, area.y + y) >> (16 - 8 * l.channel) & 0xFF;
          const auto fits = [&](double dx, double dy) {
            Vec2d at{((x + dx) / area.w - 0.5) * camera.width, (0.5 - (y + dy) / area.h) * camera.height};
            if (turn) at = {turn[0] * at.x + turn[2] * at.y, turn[1] * at.x + turn[3] * at.y};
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

}  // namespace
