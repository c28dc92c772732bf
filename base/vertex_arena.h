// Short-lived arrays of vertices and other plain records, dropped all at once.
#pragma once

#include <cstddef>
#include <memory>
#include <memory_resource>
#include <new>
#include <type_traits>

class VertexArena {
 public:
  VertexArena() = default;
  VertexArena(const VertexArena&) = delete;
  VertexArena& operator=(const VertexArena&) = delete;

  // Room for n records, which hold nothing yet; valid until `clear`.
  template <class T>
  T* array(size_t n) {
    static_assert(std::is_trivially_destructible_v<T>, "records are dropped without a call");
    if (n > size_t(-1) / 2 / sizeof(T)) throw std::bad_array_new_length();
    T* records = static_cast<T*>(memory_.allocate(n * sizeof(T), alignof(T)));
    std::uninitialized_default_construct_n(records, n);
    return records;
  }
  void clear() { memory_.release(); }
  // For what grows: its owner gives it back.
  std::pmr::memory_resource& blocks() { return blocks_; }

 private:
  friend class DrawMemory;
  int draws_ = 0;  // that are under way
  alignas(std::max_align_t) std::byte first_[3600];
  // Keeps what is released, so that the next draw finds it.
  std::pmr::unsynchronized_pool_resource blocks_{{.largest_required_pool_block = 1 << 20}};
  std::pmr::monotonic_buffer_resource memory_{first_, sizeof first_, &blocks_};
};

// The arena of one draw, with the memory that earlier draws have left there. Draws may lie within each other: the
// outermost one clears it at its end.
class DrawMemory {
 public:
  explicit DrawMemory(std::shared_ptr<VertexArena>& kept) {
    if (!kept) kept = std::make_shared<VertexArena>();
    arena_ = kept;
    ++arena_->draws_;
  }
  ~DrawMemory() {
    if (--arena_->draws_ == 0) arena_->clear();
  }
  DrawMemory(const DrawMemory&) = delete;
  DrawMemory& operator=(const DrawMemory&) = delete;
  VertexArena* operator->() const { return arena_.get(); }
  VertexArena& operator*() const { return *arena_; }

 private:
  std::shared_ptr<VertexArena> arena_;
};
