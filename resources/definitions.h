// Definitions by the host's ids. A record never moves: its address is its handle. One that the host deletes goes at
// once when nothing refers to it, others stay, empty, until `trim` finds that nobody does any more.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/function_ref.h"

template <class T>
class Definitions {
  struct Kept {
    T record;
    bool defined = false;   // by the host
    bool referred = false;  // something may keep the address
  };
  using Records = std::unordered_map<uint32_t, Kept>;

 public:
  static constexpr size_t leastTrimmed = 1024;
  using Use = FunctionRef<void(const T*)>;

  // Null for an id without a record.
  T* find(uint32_t id) {
    std::lock_guard guard(mutex_);
    const auto found = records_.find(id);
    return found == records_.end() ? nullptr : &found->second.record;
  }
  // For the host's definition of it.
  T* define(uint32_t id) {
    std::lock_guard guard(mutex_);
    Kept& found = kept(id);
    if (!std::exchange(found.defined, true)) --undefined_;
    return &found.record;
  }
  // For what keeps the address.
  T* refer(uint32_t id) {
    std::lock_guard guard(mutex_);
    Kept& found = kept(id);
    found.referred = true;
    return &found.record;
  }
  // Gives the record back, or empties it with `reset` when something may refer to it.
  template <class Reset>
  void remove(uint32_t id, Reset reset) {
    typename Records::node_type unused;  // which goes when the table is free again
    T* const used = [&]() -> T* {
      std::lock_guard guard(mutex_);
      const auto found = records_.find(id);
      if (found == records_.end()) return nullptr;
      if (std::exchange(found->second.defined, false)) ++undefined_;
      if (found->second.referred) return &found->second.record;
      unused = records_.extract(found);
      --undefined_;
      return nullptr;
    }();
    if (used) reset(*used);
  }
  // Whether so many records have no definition that a trim is worth its time.
  bool isFull() {
    std::lock_guard guard(mutex_);
    return undefined_ >= mostUndefined_;
  }
  // Gives back records without a definition that nothing refers to. `visit` calls what it is given with each address
  // that somebody keeps; it may be null, or that of something else that is gone.
  void trim(FunctionRef<void(Use)> visit) {
    std::vector<typename Records::node_type> gone;  // for good when the table is free again
    std::lock_guard guard(mutex_);
    std::unordered_map<const T*, uint32_t> unused;
    for (const auto& [id, kept] : records_)
      if (!kept.defined) unused.emplace(&kept.record, id);
    visit([&](const T* used) { unused.erase(used); });
    for (const auto& [record, id] : unused) gone.push_back(records_.extract(id));
    undefined_ -= gone.size();
    mostUndefined_ = std::max(2 * undefined_, leastTrimmed);
  }
  template <class F>
  void forEach(F f) {
    std::lock_guard guard(mutex_);
    for (auto& [id, kept] : records_) f(kept.record);
  }
  void clear() {
    std::lock_guard guard(mutex_);
    records_.clear();
    undefined_ = 0, mostUndefined_ = leastTrimmed;
  }

 private:
  Kept& kept(uint32_t id) {
    const auto [place, made] = records_.try_emplace(id);
    if (made) place->second.record.id = id, ++undefined_;
    return place->second;
  }

  std::mutex mutex_;
  Records records_;
  size_t undefined_ = 0, mostUndefined_ = leastTrimmed;
};

// The process has one table for each kind of definition. Like every table here it outlives the host's own objects,
// which may call the library until the program ends.
template <class T>
Definitions<T>& definitions() {
  static auto& all = *new Definitions<T>;
  return all;
}
