// The paint driver: one call of the host becomes one frame of a view with its viewlets.

#include "paint/paint.h"
#include "paint/background.h"
#include "draw/projection.h"
#include "frame/luminance.h"
#include "frame/present.h"
#include "paint/ranges.h"
#include "view/kept.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "base/restore.h"
#include "base/settle.h"
#include "displaylist/display_list.h"
#include "displaylist/image_tiles.h"
#include "draw/depth_range.h"
#include "draw/rdglib.h"
#include "frame/window_context.h"
#include "system/log.h"
#include "system/settings.h"

namespace {

struct {
  Stopwatch watch;
  int32_t frames = 0;
  double milliseconds = 0;
} dynamics;

// A window context without a window shows what it has; one with a window is also shown for a dynamic frame.
uint32_t reduceFlags(const RDWindowContext& window, uint32_t flags) {
  if (!window.window) return picture::Window;
  return flags & picture::Dynamic ? flags | picture::Window : flags;
}

void restartLists(RDView& view) {
  releasePaintState(view, true);
  view.currentList->paintCursor = nullptr;
  view.currentList->missed.clear();
}

bool contains(const Rect& outer, const Rect& inner) {
  return inner.x >= outer.x && inner.y >= outer.y && inner.x + inner.w <= outer.x + outer.w &&
         inner.y + inner.h <= outer.y + outer.h;
}
bool overlaps(const Rect& a, const Rect& b) {
  return a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;
}

// Painted before its parent, which then draws over it.
bool isBehindParent(const RDView& viewlet) { return viewlet.renderState.listAttributes & ListBit::BeforeParent; }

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

bool sharesLists(const RDView& view) { return view.mainList.use_count() > 1 || view.altList.use_count() > 1; }

bool reaches(const DamageRecord& region, const RDView& view) {
  const Rect& r = view.renderState.viewport;
  return region.valid && region.x1 >= float(r.x) && region.y1 >= float(r.y) && region.x0 < float(r.x + r.w) &&
         region.y0 < float(r.y + r.h);
}

// Paints only what earlier paints left for later passes.
bool isLastPaint(const RDView& view) { return (view.paintMode & 0xFFFF & ~paint::Dynamic) == paint::FromHead; }

// Decides which of the view and its viewlets are painted, whose lists start anew when the paint does. True when any is.
bool choosePainted(RDView& view, const Rect& area) {
  const bool lastPasses = isLastPaint(view), restarts = view.paintMode & paint::Restart;
  const bool whole = area == view.renderState.viewport && view.paintMode & paint::MainQueue;
  const auto choose = [&](RDView& place, bool seen) {
    if (restarts && (seen || whole)) restartLists(place);
    if (restarts && whole) place.currentList->showsThrough = place.renderState.owesRestart = false;
    // What the whole window does not show is as good as painted.
    if (whole && !seen) place.currentList->paintCursor = place.currentList->tail;
    place.renderState.needsPaint = seen && (!lastPasses || place.drawContext.deferredPending);
    return place.renderState.needsPaint;
  };
  bool any = false, covered = false;
  forEachViewlet(view, [&](RDView& viewlet) {
    const RDRenderState& inner = viewlet.renderState;
    if (choose(viewlet, overlaps(inner.viewport, area))) {
      any = true;
      viewlet.drawContext.fullRepaint = view.drawContext.fullRepaint;
    }
    // A viewlet with a background of its own covers what lies behind it.
    const bool opaque = !inner.viewletFrame && !(inner.backgroundKind & 1) && !isBehindParent(viewlet);
    covered = covered || (opaque && contains(inner.viewport, area));
  });
  return choose(view, !covered) || any;
}

bool hasNewElements(const DisplayList& list) { return list.paintCursor != list.tail || !list.missed.empty(); }

// Whether a paint that goes on would leave new elements out, or draw them too late.
bool comesTooLate(const RDView& view) {
  const DisplayList& list = *view.currentList;
  if (!list.paintCursor) return false;
  if (showsShadows(view)) return hasNewElements(list) || !list.complete;
  const bool behind = list.paintCursor != list.tail && list.showsThrough;
  return behind || (list.complete && !list.missed.empty());
}

// Grows a region of the window by the new elements of a view.
void addNewElements(RDView& view, DamageRecord& region) {
  DisplayList& list = *view.currentList;
  RDDrawContext& context = view.drawContext;
  if (!hasNewElements(list) && !comesTooLate(view)) return;
  if (!list.complete || !list.paintCursor || list.missed.size() == EntrySlots::mostMissed || showsShadows(view) ||
      !view.renderState.rangeCulling)
    return region.grow(view.renderState.viewport);

  context.resetPaint();
  const Restore damage(context.damageRecord, &region);
  const auto add = [&](DisplayEntry& entry) {
    if (entry.isDead() || entry.isHidden()) return;
    const ElementRecord& record = *entry.record;
    useSymbology(context, resolveSymbology(context, entry.matSymb, false));
    Vec3d origin = record.origin;
    if (record.is2d())
      origin.z = (entry.priority & EntryFlag::ElementDepth ? entry.value() : origin.z) + entry.clipSet->depthOffset;
    context.prepareElement(entry.clipSet, &origin.x);
    classifyRange(record, context);
  };
  for (DisplayEntry* entry = list.paintCursor->queueNext; entry; entry = entry->queueNext) add(*entry);
  for (const uint32_t id : list.missed) list.forEachOf(id, add);
}

// Where a paint that goes on has to begin the picture anew, if anywhere.
std::optional<Rect> areaToRenew(RDView& view) {
  const Rect& window = view.renderState.viewport;
  if (view.renderState.owesRestart) return window;
  bool late = comesTooLate(view), any = hasNewElements(*view.currentList);
  bool pending = view.drawContext.deferredPending;
  forEachViewlet(view, [&](const RDView& viewlet) {
    const DisplayList& list = *viewlet.currentList;
    const bool some = hasNewElements(list);
    // What comes next in the order of painting has been painted over the place already.
    const bool covered = isBehindParent(viewlet) ? some && view.currentList->paintCursor
                                                 : any && viewlet.renderState.backgroundKind & 1 && list.paintCursor;
    late = late || covered || comesTooLate(viewlet);
    any = any || some;
    pending = pending || viewlet.drawContext.deferredPending;
  });
  if (!late) return std::nullopt;
  if (pending) return window;  // what waits for a later pass would be lost outside the area
  DamageRecord region;
  addNewElements(view, region);
  forEachViewlet(view, [&](RDView& viewlet) { addNewElements(viewlet, region); });
  const int32_t x = toPixel(region.x0) - 1, y = toPixel(region.y0) - 1;
  const Rect area =
      intersection(window, region.valid ? Rect{x, y, toPixel(region.x1) + 2 - x, toPixel(region.y1) + 2 - y} : Rect{});
  if (area.w > 0 && area.h > 0) return area;
  // None of them can be seen.
  view.currentList->missed.clear();
  forEachViewlet(view, [](RDView& viewlet) { viewlet.currentList->missed.clear(); });
  return std::nullopt;
}

int32_t paintNow(RDView* view, uint32_t mode, const PaintJob& job) {
  return runPaint(view, mode, [&](RDView& v) {
    v.renderState.owesRestart |= v.windowContext->isLost();
    const std::optional<Rect> late = mode == paint::MainQueue ? areaToRenew(v) : std::nullopt;
    const Rect area = late ? intersection(requestRect(v.renderState, job.origin, job.size), *late) : Rect{};
    if (area.w <= 0 || area.h <= 0) return paintView(v, job);
    const double origin[] = {double(area.x), double(area.y)}, size[] = {double(area.w), double(area.h)};
    // What is transparent there is drawn at once: a later pass would draw it over the rest of the picture as well.
    v.paintMode = paint::MainQueue | paint::Restart | paint::FromHead;
    const int32_t status = paintView(v, {job.flags, origin, size, job.progress});
    v.renderState.owesRestart = status >= 100;
    return status;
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
  Rect area = state.viewport;
  int32_t* const place[] = {&area.x, &area.y};
  int32_t* const extent[] = {&area.w, &area.h};
  for (int i = 0; i < 2; ++i) {
    if (origin && origin[i] > *place[i]) {
      const int32_t moved = toPixel(origin[i]);
      *extent[i] -= moved - *place[i];
      *place[i] = moved;
    }
    if (size && *extent[i] > size[i]) *extent[i] = toPixel(size[i]);
    *extent[i] = std::max(*extent[i], 0);
  }
  return area;
}

int32_t openPaint(RDView& view, const PaintJob& job) {
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  RDWindowContext* const window = view.windowContext.get();
  if (!window) return 14;
  window->painting = true;
  window->restart = false;
  if (!(view.paintMode & paint::NoPresent)) window->stop = false;
  view.currentViewlet = nullptr;
  context.fullRepaint = false;
  state.savedViewport = state.viewport;
  if (settings().testmetergeom) view.paintMode |= paint::Metered;
  if (view.paintMode & paint::Metered) {
    window->meteredImage = false;
    window->metering = 1;
    if (state.viewport.w >= 64 && state.viewport.h >= 64) {
      state.viewport.w >>= 2;
      state.viewport.h >>= 2;
      state.updatePixelScales();
    }
  }
  const Rect area = view.paintMode & paint::Metered ? state.viewport : requestRect(state, job.origin, job.size);
  const bool whole = area == state.viewport;
  setPaintRect(*window, area);
  if (state.attributes & ModeBit::Software) view.paintMode |= paint::SoftwareTest;
  if (view.paintMode & paint::Restart) {
    if (view.paintMode & paint::Stepwise) {
      restartLists(view);
      forEachViewlet(view, restartLists);
    }
    if (whole) {
      window->fullView = true;
      context.fullRepaint = view.paintMode & paint::MainQueue;
      context.overlayLevel = state.axisAligned ? state.viewAttributes & ViewBit::InOrder : 0;
    }
    if (settings().testbackdrop) installTestBackdrop(view);
    // Step by step, what shows through stays as it is.
    if (view.paintMode & paint::Stepwise && whole && state.backgroundKind & 1 && !state.backdrop)
      view.paintMode &= ~paint::Restart;
  }
  const int32_t status = bindFrame(view, reduceFlags(*window, job.flags));
  if (status) {
    restoreViewport(view);
    return status;
  }
  if (window->frameKind & picture::Dynamic) view.paintMode |= paint::Dynamic;
  return 0;
}

int32_t paintView(RDView& view, const PaintJob& job) {
  if (const int32_t status = openPaint(view, job)) return status;
  RDWindowContext& window = *view.windowContext;
  const bool dynamic = view.paintMode & paint::Dynamic;
  if (dynamic && isLastPaint(view)) {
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
  if (choosePainted(view, window.paintRect)) {
    beginFrame(view, window, dynamic ? picture::Frame : picture::Full, window.paintRect);
    status = paintElements(view, window, job.progress);
  } else {
    view.frameOpen = false;  // nothing to end
  }
  status = closePaint(view, status);
  if (dynamic && settings().timing) dynamics.milliseconds += dynamics.watch.elapsedMs();
  return status;
}

int32_t paintElements(RDView& view, RDWindowContext& window, Progress* progress) {
  int32_t status = 0;
  const bool goesOn = (view.paintMode & (paint::MainQueue | paint::Restart | paint::WhiteOut)) == paint::MainQueue;
  DamageRecord drawn;  // by a paint that goes on
  const auto paintOne = [&](RDView* viewlet) {
    RDView& place = viewlet ? *viewlet : view;
    if (!place.renderState.needsPaint) return;
    place.renderState.needsPaint = false;
    if (status) {
      place.renderState.owesBackground |= !goesOn || reaches(drawn, place);
      return;
    }
    const bool owed = !isLastPaint(view) && std::exchange(place.renderState.owesBackground, false);
    // New elements of what lies behind a viewlet were drawn over it, or a paint was stopped before it came to it.
    const bool anew =
        goesOn && viewlet &&
        (owed || reaches(drawn, *viewlet) || (window.damage.accumulate && reaches(window.damage, *viewlet)));
    if (anew) restartLists(*viewlet);
    if (view.currentViewlet != viewlet) {
      const int32_t switched = switchFrameViewlet(view, viewlet, anew);
      if (switched && switched != 117) {
        status = switched;
        return;
      }
    }
    if (!place.frameOpen) return;
    DamageRecord*& record = place.drawContext.damageRecord;
    if (goesOn && !record) record = &drawn;
    status = paintOneView(place, window, progress);
    // Later it would be drawn over what covers it, or without the depths of this frame; and clones have one list.
    const bool lastChance = isCoveredLater(place) || (viewlet && place.renderState.collapseDepth) || sharesLists(place);
    if (status == 0 && place.drawContext.deferredPending && lastChance) status = paintDeferredPasses(place, true);
    if (record == &drawn) record = nullptr;
  };
  const auto paintViewlets = [&](bool first) {
    forEachViewlet(view, [&](RDView& viewlet) {
      if (isBehindParent(viewlet) == first) paintOne(&viewlet);
    });
  };
  paintViewlets(true);
  paintOne(nullptr);
  paintViewlets(false);
  return status;
}

int32_t paintOneView(RDView& view, RDWindowContext& window, Progress* progress) {
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  DisplayList& list = *view.currentList;
  state.lightShare = 1.0f;
  const EntryModes modes(view, list.captureCache != nullptr);
  if (showsShadows(view) && context.glib && context.glib->castsShadows()) {
    const bool painted = list.paintCursor && !(view.paintMode & (paint::NoPresent | paint::FromHead));
    return painted ? 0 : paintWithShadows(view, window, progress);
  }
  if (state.view2d && (list.sortedSlot[list.currentSlot] || state.listAttributes & ListBit::WithoutDepth)) {
    context.passKind = PassKind::Overlay;
    context.sortDeferred = false;
    if (state.listAttributes & ListBit::WithoutDepth) setDepthState(context, true, false);
  }
  // After a stop, what was left for later passes waits for the paint that goes on.
  int32_t status = traverseElements(&view, &window, progress);
  constexpr uint32_t withLaterPasses =
      paint::Overlay | paint::FromHead | paint::Dynamic | paint::Plot | paint::NoPresent;
  if (status == 0 && (state.phongDisplay || view.paintMode & withLaterPasses)) {
    status = paintDeferredPasses(view, true);
  } else if (view.paintMode & paint::Export) {
    releasePaintState(view, false);
  }
  return status;
}

void restoreViewport(RDView& view) {
  if (!(view.paintMode & paint::Metered)) return;
  view.renderState.viewport = view.renderState.savedViewport;
  view.renderState.updatePixelScales();
  savePlanes(view.renderState);
}

int32_t closePaint(RDView& view, int32_t status) {
  RDWindowContext& window = *view.windowContext;
  RDView* const last = view.currentViewlet ? view.currentViewlet : &view;
  const int32_t ended = endFrame(*last);
  if (last != &view) {
    endOverlay(*last);
    last->paintMode = 0;
    view.currentViewlet = nullptr;
  }
  if (window.metering) {
    updateLuminance(view.renderState, window);
    window.metering = 0;
  }
  if (view.paintMode & paint::Metered) {
    restoreViewport(view);
    layoutViewlets(view);
  }

  int32_t presented = 0;
  if (window.presentTo && !(view.paintMode & paint::NoPresent)) {
    Rect area = window.paintRect;
    if (view.paintMode & paint::Plot)
      area = {0, 0, window.width, window.height};
    else if (window.damage.accumulate && !window.damage.frozen)
      area = damagedRect(view).value_or(area);
    presented = presentFrame(view, window.frameKind, window.presentTo, area.x, area.y, area.w, area.h);
  }
  settle();  // what no window shows
  window.endFrame();
  if (view.drawContext.glib) view.drawContext.glib->resetDrawCounters();
  trimImageTileCache();
  return status ? status : presented ? presented : ended;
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
  if (!isLive(view)) return 14;
  // What has to begin anew after a stop gets more time than it had, or it would never come to its end.
  RDRenderState& state = view->renderState;
  if (!restart && state.owesRestart)
    milliseconds = std::max(milliseconds, 2 * std::min(state.stoppedAfter, 1 << 20) + 1);
  state.stoppedAfter = milliseconds;
  Progress progress = stopAfter(milliseconds);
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
  // All that was painted goes, and counts as unpainted from then on.
  rd_bookmark(view, 1, 0);
  const int32_t status = paintNow(view, paint::WhiteOut | paint::MainQueue, {flags});
  rd_bookmark(view, 1, 0);
  return status;
}
