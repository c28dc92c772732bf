// Containers beside their plain standard counterparts, and a million elements from building to deletion.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <unordered_map>
#include <utility>

#include "base/vertex_arena.h"
#include "bench/support/allocations.h"
#include "paint/ranges.h"
#include "tests/displaylist/fixture.h"

namespace {

constexpr uint32_t million = 1000000;

void recordPool(benchmark::State& state) {
  RecordPool<DisplayEntry, 300> pool;
  std::vector<DisplayEntry*> taken(state.range(0));
  for (auto _ : state) {
    for (DisplayEntry*& entry : taken) entry = pool.take();
    for (DisplayEntry* entry : taken) pool.giveBack(entry);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(recordPool)->Arg(100)->Arg(100000);

void newAndDelete(benchmark::State& state) {
  std::vector<DisplayEntry*> taken(state.range(0));
  for (auto _ : state) {
    for (DisplayEntry*& entry : taken) entry = new DisplayEntry;
    for (DisplayEntry* entry : taken) delete entry;
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(newAndDelete)->Arg(100)->Arg(100000);

// Geometry that comes and goes among other geometry.
template <class Alloc, class Free>
void replaceBlocks(benchmark::State& state, Alloc alloc, Free free) {
  std::vector<void*> blocks(20000);
  const auto size = [](size_t i) { return 24 + i % 13 * 24; };
  for (size_t i = 0; i < blocks.size(); ++i) blocks[i] = alloc(size(i));
  size_t round = 0;
  for (auto _ : state) {
    for (size_t i = 0; i < blocks.size(); i += 2) free(blocks[i]);
    ++round;
    for (size_t i = 0; i < blocks.size(); i += 2) blocks[i] = alloc(size(i + round));
  }
  for (void* block : blocks) free(block);
  state.SetItemsProcessed(state.iterations() * blocks.size() / 2);
}

void genericPool(benchmark::State& state) {
  GenericPool pool;
  replaceBlocks(
      state, [&](size_t n) { return pool.alloc(n); }, [&](void* block) { pool.free(block); });
}
BENCHMARK(genericPool);

void mallocAndFree(benchmark::State& state) {
  replaceBlocks(
      state, [](size_t n) { return ::operator new(n); }, [](void* block) { ::operator delete(block); });
}
BENCHMARK(mallocAndFree);

struct Item {
  uint32_t key = 0;
  Item* next = nullptr;
};

double seconds() { return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count(); }

// A million inserts, then every key looked up; the longest single insert shows a rehash.
template <class Insert, class Find>
void fill(benchmark::State& state, std::vector<Item>& items, Insert insert, Find find) {
  double longest = 0;
  for (Item& item : items) {
    const double start = seconds();
    insert(item);
    longest = std::max(longest, seconds() - start);
  }
  for (const Item& item : items) benchmark::DoNotOptimize(find(item.key));
  state.counters["longest_insert_us"] = longest * 1e6;
}
std::vector<Item> someItems() {
  std::vector<Item> items(million);
  for (uint32_t i = 0; i < million; ++i) items[i].key = i * 7;
  return items;
}

void multiLevelHash(benchmark::State& state) {
  std::vector<Item> items = someItems();
  for (auto _ : state) {
    MultiLevelHash<Item, &Item::key, &Item::next, 2953, 3> hash;
    fill(
        state, items, [&](Item& item) { hash.insert(&item); }, [&](uint32_t key) { return hash.find(key); });
  }
}
BENCHMARK(multiLevelHash)->Unit(benchmark::kMillisecond);

void unorderedMap(benchmark::State& state) {
  std::vector<Item> items = someItems();
  for (auto _ : state) {
    std::unordered_map<uint32_t, Item*> map;
    fill(
        state, items, [&](Item& item) { map.emplace(item.key, &item); }, [&](uint32_t key) { return map.find(key); });
  }
}
BENCHMARK(unorderedMap)->Unit(benchmark::kMillisecond);

void millionElements(benchmark::State& state) {
  double build = 0, find = 0, assign = 0, remove = 0;
  for (auto _ : state) {
    Workplace scene;
    std::vector<RDElement*> elements(million);
    const auto timed = [](double& total, auto f) {
      const double start = seconds();
      for (uint32_t i = 0; i < million; ++i) f(i);
      total += seconds() - start;
    };
    timed(build, [&](uint32_t i) { elements[i] = scene.element(i, {double(i), 0, 0}); });
    timed(find, [&](uint32_t i) { benchmark::DoNotOptimize(rd_findElementByID(scene.cache, i)); });
    timed(assign, [&](uint32_t i) { rd_assignElementToView(scene.view, elements[i], 0); });
    timed(remove, [&](uint32_t i) { rd_deleteElement(elements[i]); });
  }
  const double each = 1e9 / million / double(state.iterations());
  state.counters["build_ns"] = build * each;
  state.counters["find_ns"] = find * each;
  state.counters["assign_ns"] = assign * each;
  state.counters["delete_ns"] = remove * each;
  state.counters["element_bytes"] = sizeof(ElementRecord);
  state.counters["entry_bytes"] = sizeof(DisplayEntry);
}
BENCHMARK(millionElements)->Unit(benchmark::kMillisecond)->Iterations(2);

// A model whose files have a cache each, with elements that are numbered alike, is closed: the time for each file.
void closedFiles(benchmark::State& state) {
  const auto count = uint32_t(state.range(0));
  double close = 0;
  for (auto _ : state) {
    Workplace scene;
    std::vector<RDCache*> files;
    for (uint32_t i = 1; i <= count; ++i) {
      rd_pushTransClip(scene.view, i);
      for (uint32_t id = 1; id <= 20; ++id) scene.listed(id);
      rd_popTransClip(scene.view);
      files.push_back(std::exchange(scene.cache, rd_createCache(1)));
    }
    const double start = seconds();
    for (RDCache* file : files) rd_deleteCache(file);
    close += seconds() - start;
  }
  state.counters["file_us"] = 1e6 * close / count / double(state.iterations());
}
BENCHMARK(closedFiles)->Arg(500)->Arg(4000)->Unit(benchmark::kMillisecond)->Iterations(1);

// Cells of five parts each, under clips that all of them share: the time to list a part, and to take it out.
void nestedCells(benchmark::State& state) {
  const auto parts = 5 * uint32_t(state.range(0));
  double list = 0, remove = 0;
  for (auto _ : state) {
    Workplace scene;
    RDElement* const part = scene.element(1);
    const auto clipsOf = [](uint32_t i) { return std::array{1 + i % 5, 6 + i / 5, 0u}; };
    const double start = seconds();
    for (uint32_t i = 0; i < parts; ++i) {
      rd_pushTransClip(scene.view, clipsOf(i)[1]), rd_pushTransClip(scene.view, clipsOf(i)[0]);
      rd_assignElementToView(scene.view, part, 0);
      rd_popAll(scene.view);
    }
    const double listed = seconds();
    for (uint32_t i = 0; i < parts; ++i) rd_removeElementIDFromView(scene.view, 1, clipsOf(i).data());
    list += listed - start, remove += seconds() - listed;
  }
  state.counters["list_us"] = 1e6 * list / parts / double(state.iterations());
  state.counters["remove_us"] = 1e6 * remove / parts / double(state.iterations());
}
BENCHMARK(nestedCells)->Arg(1000)->Arg(5000)->Unit(benchmark::kMillisecond)->Iterations(1);

// The test that every element of a paint goes through.
void classify(benchmark::State& state) {
  Workplace place;
  RDDrawContext& context = place.view->drawContext;
  RDRenderState& view = place.view->renderState;
  view.def.perspective = state.range(0);
  view.def.near = 1, view.def.far = 100, view.def.distance = 10;
  view.pixelsPerUnit[0] = view.pixelsPerUnit[1] = 10;
  view.viewport = {0, 0, 640, 480};
  context.placement.originView = {0, 0, -10};
  RangeRecord range;
  range.rangeMax = {3, 2, 1};
  for (auto _ : state) benchmark::DoNotOptimize(classifyRange(range, context));
}
BENCHMARK(classify)->ArgName("perspective")->Arg(0)->Arg(1);

// What a paint does to the slots in every frame: nothing should reach the heap once it is warm.
void steadyFrame(benchmark::State& state) {
  Workplace scene;
  for (uint32_t i = 0; i < 1000; ++i) scene.listed(i, {0, 0, double(i)});
  scene.view->renderState.view2d = true;
  DisplayList& list = scene.list();
  VertexArena arena;
  countAllocations(state, [&] {
    list.requestTemporarySlot(1);
    list.requestSortedSlot(1);
    for (const DisplayEntry* entry = list.head; entry; entry = entry->queueNext) list.addToSlot(*scene.view, *entry, 1);
    list.emptyTemporarySlots();
    for (int i = 0; i < 1000; ++i, arena.clear()) benchmark::DoNotOptimize(arena.array<Vec3f>(i));
  });
}
BENCHMARK(steadyFrame)->Unit(benchmark::kMicrosecond);

}  // namespace
