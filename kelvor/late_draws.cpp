#include "kelvor/late_draws.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "kelvor/batch.h"

namespace kelvor {

void LateDraws::endRun() {
  if (!runs_.empty()) runs_.back().end = items_[runs_.back().items]->items.count;
}

void LateDraws::begin(Place place, const ClipRect& reach, const ClipAreas::Area& area) {
  float depth = std::isfinite(place.depth) ? place.depth : 0;
  for (const float plane : place.planes)
    if (const float* const known = planes_.find(plane)) depth = std::max(depth, *known);
  for (const float plane : place.planes) planes_.note(plane, depth);
  const size_t now = items_.size() - 1;
  if (!runs_.empty()) {
    Run& last = runs_.back();
    if (last.items == now && last.area == area && (last.depth == depth || runs_.size() >= crowd)) {
      last.reach = around(last.reach, reach);
      return;
    }
  }
  endRun();
  runs_.push_back({now, taking().items.count, 0, depth, reach, area});
}

bool LateDraws::goOn(std::shared_ptr<DrawnItems> items) {
  constexpr size_t most = 64;
  if (!items || items_.size() == most) return false;
  endRun();
  items_.push_back(std::move(items));
  if (runs_.empty()) return true;
  Run next = runs_.back();
  next.items = items_.size() - 1, next.from = 0;
  runs_.push_back(next);
  return true;
}

void LateDraws::sort() {
  endRun();
  const auto rankOf = [](const Run& run) { return std::tuple(run.depth, run.items, run.from); };
  if (runs_.size() < crowd && !std::ranges::is_sorted(runs_, {}, rankOf)) std::ranges::sort(runs_, {}, rankOf);
}

void LateDraws::clear() {
  items_.clear(), runs_.clear(), planes_.clear();
  refers = false;
}

void LateDraws::useTarget(const RasterTarget& target) {
  for (const auto& items : items_)
    for (Draw& draw : items->draws) draw.state.target = target;
}

}  // namespace kelvor
