#include "displaylist/display_list.h"

#include <mutex>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

struct Lists {
  std::mutex lock;
  std::unordered_set<DisplayList*> all;
  std::vector<std::weak_ptr<ElementRecord*>> watched;
};

Lists& lists() {
  static auto& l = *new Lists;  // outlives every static object that owns a list
  return l;
}

uint16_t flagsOf(const ElementRecord* chain) {
  uint16_t flags = 0;
  for (const ElementRecord& record : records(chain)) flags |= record.flags;
  return flags;
}

constexpr auto isFree = [](const ElementRecord& record) { return (record.flags & ElementFlag::Free) != 0; };

// What is gone is taken out of each list, and of what is watched.
void forget(FunctionRef<bool(const ElementRecord&)> gone, FunctionRef<void(DisplayList&)> takeOut) {
  std::lock_guard guard(lists().lock);
  for (DisplayList* list : lists().all) takeOut(*list);
  std::erase_if(lists().watched, [&](const std::weak_ptr<ElementRecord*>& known) {
    const auto element = known.lock();
    if (element && gone(**element)) *element = nullptr;
    return !element || !*element;
  });
}

}  // namespace

DisplayList::DisplayList(std::shared_ptr<DisplayList> source) : sourceList(std::move(source)) {
  std::lock_guard guard(lists().lock);
  lists().all.insert(this);
}

DisplayList::~DisplayList() {
  std::lock_guard guard(lists().lock);
  lists().all.erase(this);
}

void DisplayList::reset() {
  clearEntries();
  clips.reset();
  lights.clear();
  ownMultiMatTable.entries.clear();
  currentMultiMatTable = &ownMultiMatTable;
  captureCache.reset();
  scratchCache.reset();
  boundsCache.reset();
  tileCache.reset();
}

Pen& DisplayList::pen(const RDView& view) {
  Pen& pen = shownIn(view).pen;
  if (!pen.clipSet) pen.clipSet = clips.base;
  return pen;
}

void DisplayList::forget(const RDView& view) {
  if (ShownList* const known = knownBy(view); known && known->pen.clipSet) clips.popAllToBase(known->pen.clipSet);
  EntrySlots::forget(view);
}

Cache& DisplayList::scratch() {
  if (!scratchCache) scratchCache = makeCache(false);
  return *scratchCache;
}

Cache& DisplayList::bounds() {
  if (!boundsCache) boundsCache = makeCache(false);
  return *boundsCache;
}

Cache& DisplayList::tiles() {
  if (!tileCache) tileCache = makeCache(false);
  return *tileCache;
}

void forEachDisplayList(FunctionRef<void(DisplayList&)> visit) {
  std::lock_guard guard(lists().lock);
  for (DisplayList* list : lists().all) visit(*list);
}

bool elementsAreHeld() {
  bool held = false;
  forEachDisplayList([&](DisplayList& list) { held = held || list.captureCache || list.hasLaterPasses(); });
  return held;
}

void freeUnheldElements() {
  if (anyDeleteWaits() && !elementsAreHeld()) flushDeferredDeletes();
}

std::shared_ptr<ElementRecord*> watch(ElementRecord* element) {
  Cache* const cache = cacheOfElement(element);
  auto watched = std::make_shared<ElementRecord*>(cache ? element : nullptr);
  if (!cache) return watched;
  std::lock_guard guard(lists().lock);
  std::erase_if(lists().watched, [](const auto& known) { return known.expired(); });
  lists().watched.push_back(watched);
  element->flags |= ElementFlag::Listed, cache->listed = true;
  return watched;
}

void forgetElement(const ElementRecord* chain) {
  const uint16_t flags = flagsOf(chain);
  if (flags & ElementFlag::ListedApart) return forgetElements(isFree);
  if (!(flags & ElementFlag::Listed)) return;
  const bool isPart = flags & ElementFlag::SubElement && !chain->next;
  forget(isFree, [&](DisplayList& list) {
    const auto chosen = [&](const DisplayEntry& entry) { return isFree(*entry.record); };
    if (!isPart || !list.removePart(*chain)) list.remove(chain->id, chosen);
    list.removeFromPaints(chain->id, chosen);
    list.clips.forgetElement(chain);
  });
}

void forgetElements(FunctionRef<bool(const ElementRecord&)> gone) {
  forget(gone, [&](DisplayList& list) {
    list.removeEntries([&](const DisplayEntry& entry) { return gone(*entry.record); });
    list.clips.forgetElements(gone);
  });
}

void forgetElementsOf(const Cache& cache, EntrySlots::Records forEachRecord) {
  const auto gone = [](const DisplayEntry& entry) { return isFree(*entry.record); };
  forget(isFree, [&](DisplayList& list) {
    list.removeOf(cache, forEachRecord);
    forEachRecord([&](const ElementRecord& record) {
      list.removeFromPaints(record.id, gone);
      if (!(record.flags & ElementFlag::SubElement)) list.clips.forgetElement(&record);
    });
  });
}

size_t countEntries() {
  size_t count = 0;
  forEachDisplayList([&](DisplayList& list) { count += list.entryCount(); });
  return count;
}

void unlistElement(const ElementRecord* chain) {
  if (!(flagsOf(chain) & ElementFlag::Listed)) return;
  forEachDisplayList([&](DisplayList& list) {
    list.remove(chain->id, [](const DisplayEntry& entry) {
      return !(entry.priority & EntryFlag::Captured) && entry.record->flags & ElementFlag::DeletePending;
    });
  });
}

void forgetHeldElements(FunctionRef<bool(const ElementRecord&)> gone) {
  forEachDisplayList([&](DisplayList& list) {
    list.removeEntries([&](const DisplayEntry& entry) { return gone(*entry.record); }, 1);
  });
}

void changeGroupsOf(const ElementRecord* chain) {
  const uint16_t flags = flagsOf(chain);
  if (flags & ElementFlag::ListedApart)
    forEachDisplayList([](DisplayList& list) { list.changeAllGroups(); });
  else if (flags & ElementFlag::Listed)
    forEachDisplayList([=](DisplayList& list) { list.changeGroupsOf(chain->id); });
}

void forgetClipVisibility() {
  forEachDisplayList([](DisplayList& list) { list.forgetClipVisibility(); });
}

void exchangeRecords(ElementRecord* a, ElementRecord* b, bool capturesAlone) {
  constexpr uint16_t marks = ElementFlag::Listed | ElementFlag::ListedApart | ElementFlag::Held;
  const uint16_t flags = (a->flags | b->flags) & marks;
  if (!flags) return;
  a->flags |= flags;
  b->flags |= flags;
  a->captured = b->captured = a->captured | b->captured;
  const auto exchange = [=](DisplayEntry& entry) {
    if (entry.record != a && entry.record != b) return;
    if (!capturesAlone || entry.priority & EntryFlag::Captured) entry.show(entry.record == a ? b : a);
  };
  forEachDisplayList([&](DisplayList& list) {
    if (flags & ElementFlag::ListedApart || capturesAlone) list.forgetParts();
    if (flags & ElementFlag::ListedApart) return list.changeAllGroups(), list.forEachEntry(exchange);
    if (capturesAlone || !list.exchangeParts(a, b))
      list.forEachOf(a->id, [&](DisplayEntry& entry) {
        if (entry.record == a || entry.record == b) list.changeGroupOf(entry);
        exchange(entry);
      });
    if (flags & ElementFlag::Held) list.forEachInPaints(a->id, exchange);
  });
}
