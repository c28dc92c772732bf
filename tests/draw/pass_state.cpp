// When draws are painted: what a host may expect, by draw/painting_order.h.
#include "draw/pass_state.h"

#include <gtest/gtest.h>

#include "tests/draw/drawing_state.h"

namespace {

enum Answer {
  Waits,        // by depth, for what lies behind it
  WaitsOnTop,   // so does it, and lies over all else in its plane
  Now,          // by depth, but nothing has to come before it
  AfterLights,  // when all have shone on what lies behind it
  Asks,         // when all faces are there: where they leave it to be seen
  AsksPixels,   // the same for each of its pixels
  InOrder,      // it has nothing but its place
  Ends,         // what asks has to be painted before it
  Depths,       // of glass
  Multiply,     // of glass: the light that it leaves
  Glass,
};

// A back end that keeps its state and paints nothing.
struct Painter : PassState {
  DrawingState drawing;
  RDDrawContext& context = drawing.context;
  RDRenderState& view = drawing.state;
  Look areas, softLines;

  Painter() {
    softLines.role = Role::Line, softLines.blends = true;
    context_ = &context, resetPasses();
  }
  using PassState::Drawn;
  const DrawTurn& turnOf(Drawn what) { return decideTurn(what), turn_; }
  void setViewport(int, int, int, int) override {}
  void showEdges() { view.edge.width = 1; }
  void seeThrough() {
    for (Look* look : {&areas, &softLines}) look->transparent = look->blends = true;
  }

  static Answer nameOf(const DrawTurn& turn, bool isText = false) {
    if (turn.endsWaiting) return turn.isInScene() ? Now : Ends;
    EXPECT_FALSE(turn.asks && turn.pass == Pass::InOrder) << "it can't keep its place and wait";
    if (turn.asks) return turn.asks == DrawTurn::Pixels ? AsksPixels : Asks;
    if (turn.when == DrawTurn::AfterLights) return AfterLights;
    if (turn.pass == Pass::Solid)
      return !turn.isInScene()            ? InOrder
             : turn.when == DrawTurn::Now ? Now
             : isText && turn.comesLater  ? WaitsOnTop
                                          : Waits;
    return turn.pass == Pass::Depths     ? Depths
           : turn.pass == Pass::Multiply ? Multiply
           : turn.pass == Pass::Glass    ? Glass
                                         : InOrder;
  }
  Answer area() { return setLook(areas), nameOf(turnOf(Drawn::Faces)); }
  Answer line() { return setLook(softLines), nameOf(turnOf(Drawn::Lines)); }
  Answer text() { return setLook(areas), nameOf(turnOf(Drawn::Texts), true); }
};

struct Case {
  const char* what;
  void (*set)(Painter&);
  Answer area, line, text;
};

const auto sort = [](Painter& p) { p.view.order = ListOrder::Sorted; };
const auto castShadows = [](Painter& p) { p.context.shadowPass = ShadowPass::Ambient; };
const Case cases[] = {
    {"a list by depth", [](Painter&) {}, Waits, Waits, Waits},
    {"a list with nothing behind its lines", [](Painter& p) { p.context.linesMayWait = false; }, Now, Now, Now},
    {"glass, which keeps its place", [](Painter& p) { p.seeThrough(); }, InOrder, InOrder, InOrder},
    {"a later pass", [](Painter& p) { p.context.passKind = PassKind::Soft; }, Waits, Waits, WaitsOnTop},
    {"a sorted plan", sort, InOrder, InOrder, InOrder},
    {"a grid that lies in depth", [](Painter& p) { sort(p), p.context.liesInDepth = true; }, Waits, Waits, Waits},
    {"what ignores depths", [](Painter& p) { p.depthTestOff(); }, InOrder, InOrder, InOrder},
    {"what leaves no depths", [](Painter& p) { p.depthWriteOff(); }, InOrder, InOrder, InOrder},
    {"an area that leaves them after its outline", [](Painter& p) { p.depthWriteOff(), p.keepsTogether = true; }, Now,
     Now, Now},
    {"its depths", [](Painter& p) { p.keepsTogether = true, p.beginNoColorPass(RDGlib::Colourless::FillDepth); }, Now,
     Now, Now},

    {"a display with edges", [](Painter& p) { p.showEdges(); }, Waits, Asks, Waits},
    {"glass with edges", [](Painter& p) { p.showEdges(), p.seeThrough(); }, InOrder, Asks, InOrder},
    {"a sorted plan with edges", [](Painter& p) { sort(p), p.showEdges(); }, Waits, Asks, Asks},
    {"its icons", [](Painter& p) { sort(p), p.showEdges(), p.areas.blends = true; }, InOrder, Asks, Asks},
    {"its glass", [](Painter& p) { sort(p), p.showEdges(), p.seeThrough(); }, InOrder, Asks, Asks},
    {"a plan in turn with edges", [](Painter& p) { p.showEdges(), p.view.order = ListOrder::InTurn, p.depthTestOff(); },
     InOrder, InOrder, InOrder},
    {"wireframe display", [](Painter& p) { p.showEdges(), p.view.wireframeDisplay = 1; }, Waits, Waits, Waits},
    {"what lies over all with edges", [](Painter& p) { sort(p), p.showEdges(), p.depthTestOff(); }, InOrder, InOrder,
     InOrder},

    {"depths alone", [](Painter& p) { p.beginNoColorPass(RDGlib::Colourless::BlankArea); }, Ends, Ends, Ends},
    {"marks for the next draws",
     [](Painter& p) { p.setupStencil(StencilBit::BlankArea, RDGlib::Sets | RDGlib::Paints); }, Ends, Ends, Ends},
    {"marks for later displays", [](Painter& p) { p.setupStencil(StencilBit::Marked, RDGlib::Sets | RDGlib::Paints); },
     Waits, Waits, Waits},

    {"a picture with shadows", castShadows, AfterLights, AfterLights, AfterLights},
    {"the light that glass leaves", [](Painter& p) { p.beginMultiplyPass(); }, Multiply, Multiply, Multiply},
    {"the depths of glass", [](Painter& p) { p.beginDepthOnlyPass(); }, Depths, Depths, Depths},
    {"the colours of glass", [](Painter& p) { p.beginEqualDepthBlendPass(); }, Glass, AsksPixels, Glass},
    {"the same without depths", [](Painter& p) { p.beginEqualDepthBlendPass(), p.depthTestOff(); }, Glass, Glass,
     Glass},
    {"its shadows", [](Painter& p) { castShadows(p), p.context.shadowSlot = 2, p.beginEqualDepthBlendPass(); }, Glass,
     AsksPixels, Glass},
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

TEST(PassState, TellsWhoseDepthsWaitForLinesThatCrossThem) {
  Painter painter;
  const auto waits = [&](Painter::Drawn what) { return painter.turnOf(what).depthWaits; };
  EXPECT_FALSE(waits(Painter::Drawn::Lines)) << "in a drawing in one plane";
  painter.context.depthsWait = true;
  EXPECT_TRUE(waits(Painter::Drawn::Lines));
  EXPECT_FALSE(waits(Painter::Drawn::Faces));
  painter.keepsTogether = true;
  EXPECT_FALSE(waits(Painter::Drawn::Lines)) << "of an outline, after which its area leaves them";
  painter.keepsTogether = false, painter.depthTestOff();
  EXPECT_FALSE(waits(Painter::Drawn::Lines)) << "without any";
  painter.depthTestOn(), painter.showEdges();
  EXPECT_FALSE(waits(Painter::Drawn::Lines)) << "with edges, where all lines wait";
}

TEST(PassState, TellsWhereItsOrderIsEnough) {
  Painter painter;
  const auto isEnough = [&] { return painter.turnOf(Painter::Drawn::Lines).pass == Pass::InOrder; };
  painter.view.wireframeDisplay = 1;
  EXPECT_FALSE(isEnough()) << "something may come behind it";
  painter.context.linesMayWait = false;
  EXPECT_TRUE(isEnough());
  painter.view.wireframeDisplay = 0;
  EXPECT_FALSE(isEnough()) << "lit faces come by their depths";
  painter.view.view2d = true;
  EXPECT_TRUE(isEnough());
  castShadows(painter);
  EXPECT_FALSE(isEnough()) << "lights come";
  painter.context.shadowPass = ShadowPass::None, painter.showEdges();
  EXPECT_FALSE(isEnough()) << "lines ask all areas";
  painter.view.edge.width = 0, painter.beginMultiplyPass();
  EXPECT_EQ(painter.turnOf(Painter::Drawn::Faces).pass, Pass::Multiply) << "glass has passes of its own";
}

TEST(PassState, TellsWhatLetsLinesWaitThatAskTheFaces) {
  Painter painter;
  painter.showEdges();
  const auto follows = [&](Pass waiting) { return painter.turnOf(Painter::Drawn::Faces).follows(waiting); };
  EXPECT_FALSE(follows(Pass::Solid)) << "it waits with them";
  painter.look().transparent = true;
  EXPECT_TRUE(follows(Pass::Solid));
  EXPECT_FALSE(follows(Pass::Glass)) << "another pass begins";
  painter.beginNoColorPass(RDGlib::Colourless::BlankArea);
  EXPECT_FALSE(follows(Pass::Solid)) << "it ends their waiting";
  painter.endNoColorPass(RDGlib::Colourless::BlankArea), painter.beginMultiplyPass();
  EXPECT_FALSE(follows(Pass::Solid)) << "it has a pass of its own";

  Painter flat;
  flat.view.view2d = true, flat.context.linesMayWait = false;
  EXPECT_FALSE(flat.turnOf(Painter::Drawn::Faces).follows(Pass::Solid)) << "nothing waits";
}
