// Counts what a benchmark asks of the heap.
#pragma once

#include <benchmark/benchmark.h>

#include <cstddef>

size_t heapAllocations();

// The measured loop, which also reports the allocations of each iteration.
template <class Body>
void countAllocations(benchmark::State& state, const Body& body) {
  const size_t start = heapAllocations();
  for (auto _ : state) body();
  const double count = double(heapAllocations() - start);
  state.counters["allocations"] = benchmark::Counter(count, benchmark::Counter::kAvgIterations);
}
