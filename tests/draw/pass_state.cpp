// When draws are painted: what a host may expect, by draw/painting_order.h.
#include "draw/pass_state.h"

#include <gtest/gtest.h>

#include "tests/draw/drawing_state.h"

namespace {

enum When {
  ByDepth,   // it may wait for what lies behind it
  OnTop,     // so may it, and it lies over all else in its plane
  Asks,      // when all faces are there: where they leave it to be seen
  InOrder,   // it has nothing but its place
  Depths,    // of glass
  Multiply,  // of glass: the light that it leaves
  Glass,
};

// A back end that keeps its state and paints nothing.
struct Painter : PassState {
  DrawingState drawing;
  RDDrawContext& context = drawing.context;
  RDRenderState& view = drawing.state;

  Painter() { context_ = &context, resetPasses(); }
  void setViewport(int, int, int, int) override {}
  void showEdges() { view.edge.width = 1; }

  static When nameOf(Pass pass, bool onTop = false) {
    return pass == Pass::Solid      ? onTop ? OnTop : ByDepth
           : pass == Pass::Depths   ? Depths
           : pass == Pass::Multiply ? Multiply
           : pass == Pass::Glass    ? Glass
                                    : InOrder;
  }
  When area() { return setLook(lookOfArea), nameOf(pass()); }
  When line() { return setLook(lookOfLine), linesAsk() ? Asks : nameOf(pass()); }
  When text() { return setLook(lookOfArea), textsAsk() ? Asks : nameOf(pass(), textsLieOnTop()); }
  Look lookOfArea, lookOfLine = [] {
    Look soft;
    soft.role = Role::Line, soft.blends = true;
    return soft;
  }();
  void seeThrough() {
    for (Look* look : {&lookOfArea, &lookOfLine}) look->transparent = look->blends = true;
  }
};

struct Case {
  const char* what;
  void (*set)(Painter&);
  When area, line, text;
};

const auto plan = [](Painter& p) { p.view.order = ListOrder::Sorted, p.context.passKind = PassKind::Overlay; };
const Case cases[] = {
    {"a list by depth", [](Painter&) {}, ByDepth, ByDepth, ByDepth},
    {"glass, which keeps its place", [](Painter& p) { p.seeThrough(); }, InOrder, InOrder, InOrder},
    {"later passes, where texts come last", [](Painter& p) { p.context.passKind = PassKind::Soft; }, ByDepth, ByDepth,
     OnTop},
    {"a sorted plan, where soft sides keep their place", plan, ByDepth, InOrder, ByDepth},
    {"a grid that lies in depth",
     [](Painter& p) { p.context.passKind = PassKind::Overlay, p.context.liesInDepth = true; }, ByDepth, ByDepth,
     ByDepth},
    {"what ignores depths", [](Painter& p) { p.depthTestOff(); }, InOrder, InOrder, InOrder},
    {"what leaves no depths", [](Painter& p) { p.depthWriteOff(); }, InOrder, InOrder, InOrder},
    {"an area that leaves them after its outline", [](Painter& p) { p.depthWriteOff(), p.keepsTogether = true; },
     ByDepth, ByDepth, ByDepth},

    {"a display with edges", [](Painter& p) { p.showEdges(); }, ByDepth, Asks, ByDepth},
    {"glass with edges", [](Painter& p) { p.showEdges(), p.seeThrough(); }, InOrder, Asks, InOrder},
    {"a sorted plan with edges", [](Painter& p) { plan(p), p.showEdges(); }, ByDepth, Asks, Asks},
    {"a plan in turn with edges", [](Painter& p) { p.showEdges(), p.view.order = ListOrder::InTurn, p.depthTestOff(); },
     InOrder, InOrder, InOrder},
    {"wireframe display", [](Painter& p) { p.showEdges(), p.view.wireframeDisplay = 1; }, ByDepth, ByDepth, ByDepth},
    {"what lies over all in a display with edges", [](Painter& p) { plan(p), p.showEdges(), p.depthTestOff(); },
     InOrder, InOrder, InOrder},

    {"the light that glass leaves", [](Painter& p) { p.beginMultiplyPass(); }, Multiply, Multiply, Multiply},
    {"the depths of glass", [](Painter& p) { p.beginDepthOnlyPass(); }, Depths, Depths, Depths},
    {"the colours of glass", [](Painter& p) { p.beginEqualDepthBlendPass(); }, Glass, Asks, Glass},
};

}  // namespace

TEST(PassState, TellsWhenEachDrawIsPainted) {
  for (const Case& c : cases) {
    Painter painter;
    c.set(painter);
    EXPECT_EQ(painter.area(), c.area) << "areas in " << c.what;
    EXPECT_EQ(painter.line(), c.line) << "lines in " << c.what;
    EXPECT_EQ(painter.text(), c.text) << "texts in " << c.what;
  }
}
