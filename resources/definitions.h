// Definitions by the host's ids. A record never moves: its address is its handle. One that something refers to lives
// until all are cleared, others until the host deletes them.
#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

template <class T>
class Definitions {
  struct Kept {
    T record;
    bool referred = false;
  };
  using Records = std::unordered_map<uint32_t, Kept>;

 public:
  // Null for an id without a record.
  T* find(uint32_t id) {
    std::lock_guard guard(mutex_);
    const auto found = records_.find(id);
    return found == records_.end() ? nullptr : &found->second.record;
  }
  // For the host's definition of it.
  T* define(uint32_t id) {
    std::lock_guard guard(mutex_);
    return &kept(id).record;
  }
  // For what keeps the address.
  T* refer(uint32_t id) {
    std::lock_guard guard(mutex_);
    Kept& found = kept(id);
    found.referred = true;
    return &found.record;
  }
  // Gives the record back, or empties it with `reset` when something refers to it.
  template <class Reset>
  void remove(uint32_t id, Reset reset) {
    typename Records::node_type unused;  // which goes when the table is free again
    T* const used = [&]() -> T* {
      std::lock_guard guard(mutex_);
      const auto found = records_.find(id);
      if (found == records_.end()) return nullptr;
      if (found->second.referred) return &found->second.record;
      unused = records_.extract(found);
      return nullptr;
    }();
    if (used) reset(*used);
  }
  void clear() {
    std::lock_guard guard(mutex_);
    records_.clear();
  }

 private:
  Kept& kept(uint32_t id) {
    const auto [place, made] = records_.try_emplace(id);
    if (made) place->second.record.id = id;
    return place->second;
  }

  std::mutex mutex_;
  Records records_;
};

// The process has one table for each kind of definition. Like every table here it outlives the host's own objects,
// which may call the library until the program ends.
template <class T>
Definitions<T>& definitions() {
  static auto& all = *new Definitions<T>;
  return all;
}
