#include "kelvor/late_draws.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kelvor/batch.h"

namespace kelvor {

void LateDraws::endRun() {
  if (!runs_.empty()) runs_.back().end = items_[runs_.back().items]->items.count;
}

void LateDraws::begin(const PaintingOrder::Place& place, const ClipRect& reach, const ClipAreas::Area& area) {
  number_ = order_.next(place), hasFlatParts_ = place.hasFlatParts();
  beginRun(number_, reach, area);
}

void LateDraws::beginRun(float number, const ClipRect& reach, const ClipAreas::Area& area) {
  const size_t now = items_.size() - 1;
  if (!runs_.empty()) {
    Run& last = runs_.back();
    if (last.items == now && last.area == area && last.number == number) {
      last.reach = around(last.reach, reach);
      return;
    }
  }
  endRun();
  runs_.push_back({now, taking().items.count, 0, number, reach, area});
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
  if (std::ranges::is_sorted(runs_, {}, &Run::number)) return;
  std::vector<std::pair<float, size_t>> order;
  for (size_t i = 0; i < runs_.size(); ++i) order.push_back({runs_[i].number, i});
  std::ranges::sort(order);
  std::vector<Run> sorted;
  for (const auto& [number, i] : order) sorted.push_back(std::move(runs_[i]));
  runs_ = std::move(sorted);
}

void LateDraws::keepMasks() {
  if (!std::exchange(refersToMasks, false)) return;
  endRun();
  for (const Run& run : runs_) {
    DrawnItems& from = *items_[run.items];
    for (size_t i = std::max(run.from, from.withOwnMasks); i < run.end; ++i) {
      if (from.items[i].kind != ItemKind::Masks) continue;
      std::byte* const data = from.items[i].data<std::byte>();
      for (size_t k = 0; k < from.items[i].count; ++k) {
        Mask mask;  // its pointers need their alignment
        std::memcpy(static_cast<void*>(&mask), data + k * sizeof mask, sizeof mask);
        const size_t size = Mask::pitch(mask.width) * size_t(mask.height);
        std::byte* const rows = from.store.take(size + 2 * Mask::beside);
        if (!rows) return void(refersToMasks = true);
        std::memcpy(rows + Mask::beside, mask.rows, size);
        mask.rows = reinterpret_cast<const uint8_t*>(rows + Mask::beside);
        std::memcpy(data + k * sizeof mask, &mask, sizeof mask);
      }
      from.withOwnMasks = i + 1;
    }
  }
}

void LateDraws::clear() {
  items_.clear(), runs_.clear(), order_.clear();
  refersToTextures = refersToMasks = false;
}

void LateDraws::useTarget(const RasterTarget& target) {
  for (const auto& items : items_)
    for (Draw& draw : items->draws) draw.state.target = target;
}

}  // namespace kelvor
