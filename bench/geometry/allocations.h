// Counts the heap allocations of a benchmark program; include it in one file.
#pragma once

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>
#include <new>

static std::atomic<size_t> allocations;

[[gnu::noinline]] void* operator new(size_t n) {
  ++allocations;
  if (void* p = std::malloc(n)) return p;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* p) noexcept { std::free(p); }
[[gnu::noinline]] void operator delete(void* p, size_t) noexcept { std::free(p); }

// Runs the benchmark and reports the allocations of one iteration.
template <class Run>
void countAllocations(benchmark::State& state, Run run) {
  const size_t before = allocations;
  for (auto _ : state) run();
  state.counters["allocations"] = double(allocations - before) / double(state.iterations());
}
