// An array that starts as zeros and takes no memory where it is not touched; for planes of pixels.
#pragma once

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <type_traits>

#include "platform/os.h"

struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};

template <class T>
using ZeroedArray = std::unique_ptr<T[], FreeMemory>;

// Of rows with so many values, if it has any. Null when there is not enough memory.
template <class T>
ZeroedArray<T> makeZeroedArray(size_t count, size_t row = 0) {
  static_assert(std::is_trivial_v<T>);
  return ZeroedArray<T>(static_cast<T*>(zeroedMemory(count, sizeof(T), row)));
}
