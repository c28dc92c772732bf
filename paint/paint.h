// Paints of a view: one frame, its deferred passes, and what the paint entries share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "rendara/view.h"
#include "view/view.h"
#include "paint/walk.h"

class DisplayContext;
struct RDWindowContext;

// Holds a view during a call that asks the host back. What a callback deletes meanwhile goes when the last such call on
// the view returns, so declare it first.
class ViewInUse {
 public:
  explicit ViewInUse(RDView* view);
  ~ViewInUse();
  ViewInUse(const ViewInUse&) = delete;
  ViewInUse& operator=(const ViewInUse&) = delete;

  // Whether such a call runs on the view, its parent or one of its viewlets.
  static bool of(const RDView* view);

 private:
  RDView* view_;
  ViewInUse* outer_;
};

// Moves a view to the end of a parent's viewlets, or back to the top-level views.
void attachTo(RDView& view, RDView* parent);
// Unlinks a view that draws nothing any more and deletes it.
void destroyView(RDView* view);
// Calls f(viewlet) in the order of the chain; f may unlink or delete the viewlet.
template <class F>
void forEachViewlet(const RDView& view, F f) {
  for (RDView *viewlet = view.firstViewlet, *next; viewlet; viewlet = next) {
    next = viewlet->nextSibling;
    f(*viewlet);
  }
}

// Applies a setting to a view, and to its viewlets when they are all meant.
template <class F>
void setInAll(RDView& view, int32_t allViewlets, F set) {
  set(view.renderState);
  if (allViewlets && view.windowContext) forEachViewlet(view, [&](RDView& viewlet) { set(viewlet.renderState); });
}

// Ends the frame or capture that a step-wise paint left open.
void closeOpenFrame(RDView& view);

// Binding and viewlets.
void setBackground(RDRenderState& state, const float* colour);
void resetViewLists(RDView& view);
// The full view's planes, for restoreViewBounds.
inline void savePlanes(RDRenderState& state) {
  std::copy_n(state.planes, 6, state.savedPlanes);
  state.sidePlaneRect = state.viewport;
}
inline void forgetModes(RDRenderState& state) {
  state.modes.clear();
  state.mode = 0;
  state.modePass = false;
}
// While it lives, every entry is drawn in the view mode that it was made in; then the view's own comes back.
class EntryModes {
 public:
  EntryModes(RDView& view, bool on);
  ~EntryModes();
  EntryModes(const EntryModes&) = delete;
  EntryModes& operator=(const EntryModes&) = delete;

 private:
  RDView& view_;
  bool on_;
  uint8_t own_ = 0;
};
// Places all viewlets in the window. 16 when one of them lies behind the eye; it keeps its place.
int32_t layoutViewlets(RDView& view);
// In a capture: what is drawn from now on belongs to a viewlet, or to the view.
void switchImmediateViewlet(RDView& view, RDView* viewlet);

// Pixels and sizes in pixels lie within this, so that a few of them can be added up.
constexpr int32_t farPixel = 1 << 29;
// A number of the host as a pixel: cut toward zero and held in range; NaN is 0.
inline int32_t toPixel(double value) {
  return value > -farPixel ? int32_t(std::min<double>(value, farPixel)) : value <= -farPixel ? -farPixel : 0;
}
// The part of the viewport that a host asks for: an origin and a size of two doubles, both may be missing.
Rect requestRect(const RDRenderState& state, const double* origin, const double* size);

// One frame. The flags are pictures: what the next view definition is told of this frame.
void beginFrame(RDView& view, RDWindowContext& window, uint32_t flags, const Rect& area);
void beginPlotFrame(RDView& view, RDWindowContext& window, const Rect& area);
// Returns 0, or 12 when the window's buffers were lost.
int32_t endFrame(RDView& view);
// Ends the frame of the current viewlet or the view, and begins that of a viewlet (null: the view) on the same window.
// 117: nothing of it can be seen.
int32_t switchFrameViewlet(RDView& view, RDView* viewlet, bool restart);
// Draws the element that frames a viewlet into its parent's view; returns the number of geometries.
int32_t drawViewletFrame(RDView& view, const RDView& viewlet);
// Binds a plot for a tile: 0, 115 outside the view box, or the status of the binding. A failure sets BeginFailed.
int32_t beginPlotPaint(RDView& view, uint32_t flags, const double* origin, const double* size);
// What the window's frame may paint. On a plot its top left corner is that of the buffers.
void setPaintRect(RDWindowContext& window, const Rect& area);
// Narrows it; the buffers stay in their place.
void updatePaintRect(RDWindowContext& window, const Rect& area);
// What of the window's clip rectangle belongs to a view or viewlet: the limit for what fills or clears the whole of it.
Rect ownArea(const RDView& view, const RDWindowContext& window);
// The region that elements drew in: its start in a frame, and the pixels of the window that it covers, if any.
void startDamage(RDView& view, RDWindowContext& window, const Rect& area);
std::optional<Rect> damagedRect(const RDView& view);
// What of an area of the window lies in the view's box, which may be turned on a plot.
Rect clipToBox(const RDRenderState& state, const Rect& area);
// The box around a rectangle that one of the matrices of a turned plot turns around the viewport's middle.
Rect boxOfTurned(const RDRenderState& state, const float (&matrix)[4], const Rect& r);

// Clips that are marked in the stencil.
void leaveClips(RDView& view);
// Limits drawing to the pixels of the display context's clip, for clips with very many planes.
bool setRasterClip(RDRenderState& state, bool on);
// On a turned plot the view's box is no rectangle of pixels: a frame keeps to it by marks.
void keepToTurnedBox(RDView& view, bool on);
// Takes back the clip paths that vector output sent to the host.
void popClipStates(const RDRenderState& state, uint32_t& depth);
// A quad over the whole view at its far end.
void drawFarQuad(RDDrawContext& context, DisplayContext* clip);

// Binds the view to its window's back end and opens the window's frame. 0 or a status; then no frame is open.
int32_t bindFrame(RDView& view, uint32_t flags);

// For paints that ask the host every half second whether they go on, and for those that stop after a time.
Progress askHost(RDProgressCallback callback);
Progress stopAfter(double milliseconds);
// The mode of a paint that goes on, or starts anew as `restart` says. One number stands for the test backdrop.
uint32_t restartMode(RDView* view, int32_t restart);
// Runs paint(view) for a call of the host. 14 for a view without a window, 12 in a callback of the view's own paint.
template <class F>
int32_t runPaint(RDView* view, uint32_t mode, F paint) {
  if (!isLive(view) || !view->windowContext) return 14;
  if (ViewInUse::of(view)) return 12;
  closeOpenFrame(*view);
  const ViewInUse inUse(view);
  view->paintMode = mode;
  const int32_t status = paint(*view);
  view->paintMode = 0;
  return status;
}

// What a host asks of a paint.
struct PaintJob {
  uint32_t flags = 0;
  const double* origin = nullptr;
  const double* size = nullptr;
  Progress* progress = nullptr;
};
// What whole and step-wise paints begin with: the rectangle, a restart, the binding. A failure leaves no frame open.
int32_t openPaint(RDView& view, const PaintJob& job);
// One frame of a view and its viewlets, presented. The view's paint mode says what kind.
int32_t paintView(RDView& view, const PaintJob& job);
// The elements of the view and its viewlets, as far as they need paint, in the open frame.
int32_t paintElements(RDView& view, RDWindowContext& window, Progress* progress);
// The elements of one of them.
int32_t paintOneView(RDView& view, RDWindowContext& window, Progress* progress);
// Ends what openPaint or beginPlotPaint began: the frame of the view or its current viewlet, a luminance request, the
// present and the window's frame.
int32_t closePaint(RDView& view, int32_t status);
// Takes back the smaller viewport of a metered paint.
void restoreViewport(RDView& view);
// Logs the time that dynamic frames took, once they are over.
void reportViewDynamics();

// Logs the time of the step-wise paints once as many were made as RD_STOPWATCH says.
void reportStopwatch();

// Vector output.
int32_t exportPaint(RDView& view);
// The view as a PDF file in the temporary folder.
int32_t writeTestPdf(RDView& view);

// A 512 x 512 image of balls; returns its texture id.
uint32_t makeTestBackdrop();
void installTestBackdrop(RDView& view);
