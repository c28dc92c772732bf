// Coordinates of single vertices, and that they do not depend on the coordinates in which a vertex comes.
#include "fx/texcoords/vertex_mapping.h"

#include <gtest/gtest.h>

#include <cmath>
#include <optional>

#include "draw/draw_context.h"
#include "resources/material.h"
#include "resources/texture.h"

namespace {

using namespace MappingKind;

TEST(VertexMapping, followsItsKind) {
  const double pi = std::acos(-1);
  const struct {
    const char* what;
    uint32_t kind;
    Vec3f position, normal;  // the element's origin lies at (10.25, 20, 0)
    double u, v;
    bool own = false;  // the vertex brings (0.5, 0.25)
  } cases[] = {
      {"own coordinates", Parametric, {7, 8, 9}, {0, 0, 1}, 0.5, 0.25, true},
      {"own in world size", WorldSize, {7, 8, 9}, {0, 0, 1}, 0.5 * 6, 0.25 * 8, true},
      {"none", Parametric, {7, 8, 9}, {0, 0, 1}, 7, 8},
      {"element plane", ElementPlane, {7, 8, 9}, {1, 0, 0}, 7.25, 8, true},
      {"wall", FacePlane, {1, 0, 2}, {0, -1, 0}, 2 * 1 + 0.5, 2 * 2},
      {"floor", FacePlane, {1, 3, 0}, {0, 0, 1}, 2 * 1 + 0.5, 2 * 3},
      {"ceiling", FacePlane, {1, 3, 0}, {0, 0, -1}, 2 * 1 + 0.5, 2 * 3},
      {"planar", Planar, {1, 2, 0}, {1, 0, 0}, 0.5 + 0.25, 0.5 + 0.5},
      {"planar in world size", Planar | WorldSize, {1, 2, 0}, {1, 0, 0}, 0.5 + 2 * 0.25, 0.5 + 2 * 0.5},
      {"x side", Box, {1, 2, 3}, {1, 1, 1}, 0.5 + 0.5, 0.5 + 0.75},
      {"-x side", Box, {1, 2, 3}, {-1, 1, 1}, 0.5 - 0.5, 0.5 + 0.75},
      {"y side", Box, {1, 2, 3}, {0, 1, 1}, 0.5 - 0.25, 0.5 + 0.75},
      {"-z side", Box, {1, 2, 3}, {0, 0, -1}, 0.5 - 0.25, 0.5 + 0.5},
      {"equator", Spherical, {0, 3, 0}, {0, 1, 0}, 0.25, 0.5},
      {"centre", Spherical, {0, 0, 0}, {0, 1, 0}, 0, 0.5},
      {"before the seam", Spherical, {3, -1e-3f, 0}, {1, 0, 0}, 1 - 1e-3 / 3 / (2 * pi), 0.5},
      {"sphere in world size", Spherical | WorldSize, {0, 3, 0}, {0, 1, 0}, 2 * 0.25 * 4 * pi, 2 * 0.5 * 2 * pi},
      {"wall of a cylinder", CappedCylindrical, {0, 3, 1}, {0, 1, 0}, 0.25, 0.5 + 0.25},
      {"its cap", CappedCylindrical, {1, 2, 3}, {0, 0, 1}, 0.5 + 0.25, 0.5 + 0.5},
      {"first of several", Box | Spherical | ElementPlane, {1, 2, 3}, {1, 0, 0}, 0.5 + 0.5, 0.5 + 0.75},
      {"unknown", 0x100, {1, 2, 3}, {1, 0, 0}, 0.5 + 0.25, 0.5 + 0.5},
  };

  RDRenderState view;
  RDDrawContext context;
  MappingRecord record;
  context.renderState = &view;
  context.textureMapping = &record;
  record.frameOrigin = {10.25, 20, 0}, record.size = {4, 4, 4};
  // The element twice as large, turned by a quarter turn about x, and moved.
  Placement& p = context.placement;
  p.origin = {10.25, 20, 0};
  p.rotation = {{{2, 0, 0}, {0, 0, -2}, {0, 2, 0}}}, p.rotationD = to<double>(p.rotation);
  p.normalMatrix = {{{1, 0, 0}, {0, 0, -1}, {0, 1, 0}}};
  p.translation = {100, 50, -300};
  p.originView = p.rotationD * p.origin + p.translation;
  p.orthonormal = true, p.maxScale = p.maxScaleXY = 2;

  for (const auto& c : cases) {
    record.kind = c.kind;
    const Vec2f own{0.5f, 0.25f};
    for (const bool inView : {false, true}) {
      TextureMappingState state;
      setupTextureMapping(state, context, {!inView, {{6, 8}, {}}, false, c.own});
      const Vec3f position = inView ? p.toView(c.position) : c.position;
      const Vec2f uv =
          mapVertexTexCoord(state, position, inView ? p.normalMatrix * c.normal : c.normal, c.own ? &own : nullptr);
      // On the plane of a face whole repeats do not count.
      const auto apart = [&](double a, double b) { return c.kind == FacePlane ? std::remainder(a - b, 1) : a - b; };
      EXPECT_NEAR(apart(uv.x, c.u), 0, 2e-4) << c.what << (inView ? ", in the view" : "");
      EXPECT_NEAR(apart(uv.y, c.v), 0, 2e-4) << c.what << (inView ? ", in the view" : "");
    }
  }
}

TEST(VertexMapping, isExactAtRealWorldCoordinates) {
  RDRenderState view;
  RDDrawContext context;
  MappingRecord record;
  TextureRecord texture;
  context.renderState = &view, context.textureMapping = &record, context.fillTexture = &texture;
  Placement& p = context.placement;
  p.origin = {500000.25, 5400000.5, 450};
  p.translation = Vec3d{1, 2, 3} - p.origin, p.originView = {1, 2, 3};
  for (const uint32_t kind : {Planar, Box})
    for (const bool inView : {false, true}) {
      record.kind = kind;
      TextureMappingState state;
      setupTextureMapping(state, context, {!inView});
      const Vec3f position{0.125f, 0.0625f, 0};
      const Vec2f uv = mapVertexTexCoord(state, inView ? p.toView(position) : position, {0, 0, 1}, nullptr);
      EXPECT_NEAR(std::remainder(uv.x - (0.5 + 0.25 + 0.125), 1), 0, 1e-6) << kind << inView;
      EXPECT_NEAR(std::remainder(uv.y - (0.5 + 0.5 + 0.0625), 1), 0, 1e-6) << kind << inView;
    }
}

// Where it does not repeat, the far end of a texture is not its beginning.
TEST(VertexMapping, keepsWholeOffsetsOfTexturesThatDoNotRepeat) {
  RDRenderState view;
  RDDrawContext context;
  MappingRecord record;
  TextureRecord texture;
  context.renderState = &view, context.textureMapping = &record, context.fillTexture = &texture;
  context.placement.origin = {3, 3, 0}, context.placement.translation = {-3, -3, 0};
  for (const uint32_t kind : {ElementPlane, FacePlane})
    for (const bool repeats : {true, false}) {
      record.kind = kind, texture.kind = repeats ? TextureKind::Texture : TextureKind::Gradient;
      TextureMappingState state;
      setupTextureMapping(state, context, {true});
      const Vec2f uv = mapVertexTexCoord(state, {0, 0, 0}, {0, 0, 1}, nullptr);
      EXPECT_FLOAT_EQ(uv.x, repeats ? 0 : 3) << kind;
      EXPECT_FLOAT_EQ(uv.y, repeats ? 0 : 3) << kind;
    }
}

// Bricks of a house at the coordinates of its country, while the view turns.
TEST(VertexMapping, liesStillOnFaces) {
  RDRenderState view;
  RDDrawContext context;
  MappingRecord record;
  context.renderState = &view;
  context.textureMapping = &record;
  record.kind = FacePlane;
  Placement& p = context.placement;
  p.origin = {2612000.25, 1203000.5, 400};
  p.orthonormal = true, p.maxScale = p.maxScaleXY = 1;
  const Vec3f corner{3, 4, 5}, normal{0.6f, -0.8f, 0};
  std::optional<Vec2f> first;
  for (const bool inView : {false, true})
    for (double turn = 0; turn < 1; turn += 0.01) {
      const double c = std::cos(turn), s = std::sin(turn);
      p.rotationD = {{{c, -s, 0}, {0, 0, 1}, {-s, -c, 0}}}, p.rotation = p.normalMatrix = to<float>(p.rotationD);
      p.translation = p.rotationD * -p.origin;
      TextureMappingState state;
      setupTextureMapping(state, context, {!inView});
      const Vec2f uv = mapVertexTexCoord(state, inView ? p.toView(corner) : corner,
                                         inView ? p.normalMatrix * normal : normal, nullptr);
      if (!first) first = uv;
      EXPECT_NEAR(std::remainder(uv.x - first->x, 1), 0, 0.002) << turn;
      EXPECT_NEAR(std::remainder(uv.y - first->y, 1), 0, 0.002) << turn;
    }
}

}  // namespace
