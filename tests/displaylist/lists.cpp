// Display lists through the host interface: entries, clips, tables, and what happens when listed things are deleted.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <map>
#include <random>

#include "draw/paint_mode.h"
#include "resources/symbology.h"
#include "tests/displaylist/fixture.h"

namespace {

struct Rows {
  double m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
};
Rows moved(double x, double y, double z) {
  Rows r;
  r.m[3] = x, r.m[7] = y, r.m[11] = z;
  return r;
}

// Convex pieces between x limits.
struct Slabs {
  alignas(8) std::byte bytes[4][16 + 2 * sizeof(ClipDefinitionPlane)];
  explicit Slabs(std::vector<std::pair<double, double>> limits) {
    for (size_t i = 0; i < limits.size(); ++i) {
      auto* piece = reinterpret_cast<ClipDefinitionPiece*>(bytes[i]);
      piece->count = 2;
      piece->next = i + 1 < limits.size() ? reinterpret_cast<ClipDefinitionPiece*>(bytes[i + 1]) : nullptr;
      piece->planes[0] = {{1, 0, 0}, limits[i].first, 0};
      piece->planes[1] = {{-1, 0, 0}, -limits[i].second, 0};
    }
  }
  const ClipDefinitionPiece* get() const { return reinterpret_cast<const ClipDefinitionPiece*>(bytes[0]); }
};

TEST(DisplayList, ListsAnElementOncePerClipSet) {
  const Workplace s;
  RDElement *a = s.listed(1), *b = s.listed(2);
  s.listed(3);
  rd_assignElementToView(s.view, b, 1);
  EXPECT_EQ(s.ids(), (Ids{1, 2, 3})) << "in its place";
  EXPECT_TRUE(s.list().head->queueNext->isHidden());
  rd_pushTransClip(s.view, 7);
  rd_assignElementToView(s.view, a, 0);
  rd_assignElementToView(s.view, a, 0);
  EXPECT_EQ(s.ids(), (Ids{1, 2, 3, 1}));
  const uint32_t in7[] = {7, 0}, in8[] = {8, 0}, any[] = {0};
  RDElement* found[2] = {};
  EXPECT_EQ(rd_findElemHInView(s.view, 1, nullptr, 1, found), 2);
  EXPECT_EQ(found[0], a);
  EXPECT_EQ(found[1], nullptr);
  EXPECT_EQ(rd_findElemHInView(s.view, 1, in7, 2, nullptr), 1);
  EXPECT_EQ(rd_checkElementIDInView(s.view, 1, in8), 0);
  EXPECT_EQ(rd_removeElementIDFromView(s.view, 1, in7), 1);
  EXPECT_EQ(s.ids(), (Ids{1, 2, 3}));
  EXPECT_EQ(rd_removeElementIDFromView(s.view, 1, any), 1);
  EXPECT_EQ(rd_removeElementIDFromView(s.view, 1, nullptr), 0);
  EXPECT_EQ(s.ids(), (Ids{2, 3}));
}

TEST(DisplayList, ReassigningLeavesNothingBehind) {
  const Workplace s;
  RDElement* e = rd_beginElement(s.cache, 2, nullptr);
  for (uintptr_t key : {1, 2, 3}) {
    rd_setMatSymbIndex(e, key);
    addBlob(e);
  }
  rd_endElement(e);
  s.listed(1);
  rd_assignElementToView(s.view, e, 0);
  s.listed(3);
  for (int i = 0; i < 100; ++i) rd_assignElementToView(s.view, e, 0);
  EXPECT_EQ(s.ids(), (Ids{1, 2, 2, 2, 3}));
  size_t entries = 0;
  for (const DisplayEntry* entry = s.list().head; entry; entry = entry->queueNext) ++entries;
  EXPECT_LE(entries, 8u);
}

// Walks take dead entries out, and none comes by a view that is not painted.
TEST(DisplayList, StaysSmallWhereNobodyPaints) {
  const Workplace s;
  RDElement* const e = s.listed(1);
  for (int i = 0; i < 5000; ++i) {
    rd_removeElementIDFromView(s.view, 1, nullptr);
    rd_assignElementToView(s.view, e, 0);
  }
  size_t entries = 0;
  for (const DisplayEntry* entry = s.list().head; entry; entry = entry->queueNext) ++entries;
  EXPECT_LT(entries, 2000u);
  EXPECT_EQ(s.ids(), Ids{1});
}

// Hosts delete parts one by one, and add to them, also where an element has thousands.
TEST(DisplayList, ShowsPartsUntilTheyGo) {
  const Workplace s;
  RDElement* const e = rd_beginElement(s.cache, 7, nullptr);
  const auto add = [=](SymbologyKey key) { rd_setMatSymbIndex(e, key), addBlob(e); };
  for (SymbologyKey key = 1; key <= 500; ++key) add(key);
  rd_endElement(e);
  const auto keys = [&] {
    std::vector<SymbologyKey> found;
    for (const DisplayEntry* entry = s.list().head; entry; entry = entry->queueNext)
      if (!entry->isDead()) found.push_back(entry->record->symbologyKey);
    return found;
  };
  std::vector<SymbologyKey> shown;
  std::mt19937 random(1);
  for (int i = 0; i == 0 || shown.size() > 1; ++i) {
    if (i % 100 == 0) rd_assignElementToView(s.view, e, 0), shown = keys();
    const SymbologyKey key = i % 4 ? shown[random() % shown.size()] : e->symbologyKey;
    if (i / 30 % 3 == 0)
      rd_expandElement(e, nullptr), add(key), add(shown.front()), rd_endElement(e);
    else
      rd_deleteSubElement(e, key), std::erase(shown, key);
    ASSERT_EQ(keys(), shown) << i;
  }
}

// An element with very many instances is found through their clip sets.
TEST(DisplayList, InstancesKeepTheirPlacesWhenTheyAreAssignedAgain) {
  const Workplace s;
  constexpr uint32_t count = 3 * EntryGroup::size;
  RDElement* e = s.element(7);
  const auto assignAll = [&] {
    for (uint32_t i = 1; i <= count; ++i) {
      rd_pushTransClip(s.view, i);
      rd_assignElementToView(s.view, e, 0);
      rd_popTransClip(s.view);
    }
  };
  const auto sets = [&] {
    std::vector<const ClipSetEntry*> found;
    for (const DisplayEntry* entry = s.list().head; entry; entry = entry->queueNext)
      if (!entry->isDead()) found.push_back(entry->clipSet);
    return found;
  };
  for (uint32_t i = 1; i <= count; ++i) rd_defineTransClip(s.view, i, 0, nullptr, 0, nullptr);
  assignAll();
  const auto once = sets();
  EXPECT_EQ(once.size(), count);
  assignAll();
  EXPECT_EQ(sets(), once);
  rd_expandElement(e, nullptr);  // with a symbology more it takes a second entry everywhere
  rd_setMatSymbIndex(e, 5);
  addBlob(e);
  rd_endElement(e);
  assignAll();
  EXPECT_EQ(sets().size(), 2 * count);
  assignAll();
  EXPECT_EQ(sets().size(), 2 * count);
  const uint32_t third[] = {3, 0}, id = 7;
  EXPECT_EQ(rd_selectElementIDsInView(s.view, 1, &id, third, AssignFlag::Hidden), 1);
  size_t hidden = 0;
  s.list().forEachOf(id, [&](const DisplayEntry& entry) { hidden += entry.isHidden(); });
  EXPECT_EQ(hidden, 2u);
  EXPECT_EQ(rd_removeElementIDFromView(s.view, 7, third), 1);
  assignAll();
  EXPECT_EQ(sets().size(), 2 * count);
}

TEST(DisplayList, InstancesComeAndGoOneByOne) {
  const Workplace s;
  constexpr uint32_t count = 3 * EntryGroup::size, id = 7, besideInTheTable = id + 2953;
  RDElement *const e = s.element(id), *const other = s.element(besideInTheTable);
  std::vector<bool> listed(count);
  std::minstd_rand random(1);
  for (uint32_t i = 1; i <= count; ++i) rd_defineTransClip(s.view, i, 0, nullptr, 0, nullptr);
  for (uint32_t step = 0; step < 20 * count; ++step) {
    const auto place = step < count ? step : uint32_t(random() % count);
    const uint32_t clips[] = {place + 1, 0};
    if (listed[place]) {
      ASSERT_EQ(rd_removeElementIDFromView(s.view, id, clips), 1);
    } else {
      rd_pushTransClip(s.view, place + 1);
      rd_assignElementToView(s.view, step % 50 ? e : other, 0);
      rd_assignElementToView(s.view, e, 0);
      rd_popTransClip(s.view);
    }
    listed[place] = !listed[place];
    ASSERT_EQ(rd_checkElementIDInView(s.view, id, clips), listed[place]);
    ASSERT_EQ(rd_findElemHInView(s.view, id, nullptr, 0, nullptr), std::ranges::count(listed, true));
  }
  expectSoundGroups(s.list());
}

TEST(DisplayList, SortedSlotKeepsItsOrder) {
  const Workplace s;
  s.view->renderState.view2d = true;
  s.view->renderState.listAttributes |= 1;
  for (const auto& [id, z] : {std::pair(1, 5.0), {2, 3.0}, {3, 5.0}, {4, 1.0}}) s.listed(id, {0, 0, z});
  EXPECT_EQ(s.ids(), (Ids{4, 2, 1, 3}));
  EXPECT_FALSE(s.list().requestSortedSlot(1)) << "one at most";
  rd_removeElementIDFromView(s.view, 3, nullptr);
  s.listed(5, {0, 0, 5});
  rd_removeElementIDFromView(s.view, 4, nullptr);
  s.list().removeEntries([](const DisplayEntry& entry) { return entry.id == 1; });
  for (const auto& [id, z] : {std::pair(6, 5.0), {7, 4.0}, {8, 0.0}, {9, 1.0}}) s.listed(id, {0, 0, z});
  EXPECT_EQ(s.ids(), (Ids{8, 9, 2, 7, 5, 6}));
  s.listed(9, {0, 0, 4});
  EXPECT_EQ(s.ids(), (Ids{8, 2, 7, 9, 5, 6})) << "assigned again at another depth";
  const DisplayEntry* last = nullptr;
  for (const DisplayEntry* e = s.list().head; e; last = e, e = e->queueNext)
    EXPECT_EQ((e->priority & EntryFlag::NewKey) != 0, !last || last->sortKey != e->sortKey) << e->id;
}

// Also when the view has been defined anew since.
TEST(DisplayList, WhatIsEditedKeepsItsPlaceInASortedSlot) {
  for (const bool flat : {true, false}) {
    const Workplace s;
    s.view->renderState.view2d = flat;
    s.view->renderState.listAttributes |= 1;
    ViewDefinition& def = s.view->renderState.def;
    def.rows[2] = {0, 0, 1}, def.near = -10, def.far = 10;
    for (const uint32_t id : {1, 2, 3}) s.listed(id, {0, 0, 5});
    def.far = 30;
    RDElement* const two = rd_beginElement(s.cache, 3, nullptr);
    for (const uintptr_t key : {1, 2}) rd_setMatSymbIndex(two, key), addBlob(two, {0, 0, 5});
    rd_endElement(two);
    rd_assignElementToView(s.view, two, 0);
    s.listed(1, {0, 0, 5});
    EXPECT_EQ(s.ids(), (Ids{1, 2, 3, 3})) << flat;
    def.far = 10;
    s.listed(4, {0, 0, 5});
    s.listed(2, {0, 0, 6});
    EXPECT_EQ(s.ids(), (Ids{1, 3, 3, 4, 2})) << flat;
    expectSoundGroups(s.list());
  }
}

TEST(DisplayList, GroupsOfSortedListsAreHalvedAsTheyGrow) {
  const Workplace s;
  s.view->renderState.view2d = true;
  s.view->renderState.listAttributes |= 1;
  constexpr uint32_t count = 20 * EntryGroup::size, step = 7919;
  for (uint32_t i = 0; i < count; ++i) s.listed(i + 1, {0, 0, double(i * step % count)});
  expectSoundGroups(s.list());
  size_t groups = 0;
  for (EntryGroup* group = s.list().groupOf(*s.list().head); group; group = s.list().groupAfter(*group)) ++groups;
  EXPECT_LE(groups, 40u);
  for (uint32_t i = 0; i < count; i += 1 + i % 3) rd_removeElementIDFromView(s.view, i + 1, nullptr);
  s.list().removeEntries([](const DisplayEntry& entry) { return entry.id % 5 == 0; });
  expectSoundGroups(s.list());
}

// Each instance has a clip set of its own; their boxes lie in the world, and move with them.
TEST(DisplayList, PlacedElementsShareGroups) {
  const Workplace s;
  constexpr uint32_t count = 3 * EntryGroup::size;
  const auto placeAt = [&](uint32_t id, double x, double y) {
    const double matrix[] = {0, -2, 0, x, 2, 0, 0, y, 0, 0, 2, 0, 0, 0, 0, 1};
    rd_defineTransClip(s.view, id, 0, matrix, 0, nullptr);
  };
  RDElement* e = rd_beginElement(s.cache, 7, nullptr);
  for (const double x : {0, 3}) addBlob(e, {x, 0, 0});
  rd_endElement(e);
  for (uint32_t i = 0; i < count; ++i) {
    placeAt(i + 1, 10 * i, 0);
    rd_pushTransClip(s.view, i + 1);
    rd_assignElementToView(s.view, e, 0);
    rd_popTransClip(s.view);
  }
  expectSoundGroups(s.list());
  EntryGroup& first = *s.list().groupOf(*s.list().head);
  EXPECT_EQ(first.count, EntryGroup::size);
  const auto expectBox = [&](Vec3d low, Vec3d high) {
    s.list().measure(first);
    EXPECT_TRUE(first.bounded);
    EXPECT_EQ(first.centre - first.half, low);
    EXPECT_EQ(first.centre + first.half, high);
  };
  constexpr double last = 10 * (EntryGroup::size - 1);
  expectBox({0, 0, 0}, {last, 6, 0});
  placeAt(5, 40, 100);
  expectBox({0, 0, 0}, {last, 106, 0});
  rd_highlightTransClip(s.view, 5, 1);
  s.list().measure(first);
  EXPECT_FALSE(first.bounded) << "what is highlighted is painted in a later pass too";
}

TEST(DisplayList, DeletedElementsLeaveEveryList) {
  const Workplace s;
  RDView* other = rd_createView();
  std::vector<RDElement*> e;
  for (uint32_t id = 0; id < 6; ++id) {
    e.push_back(s.listed(id));
    rd_assignElementToView(other, e.back(), 0);
  }
  rd_selectAltList(other);
  rd_assignElementToView(other, e[0], 0);
  rd_defineTransClipFill(s.view, 5, 0, nullptr, 0, e[3]);
  rd_pushTransClip(s.view, 5);
  EXPECT_NE(s.pen().clipSet->fillSource, nullptr);
  s.list().shownIn(*s.view).bookmark = s.list().tail;
  rd_deleteElement(e[0]);
  rd_deleteElement(e[3]);
  rd_deleteElement(e[5]);
  EXPECT_EQ(s.ids(), (Ids{1, 2, 4}));
  EXPECT_EQ(s.pen().clipSet->fillSource, nullptr);
  EXPECT_EQ(rd_checkElementIDInView(other, 0, nullptr), 0);
  RDCache* cache = rd_createCache(0);
  RDElement* lone = rd_beginElement(cache, 9, nullptr);
  addBlob(lone);
  rd_endElement(lone);
  rd_assignElementToView(s.view, lone, 0);
  rd_deleteCache(cache);
  EXPECT_EQ(s.ids(), (Ids{1, 2, 4}));
  rd_deleteView(other);
}

// A host may have a cache for each file, with elements that are numbered alike and lie under a clip of their own.
TEST(DisplayList, ACacheTakesAlongWhatItHadAndNothingElse) {
  const Workplace s;
  std::map<RDCache*, size_t> left;
  const auto expectLeft = [&] {
    std::map<RDCache*, size_t> found;
    for (const auto& file : left) found[file.first] = 0;
    for (const DisplayEntry* entry = s.list().head; entry; entry = entry->queueNext)
      if (!entry->isDead()) ++found[entry->record->cache];
    ASSERT_EQ(found, left);
  };
  for (uint32_t clip = 1; clip <= 2 * EntryGroup::size; ++clip) {
    RDCache* const file = rd_createCache(1);
    for (const uint32_t id : {1, 2, 3}) {
      RDElement* const e = rd_beginElement(file, id, nullptr);
      for (uintptr_t key = 1; key <= id; ++key) rd_setMatSymbIndex(e, key), addBlob(e);
      rd_endElement(e);
      for (const uint32_t place : {clip, 1000 + clip}) {
        if (place > 1000 && id != clip % 4) break;  // few lie in a second place, too
        rd_pushTransClip(s.view, place);
        rd_assignElementToView(s.view, e, 0);
        rd_popTransClip(s.view);
        left[file] += id;
      }
    }
  }
  expectLeft();
  for (bool empty = false; !left.empty(); empty = !empty) {
    const auto file = std::next(left.begin(), ptrdiff_t(left.size() / 2));
    if (empty) rd_resetCache(file->first), file->second = 0, expectLeft();
    rd_deleteCache(file->first);
    left.erase(file);
    expectLeft();
  }
}

TEST(DisplayList, WhatAPaintHoldsIsDeletedLater) {
  const Workplace s;
  RDElement *whole = s.listed(1), *part = rd_beginElement(s.cache, 2, nullptr);
  for (uintptr_t key : {1, 2}) {
    rd_setMatSymbIndex(part, key);
    addBlob(part, {}, int32_t(key));
  }
  rd_endElement(part);
  DisplayList& list = s.list();
  list.requestTemporarySlot(2);
  list.selectSlot(2);
  for (RDElement* e : {whole, part}) assignElementToList(*s.view, e, e->id, nullptr, nullptr, AssignFlag::Transient);
  list.selectSlot(0);
  rd_deleteElement(whole);
  rd_deleteElement(whole);
  rd_deleteSubElement(part, 1);
  EXPECT_EQ(rd_findElementByID(s.cache, 1), nullptr);
  EXPECT_EQ(part->symbologyKey, 2u);
  list.selectSlot(2);
  std::vector<int32_t> tags;
  for (const DisplayEntry* e = list.head; e; e = e->queueNext)
    tags.push_back(static_cast<Blob*>(e->record->geometry)->tag);
  EXPECT_EQ(tags, (std::vector<int32_t>{0, 1, 2})) << "all is there until the paint is over";
  flushDeferredDeletes();
  EXPECT_EQ(s.ids(), Ids{2});
  EXPECT_EQ(list.head->record, part);
  list.emptyTemporarySlots();
  EXPECT_EQ(s.ids(), Ids{});

  s.cache->inPaint = true;
  RDElement* last = s.listed(3);
  rd_deleteCache(s.cache);
  EXPECT_EQ(cacheOfElement(last), nullptr);
  EXPECT_EQ(last->id, 3u) << "still there for the paint";
  flushDeferredDeletes();
  EXPECT_EQ(s.ids(), Ids{});
}

// The host may still have a handle with that address, of a cache that it deleted before.
TEST(DisplayList, KeepsItsOwnCaches) {
  const Workplace s;
  Cache& scratch = s.list().scratch();
  RDElement* e = rd_beginElement(&scratch, 1, nullptr);
  rd_resetCache(&scratch);
  rd_deleteCache(&scratch);
  EXPECT_EQ(cacheOfElement(e), &scratch);
}

TEST(Clips, ComposeTransformsAndPlanes) {
  const Workplace s;
  ClipTree& clips = s.list().clips;
  EXPECT_EQ(rd_pushTransClip(s.view, 1), 0);
  ClipSetEntry* outer = s.pen().clipSet;
  Rows turn = moved(10, 0, 0);
  turn.m[0] = turn.m[5] = 0, turn.m[1] = -1, turn.m[4] = 1;  // x goes to y
  const Slabs slab({{-1, 1}});
  rd_defineTransClip(s.view, 1, 0, turn.m, 3, slab.get());
  rd_defineTransClip(s.view, 2, 0, moved(5, 0, 0).m, 4, slab.get());
  rd_defineTransClip(s.view, 3, 1, moved(5, 0, 0).m, 0, nullptr);
  EXPECT_EQ(rd_pushTransClip(s.view, 2), 1);
  const ClipSetEntry* inner = s.pen().clipSet;
  EXPECT_EQ(inner->transform.point({1, 0, 0}), (Vec3d{10, 6, 0}));
  EXPECT_EQ(inner->depthOffset, 7);
  rd_popTransClip(s.view);
  EXPECT_EQ(s.pen().clipSet, outer);
  rd_pushTransClip(s.view, 2);
  EXPECT_EQ(s.pen().clipSet, inner) << "the same entry again";
  rd_popTransClip(s.view);
  rd_pushTransClip(s.view, 3);
  EXPECT_EQ(s.pen().clipSet->transform.point({1, 0, 0}), (Vec3d{11, 5, 0}))
      << "turned by itself, moved by the outer one";

  // Both slabs are |y - 0| <= 1 and |y - 5| <= 1: nothing is in both until the outer one moves.
  rd_popTransClip(s.view);
  rd_pushTransClip(s.view, 2);
  const uint32_t path[] = {2, 1, 0}, wrong[] = {1, 2, 0};
  EXPECT_TRUE(clipSetMatchesIds(s.pen().clipSet, path));
  EXPECT_FALSE(clipSetMatchesIds(s.pen().clipSet, wrong));
  RangeRecord range;
  const double box[] = {-0.5, 0, 0, 0.5, 1, 1};
  range.set3d(box);
  RDRenderState& state = s.view->renderState;
  state.pixelsPerUnit[0] = 1000;
  EXPECT_EQ(classifyRangeInClip(state, range, *s.pen().clipSet, defaultMatSymb), Visibility::Outside);
  const Slabs wide({{-9, 9}});
  rd_defineClip(s.view, 1, wide.get());
  EXPECT_EQ(classifyRangeInClip(state, range, *s.pen().clipSet, defaultMatSymb), Visibility::Inside);
  rd_defineRootTransform(s.view, moved(0, 0, 1).m);
  EXPECT_EQ(s.pen().clipSet, &clips.rootTransform);
  rd_pushTransClip(s.view, 2);
  const ClipSetEntry* under = s.pen().clipSet;
  rd_defineRootTransform(s.view, moved(0, 0, 2).m);
  EXPECT_EQ(under->transform.translation.z, 2) << "what lies below the root moves with it";
  rd_defineRootTransform(s.view, nullptr);
  EXPECT_EQ(s.pen().clipSet, &clips.root);
}

TEST(Clips, EntriesFollowARedefinedClip) {
  const Workplace s;
  s.view->renderState.pixelsPerUnit[0] = 1000;
  const Slabs near({{-2, 2}}), far({{50, 60}}), across({{0.5, 60}});
  rd_defineTransClip(s.view, 1, 0, nullptr, 0, near.get());
  rd_pushTransClip(s.view, 1);
  RDElement* e = s.listed(1);
  DisplayEntry& entry = *s.list().head;
  const auto visibility = [&] { return clipVisibility(s.view->renderState, entry); };
  EXPECT_EQ(visibility(), Visibility::Inside);
  rd_defineClip(s.view, 1, far.get());
  EXPECT_EQ(visibility(), Visibility::Outside);
  rd_expandElement(e, nullptr);
  addBlob(e, {55, 0, 0});
  rd_endElement(e);
  EXPECT_EQ(visibility(), Visibility::Crossing);
  EXPECT_EQ(rd_highlightTransClip(s.view, 1, 1), 1);
  EXPECT_EQ(rd_highlightTransClip(s.view, 1, 1), 0);
  EXPECT_TRUE(entry.clipSet->stateBits & ClipState::Highlighted);
}

TEST(Clips, RoundingIsForgivenAndNothingElse) {
  const Workplace s;
  const Slabs slab({{-1, 1}});
  rd_defineTransClip(s.view, 1, 0, nullptr, 0, slab.get());
  rd_pushTransClip(s.view, 1);
  for (const double beyond : {1e-7, 1e-3}) {
    RangeRecord range;
    const double box[] = {0, 0, 0, 1 + beyond, 0, 0};
    range.set3d(box);
    EXPECT_EQ(classifyRangeInClip(s.view->renderState, range, *s.pen().clipSet, defaultMatSymb),
              beyond < 1e-6 ? Visibility::Inside : Visibility::Crossing)
        << beyond;
  }
}

TEST(Clips, EndlessRangesCross) {
  const Workplace s;
  const Slabs slab({{-1, 1}});
  rd_defineTransClip(s.view, 1, 0, nullptr, 0, slab.get());
  rd_pushTransClip(s.view, 1);
  for (const double end : {HUGE_VAL, std::nan("")}) {
    RangeRecord range;
    const double box[] = {0, 0, 0, 0, end, 0};
    range.set3d(box);
    for (const bool perspective : {false, true}) {
      s.view->renderState.def.perspective = perspective;
      EXPECT_EQ(classifyRangeInClip(s.view->renderState, range, *s.pen().clipSet, defaultMatSymb), Visibility::Crossing)
          << end;
    }
  }
}

TEST(Clips, PlanesStayOnTheirPointsUnderAnyScale) {
  const Workplace s;
  s.view->renderState.def.far = 1000;
  alignas(8) std::byte place[16 + sizeof(ClipDefinitionPlane)];
  auto* piece = reinterpret_cast<ClipDefinitionPiece*>(place);
  *piece = {1, nullptr};
  piece->planes[0] = {{-std::sqrt(0.5), -std::sqrt(0.5), 0}, 0, 0};  // x + y <= 0
  for (const double x : {3.0, -3.0}) {
    Rows rows;
    rows.m[0] = x;
    rd_defineTransClip(s.view, 1, 0, rows.m, 0, piece);
    rd_pushTransClip(s.view, 1);
    const Vec3d n = s.pen().clipSet->planeSets->normal;
    EXPECT_NEAR(dot(n, {x, -1, 0}), 0, 1e-12);
    EXPECT_LT(n.y, 0);
    rd_popTransClip(s.view);
  }
}

TEST(Clips, TemporaryOnesEndWithThePaint) {
  const Workplace s;
  DisplayList& list = s.list();
  const Slabs slab({{-1, 1}});
  rd_defineTransClip(s.view, 1, 0, nullptr, 0, slab.get());
  rd_defineTransClip(s.view, 2, 0, moved(5, 0, 0).m, 0, nullptr);
  rd_pushTransClip(s.view, 1);
  ClipSetEntry* lasting = s.pen().clipSet;
  RDElement* e = s.element(4);
  for (bool held : {false, true}) {
    rdi_pushTransClip(s.view, 0, nullptr, 0, slab.get());
    rdi_pushTransClipFill(s.view, 0, nullptr, 0, e);
    EXPECT_EQ(static_cast<Blob*>(s.pen().clipSet->clip->definingElement->geometry)->tag, 0);
    EXPECT_EQ(list.clips.lasting(s.pen().clipSet), lasting) << "what the host lists outlives them";
    rd_defineTransClip(s.view, 2, 0, moved(9, 0, 0).m, 0, nullptr);
    EXPECT_EQ(rd_pushTransClip(s.view, 2), 1);
    EXPECT_EQ(s.pen().clipSet->transform.point({}), (Vec3d{5, 0, 0})) << "definitions are refused meanwhile";
    rd_assignElementToView(s.view, e, 0);
    EXPECT_EQ(list.tail->clipSet->parent, lasting) << "a clip with an id holds on";
    if (held) {
      list.requestTemporarySlot(1);
      list.selectSlot(1);
      assignElementToList(*s.view, e, 4, nullptr, nullptr, AssignFlag::Transient);
      list.selectSlot(0);
    }
    rd_popAll(s.view);
    EXPECT_EQ(s.pen().clipSet, &list.clips.root);
    if (held) {
      EXPECT_NE(list.queue(1).head->clipSet->planeSets, nullptr) << "kept for the entry";
      s.pen().clipSet = list.queue(1).head->clipSet;  // as while it is drawn, when a callback may pop once more
      rd_popAll(s.view);
      EXPECT_EQ(s.pen().clipSet, &list.clips.root);
      rd_defineTransClip(s.view, 1, 0, moved(7, 0, 0).m, 0, nullptr);
      EXPECT_EQ(lasting->transform.point({}), (Vec3d{7, 0, 0})) << "parts move on while glass waits";
      list.emptyTemporarySlots();
      list.clips.dropPopped();
    }
    EXPECT_EQ(rd_pushTransClip(s.view, 1), 1);
    EXPECT_EQ(s.pen().clipSet, lasting);
    size_t copies = 0;
    list.bounds().forEachGeometry([&](const RDGeom&) { ++copies; });
    EXPECT_EQ(copies, 0u) << "of the elements that bounded them";
  }
}

// The same clips within each other in many ways: the ids from the inside out say which.
TEST(Clips, AreNamedByThoseAroundThem) {
  const Workplace s;
  std::minstd_rand random(1);
  RDElement* const e = s.element(1);
  for (uint32_t id = 1; id <= 6; ++id) rd_defineTransClip(s.view, id, 0, nullptr, 0, nullptr);
  for (int i = 0; i < 200; ++i) {
    for (uint32_t depth = random() % 4; depth; --depth) rd_pushTransClip(s.view, 1 + uint32_t(random() % 6));
    rd_assignElementToView(s.view, e, 0);
    rd_popAll(s.view);
  }
  for (uint32_t inner = 1; inner <= 6; ++inner)
    for (uint32_t outer = 0; outer <= 6; ++outer) {
      const uint32_t ids[] = {inner, outer, 0};
      int32_t there = 0;
      s.list().forEachOf(1, [&](const DisplayEntry& entry) { there += clipSetMatchesIds(entry.clipSet, ids); });
      EXPECT_EQ(rd_findElemHInView(s.view, 1, ids, 0, nullptr), there) << inner << " in " << outer;
      if (outer % 2 == 0) { EXPECT_EQ(rd_removeElementIDFromView(s.view, 1, ids), there > 0); }
    }
}

// The same question to the clip set and to what the host reads from it.
TEST(Clips, BufferHoldsTheSameRegion) {
  const Workplace s;
  ViewDefinition& def = s.view->renderState.def;
  def.rows[2][2] = 1;
  def.origin[2] = 100;
  def.far = 200;
  EXPECT_EQ(rd_getSizeCurrentClipSet(s.view), 0u);
  const double y[16] = {0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};  // x and y change places
  const Slabs first({{0, 4}, {6, 9}}), second({{1, 3}, {3, 5}, {8, 9}}), third({{2, 20}});
  rd_defineTransClip(s.view, 1, 0, nullptr, 0, first.get());
  rd_defineTransClip(s.view, 2, 0, y, 0, second.get());
  rd_defineTransClip(s.view, 3, 0, nullptr, 0, third.get());
  for (uint32_t id : {1, 2, 3}) rd_pushTransClip(s.view, id);
  const uint32_t size = rd_getSizeCurrentClipSet(s.view), block = offsetof(ClipDefinitionPiece, planes) + 6 * 40;
  EXPECT_EQ(size, 6 * block);
  std::vector<uint64_t> buffer(size / 8);
  EXPECT_EQ(rd_getCurrentClipSet(s.view, block - 1, buffer.data()), nullptr);
  const ClipDefinitionPiece* short1 = rd_getCurrentClipSet(s.view, size - 1, buffer.data());
  EXPECT_EQ(reinterpret_cast<const std::byte*>(short1), reinterpret_cast<std::byte*>(buffer.data()) + 4 * block);
  const ClipDefinitionPiece* chain = rd_getCurrentClipSet(s.view, size, buffer.data());

  RDView* copy = rd_createView();
  copy->renderState.def = def;
  rd_defineTransClip(copy, 1, 0, nullptr, 0, chain);
  rd_pushTransClip(copy, 1);
  int inside = 0;
  for (double px = -0.5; px < 11; ++px)
    for (double py = -0.5; py < 11; ++py) {
      const double p[] = {px, py, 0};
      const bool inX = (px > 0 && px < 4) || (px > 6 && px < 9);
      const bool inY = (py > 2 && py < 5) || (py > 8 && py < 9);  // the third clip is turned by the second
      const bool expected = inX && inY;
      EXPECT_EQ(rd_checkIntersectClipSet(s.view, p, nullptr), expected) << px << ' ' << py;
      EXPECT_EQ(rd_checkIntersectClipSet(copy, p, nullptr), expected) << px << ' ' << py;
      inside += expected;
    }
  EXPECT_GT(inside, 10);
  const double left[] = {-5, 2.5, 0}, right[] = {3, 0, 0}, up[] = {0, 1, 0}, behind[] = {3, 2, 300};
  EXPECT_EQ(rd_checkIntersectClipSet(s.view, left, right), 1);
  EXPECT_EQ(rd_checkIntersectClipSet(s.view, left, up), 0);
  EXPECT_EQ(rd_checkIntersectClipSet(s.view, behind, nullptr), 0);
  EXPECT_EQ(rd_checkIntersectClipSet(s.view, behind, behind), 0);
  rd_deleteView(copy);
}

TEST(AltList, TakesOverClipsLightsAndSymbology) {
  const Workplace s;
  const MatSymb red = MatSymb::ofColor(0xFF);
  const Slabs slab({{-1, 1}});
  rd_defineTransClip(s.view, 1, 0, moved(1, 0, 0).m, 0, slab.get());
  rd_defineTransClip(s.view, 2, 0, moved(5, 0, 0).m, 0, nullptr);
  rd_pushTransClip(s.view, 1);
  rdi_pushTransClipFill(s.view, 0, moved(1, 0, 0).m, 0, s.element(1));
  s.pen().matSymb = &red;
  LightRecord light;
  light.clipSet = s.pen().clipSet->parent;
  s.list().lights.append(light);
  const DisplayList& main = s.list();
  for (int i = 0; i < 2; ++i) rd_selectAltList(s.view);
  DisplayList& alt = s.list();
  ASSERT_NE(&alt, &main);
  EXPECT_EQ(s.pen().clipSet->transform.translation.x, 2);
  EXPECT_EQ(cacheOfElement(s.pen().clipSet->clip->definingElement), alt.boundsCache.get());
  EXPECT_EQ(alt.lights.head()->clipSet, s.pen().clipSet->parent);
  EXPECT_EQ(alt.lights.head()->next, nullptr);
  EXPECT_EQ(s.pen().matSymb, &red);
  rd_popAll(s.view);
  EXPECT_EQ(rd_pushTransClip(s.view, 2), 1) << "the main list has defined it";
  EXPECT_EQ(s.pen().clipSet->transform.translation.x, 5);
  EXPECT_EQ(rd_pushTransClip(s.view, 3), 0);
  rd_selectMainList(s.view);
  EXPECT_EQ(&s.list(), &main);
}

TEST(MultiMat, GivesElementsTheirLooks) {
  const Workplace s;
  const MatSymb red = MatSymb::ofColor(0xFF), blue = MatSymb::ofColor(0xFF0000);
  RDElement* e = rd_beginElement(s.cache, 1, nullptr);
  rd_setMatSymbIndex(e, 5);
  addBlob(e);
  rd_endElement(e);
  s.pen().matSymb = &blue;
  const auto looks = [&]() -> const MatSymb* {
    rd_removeElementIDFromView(s.view, 1, nullptr);
    rd_assignElementToView(s.view, e, 0);
    const DisplayEntry* entry = s.list().tail;
    return entry && !entry->isDead() ? entry->matSymb : nullptr;
  };
  EXPECT_EQ(looks(), &blue) << "a key that the table lacks";
  RDMultiMatTable* table = rd_createMultiMatTable();
  EXPECT_EQ(table->setEntry(0, &red), reinterpret_cast<SymbologyKey>(&red));
  table->setEntry(5, &red);
  rd_selectMultiMatTable(s.view, table);
  EXPECT_EQ(looks(), &red);
  table->setEntry(5, nullptr);
  EXPECT_EQ(looks(), nullptr);
  rd_deleteMultiMatTable(table);
  rd_deleteMultiMatTable(table);
  rd_selectMultiMatTable(s.view, table);
  EXPECT_EQ(s.list().currentMultiMatTable, &s.list().ownMultiMatTable);
}

}  // namespace
