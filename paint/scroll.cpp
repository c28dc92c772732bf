// Scrolling: what a moved view still shows is moved in the frame, and only the new strips are painted.

#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "draw/projection.h"
#include "draw/rdglib.h"
#include "frame/pixels.h"
#include "frame/present.h"
#include "frame/window_context.h"
#include "paint/paint.h"
#include "paint/progress.h"
#include "platform/os.h"
#include "view/kept.h"

namespace {

// Shift along an axis of the viewport: the moved block's source and target, and the strip that comes into view.
struct Shift {
  int32_t pixels;   // whole ones
  float remainder;  // of the view's shift, in its direction
  int32_t from, to, extent, strip;
};

// `toStart` says that the picture moves toward the start of the axis.
Shift shiftAlong(float shift, int32_t start, int32_t extent, bool toStart) {
  const int32_t n = toPixel(std::fabs(shift) + 0.5f);
  const auto whole = std::copysign(float(n), shift);
  Shift s{n, whole - shift, start, start, extent - n, start};
  (toStart ? s.from : s.to) += n;
  if (toStart) s.strip = start + extent - n;
  return s;
}

// Adds the pixels of the moved picture next to a strip: they were the window's last ones, where lines end too early, or
// asked faces that were not there.
void addSeam(int32_t& from, int32_t& count, int32_t seam, int32_t start, int32_t extent) {
  const int32_t end = std::min(from + count + seam, start + extent);
  from = std::max(from - seam, start);
  count = end - from;
}

int32_t paintStrip(RDView& view, uint32_t mode, uint32_t flags, const Rect& strip, int32_t margin, Progress* progress) {
  // Its lines ask the faces around it, which lie under lines in the moved picture.
  const Restore part(view.windowContext->shown.begun, strip);
  const Rect around = mode & paint::MainQueue ? withMargin(view, strip, margin) : strip;
  const double origin[] = {double(around.x), double(around.y)}, size[] = {double(around.w), double(around.h)};
  return paintView(view, mode, {flags, origin, size, progress});
}

// Paints both strips in one go, with all that lies beside them: the saved copy of the moved picture puts that back.
int32_t paintAtOnce(RDView& view, uint32_t mode, uint32_t flags, const Rect& columns, const Rect& rows,
                    Progress* progress) {
  const Rect all{rows.x, columns.y, rows.w, columns.h};
  const int32_t status = paintStrip(view, mode, flags, all, 0, progress);
  const int32_t x = columns.x > all.x ? all.x : all.x + columns.w, y = rows.y > all.y ? all.y : all.y + rows.h;
  scrollPixels(view, picture::Saved, x, y, picture::Full, x, y, all.w - columns.w, all.h - rows.h);
  return status;
}

int32_t scrollView(RDView& view, uint32_t from, uint32_t flags, Progress* progress) {
  RDRenderState& state = view.renderState;
  RDWindowContext& window = *view.windowContext;
  ShownPicture& shown = window.shown;
  const int64_t start = counter();
  if ((from != picture::Saved && from != picture::Full) || !(flags & state.frameFlags & picture::Full)) return 12;
  window.stop = false;
  const Rect viewport = window.inBuffers(state.viewport);  // what is seen of it
  const Shift x = shiftAlong(state.scrollShift[0], viewport.x, viewport.w, state.scrollShift[0] >= 0);
  const Shift y = shiftAlong(state.scrollShift[1], viewport.y, viewport.h, state.scrollShift[1] < 0);
  if (x.pixels == 0 && y.pixels == 0) return state.shiftByPixels(x.remainder, y.remainder), 116;
  bool owes = rd_needsPaint(&view) || !view.currentList->shownIn(view).whole.begun;
  forEachPlace(
      view, [&](RDView& place) { owes = owes || hasLaterPasses(place) || place.currentList->shownIn(place).altered; });
  // Nothing of the picture remains, or it does not move along the window's axes, or its grid stays, or it is not whole,
  // or shows what is elsewhere now, or the host has saved none.
  if (x.extent <= 0 || y.extent <= 0 || state.plotRotated || state.gridFlags & 0x100 || owes ||
      !scrollPixels(view, from, x.from, y.from, picture::Full, x.to, y.to, x.extent, y.extent))
    return paintView(view, paint::Restart | paint::MainQueue | paint::FromHead,
                     {flags | picture::Full, nullptr, nullptr, progress});
  shown.hasMoved = true;
  state.shiftByPixels(x.remainder, y.remainder);

  const AtExit noted([&, damage = std::exchange(window.damage, {})] {
    window.damage = damage;
    window.damage.note(viewport);
  });
  constexpr uint32_t mode = paint::NoPresent | paint::MainQueue | paint::Restart | paint::Part;
  int32_t status = 0;
  Rect columns = {x.strip, viewport.y, x.pixels, viewport.h}, rows = {viewport.x, y.strip, viewport.w, y.pixels};
  const int32_t margin = marginOf(view, viewport), seam = std::max(1, margin);
  addSeam(columns.x, columns.w, seam, viewport.x, viewport.w);
  addSeam(rows.y, rows.h, seam, viewport.y, viewport.h);
  const bool aslant = x.pixels > 0 && y.pixels > 0;
  const bool atOnce = aslant && from == picture::Full && shown.stripsAreSlow();
  if (atOnce)
    status = paintAtOnce(view, mode, flags, columns, rows, progress);
  else if (x.pixels > 0)
    status = paintStrip(view, mode, flags, columns, margin, progress);
  if (!atOnce && y.pixels > 0 && (status == 0 || status >= 100)) {
    // After a stop the second strip only gets its background.
    const bool stopped = status != 0;
    if (stopped) rows.y = y.strip, rows.h = y.pixels;
    const int32_t second =
        paintStrip(view, stopped ? mode & ~paint::MainQueue : mode, flags, rows, margin, stopped ? nullptr : progress);
    if (!status) status = second;
  }
  if (status) shown.stale.add(withMargin(view, columns, margin)), shown.stale.add(withMargin(view, rows, margin));

  int32_t presented = 0;
  if (const uint32_t to = flags & ~picture::Full) {
    window.frameKind = picture::Full;
    presented = presentFrame(view, picture::Full, to, viewport.x, viewport.y, viewport.w, viewport.h, Presented::Moved);
    window.frameKind = 0;
  }
  window.endFrame();
  if (view.drawContext.glib) view.drawContext.glib->resetDrawCounters();
  if (atOnce)
    shown.scrollTook -= shown.scrollTook / 16;  // strips get another try when the model around may be another
  else if (aslant && !status)
    shown.scrollTook = counter() - start;
  return status ? status : presented;
}

int32_t runScroll(RDView* view, uint32_t from, uint32_t flags, Progress* progress) {
  return runPaint(view, [&](RDView& v) { return scrollView(v, from, flags, progress); });
}

// Moves the frame and shows it.
int32_t scrollShown(RDView* view, Progress* progress) {
  return runScroll(view, picture::Full, picture::Full | picture::Window, progress);
}

}  // namespace

int32_t rd_scroll(RDView* view) { return scrollShown(view, nullptr); }

int32_t rd_scrollCB(RDView* view, RDProgressCallback callback) {
  Progress progress = askHost(callback);
  return scrollShown(view, &progress);
}

int32_t rd_timedScroll(RDView* view, int32_t milliseconds) {
  Progress progress = stopAfter(milliseconds);
  return scrollShown(view, &progress);
}

int32_t rd_scrollFrame(RDView* view, uint32_t from, uint32_t flags) { return runScroll(view, from, flags, nullptr); }
