// One call of the host becomes one frame of a view with its viewlets: what all kinds of paints share.
#pragma once

#include <cstdint>

#include "base/restore.h"
#include "frame/window_context.h"
#include "paint/frame.h"
#include "paint/walk.h"
#include "rendara/view.h"
#include "view/view.h"

// The part of the viewport that a host asks for: an origin and a size of two doubles, both may be missing.
Rect requestRect(const RDRenderState& state, const double* origin, const double* size);

// For paints that ask the host every half second whether they go on, and for those that stop after a time.
Progress askHost(RDProgressCallback callback);
Progress stopAfter(double milliseconds);
// The mode of a paint that goes on, or starts anew as `restart` says. One number stands for the test backdrop.
uint32_t restartMode(RDView* view, int32_t restart);
// Runs paint(view) for a call of the host. 14 for a view without a window, 12 in a callback of the view's own paint.
template <class F>
int32_t runPaint(RDView* view, F paint) {
  if (!isLive(view) || !view->windowContext) return 14;
  if (ViewInUse::of(view)) return 12;
  closeOpenFrame(*view);
  const ViewInUse inUse(view);
  // Also when memory runs out or a callback throws no frame stays open.
  const AtExit end([=] {
    if (!view->windowContext) return;
    if (view->windowContext->frameKind) breakOffFrame(*view);
    view->windowContext->endFrame();
  });
  return paint(*view);
}

// What a host asks of a paint.
struct PaintJob {
  uint32_t flags = 0;
  const double* origin = nullptr;
  const double* size = nullptr;
  Progress* progress = nullptr;
};
// What whole and step-wise paints begin with: the rectangle, a restart, the binding. It may change what is asked. A
// failure leaves no frame open.
int32_t openPaint(Paint& paint, const PaintJob& job);
// One frame of a view and its viewlets, presented. Only while it lasts the view knows what was asked.
int32_t paintView(RDView& view, uint32_t asked, const PaintJob& job);
// Painted before its parent, which then draws over it.
inline bool isBehindParent(const RDView& viewlet) { return viewlet.renderState.listAttributes & ListBit::BeforeParent; }
// Calls f for a view and its viewlets, in the order of painting.
template <class F>
void forEachPlace(RDView& view, F f) {
  const auto visitViewlets = [&](bool behind) {
    forEachViewlet(view, [&](RDView& viewlet) {
      if (isBehindParent(viewlet) == behind) f(viewlet);
    });
  };
  visitViewlets(true);
  f(view);
  visitViewlets(false);
}
// The elements of the view and its viewlets, as far as they need paint, in the open frame.
int32_t paintElements(const Paint& paint);
// The elements of one of them.
int32_t paintOneView(const Paint& paint);
// How the current list of a view is painted.
ListOrder orderOf(const RDView& view);
// Some lists of 2-D views show what comes later over what came before.
void keepListOrder(RDView& view);
// Ends what openPaint or beginPlotPaint began: the frame of the view or its current viewlet, a luminance request, the
// present and the window's frame.
int32_t closePaint(const Paint& paint, int32_t status);
// Logs the time that dynamic frames took, once they are over.
void reportViewDynamics();

// Logs the time of the step-wise paints once as many were made as RD_STOPWATCH says.
void reportStopwatch();
