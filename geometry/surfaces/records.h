// Work records of a draw that are given back all at once, to be taken again.
#pragma once

#include <cstddef>
#include <new>

#include "base/vertex_arena.h"

template <class T>
class Records {
 public:
  explicit Records(VertexArena& memory) : memory_(memory) {}
  T* take() {
    if (used_ == size) {
      Block*& next = current_ ? current_->next : first_;
      if (!next) (next = memory_.array<Block>(1))->next = nullptr;
      current_ = next, used_ = 0;
    }
    return new (&current_->records[used_++ * sizeof(T)]) T();
  }
  void giveBack() { current_ = nullptr, used_ = size; }
  // Those taken so far stay as they are.
  void leave() { first_ = nullptr, giveBack(); }

 private:
  static constexpr size_t size = 64;
  struct Block {
    Block* next;
    alignas(T) std::byte records[size * sizeof(T)];  // made when they are taken
  };
  VertexArena& memory_;
  Block *first_ = nullptr, *current_ = nullptr;
  size_t used_ = size;
};
