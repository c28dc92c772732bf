#include "kelvor/late_draws.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kelvor/batch.h"

namespace kelvor {

size_t LateDraws::endOf(const Run& run) const { return std::min(run.end, items_[run.items]->items.count); }

void LateDraws::endRun() {
  if (!runs_.empty()) runs_.back().end = endOf(runs_.back());
}

void LateDraws::begin(const PaintingOrder::Place& place, const ClipRect& reach, const ClipAreas::Area& area) {
  number_ = order_.next(place), hasFlatParts_ = place.hasFlatParts();
  beginRun(number_, reach, area);
}

void LateDraws::beginRun(float number, const ClipRect& reach, const ClipAreas::Area& area) {
  const size_t now = items_.size() - 1;
  if (!runs_.empty()) {
    Run& last = runs_.back();
    if (last.end == open && last.items == now && last.area == area && last.number == number) {
      last.reach = around(last.reach, reach);
      return;
    }
  }
  endRun();
  runs_.push_back({now, taking().items.count, open, number, reach, area});
}

bool LateDraws::goOn(std::shared_ptr<DrawnItems> items) {
  constexpr size_t most = 64;
  if (!items || items_.size() == most) return false;
  endRun();
  items_.push_back(std::move(items));
  if (runs_.empty()) return true;
  Run next = runs_.back();
  next.items = items_.size() - 1, next.from = 0, next.end = open;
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

size_t LateDraws::count() const {
  size_t all = 0;
  for (const Run& run : runs_) all += endOf(run) - run.from;
  return all;
}

float LateDraws::work() const {
  float all = 0;
  for (const Run& run : runs_)
    if (const DrawnItems& of = *items_[run.items]; of.items.count)
      all += of.work * float(endOf(run) - run.from) / float(of.items.count);
  return all;
}

LateDraws LateDraws::takeFarthest(size_t most) {
  keepMasks();  // while they follow each other
  sort();
  LateDraws taken;
  taken.items_ = items_, taken.refersToTextures = refersToTextures, taken.refersToMasks = refersToMasks;
  auto run = runs_.begin();
  for (; run != runs_.end() && run->end - run->from <= most; ++run) most -= run->end - run->from;
  taken.runs_.assign(runs_.begin(), run);
  if (run != runs_.end()) {
    const ItemList& items = items_[run->items]->items;
    size_t end = run->from + most;
    while (end < run->end && items[end].kind == ItemKind::Piece) ++end;  // those of a line stay together
    taken.runs_.push_back(*run);
    taken.runs_.back().end = run->from = end;
  }
  runs_.erase(runs_.begin(), run);
  return taken;
}

void LateDraws::keepMasks() {
  if (!std::exchange(refersToMasks, false)) return;
  for (const Run& run : runs_) {
    DrawnItems& from = *items_[run.items];
    for (size_t i = std::max(run.from, from.withOwnMasks), end = endOf(run); i < end; ++i) {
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
  refersToTextures = refersToMasks = false, depths = nullptr;
}

void LateDraws::useTarget(const RasterTarget& target) {
  for (const auto& items : items_)
    for (Draw& draw : items->draws) draw.state.target = target;
}

}  // namespace kelvor
