// One frame of a view: its begin and end, the change from one viewlet to the next, and what a paint leaves behind.

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/cache.h"
#include "displaylist/display_list.h"
#include "draw/depth_range.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib_d3d.h"
#include "frame/binding.h"
#include "frame/depth.h"
#include "frame/window_context.h"
#include "fx/effects.h"
#include "paint/background.h"
#include "paint/paint.h"
#include "resources/texture.h"
#include "system/settings.h"
#include "view/kept.h"

namespace {

// Whether the area leaves a part of the view alone, so that its sides have to clip.
bool isPartial(const RDView& view, const Rect& area) {
  const Rect& viewport = view.renderState.viewport;
  if (view.paintMode & paint::Plot && view.renderState.plotRotated) return true;
  return area.x > viewport.x || area.w < viewport.w || area.y > viewport.y || area.h < viewport.h;
}

// The side planes lie a pixel outside the area, so that lines along its edge are whole.
Rect widened(const RDView& view, const Rect& area) {
  const Rect& viewport = view.renderState.viewport;
  if (view.renderState.plotRotated || isEmpty(area)) return area;
  const int32_t left = area.x > viewport.x, top = area.y > viewport.y;
  return {area.x - left, area.y - top, area.w + left + 1, area.h + top + 1};
}

// A device counts what it does for a picture that begins anew.
void beginUpdate(const RDView& view) {
  RDGlibD3D* const glib = view.drawContext.deviceGlib;
  if (!glib || !(view.paintMode & paint::Restart)) return;
  const RDRenderState& state = view.renderState;
  UpdateRecord update;
  update.type = view.paintMode & paint::Dynamic   ? UpdateRecord::Dynamic
                : view.paintMode & paint::Plot    ? UpdateRecord::Tiled
                : view.paintMode & paint::Partial ? UpdateRecord::Partial
                                                  : UpdateRecord::Normal;
  update.viewWidth = state.viewport.w, update.viewHeight = state.viewport.h;
  update.viewport = state.viewport;
  glib->beginUpdate(update);
}

enum class FrameForm { Window, Plot };

void startFrame(RDView& view, RDWindowContext& window, uint32_t flags, const Rect& area, FrameForm form) {
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  context.resetPaint();
  if (!(view.paintMode & paint::Stepwise))
    context.flatDrawing = state.listAttributes & ListBit::WithoutDepth && view.currentList->sorted;
  context.sortDeferred = state.view2d;
  view.isOutside = isEmpty(area);
  if (view.isOutside) return;

  // The window's border may cut a viewlet in a whole frame.
  const bool wholeViewlet = !view.windowContext && !(view.paintMode & paint::Partial);
  context.altFx = view.paintMode & paint::IntoTexture;
  if (view.paintMode & paint::Metered) {
    context.meterPass = true;
    state.tone.current = state.tone.known = 0;
  }
  if (isPartial(view, area)) view.paintMode |= paint::Partial;
  // Of a view that is far larger than its window only what is seen is worth its lines.
  constexpr int32_t large = 1 << 14;
  const bool beyond = !(view.paintMode & paint::Plot) && std::max(state.viewport.w, state.viewport.h) > large;
  if (view.paintMode & paint::Partial || state.plotRotated || beyond)
    state.setSidePlanes(widened(view, beyond ? intersection(area, {0, 0, window.width, window.height}) : area));
  beginUpdate(view);
  window.depthTest = 1;
  startDamage(view, window, area);
  state.applyAttributes(0);
  if (form == FrameForm::Window && view.paintMode & paint::Dynamic) {
    std::copy_n(state.pixelTol, 4, state.savedPixelTol);
    for (float& tolerance : state.pixelTol) tolerance *= state.displayTolerance2;
  }
  const bool complete = wholeViewlet || !(view.paintMode & paint::Partial);
  context.recordBands = form == FrameForm::Window && complete && !(view.paintMode & paint::Stepwise);

  {
    const Restore clip(window.clipRect, ownArea(view, window));
    paintBackground(view, area.x, area.y, area.w, area.h);
  }
  state.recordDefinition(form == FrameForm::Plot ? 0 : flags);
  state.scrollShift[0] = state.scrollShift[1] = 0;

  const bool keepDepth = view.windowContext && view.paintMode & paint::ViewletFrame;
  if (view.paintMode & paint::WhiteOut) {
    if (!keepDepth) resetDepthOffset(context, false);
    context.resetDrawState(state::Background);
  } else {
    if (!keepDepth) setDepthState(context, true, true);
    if (view.paintMode & (paint::Restart | paint::MainQueue | paint::FromHead)) setUpLights(view);
    context.symbology = nullptr;
    context.resolvedList = {};
  }
  if (view.paintMode & paint::Stepwise) keepListOrder(view);
  state.applyAttributes(view.paintMode);
  keepToTurnedBox(view, true);
}

// What a viewlet that is painted next takes over from its parent's frame.
void inheritFrame(RDView& view, RDView& viewlet, const RDWindowContext& window, bool restart) {
  viewlet.paintMode = view.paintMode;
  if (restart || window.restart) viewlet.paintMode |= paint::Restart;
  RDRenderState& inner = viewlet.renderState;
  inner.noBoundingRanges = view.renderState.noBoundingRanges;
  inner.rangeCulling = view.renderState.rangeCulling;
  inner.tone = view.renderState.tone;
  inner.tone.kept = false;
  static_cast<BoundTarget&>(viewlet.drawContext) = view.drawContext;
}

// 2-D views can ask to draw everything in order.
int32_t orderedDrawing(const RDRenderState& state) {
  return state.axisAligned ? state.viewAttributes & ViewBit::InOrder : 0;
}

}  // namespace

Rect ownArea(const RDView& view, const RDWindowContext& window) {
  return view.windowContext ? window.clipRect : intersection(window.clipRect, view.renderState.viewport);
}

void setPaintRect(RDWindowContext& window, const Rect& area, const Rect& tile) {
  window.paintRect = window.clipRect = area, window.tile = tile;
}

void beginFrame(RDView& view, RDWindowContext& window, uint32_t flags, const Rect& area) {
  startFrame(view, window, flags, area, FrameForm::Window);
}

void beginPlotFrame(RDView& view, RDWindowContext& window, const Rect& area) {
  startFrame(view, window, 0, area, FrameForm::Plot);
}

int32_t endFrame(RDView& view) {
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  if (!view.isOutside && context.glib) {
    flushImmediateElement(view);
    leaveClips(view);
    keepToTurnedBox(view, false);
    if (RDWindowContext* const window = windowOf(&view); window && !view.windowContext && state.collapseDepth) {
      const Restore clip(window->clipRect, ownArea(view, *window));
      clearDepthArea(view);
    }
    if (!view.currentList->shownIn(view).hasLaterPasses()) freeViewTransientTextures(&view);
    if (context.stencilMarker) {
      context.glib->removeStencilBits(StencilBit::Marked);
      context.stencilMarker = false;
    }
    if (context.pixelMode) {
      context.pixelMode = false;
      state.restoreDefinition();
    }
    context.shadowPass = ShadowPass::None;
    context.passKind = PassKind::None;
    context.recordBands = false;
    context.depthOffset = 0;
    context.ignoreDepthOffset = true;
    finishFramePasses(view);
    context.displayContext->reset();
    if (view.paintMode & paint::Dynamic) std::copy_n(state.savedPixelTol, 4, state.pixelTol);
  }
  context.meterPass = false;
  view.isOutside = false;
  RDWindowContext* const window = windowOf(&view);
  return window ? window->checkDevice("d11devCtx Map (r)") : 0;
}

int32_t switchFrameViewlet(RDView& view, RDView* viewlet, bool restart) {
  RDWindowContext& window = *view.windowContext;
  int32_t status = 0;
  if (RDView* const previous = view.currentViewlet) {
    status = endFrame(*previous);
    endOverlay(*previous);
    previous->paintMode = 0;
    previous->renderState.rangeCulling = true;
  } else {
    status = endFrame(view);
    if (view.paintMode & paint::Restart) {
      window.restart = 1;
      view.paintMode &= ~paint::Restart;
    }
  }
  view.currentViewlet = viewlet;
  const bool plot = view.paintMode & paint::Plot;
  const uint32_t flags = view.renderState.frameFlags;
  const auto begin = [&](RDView& place, const Rect& area) {
    if (plot)
      beginPlotFrame(place, window, area);
    else
      beginFrame(place, window, flags, area);
  };
  if (!viewlet) {
    begin(view, window.paintRect);
    return status ? status : view.isOutside ? 117 : 0;
  }

  const RDRenderState& inner = viewlet->renderState;
  const Rect area = plot ? clipToBox(inner, window.paintRect) : intersection(window.paintRect, inner.viewport);
  // The frame element marks, in the parent's view, the pixels that the viewlet may draw on.
  if (area.w > 0 && area.h > 0 && inner.viewletFrame && view.drawContext.glib) {
    view.paintMode |= paint::ViewletFrame;
    begin(view, window.paintRect);
    drawViewletFrame(view, *viewlet);
    endFrame(view);
  }
  inheritFrame(view, *viewlet, window, restart);
  if (plot || window.fullView) viewlet->drawContext.overlayLevel = orderedDrawing(inner);
  begin(*viewlet, area);
  view.paintMode &= ~paint::ViewletFrame;
  return status ? status : viewlet->isOutside ? 117 : 0;
}

int32_t beginPlotPaint(RDView& view, uint32_t flags, const double* origin, const double* size) {
  RDWindowContext& window = *view.windowContext;
  RDRenderState& state = view.renderState;
  window.painting = 1;
  window.stop = window.restart = 0;
  view.currentViewlet = nullptr;

  // The host's origin is the tile's bottom left corner on the page.
  const Rect page{0, 0, window.pageWidth, window.pageHeight};
  Rect tile = page;
  const int32_t width = size ? toPixel(size[0]) : window.width, height = size ? toPixel(size[1]) : window.height;
  if (origin) {
    const int32_t left = toPixel(origin[0]), top = toPixel(double(window.pageHeight) - toPixel(origin[1]) - height);
    if (left > 0) tile.x = left, tile.w -= left;
    if (top > 0) tile.y = top, tile.h -= top;
  }
  if (size) tile.w = std::min(tile.w, width), tile.h = std::min(tile.h, height);
  tile.w = std::min(tile.w, window.width);
  tile.h = std::min(tile.h, window.height);
  if (isEmpty(clipToBox(state, tile))) return 115;
  const int32_t m = marginOf(view);
  const Rect around = intersection({tile.x - m, tile.y - m, tile.w + 2 * m, tile.h + 2 * m}, page);
  setPaintRect(window, clipToBox(state, around), tile);

  beginAnew(view);
  window.fullView = 128;
  view.drawContext.overlayLevel = orderedDrawing(state);
  if (settings().testbackdrop) installTestBackdrop(view);

  return bindFrame(view, flags);
}

int32_t bindFrame(RDView& view, uint32_t flags) {
  RDWindowContext& window = *view.windowContext;
  uint32_t kind = 0;
  if (const int32_t status = bindGlib(view, flags, kind)) {
    window.endFrame();
    return status;
  }
  window.frameKind = kind;
  window.presentTo = flags;
  return 0;
}

void RDDrawContext::bindEffects(int32_t mode) {
  fx = effects(this);
  fx->attach(this, mode);
}

void RDDrawContext::releaseEffects() {
  if (RDFX* bound = std::exchange(fx, nullptr)) bound->detach();
}
