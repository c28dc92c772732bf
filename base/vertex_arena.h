// Short-lived arrays of vertices and other plain records, dropped all at once.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <memory>
#include <memory_resource>
#include <new>
#include <type_traits>
#include <utility>

// Keeps what is released, in sizes that double, so that the next draw finds it. (The pool of the standard library does
// not stand a heap that is empty.)
class KeptBlocks final : public std::pmr::memory_resource {
 public:
  KeptBlocks() = default;
  KeptBlocks(const KeptBlocks&) = delete;
  KeptBlocks& operator=(const KeptBlocks&) = delete;
  ~KeptBlocks() override {
    for (Block* block : free_)
      while (block) operator delete(std::exchange(block, block->next));
  }

 private:
  struct Block {
    Block* next;
  };
  static constexpr size_t largest = 1 << 20;  // others go back to the heap

  static size_t sizeOf(size_t bytes) { return std::bit_ceil(std::max(bytes, sizeof(Block))); }
  Block*& freeOf(size_t size) { return free_[size_t(std::countr_zero(size))]; }

  void* do_allocate(size_t bytes, size_t alignment) override {
    if (alignment > __STDCPP_DEFAULT_NEW_ALIGNMENT__) throw std::bad_alloc();
    if (bytes > largest) return operator new(bytes);
    const size_t size = sizeOf(bytes);
    Block*& free = freeOf(size);
    return free ? std::exchange(free, free->next) : operator new(size);
  }
  void do_deallocate(void* memory, size_t bytes, size_t) override {
    if (bytes > largest) return operator delete(memory);
    Block*& free = freeOf(sizeOf(bytes));
    free = new (memory) Block{free};
  }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

  std::array<Block*, std::bit_width(largest)> free_{};
};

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
  alignas(16) std::byte first_[3600];
  KeptBlocks blocks_;
  std::pmr::monotonic_buffer_resource memory_{first_, sizeof first_, &blocks_};
};

// The arena of one draw, with the memory that earlier draws have left there. Draws may lie within each other: the
// outermost one clears it at its end.
class DrawMemory {
 public:
  explicit DrawMemory(std::shared_ptr<VertexArena>& kept) : arena_(made(kept)) { ++arena_.draws_; }
  ~DrawMemory() {
    if (--arena_.draws_ == 0) arena_.clear();
  }
  DrawMemory(const DrawMemory&) = delete;
  DrawMemory& operator=(const DrawMemory&) = delete;
  VertexArena* operator->() const { return &arena_; }
  VertexArena& operator*() const { return arena_; }

 private:
  static VertexArena& made(std::shared_ptr<VertexArena>& kept) {
    if (!kept) kept = std::make_shared<VertexArena>();
    return *kept;
  }

  VertexArena& arena_;  // which outlasts the draw in its context
};
