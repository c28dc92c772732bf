// The region of a window that elements drew in, for hosts that copy no more than that.

#include <algorithm>
#include <cmath>

#include "displaylist/ranges.h"
#include "frame/window_context.h"
#include "view/paint.h"

namespace {

// The box in the window around a rectangle of a plot that is drawn turned around the viewport's centre.
Rect turnedOnPlot(const RDRenderState& state, const Rect& r) {
  const Rect& v = state.viewport;
  const double cx = v.x + v.w / 2.0, cy = v.y + v.h / 2.0;
  const float* const m = state.plotMatrix;
  double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
  for (const int corner : {0, 1, 2, 3}) {
    const double x = r.x + (corner & 1 ? r.w : 0) - cx, y = r.y + (corner & 2 ? r.h : 0) - cy;
    const double turned[] = {cx + m[0] * x - m[2] * y, cy - m[1] * x + m[3] * y};
    for (int i = 0; i < 2; ++i) low[i] = std::min(low[i], turned[i]), high[i] = std::max(high[i], turned[i]);
  }
  const int32_t x = toPixel(std::floor(low[0])), y = toPixel(std::floor(low[1]));
  return {x, y, toPixel(std::ceil(high[0]) - x), toPixel(std::ceil(high[1]) - y)};
}

}  // namespace

// Elements grow the damaged region while they draw; a restart damages its whole area at once.
void startDamage(RDView& view, RDWindowContext& window, const Rect& area) {
  DamageRecord& damage = window.damage;
  damage.active = window.painting != 0;
  const bool growing = damage.accumulate && damage.active && !damage.frozen;
  view.drawContext.damageRecord = growing ? &damage : nullptr;
  if (!growing || !(view.paintMode & paint::Restart)) return;
  damage.grow(area);
  damage.active = damage.frozen = false;
  view.drawContext.damageRecord = nullptr;
}

void RDDrawContext::accumulateRegion(BoundingRangeRecord* range, float width) {
  const Rect& v = renderState->viewport;
  const auto left = static_cast<float>(v.x), top = static_cast<float>(v.y);
  const float x0 = std::max(range->screenRect[0] - width, left), y0 = std::max(range->screenRect[1] - width, top);
  const float x1 = std::min(range->screenRect[2] + width, left + static_cast<float>(v.w));
  const float y1 = std::min(range->screenRect[3] + width, top + static_cast<float>(v.h));
  range->regionTolerance = width;
  damageRecord->grow(x0, y0, x1, y1);
}

std::optional<Rect> damagedRect(const RDView& view) {
  const RDWindowContext* const window = view.windowContext.get();
  if (!window || !window->damage.valid) return std::nullopt;
  const DamageRecord& damage = window->damage;
  Rect area{toPixel(damage.x0), toPixel(damage.y0), 0, 0};
  area.w = toPixel(damage.x1 + 0.5) - area.x + 1;
  area.h = toPixel(damage.y1 + 0.5) - area.y + 1;
  if (view.renderState.plotRotated) area = turnedOnPlot(view.renderState, area);
  return intersection(area, window->plotFlags ? window->paintRect : view.renderState.viewport);
}

void rd_accumulateRegion(RDView* view, uint32_t on) {
  if (!isLive(view) || !view->windowContext) return;
  RDWindowContext& window = *view->windowContext;
  DamageRecord& damage = window.damage;
  if (window.frameKind) {
    // An open frame only stops or goes on growing the region.
    damage.frozen = damage.active && !on;
    view->drawContext.damageRecord = damage.accumulate && damage.active && !damage.frozen ? &damage : nullptr;
    return;
  }
  damage.accumulate = on != 0;
  damage.active = damage.frozen = false;
  if (on) damage.valid = false;
}

int32_t rd_haveRegion(RDView* view, double* origin, double* size) {
  const std::optional<Rect> region = isLive(view) ? damagedRect(*view) : std::nullopt;
  if (!region) return 0;
  if (origin) origin[0] = region->x, origin[1] = region->y;
  if (size) size[0] = region->w, size[1] = region->h;
  return 1;
}
