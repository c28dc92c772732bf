// How things look: a table of the rules in draw/look.h, and what the host of an export is told.
#include <gtest/gtest.h>

#include "resources/light.h"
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
};

using Light = Look::Light;
constexpr uint32_t red = 0xFFFF0000, blue = 0xFF0000FF, white = 0xFFFFFFFF, black = 0xFF000000;

// A red line and a blue fill, half transparent where `glass` is set.
TEST_F(DrawState, everythingHasALookOfItsOwn) {
  TextureRecord picture;
  picture.load({.width = 4, .height = 4, .storageWidth = 4, .storageHeight = 4, .format = 0});
  using enum Role;
  struct Case {
    const char* what;
    Role role;
    uint32_t pass, shadows;
    bool glass;
    uint32_t colour;
    bool ownColours, blends;
    Light light;
  };
  constexpr uint32_t plain = PassKind::None, darkens = PassKind::Multiply, lit = ShadowPass::Lit;
  const Case cases[] = {
      {"area", Area, plain, 0, false, blue, true, false, Light::None},
      {"glass", Area, plain, 0, true, 0x800000FF, true, true, Light::None},
      {"glass darkens what it covers", Area, darkens, 0, true, 0x80DFDFEF, true, true, Light::None},
      {"area in one light", Area, plain, lit, false, black, false, false, Light::None},
      {"surface", Surface, plain, 0, false, blue, true, false, Light::Full},
      {"mosaic", Mosaic, plain, 0, false, blue, true, false, Light::ShadowsAlone},
      {"a mosaic darkens by its texels", Mosaic, darkens, 0, true, 0x800D0D0D, true, true, Light::None},
      {"mosaic in one of two lights", Mosaic, plain, lit, false, 0xFF000080, true, false, Light::ShadowsAlone},
      {"picture", Picture, plain, 0, false, white, false, false, Light::None},
      {"mesh", ColouredMesh, plain, 0, false, blue, true, false, Light::None},
      {"mesh in one light", ColouredMesh, plain, lit, false, black, false, false, Light::None},
      {"line", Line, plain, 0, false, red, true, false, Light::None},
      {"edge", Edge, plain, 0, false, red, true, false, Light::None},
  };
  for (const Case& c : cases) {
    symbology.fillRgba[3] = c.glass ? 0.5f : 0;
    context.passKind = c.pass, context.shadowPass = c.shadows, state.lightShare = 0.5f;
    context.setDrawSymbology();
    const bool carries = c.role == Mosaic || c.role == Picture || c.role == ColouredMesh;
    const Look look = lookOf(context, c.role, carries ? &picture : nullptr);
    EXPECT_EQ(packColor(look.colour), c.colour) << c.what;
    EXPECT_EQ(look.ownColours, c.ownColours) << c.what;
    EXPECT_EQ(look.blends, c.blends) << c.what;
    EXPECT_EQ(look.light, c.light) << c.what;
    EXPECT_EQ(look.texture, carries ? &picture : nullptr) << c.what;
  }
}

// One texture, which repeats on areas, is a backdrop, a picture and the pattern of a line as well.
TEST_F(DrawState, texturesAreReadAsTheyServe) {
  TextureRecord texture;
  state.backdropKind = TextureKind::PlotBackdrop;
  struct Case {
    const char* what;
    Role role;
    uint32_t drawState;
    bool along, across, mixes;
  };
  const Case cases[] = {{"area", Role::ColouredMesh, 0, true, true, true},
                        {"a picture ends at its border", Role::Mosaic, 0, false, false, true},
                        {"a line has two sides", Role::Stroke, 0, true, false, true},
                        {"backdrop", Role::Area, state::Furniture, false, false, false}};
  for (const Case& c : cases) {
    context.requestedState = c.drawState;
    const Look look = lookOf(context, c.role, &texture);
    EXPECT_EQ(look.sampling.repeatU, c.along) << c.what;
    EXPECT_EQ(look.sampling.repeatV, c.across) << c.what;
    EXPECT_EQ(look.mixesTexels(), c.mixes) << c.what;
  }
}

TEST(Look, filtersNeverBrighten) {
  for (const float grey : {0.0f, 0.5f, 1.0f, 1.5f, 3.0f})
    for (const float opacity : {0.25f, 1.0f}) {
      const Vec3f filter = filterOf({grey, grey, 0.1f}, opacity);
      EXPECT_TRUE(filter.x <= 1 && filter.y <= 1 && filter.z <= 1) << grey << ' ' << opacity;
    }
  EXPECT_FLOAT_EQ(filterOf({0, 0, 0}, 1).x, 0.825f);
}

TEST_F(DrawState, litSurfacesTakeAMaterialInTheirColour) {
  context.materials = 0;
  const Look look = lookOf(context, Role::Surface);
  EXPECT_FLOAT_EQ(look.material.diffuse[2], 0.8f);
  EXPECT_FLOAT_EQ(look.material.diffuse[0], 0);
  state.wireframeDisplay = 1;
  context.setDrawSymbology();
  EXPECT_EQ(lookOf(context, Role::Surface).light, Light::None);
}

// A drawing that is a texture takes the colour of its face as ground.
TEST_F(DrawState, drawingsSuitTheirFaces) {
  TextureRecord drawing;
  drawing.kind = TextureKind::Geometry;
  drawing.load({.width = 4, .height = 4, .storageWidth = 4, .storageHeight = 4, .format = 7});
  RenderMaterial material;
  material.geometryTexture = &drawing;
  symbology.renderMaterial = &material;
  context.textures = ModeBit::SecondTextures;
  context.setDrawSymbology();
  EXPECT_EQ(lookOf(context, Role::Area).drawing.backgroundColor, blue);
  EXPECT_EQ(lookOf(context, Role::Area).drawing.foregroundColor, 0xFF0000u) << "lines take the element's";
  // Red on red would not be seen.
  std::copy_n(symbology.lineRgba, 3, symbology.fillRgba);
  EXPECT_NE(lookOf(context, Role::Area).drawing.foregroundColor, 0xFF0000u);
  drawing.colorBlock->blockFlags = ColorBlock::Alpha;
  context.setDrawSymbology();
  EXPECT_FALSE(context.lightingAllowed);
}

TEST_F(DrawState, boundariesOfFillsAreSoftLinesAmongColouredEdges) {
  const MatSymb green = MatSymb::ofColor(0x00FF00);
  state.edge.visible = &green;
  state.edge.visibleOptions = EdgeOption::Colour;
  state.edge.ownColour = context.edgesOn = true;
  context.passKind = PassKind::Soft;
  EXPECT_EQ(packColor(lookOf(context, Role::Line).colour), 0xFF00FF00);
  EXPECT_EQ(packColor(lookOf(context, Role::Boundary).colour), 0x80FF0000);
}

TEST_F(DrawState, locatingAndVolumesTellNothing) {
  context.locate.mode = 5;
  context.use(Role::Area), context.use(Role::Line);
  context.locate.mode = 0;
  context.shadowPass = ShadowPass::Volume;
  context.use(Role::Area);
  EXPECT_TRUE(glib.calls.empty());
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
    EXPECT_EQ(context.lineMethod, c.method) << c.what;
    EXPECT_EQ(lookOf(context, Role::Line).width, c.pixels) << c.what;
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
  context.use(Role::Line);
  context.use(Role::Area);
  EXPECT_EQ(told, (std::vector<uint32_t>{0x0000FF, 5, 0, 0xFF0000, 1, 0}));
  EXPECT_TRUE(glib.calls.empty());
}

}  // namespace
