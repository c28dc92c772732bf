// Hands out records of one type from blocks of N, the first of which is part of the pool.
#pragma once

#include <cstddef>
#include <cstring>
#include <mutex>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

struct NoLock {
  void lock() {}
  void unlock() {}
};

template <class T, size_t N, class Lock = NoLock>
class RecordPool {
  static_assert(std::is_trivially_destructible_v<T>, "records are dropped without a call");
  static_assert(sizeof(T) >= sizeof(void*), "a free record holds the next one's address");

 public:
  RecordPool() = default;
  ~RecordPool() { clear(); }
  RecordPool(const RecordPool&) = delete;
  RecordPool& operator=(const RecordPool&) = delete;

  // A new record, made of the arguments or with its defaults.
  template <class... A>
  T* take(A&&... a) {
    return ::new (place()) T{std::forward<A>(a)...};
  }

  // Only the first word of a record that was given back changes.
  void giveBack(T* record) {
    std::lock_guard guard(lock_);
    setNext(record, free_);
    free_ = record;
  }

  void clear() {
    std::lock_guard guard(lock_);
    while (blocks_) delete std::exchange(blocks_, blocks_->older);
    current_ = first_;
    remaining_ = N;
    free_ = nullptr;
  }

  // The part of the current block that was never handed out; it starts where the block does.
  std::span<T> unused() { return {reinterpret_cast<T*>(current_), remaining_}; }

 private:
  struct Block {
    Block* older;
    alignas(T) std::byte records[N * sizeof(T)];
  };

  // The current block is used up before free records are touched.
  void* place() {
    std::lock_guard guard(lock_);
    if (remaining_ == 0 && free_) {
      void* record = free_;
      std::memcpy(&free_, record, sizeof free_);
      return record;
    }
    if (remaining_ == 0) {
      blocks_ = new Block{blocks_, {}};
      current_ = blocks_->records;
      remaining_ = N;
    }
    return current_ + --remaining_ * sizeof(T);
  }
  static void setNext(void* record, void* next) { std::memcpy(record, &next, sizeof next); }

  [[no_unique_address]] Lock lock_;
  Block* blocks_ = nullptr;
  std::byte* current_ = first_;
  size_t remaining_ = N;
  void* free_ = nullptr;
  alignas(T) std::byte first_[N * sizeof(T)];
};
