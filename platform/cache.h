// What the processor's cache is told.
#pragma once

// Takes a line of 64 bytes from other cores, ahead of writing to it.
inline void takeToWrite(const void* at) {
#ifdef __x86_64__
  asm volatile("prefetchw %0" : : "m"(*static_cast<const char*>(at)));  // the builtin leaves it shared
#else
  __builtin_prefetch(at, 1);
#endif
}
