// One frame of a view: its begin and end, the change from one viewlet to the next, and what a paint leaves behind.

#include "paint/frame.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/cache.h"
#include "displaylist/display_list.h"
#include "draw/depth_range.h"
#include "draw/guarded.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib_d3d.h"
#include "frame/binding.h"
#include "frame/depth.h"
#include "frame/window_context.h"
#include "fx/effects.h"
#include "kelvor/rdkelvor.h"
#include "paint/background.h"
#include "paint/clip_switch.h"
#include "paint/damage.h"
#include "paint/furniture.h"
#include "paint/lights.h"
#include "paint/paint.h"
#include "paint/progress.h"
#include "resources/texture.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/modes.h"

namespace {

// Whether the area leaves a part of the view alone, so that its sides have to clip.
bool isPartial(const Paint& paint, const Rect& area) {
  const RDRenderState& state = paint.view.renderState;
  const Rect& viewport = state.viewport;
  if (paint.asked & paint::Plot && state.plotRotated) return true;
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
void beginUpdate(const Paint& paint, bool dynamic) {
  const RDView& view = paint.view;
  RDGlibD3D* const glib = view.drawContext.deviceGlib;
  if (!glib || !view.frame.anew) return;
  const RDRenderState& state = view.renderState;
  UpdateRecord update;
  update.type = dynamic                     ? UpdateRecord::Dynamic
                : paint.asked & paint::Plot ? UpdateRecord::Tiled
                : view.frame.isPart         ? UpdateRecord::Partial
                                            : UpdateRecord::Normal;
  update.viewWidth = state.viewport.w, update.viewHeight = state.viewport.h;
  update.viewport = state.viewport;
  glib->beginUpdate(update);
}

void startFrame(const Paint& paint, const Rect& area, const OpenFrame& known) {
  RDView& view = paint.view;
  RDWindowContext& window = *paint.window;
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  OpenFrame& frame = view.frame = known;
  const uint32_t asked = paint.asked;
  const bool plot = asked & paint::Plot, dynamic = window.frameKind & picture::Dynamic;
  context.resetPaint();
  state.order = orderOf(view);
  frame.isOutside = isEmpty(area);
  if (frame.isOutside) return;

  context.whites = 0;
  if (asked & paint::Metered) {
    context.meterPass = true;
    state.tone.current = state.tone.known = 0;
  }
  frame.isPart |= isPartial(paint, area);
  // Of a view that is far larger than its window only what is seen is worth its lines.
  constexpr int32_t large = 1 << 14;
  const bool beyond = !plot && std::max(state.viewport.w, state.viewport.h) > large;
  if (frame.isPart || state.plotRotated || beyond)
    state.setSidePlanes(widened(view, beyond ? window.inBuffers(area) : area));
  beginUpdate(paint, dynamic);
  window.depthTest = 1;
  startDamage(view, window, area);
  applyAttributes(state, 0);
  if (dynamic) {
    std::copy_n(state.pixelTol, 4, state.savedPixelTol);
    for (float& tolerance : state.pixelTol) tolerance *= state.displayTolerance2;
  }

  {
    const Restore clip(window.clipRect, ownArea(view, window));
    paintBackground(paint, area);
  }
  state.recordDefinition(plot ? 0u : uint32_t(dynamic ? picture::Frame : picture::Full));
  state.scrollShift[0] = state.scrollShift[1] = 0;

  const bool keepDepth = view.windowContext && frame.isShaped;
  if (asked & paint::WhiteOut) {
    if (!keepDepth) resetDepthOffset(context, false);
    context.resetDrawState(state::Background);
  } else {
    if (!keepDepth) setDepthState(context, true, true);
    setUpLights(paint);
    context.forgetSymbology();
  }
  if (asked & paint::Stepwise) {  // what the host draws may lie anywhere
    context.linesMayWait = true;
    keepListOrder(view);
  }
  applyAttributes(state, asked);
}

// What a viewlet that is painted next takes over from its parent's frame.
void inheritFrame(const RDView& view, RDView& viewlet) {
  viewlet.asked = view.asked;
  RDRenderState& inner = viewlet.renderState;
  inner.noBoundingRanges = view.renderState.noBoundingRanges;
  inner.rangeCulling = view.renderState.rangeCulling;
  inheritTone(view, viewlet);
  static_cast<BoundTarget&>(viewlet.drawContext) = view.drawContext;
}

// 2-D views can ask to draw everything in order.
int32_t orderedDrawing(const RDRenderState& state) {
  return state.axisAligned ? state.viewAttributes & ViewBit::InOrder : 0;
}

}  // namespace

void inheritTone(const RDView& view, RDView& viewlet) {
  viewlet.renderState.tone = view.renderState.tone;
  viewlet.renderState.tone.kept = false;
}

Rect ownArea(const RDView& view, const RDWindowContext& window) {
  const RDRenderState& state = view.renderState;
  if (view.windowContext) return window.clipRect;
  return state.plotRotated ? clipToBox(state, window.clipRect) : intersection(window.clipRect, state.viewport);
}

void setPaintRect(RDWindowContext& window, const Rect& area, const Rect& tile) {
  window.paintRect = window.clipRect = area, window.tile = tile;
}

void beginFrame(const Paint& paint) {
  startFrame(paint, paint.window->paintRect, {.anew = (paint.asked & paint::Restart) != 0});
}

int32_t endFrame(const Paint& paint) {
  RDView& view = paint.view;
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  RDWindowContext* const window = paint.window;
  if (!view.frame.isOutside && context.glib) {
    flushImmediateElement(view);
    joinStoppedPaint(view);
    leaveClips(view);
    // A stopped viewlet needs its depths for what is left of it.
    const bool stopped = walkOf(view, paint.asked & ~uint32_t(paint::Stepwise)).isStopped();
    if (window && !view.windowContext && state.collapseDepth && !stopped) {
      const Restore clip(window->clipRect, ownArea(view, *window));
      clearDepthArea(view);
    }
    keepToTurnedBox(view, false);
    freeDrawnTextures(view);
    if (context.hasMarks) {
      context.glib->removeStencilBits(StencilBit::Marked);
      clearStencil(view);
      context.hasMarks = false;
    }
    if (context.pixelMode) {
      context.pixelMode = false;
      state.restoreDefinition();
    }
    context.shadowPass = ShadowPass::None;
    context.passKind = PassKind::None;
    context.depthOffset = 0;
    context.ignoreDepthOffset = true;
    // The host may go on in the next frame, and draw behind the lines of this one.
    if (paint.asked & paint::Stepwise) context.glib->beginLaterPasses();
    finishFramePasses(paint);
    context.displayContext->reset();
    if (window && window->frameKind & picture::Dynamic) std::copy_n(state.savedPixelTol, 4, state.pixelTol);
  }
  context.meterPass = false;
  context.damageRecord = nullptr;  // the window may go
  view.frame.isOutside = view.frame.isShaped = false;
  return window ? window->checkDevice("d11devCtx Map (r)") : 0;
}

void breakOffFrame(RDView& view) {
  RDView* const viewlet = std::exchange(view.currentViewlet, nullptr);
  RDView& open = viewlet ? *viewlet : view;
  RDWindowContext& window = *view.windowContext;
  window.shown.stale.add(intersection(window.paintRect, view.renderState.viewport));
  if (RDKelvor* const kelvor = open.drawContext.softTarget) kelvor->releaseMemory();  // while it has its planes
  // Devices paint what waits, and may lack the memory for that: it is gone then, and the frame ends without it.
  RDFX* const effects = open.drawContext.fx;
  if (!guarded([&] { releaseEffects(open.drawContext); })) guarded([&] { effects->detach(); });
  open.drawContext.damageRecord = nullptr;
  open.renderState.updatePixelScales();  // a movement has coarser ones
  open.renderState.restoreViewBounds();
  if (viewlet) viewlet->asked = 0;
}

int32_t switchFrameViewlet(RDView& view, RDView* viewlet, bool restart) {
  const Paint paint = openPaintOf(view);
  RDWindowContext& window = *view.windowContext;
  int32_t status = 0;
  if (RDView* const previous = view.currentViewlet) {
    status = endFrame(openPaintOf(*previous));
    endOverlay(*previous);
    previous->asked = 0;
    previous->renderState.rangeCulling = true;
  } else {
    status = endFrame(paint);
  }
  view.currentViewlet = viewlet;
  const bool isPart = view.frame.isPart;
  if (!viewlet) {
    startFrame(paint, window.paintRect, {.isPart = isPart});
    return status ? status : view.frame.isOutside ? 117 : 0;
  }

  const RDRenderState& inner = viewlet->renderState;
  const Rect area =
      paint.asked & paint::Plot ? clipToBox(inner, window.paintRect) : intersection(window.paintRect, inner.viewport);
  // The frame element marks, in the parent's view, the pixels that the viewlet may draw on.
  const bool isShaped = area.w > 0 && area.h > 0 && inner.viewletFrame && view.drawContext.glib;
  if (isShaped) {
    startFrame(paint, window.paintRect, {.isPart = isPart, .isShaped = true});
    drawViewletFrame(view, *viewlet);
    endFrame(paint);
  }
  inheritFrame(view, *viewlet);
  if (paint.asked & paint::Plot || window.fullView) viewlet->drawContext.overlayLevel = orderedDrawing(inner);
  const bool anew = restart || paint.asked & paint::Restart;
  startFrame(openPaintOf(*viewlet), area, {.anew = anew, .isPart = isPart, .isShaped = isShaped});
  return status ? status : viewlet->frame.isOutside ? 117 : 0;
}

int32_t beginPlotPaint(const Paint& paint, uint32_t flags, const double* origin, const double* size) {
  RDView& view = paint.view;
  RDWindowContext& window = *paint.window;
  RDRenderState& state = view.renderState;
  window.painting = 1;
  window.stop = false;
  view.currentViewlet = nullptr;

  // The host's origin is the tile's bottom left corner on the page.
  const Rect page{0, 0, window.pageWidth, window.pageHeight};
  Rect tile = page;
  const int32_t width = size ? toPixel(size[0]) : window.width;
  const int32_t height = size ? toPixel(size[1]) : window.deviceHeight;
  if (origin) {
    const int32_t left = toPixel(origin[0]), top = toPixel(double(window.pageHeight) - toPixel(origin[1]) - height);
    if (left > 0) tile.x = left, tile.w -= left;
    if (top > 0) tile.y = top, tile.h -= top;
  }
  if (size) tile.w = std::min(tile.w, width), tile.h = std::min(tile.h, height);
  tile.w = std::min(tile.w, window.width);
  tile.h = std::min(tile.h, window.height);
  if (isEmpty(clipToBox(state, tile))) return 115;
  const int32_t m = marginOfTile(view, tile);
  const Rect around = intersection({tile.x - m, tile.y - m, tile.w + 2 * m, tile.h + 2 * m}, page);
  setPaintRect(window, clipToBox(state, around), tile);

  beginAnew(view);
  window.fullView = 128;
  view.drawContext.overlayLevel = orderedDrawing(state);
  if (settings().testbackdrop) installTestBackdrop(view);

  return bindFrame(paint, flags);
}

int32_t bindFrame(const Paint& paint, uint32_t flags) {
  RDWindowContext& window = *paint.window;
  uint32_t kind = 0;
  if (const int32_t status = bindGlib(paint.view, paint.asked, flags, kind)) {
    window.endFrame();
    return status;
  }
  window.frameKind = kind;
  window.presentTo = flags;
  return 0;
}

void bindEffects(RDDrawContext& context, int32_t mode) {
  context.fx = effects(&context);
  context.fx->attach(&context, mode);
}

void releaseEffects(RDDrawContext& context) {
  if (RDFX* bound = std::exchange(context.fx, nullptr)) bound->detach();
}
