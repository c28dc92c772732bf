/*
 * Covers triangle meshes that bring a colour for each point, added by rd_addIlluminatedTriMesh or
 * rd_addColorFillTriMesh. Nearly all tests use the same square of two triangles and vary its
 * colours, indices or texture. The first one reads the finished TriFace, where triangles are split
 * if colours go beyond 1; the others paint and check pixels on either side of the diagonal, so
 * that each triangle is seen to be there or not.
 */
#include <gtest/gtest.h>

#include <vector>

#include "displaylist/element.h"
#include "geometry/meshes/tri_face.h"
#include "tests/support/bound_view.h"

namespace {

const RDMatSymb* symbology() { return rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0); }

constexpr double points[] = {10, 10, 0, 90, 10, 0, 10, 90, 0, 90, 90, 0};
// Counted from 1. The triangles meet along the diagonal from point 2 to point 3: (30, 30) lies in
// the first, (80, 80) in the second.
constexpr int32_t corners[] = {1, 2, 3, 3, 2, 4};

const TriFace* meshOf(const RDElement* e) {
  GeomByType as;
  return e->geometry && e->geometry->classify(as) == GeomCode::TriFace ? as.triFace : nullptr;
}

// Triangles and edges by the colours of the four points.
TEST(IlluminatedMesh, IsCutWhereColoursPassOne) {
  // In the third row point 2 is too bright and belongs to both triangles. Its three edges are cut
  // once each, the diagonal's cut being shared: 4 + 3 = 7 vertices, and each triangle falls into
  // three, which makes 6. In the last row each point is above 1, so no edge passes it.
  const struct {
    float colours[12];
    size_t triangles, vertices;
  } cases[] = {{{1, 0, 0, 1, 1, 1, .5f, .5f, .5f, 0, 0, 0}, 2, 4},
               {{3, 0, 0, 1, 0, 0, .5f, 0, 0, 0, 0, 0}, 4, 6},  // one corner: two cuts in its triangle
               {{0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0}, 6, 7},    // a corner of both
               {{3, 0, 0, 3, 3, 0, 9, 9, 9, 2, 0, 0}, 2, 4}};   // nothing to cut between bright ones
  for (const auto& c : cases) {
    BoundView view(100, 100);
    const TriFace* mesh = meshOf(view.element(symbology(), [&](RDElement* e) {
      rd_addIlluminatedTriMesh(e, 7, corners, corners, nullptr, points, c.colours, nullptr, 0);
    }));
    ASSERT_TRUE(mesh);
    size_t triangles = 0, pairs = 0;
    forEachTriangle(*mesh, [&](uint32_t, uint32_t, uint32_t) { ++triangles; });
    for (uint32_t i = 0; i < mesh->groupCount; ++i)
      if (mesh->groups[i].isPairs()) pairs += mesh->groups[i].count / 2;
    EXPECT_EQ(triangles, c.triangles);
    EXPECT_EQ(mesh->vertexCount, c.vertices);
    // Four sides and the diagonal: cutting triangles must not add lines to the wireframe.
    EXPECT_EQ(pairs, 5u);
    // Whatever was above 1 on input has been limited by now, also where nothing was cut.
    for (uint32_t i = 0; i < mesh->vertexCount; ++i)
      for (size_t k = 0; k < 3; ++k) EXPECT_LE(mesh->colours[i][k], 1);
  }
}

TEST(IlluminatedMesh, ShowsItsOwnColours) {
  // The last point is far too bright, yet (80, 80) near it must come out as plain green.
  const float colours[] = {0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 5, 0};
  for (const bool fills : {false, true}) {
    BoundView view(100, 100);
    view.element(symbology(), [&](RDElement* e) {
      if (fills)
        rd_addColorFillTriMesh(e, 6, corners, corners, points, colours);
      else
        rd_addIlluminatedTriMesh(e, 6, corners, corners, nullptr, points, colours, nullptr, 0);
    });
    const Picture wire = view.paint();
    // A colour fill is painted in wireframe too, while the illuminated mesh shows only its edges
    // there.
    EXPECT_EQ(wire.at(30, 30), fills ? 0x00FF00u : 0xFFFFFFu);
    EXPECT_EQ(wire.at(50, 10) == 0xFFFFFF, false);
    rd_viewSmooth(view.view, 0, 0);
    const Picture smooth = view.paint();
    EXPECT_EQ(smooth.at(30, 30), 0x00FF00u);
    EXPECT_EQ(smooth.at(80, 80), 0x00FF00u);
  }
}

TEST(IlluminatedMesh, IsCutOutSharplyWhateverComesLaterBehindIt) {
  // The colours below are all 0, so the mesh is black and any blue from the wall would show that
  // it was blended.
  const std::vector<uint32_t> texels(8 * 8, 0xA0FFFFFF);  // like the soft edge of a leaf
  const float colours[12] = {};
  const double wall[] = {5, 5, 1, 95, 5, 1, 95, 95, 1, 5, 95, 1}, uvs[] = {0, 0, 1, 0, 1, 1, 0, 1};
  rd_defineTexture(1, nullptr, 8, 8, 1, 6, texels.data());
  rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
  for (const bool isOwn : {false, true})  // or of its material
    for (const uint32_t flags : {0x8000000C, 0x8000000D}) {
      Picture pictures[2];
      for (const bool isFirst : {false, true}) {
        BoundView view(100, 100);
        rd_viewPhong(view.view, 0, flags);
        const auto add = [&](bool mesh) {
          // The texture comes either from the mesh, with its own uvs and index 1, or from the
          // material, for which the last argument is 1. The wall has neither.
          view.element(rd_defineMatSymbExt(0, 0xFF0000, 1, 0, 0, 0, 0, 0, mesh && !isOwn), [&](RDElement* e) {
            if (!mesh) return rd_addShape(e, 4, wall, 1);
            rd_addIlluminatedTriMesh(e, 6, corners, corners, isOwn ? corners : nullptr, points, colours,
                                     isOwn ? uvs : nullptr, isOwn);
          });
        };
        // Slot 0 has the wall added first, slot 1 the mesh; the order must make no difference.
        add(isFirst), add(!isFirst);
        pictures[isFirst] = view.paint();
      }
      EXPECT_EQ(pictures[0].at(40, 30), 0u) << isOwn << flags;
      EXPECT_EQ(pictures[0].differences(pictures[1], 2), 0u) << isOwn << flags;
    }
}

TEST(IlluminatedMesh, TakesAnyNumberOfTrianglesOverTheSamePoints) {
  const float colours[12] = {};
  std::vector<int32_t> many;
  // 50,000 copies of the first triangle put the second one at the very end of 150,003 indices. If
  // anything is dropped on the way, (80, 80) stays white.
  for (int i = 0; i < 50000; ++i) many.insert(many.end(), corners, corners + 3);
  many.insert(many.end(), corners + 3, corners + 6);
  BoundView view(100, 100);
  rd_viewSmooth(view.view, 0, 0);
  view.element(symbology(), [&](RDElement* e) {
    rd_addColorFillTriMesh(e, int32_t(many.size()), many.data(), many.data(), points, colours);
  });
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(30, 30), 0u);
  EXPECT_EQ(picture.at(80, 80), 0u);
}

TEST(IlluminatedMesh, LeavesTrianglesWithBadIndicesOut) {
  const float colours[12] = {};
  // The 0 takes away the triangle it stands in, so (80, 80) stays empty, but the good one before
  // it must still be painted.
  const int32_t bad[] = {1, 2, 3, 3, 0, 4, -1, 2, 3};
  BoundView view(100, 100);
  rd_viewSmooth(view.view, 0, 0);
  view.element(symbology(), [&](RDElement* e) { rd_addColorFillTriMesh(e, 9, bad, bad, points, colours); });
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(30, 30), 0u);
  EXPECT_EQ(picture.at(80, 80), 0xFFFFFFu);
}

}  // namespace
