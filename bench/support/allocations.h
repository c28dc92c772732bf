// Counts what a benchmark asks of the heap.
#pragma once

#include <benchmark/benchmark.h>

#include <cstddef>

size_t heapAllocations();

// Reports the allocations of each iteration.
class CountAllocations {
 public:
  explicit CountAllocations(benchmark::State& state) : state_(state), start_(heapAllocations()) {}
  ~CountAllocations() {
    state_.counters["allocations"] =
        benchmark::Counter(double(heapAllocations() - start_), benchmark::Counter::kAvgIterations);
  }
  CountAllocations(const CountAllocations&) = delete;
  CountAllocations& operator=(const CountAllocations&) = delete;

 private:
  benchmark::State& state_;
  size_t start_;
};
