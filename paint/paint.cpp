// The paint driver: one call of the host becomes one frame of a view with its viewlets.

#include "paint/paint.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/left_out.h"
#include "base/restore.h"
#include "base/settle.h"
#include "displaylist/display_list.h"
#include "displaylist/image_tiles.h"
#include "draw/depth_range.h"
#include "draw/projection.h"
#include "draw/rdglib.h"
#include "frame/luminance.h"
#include "frame/present.h"
#include "frame/window_context.h"
#include "paint/background.h"
#include "paint/export.h"
#include "paint/frame.h"
#include "paint/furniture.h"
#include "paint/lights.h"
#include "paint/looks.h"
#include "paint/passes.h"
#include "paint/progress.h"
#include "paint/ranges.h"
#include "system/log.h"
#include "system/settings.h"
#include "view/kept.h"

namespace {

struct {
  Stopwatch watch;
  int32_t frames = 0;
  double milliseconds = 0;
} dynamics;

// A window context without a window shows what it has, but for light that is only measured; one with a window is also
// shown for a dynamic frame.
uint32_t reduceFlags(const Paint& paint, uint32_t flags) {
  if (!paint.window->window && !(paint.asked & paint::Metered)) return picture::Window;
  return flags & picture::Dynamic ? flags | picture::Window : flags;
}

// Whether something that this frame has still to paint may cover a view or viewlet.
bool isCoveredLater(const RDView& view) {
  const RDView& top = view.parent ? *view.parent : view;
  bool covered = top.renderState.needsPaint;
  forEachViewlet(top, [&](const RDView& viewlet) {
    covered = covered ||
              (viewlet.renderState.needsPaint && overlaps(viewlet.renderState.viewport, view.renderState.viewport));
  });
  return covered;
}

// Paints only what earlier paints left for later passes.
bool isLastPaint(const Paint& paint) { return (paint.asked & (paint::MainQueue | paint::FromHead)) == paint::FromHead; }

// Decides which of the view and its viewlets are painted. True when any is.
bool choosePainted(const Paint& paint) {
  RDView& view = paint.view;
  const Rect& area = paint.window->paintRect;
  const bool lastPasses = isLastPaint(paint);
  const auto choose = [&](RDView& place, bool seen) {
    PaintWalk& walk = walkOf(place, paint.asked);
    // What is not seen is as good as painted.
    if (!seen && paint.asked & paint::MainQueue) walk.at = place.currentList->tail, walk.begun = walk.done = true;
    // The last passes of a stopped paint wait for its end.
    place.renderState.needsPaint = seen && (!lastPasses || (!walk.later.empty() && !walk.isStopped()));
    return place.renderState.needsPaint;
  };
  bool any = false, covered = false;
  forEachViewlet(view, [&](RDView& viewlet) {
    const RDRenderState& inner = viewlet.renderState;
    any = choose(viewlet, overlaps(inner.viewport, area)) || any;
    // A viewlet with a background of its own covers what lies behind it.
    const bool opaque = !inner.viewletFrame && !(inner.backgroundKind & 1) && !isBehindParent(viewlet);
    covered = covered || (opaque && contains(inner.viewport, area));
  });
  return choose(view, !covered) || any;
}

// What a restart makes of the paints before it.
void restart(const Paint& paint) {
  RDView& view = paint.view;
  const Rect& area = paint.window->paintRect;
  if (!(paint.asked & paint::MainQueue)) {
    if (area == view.renderState.viewport)
      beginBlank(view);
    else
      paint.window->shown.stale.add(area);
    return;
  }
  if (paint.asked & paint::Part)
    beginPart(view);
  else
    beginAnew(view);
  paint.walk().begun = true;  // behind viewlets, too, that are painted before it
}

// Takes back the smaller viewport of a metered paint.
void restoreViewport(const Paint& paint) {
  if (!(paint.asked & paint::Metered)) return;
  RDRenderState& state = paint.view.renderState;
  state.viewport = state.savedViewport;
  state.updatePixelScales();
  savePlanes(state);
}

int32_t paintNow(RDView* view, uint32_t mode, const PaintJob& job) {
  return runPaint(view, [&](RDView& v) {
    // No part of a picture that went with its device can go on.
    if (mode & paint::MainQueue && !v.windowContext->canGoOn())
      return paintView(v, mode | paint::Restart, {job.flags, nullptr, nullptr, job.progress});
    if (mode == paint::MainQueue) return paintOn(v, job);
    if (mode & paint::MainQueue) {
      const Rect asked = requestRect(v.renderState, job.origin, job.size);
      return asked == v.renderState.viewport ? paintView(v, mode, job) : paintPart(v, job, asked);
    }
    // The last passes come wherever something waits for them, or it would be lost beside the part.
    bool waits = false;
    forEachPlace(v, [&](const RDView& place) { waits = waits || hasLaterPasses(place); });
    return paintView(v, mode, mode == paint::FromHead && waits ? PaintJob{job.flags} : job);
  });
}

}  // namespace

uint32_t restartMode(RDView* view, int32_t restart) {
  if (restart == 47821 && isLive(view)) installTestBackdrop(*view);
  return paint::MainQueue | (restart ? uint32_t(paint::Restart) : 0u);
}

Progress askHost(RDProgressCallback callback) { return {callback, counter() + ticksPerSecond / 2}; }

Progress stopAfter(double milliseconds) {
  const double ticks = double(ticksPerSecond) * 0.001 * milliseconds;
  return {[]() -> int32_t { return 1; }, counter() + int64_t(ticks)};
}

Rect requestRect(const RDRenderState& state, const double* origin, const double* size) {
  constexpr int32_t toTheEnd = 2 * farPixel;
  const Rect& viewport = state.viewport;
  return intersection(viewport, {origin ? toPixel(origin[0]) : viewport.x, origin ? toPixel(origin[1]) : viewport.y,
                                 size ? toPixel(size[0]) : toTheEnd, size ? toPixel(size[1]) : toTheEnd});
}

int32_t openPaint(Paint& paint, const PaintJob& job) {
  auto& [view, window, asked, progress] = paint;
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  if (!window) return 14;
  window->painting = true;
  if (!(asked & paint::NoPresent)) window->stop = false;
  view.currentViewlet = nullptr;
  state.savedViewport = state.viewport;
  if (settings().testmetergeom) asked |= paint::Metered;
  if (asked & paint::Metered) {
    window->metering = 1;
    if (state.viewport.w >= 64 && state.viewport.h >= 64) {
      state.viewport.w >>= 2;
      state.viewport.h >>= 2;
      state.updatePixelScales();
    }
  }
  const Rect area = asked & paint::Metered ? state.viewport : requestRect(state, job.origin, job.size);
  const bool whole = area == state.viewport, restarts = asked & paint::Restart;
  setPaintRect(*window, area);
  if (restarts) {
    if (whole) {
      window->fullView = true;
      context.overlayLevel = state.axisAligned ? state.viewAttributes & ViewBit::InOrder : 0;
    }
    if (settings().testbackdrop) installTestBackdrop(view);
    // Step by step, what shows through stays as it is.
    if (asked & paint::Stepwise && whole && state.backgroundKind & 1 && !state.backdrop) asked &= ~paint::Restart;
  }
  view.asked = asked;
  const int32_t status = bindFrame(paint, reduceFlags(paint, job.flags));
  if (status) {
    restoreViewport(paint);
    return status;
  }
  // What the host draws stays: the elements come over it.
  if (asked & paint::Stepwise && restarts) whole ? beginBlank(view) : rd_bookmark(&view, 1, 0);
  return 0;
}

int32_t paintView(RDView& view, uint32_t asked, const PaintJob& job) {
  const Restore open(view.asked, asked);
  const int64_t start = counter();
  Paint paint{view, view.windowContext.get(), asked, job.progress};
  if (const int32_t status = openPaint(paint, job)) return status;
  RDWindowContext& window = *paint.window;
  const bool dynamic = window.frameKind & picture::Dynamic;
  if (dynamic && isLastPaint(paint)) {
    window.endFrame();
    return 0;
  }
  if (dynamic && settings().timing) {
    dynamics.watch.start();
    ++dynamics.frames;
  } else if (!dynamic) {
    reportViewDynamics();
  }

  int32_t status = 0;
  layoutViewlets(view);
  if (paint.asked & paint::Restart) restart(paint);
  if (choosePainted(paint)) {
    // What is painted into a picture gets the exposure that the picture began with.
    ToneTerms& tone = view.renderState.tone;
    const bool goesOn = (paint.asked & (paint::Restart | paint::Part)) != paint::Restart;
    if (!goesOn && !tone.current) tone.scale = 0;
    const Restore exposure(tone.kept, goesOn && tone.scale > 0);
    constexpr uint32_t newPart = paint::Part | paint::Restart;
    const Rect& part = window.shown.begun;
    RDGlib* const glib = (paint.asked & newPart) == newPart && !isEmpty(part) ? view.drawContext.glib : nullptr;
    if (glib && !contains(part, window.paintRect)) glib->keepMargin(part, window.paintRect);
    beginFrame(paint);
    status = paintElements(paint);
  } else {
    view.frame = {.isOutside = true};  // nothing to end
  }
  status = closePaint(paint, status);
  if (dynamic && settings().timing) dynamics.milliseconds += dynamics.watch.elapsedMs();
  constexpr uint32_t kind = paint::MainQueue | paint::Restart | paint::Part;
  const bool whole = (paint.asked & kind) == (paint::MainQueue | paint::Restart) && !dynamic && !status;
  if (whole && window.paintRect == view.renderState.viewport) window.shown.paintTook = counter() - start;
  return status;
}

int32_t paintElements(const Paint& paint) {
  int32_t status = 0;
  RDView& view = paint.view;
  const uint32_t mode = paint.asked;
  const bool shows = mode & paint::MainQueue && !(mode & paint::WhiteOut);
  forEachPlace(view, [&](RDView& place) {
    if (!std::exchange(place.renderState.needsPaint, false) || status) return;
    DisplayList& list = *place.currentList;
    const Paint own{place, paint.window, mode, paint.progress};
    PaintWalk& walk = own.walk();
    if (shows && walk.begun && walk.at == list.tail && !walk.lines && walk.later.empty()) {
      walk.done = true;
      return;
    }
    if (RDView* const viewlet = &place == &view ? nullptr : &place; view.currentViewlet != viewlet) {
      const int32_t switched = switchFrameViewlet(view, viewlet, shows && !walk.begun);
      if (switched && switched != 117) {
        status = switched;
        return;
      }
    }
    // Beside its window a huge view has a background at most.
    if (!place.frame.isOutside && !isEmpty(place.renderState.sidePlaneRect)) {
      if (shows) walk.begun = true;
      status = paintOneView(own);
    } else if (shows) {
      walk.at = list.tail;
    }
    if (!shows) return;
    walk.begun = true;
    walk.done = status == 0;
    if (!(mode & paint::Part)) list.shownIn(place).bookmark = walk.at;
  });
  return status;
}

ListOrder orderOf(const RDView& view) {
  const RDRenderState& state = view.renderState;
  if (!state.view2d) return ListOrder::ByDepth;
  if (state.listAttributes & ListBit::WithoutDepth) return ListOrder::InTurn;
  return view.currentList->queue(0).sorted ? ListOrder::Sorted : ListOrder::ByDepth;
}

void keepListOrder(RDView& view) {
  const ListOrder order = view.renderState.order;
  if (order == ListOrder::ByDepth) return;
  view.drawContext.passKind = PassKind::AtOnce;
  if (order == ListOrder::InTurn) setDepthState(view.drawContext, true, false);
}

int32_t paintOneView(const Paint& paint) {
  RDView& view = paint.view;
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  DisplayList& list = *view.currentList;
  const Restore highlight(context.immediateHighlight, false);  // that of what the host draws itself
  state.lightShare = 1.0f;
  const EntryModes modes(paint, list.captureCache != nullptr);
  if (context.glib && paint.asked & paint::MainQueue) {
    ShownList& shown = list.shownIn(view);
    const bool onPaper = view.windowContext && !state.backdrop && !paint.window->paintsFloats();
    context.linesMayWait = mayLinesComeFirst(list, context, onPaper);
    // Those in the picture have been ordered in another way.
    const bool changes = std::exchange(shown.linesWaited, context.linesMayWait) != context.linesMayWait;
    if (changes && shown.soft) paint.window->shown.stale.add(state.viewport);
  }
  const bool lit =
      paint.asked & paint::MainQueue && !(paint.asked & (paint::Metered | paint::WhiteOut | paint::Export));
  if (lit && showsShadows(view) && context.glib && context.glib->castsShadows()) return paintWithShadows(paint);
  keepListOrder(view);
  // After a stop, what was left for later passes waits for the paint that goes on.
  PaintWalk& walk = paint.walk();
  const bool walks = context.glib && paint.asked & paint::MainQueue;
  if (walks && walk.lines)
    paint.window->damage.note(context.glib->resumeLines(std::move(walk.lines), paint.window->paintRect));
  if (context.glib && walk.painted) context.glib->bringPaintedLines(std::move(walk.painted));
  int32_t status = traverseElements(paint);
  if (context.glib && std::exchange(context.glib->hasSoftSides, false)) list.shownIn(view).soft = true;
  constexpr uint32_t complete = paint::Overlay | paint::FromHead | paint::Plot | paint::NoPresent | paint::Part;
  const bool withLaterPasses = paint.asked & complete || paint.window->frameKind & picture::Dynamic;
  const bool softened = paint.window->isSoftened();
  // Later it would be drawn over what covers it, or without the depths of this frame.
  const bool lastChance =
      !(paint.asked & paint::Export) && (isCoveredLater(view) || (view.parent && state.collapseDepth));
  if (status == 0 && (state.phongDisplay || softened || withLaterPasses || lastChance)) {
    status = paintDeferredPasses(paint, true);
  } else if (paint.asked & paint::Export) {
    releasePaintState(view, paint.walk(), false);
  } else if (status == 0 && walks && !walk.later.empty()) {
    context.glib->beginLaterPasses();  // they have a paint of their own
    walk.painted = context.glib->takePaintedLines();
  }
  if (status && walks && softened)
    releasePaintState(view, paint.walk(), false), startOver(paint, true);
  else if (status && walks)
    walk.lines = context.glib->pauseLines();
  return status;
}

int32_t closePaint(const Paint& paint, int32_t status) {
  RDView& view = paint.view;
  RDWindowContext& window = *paint.window;
  RDView* const last = view.currentViewlet ? view.currentViewlet : &view;
  const int32_t ended = endFrame(openPaintOf(*last));
  if (view.drawContext.glib) view.drawContext.glib->putMarginBack();
  if (last != &view) {
    endOverlay(*last);
    last->asked = 0;
    view.currentViewlet = nullptr;
  }
  updateLuminance(view.renderState, window);
  if (paint.asked & paint::Metered) {
    restoreViewport(paint);
    layoutViewlets(view);
    window.shown.is = ShownPicture::Is::Measured;
  }

  if (leftSomethingOut) window.shown.stale.add(window.paintRect);

  int32_t presented = 0;
  if (window.presentTo && !(paint.asked & paint::NoPresent)) {
    Rect area = window.paintRect;
    if (paint.asked & paint::Plot) area = {0, 0, window.tile.w, window.tile.h};  // what lies beside it is the host's
    presented = presentFrame(view, window.frameKind, window.presentTo, area.x, area.y, area.w, area.h);
  }
  settle();  // what no window shows
  const int32_t complete = window.checkDraws();
  window.endFrame();
  if (view.drawContext.glib) view.drawContext.glib->resetDrawCounters();
  trimImageTileCache();
  return status ? status : presented ? presented : ended ? ended : complete;
}

void reportViewDynamics() {
  if (dynamics.frames == 0) return;
  rd_log("View Dynamics:  %.4f ms per frame, %d frames\n", dynamics.milliseconds / dynamics.frames, dynamics.frames);
  dynamics.frames = 0;
  dynamics.milliseconds = 0;
}

int32_t rd_paint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart) {
  return paintNow(view, restartMode(view, restart), {flags, origin, size});
}

int32_t rd_paintCB(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart,
                   RDProgressCallback callback) {
  Progress progress = askHost(callback);
  return paintNow(view, restartMode(view, restart), {flags, origin, size, &progress});
}

int32_t rd_timedPaint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart,
                      int32_t milliseconds) {
  if (!isLive(view) || !view->windowContext) return 14;
  Progress progress = stopAfter(timeOfStep(*view, milliseconds, restart != 0));
  return paintNow(view, restartMode(view, restart), {flags, origin, size, &progress});
}

int32_t rd_paintFrame(RDView* view, uint32_t flags, const double* origin, const double* size) {
  if (settings().testpdf && isLive(view) && !ViewInUse::of(view)) {
    closeOpenFrame(*view);
    writeTestPdf(*view);
  }
  return paintNow(view, paint::Restart | paint::MainQueue | paint::FromHead, {flags, origin, size});
}

int32_t rd_paintLast(RDView* view, uint32_t flags, const double* origin, const double* size) {
  if (isLive(view) && view->windowContext && view->windowContext->frameKind) return 0;
  return paintNow(view, paint::FromHead, {flags, origin, size});
}

int32_t rd_blankArea(RDView* view, uint32_t flags, const double* origin, const double* size) {
  return paintNow(view, paint::Restart | paint::Overlay, {flags, origin, size});
}

int32_t rd_whiteOut(RDView* view, uint32_t flags) {
  return runPaint(view, [&](RDView& v) {
    // All that was painted goes, and counts as unpainted from then on.
    beginAnew(v);
    const int32_t status = paintView(v, paint::WhiteOut | paint::MainQueue, {flags});
    beginBlank(v);
    return status;
  });
}
