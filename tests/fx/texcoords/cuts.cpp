// What the drivers draw covers each face once, with the coordinates that the mapping has there.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "draw/draw_context.h"
#include "fx/texcoords/texcoord_drivers.h"
#include "resources/material.h"

namespace {

struct Drawn {
  Vec3f position[3], normal[3];
  Vec2f uv[3];
};

Vec3f mean(const Vec3f (&v)[3], const Vec3f& w) { return v[0] * w.x + v[1] * w.y + v[2] * w.z; }
float area(const Vec3f& a, const Vec3f& b, const Vec3f& c) { return length(cross(b - a, c - a)) / 2; }

struct Cuts : testing::Test {
  RDRenderState view;
  RDDrawContext context;
  MappingRecord mapping;
  TexCoordDrivers drivers;
  std::minstd_rand random{7};
  std::vector<Vec3f> positions, normals;
  std::vector<uint16_t> indices;
  std::vector<Drawn> drawn;
  size_t pieces = 0;  // triangles with corners of their own

  Cuts() {
    context.renderState = &view;
    context.textureMapping = &mapping;
    context.placement.orthonormal = true;
    context.placement.maxScale = context.placement.maxScaleXY = 1;
  }
  float value(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); }
  Vec3f point(float size) { return {value(-size, size), value(-size, size), value(-size, size)}; }

  // Faces of some size around the origin, whose normals differ from corner to corner.
  void addFaces(size_t count, size_t corners) {
    for (size_t i = 0; i < count; ++i) {
      const Vec3f a = point(1), b = a + point(0.4f), c = a + point(0.4f), n = point(1);
      const Vec3f face[] = {a, b, b + c - a, c};
      for (size_t k = 0; k < corners; ++k) {
        indices.push_back(uint16_t(positions.size()));
        positions.push_back(face[k]);
        normals.push_back(normalized(n + point(0.5f)));
      }
    }
  }
  void draw(FaceKind kind) {
    drawn.clear(), pieces = 0;
    drivers.prepareMeshTexCoords({context, true},
                                 {kind, indices.size(), indices.data(), positions.size(), positions.data(),
                                  normals.empty() ? nullptr : normals.data()},
                                 [&](const FaceSet& set) { record(set); });
  }
  void record(const FaceSet& set) {
    const auto* uv = static_cast<const Vec2f*>(set.texData);
    if (set.positions != positions.data()) pieces += set.indexCount / 3;
    for (size_t i = 0; i + size_t(set.kind) <= set.indexCount; i += size_t(set.kind)) {
      for (size_t k = 2; k < size_t(set.kind); ++k) {
        const uint16_t corner[] = {set.indices[i], set.indices[i + k - 1], set.indices[i + k]};
        if (*std::max_element(corner, corner + 3) >= set.vertexCount) continue;
        Drawn& t = drawn.emplace_back();
        for (size_t c = 0; c < 3; ++c) {
          t.position[c] = set.positions[corner[c]], t.uv[c] = uv[corner[c]];
          if (set.normals) t.normal[c] = set.normals[corner[c]];
        }
      }
    }
  }
};

TEST_F(Cuts, coverFacesOnceWithTheCoordinatesOfTheMapping) {
  for (const FaceKind kind : {FaceKind::Triangles, FaceKind::Quads}) {
    positions.clear(), normals.clear(), indices.clear();
    addFaces(2000, size_t(kind));
    double whole = 0;
    for (size_t i = 0; i < positions.size(); i += size_t(kind))
      for (size_t k = 2; k < size_t(kind); ++k) whole += area(positions[i], positions[i + k - 1], positions[i + k]);
    for (const uint32_t mapped : {MappingKind::Planar, MappingKind::Box, MappingKind::Spherical,
                                  MappingKind::Cylindrical, MappingKind::CappedCylindrical}) {
      SCOPED_TRACE(testing::Message() << "kind " << mapped << ", corners " << int(kind));
      mapping.kind = mapped;
      draw(kind);
      TextureMappingState state;
      setupTextureMapping(state, context, {.objectTransform = true});
      double covered = 0;
      size_t wrong = 0;
      for (const Drawn& t : drawn) {
        const float size = area(t.position[0], t.position[1], t.position[2]);
        covered += size;
        if (size < 1e-6f) continue;
        const auto [low, high] = std::minmax({t.uv[0].x, t.uv[1].x, t.uv[2].x});
        const Vec3f n = mean(t.normal, {0.33f, 0.33f, 0.34f});
        const bool cap = std::abs(n.z) > std::abs(n.x) && std::abs(n.z) > std::abs(n.y);
        const bool round = mapped >= MappingKind::Spherical && !(cap && mapped == MappingKind::CappedCylindrical);
        if (round && high - low > 0.51f) ++wrong;
        for (const Vec3f& w : {Vec3f{0.33f, 0.33f, 0.34f}, Vec3f{0.6f, 0.3f, 0.1f}, Vec3f{0.1f, 0.1f, 0.8f}}) {
          const Vec2f there = mapVertexTexCoord(state, mean(t.position, w), mean(t.normal, w), nullptr);
          const float u = t.uv[0].x * w[0] + t.uv[1].x * w[1] + t.uv[2].x * w[2];
          const float v = t.uv[0].y * w[0] + t.uv[1].y * w[1] + t.uv[2].y * w[2];
          // Longitudes are not linear, but between those of the corners.
          const bool inRange = there.x > low - 1e-3f && there.x < high + 1e-3f;
          wrong += round ? !inRange : std::abs(u - there.x) > 1e-3f || std::abs(v - there.y) > 1e-3f;
        }
      }
      EXPECT_NEAR(covered / whole, 1, 1e-4);
      EXPECT_LE(wrong, drawn.size() / 1000) << "of " << drawn.size();
    }
  }
}

// Meshes in colours of their own have no normals: those of the view would let the texture slide as it turns.
TEST_F(Cuts, facesWithoutNormalsHaveThoseOfTheirPlanes) {
  positions = {{0, 1, 0}, {2, 1, 0}, {2, 1, 3}, {0, 1, 3}};
  indices = {0, 1, 2, 3};
  for (const uint32_t kind : {MappingKind::FacePlane, MappingKind::Box, MappingKind::CappedCylindrical}) {
    mapping.kind = kind;
    normals.assign(4, {0, -1, 0});
    draw(FaceKind::Quads);
    const std::vector<Drawn> given = drawn;
    normals.clear();
    draw(FaceKind::Quads);
    ASSERT_EQ(drawn.size(), given.size());
    for (size_t i = 0; i < 3 * drawn.size(); ++i)
      EXPECT_EQ(drawn[i / 3].uv[i % 3], given[i / 3].uv[i % 3]) << "kind " << kind << ", corner " << i;
  }
}

// A sphere as a list of quads and triangles: what the seam leaves whole stays a list, and the caller's is untouched.
TEST_F(Cuts, surfacesKeepTheirLists) {
  constexpr size_t around = 24, rows = 8;
  std::vector<TessVertex> vertices;
  for (size_t j = 0; j <= rows; ++j)
    for (size_t i = 0; i < around; ++i) {
      const float a = float(i) / around * 6.2831853f, b = (float(j) / rows - 0.5f) * 3.14159265f;
      const Vec3f n{std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)};
      vertices.push_back({n, n, 5, 5, uint32_t(vertices.size())});
    }
  std::vector<TessQuad> quads;
  for (size_t j = 0; j < rows; ++j)
    for (size_t i = 0; i < around; ++i) {
      const size_t next = (i + 1) % around, row = j * around;
      TessVertex* const v = vertices.data() + row;
      quads.push_back({nullptr, {v + i, v + next, v + next + around, v + i + around}});
    }
  for (size_t i = 1; i < quads.size(); ++i) quads[i - 1].next = &quads[i];
  TessTriangle triangle{nullptr, {&vertices[0], &vertices[30], &vertices[40]}};
  TessLists lists{nullptr, &triangle, quads.data(), 0, 1, quads.size(), uint32_t(vertices.size())};
  mapping.kind = MappingKind::Spherical;
  const auto before = vertices;
  for (int paint = 0; paint < 2; ++paint) {
    size_t whole = 0;
    pieces = 0;
    drivers.prepareTessellationTexCoords(
        {context, true}, lists, [&](const FaceSet& set) { record(set); },
        [&](const TessLists& left) {
          forEachNode(left.quads, left.quadCount, [&](const TessQuad& quad) {
            ++whole;
            for (const TessVertex* v : quad.vertex) EXPECT_LT(std::abs(v->u - quad.vertex[0]->u), 0.1f);
          });
        });
    EXPECT_EQ(whole, (around - 1) * (rows - 2));
    EXPECT_GT(pieces, 0u);
  }
  for (size_t i = 0; i < vertices.size(); ++i) EXPECT_EQ(vertices[i].u, before[i].u);
  for (size_t i = 1; i < quads.size(); ++i) EXPECT_EQ(quads[i - 1].next, &quads[i]);
}

// Faces that cannot be mapped go nowhere; the others are drawn.
TEST_F(Cuts, soundFacesAreDrawnAmongBadOnes) {
  constexpr float nan = std::numeric_limits<float>::quiet_NaN(), inf = std::numeric_limits<float>::infinity();
  positions = {{1, 1, 1}, {1, -1, 1}, {1, 0, -1}, {nan, 0, 0}, {inf, 1, 1}, {1e38f, -1e38f, 1e38f}, {0, 0, 0}};
  normals = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {nan, 0, 0}, {0, 0, 0}, {inf, inf, 0}, {1, 0, 0}};
  indices = {3, 4, 5, 0, 1, 3, 6, 6, 6, 0, 1, 9, 5, 5, 1, 0, 1, 2, 0, 1};
  for (uint32_t kind = 0; kind < 512; ++kind) {
    mapping.kind = kind;
    mapping.size = kind % 3 ? Vec3d{1, 1, 1} : Vec3d{0, nan, inf};
    for (const FaceKind corners : {FaceKind::Triangles, FaceKind::Quads}) draw(corners);
    draw(FaceKind::Triangles);
    const auto isSound = [&](const Drawn& t) {
      return std::all_of(t.position, t.position + 3, [](const Vec3f& p) { return std::abs(p.x) == 1; });
    };
    EXPECT_TRUE(std::any_of(drawn.begin(), drawn.end(), isSound)) << kind;
  }
}

}  // namespace
