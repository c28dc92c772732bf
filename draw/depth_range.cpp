#include "draw/depth_range.h"

#include <algorithm>
#include <cstdint>

#include "draw/draw_context.h"
#include "draw/rdglib.h"

void resetDepthOffset(RDDrawContext& context, bool normalTest) {
  context.depthOffset = 0;
  context.ignoreDepthOffset = true;
  if (!context.glib) return;
  if (normalTest)
    context.glib->depthTestNormal();
  else
    context.glib->depthTestAlways();
  context.glib->setLayer(-RDGlib::mostLayers);
}

void setDepthState(RDDrawContext& context, bool inScene, bool depthTested) {
  context.depthOffset = 0;
  context.ignoreDepthOffset = true;
  RDGlib* const glib = context.glib;
  if (!glib) return;
  if (!inScene) {
    glib->depthTestNormal();
    glib->setLayer(2 - RDGlib::mostLayers);
  } else if (!depthTested) {
    glib->depthTestAlways();
    glib->setLayer(RDGlib::mostLayers);
  } else {
    glib->depthTestNormal();
    context.ignoreDepthOffset = context.renderState->view2d;
    glib->setLayer(0);
  }
}

void applyDepthOffset(RDDrawContext& context) {
  if (!context.glib) return;
  const int32_t step = std::clamp(context.depthOffset, 2 - RDGlib::mostLayers, RDGlib::mostLayers - 1);
  context.glib->setLayer(step < 0 ? step - 1 : step > 0 ? step + 1 : 0);
}
