// Scratch space for the points of one line: on the stack for the usual ones, on the heap for long ones.
#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>

// What it holds has to be written first: clearing it would cost more than a short line does.
template <class T, size_t inlineCount = 200>
class PointBuffer {
 public:
  explicit PointBuffer(size_t count) : heap_(count > inlineCount ? new T[count] : nullptr) {}
  T* data() { return heap_ ? heap_.get() : reinterpret_cast<T*>(inline_); }
  T& operator[](size_t i) { return data()[i]; }

 private:
  static_assert(std::is_trivially_destructible_v<T>);
  alignas(T) std::byte inline_[inlineCount * sizeof(T)];
  std::unique_ptr<T[]> heap_;
};
