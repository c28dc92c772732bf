// The host's stores of elements, and the registry against which every handle of a cache or an element is checked.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "base/function_ref.h"
#include "base/handles.h"
#include "displaylist/chain_index.h"
#include "displaylist/element.h"
#include "displaylist/generic_pool.h"
#include "displaylist/multi_level_hash.h"
#include "displaylist/record_pool.h"

class GlyphStore;
struct OpenElementState;
struct TextureRecord;

struct RDCache {
  static constexpr size_t blockRecords = 200;

  GenericPool geometryPool;
  const bool hashed;  // elements are found by id
  bool thinSwitch = false;
  float thinTolerance = 0;
  float smoothCosine = 0.7f;  // of the largest angle that meshes smooth across
  bool isTransientTarget = false;
  Cache* transientTarget = nullptr;  // where the elements begun here really go
  bool inPaint = false;              // a paint draws from the cache
  bool listed = false;               // display entries may refer to its elements
  bool owned = false;                // by the library; a dead handle of the host may have its address
  bool hasImageTiles = false;        // the kept tiles of images may refer to its elements
  // The parts of a closed element behind its head, by their keys.
  ChainIndex<const ElementRecord*, SymbologyKey, ElementRecord> parts;

  explicit RDCache(bool isHashed);
  ~RDCache();
  RDCache(const RDCache&) = delete;
  RDCache& operator=(const RDCache&) = delete;

  // Takes its elements, which are about to go, out of all lists.
  void unlist();
  // Drops all elements; `reset` also puts the settings back.
  void clear();
  void reset();
  // From now on the handles of its elements are dead.
  void retire();

  // An empty head record that `find` knows, and a further record of an element, not linked yet.
  ElementRecord* newElementRecord(uint32_t id);
  ElementRecord* newSubElementRecord(ElementRecord& head);
  // An element of this cache with the given one's ranges, symbologies and as much of its geometry as can be copied.
  ElementRecord* copyElement(const ElementRecord& source);
  // The newest element of the id.
  ElementRecord* find(uint32_t id);

  // Text in the cache uses these fonts until the cache is reset or deleted.
  void keepGlyphs(const std::shared_ptr<GlyphStore>& glyphs);
  // Textures that belong to geometry in the cache. They go with it at the latest.
  TextureRecord* keepTexture(std::unique_ptr<TextureRecord> texture);
  void dropTexture(const TextureRecord* texture);

  void openBuilder(ElementRecord* head, double depth, const double* transform);
  void closeBuilder(ElementRecord* head);

  // Deletes a closed element, or records that were taken out of one. What a view draws waits for flushDeferredDeletes.
  void deleteElement(ElementRecord* head);
  void deleteRecords(ElementRecord* chain);
  // Those that views may show.
  void deleteListed();
  void flushDeletes();
  // Views no longer show what waits.
  void unlistDeferred();
  void forEachGeometry(FunctionRef<void(const RDGeom&)> visit);

 private:
  ElementRecord* takeRecord(uint32_t id);
  void freeRecords(ElementRecord* chain);
  void defer(ElementRecord* chain);
  void openBlock();

  std::vector<std::shared_ptr<GlyphStore>> glyphs_;
  std::unordered_map<const TextureRecord*, std::unique_ptr<TextureRecord>> textures_;
  std::mutex lock_;  // of the records and their ids
  RecordPool<ElementRecord, blockRecords> records_;
  std::vector<ElementRecord*> blocks_;  // the first record of each
  MultiLevelHash<ElementRecord, &ElementRecord::id, &ElementRecord::hashNext, 2953, 3> ids_;
  std::vector<std::unique_ptr<OpenElementState>> builders_;
  std::vector<OpenElementState*> idleBuilders_;
  std::vector<ElementRecord*> deferred_;  // chains whose deletion waits
  size_t unlisted_ = 0;                   // so many of them are out of the lists
  uint32_t elementCount_ = 0, deferredCount_ = 0;
};

// Null for a handle that is null or no longer lives: the first thing that everything taking a handle asks.
Cache* cacheOfElement(const ElementRecord* element);
bool isLive(const Cache* cache);
// The fonts that hosts fill now; null before the first.
std::shared_ptr<GlyphStore>& currentGlyphs();

Cache* createCache(bool hashed);
// One whose elements go to the target while there is one.
Cache* createTransientCache(Cache* target);
void deleteCache(Cache* cache);
// A call that asks the host back in the midst of drawing an element holds one. What is deleted meanwhile is out of the
// host's reach, but stays until the last such call ends.
class DeletionsWait {
 public:
  DeletionsWait();
  ~DeletionsWait();
  DeletionsWait(const DeletionsWait&) = delete;
  DeletionsWait& operator=(const DeletionsWait&) = delete;

  static bool now();
};

// A cache with an owner of its own in the library.
std::shared_ptr<Cache> makeCache(bool hashed);

// Points all transient caches at a cache that receives their elements, or at none.
void setTransientTarget(Cache* cache);
void clearCachePaintFlags();
// Visits the geometry of all caches.
void forEachGeometry(FunctionRef<void(const RDGeom&)> visit);
// Frees what was deleted while views still drew it, unless it has to wait on.
void flushDeferredDeletes();
bool anyDeleteWaits();
void deleteAllCaches();

void releaseGeomList(GenericPool& pool, RDGeom* list);
