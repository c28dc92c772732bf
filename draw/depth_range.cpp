#include "draw/depth_range.h"

#include "draw/device_caps.h"
#include "draw/draw_context.h"
#include "draw/rdglib.h"

namespace {

// Depths are given as distances from the near plane's end of the range.
constexpr RDDeviceCaps units;

// The range of the scene; what it leaves at both ends belongs to the layers.
void useSceneRange(RDDrawContext& context) {
  const float margin = context.renderState->view2d ? units.depthUnit2 : units.depthUnit256;
  context.glib->setDepthRange(margin, 1 - margin);
}

}  // namespace

void resetDepthOffset(RDDrawContext& context, bool normalTest) {
  context.depthOffset = 0;
  context.ignoreDepthOffset = true;
  if (!context.glib) return;
  if (normalTest)
    context.glib->depthTestNormal();
  else
    context.glib->depthTestAlways();
  context.glib->setDepthRange(1, 1);
}

void setDepthState(RDDrawContext& context, bool inScene, bool depthTested) {
  context.depthOffset = 0;
  context.ignoreDepthOffset = true;
  RDGlib* const glib = context.glib;
  if (!glib) return;
  if (!inScene) {
    glib->depthTestNormal();
    glib->setDepthRange(1 - units.depthUnit2, 1 - units.depthUnit2);
  } else if (!depthTested) {
    glib->depthTestAlways();
    glib->setDepthRange(0, 0);
  } else {
    glib->depthTestNormal();
    context.ignoreDepthOffset = context.renderState->view2d;
    useSceneRange(context);
  }
}

void applyDepthOffset(RDDrawContext& context) {
  if (!context.glib) return;
  const int32_t step = context.depthOffset;
  if (step == 0) return useSceneRange(context);
  const auto depth = float(step < 0 ? 1 - (step + 256.0) * units.depthUnit : (256.0 - step) * units.depthUnit);
  context.glib->setDepthRange(depth, depth);
}
