#include "kelvor/late_draws.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "kelvor/batch.h"

namespace kelvor {

static constexpr float same = 0x1p-20f;  // so far depths in a plane differ by rounding

float LateDraws::planeAt(float depth) const {
  if (std::isnan(depth)) return NAN;
  const auto at = planes_.lower_bound(depth - same);
  return at != planes_.end() && at->first <= depth + same ? at->first : NAN;
}

void LateDraws::endRun() {
  if (!runs_.empty()) runs_.back().end = items_[runs_.back().items]->items.count;
}

void LateDraws::begin(Place place, bool isFaces, const ClipAreas::Area& area) {
  float depth = std::isfinite(place.depth) ? place.depth : 0;
  if (!std::isnan(place.plane)) {
    const float known = planeAt(place.plane);
    if (!std::isnan(known)) place.plane = known;
    if (std::abs(depth - place.plane) <= same) depth = place.plane;
    Plane& plane = planes_.try_emplace(place.plane, depth, isFaces).first->second;
    depth = plane.nearest = std::max(depth, plane.nearest), plane.hasFaces |= isFaces;
  }
  const size_t now = items_.size() - 1;
  if (!runs_.empty()) {
    const Run& last = runs_.back();
    const bool isAlike = last.plane == place.plane || (std::isnan(last.plane) && std::isnan(place.plane));
    const bool isBeside = last.depth == depth || (runs_.size() >= crowd && !isFaces);
    if (last.items == now && isAlike && isBeside && last.isLoose == !isFaces && last.area == area) return;
  }
  endRun();
  runs_.push_back({now, items().items.count, 0, depth, place.plane, !isFaces, area});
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
  for (Run& run : runs_) {
    const auto plane = planes_.find(run.plane);
    run.isLoose &= plane == planes_.end() || !plane->second.hasFaces;
    if (run.isLoose && runs_.size() >= crowd) run.depth = 0;
  }
  const auto rankOf = [](const Run& run) { return std::tuple(run.isLoose, run.depth, run.items, run.from); };
  if (!std::ranges::is_sorted(runs_, {}, rankOf)) std::ranges::sort(runs_, {}, rankOf);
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
