// Large arrays of zeros, as all planes of pictures are, end where a page without access begins, or begin where one
// ends; freed ones have no access. Include it in one file of a program. The sanitizers have guards of their own.
#pragma once

#include <cstddef>

inline bool guardsBegin = false;  // of what is allocated from now on, else the end

#if defined(__linux__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

extern "C" void* __libc_calloc(size_t, size_t);
extern "C" void* __libc_realloc(void*, size_t);
extern "C" void __libc_free(void*);

namespace guarded {

constexpr size_t page = 4096, slot = size_t(1) << 29, slots = 1 << 15, least = 2 * page;

inline size_t sizes[slots];

inline char* lock(char* at, size_t bytes) {
  const int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | (at ? MAP_FIXED : 0);
  return static_cast<char*>(mmap(at, bytes, PROT_NONE, flags, -1, 0));
}
inline char* area() {
  static char* const all = lock(nullptr, slot * slots);
  return all;
}

}  // namespace guarded

extern "C" void* calloc(size_t count, size_t size) {
  using namespace guarded;
  static std::atomic<size_t> used;
  const size_t bytes = count * size, pages = (bytes + page - 1) & ~(page - 1);
  if (bytes < least || pages + page >= slot) return __libc_calloc(count, size);
  const size_t i = used++ % slots;
  char* const at = area() + i * slot + page;
  if (mprotect(at, pages, PROT_READ | PROT_WRITE)) return nullptr;
  sizes[i] = bytes;
  return guardsBegin ? at : at + pages - bytes;
}
extern "C" void free(void* memory) {
  using namespace guarded;
  const size_t at = size_t(static_cast<char*>(memory) - area());
  at < slot* slots ? void(lock(area() + at / slot * slot, slot)) : __libc_free(memory);
}
// Graphics drivers let such arrays grow.
extern "C" void* realloc(void* memory, size_t size) {
  using namespace guarded;
  const size_t at = size_t(static_cast<char*>(memory) - area());
  if (at >= slot * slots) return __libc_realloc(memory, size);
  void* const moved = malloc(size);
  if (moved) memcpy(moved, memory, std::min(size, sizes[at / slot])), free(memory);
  return moved;
}
#endif
