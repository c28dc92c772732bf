// Finds entries by what they hold: keys of integers or coordinates to the numbers of the entries, which lie with the
// user.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory_resource>
#include <vector>

#include "base/edge_hash.h"

// Adding 0 makes -0 and 0 the same.
inline uint64_t keyBits(double x) { return std::bit_cast<uint64_t>(x + 0.0); }
inline uint64_t keyBits(float x) { return std::bit_cast<uint32_t>(x + 0.0f); }
inline uint64_t keyBits(uint32_t x) { return x; }

template <class... Part>
uint64_t hashOf(Part... parts) {
  uint64_t h = 0;
  ((h = mixBits(h + keyBits(parts))), ...);
  return h;
}
template <class T>
uint64_t hashOf(const Vec2<T>& p) {
  return hashOf(p.x, p.y);
}
template <class T>
uint64_t hashOf(const Vec3<T>& p) {
  return hashOf(p.x, p.y, p.z);
}
// Also true for the same odd bits, which are no number.
template <class T>
bool areSame(const T& a, const T& b) {
  return a == b || std::memcmp(&a, &b, sizeof(T)) == 0;
}

class IndexHash {
 public:
  explicit IndexHash(std::pmr::memory_resource* memory) : slots_(memory) {}

  static constexpr uint32_t None = ~0u;

  // The entry with this hash for which `isSame(entry)` holds, else `next`, which is there from now on.
  template <class IsSame>
  uint32_t findOrAdd(uint64_t hash, size_t next, IsSame isSame) {
    if (2 * count_ >= slots_.size()) grow();
    Slot& slot = find(uint32_t(hash >> 32), isSame);
    if (slot.entry == None) {
      slot = {uint32_t(hash >> 32), uint32_t(next)};
      ++count_;
    }
    return slot.entry;
  }
  // None where there is no such entry.
  template <class IsSame>
  uint32_t find(uint64_t hash, IsSame isSame) {
    return count_ ? find(uint32_t(hash >> 32), isSame).entry : None;
  }
  size_t size() const { return count_; }
  // Makes room for a first guess of how many entries come.
  void reserve(size_t entries) {
    if (slots_.empty()) slots_.resize(std::bit_ceil(std::max<size_t>(2 * entries, 32)));
  }
  // Forgets the entries and keeps its room.
  void clear() {
    slots_.assign(slots_.size(), {});
    count_ = 0;
  }

 private:
  struct Slot {
    uint32_t tag = 0, entry = None;
  };

  // The slot of the entry, or the free one that it would take.
  template <class IsSame>
  Slot& find(uint32_t tag, IsSame isSame) {
    const size_t mask = slots_.size() - 1;
    for (size_t i = tag & mask;; i = (i + 1) & mask)
      if (slots_[i].entry == None || (slots_[i].tag == tag && isSame(slots_[i].entry))) return slots_[i];
  }

  // At most half full, so that a search ends soon.
  void grow() {
    std::pmr::vector<Slot> old(slots_.empty() ? 32 : 2 * slots_.size(), slots_.get_allocator());
    old.swap(slots_);
    for (const Slot& slot : old) {
      if (slot.entry == None) continue;
      find(slot.tag, [](uint32_t) { return false; }) = slot;
    }
  }

  std::pmr::vector<Slot> slots_;  // a power of two
  size_t count_ = 0;
};

// Numbers values in the order in which they first come; equal ones share a number.
template <class T>
class Numbering {
 public:
  explicit Numbering(std::pmr::memory_resource* memory, size_t expected = 0) : values(memory), hash_(memory) {
    values.reserve(expected);
    hash_.reserve(expected);
  }
  uint32_t operator()(const T& value) {
    const uint32_t i =
        hash_.findOrAdd(hashOf(value), values.size(), [&](uint32_t k) { return areSame(values[k], value); });
    if (i == values.size()) values.push_back(value);
    return i;
  }
  // Whether it is new.
  bool add(const T& value) {
    const size_t before = values.size();
    return (*this)(value) == before;
  }
  bool has(const T& value) {
    return hash_.find(hashOf(value), [&](uint32_t k) { return areSame(values[k], value); }) != IndexHash::None;
  }
  void clear() {
    values.clear();
    hash_.clear();
  }

  std::pmr::vector<T> values;

 private:
  IndexHash hash_;
};
