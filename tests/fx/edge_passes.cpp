#include <functional>

#include "draw/tess_lists.h"
#include "resources/texture.h"
#include "tests/fx/fx_fixture.h"

namespace {

struct EdgePasses : FxFixture {
  const Vec3f corners[3] = {{10, 10, -5}, {50, 10, -5}, {10, 50, -5}};
  const uint16_t indices[3] = {0, 1, 2};

  void fill() { fx.faces({FaceKind::Triangles, 3, indices, 3, corners}); }
  void line() { fx.lines({0, {3, corners}}); }

  // Runs steps (0, 1, 2 set a pass, f fills, l draws a line) and returns the stencil calls: e end, r remove, s set up.
  std::string run(const std::string& steps) {
    glib.calls.clear();
    for (const char step : steps) {
      if (step == 'f') {
        fill();
      } else if (step == 'l') {
        line();
      } else {
        fx.setEdgePass(step - '0');
      }
    }
    return passes();
  }
  // The calls that begin or end a pass: n and w without colour and with it again.
  std::string passes() const {
    std::string calls;
    for (const std::string& call : glib.calls) {
      const size_t space = call.find(' ');
      const std::string name = call.substr(0, space);
      const char* letter = name == "endStencil"          ? "e"
                           : name == "removeStencilBits" ? "r"
                           : name == "setupStencil"      ? "s"
                           : name == "beginNoColorPass"  ? "n"
                           : name == "endNoColorPass"    ? "w"
                                                         : "";
      if (!*letter) continue;
      calls += (calls.empty() ? "" : ", ") + std::string(letter) + call.substr(space);
    }
    return calls;
  }
};

}  // namespace

TEST_F(EdgePasses, SetTheStencilAsTheOrderOfDrawingAsks) {
  const struct {
    uint32_t clip;
    const char *steps, *calls;
  } cases[] = {
      {0, "120", "s 2 49, e 2, r 2, s 2 0, e 2"},
      {0, "1lf2l0", "s 2 49, e 2, r 2, s 2 0, e 2"},
      {0, "1f0", "s 2 49, e 2, r 2"},
      {0, "1flf20", "s 2 49, e 2, r 2, s 2 49, e 2, r 2, s 2 0, e 2"},
      {0, "20", "s 2 0, e 2"},
      {0, "1210", "s 2 49, e 2, r 2, s 2 0, e 2, s 2 49, e 2, r 2"},
      {0x2000, "120", "s 6 49, e 6, r 6, s 2 0, e 2"},
      {0x2000, "1lf2l0", "s 6 49, e 6, r 4, s 4 49, e 4, r 6, s 2 0, e 2"},
      {0x4000, "1f0", "s 6 49, e 6, r 4, s 4 48, e 4, r 2"},
      {0x4000, "1fl0", "s 6 49, e 6, r 4, s 4 48, e 4, r 6, s 6 49, e 6, r 6"},
      {0x2000, "l", "s 4 49, e 4, r 4"},
  };
  for (const auto& c : cases) {
    context.stencilClip = c.clip;
    fx.attach(&context, FxMode::Paint);
    EXPECT_EQ(run(c.steps), c.calls) << c.steps << " with clip " << c.clip;
    EXPECT_FALSE(fx.options.outlineMode);
    fx.detach();
  }
}

TEST_F(EdgePasses, LeaveTheBackEndAloneOutsideAPaintAndInTheBlendPass) {
  for (const int32_t mode : {FxMode::Vectors, FxMode::Locate}) {
    fx.attach(&context, mode);
    EXPECT_EQ(run("1fl20"), "");
    fx.detach();
  }
  context.passKind = PassKind::Blend;
  fx.attach(&context, FxMode::Paint);
  EXPECT_EQ(run("1fl20"), "");
}

TEST_F(EdgePasses, FrameTheFacesOfEverySource) {
  const uint16_t quad[] = {0, 1, 2, 3}, pairs[] = {0, 1, 1, 2, 2, 3, 3, 0};
  const Vec3f square[] = {{10, 10, -5}, {50, 10, -5}, {50, 50, -5}, {10, 50, -5}},
              up[] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  const TriFaceGroup groups[] = {{TriFaceGroup::Quads, 4, const_cast<uint16_t*>(quad), 0, 3},
                                 {TriFaceGroup::Pairs, 8, const_cast<uint16_t*>(pairs), 0, 3}};
  const auto mesh = [&](uint32_t flags) {
    fx.mesh({.groupCount = 2, .groups = groups, .positions = square, .normals = up, .flags = flags});
  };
  TessVertex vertices[4];
  for (size_t i = 0; i < 4; ++i) vertices[i].position = square[i], vertices[i].normal = up[i];
  const TessQuad face{nullptr, {&vertices[0], &vertices[1], &vertices[2], &vertices[3]}};
  const TessSegment edge{nullptr, {&vertices[0], &vertices[1]}};
  const Ring rings[] = {{{50, 50, -50}, {20, 0, 0}, {0, 0, 20}, 8}, {{50, 80, -50}, {10, 0, 0}, {0, 0, 10}, 6}};
  const std::string pushed = "n 1, w 1, ", framed = "s 2 49, e 2, r 2, s 2 0, e 2";
  const struct {
    const char* name;
    std::function<void()> draw;
    std::string calls;
  } cases[] = {
      {"mesh", [&] { mesh(0); }, pushed + framed},
      {"flat mesh", [&] { mesh(MeshView::Flat); }, framed},
      {"surface", [&] { fx.surface({.segments = &edge, .quads = &face, .segmentCount = 1, .quadCount = 1}); },
       pushed + framed},
      {"cone",
       [&] {
         ConeSet set;
         set.edges = true, set.rings[0] = rings[0], set.rings[1] = rings[1];
         fx.cone(set);
       },
       pushed + framed},
      {"ring stack",
       [&] {
         RingStack stack;
         stack.edges = true, stack.rings = rings;
         fx.ringStack(stack);
       },
       pushed + framed},
  };
  glib.depthWriteFlag = 1;
  for (const auto& c : cases) {
    fx.attach(&context, FxMode::Paint);
    glib.calls.clear();
    c.draw();
    EXPECT_EQ(passes(), c.calls) << c.name;
    EXPECT_FALSE(fx.options.outlineMode);
    // Elsewhere the back end is left alone.
    for (const int32_t mode : {FxMode::Vectors, FxMode::Locate}) {
      fx.attach(&context, mode);
      glib.calls.clear();
      c.draw();
      EXPECT_EQ(passes(), "") << c.name;
    }
    fx.detach();
  }
}

TEST_F(EdgePasses, EndWithTheBinding) {
  fx.attach(&context, FxMode::Paint);
  fx.setEdgePass(1);
  glib.calls.clear();
  fx.detach();
  EXPECT_EQ(glib.text(), "endStencil 2\nremoveStencilBits 2\nflush\nendFrame\n");
}

TEST_F(EdgePasses, DrawingLeavesTheOptionsAsTheyWere) {
  const uint16_t pairs[] = {0, 1, 1, 2};
  TriFaceGroup groups[2];
  groups[0].count = 3, groups[0].indices = const_cast<uint16_t*>(indices), groups[0].lastVertex = 2;
  groups[1] = groups[0];
  groups[1].kind = TriFaceGroup::Pairs, groups[1].count = 4, groups[1].indices = const_cast<uint16_t*>(pairs);
  const Vec3f normals[3] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  for (const bool silhouettes : {false, true}) {
    view.edge.silhouettes = silhouettes;
    view.edge.hiddenWidth = 1;
    fx.attach(&context, FxMode::Paint);
    fx.setTransformPoints(2);
    fx.setShadingParams(1, 0);
    view.edgePatternScale = 3;
    fx.mesh({true, true, 2, groups, corners, normals, nullptr, nullptr, MeshView::Flat});
    fx.mesh({true, true, 2, groups, corners, normals});
    fx.ellipse({{{20, 20, -5}, {5, 0, 0}, {0, 5, 0}, 8}, true});
    fx.filledEllipse({{{20, 20, -5}, {5, 0, 0}, {0, 5, 0}, 8}, true});
    line();
    EXPECT_EQ(fx.options.transformPoints, 2);
    EXPECT_TRUE(fx.options.extractEdges);
    EXPECT_FALSE(fx.options.fillFaces);
    EXPECT_FALSE(fx.options.outlineMode);
    EXPECT_EQ(view.edgePatternScale, 3);
    fx.detach();
  }
}

TEST_F(EdgePasses, ATextureIsBoundOnceForAllThatItCovers) {
  TextureRecord texture;
  fx.attach(&context, FxMode::Paint);
  fx.setTexture(&texture);
  fill();
  EXPECT_GT(glib.count("setTexture"), 0u);
  glib.calls.clear();
  fill(), fill();
  EXPECT_EQ(glib.text(), "");
  fx.setTexture(nullptr);
  EXPECT_EQ(glib.calls.front(), "setTexture 0 0");
}
