// Definitions by the host's ids. A record never moves and lives until all are cleared: its address is its handle.
#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

template <class T>
class Definitions {
 public:
  // Null for an id without a record.
  T* find(uint32_t id) {
    std::lock_guard guard(mutex_);
    const auto found = records_.find(id);
    return found == records_.end() ? nullptr : &found->second;
  }
  T* findOrCreate(uint32_t id) {
    std::lock_guard guard(mutex_);
    const auto [place, made] = records_.try_emplace(id);
    if (made) place->second.id = id;
    return &place->second;
  }
  void clear() {
    std::lock_guard guard(mutex_);
    records_.clear();
  }

 private:
  std::mutex mutex_;
  std::unordered_map<uint32_t, T> records_;
};

// The process has one table for each kind of definition. Like every table here it outlives the host's own objects,
// which may call the library until the program ends.
template <class T>
Definitions<T>& definitions() {
  static auto& all = *new Definitions<T>;
  return all;
}
