// The entries of a display list, which say what is drawn, in four queues ("slots").
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <memory_resource>
#include <optional>
#include <unordered_map>
#include <vector>

#include "base/function_ref.h"
#include "base/handles.h"
#include "base/vec.h"
#include "displaylist/chain_index.h"
#include "displaylist/element.h"
#include "displaylist/multi_level_hash.h"
#include "displaylist/ranges.h"
#include "displaylist/record_pool.h"
#include "draw/rdglib.h"

struct ClipSetEntry;
struct DisplayList;
struct RDRenderState;
struct RDView;

// Bits of DisplayEntry::priority.
namespace EntryFlag {
enum : uint32_t {
  Hidden = 0x80000000,  // without a record: dead
  Highlighted = 0x40000000,
  ClipMask = 0x30000000,      // kept classification against the clip set, see clipVisibility
  NewKey = 0x08000000,        // in a sorted slot: the key differs from the entry before
  Captured = 0x04000000,      // it stays when the host deletes the element
  ElementDepth = 0x02000000,  // a two-dimensional element lies at the depth of the entry
  Layer = 0x01FFFFFF,         // the view's depth-offset step, signed
};
}

// Bits 0 and 1 of the flags hide and highlight the entries. Transient assignments, which paints make, add to the
// current slot whatever is there and hold the records until the paint is over.
namespace AssignFlag {
enum : uint32_t { Hidden = 0x1, Highlighted = 0x2, Transient = 0x80000000 };
}

struct DisplayEntry {
  DisplayEntry* queueNext = nullptr;
  DisplayEntry* hashNext = nullptr;  // of the same element
  ElementRecord* record = nullptr;
  ClipSetEntry* clipSet = nullptr;
  const MatSymb* matSymb = nullptr;  // resolved at assignment, never null
  uint32_t id = 0;
  uint32_t priority = 0;
  uint8_t passByte = 0;   // index into the view's modes
  uint8_t place : 7 = 0;  // in its group: no other entry there has the same
  uint8_t alone : 1 = 0;  // a highlighted part, without the others of its element
  uint16_t changes = 0;   // of clip set and record, when they were classified
  int32_t sortKey = 0;    // in a sorted slot
  uint32_t group = 0;     // in slot 0
  float depth = 0;        // see ElementDepth

  bool isDead() const { return !record; }
  bool isHidden() const { return priority & EntryFlag::Hidden; }
  int32_t layer() const { return static_cast<int32_t>(priority << 7) >> 7; }
  void select(uint32_t assignFlags);  // hides and highlights
  void show(ElementRecord* other);    // of the same element
};
static_assert(sizeof(DisplayEntry) <= 64);

// Of its record, with the depth that the entry gives it: lists may show it at several.
Vec3d originOf(const DisplayEntry& entry);
// The same in its clip set, which lifts what is flat.
Vec3d liftedOrigin(const DisplayEntry& entry);

// How an entry's record lies to its clip set: a code of Visibility, kept until one of them changes.
uint32_t clipVisibility(const RDRenderState& view, DisplayEntry& entry);

// Of the entries of a group, in the order of the queue.
struct EntryBoxes {
  static constexpr uint32_t most = 64;
  alignas(16) uint8_t low[3][most] = {}, high[3][most] = {};  // in 255ths of the group's box
  uint64_t faces = 0;                                         // a bit for each that consists of nothing else
};

// Entries that follow one another in slot 0. Most lie close together, as they were drawn: a walk passes over all of
// them at once when none can be seen.
struct EntryGroup {
  static constexpr uint32_t size = EntryBoxes::most;  // at most
  DisplayEntry *first = nullptr, *last = nullptr;
  uint32_t count = 0;
  uint32_t next = 0;     // the group behind it, unless the queue ends with it
  uint32_t changes = 0;  // of its entries
  uint64_t places = 0;   // a bit for each that an entry has

  // What `measure` finds.
  uint32_t measured : 1 = false;
  uint32_t mixed : 1 = false;        // more than one clip set
  uint32_t bounded : 1 = false;      // a finite box that holds in any view
  uint32_t leavesMarks : 1 = false;  // some entry may wait for a later pass, though it is not seen
  uint32_t indexed : 1 = false;      // the same, when the colour table has transparent colours
  uint32_t hasAreas : 1 = false;
  int32_t width = 0;  // of the widest line in pixels, and in the world
  float worldHalfWidth = 0;
  float iconReach = 0;                // how many pixels icons show beyond their points
  uint32_t textureSizes = 0;          // TextureRecord::sizeChanges() then
  uint32_t clipChanges = 0;           // ClipTree::changes() then
  ClipSetEntry* clipSet = nullptr;    // of a mixed one the root, for its box lies in the world
  Vec3d centre, half;                 // of the box, in the coordinates that the clip set places
  std::unique_ptr<EntryBoxes> boxes;  // when somebody asked for them
};

struct EntryQueue {
  DisplayEntry *head = nullptr, *tail = nullptr;
  DisplayEntry* paintCursor = nullptr;  // where its pass has come to, null before the head
  bool sorted = false;                  // kept in the order of its keys; one slot at most
  bool temporary = false;               // emptied as a whole when the paint is over
};

using EntryIds = MultiLevelHash<DisplayEntry, &DisplayEntry::id, &DisplayEntry::hashNext, 2953, 3>;
using EntryKeys = std::pmr::map<int32_t, DisplayEntry*>;  // the last entry of each key of a sorted slot

// Slots of the passes after the main one.
constexpr uint32_t softSlot = 1, transparentSlot = 2, overlaySlot = 3;

// What one paint has left for them.
struct LaterPasses {
  EntryQueue queues[3];
  EntryIds ids;
  EntryKeys lastOfKey;

  explicit LaterPasses(std::pmr::memory_resource* nodes) : lastOfKey(nodes) {}
  bool empty() const { return !queues[0].head && !queues[1].head && !queues[2].head; }
};

// How far a paint has come in slot 0.
struct PaintWalk {
  DisplayEntry* at = nullptr;    // the last entry that was painted; null: none yet
  DisplayEntry* from = nullptr;  // the last entry before those that the paint began with
  bool begun = false;            // its background is there
  bool done = false;             // it came to the end of the queue, as it was then
  int32_t frontLayer = 0;        // the nearest that something was painted in, while there are shadows
  bool followsLines = false;     // something came after lines that wait for the soft pass
  LaterPasses later;
  std::unique_ptr<PausedLines> lines;    // that waited for the rest of it when it was stopped
  std::unique_ptr<PausedLines> painted;  // that are there, as long as later passes have to come

  explicit PaintWalk(std::pmr::memory_resource* nodes) : later(nodes) {}
  bool isStopped() const { return begun && !done; }
};

// What a host has in force for all that it lists or draws through one view.
struct Pen {
  ClipSetEntry* clipSet = nullptr;           // under which it lies; null: none was pushed
  const MatSymb* matSymb = nullptr;          // of records that have none
  const MatSymb* overrideMatSymb = nullptr;  // merged over every one
  uint32_t overrideMask = 0;                 // what that replaces
};

// What one view shows of a list. The list keeps it valid while entries come and go; paints do the rest.
struct ShownList {
  const RDView* view;
  PaintWalk whole;     // in its window, but for what is stale there and for the part
  PaintWalk part;      // in the part of the window that is being painted anew
  PaintWalk output;    // of exports
  PaintWalk drawn;     // of a frame in which the host draws over the window, while the paint of that is stopped
  bool glass = false;  // later passes have drawn: new elements would lie over that, not behind it
  bool soft = false;   // it has lines whose sides mix with what is behind them: so would these of new elements there
  bool linesWaited = false;  // and they waited for that
  bool altered = false;      // elements went, moved, were hidden or came back: so did their shadows, wherever they lie
  DisplayEntry* bookmark = nullptr;  // where the host's next search goes on, null before the head
  bool unmarked = false;             // the host said that nothing counts as painted, and no paint has heeded it yet
  // What was assigned again, or into the middle of a sorted queue.
  struct Missed {
    uint32_t id;
    const ClipSetEntry* clipSet;
    bool operator==(const Missed&) const = default;
  };
  std::vector<Missed> missed;
  RangeStack ranges;  // that the host has put around what it draws
  Pen pen;
  // Of each group the places of the entries that the picture in the window has: clicks find no others.
  std::vector<uint64_t> seen;

  std::array<PaintWalk*, 4> walks() { return {&whole, &part, &output, &drawn}; }
  bool hasLaterPasses() const {
    return !whole.later.empty() || !part.later.empty() || !output.later.empty() || !drawn.later.empty();
  }
  bool sees(const DisplayEntry& entry) const { return seen[entry.group] >> entry.place & 1; }
  void see(const DisplayEntry& entry) { seen[entry.group] |= uint64_t{1} << entry.place; }
  void see(const EntryGroup& group) { seen[group.first->group] = group.places; }
  void seeNoMore(const DisplayEntry& entry) { seen[entry.group] &= ~(uint64_t{1} << entry.place); }

  // No more are counted: then it might as well be all.
  static constexpr size_t mostMissed = 1000;

  ShownList(const RDView& of, std::pmr::memory_resource* nodes)
      : view(&of), whole(nodes), part(nodes), output(nodes), drawn(nodes) {}
};

// The queue of the current slot is the object's own head, tail and cursor. Slot 0 holds what the host assigned; the
// others are filled and emptied by paints, and each paint has its own.
class EntrySlots : public EntryQueue {
 public:
  static constexpr uint32_t count = 4;
  uint32_t currentSlot = 0;

  EntrySlots() = default;
  EntrySlots(const EntrySlots&) = delete;
  EntrySlots& operator=(const EntrySlots&) = delete;

  void selectSlot(uint32_t slot);
  // Whose the later slots are.
  void selectPasses(LaterPasses& passes);
  // Whether any paint has left something for them.
  bool hasLaterPasses();
  ShownList& shownIn(const RDView& view);
  ShownList* knownBy(const RDView& view);  // null: the view has not used it yet
  void forget(const RDView& view);
  void forEachPen(FunctionRef<void(Pen&)> visit) {
    for (ShownList& shown : shown_) visit(shown.pen);
  }
  // Elements went, moved, were hidden or came back.
  void alter() {
    for (ShownList& shown : shown_) shown.altered = true;
  }
  // Both answer whether the slot is now what was asked for; a slot with entries does not change.
  bool requestSortedSlot(uint32_t slot);
  bool requestTemporarySlot(uint32_t slot);
  const EntryQueue& queue(uint32_t slot) const {
    return slot == currentSlot ? *this : slot == 0 ? lasting_ : passes_->queues[slot - 1];
  }

  // Adds a copy of an entry to a slot.
  void addToSlot(RDView& view, const DisplayEntry& entry, uint32_t slot);
  // Frees the entry after `previous` (null: the head) of the current slot and returns the one that follows it.
  DisplayEntry* removeAfter(DisplayEntry* previous);
  // The records in the later slots may change again.
  void letGo();
  // Empties those that are temporary, and makes slot 0 current.
  void emptyTemporarySlots();

  // In slot 0.
  size_t entryCount() const { return ids_.count(); }
  // Visits the entries of an element id in slot 0.
  void forEachOf(uint32_t id, FunctionRef<void(DisplayEntry&)> visit);
  // Visits those of them under one clip set, which is quick also where there are thousands of others.
  void forEachUnder(uint32_t id, const ClipSetEntry* clipSet, FunctionRef<void(DisplayEntry&)> visit);
  // Takes out those of them that are chosen; true when there were some.
  bool remove(uint32_t id, FunctionRef<bool(const DisplayEntry&)> chosen);
  // Takes out those under one clip set, as quickly; the first of them or null.
  DisplayEntry* removeUnder(uint32_t id, const ClipSetEntry* clipSet);
  // Take out what shows a record, or let two of an element show each other's. A host may delete thousands of parts one
  // by one, or add to them: only then are these quicker than a search. They answer whether they did it.
  bool removePart(const ElementRecord& record);
  bool exchangeParts(ElementRecord* a, ElementRecord* b);
  // Call it before entries are made to show other records without them.
  void forgetParts() { parts_ = {}; }
  // Visits and takes out those in the slots of all paints.
  void forEachInPaints(uint32_t id, FunctionRef<void(DisplayEntry&)> visit);
  void removeFromPaints(uint32_t id, FunctionRef<bool(const DisplayEntry&)> chosen);
  // Takes out chosen entries, from a slot on.
  void removeEntries(FunctionRef<bool(const DisplayEntry&)> chosen, uint32_t firstSlot = 0);
  // Takes out of slot 0 what shows these records of a cache, which are marked free.
  using Records = FunctionRef<void(FunctionRef<void(ElementRecord&)>)>;
  void removeOf(const Cache& cache, Records forEachRecord);
  // Visits all live entries.
  void forEachEntry(FunctionRef<void(DisplayEntry&)> visit);
  // What they know of how their records lie to clips.
  void forgetClipVisibility();

  // The group of an entry of the current slot, null where there are none.
  EntryGroup* groupOf(const DisplayEntry& entry) { return currentSlot == 0 ? &groups_[entry.group] : nullptr; }
  // Whether a view shows any of a group.
  bool shows(const ShownList& shown, const EntryGroup& group) const {
    return shown.seen[size_t(&group - groups_.data())];
  }
  EntryGroup* groupAfter(const EntryGroup& group) { return group.last == tail ? nullptr : &groups_[group.next]; }
  // Null for a group that has none: it is too large, or there is no memory.
  static const EntryBoxes* boxesOf(EntryGroup& group);
  // Call it before an entry of slot 0 changes.
  void changeGroupOf(const DisplayEntry& entry);
  // After a change of an element's records, or of any.
  void changeGroupsOf(uint32_t id);
  void changeAllGroups();

 protected:
  // Empties all slots.
  void clearEntries();

 private:
  friend void assignElementToList(RDView&, ElementRecord*, uint32_t, const SymbologyKey*, const double*, uint32_t);

  // The entries of an element under one clip set.
  struct Run {
    DisplayEntry *first = nullptr, *last = nullptr;
    DisplayEntry* before = nullptr;  // the first one, among all entries of the element; null: it is the first of all
    uint32_t count = 0;
    bool together = true;  // they follow one another in the queue
    void add(DisplayEntry* entry);
    bool isUnbroken() const;  // they follow one another among all entries of the element
  };
  using Runs = std::unordered_map<const ClipSetEntry*, Run>;

  Run runOf(uint32_t id, const ClipSetEntry* clipSet);
  static void forEachOf(EntryIds& ids, uint32_t id, FunctionRef<void(DisplayEntry&)> visit);
  static void followIn(Runs& runs, DisplayEntry* before, const DisplayEntry* entry);
  void miss(uint32_t id, const ClipSetEntry* clipSet);
  EntryQueue& kept(uint32_t slot) { return slot == 0 ? lasting_ : passes_->queues[slot - 1]; }
  EntryQueue& at(uint32_t slot) { return const_cast<EntryQueue&>(queue(slot)); }
  EntryIds& idsOf(uint32_t slot) { return slot == 0 ? ids_ : passes_->ids; }
  EntryKeys& keysOf(uint32_t slot) { return slot == 0 ? lastOfKey_ : passes_->lastOfKey; }
  // Visits the walks of all views.
  void forEachWalk(FunctionRef<void(PaintWalk&)> visit);
  // Visits the places in slot 0 that views have come to.
  void forEachPlace(FunctionRef<void(DisplayEntry*&)> visit);
  // Visits the later slots of each paint.
  void forEachLater(FunctionRef<void(LaterPasses&)> visit);
  // Acts once for each paint, whose later slots are current meanwhile.
  void inEachPaint(FunctionRef<void()> act);
  void removeEntriesFrom(uint32_t slot, FunctionRef<bool(const DisplayEntry&)> chosen);
  void addIds(DisplayEntry* first, DisplayEntry* last);
  DisplayEntry* take(uint32_t slot);
  DisplayEntry* removeAfter(DisplayEntry* previous, uint32_t slot);
  DisplayEntry* removeChosen(EntryIds& ids, uint32_t id, FunctionRef<bool(const DisplayEntry&)> chosen);
  DisplayEntry* bury(EntryIds& ids, DisplayEntry* removed);
  void freeDead();
  void place(RDView& view, DisplayEntry*& first, DisplayEntry*& last, DisplayEntry* placeholder);
  void insertAfter(DisplayEntry* previous, DisplayEntry* first, DisplayEntry* last);
  void reserveGroups(const DisplayEntry* first, const DisplayEntry* last);
  void joinGroup(DisplayEntry* previous, DisplayEntry& entry);
  EntryGroup& openGroupBehind(EntryGroup* before);
  void halve(EntryGroup& group);
  void leaveGroup(DisplayEntry* previous, const DisplayEntry& entry);
  // No picture has what takes its place.
  void seeNoMore(const DisplayEntry& entry);
  void countFor(const ElementRecord& record, int entries);
  // Whether `parts_` has those of an element.
  bool knowsParts(uint32_t id);
  DisplayEntry* entryOf(const ElementRecord* part);
  // The entries of an element came, went or show other records.
  void forgetOrder(uint32_t id) { runs_.erase(id), parts_.forget(id); }
  DisplayEntry* sortedPlace(RDView& view, DisplayEntry* first, DisplayEntry* last);

  EntryQueue lasting_;  // slot 0 while another one is current
  std::vector<EntryGroup> groups_;
  std::vector<uint32_t> emptyGroups_;
  RecordPool<DisplayEntry, 300> entries_;
  RecordPool<DisplayEntry, 100> temporaryEntries_;
  EntryIds ids_;
  size_t dead_ = 0;                          // in slot 0
  std::unordered_map<uint32_t, Runs> runs_;  // of ids with many in slot 0
  ChainIndex<uint32_t, const ElementRecord*, DisplayEntry> parts_;
  std::pmr::unsynchronized_pool_resource nodes_;
  EntryKeys lastOfKey_{&nodes_};
  std::list<ShownList> shown_;    // for each view that painted it
  LaterPasses unshown_{&nodes_};  // of no view
  LaterPasses* passes_ = &unshown_;
  std::unordered_map<const Cache*, size_t> counts_;           // of entries in slot 0, by the cache of their elements
  std::pair<const Cache* const, size_t>* counted_ = nullptr;  // the last of them: most elements share one
};

// The looks of a record in a list, never null; none when the list's table hides its key.
std::optional<const MatSymb*> symbologyOf(const DisplayList& list, const Pen& pen, const ElementRecord& record);

// Lists the records of an element that have the key (null: all) in the current slot, under the current clip set.
void assignElementToList(RDView& view, ElementRecord* head, uint32_t id, const SymbologyKey* key, const double* depth,
                         uint32_t flags);
