// Binding a view to a window, a memory device context or a plot; its background, its clones and its lists.

#include <algorithm>
#include <cmath>

#include "displaylist/display_list.h"
#include "draw/projection.h"
#include "frame/window_context.h"
#include "platform/window.h"
#include "rendara/frame.h"
#include "rendara/view.h"
#include "resources/texture.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/modes.h"
#include "view/view.h"

namespace {

struct Output {
  HWND window = 0;
  HDC dc = 0;
  int32_t width = 0, height = 0;
  int32_t pageWidth = 0, pageHeight = 0;  // of a plot
  bool isPlot = false;
};

double finiteOr(double value, double instead) { return std::isfinite(value) ? value : instead; }

void dropWindow(RDView& view) {
  view.drawContext.damageRecord = nullptr;
  view.windowContext.reset();
  view.currentViewlet = nullptr;
}

// What the host has set for its next elements holds in every window.
void forgetShown(const RDView& view) {
  for (DisplayList* const list : {view.mainList.get(), view.altList.get()}) {
    if (!list || !list->knownBy(view)) continue;
    Pen pen = list->pen(view);
    pen.clipSet = list->clips.lasting(pen.clipSet);
    list->forget(view);
    list->pen(view) = pen;
  }
}

// Another window, or another place in it, shows nothing of the view yet.
void forgetPicture(RDView& view) {
  const auto forget = [](RDView& place) {
    releasePaintState(place, true);
    forgetShown(place);
    place.renderState.frameFlags = 0;  // nor is there anything that could move
  };
  forget(view);
  forEachViewlet(view, forget);
  if (view.windowContext) view.windowContext->shown.beginAnew();
}

// Whether the view draws into the output already, so that its buffers can stay. A window of the system may have another
// device context each time.
bool isBoundTo(const RDView& view, const Output& output) {
  const RDWindowContext* const window = view.windowContext.get();
  return window && output.window && window->window == output.window && !window->isPlot && !output.isPlot;
}

// Gives the view a window context for the output. A status from 1 to 99 leaves it without one.
int32_t bindOutput(RDView& view, const Output& output) {
  std::unique_ptr<RDWindowContext>& window = view.windowContext;
  if (isBoundTo(view, output)) {
    window->dc = output.dc;
    window->width = output.width;
    window->height = output.height;
    return 0;
  }
  closeOpenFrame(view);
  forgetPicture(view);
  if (window)
    window->releaseBuffers();
  else
    window = std::make_unique<RDWindowContext>();
  window->window = output.window;
  window->dc = output.dc;
  window->width = output.width;
  window->height = output.isPlot ? std::min(output.height, output.pageHeight) : output.height;
  window->deviceHeight = output.height;
  window->pageWidth = output.pageWidth;
  window->pageHeight = output.pageHeight;
  window->isPlot = output.isPlot;
  const int32_t status = window->createBuffers();
  if (status >= 1 && status <= 99) dropWindow(view);
  return status;
}

int32_t refuseSize(RDView& view) {
  if (view.windowContext) {
    closeOpenFrame(view);
    view.windowContext->releaseBuffers();
    dropWindow(view);
  }
  return 19;
}

// Nothing paints, locates or waits in a frame of the view: its lists may go.
bool isIdle(const RDView& view) {
  const RDWindowContext* const window = windowOf(&view);
  return view.asked == 0 && !(window && window->frameKind) && !ViewInUse::of(&view);
}

// What follows every binding: the view box in pixels, the background, the display tolerance.
void settleBinding(RDView& view, const float* background) {
  RDRenderState& state = view.renderState;
  if (state.viewDefined != 1) state.installDefaultView();  // world coordinates are pixels, of the new viewport too
  isIdle(view) ? followViewport(state) : state.updatePixelScales();
  if (state.plotBound && state.viewDefined == 1) state.placeByPlotCentre();
  savePlanes(state);
  state.backgroundKind = 0, state.background[3] = 0;
  setBackground(state, background);
  state.displayTolerance2 = settings().dtol * settings().dtol;
}

bool hasCapture(const std::shared_ptr<DisplayList>& list) { return list && list->captureCache; }

// Whether a call that asks the host back draws from the list, whichever view it is for.
bool isDrawn(const DisplayList* list) {
  bool drawn = false;
  forEachView([&](const RDView& view) { drawn = drawn || (view.currentList == list && ViewInUse::of(&view)); });
  return drawn;
}

void resetLists(RDView& view, bool main, bool alternate) {
  if (isDrawn(view.mainList.get()) || isDrawn(view.altList.get())) return;
  releasePaintState(view, true);
  if (main && view.mainList) view.mainList->reset();
  if (alternate && view.altList) {
    view.altSelected = false;
    view.altList->reset();
  }
  if (!hasCapture(view.mainList) && !hasCapture(view.altList)) forgetModes(view.renderState);  // those of captures
  freeDrawnTextures(view);
  forEachViewlet(view, [&](RDView& viewlet) {
    if (viewlet.deletePending)
      destroyView(&viewlet);
    else
      resetLists(viewlet, main, alternate);
  });
  freeUnheldElements();
}

void shareLists(const RDView& source, RDView& target) {
  releasePaintState(target, true);
  target.drawContext.resetPaint();
  target.drawContext.colourTable = source.drawContext.colourTable;
  forgetLists(target);
  target.mainList = source.mainList;
  target.altList = source.altList;
  target.currentList = source.currentList;
  for (DisplayList* const list : {target.mainList.get(), target.altList.get()})
    if (list) {
      Pen& pen = list->pen(target) = list->pen(source);
      pen.clipSet = list->clips.lasting(pen.clipSet);
    }
}

}  // namespace

void resetViewLists(RDView& view) { resetLists(view, true, true); }

void setBackground(RDRenderState& state, const float* colour) {
  if (!colour) return;
  std::copy_n(colour, 3, state.background);
  state.background[3] = 0;
  state.backgroundKind = 2;
}

int32_t rd_assignDC(RDView* view, HDC dc, const double* size, const double* origin, const double* extent,
                    const float* background) {
  if (!isLive(view)) return 14;
  const Output output{windowOfDC(dc), dc, size ? toPixel(size[0]) : 0, size ? toPixel(size[1]) : 0};
  const bool hasSize = output.width > 0 && output.height > 0;
  if (view->parent || (!(hasSize && isBoundTo(*view, output)) && ViewInUse::of(view))) return 13;
  if (!hasSize) return refuseSize(*view);
  RDRenderState& state = view->renderState;
  Rect& viewport = state.viewport;
  const RDWindowContext* const window = view->windowContext.get();
  const bool resized = window && (window->width != output.width || window->height != output.height);
  const Rect before = viewport;
  const int32_t status = bindOutput(*view, output);

  viewport = {0, 0, output.width, output.height};
  if (origin) viewport.x = toPixel(origin[0]), viewport.y = toPixel(origin[1]);
  if (extent) viewport.w = std::max(toPixel(extent[0]), 0), viewport.h = std::max(toPixel(extent[1]), 0);
  if (viewport.w > 0) referenceWidth = viewport.w;
  viewport.w = int32_t(std::clamp<int64_t>(int64_t(output.width) - viewport.x, 0, viewport.w));
  viewport.h = int32_t(std::clamp<int64_t>(int64_t(output.height) - viewport.y, 0, viewport.h));
  state.savedViewport = viewport;  // a metered paint that is open gives it back
  if ((resized || viewport != before) && view->windowContext)
    isIdle(*view) ? forgetPicture(*view) : view->windowContext->shown.stale.add(viewport);
  state.plotCentre[0] = state.plotCentre[1] = 0;
  state.plotScale = 1.0;
  state.plotBound = false;
  settleBinding(*view, background);
  return status;
}

int32_t rd_assignPlotDC(RDView* view, HDC dc, int32_t plotWidth, int32_t plotHeight, int32_t deviceWidth,
                        int32_t deviceHeight, double lineScale, const float* background) {
  if (!isLive(view)) return 14;
  if (view->parent || ViewInUse::of(view)) return 13;
  if (std::min({plotWidth, plotHeight, deviceWidth, deviceHeight}) < 1) return refuseSize(*view);
  plotWidth = std::min(plotWidth, farPixel), plotHeight = std::min(plotHeight, farPixel);
  const int32_t status =
      bindOutput(*view, {windowOfDC(dc), dc, deviceWidth, deviceHeight, plotWidth, plotHeight, true});

  RDRenderState& state = view->renderState;
  state.viewport = {0, 0, plotWidth, plotHeight};
  referenceWidth = plotWidth;
  state.plotCentre[0] = float(plotWidth) / 2;
  state.plotCentre[1] = float(plotHeight) / 2;
  state.plotScale = 1.0;
  rd_setRasterLineScale(view, lineScale);
  state.plotBound = false;
  settleBinding(*view, background);
  return status;
}

int32_t rd_assignPlot(RDView* view, int32_t plotWidth, int32_t plotHeight, double centreX, double centreY,
                      int32_t extentWidth, double angle, double aspect, int32_t mirror, double scale,
                      int32_t deviceWidth, int32_t deviceHeight, const float* background) {
  if (!isLive(view)) return 14;
  if (view->parent || ViewInUse::of(view)) return 13;
  if (extentWidth == 0) {
    extentWidth = plotWidth;
    centreX = plotWidth / 2.0;
    centreY = plotHeight / 2.0;
  }
  if (std::min({plotWidth, plotHeight, extentWidth, deviceWidth, deviceHeight}) < 1) return refuseSize(*view);
  plotWidth = std::min(plotWidth, farPixel), plotHeight = std::min(plotHeight, farPixel);
  extentWidth = std::min(extentWidth, farPixel);
  const int32_t status = bindOutput(*view, {0, 0, deviceWidth, deviceHeight, plotWidth, plotHeight, true});

  RDRenderState& state = view->renderState;
  referenceWidth = extentWidth;
  state.viewport = {0, 0, extentWidth, state.viewDefined == 1 ? 0 : plotHeight};  // 0: as high as the view box asks for
  state.plotBound = true;
  state.plotCentre[0] = float(finiteOr(centreX, 0));
  state.plotCentre[1] = float(plotHeight - finiteOr(centreY, 0));
  state.plotScale = scale > 0 && std::isfinite(scale) ? scale : 1.0;

  angle = finiteOr(angle, 0);
  aspect = finiteOr(aspect, 1);
  if (aspect == 0) aspect = 1;
  state.plotRotated = angle != 0 || mirror || aspect != 1;
  state.plotMirror = (mirror != 0) != (aspect < 0);
  if (state.plotRotated) {
    state.plotAspect = float(aspect);
    const float c = float(std::cos(angle)), s = float(std::sin(angle));
    float* const m = state.plotMatrix;
    float* const q = state.plotInverse;
    m[0] = c, m[1] = s, m[2] = -s, m[3] = c;
    q[0] = c, q[1] = -s, q[2] = s, q[3] = c;
    if (mirror) m[0] = -c, m[2] = s, q[0] = -c, q[1] = s;
    m[1] *= state.plotAspect, m[3] *= state.plotAspect;
    q[2] /= state.plotAspect, q[3] /= state.plotAspect;
  }
  settleBinding(*view, background);
  return status;
}

int32_t rd_assignInteropDC(RD_ANY) { return 14; }

int32_t rd_cloneView(RDView* source, RDView* target) {
  if (!isLive(source) || !source->windowContext) return 14;
  if (!isLive(target) || target == source || target->firstViewlet || ViewInUse::of(target)) return 13;
  closeOpenFrame(*target);
  copySettings(target->renderState, source->renderState);
  shareLists(*source, *target);
  forEachViewlet(*source, [&](const RDView& viewlet) {
    RDView* const copy = rd_createView();
    attachTo(*copy, target);
    copySettings(copy->renderState, viewlet.renderState);
    shareLists(viewlet, *copy);
  });
  return 0;
}

void rd_defineBGColor(RDView* view, const float* colour) {
  if (isLive(view)) setBackground(view->renderState, colour);
}

int32_t rd_getBGColor(RDView* view, float* colour) {
  if (!isLive(view)) return 0;
  if (colour) std::copy_n(view->renderState.background, 3, colour);
  return view->renderState.backgroundKind > 1;
}

void rd_resetView(RDView* view) {
  if (view) {
    if (isLive(view) && isIdle(*view)) resetLists(*view, true, true);
    return;
  }
  for (RDView* each = firstTopLevelView(); each; each = each->next)
    if (isIdle(*each)) resetLists(*each, true, true);
}

void rd_resetMainList(RDView* view) {
  if (isLive(view) && isIdle(*view)) resetLists(*view, true, false);
}

void rd_resetAltList(RDView* view) {
  if (isLive(view) && isIdle(*view)) resetLists(*view, false, true);
}

int32_t rd_haveDispList(RDView* view) {
  if (!isLive(view)) return 0;
  const auto holds = [](const DisplayList* list) { return list && (list->head || list->captureCache); };
  return holds(view->mainList.get()) || holds(view->altList.get());
}
