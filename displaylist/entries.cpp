#include "displaylist/entries.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>

#include "displaylist/display_list.h"
#include "draw/view_record.h"
#include "resources/symbology.h"

namespace {

// Bits of an entry for those of an assignment.
constexpr uint32_t selection(uint32_t flags) { return flags << 31 | (flags & AssignFlag::Highlighted) << 29; }
static_assert(selection(AssignFlag::Hidden) == EntryFlag::Hidden);
static_assert(selection(AssignFlag::Highlighted) == EntryFlag::Highlighted);

// Cuts the fraction off; what is not a number becomes the lowest key.
int32_t clampedKey(double key) {
  constexpr int32_t low = std::numeric_limits<int32_t>::min(), high = std::numeric_limits<int32_t>::max();
  return !(key > low) ? low : key < high ? static_cast<int32_t>(key) : high;
}

void refer(DisplayEntry& entry, ElementRecord& record) {
  entry.record = &record;
  entry.priority &= ~EntryFlag::ClipMask;
  using namespace ElementFlag;
  record.flags = (record.flags & ~(NoHiddenEdges | NoVisibleEdges)) |
                 (record.flags & (WantNoHiddenEdges | WantNoVisibleEdges)) >> 2 | Listed;
  if (entry.id != record.id) record.flags |= ListedApart;
  record.cache->listed = true;
}

constexpr double depthSteps = 16776707.0;  // from the far side of a view to the near one

// Where an entry belongs in a sorted slot: in one that lasts, however plans are looked at later.
int32_t sortKeyOf(RDView& view, const DisplayEntry& entry, bool lasts) {
  const ViewDefinition& def = view.renderState.def;
  const Vec3d origin = originOf(entry);
  if (view.renderState.view2d) {
    const double layer = origin.z + entry.clipSet->transform.translation.z + entry.clipSet->depthOffset;
    if (lasts) return clampedKey(layer);
    return clampedKey((layer - def.origin.z) * def.rows[2].z / (double(def.far) - def.near) * depthSteps);
  }
  constexpr int64_t apart = 0x7fff01;  // elements with a priority lie before and behind all others
  if (const int64_t priority = view.drawContext.depthOffset; priority != 0)
    return clampedKey(static_cast<double>(priority < 0 ? priority - apart : priority + apart));
  const Vec3d lift{0, 0, entry.record->is2d() ? entry.clipSet->depthOffset : 0};
  const double z = inView(def, *entry.clipSet, origin + lift).z;
  return clampedKey((z / (double(def.far) - def.near) + 0.5) * depthSteps);
}

// Whether an entry lies as deep as the one before it. Where views turn, keys of earlier ones tell nothing.
bool liesAsDeep(RDView& view, const DisplayEntry& before, const DisplayEntry& entry) {
  if (view.renderState.view2d) return sortKeyOf(view, entry, true) == before.sortKey;
  return entry.layer() == before.layer() && sortKeyOf(view, entry, true) == sortKeyOf(view, before, true);
}

}  // namespace

std::optional<const MatSymb*> symbologyOf(const DisplayList& list, const Pen& pen, const ElementRecord& record) {
  const MatSymb* symbology = record.matSymb;
  if (!symbology && record.symbologyKey) {
    const MatSymb* const* entry = list.currentMultiMatTable->find(record.symbologyKey);
    if (entry && !*entry) return std::nullopt;
    if (entry) symbology = *entry;
  }
  if (!symbology) symbology = pen.matSymb;
  if (symbology && symbology->flags & symb::Empty) symbology = mergeMatSymb(symbology, pen.matSymb, merge::IntoEmpty);
  if (pen.overrideMatSymb) symbology = mergeMatSymb(symbology, pen.overrideMatSymb, pen.overrideMask);
  return symbology ? symbology : &defaultMatSymb;
}

void DisplayEntry::show(ElementRecord* other) {
  record = other;
  priority &= ~EntryFlag::ClipMask;  // their change counts differ
}

void DisplayEntry::select(uint32_t assignFlags) {
  priority = (priority & ~(EntryFlag::Hidden | EntryFlag::Highlighted)) | selection(assignFlags);
}

Vec3d originOf(const DisplayEntry& entry) {
  const ElementRecord& record = *entry.record;
  const bool ownDepth = record.is2d() && entry.priority & EntryFlag::ElementDepth;
  return {record.origin.x, record.origin.y, ownDepth ? entry.depth : record.origin.z};
}

Vec3d liftedOrigin(const DisplayEntry& entry) {
  Vec3d origin = originOf(entry);
  if (entry.record->is2d()) origin.z += entry.clipSet->depthOffset;
  return origin;
}

uint32_t clipVisibility(const RDRenderState& view, DisplayEntry& entry) {
  const ElementRecord& record = *entry.record;
  const ClipSetEntry& clipSet = *entry.clipSet;
  const uint32_t kept = entry.priority & EntryFlag::ClipMask;
  const auto changes = uint16_t(clipSet.changes + record.changes);  // neither comes round: so the sum does not
  if (kept && entry.changes == changes) return kept;

  RangeRecord range = record;
  range.origin = originOf(entry);
  const uint32_t visibility = classifyRangeInClip(view, range, clipSet, *entry.matSymb);
  entry.priority &= ~EntryFlag::ClipMask;
  if (clipSet.frameMode) return visibility;  // it changes as the view turns
  entry.priority |= visibility;
  entry.changes = changes;
  return visibility;
}

void EntrySlots::clearEntries() {
  selectSlot(0);
  ids_.clear();
  dead_ = 0;
  runs_.clear();
  forgetParts();
  inEachPaint([this] {
    std::fill_n(passes_->queues, count - 1, EntryQueue());
    passes_->ids.clear();
    passes_->lastOfKey.clear();
  });
  forEachPlace([](DisplayEntry*& place) { place = nullptr; });
  for (ShownList& shown : shown_) shown.missed.clear(), shown.ranges.clear(), shown.seen.clear(), shown.pen = {};
  static_cast<EntryQueue&>(*this) = {};
  groups_.clear();
  emptyGroups_.clear();
  entries_.clear();
  temporaryEntries_.clear();
  lastOfKey_.clear();
  counts_.clear(), counted_ = nullptr;
}

void EntrySlots::selectSlot(uint32_t slot) {
  if (slot == currentSlot || slot >= count) return;
  kept(currentSlot) = *this;
  static_cast<EntryQueue&>(*this) = kept(slot);
  currentSlot = slot;
}

void EntrySlots::selectPasses(LaterPasses& passes) {
  if (&passes == passes_) return;
  const uint32_t slot = currentSlot;
  selectSlot(0);
  passes_ = &passes;
  selectSlot(slot);
}

void EntrySlots::forEachWalk(FunctionRef<void(PaintWalk&)> visit) {
  for (ShownList& shown : shown_)
    for (PaintWalk* walk : shown.walks()) visit(*walk);
}

void EntrySlots::forEachPlace(FunctionRef<void(DisplayEntry*&)> visit) {
  forEachWalk([&](PaintWalk& walk) { visit(walk.at), visit(walk.from); });
  for (ShownList& shown : shown_) visit(shown.bookmark);
}

void EntrySlots::forEachLater(FunctionRef<void(LaterPasses&)> visit) {
  visit(unshown_);
  forEachWalk([&](PaintWalk& walk) { visit(walk.later); });
}

void EntrySlots::inEachPaint(FunctionRef<void()> act) {
  LaterPasses& before = *passes_;
  forEachLater([&](LaterPasses& passes) {
    selectPasses(passes);
    act();
  });
  selectPasses(before);
}

bool EntrySlots::hasLaterPasses() {
  return !unshown_.empty() ||
         std::any_of(shown_.begin(), shown_.end(), [](const ShownList& shown) { return shown.hasLaterPasses(); });
}

ShownList* EntrySlots::knownBy(const RDView& view) {
  for (ShownList& shown : shown_)
    if (shown.view == &view) return &shown;
  return nullptr;
}

ShownList& EntrySlots::shownIn(const RDView& view) {
  if (ShownList* const known = knownBy(view)) return *known;
  std::vector<uint64_t> seen(groups_.size());  // first: what is known of a view has all groups
  ShownList& shown = shown_.emplace_back(view, &nodes_);
  shown.seen = std::move(seen);
  return shown;
}

void EntrySlots::forget(const RDView& view) {
  const auto shown = std::find_if(shown_.begin(), shown_.end(), [&](const ShownList& s) { return s.view == &view; });
  if (shown == shown_.end()) return;
  for (PaintWalk* walk : shown->walks()) {
    selectPasses(walk->later);
    letGo();
    emptyTemporarySlots();
  }
  selectPasses(unshown_);
  shown_.erase(shown);
}

bool EntrySlots::requestSortedSlot(uint32_t slot) {
  bool any = false;  // slot 0 lasts, whatever a paint has left in the others
  for (uint32_t each = 0; slot && each < count; ++each) any = any || at(each).sorted;
  if (!any && !at(slot).head) at(slot).sorted = true;
  return at(slot).sorted;
}

bool EntrySlots::requestTemporarySlot(uint32_t slot) {
  if (!at(slot).head) at(slot).temporary = true;
  return at(slot).temporary;
}

DisplayEntry* EntrySlots::take(uint32_t slot) {
  return at(slot).temporary ? temporaryEntries_.take() : entries_.take();
}

void EntrySlots::addToSlot(RDView& view, const DisplayEntry& entry, uint32_t slot) {
  const uint32_t before = currentSlot;
  selectSlot(slot);
  DisplayEntry* copy = take(slot);
  *copy = entry;
  copy->queueNext = copy->hashNext = nullptr;
  copy->record->flags |= ElementFlag::Held;
  DisplayEntry* last = copy;
  place(view, copy, last, nullptr);
  addIds(copy, last);
  selectSlot(before);
}

// Makes a run of the current slot known by its id.
void EntrySlots::addIds(DisplayEntry* first, DisplayEntry* last) {
  EntryIds& ids = idsOf(currentSlot);
  ids.find(first->id);  // brings the entries that the id has to the front: the new ones join them
  ids.insert(first, last);
}

// Puts a run into the current queue: in the place of a dead entry, by its key, or at the end.
void EntrySlots::place(RDView& view, DisplayEntry*& first, DisplayEntry*& last, DisplayEntry* placeholder) {
  if (!placeholder) return insertAfter(sorted ? sortedPlace(view, first, last) : tail, first, last);
  --dead_;
  changeGroupOf(*placeholder);
  seeNoMore(*placeholder);
  first->group = placeholder->group, first->place = placeholder->place;
  first->priority |= placeholder->priority & EntryFlag::NewKey;
  for (DisplayEntry* entry = first; entry; entry = entry->queueNext) entry->sortKey = placeholder->sortKey;
  DisplayEntry* const next = std::exchange(first->queueNext, placeholder->queueNext);
  *placeholder = *first;
  if (first == last)
    last = placeholder;
  else
    insertAfter(placeholder, next, last);
  if (tail == placeholder) tail = last;
  if (sorted) {
    DisplayEntry*& lastOfKey = keysOf(currentSlot)[placeholder->sortKey];
    if (lastOfKey == placeholder) lastOfKey = last;
  }
  entries_.giveBack(std::exchange(first, placeholder));
}

void EntrySlots::insertAfter(DisplayEntry* previous, DisplayEntry* first, DisplayEntry* last) {
  for (DisplayEntry *entry = first, *next;; previous = entry, entry = next) {
    next = entry->queueNext;
    if (currentSlot == 0) joinGroup(previous, *entry);
    entry->queueNext = std::exchange(previous ? previous->queueNext : head, entry);
    if (tail == previous) tail = entry;
    if (entry == last) return;
  }
}

// The entry that a run goes behind, null for the head: the last one with its key or the next smaller one.
DisplayEntry* EntrySlots::sortedPlace(RDView& view, DisplayEntry* first, DisplayEntry* last) {
  const int32_t key = sortKeyOf(view, *first, currentSlot == 0);
  for (DisplayEntry* entry = first;; entry = entry->queueNext) {
    entry->sortKey = key;
    if (entry == last) break;
  }
  EntryKeys& lastOfKey = keysOf(currentSlot);
  const auto next = lastOfKey.lower_bound(key);
  if (next != lastOfKey.end() && next->first == key) return std::exchange(next->second, last);
  first->priority |= EntryFlag::NewKey;
  DisplayEntry* before = next == lastOfKey.begin() ? nullptr : std::prev(next)->second;
  lastOfKey.emplace_hint(next, key, last);
  return before;
}

DisplayEntry* EntrySlots::removeAfter(DisplayEntry* previous) { return removeAfter(previous, currentSlot); }

DisplayEntry* EntrySlots::removeAfter(DisplayEntry* previous, uint32_t slot) {
  EntryQueue& queue = at(slot);
  DisplayEntry*& link = previous ? previous->queueNext : queue.head;
  DisplayEntry* entry = link;
  if (!entry) return nullptr;
  DisplayEntry* next = link = entry->queueNext;
  if (queue.tail == entry) queue.tail = previous;
  if (queue.paintCursor == entry) queue.paintCursor = previous;
  if (slot == 0)
    forEachPlace([=](DisplayEntry*& place) {
      if (place == entry) place = previous;
    });
  if (queue.sorted) {
    const bool isLast = !next || next->sortKey != entry->sortKey;
    const bool isFirst = !previous || previous->sortKey != entry->sortKey;
    if (isLast && isFirst)
      keysOf(slot).erase(entry->sortKey);
    else if (isLast)
      keysOf(slot)[entry->sortKey] = previous;
    else if (isFirst)
      next->priority |= EntryFlag::NewKey;
  }
  if (slot == 0) leaveGroup(previous, *entry);
  if (entry->record) {
    idsOf(slot).remove(entry);
    if (slot == 0) forgetOrder(entry->id);
  } else if (slot == 0) {
    --dead_;
  }
  if (queue.temporary)
    temporaryEntries_.giveBack(entry);
  else
    entries_.giveBack(entry);
  return next;
}

void EntrySlots::letGo() {
  for (uint32_t slot = 1; slot < count; ++slot)
    for (const DisplayEntry* entry = at(slot).head; entry; entry = entry->queueNext)
      if (entry->record) entry->record->flags &= uint16_t(~ElementFlag::Held);
}

void EntrySlots::emptyTemporarySlots() {
  selectSlot(0);
  passes_->ids.clear();
  for (uint32_t slot = 1; slot < count; ++slot) {
    EntryQueue& queue = at(slot);
    if (queue.temporary) {
      for (DisplayEntry* entry = queue.head; entry;)
        temporaryEntries_.giveBack(std::exchange(entry, entry->queueNext));  // the next paint takes them again
      if (queue.sorted) passes_->lastOfKey.clear();
      queue = {};
    } else if (queue.head) {
      selectSlot(slot);
      for (DisplayEntry* entry = head; entry; entry = entry->queueNext)
        if (entry->record) entry->hashNext = nullptr, addIds(entry, entry);
      selectSlot(0);
    }
  }
}

void EntrySlots::Run::add(DisplayEntry* entry) {
  if (count++ == 0)
    first = entry;
  else
    together &= last->queueNext == entry;
  last = entry;
}

// What was added later lies elsewhere.
bool EntrySlots::Run::isUnbroken() const {
  const DisplayEntry* end = first;
  for (uint32_t i = 1; end && i < count; ++i) end = end->hashNext;
  return end == last;
}

// Notes what lies before an entry now, if a run begins with that.
void EntrySlots::followIn(Runs& runs, DisplayEntry* before, const DisplayEntry* entry) {
  if (!entry) return;
  if (const auto run = runs.find(entry->clipSet); run != runs.end() && run->second.first == entry)
    run->second.before = before;
}

// An element can have thousands of instances: then their clip sets lead to its entries.
EntrySlots::Run EntrySlots::runOf(uint32_t id, const ClipSetEntry* clipSet) {
  if (const auto known = runs_.find(id); known != runs_.end()) {
    const auto run = known->second.find(clipSet);
    return run != known->second.end() ? run->second : Run();
  }
  Run run;
  size_t all = 0;
  forEachOf(id, [&](DisplayEntry& entry) {
    ++all;
    if (entry.clipSet == clipSet) run.add(&entry);
  });
  if (all > EntryGroup::size) {
    auto& runs = runs_[id];
    DisplayEntry* before = nullptr;
    forEachOf(id, [&](DisplayEntry& entry) {
      Run& of = runs[entry.clipSet];
      if (!of.first) of.before = before;
      of.add(before = &entry);
    });
  }
  return run;
}

void EntrySlots::miss(uint32_t id, const ClipSetEntry* clipSet) {
  const ShownList::Missed now{id, clipSet};
  for (ShownList& shown : shown_) {
    auto& missed = shown.missed;
    if (shown.whole.begun && missed.size() < ShownList::mostMissed && (missed.empty() || missed.back() != now))
      missed.push_back(now);
  }
}

void EntrySlots::forEachOf(EntryIds& ids, uint32_t id, FunctionRef<void(DisplayEntry&)> visit) {
  for (DisplayEntry* entry = ids.find(id); entry && entry->id == id; entry = entry->hashNext) visit(*entry);
}

void EntrySlots::forEachOf(uint32_t id, FunctionRef<void(DisplayEntry&)> visit) { forEachOf(ids_, id, visit); }

void EntrySlots::forEachInPaints(uint32_t id, FunctionRef<void(DisplayEntry&)> visit) {
  if (hasLaterPasses()) forEachLater([&](LaterPasses& passes) { forEachOf(passes.ids, id, visit); });
}

void EntrySlots::forEachUnder(uint32_t id, const ClipSetEntry* clipSet, FunctionRef<void(DisplayEntry&)> visit) {
  const Run run = runOf(id, clipSet);
  if (!run.isUnbroken())
    return forEachOf(id, [&](DisplayEntry& entry) {
      if (entry.clipSet == clipSet) visit(entry);
    });
  DisplayEntry* entry = run.first;
  for (uint32_t left = run.count; left; --left, entry = entry->hashNext) visit(*entry);
}

bool EntrySlots::remove(uint32_t id, FunctionRef<bool(const DisplayEntry&)> chosen) {
  return removeChosen(ids_, id, chosen) != nullptr;
}

DisplayEntry* EntrySlots::removeUnder(uint32_t id, const ClipSetEntry* clipSet) {
  const auto searched = [&] {
    return removeChosen(ids_, id, [=](const DisplayEntry& entry) { return entry.clipSet == clipSet; });
  };
  const auto known = runs_.find(id);
  if (known == runs_.end()) return searched();
  auto& runs = known->second;
  const auto found = runs.find(clipSet);
  if (found == runs.end()) return nullptr;
  const Run run = found->second;
  if (!run.isUnbroken() || (run.before ? run.before->hashNext : ids_.find(id)) != run.first) return searched();

  DisplayEntry* const behind = run.last->hashNext;
  ids_.removePart(run.before, run.first, run.last);
  parts_.forget(id);
  runs.erase(found);
  if (runs.empty())
    runs_.erase(known);
  else
    followIn(runs, run.before, behind);
  alter();
  DisplayEntry* removed = nullptr;
  for (DisplayEntry* entry = run.first; entry;) {
    countFor(*entry->record, -1);
    DisplayEntry* const next = std::exchange(entry->hashNext, removed);
    removed = std::exchange(entry, next);
  }
  return bury(ids_, removed);
}

bool EntrySlots::knowsParts(uint32_t id) {
  return parts_.knows(id, nullptr,
                      [&](auto add) { forEachOf(id, [&](DisplayEntry& entry) { add(entry.record, &entry); }); });
}

DisplayEntry* EntrySlots::entryOf(const ElementRecord* part) {
  const auto before = parts_.before(part);
  return !before ? nullptr : *before ? (*before)->hashNext : ids_.find(part->id);
}

bool EntrySlots::removePart(const ElementRecord& record) {
  if (!knowsParts(record.id)) return false;
  DisplayEntry* const entry = entryOf(&record);
  if (!entry) return true;
  std::optional<const ElementRecord*> behind;
  if (const DisplayEntry* const next = entry->hashNext; next && next->id == entry->id) behind = next->record;
  ids_.removePart(*parts_.before(&record), entry, entry);
  parts_.remove(&record, behind);
  runs_.erase(record.id);
  alter();
  countFor(record, -1);
  bury(ids_, entry);
  return true;
}

bool EntrySlots::exchangeParts(ElementRecord* a, ElementRecord* b) {
  if (!knowsParts(a->id)) return false;
  DisplayEntry *const ofA = entryOf(a), *const ofB = entryOf(b);
  if (ofA) changeGroupOf(*ofA), ofA->show(b);
  if (ofB) changeGroupOf(*ofB), ofB->show(a);
  parts_.exchange(a, b);
  return true;
}

void EntrySlots::countFor(const ElementRecord& record, int entries) {
  if (!counted_ || counted_->first != record.cache) counted_ = &*counts_.try_emplace(record.cache).first;
  counted_->second += size_t(entries);
  if (counted_->second == 0) counts_.erase(counted_->first), counted_ = nullptr;
}

// Thousands of files may number their elements alike, each under a clip set of its own: one element tells it for all.
void EntrySlots::removeOf(const Cache& cache, Records forEachRecord) {
  const auto gone = [](const DisplayEntry& entry) { return (entry.record->flags & ElementFlag::Free) != 0; };
  const ClipSetEntry* clipSet = nullptr;
  const auto liesThere = [&](uint32_t id) {
    size_t own = 0, others = 0;
    forEachUnder(id, clipSet, [&](const DisplayEntry& entry) { ++(gone(entry) ? own : others); });
    return own && !others;
  };
  forEachRecord([&](const ElementRecord& record) {
    if (!counts_.contains(&cache)) return;
    if (!liesThere(record.id))
      forEachOf(record.id, [&](const DisplayEntry& entry) {
        if (gone(entry)) clipSet = entry.clipSet;
      });
    if (liesThere(record.id)) removeUnder(record.id, clipSet);
  });
  forEachRecord([&](const ElementRecord& record) {
    if (counts_.contains(&cache)) remove(record.id, gone);
  });
}

void EntrySlots::removeFromPaints(uint32_t id, FunctionRef<bool(const DisplayEntry&)> chosen) {
  if (hasLaterPasses()) forEachLater([&](LaterPasses& passes) { removeChosen(passes.ids, id, chosen); });
}

// Returns the first that was chosen: another can take its place.
DisplayEntry* EntrySlots::removeChosen(EntryIds& ids, uint32_t id, FunctionRef<bool(const DisplayEntry&)> chosen) {
  DisplayEntry* const removed = ids.take(id, chosen);
  if (removed && &ids == &ids_) {
    for (const DisplayEntry* entry = removed; entry; entry = entry->hashNext) countFor(*entry->record, -1);
    forgetOrder(id);
    alter();
  }
  return bury(ids, removed);
}

// Takes a chain from the last to the first, and returns that. Nothing leads from an entry to the one before it, so it
// stays in the queue, dead, until that one is removed, a walk comes by or there are too many.
DisplayEntry* EntrySlots::bury(EntryIds& ids, DisplayEntry* removed) {
  DisplayEntry* first = nullptr;
  while (removed) {
    first = std::exchange(removed, removed->hashNext);
    first->hashNext = nullptr;
    if (&ids == &ids_) changeGroupOf(*first), ++dead_;
    first->record = nullptr;
    first->priority = EntryFlag::Hidden | (first->priority & EntryFlag::NewKey);
    while (&ids == &ids_ && first->queueNext && first->queueNext->isDead()) removeAfter(first, 0);
  }
  return first;
}

// No walk comes by in a view that is not painted, though its elements may come and go.
void EntrySlots::freeDead() {
  constexpr size_t few = 1000;
  if (dead_ > few + ids_.count() && !DeletionsWait::now())
    removeEntriesFrom(0, [](const DisplayEntry&) { return false; });
}

void EntrySlots::removeEntries(FunctionRef<bool(const DisplayEntry&)> chosen, uint32_t firstSlot) {
  if (firstSlot == 0) removeEntriesFrom(0, chosen);
  inEachPaint([&] {
    for (uint32_t slot = std::max(firstSlot, 1u); slot < count; ++slot) removeEntriesFrom(slot, chosen);
  });
}

void EntrySlots::removeEntriesFrom(uint32_t slot, FunctionRef<bool(const DisplayEntry&)> chosen) {
  DisplayEntry* previous = nullptr;
  for (DisplayEntry* entry = at(slot).head; entry;) {
    const bool goes = entry->isDead() || chosen(*entry);
    if (goes && slot == 0 && !entry->isDead()) removeChosen(ids_, entry->id, chosen);  // captured ones share an id
    if (goes) {
      entry = removeAfter(previous, slot);
    } else {
      previous = entry;
      entry = entry->queueNext;
    }
  }
}

void EntrySlots::forEachEntry(FunctionRef<void(DisplayEntry&)> visit) {
  const auto visitSlot = [&](uint32_t slot) {
    for (DisplayEntry* entry = at(slot).head; entry; entry = entry->queueNext)
      if (entry->record) visit(*entry);
  };
  visitSlot(0);
  inEachPaint([&] {
    for (uint32_t slot = 1; slot < count; ++slot) visitSlot(slot);
  });
}

void EntrySlots::forgetClipVisibility() {
  forEachEntry([](DisplayEntry& entry) { entry.priority &= ~EntryFlag::ClipMask; });
}

void assignElementToList(RDView& view, ElementRecord* head, uint32_t id, const SymbologyKey* key, const double* depth,
                         uint32_t flags) {
  if (!head || head->isOpen()) return;
  DisplayList& list = *view.currentList;
  const bool transient = flags & AssignFlag::Transient;
  const bool captured = transient && !list.at(list.currentSlot).temporary;
  const Pen& pen = list.pen(view);
  ClipSetEntry* const clipSet = transient ? pen.clipSet : list.clips.lasting(pen.clipSet);

  constexpr double deepest = 0x1000000;  // as flat views see it
  const double ownDepth = !depth ? 0 : *depth > -deepest ? std::min(*depth, deepest) : -deepest;
  const uint32_t place = (uint32_t(view.drawContext.depthOffset) & EntryFlag::Layer) |
                         (depth ? uint32_t(EntryFlag::ElementDepth) : 0) |
                         (captured ? uint32_t(EntryFlag::Captured) : 0);

  // What was assigned before keeps its place in the queue, and what paints left in it; in a sorted one only if it lies
  // as deep.
  EntrySlots::Run before;
  DisplayEntry replaced, *placeholder = nullptr;
  list.parts_.forget(id);
  if (!transient) {
    list.freeDead();
    before = list.runOf(id, clipSet);
    const auto fits = [&] {
      uint32_t shown = 0;
      for (const ElementRecord& record : records(head)) shown += symbologyOf(list, pen, record).has_value();
      return !key && !list.sorted && before.together && shown >= before.count;
    };
    if (before.count && !fits()) {
      replaced = *before.first;
      placeholder =
          !key ? list.removeUnder(id, clipSet) : list.removeChosen(list.ids_, id, [&](const DisplayEntry& entry) {
            return entry.clipSet == clipSet && entry.record->symbologyKey == *key;
          });
      before = {};
    }
  }

  DisplayEntry *first = nullptr, *last = nullptr, *reused = before.first;
  uint32_t left = before.count;
  for (ElementRecord& record : records(head)) {
    if (key && record.symbologyKey != *key) continue;
    const auto symbology = symbologyOf(list, pen, record);
    if (!symbology) continue;
    if (list.currentSlot == 0) list.countFor(record, 1);  // rather too many than too few, when there is no memory
    DisplayEntry* entry = reused;
    if (left) {
      list.changeGroupOf(*entry);
      list.countFor(*entry->record, -1);
      reused = --left ? entry->queueNext : nullptr;
    } else {
      entry = list.take(list.currentSlot);
      if (last)
        last->queueNext = last->hashNext = entry;
      else
        first = entry;
      last = entry;
    }
    entry->id = id;
    entry->clipSet = clipSet;
    entry->matSymb = *symbology;
    entry->passByte = view.renderState.mode;
    entry->alone = key && flags & AssignFlag::Highlighted;
    entry->priority = selection(flags) | place;
    entry->depth = float(ownDepth);
    refer(*entry, record);
    if (transient) {
      if (captured)
        record.captured = true;
      else
        record.flags |= ElementFlag::Held;
      if (entry->matSymb->flags & (symb::LineIndex | symb::FillIndex))
        entry->matSymb = makeOverrideMatSymb(entry->matSymb, view.drawContext.colourTable);
    }
  }
  if (before.count || placeholder) list.miss(id, clipSet);
  if (!first) return;
  list.reserveGroups(first, last);
  if (transient && clipSet != list.clips.base) clipSet->stateBits |= captured ? ClipState::Captured : ClipState::InUse;
  if (before.count)
    list.insertAfter(before.last, first, last);
  else
    list.place(view, first, last,
               placeholder && list.sorted && !liesAsDeep(view, replaced, *first) ? nullptr : placeholder);
  if (before.count)
    list.ids_.insertBehind(before.last, first, last);
  else
    list.addIds(first, last);
  if (transient) return;
  if (last->queueNext && list.sorted) list.miss(id, clipSet);
  if (const auto runs = list.runs_.find(id); runs != list.runs_.end()) {
    for (DisplayEntry* entry = first;; entry = entry->queueNext) {
      runs->second[clipSet].add(entry);
      if (entry == last) break;
    }
    list.followIn(runs->second, last, last->hashNext);
  }
}
