// Draws that wait, as items in the bands of rows that they touch; each band is painted by one thread.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <deque>
#include <memory>
#include <new>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/wait.h"
#include "kelvor/face_work.h"
#include "kelvor/faces.h"
#include "kelvor/items.h"
#include "platform/cache.h"
#include "platform/crew.h"
#include "platform/os.h"

namespace kelvor {

// Memory of a batch that stays for the next one.
class Store {
 public:
  // Null when there is none left.
  std::byte* take(size_t size) {
    size = (size + 63) & ~size_t(63);
    total_ += size;
    for (; at_ < blocks_.size(); ++at_, used_ = 0) {
      if (size > blocks_[at_].size - used_) continue;
      std::byte* const taken = blocks_[at_].memory.get() + std::exchange(used_, used_ + size);
      constexpr size_t ahead = 2048;  // see ItemList::add
      takeToWrite(taken + ahead, std::min(size, ahead));
      return taken;
    }
    const size_t room = std::max(size, size_t(4) << 20);
    std::unique_ptr<std::byte[]> memory(new (std::nothrow) std::byte[room]);
    if (!memory) return nullptr;
    blocks_.push_back({std::move(memory), room});
    used_ = size;
    return blocks_.back().memory.get();
  }
  template <class T>
  const T* copy(const T* from, size_t count) {
    if (!from) return nullptr;
    std::byte* to = take(count * sizeof(T));
    if (!to) throw std::bad_alloc();
    std::memcpy(to, from, count * sizeof(T));
    return reinterpret_cast<const T*>(to);
  }
  size_t total() const { return total_; }
  void reset() { at_ = used_ = total_ = 0; }

 private:
  struct Block {
    std::unique_ptr<std::byte[]> memory;
    size_t size;
  };
  std::vector<Block> blocks_;
  size_t at_ = 0, used_ = 0, total_ = 0;
};

// Items, and the bands in which each of them lies. One thread writes it.
struct ItemList {
  std::byte* data = nullptr;
  size_t room = 0, used = 0, most = 0, count = 0;
  uint32_t* place = nullptr;
  uint8_t *first = nullptr, *last = nullptr;

  static size_t sizeFor(size_t bytes, size_t items) { return bytes + (items + 16) * (sizeof(uint32_t) + 2) + 64; }
  void useMemory(std::byte* memory, size_t bytes, size_t items) {
    place = reinterpret_cast<uint32_t*>(memory);
    first = reinterpret_cast<uint8_t*>(place + items + 16), last = first + items + 16;
    data = memory + ((size_t(last + items + 16 - first) + (items + 16) * sizeof(uint32_t) + 15) & ~size_t(15));
    room = bytes, most = items, used = count = 0;
  }
  bool hasRoom(size_t size) const { return count < most && used + sizeof(Item) + size <= room; }
  Item& operator[](size_t i) const { return *reinterpret_cast<Item*>(data + place[i]); }
  // Room for the data of the next item.
  std::byte* add(const Item& head, size_t size, int from, int to) {
    place[count] = uint32_t(used), first[count] = uint8_t(from), last[count] = uint8_t(to), ++count;
    std::memcpy(data + used, &head, sizeof head);
    std::byte* const at = data + used + sizeof head;
    used += sizeof head + ((size + 3) & ~size_t(3));
    // The other cores had this memory for the last picture, and it takes long to come back.
    constexpr size_t ahead = 1024;
    takeToWrite(at + ahead, size_t(data + used - at));
    return at;
  }
};

// Which band a row belongs to.
struct BandRows {
  int top = 0, end = 0, count = 0, rows = 1;
  std::vector<uint8_t> band;

  explicit BandRows(const RasterTarget& target);
};

// What a thread needs for its tasks.
struct Workplace {
  FaceMaker faces;
  LaterDepths later;
  std::optional<ItemPainter> painter;
};

// Large blocks that come and go with each picture.
struct GivesBack {
  size_t size = 0;

  static std::unique_ptr<std::byte, GivesBack> take(size_t size) {
    return {static_cast<std::byte*>(largePages()->allocate(size)), GivesBack{size}};
  }
  void operator()(std::byte* memory) const { largePages()->deallocate(memory, size); }
};

// Items with their draws, and copies of what these point to.
struct DrawnItems {
  static constexpr size_t mostDraws = 4096;
  static constexpr size_t extraBytes = 512 << 10;  // patterns, discs and textures

  const size_t size;                                 // of the items, in bytes
  const size_t mostItems = size / 24 & ~size_t(15);  // the smallest ones are larger
  const std::unique_ptr<std::byte, GivesBack> memory{GivesBack::take(ItemList::sizeFor(size, mostItems) + extraBytes)};
  ItemList items;
  std::byte* const extras = memory.get() + ItemList::sizeFor(size, mostItems);
  size_t extrasUsed = 0;
  size_t withOwnMasks = 0;  // of late items, the first ones: see LateDraws::keepMasks
  std::vector<Draw> draws;
  Store store;
  std::vector<std::shared_ptr<const GlyphShape::Loops>> loops;  // of characters, which may lose their fonts
  float work = 0;
  uint64_t serial = 0;  // of the draws: others, another number

  explicit DrawnItems(size_t itemSize) : size(itemSize) { draws.reserve(mostDraws), reset(); }
  void reset() {
    items.useMemory(memory.get(), size, mostItems);
    draws.clear(), store.reset(), loops.clear(), forgetDraws();
    extrasUsed = withOwnMasks = 0, work = 0;
  }
  // The number of a draw like this, when it is one of the last ones: elements of a few kinds follow each other.
  std::optional<uint16_t> find(const Draw& draw) const {
    constexpr size_t recent = 32;
    for (size_t i = draws.size(); i-- > 0 && i + recent >= draws.size();)
      if (draws[i] == draw) return uint16_t(i);
    return {};
  }
  void keep(const std::shared_ptr<const GlyphShape::Loops>& outline) {
    constexpr size_t recent = 64;  // most letters come again soon
    if (std::find(loops.end() - ptrdiff_t(std::min(loops.size(), recent)), loops.end(), outline) == loops.end())
      loops.push_back(outline);
  }
  // What they point to has other contents now.
  void forgetDraws() { serial = ++lastSerial; }
  // A copy of what a draw points to.
  template <class T>
  const T* extra(const T* from, size_t n) {
    std::byte* const to = extras + extrasUsed;
    std::memcpy(static_cast<void*>(to), from, n * sizeof(T));
    extrasUsed += (n * sizeof(T) + 15) & ~size_t(15);
    return reinterpret_cast<const T*>(to);
  }

 private:
  static inline std::atomic<uint64_t> lastSerial = 0;
};

struct Batch final : DrawnItems, Crew::Job {
  // Other cores begin when it is full, but one core goes through the pixels once for each batch.
  static constexpr size_t itemBytes = 1 << 20, itemBytesAlone = 4 << 20;
  static constexpr size_t preparedBytes = 24 << 20;
  static constexpr size_t mostWorks = 8192;  // small draws
  static constexpr size_t worthATask = 512;  // faces of them

  // Faces that any thread makes of their vertices: those of a large draw, or of small ones that follow each other.
  struct Prepared {
    FaceSource source;
    FaceList faces;
    uint16_t draw;
    ItemList out;
    size_t firstWork = 0, works = 0, mostFaces = 0, mostBytes = 0;  // of small ones
  };
  // Items that follow each other: of a prepared draw, or so many of the list or of a guest's.
  struct Run {
    const Prepared* prepared;
    size_t from, end;
    const DrawnItems* guest = nullptr;
    float* depths = nullptr;  // see ItemPainter::begin
  };

  std::vector<Prepared> prepared;
  std::vector<Run> runs;
  size_t itemsInRuns = 0;
  std::vector<std::shared_ptr<DrawnItems>> guests;  // that are painted with it
  std::vector<FaceWork> works;
  std::deque<FaceSource> views;  // of them; places stay
  size_t viewsUsed = 0;
  std::deque<Lighting> lights;  // places stay
  size_t lightsUsed = 0;
  size_t promised = 0;  // bytes of the store, for the faces of small draws
  FaceSource copied;    // the last vertices that were copied
  uint32_t copiedLoad = 0;
  const BandRows* rows = nullptr;
  std::atomic<int> unprepared = 0;

  Workplace* const places;  // one for each thread

  Batch(size_t itemSize, Workplace* forThreads) : DrawnItems(itemSize), places(forThreads) {
    prepared.reserve(1024), runs.reserve(2049), works.reserve(mostWorks);
  }
  void reset() {
    DrawnItems::reset();
    lightsUsed = viewsUsed = 0, copiedLoad = 0, promised = itemsInRuns = 0;
    prepared.clear(), runs.clear(), works.clear(), guests.clear();
  }
  bool empty() const { return !items.count && runs.empty(); }
  bool isFull() const {
    return prepared.size() == prepared.capacity() || works.size() == mostWorks ||
           store.total() + promised > preparedBytes;
  }
  // The items since the last run become one.
  void closeRun() {
    if (itemsInRuns < items.count) runs.push_back({nullptr, itemsInRuns, items.count});
    itemsInRuns = items.count;
  }

  // A copy of it; where one of the last draws was lit the same way, the one that is there.
  const Lighting* keep(const Lighting& lighting);
  // Adds the faces of a small draw, which gets copies of its arrays.
  void add(FaceWork& work, const FaceSource& seen);

  void close(const BandRows& r) {
    closeRun();
    makeRoom();
    rows = &r;
    unprepared = int(prepared.size());
    count = int(prepared.size()) + r.count;
  }
  void run(int task) override {
    const int before = int(prepared.size());
    if (task < before) {
      prepare(prepared[size_t(task)]);
      if (--unprepared == 0) wakeAll(unprepared);
      return;
    }
    for (int left; (left = unprepared) > 0;) waitWhile(unprepared, left);
    paint(task - before);
  }
  void makeRoom();  // for the faces of small draws
  void prepare(Prepared& p);
  void prepareSmall(Prepared& p);
  void paint(int band);
  // In the calling thread. Large items go band by band, so that their pixels stay in the cache.
  void paintAll(bool large);

 private:
  struct Part {
    const ItemList& items;
    const std::vector<Draw>& draws;
    size_t from, end;
  };
  Part partOf(const Run& run) const;
};

}  // namespace kelvor
