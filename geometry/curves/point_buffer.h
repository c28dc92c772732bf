// Scratch space for the points of one line: on the stack for the usual ones, on the heap for long ones.
#pragma once

#include <cstddef>
#include <memory>

template <class T, size_t inlineCount = 200>
class PointBuffer {
 public:
  explicit PointBuffer(size_t count) : heap_(count > inlineCount ? new T[count] : nullptr) {}
  T* data() { return heap_ ? heap_.get() : inline_; }
  T& operator[](size_t i) { return data()[i]; }

 private:
  T inline_[inlineCount];
  std::unique_ptr<T[]> heap_;
};
