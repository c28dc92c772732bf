// An array that starts as zeros and takes no memory where it is not touched; for planes of pixels.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <type_traits>

#include "platform/os.h"

struct FreeAligned {
  // What was allocated stands before what is used.
  void operator()(void* memory) const { std::free(static_cast<void**>(memory)[-1]); }
};

template <class T>
using ZeroedArray = std::unique_ptr<T[], FreeAligned>;

// Of rows with so many values, if it has any. It begins with a line of the cache: copies between planes that lie
// otherwise may take several times as long. Null when there is not enough memory.
template <class T>
ZeroedArray<T> makeZeroedArray(size_t count, size_t row = 0) {
  static_assert(std::is_trivial_v<T>);
  constexpr size_t line = 64, before = line + sizeof(void*);
  void* const memory = zeroedMemory(count + (before + sizeof(T) - 1) / sizeof(T), sizeof(T), row);
  if (!memory) return nullptr;
  const uintptr_t first = (uintptr_t(memory) + before) / line * line;
  reinterpret_cast<void**>(first)[-1] = memory;
  return ZeroedArray<T>(reinterpret_cast<T*>(first));
}
