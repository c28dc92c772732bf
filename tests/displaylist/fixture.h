// Geometry that only counts, and a view with a cache, for tests through the host interface.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "displaylist/builder.h"
#include "displaylist/display_list.h"
#include "rendara.h"
#include "view/view.h"

struct Blob : RDGeom {
  int32_t tag = 0;
  Vec3f* points = nullptr;

  void draw(RDDrawContext&) override {}
  GeomCode classify(GeomByType&) override { return GeomCode::Points; }
  RDGeom* clone(GenericPool& pool) const override {
    Blob* copy = pool.make<Blob>();
    copy->tag = tag;
    copy->points = pool.array<Vec3f>(1);
    *copy->points = *points;
    return copy;
  }
  void releaseStorage(GenericPool& pool) override {
    pool.free(points);
    pool.free(this);
  }
};

// Adds a point to an open element, as the adders of other folders do.
template <class Kind = Blob>
void addBlob(RDElement* element, Vec3d p = {}, int32_t tag = 0) {
  OpenElementState* builder = builderOf(element);
  if (!builder) return;
  builder->setOriginOnce(p);
  Vec3f* local = builder->cache->geometryPool.array<Vec3f>(1);
  builder->toLocal(1, &p, local);
  element->growRange(1, local);
  Blob* blob = builder->add<Kind>();
  blob->tag = tag;
  blob->points = local;
}

struct Workplace {
  RDCache* cache = rd_createCache(1);
  RDView* view = rd_createView();

  ~Workplace() {
    rd_deleteView(view);
    rd_deleteCache(cache);
  }
  DisplayList& list() const { return *view->currentList; }
  Pen& pen() const { return list().pen(*view); }
  RDElement* element(uint32_t id, Vec3d p = {}) const {
    RDElement* e = rd_beginElement(cache, id, nullptr);
    addBlob(e, p);
    rd_endElement(e);
    return e;
  }
  RDElement* listed(uint32_t id, Vec3d p = {}) const {
    RDElement* e = element(id, p);
    rd_assignElementToView(view, e, 0);
    return e;
  }
  // Ids of the live entries of the current slot, in order.
  std::vector<uint32_t> ids() const {
    std::vector<uint32_t> ids;
    for (const DisplayEntry* entry = list().head; entry; entry = entry->queueNext)
      if (!entry->isDead()) ids.push_back(entry->id);
    return ids;
  }
};

using Ids = std::vector<uint32_t>;

// Each entry of the main slot is in one group, with those beside it.
inline void expectSoundGroups(DisplayList& list) {
  const DisplayEntry* entry = list.head;
  for (EntryGroup* group = entry ? list.groupOf(*entry) : nullptr; group; group = list.groupAfter(*group)) {
    ASSERT_EQ(group->first, entry);
    ASSERT_LE(group->count, EntryGroup::size);
    for (uint32_t left = group->count; left > 0 && entry; --left, entry = entry->queueNext) {
      ASSERT_EQ(list.groupOf(*entry), group);
      ASSERT_EQ(entry == group->last, left == 1);
    }
  }
  ASSERT_EQ(entry, nullptr);
}
