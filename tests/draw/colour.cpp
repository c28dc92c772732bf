// Colours, opacities and passes of elements: rules without a back end.
#include "draw/colour.h"

#include <gtest/gtest.h>

#include <vector>

#include "resources/material.h"
#include "resources/texture.h"
#include "tests/draw/drawing_state.h"
#include "tests/support/recording_fx.h"

namespace {

struct Colour : testing::Test, DrawingState {
  Colour() {
    context.edgesOn = false;
    context.symbology = &symbology;
  }
  void colours(uint32_t line, uint32_t fill, uint32_t flags = 0) {
    symbology = MatSymb::ofColor(line);
    const MatSymb other = MatSymb::ofColor(fill);
    symbology.fillColor = fill;
    std::copy(other.fillRgba, other.fillRgba + 4, symbology.fillRgba);
    symbology.flags |= flags;
  }
};

using Rgba = std::vector<float>;
void expectColour(const float* colour, const Rgba& expected, const char* what) {
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(colour[i], expected[i], 1e-3f) << what << ", channel " << i;
}

constexpr uint32_t white = 0xFFFFFF, red = 0x0000FF, blue = 0xFF0000;

TEST_F(Colour, greyStandsOut) {
  const float light[] = {1, 1, 1}, middle[] = {0.7f, 0.7f, 0.7f}, dark[] = {0, 0, 0};
  struct Case {
    float background;
    const float* beside;
    float grey;
  };
  const Case cases[] = {{1, nullptr, 0}, {0, nullptr, 1}, {0.7f, nullptr, 0}, {1, light, 0}, {0, light, 0.699f},
                        {1, middle, 0},  {0, middle, 1},  {1, dark, 0.699f},  {0, dark, 1}};
  for (const Case& c : cases) {
    paper(c.background);
    EXPECT_FLOAT_EQ(state.contrastGrey(c.beside), c.grey) << &c - cases;
  }
}

TEST_F(Colour, constantStates) {
  float c[4];
  for (const auto& [background, contrast] : {std::pair(0.6f, 0.0f), {0.5f, 1.0f}}) {
    paper(background);
    context.requestedState = state::Contrast;
    constantColour(context, c);
    expectColour(c, {contrast, contrast, contrast, 1}, "contrast");
    context.requestedState = state::Background;
    constantColour(context, c);
    expectColour(c, {background, background, background, 0}, "background");
  }
  context.meterPass = true;
  constantColour(context, c);
  expectColour(c, {0, 0, 0, 0}, "metered");
}

TEST_F(Colour, linesAndFills) {
  struct Case {
    const char* what;
    uint32_t line, fill, flags, viewAttributes, requested;
    Rgba lineColour;
    bool lineBlends;
    Rgba fillColour;
    bool fillBlends;
  };
  const uint32_t whites = symb::LineWhite | symb::FillWhite;
  const Case cases[] = {
      {"plain", red, blue, 0, 0, 0, {1, 0, 0, 1}, false, {0, 0, 1, 1}, false},
      {"barely transparent", red | 1u << 24, blue | 2u << 24, 0, 0, 0, {1, 0, 0, 1}, false, {0, 0, 1, 1}, false},
      {"transparent", red | 51u << 24, blue | 102u << 24, 0, 0, 0, {1, 0, 0, 0.8f}, true, {0, 0, 1, 0.6f}, true},
      {"white on white paper", white, white, whites, 0, 0, {1, 1, 1, 1}, false, {1, 1, 1, 1}, false},
      {"printed black", white, white, whites, 0x2000, 0, {0, 0, 0, 1}, false, {0, 0, 0, 1}, false},
      {"only table whites", white, white, whites, 0x4000, 0, {1, 1, 1, 1}, false, {1, 1, 1, 1}, false},
      {"table whites",
       white,
       white,
       whites | symb::LineTableWhite | symb::FillTableWhite,
       0x4000,
       0,
       {0, 0, 0, 1},
       false,
       {0, 0, 0, 1},
       false},
      {"blank", red, blue, symb::Blank, 0, 0, {0, 0, 1, 1}, false, {0, 0, 1, 1}, false},
      {"blank background", red, blue, symb::Blank | symb::BlankMerged, 0, 0, {1, 1, 1, 0}, false, {1, 1, 1, 0}, false},
      {"fixed", red, blue, 0, 0, state::FixedColour, {0.5f, 0.25f, 0, 1}, false, {0, 0, 1, 1}, false},
      {"unlit does not blend", red, blue | 102u << 24, symb::Light, 0, 0, {1, 0, 0, 1}, false, {0, 0, 1, 1}, false},
  };
  paper(1);
  const float fixed[] = {0.5f, 0.25f, 0, 1};
  std::copy(fixed, fixed + 4, state.fixedColour);
  for (const Case& c : cases) {
    colours(c.line, c.fill, c.flags);
    state.viewAttributes = c.viewAttributes;
    context.requestedState = c.requested;
    float colour[4];
    EXPECT_EQ(resolveLineColour(context, colour), c.lineBlends) << c.what;
    expectColour(colour, c.lineColour, c.what);
    EXPECT_EQ(resolveFillColour(context, colour, nullptr), c.fillBlends) << c.what;
    expectColour(colour, c.fillColour, c.what);
  }
}

TEST_F(Colour, texturesMaterialsAndModes) {
  colours(red, blue | 102u << 24);
  float c[4];
  TextureRecord coverage, picture;
  coverage.kind = TextureKind::Icon, coverage.bytesPerTexel = 1, coverage.alphaMode = 1;
  picture.kind = TextureKind::Backdrop, picture.bytesPerTexel = 4;

  EXPECT_FALSE(resolveFillColour(context, c, &coverage));
  expectColour(c, {1, 0, 0, 1}, "coverage takes the line colour");
  EXPECT_TRUE(resolveFillColour(context, c, &picture));
  expectColour(c, {1, 1, 1, 0.6f}, "a picture has its own colours");
  context.passKind = PassKind::Soft;
  EXPECT_TRUE(resolveLineColour(context, c, true));
  expectColour(c, {1, 0, 0, 0.5f}, "boundaries in the soft pass");
  context.passKind = PassKind::None;

  RenderMaterial material;
  material.hasColor = 1, material.transparency = 0.25f, material.color[0] = 0;
  symbology.renderMaterial = &material;
  bool fromMaterial = false;
  EXPECT_TRUE(resolveFillColour(context, c, nullptr, &fromMaterial));
  expectColour(c, {0, 1, 1, 0.75f}, "material");
  EXPECT_TRUE(fromMaterial);
  symbology.flags |= symb::FillOverridden;
  resolveFillColour(context, c, nullptr);
  expectColour(c, {0, 0, 1, 0.75f}, "an overridden fill keeps its colour");
  symbology.flags = 0;
  material.hasColor = 0;
  resolveFillColour(context, c, nullptr);
  expectColour(c, {0, 0, 1, 0.75f}, "a material without a colour");

  context.monochrome = true;
  resolveFillColour(context, c, nullptr);
  expectColour(c, {1, 0.92f, 0.76f}, "monochrome fill");
  resolveLineColour(context, c);
  expectColour(c, {1, 0.92f, 0.76f}, "monochrome line");
  context.monochrome = false;

  paper(1);
  state.hiddenLineDisplay = state.hiddenLineFill = true;
  EXPECT_FALSE(resolveFillColour(context, c, nullptr));
  expectColour(c, {1, 1, 1, 1}, "hidden-line fill");
}

TEST_F(Colour, edgesStayApartFromTheirFill) {
  float c[4], hidden[4];
  colours(blue, blue);
  paper(0);
  context.edgesOn = true;
  resolveEdgeColour(context, c, hidden);
  expectColour(c, {0, 0, 1, 1}, "lit: as the line");
  context.lightingOn = false;
  resolveEdgeColour(context, c, hidden);
  expectColour(c, {1, 1, 1, 1}, "unlit: the contrasting grey");
  expectColour(hidden, {1, 1, 1, 1}, "hidden edges alike");

  const MatSymb visibleEdge = MatSymb::ofColor(0x00FF00), hiddenEdge = MatSymb::ofColor(red);
  state.edge.visible = &visibleEdge, state.edge.hidden = &hiddenEdge;
  state.edge.visibleOptions = state.edge.hiddenOptions = 49;
  context.edge.hiddenWidth = 1;
  resolveEdgeColour(context, c, hidden);
  expectColour(c, {0, 1, 0, 1}, "edge style");
  expectColour(hidden, {1, 0, 0, 1}, "hidden edge style");
  symbology.flags = symb::LineOverridden;
  resolveEdgeColour(context, c, hidden);
  expectColour(c, {0, 0, 1, 1}, "an overridden line keeps its colour");
}

TEST_F(Colour, transparencyChoosesThePass) {
  struct Case {
    const char* what;
    uint32_t line, fill;
    bool sorted, highlight;
    int32_t text, lineCode, fillCode, boundary;
    float lineAlpha, fillAlpha;
    uint32_t flags = 0;
  };
  const Case cases[] = {
      {"opaque", red, blue, false, false, 1, 0, 0, 1, 1, 1},
      {"fill", red, blue | 77u << 24, false, false, 1, 0, 2, 1, 1, 0.698f},
      {"sorted fill", red, blue | 77u << 24, true, false, 1, 0, 1, 1, 1, 0.698f},
      {"line", red | 51u << 24, blue, false, false, 2, 2, 0, 1, 0.8f, 1},
      {"highlighted", red, blue, false, true, 3, 3, 3, 3, 1, 1},
      {"blank", red, blue | 77u << 24, false, false, 2, 2, 2, 0, 0.698f, 0.698f, symb::Blank},
      {"blank, as the paper", red, blue | 77u << 24, false, false, 0, 0, 0, 0, 1, 1, symb::Blank | symb::BlankMerged},
  };
  state.highlightToOverlay = true;
  for (const Case& c : cases) {
    colours(c.line, c.fill, c.flags);
    state.view2d = c.sorted;
    context.requestedState = c.highlight ? uint32_t(state::Override) : 0;
    const Transparency t = transparencyCodes(context, nullptr);
    EXPECT_EQ((std::vector{t.text, t.line, t.fill, t.boundary}),
              (std::vector{c.text, c.lineCode, c.fillCode, c.boundary}))
        << c.what;
    EXPECT_NEAR(t.lineAlpha, c.lineAlpha, 1e-3f) << c.what;
    EXPECT_NEAR(t.fillAlpha, c.fillAlpha, 1e-3f) << c.what;
  }
}

TEST_F(Colour, partsOfAnElementFindTheirPass) {
  // In the words of PassSwitches: line, fill, text, outline; then what the filter answers.
  struct Case {
    const char* what;
    uint32_t line, fill, deferredPass;
    int32_t lineNow, fillNow, textNow, outlineNow, answer;
  };
  const uint32_t clear = 77u << 24, invisible = 255u << 24;
  const Case cases[] = {
      {"opaque", red, blue, 0, 1, 1, -1, 1, 1},
      {"opaque, soft pass: text only", red, blue, 1, 0, 0, 1, 0, 1},
      {"transparent fill", red, blue | clear, 0, 1, -2, -1, 1, 1},
      {"transparent fill, its pass", red, blue | clear, 2, 0, 1, 0, 1, 1},
      {"all transparent", red | clear, blue | clear, 0, -2, -2, -2, 1, 1},
      {"invisible fill", red, blue | invisible, 0, 1, 0, -1, 1, 1},
  };
  for (const Case& c : cases) {
    colours(c.line, c.fill);
    context.deferredPass = c.deferredPass;
    const int32_t answer = context.choosePasses();
    const PassSwitches& p = context.pass;
    EXPECT_EQ((std::vector{p.line, p.fill, p.text, p.outline, answer}),
              (std::vector{c.lineNow, c.fillNow, c.textNow, c.outlineNow, c.answer}))
        << c.what;
  }
  // Marks of what covers lines need these in their turn, though they come after the lights; texts lie on top.
  context.deferredPass = 0, context.lineOrder = LineOrder::Marked;
  for (const uint32_t line : {red, red | clear}) {
    colours(line, blue);
    EXPECT_EQ(context.choosePasses(), 1);
    EXPECT_EQ(context.pass.line, line == red);
    EXPECT_EQ(context.pass.text, 0);
  }
  context.lineOrder = LineOrder::AsDrawn;
  // In wireframe display the outline follows the line, so a whole element can wait.
  context.deferredPass = 0;
  state.wireframeDisplay = 1;
  colours(red | clear, blue | clear);
  EXPECT_EQ(context.choosePasses(), -2);
  EXPECT_EQ(context.pass.visibleEdges, 1);
  // Overlay drawing takes everything as it comes.
  context.passKind = PassKind::AtOnce;
  EXPECT_EQ(context.choosePasses(), 1);
}

TEST_F(Colour, whatCastsShadows) {
  struct Fx : RecordingFx {
    bool closes = false;
    void setShadowOption(bool on) override { closes = on; }
  } fx;
  context.fx = &fx;
  context.shadowPass = ShadowPass::Volume, context.passKind = PassKind::AtOnce;
  RenderMaterial material;
  symbology.renderMaterial = &material;
  struct Case {
    const char* what;
    float transparency, limit;
    uint16_t casts;
    uint32_t slot;
    int32_t fill;
    bool closes;
  };
  const Case cases[] = {
      {"opaque", 0, 0.9f, 1, 0, 1, false},
      {"a pane that is painted after what is lit", 0.5f, 0, 1, 0, 1, true},
      {"a pane that is lit", 0.5f, 0, 1, 2, 1, false},
      {"too clear", 0.5f, 0.9f, 1, 0, 0, true},
      {"a material that casts none", 0, 0, 0, 0, 0, false},
  };
  for (const Case& c : cases) {
    material.transparency = c.transparency, material.optionClear = c.casts;
    state.shadowOpacity = c.limit, context.shadowSlot = c.slot;
    EXPECT_EQ(context.choosePasses(), c.fill) << c.what;
    EXPECT_EQ(context.pass.fill, c.fill) << c.what;
    EXPECT_EQ(fx.closes, c.closes) << c.what;
  }
}

}  // namespace
