// The state calls that reach the back end before a primitive is drawn.
#include <gtest/gtest.h>

#include "resources/material.h"
#include "tests/draw/drawing_state.h"

namespace {

struct DrawState : testing::Test, DrawingState {
  DrawState() {
    context.edgesOn = false;
    symbology = MatSymb::ofColor(0x0000FF);
    symbology.fillColor = 0xFF0000;
    symbology.fillRgba[0] = 0, symbology.fillRgba[2] = 1;
    context.setDrawSymbology();
  }
  std::string calls() {
    const std::string text = glib.text();
    glib.calls.clear();
    return text;
  }
};

TEST_F(DrawState, tellsEachStateOnce) {
  context.useFill();
  EXPECT_EQ(calls(), "setMode 0\nsetTexture 0 0\nlightingOff\nsetColor 0 0 1 1\n");
  context.useFill();
  EXPECT_EQ(calls(), "");
  context.useStroke();
  EXPECT_EQ(calls(), "setLineWidth 1\nsetLineStyle 0\nsetMode 0\nsetTexture 0 0\nlightingOff\nsetColor 1 0 0 1\n");
  context.useStroke();
  EXPECT_EQ(calls(), "");
  symbology.lineRgba[3] = 0.25f;
  context.requestedState |= state::Resend;
  context.useStroke();
  EXPECT_NE(calls().find("blendOn\nlightingOff\nsetColor 1 0 0 0.75\n"), std::string::npos);
}

TEST_F(DrawState, litSurfacesTakeAMaterialInTheirColour) {
  context.materials = 0;
  context.usePrimitive();
  EXPECT_EQ(calls(), "setMode 0\nsetTexture 0 0\napplyMaterial\nlightingOn\n");
  ASSERT_TRUE(context.material);
  EXPECT_FLOAT_EQ(context.material->diffuse[2], 0.8f);
  EXPECT_FLOAT_EQ(context.material->diffuse[0], 0);
  EXPECT_FLOAT_EQ(plainRenderMaterial.diffuse[0], 0.8f);  // the shared one stays as it is
  state.wireframeDisplay = 1;
  context.setDrawSymbology();
  context.currentState = 0;
  context.usePrimitive();
  EXPECT_EQ(context.material, nullptr);
  EXPECT_EQ(calls(), "setMode 0\nsetTexture 0 0\nlightingOff\nsetColor 0 0 1 1\n");
}

TEST_F(DrawState, facesTakeTheTextureOfTheirMaterialAndGetItBack) {
  TextureRecord texture;
  texture.load({.width = 4, .height = 4, .storageWidth = 4, .storageHeight = 4, .alpha = true, .format = 1});
  RenderMaterial material;
  material.texture = &texture;
  symbology.renderMaterial = &material;
  context.textures = ModeBit::Textures;
  context.setDrawSymbology();
  context.useFill();
  EXPECT_EQ(calls(), "setMode 0\nsetTexture 1 0\nlightingOff\nsetColor 1 1 1 1\n");
  context.bindMaterialTexture();
  EXPECT_EQ(calls(), "setTexture 1 0\n");
  context.usePrimitive();
  EXPECT_EQ(calls(), "setMode 0\nsetTexture 1 0\napplyMaterial\nlightingOn\n");
  EXPECT_FLOAT_EQ(context.material->diffuse[0], 0.8f);  // white, though the fill is blue
  state.wireframeDisplay = 1;
  context.setDrawSymbology();
  context.currentState = 0;
  context.useFill();
  EXPECT_EQ(texture.alphaMode, 2);  // only the back end was told otherwise
  context.fillTexture = nullptr, context.currentState = 0;
  context.useFill();
  calls();
  context.bindMaterialTexture();
  EXPECT_EQ(calls(), "setTexture 0 0\n");
}

// A drawing that is a texture takes the colour of its face as ground, and is converted again only when that changes.
TEST_F(DrawState, drawingsSuitTheirFaces) {
  TextureRecord drawing;
  drawing.kind = TextureKind::Geometry;
  drawing.load({.width = 4, .height = 4, .storageWidth = 4, .storageHeight = 4, .format = 7});
  RenderMaterial material;
  material.geometryTexture = &drawing;
  symbology.renderMaterial = &material;
  context.textures = ModeBit::SecondTextures;
  context.setDrawSymbology();
  const auto changes = [&] {
    const ColorBlock before = *drawing.colorBlock;
    context.currentState = 0;
    context.useFill();
    return !(*drawing.colorBlock == before);
  };
  EXPECT_TRUE(changes());
  EXPECT_EQ(drawing.colorBlock->backgroundColor, 0xFF0000FFu);
  EXPECT_EQ(drawing.colorBlock->foregroundColor, 0xFF0000u) << "lines of one colour take the element's";
  EXPECT_FALSE(changes());
  symbology.fillRgba[1] = 1;
  EXPECT_TRUE(changes());
  EXPECT_EQ(drawing.colorBlock->backgroundColor, 0xFF00FFFFu);
  // Red on red would not be seen.
  std::copy_n(symbology.lineRgba, 3, symbology.fillRgba);
  EXPECT_TRUE(changes());
  EXPECT_NE(drawing.colorBlock->foregroundColor, 0xFF0000u);
  drawing.colorBlock->blockFlags = ColorBlock::Alpha;
  context.setDrawSymbology();
  EXPECT_FALSE(context.lightingAllowed);
}

TEST_F(DrawState, passesColourTheirFills) {
  context.passKind = PassKind::Multiply;
  symbology.fillRgba[0] = 1, symbology.fillRgba[2] = 0;
  context.useFill();
  EXPECT_EQ(calls(), "setMode 0\nsetTexture 0 0\nblendOn\nsetColor 1 0.875 0.875 1\n");
}

TEST_F(DrawState, boundariesOfFillsAreSoftLinesAmongColouredEdges) {
  const MatSymb green = MatSymb::ofColor(0x00FF00);
  state.edge.visible = &green;
  state.edge.visibleOptions = EdgeOption::Colour;
  state.edge.ownColour = context.edgesOn = true;
  context.passKind = PassKind::Additive;
  for (const auto& [boundary, colour] : {std::pair(false, "setColor 0 1 0 1\n"), {true, "setColor 1 0 0 0.5\n"}}) {
    context.currentState = 0;
    context.useStroke(boundary);
    EXPECT_TRUE(calls().ends_with(colour)) << boundary;
  }
  context.useStroke();
  EXPECT_TRUE(calls().ends_with("setColor 0 1 0 1\n")) << "the next line is told again";
}

TEST_F(DrawState, locatingAndVolumesTellNothing) {
  context.locate.mode = 5;
  context.useFill();
  context.useStroke();
  context.usePrimitive();
  context.useEdge();
  context.locate.mode = 0;
  context.shadowPass = ShadowPass::Volume;
  context.useFill();
  EXPECT_EQ(calls(), "");
}

TEST_F(DrawState, choosesWidthsAndLineMethods) {
  LineStyle dashed;
  dashed.id = 0xFF00FF00;
  ExtSymbology round;
  round.finishes = finish::RoundCap;
  struct Case {
    const char* what;
    int32_t width;
    float scale;
    uint32_t viewAttributes, flags;
    LineStyle* style;
    ExtSymbology* extended;
    bool plot;
    int32_t method, pixels;
  };
  const Case cases[] = {
      {"thin", 1, 0.5f, 7, 0, nullptr, nullptr, false, 1, 1},
      {"wide", 600, 0.5f, 7, 0, nullptr, nullptr, false, 2, 600},
      {"widest", 3000, 0.5f, 7, 0, nullptr, nullptr, false, 2, 2046},
      {"widths off", 600, 0.5f, 3, 0, nullptr, nullptr, false, 1, 1},
      {"styled", 1, 0.5f, 7, 0, &dashed, nullptr, false, 2, 1},
      {"styles off", 1, 0.5f, 5, 0, &dashed, nullptr, false, 1, 1},
      {"world width", 0, 0.5f, 7, symb::WorldWidth, nullptr, nullptr, false, 0, 1},
      {"round caps", 1, 0.5f, 7, 0, nullptr, &round, false, 0, 1},
      {"wide in a plot", 4, 0.5f, 7, 0, nullptr, nullptr, true, 0, 4},
  };
  for (const Case& c : cases) {
    symbology.width = c.width, symbology.flags = c.flags, symbology.lineStyle = c.style,
    symbology.extSymbology = c.extended;
    state.lineScale = c.scale, state.viewAttributes = c.viewAttributes, state.plotBound = c.plot;
    context.setDrawSymbology();
    context.setStrokeState();
    EXPECT_EQ(context.lineMethod, c.method) << c.what;
    EXPECT_EQ(context.lineWidth, c.pixels) << c.what;
  }
}

TEST_F(DrawState, vectorOutputNamesTheSymbology) {
  static std::vector<uint32_t> told;
  told.clear();
  state.exports.symbology.function = [](uint32_t line, uint32_t, int32_t width, uint32_t style, int32_t, int32_t) {
    told.insert(told.end(), {line, uint32_t(width), style});
  };
  context.vectorMode = true;
  symbology.width = 5;
  context.useStroke();
  context.useStroke();
  context.useFill();
  EXPECT_EQ(told, (std::vector<uint32_t>{0x0000FF, 5, 0, 0xFF0000, 1, 0}));
  EXPECT_EQ(calls(), "");
}

}  // namespace
