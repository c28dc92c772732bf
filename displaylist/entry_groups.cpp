// Groups of entries: who belongs to which, and what is known of them.
#include <algorithm>
#include <bit>
#include <cmath>
#include <new>

#include "displaylist/display_list.h"
#include "displaylist/geom.h"
#include "resources/symbology.h"
#include "resources/texture.h"

namespace {

template <class F>
void forEachIn(const EntryGroup& group, F f) {
  for (DisplayEntry* entry = group.first;; entry = entry->queueNext) {
    if (entry->queueNext) __builtin_prefetch(entry->queueNext->record);
    f(*entry);
    if (entry == group.last) return;
  }
}

// Whether groups may have entries under both.
bool goTogether(const ClipSetEntry& a, const ClipSetEntry& b) {
  const auto staysInPlace = [](const ClipSetEntry& c) { return !c.fillSource && !c.frameMode; };
  return &a == &b || (staysInPlace(a) && staysInPlace(b));
}

// In the coordinates that the group's clip set places.
std::pair<Vec3d, Vec3d> boxOf(const DisplayEntry& entry, const EntryGroup& group) {
  const ElementRecord& record = *entry.record;
  const ClipSetEntry& clipSet = *entry.clipSet;
  const Vec3d origin = group.mixed ? liftedOrigin(entry) : originOf(entry);
  const Vec3d low = to<double>(record.rangeMin), high = to<double>(record.rangeMax);
  if (!group.mixed) return {origin + low, origin + high};
  const Vec3d centre = clipSet.transform.point(origin + (low + high) * 0.5), size = (high - low) * 0.5;
  Vec3d half{};
  for (size_t i = 0; i < 3; ++i)
    for (size_t k = 0; k < 3; ++k) half[k] += std::abs(clipSet.transform.axes[i][k]) * size[i];
  return {centre - half, centre + half};
}

// The same of what its clips leave: one drawing may stand in many places, a small part of it in each.
std::pair<Vec3d, Vec3d> boxInClips(const DisplayEntry& entry, const EntryGroup& group) {
  const auto whole = boxOf(entry, group);
  const ClipSetEntry& clipSet = *entry.clipSet;
  const bool showsBeyond = clipSet.fillSource || entry.record->flags & ElementFlag::HasIcon;
  if (!clipSet.planeSets || clipSet.frameMode || clipSet.isTemporary() || showsBeyond) return whole;
  const MatSymb& lines = *entry.matSymb;
  const double beyond = std::max(lines.startHalfWorldWidth, lines.endHalfWorldWidth) * clipSet.transform.scale() +
                        std::abs(clipSet.depthOffset);
  const WorldBox left =
      boxInClip(group.mixed ? ClipTransform() : clipSet.transform, {whole.first, whole.second}, clipSet, beyond);
  if (left.isEmpty()) return whole;  // a visit tells
  return {left.low, left.high};
}

}  // namespace

void DisplayList::measure(EntryGroup& group) {
  const uint32_t textureSizes = TextureRecord::sizeChanges(), clipChanges = clips.changes();
  if (group.clipChanges != clipChanges) group.boxes = nullptr, group.measured = group.measured && !group.mixed;
  group.clipChanges = clipChanges;
  if (group.measured && (group.iconReach == 0 || group.textureSizes == textureSizes)) return;
  group.measured = true;
  group.leavesMarks = group.indexed = group.hasAreas = false;
  group.width = 0;
  group.worldHalfWidth = group.iconReach = 0;
  group.textureSizes = textureSizes;
  group.clipSet = group.first->clipSet, group.mixed = false;
  forEachIn(group, [&](const DisplayEntry& entry) { group.mixed = group.mixed || entry.clipSet != group.clipSet; });
  if (group.mixed) group.clipSet = &clips.root;
  group.boxes = nullptr;
  Vec3d low{HUGE_VAL, HUGE_VAL, HUGE_VAL}, high = -low;
  bool bounded = true;
  forEachIn(group, [&](const DisplayEntry& entry) {
    if (entry.isDead()) {
      group.measured = false;  // it waits for a walk to free it
      return;
    }
    const ElementRecord& record = *entry.record;
    const MatSymb& symbology = *entry.matSymb;
    const ClipSetEntry& clipSet = *entry.clipSet;
    // An open element may grow; strokes of extended symbologies reach farther than the range says.
    bounded = bounded && !record.isOpen() && !symbology.extSymbology;
    if (group.mixed)
      bounded = bounded && goTogether(clipSet, *group.clipSet) && !(clipSet.stateBits & ClipState::Highlighted);
    if (entry.priority & EntryFlag::Highlighted || record.flags & ElementFlag::Highlighted ||
        symbology.lineRgba[3] != 0 || symbology.flags & symb::LineTransparent)
      group.leavesMarks = true;
    if (symbology.flags & symb::LineIndex) group.indexed = true;
    group.hasAreas |= record.hasAreas || record.isOpen();
    group.width = std::max(group.width, symbology.width);
    if (const float world = std::max(symbology.startHalfWorldWidth, symbology.endHalfWorldWidth); world > 0)
      group.worldHalfWidth =
          std::max(group.worldHalfWidth, group.mixed ? world * float(clipSet.transform.scale()) : world);
    if (record.flags & ElementFlag::HasIcon)
      for (const RDGeom* geometry = record.geometry; geometry; geometry = geometry->next)
        group.iconReach = std::max(group.iconReach, geometry->reach());
    const auto [from, until] = boxOf(entry, group);
    bounded = bounded && isFinite(from) && isFinite(until);
    low = {std::min(low.x, from.x), std::min(low.y, from.y), std::min(low.z, from.z)};
    high = {std::max(high.x, until.x), std::max(high.y, until.y), std::max(high.z, until.z)};
  });
  group.centre = (low + high) * 0.5;
  group.half = (high - low) * 0.5;
  group.bounded = bounded && group.measured;
}

const EntryBoxes* EntrySlots::boxesOf(EntryGroup& group) {
  if (group.boxes || !group.bounded || group.count > EntryBoxes::most) return group.boxes.get();
  group.boxes.reset(new (std::nothrow) EntryBoxes);
  if (!group.boxes) return nullptr;
  EntryBoxes& boxes = *group.boxes;
  const Vec3d corner = group.centre - group.half;
  size_t i = 0;
  forEachIn(group, [&](const DisplayEntry& entry) {
    const auto [from, until] = boxInClips(entry, group);
    for (size_t k = 0; k < 3; ++k) {
      constexpr double rounding = 0.01;
      const double scale = group.half[k] > 0 ? 127.5 / group.half[k] : 0;
      const double low = std::floor((from[k] - corner[k]) * scale - rounding);
      const double high = std::ceil((until[k] - corner[k]) * scale + rounding);
      // What is not a number reaches from side to side.
      boxes.low[k][i] = low > 0 ? uint8_t(std::min(low, 255.0)) : 0;
      boxes.high[k][i] = high < 255 ? uint8_t(std::max(high, 0.0)) : 255;
    }
    bool faces = true;
    for (RDGeom* geometry = entry.record->geometry; faces && geometry; geometry = geometry->next)
      faces = isFaces(*geometry);
    boxes.faces |= uint64_t(faces) << i++;
  });
  return &boxes;
}

void EntrySlots::seeNoMore(const DisplayEntry& entry) {
  for (ShownList& shown : shown_) shown.seeNoMore(entry);
}

void EntrySlots::changeGroupOf(const DisplayEntry& entry) {
  EntryGroup& group = groups_[entry.group];
  group.measured = false, ++group.changes;
}

void EntrySlots::changeGroupsOf(uint32_t id) {
  forEachOf(id, [this](const DisplayEntry& entry) { changeGroupOf(entry); });
}

void EntrySlots::changeAllGroups() {
  for (EntryGroup& group : groups_) group.measured = false, ++group.changes;
}

// For a run that comes, whose entries may halve the group that they go into again and again. May run out of memory.
void EntrySlots::reserveGroups(const DisplayEntry* first, const DisplayEntry* last) {
  size_t run = 1;
  for (const DisplayEntry* entry = first; entry != last; entry = entry->queueNext) ++run;
  for (const size_t groups = 1 + run / (EntryGroup::size / 2); emptyGroups_.size() < groups;) {
    groups_.emplace_back();
    emptyGroups_.push_back(uint32_t(groups_.size() - 1));
  }
  for (ShownList& shown : shown_) shown.seen.resize(groups_.size());
}

EntryGroup& EntrySlots::openGroupBehind(EntryGroup* before) {
  const uint32_t number = emptyGroups_.back();
  emptyGroups_.pop_back();
  EntryGroup& group = groups_[number];
  if (before) group.next = std::exchange(before->next, number);
  return group;
}

// The second half goes into a group of its own.
void EntrySlots::halve(EntryGroup& group) {
  EntryGroup& behind = openGroupBehind(&group);
  behind.changes = std::max(behind.changes, group.changes) + 1;  // whoever is among them takes notice
  behind.last = group.last, behind.count = group.count / 2;
  group.count -= behind.count;
  group.last = group.first;
  for (uint32_t i = 1; i < group.count; ++i) group.last = group.last->queueNext;
  behind.first = group.last->queueNext;
  const uint32_t from = behind.first->group;
  for (DisplayEntry* entry = behind.first;; entry = entry->queueNext) {
    entry->group = group.next;
    behind.places |= uint64_t{1} << entry->place;
    if (entry == behind.last) break;
  }
  group.places &= ~behind.places;
  for (ShownList& shown : shown_) {
    shown.seen[group.next] = shown.seen[from] & behind.places;
    shown.seen[from] &= group.places;
  }
}

// Finds the group of an entry that is about to follow another one, or null: the head. Behind a full group, and at the
// end of the queue where a clip set begins that does not go with the one before, it opens one.
void EntrySlots::joinGroup(DisplayEntry* previous, DisplayEntry& entry) {
  DisplayEntry* const beside = previous ? previous : head;
  EntryGroup* group = beside ? &groups_[beside->group] : nullptr;
  const bool full = group && group->count >= EntryGroup::size;
  const bool behind = group && group->last == previous;
  if (!group || (behind && (full || (previous == tail && !goTogether(*group->first->clipSet, *entry.clipSet))))) {
    EntryGroup& opened = openGroupBehind(group);
    entry.group = uint32_t(&opened - groups_.data()), entry.place = 0;
    opened.first = opened.last = &entry;
    opened.count = 1, opened.places = 1;
    return;
  }
  changeGroupOf(*beside);
  if (full) halve(*group), group = &groups_[beside->group];
  entry.group = beside->group, entry.place = uint8_t(std::countr_one(group->places));
  group->places |= uint64_t{1} << entry.place;
  if (!previous) group->first = &entry;
  if (group->last == previous) group->last = &entry;
  ++group->count;
}

void EntrySlots::leaveGroup(DisplayEntry* previous, const DisplayEntry& entry) {
  EntryGroup& group = groups_[entry.group];
  seeNoMore(entry);
  group.places &= ~(uint64_t{1} << entry.place);
  if (--group.count == 0) {
    if (previous) groups_[previous->group].next = group.next;
    const uint32_t changes = group.changes + 1;
    group = {}, group.changes = changes;
    emptyGroups_.push_back(entry.group);
  } else if (group.first == &entry) {
    group.first = entry.queueNext;
  } else if (group.last == &entry) {
    group.last = previous;
  }
}
