// State and passes of the back end, as the planes show them.
#include <gtest/gtest.h>

#include "draw/tess_lists.h"
#include "tests/kelvor/painter.h"

namespace {

struct Scene : Painter {
  using Painter::Painter;
  void square(float left, float top, float right, float bottom, float z = -0.5f) {
    const Vec3f corners[] = {{left, top, z}, {right, top, z}, {right, bottom, z}, {left, bottom, z}};
    const uint16_t indices[] = {0, 1, 2, 3};
    kelvor->setVertexArrays(4, corners);
    kelvor->drawIndexed(4, 4, indices);
  }
  int stencilAt(int x, int y) const { return stencil[size_t(y) * width + x]; }
};

TEST(Glib, Defaults) {
  struct Bare : RDGlib {
    void setViewport(int, int, int, int) override {}
  } bare;
  bare.init();
  EXPECT_EQ(bare.presentWithStats(1), 0);
  EXPECT_EQ(bare.setSceneAntialias(1), -1);
  EXPECT_EQ(bare.flushFrame(), 1);
  EXPECT_FLOAT_EQ(bare.byteToUnit[255], 1);

  const float orange[] = {1, 0.5f, 0, 1}, outside[] = {-1, 2, 0.998f, -0.5f}, nan[] = {NAN, INFINITY, 0, 1};
  EXPECT_EQ(packColor(orange), 0xFFFF8000);
  EXPECT_EQ(packColor(outside), 0x0000FFFEu);
  EXPECT_EQ(packColor(nan), 0xFF00FF00);
}

TEST(Passes, DepthTestAndRange) {
  Scene s(16, 16);
  s.setColor(1, 0, 0), s.square(0, 0, 8, 16, -0.2f);
  s.setColor(0, 0, 1), s.square(0, 0, 16, 16, -0.5f);  // behind
  EXPECT_EQ(s.at(4, 8), 0xFFFF0000);
  EXPECT_EQ(s.at(12, 8), 0xFF0000FF);
  EXPECT_FLOAT_EQ(s.depthAt(4, 8), 0.8f);

  s.kelvor->depthTestAlways(), s.kelvor->depthTestOn();  // the second is ignored
  s.setColor(0, 1, 0), s.square(0, 0, 16, 8, -0.9f);
  EXPECT_EQ(s.at(4, 4), 0xFF00FF00);
  s.kelvor->depthTestNormal();
  s.kelvor->setLayer(RDGlib::mostLayers);
  s.setColor(0, 1, 1), s.square(0, 8, 16, 16, -0.9f);
  EXPECT_EQ(s.at(4, 12), 0xFF00FFFF);
  EXPECT_FLOAT_EQ(s.depthAt(4, 12), 257.1f);
  s.kelvor->setLayer(-RDGlib::mostLayers);
  s.setColor(0, 0, 0), s.square(0, 0, 16, 16, 0);
  EXPECT_EQ(s.at(4, 12), 0xFF00FFFF);
}

TEST(Passes, TheSceneIsMeasured) {
  const Vec3f directions[] = {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}};
  for (const bool perspective : {false, true}) {
    Scene s(100, 80);
    if (perspective) s.perspective(100, 80, 0.1f, 1);
    ASSERT_TRUE(s.kelvor->castsShadows());
    kelvor::ShadowCounts::Extent extents[3];
    const auto measure = [&] {
      s.kelvor->shadowVolumePass();
      const bool any = s.kelvor->shadowCounts().measure(false, directions, extents);
      s.kelvor->markLit({});
      return any;
    };
    EXPECT_FALSE(measure());
    s.square(8, 24, 16, 16);
    ASSERT_TRUE(measure());
    const Vec3f least{-0.5f, 8, -24}, most{-0.5f, 16, -16};
    const double margin = perspective ? 8 : 1.5;  // here the square fills its tile
    for (size_t i = 0; i < 3; ++i) {              // with a margin for pixels beside it
      EXPECT_NEAR(extents[i].low, least[i], i ? margin : 1e-6) << perspective << i;
      EXPECT_NEAR(extents[i].high, most[i], i ? margin : 1e-6) << perspective << i;
    }
    s.kelvor->setViewport(100, 0, 300, 80);
    EXPECT_FALSE(measure()) << "all lies beside the picture";
  }
}

// Two layers of glass over grey: only the front one is blended, what lies behind shines through.
TEST(Passes, TransparentElements) {
  Scene s(16, 16, 0xFF808080);
  const auto glass = [&] { s.square(0, 0, 16, 16, -0.4f), s.square(0, 0, 16, 16, -0.6f); };
  s.kelvor->beginMultiplyPass();
  s.kelvor->look().blends = true, s.setColor(0.5f, 1, 1, 1);
  glass();
  EXPECT_EQ(s.at(8, 8), 0xFF208080);
  EXPECT_EQ(s.depthAt(8, 8), Painter::empty);
  s.kelvor->beginDepthOnlyPass();
  glass();
  EXPECT_EQ(s.at(8, 8), 0xFF208080);
  EXPECT_FLOAT_EQ(s.depthAt(8, 8), 0.6f);
  s.kelvor->beginEqualDepthBlendPass();
  s.kelvor->look().blends = true, s.setColor(1, 0, 0, 0.5f);
  glass();
  EXPECT_EQ(s.at(8, 8), 0xFF904040);
  s.kelvor->endPass(), s.kelvor->look().blends = false;
  s.setColor(1, 1, 1), s.square(0, 0, 16, 16, 0);
  EXPECT_EQ(s.at(8, 8), 0xFFFFFFFF);
}

// An overlay has depths of its own; what only leaves marks in the depths of the scene changes none of them.
TEST(Passes, OwnDepths) {
  for (const bool keepsOld : {false, true}) {
    Scene s(16, 16);
    s.square(0, 0, 8, 16, -0.5f);
    s.kelvor->beginOwnDepth(keepsOld);
    s.setColor(1, 0, 0), s.square(0, 0, 16, 8, -0.9f);
    s.kelvor->endOwnDepth();
    EXPECT_EQ(s.at(4, 4), keepsOld ? 0xFFFFFFFF : 0xFFFF0000);
    EXPECT_FLOAT_EQ(s.depthAt(4, 4), 0.5f);
    EXPECT_EQ(s.depthAt(12, 4), keepsOld ? Painter::empty : 0) << "behind all else, but drawn";
    EXPECT_EQ(s.depthAt(12, 12), Painter::empty);
  }
}

// A lit face whose texture is half transparent lets the grey behind it through, in every kind of view and face.
TEST(Passes, TransparentTextures) {
  uint8_t texel[] = {255, 255, 255, 128};
  TextureRecord texture;
  texture.width = texture.height = texture.storageWidth = texture.storageHeight = 1;
  texture.bytesPerTexel = 4, texture.levelCount = 1, texture.alphaMode = 1, texture.levels[0] = texel;
  LightRecord light;
  light.kind = LightKind::Directional, light.viewDirection = {0, 0, -1}, std::fill_n(light.colour, 3, 1.0f);
  RenderMaterial material;
  std::fill_n(material.ambient, 3, 0.0f), std::fill_n(material.specular, 3, 0.0f);
  material.diffuse[0] = 1, material.diffuse[1] = material.diffuse[2] = 0;
  for (const bool perspective : {false, true})
    for (const int corners : {3, 4}) {
      Scene s(16, 16, 0xFF808080);
      if (perspective) s.perspective(1, 1, 0.5f, 10);
      const float low = perspective ? -1 : 0, high = perspective ? 1 : 16, z = perspective ? -1 : -0.5f;
      const Vec3f points[] = {{low, low, z}, {high, low, z}, {high, high, z}, {low, high, z}}, up{0, 0, 1};
      const Vec2f uv[4];
      const uint16_t quad[] = {0, 1, 2, 3}, triangles[] = {0, 1, 2, 2, 3, 0};
      const auto draw = [&] {
        useTexture(*s.kelvor, &texture, 0), s.kelvor->setConstantNormal(&up);
        s.kelvor->setVertexArrays(4, points, nullptr, nullptr, uv);
        s.kelvor->drawIndexed(corners, corners == 4 ? 4 : 6, corners == 4 ? quad : triangles);
      };
      s.kelvor->beginMultiplyPass(), s.setColor(0.1f, 0.1f, 0.1f, 0.1f), draw();
      s.kelvor->beginDepthOnlyPass(), draw();
      s.kelvor->beginEqualDepthBlendPass(), lightUp(*s.kelvor, &material, &light), s.kelvor->look().blends = true,
                                                                                   draw();
      s.kelvor->endPass();
      for (const uint32_t pixel : {s.at(0, 0), s.at(8, 8), s.at(15, 15)}) {
        EXPECT_NEAR(int(pixel >> 16 & 255), 191, 2) << perspective << corners;
        EXPECT_NEAR(int(pixel & 255), 64, 2) << perspective << corners;
      }
    }
}

TEST(Passes, EdgesOfALitMeshKeepTheirColour) {
  LightRecord light;
  light.kind = LightKind::Directional, light.viewDirection = {0, 0, -1}, std::fill_n(light.colour, 3, 1.0f);
  RenderMaterial material;
  material.diffuse[1] = 0;
  Scene s(16, 16);
  lightUp(*s.kelvor, &material, &light), s.setColor(0, 0, 1);
  TessVertex v[3];
  v[0].position = {2, 8, 0}, v[1].position = {14, 8, 0}, v[2].position = {8, 2, -0.5f};
  for (TessVertex& corner : v) corner.normal = {0, 0, 1};
  TessSegment edge{nullptr, {&v[0], &v[1]}};
  TessTriangle face{nullptr, {&v[0], &v[1], &v[2]}};
  TessLists lists{&edge, &face, nullptr, 1, 1, 0};
  numberVertices(lists);
  s.kelvor->drawMesh(0, lists);
  EXPECT_EQ(s.at(8, 8), 0xFF0000FF);
  EXPECT_NE(s.at(8, 6), 0xFF0000FF);
  EXPECT_NE(s.at(8, 6), 0xFFFFFFFF);
}

TEST(Passes, StencilKeepsWhatWasMarked) {
  Scene s(32, 8);
  s.kelvor->setupStencil(2, RDGlib::Sets);  // sets the bit where the depth test passes
  s.kelvor->look().style = 0xFF00FF00;
  const Vec3f line[] = {{0, 4, 0}, {31, 4, 0}};
  s.kelvor->setVertexArrays(2, line);
  s.kelvor->drawLineStrings(0);
  EXPECT_EQ(s.painted(), 0u);
  EXPECT_EQ(s.at(2, 4), 0xFFFFFFFF);
  EXPECT_EQ(s.stencilAt(2, 4), 2);
  EXPECT_EQ(s.stencilAt(10, 4), 0);  // a gap
  s.kelvor->endStencil(2);
  s.setColor(1, 0, 0), s.square(0, 0, 32, 8);
  EXPECT_EQ(s.at(2, 4), 0xFFFFFFFF);
  EXPECT_EQ(s.at(10, 4), 0xFFFF0000);
  s.kelvor->removeStencilBits(2);
  s.square(0, 0, 32, 8);
  EXPECT_EQ(s.at(2, 4), 0xFFFF0000);
}

// The volume behind a caster covers a part of the floor; the light reaches the rest.
TEST(Passes, ShadowsOfOneLight) {
  Scene s(32, 16, 0xFF202020);
  std::fill(s.stencil.begin(), s.stencil.end(), uint8_t(0x20));  // all pixels are marked, and only marked ones painted
  std::fill_n(s.stencil.begin() + 28, 4, uint8_t(0));
  s.kelvor->addStencilBits(0x20);
  ASSERT_TRUE(s.kelvor->castsShadows());
  LightRecord light;
  light.castsShadows = 1, light.kind = LightKind::Directional, light.viewDirection = {0, 0, -1};
  std::fill_n(light.colour, 3, 1.0f);
  RenderMaterial material;
  const Vec3f up{0, 0, 1};
  s.kelvor->setConstantNormal(&up);
  lightUp(*s.kelvor, &material, &light);
  s.kelvor->beginShadows();
  s.square(0, 0, 32, 16, -0.5f);
  const uint32_t ambient = s.at(4, 4);

  s.kelvor->shadowVolumePass();
  const Vec3f box[] = {{0, 0, -0.2f}, {12, 0, -0.2f}, {12, 16, -0.2f}, {0, 16, -0.2f},
                       {0, 0, -0.8f}, {12, 0, -0.8f}, {12, 16, -0.8f}, {0, 16, -0.8f}};
  const uint16_t sides[] = {3, 2, 1, 0, 4, 5, 6, 7};  // the near one turns as those of shadows do
  s.kelvor->setVertexArrays(8, box);
  s.kelvor->drawIndexed(4, 8, sides);
  s.kelvor->markLit(light);
  EXPECT_EQ(s.stencilAt(4, 4), 0x20);
  EXPECT_EQ(s.stencilAt(20, 4), 0x21);

  s.kelvor->shadowFinalPass(&light);
  s.kelvor->setConstantNormal(&up);
  s.square(0, 0, 32, 16, -0.5f), s.square(16, 0, 32, 16, -0.5f);  // in the same place
  s.kelvor->endShadowFinalPass(), s.kelvor->endShadows();
  EXPECT_EQ(s.at(4, 4), ambient);
  EXPECT_GT(s.at(20, 4) & 255, ambient & 255);
  EXPECT_EQ(s.at(14, 4), s.at(20, 4));
  EXPECT_EQ(s.at(30, 0), 0xFF202020);
}

TEST(Passes, OnlyTheOwnPassEnds) {
  Scene s(8, 8);
  s.setColor(0, 0, 0);
  using enum RDGlib::Colourless;
  s.kelvor->beginNoColorPass(FillDepth), s.kelvor->endNoColorPass(BlankArea);
  s.square(0, 0, 8, 8);
  EXPECT_EQ(s.at(4, 4), 0xFFFFFFFF);
  s.kelvor->endNoColorPass(FillDepth);
  s.square(0, 0, 8, 8);
  EXPECT_EQ(s.at(4, 4), 0xFF000000);

  s.kelvor->blendForceOff(), s.kelvor->look().blends = true;  // locked
  s.setColor(1, 1, 1, 0.5f), s.square(0, 0, 8, 8);
  EXPECT_EQ(s.at(4, 4), 0x80FFFFFF);
  s.kelvor->look().blends = true, s.kelvor->blendRestore();
  s.setColor(0, 0, 0, 0.5f), s.square(0, 0, 8, 8);
  EXPECT_EQ(s.at(4, 4) & 255, 128u);
}

}  // namespace
