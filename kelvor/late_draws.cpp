#include "kelvor/late_draws.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "kelvor/batch.h"

namespace kelvor {

std::pmr::set<float>::const_iterator LateDraws::planeAt(float depth) const {
  constexpr float same = 0x1p-20f;  // so far depths in a plane differ by rounding
  const auto at = planes_.lower_bound(depth - same);
  return at != planes_.end() && *at <= depth + same ? at : planes_.end();
}

void LateDraws::endRun() {
  if (!runs_.empty()) runs_.back().end = items_[runs_.back().items]->items.count;
}

void LateDraws::begin(Place place, const ClipAreas::Area& area) {
  if (!std::isfinite(place.depth)) place = {0, false};
  if (place.isFlat) {
    const auto known = planeAt(place.depth);
    place.depth = known == planes_.end() ? *planes_.insert(place.depth).first : *known;
  }
  const size_t now = items_.size() - 1;
  if (!runs_.empty()) {
    const Run& last = runs_.back();
    const bool isBeside = last.place.depth == place.depth || (!place.isFlat && runs_.size() >= crowd);
    if (last.items == now && last.place.isFlat == place.isFlat && isBeside && last.area == area) return;
  }
  endRun();
  runs_.push_back({now, items().items.count, 0, place, area});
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

// What slopes may lie before and behind the same faces, and comes after them.
void LateDraws::sort() {
  endRun();
  const bool isCrowd = runs_.size() >= crowd;
  const auto rankOf = [=](const Run& run) {
    const auto [depth, isFlat] = run.place;
    return std::tuple(!isFlat, isFlat || !isCrowd ? depth : 0, run.items, run.from);
  };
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
