#include "displaylist/cache.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <unordered_set>
#include <utility>

#include "base/settle.h"
#include "displaylist/builder.h"
#include "displaylist/display_list.h"
#include "displaylist/image_tiles.h"
#include "resources/texture.h"

namespace {

uintptr_t address(const ElementRecord* record) { return reinterpret_cast<uintptr_t>(record); }

// What lives: caches, and the blocks that their records lie in.
struct Registry {
  std::mutex lock;
  std::unordered_set<Cache*> caches;
  std::vector<Cache*> transient;  // those whose elements may go to another one
  std::map<uintptr_t, Cache*, std::greater<>> blocks;
  std::pair<uintptr_t, Cache*> lastHit{};
  std::vector<Cache*> deferred;    // with elements whose deletion waits
  std::vector<Cache*> condemned;   // deleted while a paint draws from them
  std::atomic<int32_t> waits = 0;  // DeletionsWait that live
};

Registry& registry() {
  static auto& r = *new Registry;  // outlives every static object that owns a cache
  return r;
}

bool holds(uintptr_t block, const ElementRecord* record) {
  const uintptr_t offset = address(record) - block;
  return offset < RDCache::blockRecords * sizeof(ElementRecord) && offset % sizeof(ElementRecord) == 0;
}

bool unregister(Cache* cache) {
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  if (!r.caches.erase(cache)) return false;
  std::erase(r.deferred, cache);
  std::erase(r.transient, cache);
  for (Cache* other : r.transient)
    if (other->transientTarget == cache) other->transientTarget = nullptr;
  return true;
}

void destroy(Cache* cache) {
  cache->unlist();
  delete cache;
}

// Its handles die at once; what a paint draws from stays until flushDeferredDeletes.
void release(Cache* cache) {
  if (!unregister(cache)) return;
  cache->retire();
  if (cache->inPaint || DeletionsWait::now()) {
    cache->deleteListed();
    Registry& r = registry();
    std::lock_guard guard(r.lock);
    r.condemned.push_back(cache);
  } else {
    destroy(cache);
  }
}

bool isDrawn(const ElementRecord* chain) {
  if (DeletionsWait::now()) return true;
  for (const ElementRecord& record : records(chain))
    if (record.isHeld()) return true;
  return false;
}

template <class F>
void forEachCache(F f) {
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  for (Cache* cache : r.caches) f(*cache);
}

}  // namespace

RDCache::RDCache(bool isHashed) : hashed(isHashed) { openBlock(); }
RDCache::~RDCache() { retire(); }

// All records of a fresh block count as given back until they are taken, so that a stale handle is told from them.
void RDCache::openBlock() {
  const std::span<ElementRecord> unused = records_.unused();
  for (ElementRecord& record : unused) (::new (&record) ElementRecord)->flags = ElementFlag::Free;
  blocks_.push_back(unused.data());
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  r.blocks[address(unused.data())] = this;
}

void RDCache::retire() {
  settleVertices();  // draws may wait for those of its meshes
  if (std::exchange(hasImageTiles, false)) forgetImageTiles(*this);
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  for (const ElementRecord* block : blocks_) r.blocks.erase(address(block));
  r.lastHit = {};
}

// A host may have a cache for each of thousands of files: then the others are not looked through for each that goes.
void RDCache::unlist() {
  if (!std::exchange(listed, false)) return;
  bool all = owned || elementCount_ > countEntries() / 4;
  const auto forEachListed = [this](FunctionRef<void(ElementRecord&)> act) {
    for (ElementRecord* block : blocks_)
      for (ElementRecord& record : std::span(block, blockRecords))
        if (record.flags & ElementFlag::Listed) act(record);
  };
  if (!all)
    forEachListed([&](ElementRecord& record) {
      record.flags |= ElementFlag::Free;
      all = all || record.flags & ElementFlag::ListedApart;
    });
  if (all) return forgetElements([this](const ElementRecord& record) { return record.cache == this; });
  forgetElementsOf(*this, forEachListed);
}

void RDCache::reset() {
  clear();
  thinSwitch = false;
  thinTolerance = 0;
  smoothCosine = 0.7f;
  isTransientTarget = inPaint = false;
}

void RDCache::clear() {
  unlist();
  std::lock_guard guard(lock_);
  retire();
  blocks_.clear();
  records_.clear();
  openBlock();
  ids_.clear();
  idleBuilders_.clear();
  for (const auto& builder : builders_) idleBuilders_.push_back(builder.get());
  parts = {};
  deferred_.clear(), unlisted_ = 0;
  elementCount_ = deferredCount_ = 0;
  geometryPool.clear();
  glyphs_.clear();
  textures_.clear();
}

void RDCache::keepGlyphs(const std::shared_ptr<GlyphStore>& glyphs) {
  if (std::ranges::find(glyphs_, glyphs) != glyphs_.end()) return;
  // Those of fonts that the host has deleted go when no text has them any more.
  std::unordered_set<const GlyphStore*> used;
  if (!glyphs_.empty()) forEachGeometry([&](const RDGeom& geometry) { used.insert(geometry.fonts()); });
  std::erase_if(glyphs_, [&](const auto& known) { return !used.contains(known.get()); });
  glyphs_.push_back(glyphs);
}

TextureRecord* RDCache::keepTexture(std::unique_ptr<TextureRecord> texture) {
  std::lock_guard guard(lock_);
  TextureRecord* const kept = texture.get();
  textures_[kept] = std::move(texture);
  return kept;
}

void RDCache::dropTexture(const TextureRecord* texture) {
  std::lock_guard guard(lock_);
  textures_.erase(texture);
}

ElementRecord* RDCache::takeRecord(uint32_t id) {
  ElementRecord* record = records_.take();
  if (records_.unused().data() != blocks_.back()) openBlock();
  record->id = id;
  record->cache = this;
  return record;
}

ElementRecord* RDCache::newElementRecord(uint32_t id) {
  std::lock_guard guard(lock_);
  ElementRecord* record = takeRecord(id);
  if (hashed) ids_.insert(record);
  ++elementCount_;
  return record;
}

ElementRecord* RDCache::newSubElementRecord(ElementRecord& head) {
  std::lock_guard guard(lock_);
  ElementRecord* record = takeRecord(head.id);
  record->flags = (head.flags & (ElementFlag::TwoD | ElementFlag::WireMode)) | ElementFlag::SubElement;
  record->origin = head.origin;
  record->head = &head;
  return record;
}

ElementRecord* RDCache::copyElement(const ElementRecord& source) {
  ElementRecord* head = nullptr;
  ElementRecord** link = &head;
  for (const ElementRecord& from : records(&source)) {
    ElementRecord* copy = head ? newSubElementRecord(*head) : newElementRecord(source.id);
    *link = copy;
    link = &copy->next;
    static_cast<RangeRecord&>(*copy) = from;
    copy->flags =
        from.flags & (ElementFlag::TwoD | ElementFlag::SubElement | ElementFlag::OwnSymbology | ElementFlag::HasIcon);
    copy->hasAreas = from.hasAreas;
    copy->symbologyKey = from.symbologyKey;
    copy->matSymb = from.matSymb;
    copy->geometry = nullptr;
    RDGeom** end = &copy->geometry;
    for (const RDGeom* geometry = from.geometry; geometry; geometry = geometry->next)
      if (RDGeom* clone = geometry->clone(geometryPool)) {
        clone->next = nullptr;
        *end = clone;
        end = &clone->next;
      }
  }
  return head;
}

ElementRecord* RDCache::find(uint32_t id) {
  std::lock_guard guard(lock_);
  return hashed ? ids_.find(id) : nullptr;
}

void RDCache::openBuilder(ElementRecord* head, double depth, const double* transform) {
  std::lock_guard guard(lock_);
  parts.forget(head);
  if (idleBuilders_.empty()) idleBuilders_.push_back(builders_.emplace_back(new OpenElementState).get());
  OpenElementState* builder = idleBuilders_.back();
  idleBuilders_.pop_back();
  auto tessellator = std::move(builder->tessellator);
  *builder = {};
  builder->tessellator = std::move(tessellator);
  builder->cache = this;
  builder->head = head;
  builder->depth = builder->origin.z = depth;
  builder->setPlacement(transform);
  head->builder = builder;
}

void RDCache::closeBuilder(ElementRecord* head) {
  std::lock_guard guard(lock_);
  idleBuilders_.push_back(std::exchange(head->builder, nullptr));
}

void RDCache::deleteElement(ElementRecord* head) {
  if (isTransientTarget || head->flags & (ElementFlag::SubElement | ElementFlag::DeletePending)) return;
  if (hasImageTiles) forgetImageTile(head);
  const bool drawn = isDrawn(head);
  if (drawn) defer(head);  // first: without memory for that all stays as it is
  {
    std::lock_guard guard(lock_);
    if (hashed && !ids_.remove(head)) return;
    drawn ? ++deferredCount_ : --elementCount_;
  }
  if (!drawn) freeRecords(head);
}

void RDCache::deleteListed() {
  constexpr uint32_t others = ElementFlag::Free | ElementFlag::SubElement | ElementFlag::Open;
  for (ElementRecord* block : blocks_)
    for (ElementRecord& record : std::span(block, blockRecords))
      if (record.flags & ElementFlag::Listed && !(record.flags & others)) deleteElement(&record);
}

void RDCache::deleteRecords(ElementRecord* chain) { isDrawn(chain) ? defer(chain) : freeRecords(chain); }

void RDCache::defer(ElementRecord* chain) {
  if (deferred_.empty()) {
    Registry& r = registry();
    std::lock_guard guard(r.lock);
    r.deferred.push_back(this);
  }
  deferred_.push_back(chain);
  for (ElementRecord& record : records(chain)) record.flags |= ElementFlag::DeletePending;
  if (!DeletionsWait::now()) unlistDeferred();
}

void RDCache::unlistDeferred() {
  while (unlisted_ < deferred_.size()) unlistElement(deferred_[unlisted_++]);
}

void RDCache::freeRecords(ElementRecord* chain) {
  for (ElementRecord& record : records(chain)) record.flags |= ElementFlag::Free;
  forgetElement(chain);
  parts.forget(chain);
  while (chain) {
    ElementRecord* record = std::exchange(chain, chain->next);
    releaseGeomList(geometryPool, std::exchange(record->geometry, nullptr));
    std::lock_guard guard(lock_);
    record->flags = ElementFlag::Free;
    records_.giveBack(record);
  }
}

void RDCache::flushDeletes() {
  if (deferred_.empty()) return;
  if (deferredCount_ == elementCount_) return clear();
  unlisted_ = 0;
  for (ElementRecord* chain : std::exchange(deferred_, {})) freeRecords(chain);
  elementCount_ -= std::exchange(deferredCount_, 0);
}

void RDCache::forEachGeometry(FunctionRef<void(const RDGeom&)> visit) {
  std::lock_guard guard(lock_);
  for (const ElementRecord* block : blocks_)
    for (const ElementRecord& record : std::span(block, blockRecords))
      for (const RDGeom* geometry = record.flags & ElementFlag::Free ? nullptr : record.geometry; geometry;
           geometry = geometry->next)
        visit(*geometry);
}

Cache* cacheOfElement(const ElementRecord* element) {
  if (!element) return nullptr;
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  if (!holds(r.lastHit.first, element)) {
    const auto block = r.blocks.lower_bound(address(element));  // the last one that starts at or before it
    if (block == r.blocks.end() || !holds(block->first, element)) return nullptr;
    r.lastHit = *block;
  }
  return element->flags & ElementFlag::Free ? nullptr : r.lastHit.second;
}

bool isLive(const Cache* cache) {
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  return cache && r.caches.contains(const_cast<Cache*>(cache));
}

Cache* createCache(bool hashed) {
  auto cache = std::make_unique<Cache>(hashed);
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  r.caches.insert(cache.get());
  return cache.release();
}

Cache* createTransientCache(Cache* target) {
  std::unique_ptr<Cache, decltype(&deleteCache)> cache(createCache(false), deleteCache);
  cache->transientTarget = target;
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  r.transient.push_back(cache.get());
  return cache.release();
}

void deleteCache(Cache* cache) {
  if (isLive(cache) && !cache->owned) release(cache);
}

std::shared_ptr<Cache> makeCache(bool hashed) {
  std::shared_ptr<Cache> cache(createCache(hashed), release);
  cache->owned = true;
  return cache;
}

void setTransientTarget(Cache* target) {
  if (target) target->isTransientTarget = true;
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  for (Cache* cache : r.transient) cache->transientTarget = target;
}

void clearCachePaintFlags() {
  forEachCache([](Cache& cache) { cache.inPaint = false; });
}

void forEachGeometry(FunctionRef<void(const RDGeom&)> visit) {
  forEachCache([=](Cache& cache) { cache.forEachGeometry(visit); });
}

DeletionsWait::DeletionsWait() { ++registry().waits; }
DeletionsWait::~DeletionsWait() {
  Registry& r = registry();
  if (--r.waits > 0) return;
  if (elementsAreHeld())
    for (Cache* cache : r.deferred) cache->unlistDeferred();
  else
    flushDeferredDeletes();
}
bool DeletionsWait::now() { return registry().waits > 0; }

void flushDeferredDeletes() {
  if (DeletionsWait::now()) return;
  Registry& r = registry();
  std::vector<Cache*> deferred, condemned;
  {
    std::lock_guard guard(r.lock);
    deferred.swap(r.deferred);
    condemned.swap(r.condemned);
  }
  if (!deferred.empty())
    forgetHeldElements([](const ElementRecord& record) { return (record.flags & ElementFlag::DeletePending) != 0; });
  for (Cache* cache : deferred) cache->flushDeletes();
  for (Cache* cache : condemned) destroy(cache);
}

bool anyDeleteWaits() {
  Registry& r = registry();
  std::lock_guard guard(r.lock);
  return !r.deferred.empty() || !r.condemned.empty();
}

std::shared_ptr<GlyphStore>& currentGlyphs() {
  static auto& glyphs = *new std::shared_ptr<GlyphStore>;  // hosts may call until the very end
  return glyphs;
}

void deleteAllCaches() {
  flushDeferredDeletes();
  std::vector<Cache*> all;
  forEachCache([&](Cache& cache) { all.push_back(&cache); });
  for (Cache* cache : all)
    if (unregister(cache)) destroy(cache);
  currentGlyphs().reset();
  deleteAllMultiMatTables();  // the symbologies in them go next
}

void releaseGeomList(GenericPool& pool, RDGeom* list) {
  while (list) std::exchange(list, list->next)->releaseStorage(pool);
}
