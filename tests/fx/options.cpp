#include "resources/texture.h"
#include "tests/fx/fx_fixture.h"

namespace {

struct Options : FxFixture {
  const Vec3f corners[3] = {{10, 10, -5}, {50, 10, -5}, {10, 50, -5}};
  const uint16_t indices[3] = {0, 1, 2};

  void fill() { fx.faces({FaceKind::Triangles, 3, indices, 3, corners}); }
  void line() { fx.lines({0, {3, corners}}); }
};

}  // namespace

TEST_F(Options, DrawingLeavesTheOptionsAsTheyWere) {
  const uint16_t pairs[] = {0, 1, 1, 2};
  TriFaceGroup groups[2];
  groups[0].count = 3, groups[0].indices = const_cast<uint16_t*>(indices), groups[0].lastVertex = 2;
  groups[1] = groups[0];
  groups[1].kind = TriFaceGroup::Pairs, groups[1].count = 4, groups[1].indices = const_cast<uint16_t*>(pairs);
  const Vec3f normals[3] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  for (const bool silhouettes : {false, true}) {
    view.edge.silhouettes = silhouettes;
    context.edge.hiddenWidth = 1;
    fx.attach(&context, FxMode::Paint);
    fx.setTransformPoints(true);
    fx.setShadingParams(1, 0);
    view.edgePatternScale = 3;
    fx.mesh({true, true, 2, groups, corners, normals, nullptr, nullptr, MeshView::Flat});
    fx.mesh({true, true, 2, groups, corners, normals});
    fx.ellipse({{{20, 20, -5}, {5, 0, 0}, {0, 5, 0}, 8}, true});
    fx.filledEllipse({{{20, 20, -5}, {5, 0, 0}, {0, 5, 0}, 8}, true});
    line();
    EXPECT_TRUE(fx.options.transformPoints);
    EXPECT_TRUE(fx.options.extractEdges);
    EXPECT_FALSE(fx.options.fillFaces);
    EXPECT_FALSE(fx.options.outlineMode);
    EXPECT_EQ(view.edgePatternScale, 3);
    fx.detach();
  }
}

TEST_F(Options, ATextureLiesOnAllThatFollows) {
  TextureRecord texture;
  fx.attach(&context, FxMode::Paint);
  fx.setTexture(&texture, Role::Picture);
  fill(), fill();
  EXPECT_EQ(glib.looks.back().texture, &texture);
  fx.setTexture(nullptr);
  fill();
  EXPECT_EQ(glib.looks.back().texture, nullptr);
}
