// Random sequences of this folder's exports, with dead handles and calls in the wrong order. The sanitizers watch.
#include <gtest/gtest.h>

#include "resources/symbology.h"
#include "tests/displaylist/fixture.h"
#include "tests/support/seeds.h"

namespace {

class Host {
 public:
  explicit Host(uint32_t seed) : random_(seed) {
    for (RDView*& view : views_) view = rd_createView();
    views_[1]->renderState.listAttributes |= 1;  // a sorted list
    caches_ = {nullptr, rd_createCache(0), rd_createCache(1)};
    elements_ = {nullptr};
    tables_ = {nullptr};
  }
  ~Host() {
    for (RDView* view : views_) rd_deleteView(view);
    flushDeferredDeletes();
    for (RDCache* cache : caches_) rd_deleteCache(cache);
  }

  void step() {
    RDView* view = pick(10) ? views_[pick(2)] : nullptr;
    RDElement* element = elements_[elements_.size() - 1 - pick(std::min<size_t>(elements_.size(), 30))];
    const uint32_t id = pick(12), flags = pick(4);
    const double* transform = pick(2) ? transform_ : nullptr;
    const double range[] = {-number(), -number(), -number(), number(), number(), number()};
    uint32_t ids[] = {pick(5), pick(5), 0};
    const uint32_t* clips = pick(2) ? ids : nullptr;
    switch (pick(47)) {
      case 0:
        return keep(caches_, rd_createCache(pick(2)));
      case 1:
        return keep(caches_, rd_createTransientCache());
      case 2:
        return pick(4) ? void() : rd_deleteCache(cache());
      case 3:
        return pick(4) ? void() : rd_resetCache(cache());
      case 4:
        rd_findElementByID(cache(), id);
        return;
      case 5:
        return rd_filterAndThinPolys(cache(), number(), pick(2));
      case 6:
      case 7:
        return keep(elements_, rd_beginElement(cache(), id, transform));
      case 8:
        return keep(elements_, rd_beginElement2d(cache(), id, transform, number()));
      case 9:
      case 10:
      case 11:
        return addBlob(element, {number(), number(), number()});
      case 12:
      case 13:
        rd_endElement(element);
        return;
      case 14:
        return rd_expandElement(element, transform);
      case 15:
        return rd_setPlacementTransform(element, transform);
      case 16:
        return rd_setElemMatSymb(element, symbologies_ + pick(3));
      case 17:
        return rd_setMatSymbIndex(element, pick(4));
      case 18:
        return rd_setSubElemMatSymb(element, pick(4), pick(2) ? symbologies_ : nullptr);
      case 19:
        rd_highlightElement(element, pick(2));
        return;
      case 20:
        return rd_setElemWireMode(element, pick(2), pick(2));
      case 21:
        return rd_deleteElement(element);
      case 22:
        return rd_deleteSubElement(element, pick(4));
      case 23:
        return pick(2) ? rd_selectMainList(view) : rd_selectAltList(view);
      case 24:
      case 25:
      case 26:
        return rd_assignElementToView(view, element, flags);
      case 27:
        rd_findElemHInView(view, id, clips, 3, found_);
        return;
      case 28:
        rd_selectElementIDsInView(view, 2, ids, clips, flags);
        return;
      case 29:
        rd_removeElementIDFromView(view, id, clips);
        return;
      case 30:
        return rd_defineClip(view, pick(5), piece());
      case 31:
        return rd_defineClipFill(view, pick(5), element);
      case 32:
        return rd_defineTransClip(view, pick(5), pick(2), transform, number(), piece());
      case 33:
        return rd_defineTransClipFill(view, pick(5), pick(2), transform, number(), element);
      case 34:
      case 35:
        rd_pushTransClip(view, pick(5));
        return;
      case 36:
        return rd_popTransClip(view);
      case 37:
        return pick(2) ? rd_popAll(view) : rd_defineRootTransform(view, transform);
      case 38:
        return rdi_pushTransClip(view, pick(2), transform, number(), piece());
      case 39:
        return rdi_pushTransClipFill(view, pick(2), transform, number(), element);
      case 40:
        rd_highlightTransClip(view, pick(5), pick(2));
        return;
      case 41:
        rd_checkIntersectClipSet(view, range, pick(2) ? range + 3 : nullptr);
        return;
      case 42: {
        std::vector<std::byte> buffer(std::min<uint32_t>(rd_getSizeCurrentClipSet(view), pick(5000)));
        rd_getCurrentClipSet(view, uint32_t(buffer.size()), buffer.data());
        return;
      }
      case 43:
        return keep(tables_, rd_createMultiMatTable());
      case 44:
        return pick(2) ? rd_deleteMultiMatTable(tables_[pick(tables_.size())])
                       : rd_selectMultiMatTable(view, tables_[pick(tables_.size())]);
      case 45:
        if (pick(2))
          rdi_pushBoundingRange(view, range);
        else if (pick(2))
          rdi_pushBoundingRange2d(view, range, number());
        else
          pick(2) ? rdi_popBoundingRange(view) : rdi_clearBoundingRange(view);
        return;
      default:
        return view ? paint(*view, element) : void();
    }
  }

  // Reads all that lists refer to, as a paint does.
  void look() {
    for (RDView* view : views_) {
      DisplayList& list = *view->currentList;
      expectSoundGroups(list);
      for (uint32_t slot = 0; slot < EntrySlots::count; ++slot) {
        const DisplayEntry* last = nullptr;
        for (DisplayEntry* e = list.queue(slot).head; e; last = e, e = e->queueNext) {
          ASSERT_TRUE(!last || !list.queue(slot).sorted || last->sortKey <= e->sortKey);
          if (e->isDead()) continue;
          ASSERT_NE(e->matSymb, nullptr);
          clipVisibility(view->renderState, *e);
          for (RDGeom* g = e->record->geometry; g; g = g->next) g->draw(view->drawContext);
          for (const ClipSetEntry* c = e->clipSet; c; c = c->parent)
            if (c->fillSource && c->fillSource->clip->definingElement)
              for (RDGeom* g = c->fillSource->clip->definingElement->geometry; g; g = g->next) g->isFilled();
        }
        ASSERT_EQ(list.queue(slot).tail, last);
      }
    }
  }

 private:
  uint32_t pick(size_t n) { return n ? uint32_t(random_() % n) : 0; }
  double number() {
    static const double odd[] = {0, 1e300, -1e300, HUGE_VAL, std::nan("")};
    return pick(12) ? pick(2000) * 0.01 : odd[pick(5)];
  }
  RDCache* cache() { return caches_[pick(caches_.size())]; }
  template <class T>
  void keep(std::vector<T>& all, T handle) {
    all.push_back(handle);
  }
  const ClipDefinitionPiece* piece() {
    if (!pick(4)) return nullptr;
    auto* p = reinterpret_cast<ClipDefinitionPiece*>(piece_);
    *p = {int32_t(pick(4)), nullptr};
    for (int i = 0; i < 3; ++i) p->planes[i] = {{number(), number(), number()}, number(), pick(2)};
    return p;
  }
  // What a paint does to a list: works in the other slots, then frees what was deleted meanwhile.
  void paint(RDView& view, RDElement* element) {
    DisplayList& list = *view.currentList;
    switch (pick(4)) {
      case 0:
        if (!cacheOfElement(element)) return;
        list.requestTemporarySlot(1 + pick(3));
        list.selectSlot(1 + pick(3));
        if (const SymbologyKey key = 1; list.temporary)
          assignElementToList(view, element, pick(12), pick(2) ? &key : nullptr, nullptr, AssignFlag::Transient);
        return list.selectSlot(0);
      case 1:
        for (DisplayEntry *previous = nullptr, *e = list.head; e;)
          if (e->isDead())
            e = list.removeAfter(previous);
          else
            previous = e, e = e->queueNext;
        return;
      case 2:
        for (RDView* v : views_)
          for (DisplayList* l : {v->mainList.get(), v->altList.get()}) {
            if (!l) continue;
            l->forEachEntry([](DisplayEntry& e) { e.record->flags &= ~ElementFlag::Held; });
            l->emptyTemporarySlots();
            l->clips.dropPopped();
          }
        return flushDeferredDeletes();
    }
  }

  std::mt19937 random_;
  RDView* views_[2];
  std::vector<RDCache*> caches_;
  std::vector<RDElement*> elements_;
  std::vector<RDMultiMatTable*> tables_;
  RDElement* found_[3];
  MatSymb symbologies_[3];
  double transform_[16] = {0, 1, 0, 2, 1, 0, 0, 3, 0, 0, 1, 4, 0, 0, 0, 1};
  alignas(8) std::byte piece_[16 + 3 * sizeof(ClipDefinitionPlane)];
};

TEST(Fuzz, AnyOrderOfCalls) {
  forEachSeed(40, [](uint32_t seed) {
    Host host(seed);
    for (int i = 0; i < 1500 && !testing::Test::HasFatalFailure(); ++i) {
      host.step();
      if (i % 10 == 0) host.look();
    }
  });
}

}  // namespace
