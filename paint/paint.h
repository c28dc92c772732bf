// Paints of a view: one frame, its deferred passes, and what the paint entries share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "base/function_ref.h"
#include "base/restore.h"
#include "draw/covered_picture.h"
#include "frame/window_context.h"
#include "paint/walk.h"
#include "rendara/view.h"
#include "view/view.h"

class DisplayContext;
struct DamageRecord;
struct LightRecord;
struct RDWindowContext;

// While it lives, every entry is drawn in the view mode that it was made in; then the view's own comes back.
class EntryModes {
 public:
  EntryModes(const Paint& paint, bool on);
  ~EntryModes();
  EntryModes(const EntryModes&) = delete;
  EntryModes& operator=(const EntryModes&) = delete;

 private:
  RDView& view_;
  const uint32_t asked_;
  bool on_;
  uint8_t own_ = 0;
};

// The part of the viewport that a host asks for: an origin and a size of two doubles, both may be missing.
Rect requestRect(const RDRenderState& state, const double* origin, const double* size);

// One frame: the first that a paint has of a view, in what the window's frame may paint.
void beginFrame(const Paint& paint);
// Returns 0, or 12 when the window's buffers were lost.
int32_t endFrame(const Paint& paint);
// Draws the element that frames a viewlet into its parent's view; returns the number of geometries.
int32_t drawViewletFrame(RDView& view, const RDView& viewlet);
// Binds a plot for a tile: 0, 115 outside the view box, or the status of the binding.
int32_t beginPlotPaint(const Paint& paint, uint32_t flags, const double* origin, const double* size);
// What the window's frame may paint. On a plot the buffers show a tile.
void setPaintRect(RDWindowContext& window, const Rect& area, const Rect& tile = {});
// The pixels around a part of a picture that are painted with it: its lines ask the faces there whether they are seen,
// and what is softened asks its neighbours.
int32_t marginOf(RDView& view);
// What of the window's clip rectangle belongs to a view or viewlet: the limit for what fills or clears the whole of it.
Rect ownArea(const RDView& view, const RDWindowContext& window);
// The region that elements drew in: its start in a frame, and the pixels of the window that it covers, if any.
void startDamage(RDView& view, RDWindowContext& window, const Rect& area);
std::optional<Rect> damagedRect(const RDView& view);
Rect pixelsOf(const DamageRecord& region, const RDRenderState& state);

// Clips that are marked in the stencil.
void leaveClips(RDView& view);
// Limits drawing to the pixels of the display context's clip, for clips with very many planes.
bool setRasterClip(RDRenderState& state, bool on);
// On a turned plot the view's box is no rectangle of pixels: a frame keeps to it by marks.
void keepToTurnedBox(RDView& view, bool on);
// In vector output: makes what is drawn one clip path of the host. Returns the states that it pushed.
uint32_t drawAsClipPath(RDView& view, FunctionRef<void()> draw);
// Takes back the clip paths that vector output sent to the host.
void popClipStates(const RDRenderState& state, uint32_t& depth);
// A quad over the whole view at its far end.
void drawFarQuad(RDDrawContext& context, DisplayContext* clip);

// Binds the view to its window's back end and opens the window's frame. 0 or a status; then no frame is open.
int32_t bindFrame(const Paint& paint, uint32_t flags);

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
  // Also when memory runs out no frame stays open.
  const AtExit end([=] {
    if (view->windowContext) view->windowContext->endFrame();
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
// What the window owes its host (progress.cpp): nothing of the view and its viewlets counts as painted; the same, over
// a background that stays; or a part of the window begins anew.
void beginAnew(RDView& view);
void beginBlank(RDView& view);
void beginPart(RDView& view);
// Paints all that is owed, in the part of the window that is asked for.
int32_t paintOn(RDView& view, const PaintJob& job);
// Paints a part of the window anew.
int32_t paintPart(RDView& view, const PaintJob& job, const Rect& area);
// The elements of the view and its viewlets, as far as they need paint, in the open frame.
int32_t paintElements(const Paint& paint);
// The elements of one of them.
int32_t paintOneView(const Paint& paint);
// Some lists of 2-D views show what comes later over what came before.
void keepListOrder(RDView& view);
// Ends what openPaint or beginPlotPaint began: the frame of the view or its current viewlet, a luminance request, the
// present and the window's frame.
int32_t closePaint(const Paint& paint, int32_t status);
// Takes back the smaller viewport of a metered paint.
void restoreViewport(const Paint& paint);
// Logs the time that dynamic frames took, once they are over.
void reportViewDynamics();

// Logs the time of the step-wise paints once as many were made as RD_STOPWATCH says.
void reportStopwatch();

// Vector output.
int32_t exportPaint(RDView& view);
// Paints what of an entry is no path, and hands it to the host tile by tile. `draw` draws it into each of them. Lines
// that wait for the faces before them may wait on, or come before the pictures. With `seenPart` no more is sent.
void paintPictures(RDView& view, DisplayEntry& entry, bool linesWait, const CoveredPicture* seenPart,
                   FunctionRef<void()> draw);
// While it lives, a view in vector output has the pixels that its pictures get.
class PictureScale {
 public:
  explicit PictureScale(RDView& view);
  ~PictureScale();
  PictureScale(const PictureScale&) = delete;
  PictureScale& operator=(const PictureScale&) = delete;

 private:
  RDRenderState& state_;
  const Rect viewport_;
};
// The view as a PDF file in the temporary folder.
int32_t writeTestPdf(RDView& view);

// A 512 x 512 image of balls; returns its texture id.
uint32_t makeTestBackdrop();
void installTestBackdrop(RDView& view);

void setUpLights(const Paint& paint);
void drawBackdrop(RDView& view);
void drawGrid(RDView& view, const float* colour);

// Runs the steps that paint what shows through, with all lights or with each in turn.
using LightSteps = FunctionRef<int32_t(FunctionRef<int32_t()>)>;
int32_t paintDeferredPasses(
    const Paint& paint, bool resetScratch, LightSteps light = [](FunctionRef<int32_t()> steps) { return steps(); });

// The lights of a frame, the ambient one first.
LightRecord* lightsFor(const RDView& view);
// Whether the view shows shadows of its lights. Then a picture comes out whole or not at all: what is added later may
// darken any part of it.
bool showsShadows(const RDView& view);
// The picture of a view cannot go on after a stop, or lacks what was added meanwhile: the next paint begins anew.
void startOver(const Paint& paint, bool stopped);
// The elements of a view that shows shadows.
int32_t paintWithShadows(const Paint& paint);
