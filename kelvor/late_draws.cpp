#include "kelvor/late_draws.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "kelvor/batch.h"

namespace kelvor {

float LateDraws::known(float depth) const {
  constexpr float samePlane = 0x1p-20f;  // so far its depths differ by rounding
  const auto at = std::ranges::lower_bound(levels_, depth - samePlane);
  return at != levels_.end() && *at <= depth + samePlane ? *at : NAN;
}

void LateDraws::addItems() { items_.push_back(std::make_shared<DrawnItems>(Batch::itemBytes)); }

bool LateDraws::begin(Level level, bool isFaces) try {
  if (level.isFlat) {
    const float same = known(level.depth);
    if (std::isnan(same))
      levels_.insert(std::ranges::lower_bound(levels_, level.depth), level.depth);
    else
      level.depth = same;
  }
  if (isFaces) nearestFaces_ = std::max(nearestFaces_, level.depth);
  if (items_.empty()) addItems();
  const size_t last = items_.size() - 1;
  if (runs_.empty() || runs_.back().items != last || runs_.back().level != level)
    runs_.push_back({last, items().items.count, level});
  return true;
} catch (const std::bad_alloc&) { return false; }

bool LateDraws::grow() {
  constexpr size_t most = 64;
  if (items_.size() == most) return false;
  addItems();
  runs_.push_back({items_.size() - 1, 0, runs_.back().level});
  return true;
}

void LateDraws::addTo(Batch& batch) const {
  struct Part {
    float depth;
    Batch::Run run;
  };
  // Lines that slope may lie before and behind the same faces, and come after them. Of very many nobody sees which soft
  // side lies over which.
  constexpr size_t many = 10000;
  const bool sorts = runs_.size() < many;
  std::vector<Part> parts;
  for (size_t i = 0; i < runs_.size(); ++i) {
    const auto& [items, from, level] = runs_[i];
    const DrawnItems& of = *items_[items];
    const size_t end = i + 1 < runs_.size() && runs_[i + 1].items == items ? runs_[i + 1].from : of.items.count;
    const float depth = level.isFlat ? level.depth : sorts ? std::max(level.depth, nearestFaces_) : INFINITY;
    if (!parts.empty() && parts.back().depth == depth && parts.back().run.guest == &of)
      parts.back().run.end = end;
    else
      parts.push_back({depth, {nullptr, from, end, &of}});
  }
  if (!std::ranges::is_sorted(parts, {}, &Part::depth)) std::ranges::stable_sort(parts, {}, &Part::depth);
  batch.closeRun();
  batch.guests.insert(batch.guests.end(), items_.begin(), items_.end());
  for (const Part& part : parts) batch.runs.push_back(part.run);
  for (const auto& items : items_) batch.work += items->work;
}

void LateDraws::useTarget(const RasterTarget& target) {
  for (const auto& items : items_)
    for (Draw& draw : items->draws) draw.state.target = target;
}

}  // namespace kelvor
