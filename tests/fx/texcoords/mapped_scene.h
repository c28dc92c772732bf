// Solids under a texture, painted through the host interface.
#pragma once

#include <cmath>
#include <numbers>
#include <vector>

#include "base/vec.h"
#include "fx/texcoords/mapping_state.h"
#include "tests/support/bound_view.h"

// Faces of three or four corners, with a normal each; indices count from 1.
struct Solid {
  int32_t corners = 4;
  std::vector<Vec3d> positions, normals;
  std::vector<Vec2d> texCoords;
  std::vector<int32_t> indices;

  void face(std::initializer_list<Vec3d> points, std::initializer_list<Vec3d> directions) {
    positions.insert(positions.end(), points);
    for (const Vec3d& n : directions) normals.push_back(normalized(n));
    while (normals.size() < positions.size()) normals.push_back(normals.back());
    while (indices.size() < positions.size()) indices.push_back(int32_t(indices.size()) + 1);
  }
  void add(RDElement* element) const {
    const auto* uv = texCoords.empty() ? nullptr : &texCoords[0].x;
    rd_addPolys(element, corners, int32_t(indices.size()), indices.data(), int32_t(positions.size()), &positions[0].x,
                &normals[0].x, uv, nullptr);
  }
};

constexpr double turn = 2 * std::numbers::pi;
inline Vec3d around(double turns, double radius, double z) {
  return {std::cos(turns * turn) * radius, std::sin(turns * turn) * radius, z};
}

inline Solid sphere(Vec3d centre, double radius, int steps = 24, double start = 0) {
  Solid s;
  const auto at = [&](int i, int j) {
    const double latitude = (double(j) / (steps / 2) - 0.5) * turn / 2;
    return around(start + double(i) / steps, std::cos(latitude), std::sin(latitude));
  };
  for (int i = 0; i < steps; ++i) {
    for (int j = 0; j < steps / 2; ++j) {
      const Vec3d n[] = {at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j + 1)};
      s.face({centre + n[0] * radius, centre + n[1] * radius, centre + n[2] * radius, centre + n[3] * radius},
             {n[0], n[1], n[2], n[3]});
    }
  }
  return s;
}

inline Solid cylinder(Vec3d centre, double radius, double height, int steps = 24, bool caps = true) {
  Solid s;
  for (int i = 0; i < steps; ++i) {
    const double t0 = double(i) / steps, t1 = double(i + 1) / steps;
    const Vec3d a = centre + around(t0, radius, 0), b = centre + around(t1, radius, 0), up{0, 0, height};
    s.face({a, b, b + up, a + up}, {around(t0, 1, 0), around(t1, 1, 0), around(t1, 1, 0), around(t0, 1, 0)});
    if (!caps) continue;
    s.face({centre + up, a + up, b + up, b + up}, {{0, 0, 1}});
    s.face({centre, b, a, a}, {{0, 0, -1}});
  }
  return s;
}

inline Solid box(Vec3d from, Vec3d size, int steps = 1) {
  Solid s;
  for (size_t axis = 0; axis < 3; ++axis) {
    Vec3d u, v, n;
    u[(axis + 1) % 3] = size[(axis + 1) % 3] / steps, v[(axis + 2) % 3] = size[(axis + 2) % 3] / steps, n[axis] = 1;
    for (int i = 0; i < steps * steps; ++i) {
      const Vec3d near = from + u * double(i % steps) + v * double(i / steps), far = near + n * size[axis];
      s.face({far, far + u, far + u + v, far + v}, {n});
      s.face({near, near + v, near + u + v, near + u}, {-n});
    }
  }
  return s;
}

// Red grows along u, green along v.
inline void defineRamp(uint32_t id, int32_t size = 256) {
  std::vector<uint32_t> texels;
  for (int32_t y = 0; y < size; ++y)
    for (int32_t x = 0; x < size; ++x)
      texels.push_back(0xFF000080 | uint32_t(x * 255 / (size - 1)) << 16 | uint32_t(y * 255 / (size - 1)) << 8);
  rd_defineTexture(id, nullptr, size, size, 0, 1, texels.data());
}

struct Mapping {
  uint32_t kind = 0;
  bool worldSize = false;
  Vec3d origin{}, size{1, 1, 1};
  const double* uv = nullptr;
};

struct MappedScene : BoundView {
  uint32_t nextMaterial = 1;

  explicit MappedScene(int width = 240, int height = 240) : BoundView(width, height) {
    defineRamp(1);
    rd_viewSmooth(view, 0, 4 | 8 | 32);
  }
  // Looks at a point from a direction; the height of the picture in world units.
  void look(Vec3d at, Vec3d from, double height) { look(view, at, from, height); }
  void look(RDView* other, Vec3d at, Vec3d from, double height) {
    const Vec3d direction = normalized(-from), up{0, 0, 1}, eye = at - direction * (4 * height);
    const double h = height / 2, w = h * size[0] / size[1];
    rd_defineCamera(other, &eye.x, &direction.x, &up.x, -w, w, -h, h, height, 8 * height, 4 * height, 0);
  }
  uint32_t material(const Mapping& m, uint32_t texture = 1) {
    const uint32_t id = nextMaterial++;
    const float white[] = {1, 1, 1};
    rd_defineFullRenderMaterial(id, white, nullptr, nullptr, 0.7, 0.3, 16, 0, 0, 0, 0, nullptr, 0);
    rd_defineTextureMapping(id, texture, 0, m.uv, m.kind, m.worldSize, nullptr, nullptr, nullptr, &m.origin.x,
                            &m.size.x);
    return id;
  }
  const RDMatSymb* symbology(uint32_t material, uint32_t colour = 0x80C0FF) {
    return rd_defineMatSymbExt(colour, colour, 1, 0, 0, 0, 0, 0, material);
  }
  RDElement* add(const Solid& solid, const Mapping& mapping) {
    return element(symbology(material(mapping)), [&](RDElement* e) { solid.add(e); });
  }
};
