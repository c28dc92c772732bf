// View modes and settings, from the exports to the switches that drawing reads.
#include <gtest/gtest.h>

#include <cmath>

#include "frame/window_context.h"
#include "resources/symbology.h"
#include "tests/draw/drawing_state.h"
#include "tests/support/bound_view.h"
#include "view/modes.h"
#include "view/view.h"

namespace {

TEST(Modes, flagsBecomeAttributes) {
  BoundView bound;
  RDRenderState& state = bound.view->renderState;
  struct Case {
    void (*mode)(RDView*, int32_t, uint32_t);
    uint32_t flags;
    uint16_t attributes;
  };
  const Case cases[] = {
      {rd_viewWireframe, 0, 0x101},         {rd_viewWireframe, 1, 0x111},
      {rd_viewWireframe, 0x8012, 0x8581},   {rd_viewSmooth, 0, 0},
      {rd_viewSmooth, 0x3F, 0x17C0},        {rd_viewPhong, 0, 0x308},
      {rd_viewPhong, 0x80000001, 0x1008},   {rd_viewRasterHLine, 1, 0x1002},
      {rd_viewRasterHLine, 9, 0x1202},      {rd_viewRasterHLine, 0, 0x1006},
      {rd_viewRasterHLine, 0xC000, 0x5006}, {rd_viewRasterHLine, 0x2001, 0x7002},
      {rd_viewRasterHLine, 0x8001, 0x9002},
  };
  for (const Case& c : cases) {
    c.mode(bound.view, 0, c.flags);
    EXPECT_EQ(state.attributes, c.attributes) << &c - cases;
    EXPECT_EQ(state.savedAttributes, c.attributes) << &c - cases;
    EXPECT_EQ(state.wireframeDisplay, c.attributes & 1) << &c - cases;
    EXPECT_EQ(state.phongDisplay, (c.attributes & 8) != 0) << &c - cases;
  }
}

TEST(Modes, variablesChangeThem) {
  setenv("RD_MONOCHROME", "", 1);
  setenv("RD_TESTHDRI", "", 1);
  BoundView bound;
  rd_viewWireframe(bound.view, 0, 1);
  EXPECT_EQ(bound.view->renderState.attributes, 0x191);
  EXPECT_EQ(bound.view->windowContext->metering, 0);
  rd_viewSmooth(bound.view, 0, 0);
  EXPECT_EQ(bound.view->windowContext->metering, -1);
}

TEST(Modes, tableFindsAndSelects) {
  DrawingState drawing;
  RDRenderState& state = drawing.state;
  for (uint32_t i = 0; i < 300; ++i) {
    state.viewAttributes = i;
    state.attributes = 0x1;
    findMode(state);
  }
  EXPECT_EQ(state.modes.size(), 256u);
  EXPECT_EQ(state.mode, 255);  // no room for more
  state.viewAttributes = 7;
  findMode(state);
  EXPECT_EQ(state.mode, 7);
  state.ownMode = {modeOf(state), state.mode};
  selectMode(state, 9, 0);
  EXPECT_EQ(state.viewAttributes, 9u);
  EXPECT_EQ(state.wireframeDisplay, 1);

  // Phong display takes shaded modes along and leaves others out, whatever was drawn before them.
  state.modes.resize(2);
  state.modes[0].attributes = 0x300, state.modes[1].attributes = 0x102;
  for (const uint16_t own : {0x8, 0x2}) {
    state.ownMode->attributes = own;
    for (const size_t row : {0, 1, 0}) {
      selectMode(state, row, 0);
      EXPECT_EQ(state.attributes, own == 0x2 ? state.modes[row].attributes : row == 0 ? 0x308 : 0x8) << own;
    }
  }
}

TEST(Modes, edgeWidthsAndStyles) {
  BoundView bound;
  RDRenderState& state = bound.view->renderState;
  const float green[] = {0, 1, 0};
  rd_setEdgeStyle(bound.view, 0, 3, 0xF0F0F0F0, green, 1);
  EXPECT_EQ(state.edge.visible->lineColor, 0x00FF00u);
  EXPECT_EQ(state.edge.width, 3);
  EXPECT_EQ(state.edge.hiddenWidth, 3);
  EXPECT_EQ(state.edge.hiddenStyle, 0xF0F0F0F0u);
  EXPECT_TRUE(state.edge.ownColour);
  MatSymb wide = *state.edge.visible;
  wide.width = 9;
  state.edge.hidden = &wide;
  updateEdgeStyle(state);
  EXPECT_EQ(state.edge.hiddenWidth, 3);  // never wider than the visible ones
  rd_setEdgeStyle(bound.view, 0, 0, 0, nullptr, 0);
  EXPECT_EQ(state.edge.visibleOptions, 48);
  EXPECT_EQ(state.edge.hidden, nullptr);
  // Without a usable override edges look like their element, whatever the options say.
  rd_setEdgeOverrides(bound.view, 0, nullptr, 0x31, nullptr, 0, 0x1000);
  EXPECT_EQ(state.edge.width, 1) << "lines wait for faces also before an element tells how wide its edges are";
  RDDrawContext& context = bound.view->drawContext;
  const MatSymb blue = MatSymb::ofColor(0xFF0000);
  context.symbology = &blue;
  context.edgesOn = true;
  float colour[4];
  resolveEdgeColour(context, colour, nullptr);
  EXPECT_EQ(colour[2], 1);
  EXPECT_EQ(colour[0], 0);
  // Hidden edges keep their width, whatever was drawn before, but where the element's own are thinner.
  rd_setEdgeOverrides(bound.view, 0, nullptr, 0, &wide, 0x10, 0);
  for (const auto& [own, hidden] : {std::pair{20, 9}, {1, 1}, {20, 9}}) {
    const MatSymb element = *rd_defineMatSymb(0, 0, own, 0);
    context.symbology = &element;
    context.setDrawSymbology();
    EXPECT_EQ(context.edge.hiddenWidth, hidden);
  }
}

TEST(Modes, settingsStayInRange) {
  BoundView bound;
  RDRenderState& state = bound.view->renderState;
  for (const double bad : {0.2, -5.0, std::nan("")}) {
    rd_setRasterLineScale(bound.view, bad);
    rd_setEdgePatternScale(bound.view, bad);
    rd_setExportPlotCurveTol(bound.view, bad);
    EXPECT_EQ(state.lineScale, 0.5f);
    EXPECT_EQ(state.edgePatternScale, 1);
    EXPECT_EQ(state.exportCurveTolerance, 1);
  }
  rd_setHLineMaxTransparency(bound.view, 0.25);
  EXPECT_EQ(state.hiddenLineOpacity, 0.75f);
  rd_setShadowMaxTransparency(bound.view, 7);
  EXPECT_EQ(state.shadowOpacity, 0);
  rd_setLTrueMinWidth(bound.view, -3);
  EXPECT_EQ(state.minLineWidth, 0.5f);
  rd_setMonochromeStyle(bound.view, 0, 0xFFFFFF, 0);
  EXPECT_TRUE(state.monochromeBlack);
}

}  // namespace
