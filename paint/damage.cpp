// The region of a window where its picture has changed, for hosts that copy no more than that.

#include "paint/damage.h"

#include <algorithm>
#include <cmath>

#include "displaylist/ranges.h"
#include "draw/projection.h"
#include "frame/window_context.h"
#include "rendara/view.h"
#include "view/view.h"

// Elements grow the damaged region while they draw; a restart damages its whole area at once.
void startDamage(RDView& view, RDWindowContext& window, const Rect& area) {
  DamageRecord& damage = window.damage;
  damage.active = window.painting;
  const bool growing = damage.accumulate && damage.active && !damage.frozen;
  view.drawContext.damageRecord = growing ? &damage : nullptr;
  if (!growing || !view.frame.anew) return;
  damage.grow(area);
  damage.active = damage.frozen = false;
  view.drawContext.damageRecord = nullptr;
}

void accumulateRegion(RDDrawContext& context, BoundingRangeRecord* range, float width) {
  const Rect& v = context.renderState->viewport;
  const auto left = static_cast<float>(v.x), top = static_cast<float>(v.y);
  const float x0 = std::max(range->screenRect[0] - width, left), y0 = std::max(range->screenRect[1] - width, top);
  const float x1 = std::min(range->screenRect[2] + width, left + static_cast<float>(v.w));
  const float y1 = std::min(range->screenRect[3] + width, top + static_cast<float>(v.h));
  range->regionTolerance = width;
  context.damageRecord->grow(x0, y0, x1, y1);
}

Rect pixelsOf(const DamageRecord& region, const RDRenderState& state) {
  Rect area{toPixel(region.x0), toPixel(region.y0), 0, 0};
  area.w = toPixel(region.x1 + 0.5) - area.x + 1;
  area.h = toPixel(region.y1 + 0.5) - area.y + 1;
  return state.plotRotated ? boxOfTurned(state, state.plotMatrix, area) : area;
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
  const RDWindowContext* const window = isLive(view) ? view->windowContext.get() : nullptr;
  if (!window || !window->damage.valid) return 0;
  const Rect shown = !window->isPlot         ? view->renderState.viewport
                     : isEmpty(window->tile) ? window->paintRect
                                             : intersection(window->paintRect, window->tile);
  const Rect region = intersection(pixelsOf(window->damage, view->renderState), shown);
  if (origin) origin[0] = region.x, origin[1] = region.y;
  if (size) size[0] = region.w, size[1] = region.h;
  return 1;
}
