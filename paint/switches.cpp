// What a host switches in an open frame: highlight, lighting, passes, depth, pixel coordinates and white-out.

#include <utility>

#include "displaylist/display_list.h"
#include "draw/depth_range.h"
#include "draw/projection.h"
#include "draw/rdglib.h"
#include "frame/depth.h"
#include "frame/window_context.h"
#include "paint/background.h"
#include "paint/immediate.h"
#include "paint/passes.h"
#include "rendara/view.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/modes.h"

namespace {

void applyDepthSwitches(RDView& view) {
  const RDWindowContext& window = *windowOf(&view);
  RDDrawContext& context = view.drawContext;
  if (!(view.asked & paint::Overlay)) return setDepthState(context, window.depthWrite, window.depthTest);
  window.depthTest ? context.glib->depthTestOn() : context.glib->depthTestOff();
  window.depthWrite ? context.glib->depthWriteOn() : context.glib->depthWriteOff();
  context.liesInDepth = window.depthTest && window.depthWrite;
}

// False when the switch stood like that already.
bool change(bool& word, int32_t on) { return std::exchange(word, on != 0) != (on != 0); }

}  // namespace

int32_t rdi_highlight(RDView* handle, int32_t on) {
  RDView* view = switchable(handle, paint::Capture | paint::Export | paint::WhiteOut);
  if (!view || view->drawContext.skipDrawing || !change(view->drawContext.immediateHighlight, on)) return 0;
  view->drawContext.symbology = nullptr;
  return 1;
}

int32_t rdi_lighting(RDView* handle, int32_t on) {
  RDView* view = switchable(handle, paint::Capture);
  if (!view || !change(view->drawContext.lightingOn, on)) return 0;
  view->drawContext.symbology = nullptr;
  switchLighting(view->drawContext);
  return 1;
}

void rdi_overlay(RDView* handle) {
  if (RDView* view = switchable(handle, paint::Capture)) setOverlay(*view);
}

void rdi_showTransparent(RDView* handle) {
  RDView* view = switchable(handle, paint::Capture);
  if (!view) return;
  flushImmediateElement(*view);
  if (!(view->asked & paint::Overlay)) paintDeferredPasses(openPaintOf(*view), true);
}

int32_t rdi_testZ(RDView* handle, int32_t on) {
  RDView* view = switchable(handle, paint::Capture | paint::WhiteOut);
  if (!view || !change(windowOf(view)->depthTest, on)) return 0;
  if (!(view->asked & paint::Overlay)) view->drawContext.passKind = on ? PassKind::None : PassKind::AtOnce;
  applyDepthSwitches(*view);
  return 1;
}

int32_t rdi_writeZ(RDView* handle, int32_t on) {
  RDView* view = switchable(handle, paint::Capture | paint::WhiteOut);
  if (!view || !change(windowOf(view)->depthWrite, on)) return 0;
  applyDepthSwitches(*view);
  return 1;
}

int32_t rd_writeZ(RDView* handle, int32_t on) {
  RDView* view = target(handle);
  RDWindowContext* window = view ? windowOf(view) : nullptr;
  return window && !window->frameKind && change(window->depthWrite, on);
}

void rdi_clearZ(RDView* handle) {
  RDView* view = switchable(handle, paint::Capture);
  if (!view || view->frame.isOutside) return;
  clearDepthArea(*view);
  if (view->asked & paint::Overlay)  // it has to ask for depths anew
    windowOf(view)->depthTest = windowOf(view)->depthWrite = false;
  else if (view->asked & paint::WhiteOut)
    return resetDepthOffset(view->drawContext, false);
  applyDepthSwitches(*view);
}

void rdi_pixelMode(RDView* handle, int32_t on) {
  RDView* view = switchable(handle, paint::Capture);
  if (!view || !(view->asked & paint::Overlay) || view->drawContext.pixelMode == (on != 0)) return;
  RDDrawContext& context = view->drawContext;
  if (on) {
    view->renderState.enterPixelView();
    context.pixelMode = true;
  } else {
    context.pixelMode = false;
    view->renderState.restoreDefinition();
  }
}

void rdi_whiteOutMode(RDView* handle, int32_t on) {
  RDView* view = switchable(handle, paint::Capture);
  if (!view || (view->asked & paint::WhiteOut) == (on ? uint32_t(paint::WhiteOut) : 0)) return;
  RDDrawContext& context = view->drawContext;
  context.symbology = nullptr;
  if (on) {
    view->asked |= paint::WhiteOut;
    applyAttributes(view->renderState, view->asked);
    resetDepthOffset(context, false);
    context.resetDrawState(state::Background);
  } else {
    context.requestedState &= ~state::Background;
    view->asked &= ~paint::WhiteOut;
    applyDepthSwitches(*view);
    applyAttributes(view->renderState, view->asked);
  }
}

void rdi_disableBoundingRange(RDView* handle, int32_t on) {
  RDView* view = target(handle);
  if (!view) return;
  const bool none = on || settings().nobrange;
  view->renderState.noBoundingRanges = none;
  view->currentList->shownIn(*view).ranges.clear();
  if (view->windowContext) forEachViewlet(*view, [&](RDView& viewlet) { viewlet.renderState.noBoundingRanges = none; });
}

void rd_projectDepth(RDView* handle, double offset) {
  RDView* view = isLive(handle) && handle->windowContext ? target(handle) : handle;
  if (!isLive(view)) return;
  const RDWindowContext* window = windowOf(view);  // a view that has none yet is filled already
  RDDrawContext& context = view->drawContext;
  const int32_t step = toPixel(offset * 254 + (offset < 0 ? -0.5 : 0.5));
  // In a callback of a paint it is for what is assigned.
  const bool open = window && window->frameKind && context.glib && !ViewInUse::of(view);
  const bool ignored = open ? context.ignoreDepthOffset : view->renderState.view2d;
  if (ignored || step == context.depthOffset) return;
  flushImmediateElement(*view);
  if (open && (!window->depthTest || !window->depthWrite || view->asked & (paint::WhiteOut | paint::Overlay))) return;
  context.depthOffset = step;
  if (open && !context.vectorMode) applyDepthOffset(context);
}
