// Where in depth a frame draws, and how it projects.
#include <gtest/gtest.h>

#include <memory>

#include "draw/depth_range.h"
#include "draw/projection.h"
#include "frame/depth.h"
#include "frame/present.h"
#include "frame/window_context.h"
#include "paint/background.h"
#include "tests/support/bound_view.h"
#include "tests/support/recording_glib.h"
#include "view/view.h"

namespace {

struct Context {
  RecordingGlib glib;
  std::unique_ptr<RDView> view = std::make_unique<RDView>();
  RDDrawContext& context = view->drawContext;

  Context() { context.glib = &glib; }
  ~Context() { context.glib = nullptr; }
  template <class F>
  std::string calls(F f) {
    glib.calls.clear();
    f();
    return glib.text();
  }
};

TEST(Depth, PlacesDrawingInLayers) {
  Context c;
  const auto state = [&](bool inScene, bool tested) {
    return c.calls([&] { setDepthState(c.context, inScene, tested); });
  };
  EXPECT_EQ(c.calls([&] { resetDepthOffset(c.context, false); }), "depthTestAlways\nsetLayer -257\n");
  EXPECT_EQ(state(true, false), "depthTestAlways\nsetLayer 257\n");
  EXPECT_EQ(state(false, true), "depthTestNormal\nsetLayer -255\n");
  EXPECT_EQ(state(true, true), "depthTestNormal\nsetLayer 0\n");
  EXPECT_FALSE(c.context.ignoreDepthOffset);
  c.view->renderState.view2d = true;
  EXPECT_EQ(state(true, true), "depthTestNormal\nsetLayer 0\n");
  EXPECT_TRUE(c.context.ignoreDepthOffset);

  for (const auto& [step, layer] :
       {std::pair{0, "0"}, {1, "2"}, {-1, "-2"}, {255, "256"}, {-255, "-256"}, {INT32_MAX, "257"}}) {
    c.context.depthOffset = step;
    EXPECT_EQ(c.calls([&] { applyDepthOffset(c.context); }), std::string("setLayer ") + layer + "\n");
  }
}

// A point of the view on the screen: x and y from -1 to 1, depth from 0 to 1.
Vec3d project(const RDRenderState& state, Vec3d p) {
  double out[4];
  for (int j = 0; j < 4; ++j)
    out[j] = p.x * state.projection[0][j] + p.y * state.projection[1][j] + p.z * state.projection[2][j] +
             state.projection[3][j];
  return {out[0] / out[3], out[1] / out[3], out[2] / out[3]};
}

void expectNear(Vec3d a, Vec3d b) {
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(a[i], b[i], 1e-5);
}

TEST(Projection, MapsTheViewBox) {
  const auto view = std::make_unique<RDView>();
  RDRenderState& state = view->renderState;
  state.def.xMin = -2, state.def.xMax = 6, state.def.yMin = 1, state.def.yMax = 5;
  state.def.near = 3, state.def.far = 12, state.def.distance = 4;
  state.pixelsPerUnit[0] = state.pixelsPerUnit[1] = 10;
  updateProjection(state);
  expectNear(project(state, {-2, 1, 3}), {-1, -1, 0});
  expectNear(project(state, {6, 5, 12}), {1, 1, 1});

  state.viewport = {-20, -10, 80, 40};  // two units on the left and one at the top are outside the window
  state.pixelRectToView(0, 0, 60, 30);
  updateProjection(state);
  expectNear(project(state, {0, 4, 3}), {-1, 1, 0});

  state.viewport = {0, 0, 80, 40}, state.subRectOn = false;
  state.def.perspective = true;  // the box is measured at distance 4
  updateProjection(state);
  expectNear(project(state, {-2 * 3 / 4.0, 1 * 3 / 4.0, 3}), {-1, -1, 0});
  expectNear(project(state, {6 * 12 / 4.0, 5 * 12 / 4.0, 12}), {1, 1, 1});
}

// What was drawn loses its depth; what was not drawn stays empty.
TEST(Depth, ClearsOnlyWhatWasDrawn) {
  BoundView bound(8, 4);
  const double half[] = {0, 0, 0, 4, 0, 0, 4, 4, 0, 0, 4, 0};
  bound.element(rd_defineMatSymb(1, 1, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, half, 1); });
  bound.paint();
  RDSoftwareSurface& surface = *bound.view->windowContext->frame->software;
  bound.view->windowContext->clipRect = {0, 0, 8, 3};  // not the last row
  clearDepthArea(*bound.view);
  for (int y = 0; y < 4; ++y)
    for (int x = 0; x < 8; ++x) {
      const float depth = surface.depth[y * 8 + x];
      if (x == 4) continue;  // the edge
      EXPECT_EQ(depth == RDSoftwareSurface::emptyDepth, x > 4);
      EXPECT_EQ(depth > 0, x < 4 && y == 3);
    }
}

TEST(Background, TransparentElementsLieOverALighterOne) {
  BoundView bound(100, 40, 0.5f, 0, 1);
  const auto rectangle = [&](uint32_t colour, double x, double y, double right, double bottom) {
    const double corners[] = {x, y, 0, right, y, 0, right, bottom, 0, x, bottom, 0};
    bound.element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  };
  rectangle(0x80008000, 20, 10, 80, 30), rectangle(1, 0, 0, 50, 40);
  ASSERT_EQ(rd_paintFrame(bound.view, 9, nullptr, nullptr), 0);
  const Picture picture = bound.picture();
  EXPECT_EQ(picture.at(5, 20), 0x010000u);
  EXPECT_EQ(picture.at(30, 20), 0x014000u);
  EXPECT_EQ(picture.at(60, 20), 0x445C6Du);  // 0x404080 on the plain background
  EXPECT_EQ(picture.at(90, 20), 0x8000FFu);
}

}  // namespace
