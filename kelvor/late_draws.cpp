#include "kelvor/late_draws.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

#include "kelvor/batch.h"

namespace kelvor {

std::vector<LateDraws::Plane>::const_iterator LateDraws::find(float depth) const {
  constexpr float same = 0x1p-20f;  // so far depths in a plane differ by rounding
  if (std::isnan(depth)) return planes_.end();
  const auto at = std::ranges::lower_bound(planes_, depth - same, {}, &Plane::depth);
  return at != planes_.end() && at->depth <= depth + same ? at : planes_.end();
}

void LateDraws::addItems() { items_.push_back(std::make_shared<DrawnItems>(Batch::itemBytes)); }

bool LateDraws::begin(Place place, bool isFaces) try {
  // Lines that slope may lie before and behind the same faces, and come after them.
  float depth = place.depth;
  if (std::isnan(place.plane)) {
    depth = std::max(depth, nearestFaces_);
  } else if (const auto known = find(place.plane); known == planes_.end()) {
    planes_.insert(std::ranges::lower_bound(planes_, place.plane, {}, &Plane::depth), {place.plane, depth});
  } else {
    Plane& plane = planes_[size_t(known - planes_.begin())];
    depth = plane.nearest = std::max(depth, plane.nearest);
  }
  if (isFaces) nearestFaces_ = std::max(nearestFaces_, depth);
  if (items_.empty()) addItems();
  const size_t last = items_.size() - 1;
  if (runs_.empty() || runs_.back().items != last || runs_.back().depth != depth)
    runs_.push_back({last, items().items.count, depth});
  return true;
} catch (const std::bad_alloc&) { return false; }

bool LateDraws::grow() {
  constexpr size_t most = 64;
  if (items_.size() == most) return false;
  addItems();
  runs_.push_back({items_.size() - 1, 0, runs_.back().depth});
  return true;
}

void LateDraws::addTo(Batch& batch) const {
  std::vector<std::pair<float, Batch::Run>> parts;
  for (size_t i = 0; i < runs_.size(); ++i) {
    const auto& [items, from, depth] = runs_[i];
    const DrawnItems& of = *items_[items];
    const bool isLast = i + 1 == runs_.size() || runs_[i + 1].items != items;
    parts.push_back({depth, {nullptr, from, isLast ? of.items.count : runs_[i + 1].from, &of}});
  }
  const auto depthOf = [](const auto& part) { return part.first; };
  if (!std::ranges::is_sorted(parts, {}, depthOf)) std::ranges::stable_sort(parts, {}, depthOf);
  batch.closeRun();
  batch.guests.insert(batch.guests.end(), items_.begin(), items_.end());
  for (const auto& [depth, run] : parts) batch.runs.push_back(run);
  for (const auto& items : items_) batch.work += items->work;
}

void LateDraws::useTarget(const RasterTarget& target) {
  for (const auto& items : items_)
    for (Draw& draw : items->draws) draw.state.target = target;
}

}  // namespace kelvor
