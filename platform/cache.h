// What the processor's cache is told.
#pragma once

#include <cstddef>

// Takes memory from other cores, ahead of writing to it.
inline void takeToWrite(const void* from, size_t size) {
  constexpr size_t line = 64;
  const auto* const bytes = static_cast<const std::byte*>(from);
  for (size_t i = 0; i < size; i += line) {
#ifdef __x86_64__
    asm volatile("prefetchw %0" : : "m"(bytes[i]));  // the builtin leaves it shared
#else
    __builtin_prefetch(bytes + i, 1);
#endif
  }
}
