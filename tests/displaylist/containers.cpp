// The containers against plain models, with random operations and the limits that matter.
#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>
#include <ranges>
#include <set>
#include <span>
#include <vector>

#include "base/vertex_arena.h"
#include "displaylist/generic_pool.h"
#include "displaylist/multi_level_hash.h"
#include "displaylist/record_pool.h"

namespace {

struct Item {
  uint32_t key = 7;
  Item* next = nullptr;
};

TEST(RecordPool, GivesTheBlockFirstThenWhatWasGivenBack) {
  RecordPool<Item, 4> pool;
  Item* first = pool.take();
  EXPECT_EQ(first->key, 7u);
  pool.giveBack(first);
  std::set<Item*> taken;
  for (int i = 0; i < 3; ++i) taken.insert(pool.take());
  EXPECT_FALSE(taken.contains(first));
  EXPECT_EQ(pool.take(), first);
  EXPECT_EQ(pool.take(3u, first)->next, first) << "a fifth record, from a new block";
}

using Hash = MultiLevelHash<Item, &Item::key, &Item::next, 29, 5>;

TEST(MultiLevelHash, GrowsAndMovesEntriesAsTheyAreFound) {
  Hash hash;
  std::vector<Item> items(2931);
  for (uint32_t i = 0; i < items.size(); ++i) {
    items[i].key = i;
    hash.insert(&items[i]);
    EXPECT_EQ(hash.bucketCount(), i < 290 ? 29u : i < 2930 ? 293u : 2953u) << i;
  }
  EXPECT_EQ(hash.olderCount(), 2931u);
  EXPECT_EQ(hash.find(0), &items[0]);
  EXPECT_LT(hash.olderCount(), 2931u) << "the whole old bucket moves";
  uint32_t looked = 0;
  for (; hash.olderCount() && looked < items.size(); ++looked) EXPECT_EQ(hash.find(looked), &items[looked]);
  EXPECT_LT(looked, 2931u) << "the last tenth moves at once";
  hash.clear();
  EXPECT_EQ(hash.bucketCount(), 29u);
  EXPECT_EQ(hash.find(5), nullptr);
}

TEST(MultiLevelHash, LengthensARunThatWaitsInAnOlderLevel) {
  Hash hash;
  Item run[4];
  run[0].next = &run[3];
  hash.insert(&run[0], &run[3]);
  std::vector<Item> others(300);
  for (uint32_t i = 0; i < others.size(); ++i) others[i].key = 8 + i, hash.insert(&others[i]);
  run[1].next = &run[2];
  hash.insertBehind(&run[0], &run[1], &run[2]);
  EXPECT_EQ(hash.count(), 304u);
  const Item* item = hash.take(7, [](const Item&) { return true; });
  for (const Item& expected : std::views::reverse(run)) {
    ASSERT_EQ(item, &expected);
    item = item->next;
  }
  EXPECT_EQ(item, nullptr);
  for (Item& other : others) EXPECT_EQ(hash.find(other.key), &other);
  EXPECT_EQ(hash.olderCount(), 0u);
}

// Equal keys, removal of single entries and whole runs, on both sides of growth.
TEST(MultiLevelHash, AgreesWithAMultimap) {
  std::mt19937 random(11);
  Hash hash;
  std::multimap<uint32_t, Item*> model;
  std::vector<std::unique_ptr<Item>> items;
  for (int round = 0; round < 60000; ++round) {
    const uint32_t key = random() % 3000;
    switch (random() % 8) {
      case 0: {
        size_t n = 0;
        // Entries that were not put in side by side may need another turn.
        while (Item* item = hash.take(key, [](const Item&) { return true; }))
          for (; item; item = item->next, ++n) EXPECT_EQ(item->key, key);
        ASSERT_EQ(n, model.erase(key));
        break;
      }
      case 1: {
        const auto found = model.find(key);
        if (found == model.end()) break;
        ASSERT_TRUE(hash.remove(found->second));
        ASSERT_FALSE(hash.remove(found->second));
        model.erase(found);
        break;
      }
      case 2:
      case 3:
        ASSERT_EQ(hash.find(key) != nullptr, model.contains(key));
        break;
      default:
        items.push_back(std::make_unique<Item>(key));
        hash.insert(items.back().get());
        model.emplace(key, items.back().get());
    }
    ASSERT_EQ(hash.count(), model.size());
  }
}

TEST(GenericPool, KeepsBlocksApart) {
  std::mt19937 random(5);
  GenericPool pool;
  std::vector<std::pair<uint8_t*, size_t>> blocks;
  const auto check = [](const auto& block) {
    const auto value = uint8_t(block.second * 31);
    for (size_t i = 0; i < block.second; ++i) ASSERT_EQ(block.first[i], value);
  };
  for (int round = 0; round < 40000; ++round) {
    if (!blocks.empty() && random() % 100 < (round / 5000 % 2 ? 60 : 45)) {
      std::swap(blocks[random() % blocks.size()], blocks.back());
      check(blocks.back());
      pool.free(blocks.back().first);
      blocks.pop_back();
    } else {
      const size_t size = random() % 10 ? random() % 300 : random() % 9000;
      auto* block = static_cast<uint8_t*>(pool.alloc(size));
      ASSERT_EQ(reinterpret_cast<uintptr_t>(block) % 8, 0u);
      std::memset(block, uint8_t(size * 31), size);
      blocks.emplace_back(block, size);
    }
  }
  for (const auto& block : blocks) check(block), pool.free(block.first);
}

TEST(GenericPool, ReusesBlocksOfNearlyTheSameSize) {
  GenericPool pool;
  void* block = pool.alloc(19 * 8);  // 20 words
  void* wall = pool.alloc(8);
  pool.free(block);
  EXPECT_EQ(pool.alloc(18 * 8), block);
  pool.free(block);
  EXPECT_NE(pool.alloc(17 * 8), block);
  pool.free(wall);
}

std::string thrownBy(auto f) {
  try {
    f();
  } catch (const char* text) { return text; }
  return "";
}

TEST(GenericPool, KeepsWhatIsAlikeOnce) {
  GenericPool pool;
  const float normals[] = {0, 0, 1, 0, 0, -1};
  const std::span<const float> all(normals), up = all.first(3), down = all.last(3);
  const float* const first = pool.keepAlike(up);
  EXPECT_EQ(pool.keepAlike(up), first);
  const float* const other = pool.keepAlike(down);
  EXPECT_NE(other, first);
  pool.freeAlike(first);
  EXPECT_EQ(first[2], 1) << "still used";
  pool.freeAlike(first), pool.freeAlike(other);
  EXPECT_EQ(pool.keepAlike(down), other) << "the newest one stays";
  pool.clear();
  EXPECT_EQ(pool.keepAlike(up)[2], 1);
}

TEST(GenericPool, TellsDamage) {
  GenericPool pool;
  auto* first = static_cast<uint64_t*>(pool.alloc(16));
  auto* second = static_cast<uint64_t*>(pool.alloc(16));  // lies below the first
  void* wall = pool.alloc(16);
  const uint64_t tags = second[2];
  second[2] = 0x0123456789ABCDEF;
  EXPECT_EQ(thrownBy([&] { pool.free(second); }), "rd GenericPool stomped!");
  second[2] = tags;
  EXPECT_EQ(thrownBy([&] { pool.free(second); }), "") << "the pool is as it was";
  EXPECT_EQ(thrownBy([&] { pool.free(second); }), "rd GenericPool error!");
  pool.free(wall);
  pool.free(first);
}

TEST(VertexArena, ArraysStayApartUntilCleared) {
  VertexArena arena;
  for (int round = 0; round < 3; ++round, arena.clear()) {
    std::vector<std::pair<double*, size_t>> arrays;
    for (size_t n : {0, 1, 100, 299, 5000, 3}) {
      double* array = arena.array<double>(n);
      std::fill_n(array, n, double(n));
      arrays.emplace_back(array, n);
    }
    for (const auto& [array, n] : arrays)
      for (size_t i = 0; i < n; ++i) ASSERT_EQ(array[i], double(n));
  }
}

}  // namespace
