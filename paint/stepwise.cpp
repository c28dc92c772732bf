// Frames that a host opens, draws into and ends itself, and captures, which keep what it draws.

#include <utility>

#include "displaylist/cache.h"
#include "displaylist/display_list.h"
#include "draw/rdglib.h"
#include "frame/window_context.h"
#include "paint/background.h"
#include "paint/export.h"
#include "paint/frame.h"
#include "paint/occlusion.h"
#include "paint/paint.h"
#include "rendara/displaylist.h"
#include "system/log.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/modes.h"
#include "view/trim.h"

namespace {

Stopwatch paintTime;

// The first frames are not timed.
int32_t timedFrames = -5;
Stopwatch frameTime;

// Tests of other paints, run on what a host paints step by step: its first restart becomes a capture, and the end of
// that capture paints what was captured.
enum class Hook { None, Pdf, Phong, Freehand } hook = Hook::None;

Hook hookFor(const RDView& view) {
  const Settings& set = settings();
  if (set.testpdf) return Hook::Pdf;
  if (set.testphong) return Hook::Phong;
  return set.testfreehand && view.renderState.attributes & ModeBit::Edges ? Hook::Freehand : Hook::None;
}

int32_t beginPaintSteps(Paint paint, const PaintJob& job) {
  RDView& view = paint.view;
  const Rect area = requestRect(view.renderState, job.origin, job.size);
  if (paint.asked & paint::Restart && area == view.renderState.viewport) {
    if (settings().stopwatch && timedFrames++ == 0) frameTime.start();
    const Hook found = area.x == 0 && area.y == 0 ? hookFor(view) : Hook::None;
    if (found != Hook::None) {
      view.renderState.frameFlags = job.flags;
      const int32_t status = rdi_beginPaintCapture(&view);
      if (status == 0) hook = found;
      return status;
    }
  }
  if (const int32_t status = openPaint(paint, job)) return status;
  if (settings().timing) paintTime.start(), timeOcclusion();
  layoutViewlets(view);
  beginFrame(paint);
  return 0;
}

int32_t beginPlotSteps(const Paint& paint, const double* origin, const double* size) {
  if (!paint.window->isPlot) return 17;
  if (const int32_t status = beginPlotPaint(paint, picture::Window, origin, size)) return status;
  if (settings().timing) paintTime.start();
  layoutViewlets(paint.view);
  beginFrame(paint);
  return 0;
}

int32_t beginCapture(RDView& view, bool more) {
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  if (settings().testpdf || (view.windowContext && view.windowContext->isPlot)) view.asked |= paint::CaptureForOutput;
  const bool alternate = state.listAttributes & ListBit::AltLists;
  const DisplayList* const list = alternate ? view.altList.get() : view.currentList;
  if (list && list->captureCache && !more) return 18;

  // A capture that goes on keeps what was drawn last.
  flushImmediateElement(*(view.currentViewlet ? view.currentViewlet : &view));
  view.currentViewlet = nullptr;
  context.element = nullptr;
  context.entryGroup = 0;
  if (settings().timing) paintTime.start();
  state.displayTolerance2 = settings().dtol * settings().dtol;
  applyAttributes(state, 0);
  context.resetPaint();
  if (!state.view2d) context.ignoreDepthOffset = false;
  if (alternate) {
    rd_selectAltList(&view);
    view.altSelected = true;
  }
  if (state.listAttributes & ListBit::Sorted) view.currentList->requestSortedSlot(0);
  setCaptureInProgress(true);
  if (!view.currentList->captureCache) view.currentList->captureCache = makeCache(false);
  setTransientTarget(view.currentList->captureCache.get());
  return 0;
}

// Paints what a capture kept for a test.
void runHook(RDView& view) {
  const Hook found = std::exchange(hook, Hook::None);
  if (found == Hook::None) return;
  RDRenderState& state = view.renderState;
  const uint32_t flags = state.frameFlags;
  const auto paintFrame = [&] { paintView(view, paint::Restart | paint::MainQueue | paint::FromHead, {flags}); };
  if (found == Hook::Pdf) {
    writeTestPdf(view);
    paintFrame();
    writeTestPdf(view);
  } else if (found == Hook::Phong) {
    state.attributes = ModeBit::Phong | ModeBit::Textures | ModeBit::Materials;
    if (settings().monochrome) state.attributes |= ModeBit::Monochrome;
    paintFrame();
    state.attributes = state.savedAttributes;
  } else {
    state.attributes |= ModeBit::Software;
    paintFrame();
    state.attributes &= uint16_t(~ModeBit::Software);
  }
  resetViewLists(view);
}

int32_t endCapture(RDView& view) {
  RDView* const place = view.currentViewlet ? view.currentViewlet : &view;
  flushImmediateElement(*place);
  if (place != &view) switchImmediateViewlet(view, nullptr);
  if (settings().timing) rd_log("Immediate Mode Capture:  %.4f ms elapsed time\n", paintTime.elapsedMs());
  if (view.windowContext) view.windowContext->endFrame();
  if (view.altSelected) {
    rd_selectMainList(&view);
    view.altSelected = false;
  }
  view.asked = 0;
  Cache* const other = findCaptureCache();  // another view may go on
  setCaptureInProgress(other != nullptr);
  setTransientTarget(other);
  runHook(view);
  return 0;
}

int32_t endPaintSteps(RDView& view) {
  const int32_t status = closePaint(openPaintOf(view), 0);
  endOverlay(view);
  if (settings().timing) {
    rd_log("Immediate Mode Paint:  %.4f ms elapsed time\n", paintTime.elapsedMs());
    reportOcclusionTimes();
  }
  return status;
}

// Runs a begin entry. A failure leaves open what was open before, or nothing.
template <class Begin>
int32_t begin(RDView* view, uint32_t asked, Begin beginSteps) {
  const bool capture = asked & paint::Capture;
  if (!isLive(view) || (!capture && !view->windowContext)) return asked & paint::Plot ? 17 : 14;
  if (ViewInUse::of(view)) return 12;
  if (!capture || !isCapturing(*view)) closeOpenFrame(*view);
  const uint32_t before = std::exchange(view->asked, asked | paint::Stepwise);
  const int32_t status = beginSteps(openPaintOf(*view));
  if (status) view->asked = before;
  return status;
}

}  // namespace

void reportStopwatch() {
  if (settings().stopwatch && timedFrames == settings().stopwatch)
    rd_log("StopWatch:  %.4f ms for %d frames\n", frameTime.elapsedMs(), timedFrames);
}

int32_t rdi_beginPaint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart) {
  return begin(view, restartMode(view, restart), [&](const Paint& p) {
    return beginPaintSteps(p, {flags, origin, size});
  });
}

int32_t rdi_beginPaintMetered(RDView* view) {
  return begin(view, paint::Metered | paint::MainQueue | paint::Restart,
               [](const Paint& p) { return beginPaintSteps(p, {picture::Full}); });
}

// Its origin is the tile's top left corner, that of a plot the bottom left one.
int32_t rdi_beginPaintTiled(RDView* view, int32_t partial, const double* origin, const double* size) {
  return begin(view, paint::Plot | paint::MainQueue | (partial ? 0u : uint32_t(paint::Restart)), [&](const Paint& p) {
    if (!origin) return beginPlotSteps(p, nullptr, size);
    const double corner[] = {origin[0], p.window->pageHeight - origin[1] - (size ? size[1] : p.window->deviceHeight)};
    return beginPlotSteps(p, corner, size);
  });
}

int32_t rdi_beginPaintWhiteOut(RDView* view, uint32_t flags) {
  return begin(view, paint::WhiteOut | paint::MainQueue, [&](const Paint& p) { return beginPaintSteps(p, {flags}); });
}

int32_t rdi_beginPaintPlot(RDView* view, const double* origin, const double* size) {
  return begin(view, paint::Plot | paint::MainQueue | paint::Restart,
               [&](const Paint& p) { return beginPlotSteps(p, origin, size); });
}

int32_t rdi_beginPaintCapture(RDView* view) {
  return begin(view, paint::Capture | paint::MainQueue, [](const Paint& p) { return beginCapture(p.view, false); });
}

int32_t rdi_beginPaintCaptureMore(RDView* view) {
  return begin(view, paint::Capture | paint::MainQueue, [](const Paint& p) { return beginCapture(p.view, true); });
}

int32_t rdi_endPaint(RDView* view) {
  // The frame that a current viewlet is drawn in is its parent's.
  if (!isLive(view) || ViewInUse::of(view) || (view->parent && view->parent->currentViewlet == view)) return 0;
  int32_t status = 0;
  if (RDWindowContext* const window = view->windowContext.get()) window->depthTest = window->depthWrite = true;
  if (isCapturing(*view))
    status = endCapture(*view);
  else if (view->windowContext && view->windowContext->frameKind)
    status = endPaintSteps(*view);
  view->asked = 0;
  trimResources();
  return status;
}
