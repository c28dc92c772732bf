// Groups of entries: who belongs to which, and what is known of them.
#include <algorithm>
#include <cmath>

#include "displaylist/display_list.h"
#include "resources/symbology.h"

namespace {

template <class F>
void forEachIn(const EntryGroup& group, F f) {
  for (DisplayEntry* entry = group.first;; entry = entry->queueNext) {
    if (entry->queueNext) __builtin_prefetch(entry->queueNext->record);
    f(*entry);
    if (entry == group.last) return;
  }
}

}  // namespace

void EntrySlots::measure(EntryGroup& group) {
  group.measured = true;
  group.leavesMarks = group.indexed = false;
  group.width = 0;
  group.worldHalfWidth = 0;
  group.clipSet = group.first->clipSet;
  Vec3d low{HUGE_VAL, HUGE_VAL, HUGE_VAL}, high = -low;
  bool alike = true;
  forEachIn(group, [&](const DisplayEntry& entry) {
    if (entry.isDead()) {
      group.measured = false;  // it waits for a walk to free it
      return;
    }
    const ElementRecord& record = *entry.record;
    const MatSymb& symbology = *entry.matSymb;
    // An open element may grow; strokes of extended symbologies and icons reach farther than the range says.
    alike = alike && entry.clipSet == group.clipSet && !record.isOpen() && !symbology.extSymbology &&
            !(record.flags & ElementFlag::HasIcon);
    if (entry.priority & EntryFlag::Highlighted || record.flags & ElementFlag::Highlighted ||
        symbology.lineRgba[3] != 0 || symbology.flags & (symb::LineTransparent | symb::WireframeOnly))
      group.leavesMarks = true;
    if (symbology.flags & symb::LineIndex) group.indexed = true;
    group.width = std::max(group.width, symbology.width);
    group.worldHalfWidth = std::max({group.worldHalfWidth, symbology.startHalfWorldWidth, symbology.endHalfWorldWidth});
    Vec3d origin = record.origin;
    if (record.is2d() && entry.priority & EntryFlag::ElementDepth) origin.z = entry.value();
    const Vec3d from = origin + to<double>(record.rangeMin), until = origin + to<double>(record.rangeMax);
    alike = alike && isFinite(from) && isFinite(until);
    low = {std::min(low.x, from.x), std::min(low.y, from.y), std::min(low.z, from.z)};
    high = {std::max(high.x, until.x), std::max(high.y, until.y), std::max(high.z, until.z)};
  });
  group.centre = (low + high) * 0.5;
  group.half = (high - low) * 0.5;
  group.bounded = alike && group.measured;
}

void EntrySlots::spreadBands(EntryGroup& group) {
  if (!group.sameBands) return;
  group.sameBands = false;
  forEachIn(group, [&](DisplayEntry& entry) {
    if (!entry.isHidden()) entry.bands = group.bands;
  });
}

void EntrySlots::changeGroupOf(const DisplayEntry& entry) {
  if (at(0).sorted) return;
  EntryGroup& group = groups_[entry.group];
  spreadBands(group);
  group.measured = false;
}

void EntrySlots::changeGroupsOf(uint32_t id) {
  forEachOf(id, [this](const DisplayEntry& entry) { changeGroupOf(entry); });
}

void EntrySlots::changeAllGroups() {
  for (EntryGroup& group : groups_) group.measured = false;
}

// New entries at the end of the queue open a group when the last one is full or another clip set begins.
void EntrySlots::joinGroups(DisplayEntry* previous, DisplayEntry* first, DisplayEntry* last) {
  const bool atEnd = previous == tail;
  for (DisplayEntry* entry = first;; entry = entry->queueNext) {
    EntryGroup* group = previous ? &groups_[previous->group] : nullptr;
    if (!group || (atEnd && (group->count >= EntryGroup::size || group->first->clipSet != entry->clipSet))) {
      if (emptyGroups_.empty()) {
        groups_.emplace_back();
        emptyGroups_.push_back(uint32_t(groups_.size()) - 1);
      }
      entry->group = emptyGroups_.back();
      emptyGroups_.pop_back();
      if (previous) groups_[previous->group].next = entry->group;
      group = &groups_[entry->group];
      group->first = group->last = entry;
    } else {
      changeGroupOf(*previous);
      entry->group = previous->group;
      if (group->last == previous) group->last = entry;
    }
    ++group->count;
    previous = entry;
    if (entry == last) return;
  }
}

void EntrySlots::leaveGroup(DisplayEntry* previous, const DisplayEntry& entry) {
  EntryGroup& group = groups_[entry.group];
  if (--group.count == 0) {
    if (previous) groups_[previous->group].next = group.next;
    group = {};
    emptyGroups_.push_back(entry.group);
  } else if (group.first == &entry) {
    group.first = entry.queueNext;
  } else if (group.last == &entry) {
    group.last = previous;
  }
}
