// Each pixel of a painted solid shows the texture where its mapping puts it, also beside seams, poles, rims and edges.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <optional>
#include <string>

#include "tests/display/definition.h"
#include "tests/fx/texcoords/mapped_scene.h"

namespace {

constexpr Vec3d centre{20, 30, 10};  // of all solids and mappings
constexpr int side = 160;
constexpr double height = 2.9, textureSize = 2.5;

struct Seen {
  Vec3d position, normal;  // from the centre
};

// What a ray hits first of a solid's faces, which are drawn as triangles.
std::optional<Seen> cast(const Solid& solid, Vec3d from, Vec3d direction) {
  std::optional<Seen> seen;
  double nearest = 1e9;
  for (size_t i = 0; i < solid.positions.size(); i += 4) {
    for (const auto& corner : {std::array{i, i + 1, i + 2}, std::array{i, i + 2, i + 3}}) {
      const Vec3d a = solid.positions[corner[0]], b = solid.positions[corner[1]] - a,
                  c = solid.positions[corner[2]] - a, p = cross(direction, c);
      const double det = dot(b, p);
      if (std::abs(det) < 1e-9) continue;
      const Vec3d s = from - a, q = cross(s, b);
      const double u = dot(s, p) / det, v = dot(direction, q) / det, t = dot(c, q) / det;
      if (u < 0 || v < 0 || u + v > 1 || t > nearest) continue;
      nearest = t;
      const auto normal = [&](int k) { return solid.normals[corner[size_t(k)]]; };
      seen = {from + direction * t - centre, normal(0) * (1 - u - v) + normal(1) * u + normal(2) * v};
    }
  }
  return seen;
}

Vec2d expected(uint32_t kind, const Seen& at) {
  const Vec3d p = at.position * (1 / textureSize), n = at.normal;
  const double x = std::abs(n.x), y = std::abs(n.y), z = std::abs(n.z);
  const auto onSide = [](double towards, double u, double v) {
    return Vec2d{towards < 0 ? 0.5 - u : 0.5 + u, 0.5 + v};
  };
  const double turns = std::atan2(p.y, p.x) / turn;
  const Vec2d round{turns < 0 ? turns + 1 : turns, 0.5 + p.z};
  switch (kind) {
    case MappingKind::Planar:
      return {0.5 + p.x, 0.5 + p.y};
    case MappingKind::Box:
      return x >= y && x >= z ? onSide(n.x, p.y, p.z) : y >= z ? onSide(n.y, -p.x, p.z) : onSide(n.z, p.x, p.y);
    case MappingKind::Spherical:
      return {round.x, 1 - std::acos(p.z / length(p)) / (turn / 2)};
    case MappingKind::CappedCylindrical:
      if (z > x && z > y) return {0.5 + p.x, 0.5 + p.y};
  }
  return round;
}

// Whether a pixel has its like in another picture, there or beside it.
bool isNear(const Picture& one, const Picture& other, int x, int y) {
  for (int k = 0; k < 9; ++k) {
    const uint32_t a = one.at(x, y), b = other.at(x + k % 3 - 1, y + k / 3 - 1);
    int apart = 0;
    for (int shift = 8; shift < 24; shift += 8)
      apart = std::max(apart, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
    if (b != ~0u && apart <= 10) return true;
  }
  return false;
}

// Two pictures of the same thing, painted in two ways.
void expectAlike(const Picture& one, const Picture& other) {
  int seen = 0, wrong = 0;
  for (int y = 0; y < side; ++y) {
    for (int x = 0; x < side; ++x) {
      if (other.at(x, y) == 0xFFFFFF) continue;
      ++seen;
      wrong += !isNear(one, other, x, y);
    }
  }
  EXPECT_GT(seen, 1000);
  EXPECT_LT(wrong, seen / 50);
}

const struct {
  const char* name;
  Solid solid;
} solids[] = {{"sphere", sphere(centre, 1, 48)},
              {"turned sphere", sphere(centre, 1, 48, 0.007)},
              {"cylinder", cylinder(centre + Vec3d{0, 0, -1}, 0.8, 2, 48)},
              {"box", box(centre + Vec3d{-0.9, -0.6, -0.8}, {1.8, 1.2, 1.6}, 12)}};

TEST(TexturedSolids, showTheTextureWhereItIsMapped) {
  for (const uint32_t kind : {MappingKind::Planar, MappingKind::Box, MappingKind::Spherical, MappingKind::Cylindrical,
                              MappingKind::CappedCylindrical}) {
    for (const auto& [name, solid] : solids) {
      // Onto the seam from above, and from below.
      for (const Vec3d from : {Vec3d{3, -0.4, 2}, Vec3d{2, 1, -3}}) {
        MappedScene scene(side, side);
        scene.add(solid, {kind, false, centre, {textureSize, textureSize, textureSize}});
        scene.look(centre, from, height);
        const Picture picture = scene.paint();
        const Vec3d back = normalized(from), right = normalized(cross(Vec3d{0, 0, 1}, back)), up = cross(back, right);
        int wrong = 0, compared = 0;
        for (int y = 2; y < side; y += 4) {
          for (int x = 2; x < side; x += 4) {
            const auto away = [](int pixel) { return (pixel + 0.5) * height / side - height / 2; };
            const auto seen = cast(solid, centre + back * 10.0 + right * away(x) - up * away(y), -back);
            if (!seen) continue;
            const Vec2d uv = expected(kind, *seen);
            if (std::min(uv.x, 1 - uv.x) < 0.01) continue;  // both ends of the texture meet in this pixel
            const uint32_t colour = picture.at(x, y);
            const auto differs = [](double value, uint32_t shown) {
              return std::abs(value * 255 - (shown & 255)) > 12;
            };
            ++compared;
            wrong += differs(uv.x, colour >> 16) || differs(uv.y, colour >> 8);
          }
        }
        EXPECT_GT(compared, 300);
        EXPECT_LE(wrong, compared / 25) << "kind " << kind << " on a " << name << " of " << compared;
      }
    }
  }
}

// Mirrored by its element or under a transform, a solid looks like its mirror image, and where a clip cuts it.
TEST(TexturedSolids, takeTheirTextureThroughAMirror) {
  const Vec3d x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}, origin{}, low{0, 0, -0.9};
  const std::pair<const char*, std::function<void(RDElement*)>> cases[] = {
      {"mesh",
       [&](RDElement* e) {
         box({-0.9, -0.6, -0.8}, {1.8, 1.2, 1.6}).add(e);
       }},
      {"cylinder", [&](RDElement* e) { rd_addCone(e, &x.x, &y.x, &low.x, &z.x, 0.8, 0.8, 1); }},
      {"ball", [&](RDElement* e) { rd_addSphere(e, &z.x, &x.x, &origin.x, 1, nullptr, nullptr); }}};
  const double mirror[] = {-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  const Definition left{{{1, 0, 0, -0.5}}};
  for (const auto& [name, add] : cases)
    for (const bool clipped : {false, true}) {
      Picture plain, mirrored;
      for (const bool turns : {false, true}) {
        MappedScene scene(side, side);
        scene.look({}, {0, -2, 1.5}, height);
        rd_defineTransClip(scene.view, 1, 0, turns ? mirror : nullptr, 0, clipped ? left.host() : nullptr);
        rd_pushTransClip(scene.view, 1);
        const Mapping mapping{MappingKind::Box, false, {}, {textureSize, textureSize, textureSize}};
        scene.element(scene.symbology(scene.material(mapping)), add);
        (turns ? mirrored : plain) = scene.paint();
      }
      for (int row = 0; row < side; ++row)
        std::reverse(&mirrored.pixels[size_t(row * side)], &mirrored.pixels[size_t(row * side)] + side);
      SCOPED_TRACE(std::string(name) + (clipped ? ", cut" : ""));
      expectAlike(mirrored, plain);
    }
}

// Under a clip the faces come from another road, in other coordinates.
TEST(TexturedSolids, lookTheSameWhereAClipLeavesThem) {
  const Definition clip{{{{0.3, 0.2, 1, 0.3}}}};
  Solid plain = box({-0.3, -0.4, -0.4}, {1, 0.8, 0.9}, 2), mapped = sphere({0.2, 0, 0.1}, 0.5, 32);
  for (const Vec3d& p : mapped.positions) mapped.texCoords.push_back({p.x + p.z, p.y});
  const auto compare = [&](const Solid& solid, uint32_t kind, bool worldSize, bool placed) {
    SCOPED_TRACE(testing::Message() << "kind " << kind << (worldSize ? " in world size" : "")
                                    << (placed ? ", placed" : "")
                                    << (solid.texCoords.empty() ? ", without coordinates" : ""));
    Picture pictures[2];
    for (const bool clipped : {false, true}) {
      MappedScene scene(side, side);
      const double turned[] = {0, -1.6, 0, 0.1, 1.6, 0, 0, -0.1, 0, 0, 1.6, 0, 0, 0, 0, 1};
      rd_defineTransClip(scene.view, 7, 0, placed ? turned : nullptr, 0, clipped ? clip.host() : nullptr);
      rd_pushTransClip(scene.view, 7);
      scene.add(solid, {kind, worldSize, {0.2, 0, 0.1}, {1.3, 1.3, 1.3}});
      scene.look({0, 0, 0}, {3, -0.4, 2}, 2.5);
      pictures[clipped] = scene.paint();
    }
    expectAlike(pictures[0], pictures[1]);
  };
  for (const bool placed : {false, true}) {
    for (const bool worldSize : {false, true}) {
      compare(plain, 0, worldSize, placed);
      for (uint32_t kind = 0; kind < 256; kind = kind ? 2 * kind : 2) compare(mapped, kind, worldSize, placed);
    }
  }
}

// The wall of a cylinder as a surface, which is tessellated in its own way, and as a mesh.
TEST(TexturedSolids, surfacesLookLikeTheirMeshes) {
  const auto addSurface = [](RDElement* e) {
    const double k = std::sqrt(0.5), weights[] = {1, k, 1, k, 1, k, 1, k, 1}, knots[] = {0, 0, 1, 1, 2, 2, 3, 3, 4, 4};
    rd_beginBSplineSurface(e);
    rd_addBSplineSurface(e, 3, 2, 0, 0, 9, 2, 10, 0, knots, nullptr, 0);
    for (const double z : {-1.0, 1.0}) {
      std::vector<Vec3d> poles;
      for (int i = 0; i < 9; ++i) poles.push_back(centre + around(i / 8.0, i % 2 ? 0.8 / k : 0.8, z));
      rd_addBSplineRow(e, &poles[0].x, weights, 0);
    }
    rd_endBSplineSurface(e);
  };
  const Solid wall = cylinder(centre + Vec3d{0, 0, -1}, 0.8, 2, 64, false);
  for (const uint32_t kind : {MappingKind::ElementPlane, MappingKind::Box, MappingKind::Spherical,
                              MappingKind::Cylindrical, MappingKind::CappedCylindrical}) {
    SCOPED_TRACE(kind);
    Picture pictures[2];
    for (const bool surface : {false, true}) {
      MappedScene scene(side, side);
      const RDMatSymb* look = scene.symbology(scene.material({kind, false, centre, {2.5, 2.5, 2.5}}));
      scene.element(look, [&](RDElement* e) { surface ? addSurface(e) : wall.add(e); });
      scene.look(centre, {3, -0.4, 2}, height);
      pictures[surface] = scene.paint();
    }
    expectAlike(pictures[0], pictures[1]);
  }
}

// At national coordinates a texture on a slope turns around a place thousands of repeats away.
TEST(TexturedShapes, lookLikeOneWhereTheyAreSmallAndMany) {
  const Vec3d corner{4.3e6, 5.1e6, 200}, u{0.3, 0, 0.1}, v{0, 0.3, 0.05};
  const double uv[] = {0.2, 0, 0, 0, 0.2, 0};
  constexpr int all = 100;
  Picture pictures[2];
  for (const int parts : {1, all}) {
    MappedScene scene(side, side);
    scene.element(scene.symbology(scene.material({MappingKind::FacePlane, false, {}, {1, 1, 1}, uv})),
                  [&](RDElement* e) {
                    const Vec3d right = u * double(all / parts), up = v * double(all / parts);
                    for (int i = 0; i < parts * parts; ++i) {
                      const Vec3d a = corner + right * double(i % parts) + up * double(i / parts);
                      const Vec3d tile[] = {a, a + right, a + right + up, a + up};
                      rd_addShape(e, 4, &tile[0].x, 1);
                    }
                  });
    scene.look(corner + (u + v) * double(all / 2), cross(u, v), 12);
    pictures[parts > 1] = scene.paint();
  }
  int wrong = 0;
  for (int i = 0; i < side * side; ++i) {
    const uint32_t a = pictures[0].at(i % side, i / side), b = pictures[1].at(i % side, i / side);
    for (const int shift : {8, 16}) {
      const int apart = std::abs(int(a >> shift & 255) - int(b >> shift & 255));
      wrong += apart > 2 && apart < 128;  // both ends of the texture meet in some pixels
    }
  }
  EXPECT_LT(wrong, side);
}

// Some parts of finely curved ground are so flat that each face could have a texture plane of its own.
TEST(TexturedNets, haveOneTextureHoweverManyPartsTheyArePaintedIn) {
  constexpr int n = 201;
  std::vector<Vec3d> points, normals;
  for (int i = 0; i < n * n; ++i) {
    const double x = (i % n) * 0.15, y = (i / n) * 0.15, k = 0.15, steep = 2 * k;
    points.push_back({x, y, 2 * std::sin(x * k) * std::cos(y * k)});
    normals.push_back(
        normalized(Vec3d{-steep * std::cos(x * k) * std::cos(y * k), steep * std::sin(x * k) * std::sin(y * k), 1}));
  }
  const double uv[] = {0.05, 0, 0, 0, 0.05, 0};
  MappedScene scene(side, side);
  scene.element(scene.symbology(scene.material({MappingKind::FacePlane, false, {}, {1, 1, 1}, uv})),
                [&](RDElement* e) { rd_addQuadMesh(e, n, n * n, &points[0].x, &normals[0].x, nullptr); });
  scene.look({15, 15, 0}, {0, -0.1, 1}, 25);
  const Picture picture = scene.paint();
  // Each cell shows the first part of the texture.
  for (int i = 0; i < side * side; ++i) ASSERT_LT(picture.at(i % side, i / side) >> 16, 40u) << i;
}

// The level ground before a hill.
TEST(TexturedNets, keepTheirTextureWhereAClipLeavesFlatFaces) {
  constexpr int n = 31;
  std::vector<Vec3d> points, normals;
  for (int i = 0; i < n * n; ++i) {
    const double x = i % n, slope = std::max(x - 20, 0.0) / 5;
    points.push_back({x, double(i / n), slope * slope * 2.5});
    normals.push_back(normalized(Vec3d{-slope, 0, 1}));
  }
  const double uv[] = {0.1, 0, 0, 0, 0.1, 0};
  Picture pictures[2];
  for (const bool clipped : {false, true}) {
    MappedScene scene(side, side);
    ClipDefinitionPiece* const piece =
        static_cast<ClipDefinitionPiece*>(calloc(1, sizeof *piece + sizeof *piece->planes));
    piece->count = 1, piece->planes[0].normal[0] = -1, piece->planes[0].distance = clipped ? -15 : -99;
    rd_defineTransClip(scene.view, 1, 0, nullptr, 0, piece), rd_pushTransClip(scene.view, 1);
    free(piece);
    scene.element(scene.symbology(scene.material({MappingKind::FacePlane, false, {}, {1, 1, 1}, uv})),
                  [&](RDElement* e) { rd_addQuadMesh(e, n, n * n, &points[0].x, &normals[0].x, nullptr); });
    scene.look({7, 15, 0}, {0, -0.1, 1}, 12);
    pictures[clipped] = scene.paint();
  }
  EXPECT_EQ(pictures[1].differences(pictures[0], 2), 0u);
}

}  // namespace
