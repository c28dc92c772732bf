// Lets memory run out when a test says so. Include it in one file of a program.
#pragma once

#include <atomic>
#include <climits>
#include <cstdlib>
#include <new>

// Seen by a library that the program uses, too.
#define RD_FROM_HEAP __attribute__((noinline, visibility("default")))

// What the heap was asked for, and how much more it gives; INT_MAX: anything.
inline std::atomic<int> allocations = 0, allocationsLeft = INT_MAX;
// So many allocations on one fails alone; below 0: none does.
inline std::atomic<int> untilFailure = -1;

RD_FROM_HEAP void* operator new(size_t size) {
  ++allocations;
  if (allocationsLeft.load() != INT_MAX && --allocationsLeft < 0) throw std::bad_alloc();
  if (untilFailure.load() >= 0 && untilFailure-- == 0) throw std::bad_alloc();
  if (void* const p = std::malloc(size ? size : 1)) return p;
  throw std::bad_alloc();
}
RD_FROM_HEAP void* operator new(size_t size, const std::nothrow_t&) noexcept {
  try {
    return operator new(size);
  } catch (const std::bad_alloc&) { return nullptr; }
}
RD_FROM_HEAP void operator delete(void* p) noexcept { std::free(p); }
RD_FROM_HEAP void operator delete(void* p, size_t) noexcept { std::free(p); }

#undef RD_FROM_HEAP
