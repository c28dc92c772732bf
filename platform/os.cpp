// Clocks, events, the host's functions, cores and raw memory, on Linux.

#include "platform/os.h"

#include <sched.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <map>
#include <mutex>
#include <new>
#include <string>
#include <thread>

#include "base/lasting.h"

namespace {

std::atomic<int64_t> advanced = 0;  // ticks

// All waits share these, so that advanceClock reaches them. Never destroyed: a thread may still wait at the exit.
struct Waits {
  std::mutex lock;
  std::condition_variable changed;
};
Waits& waits() {
  alignas(Waits) static std::byte place[sizeof(Waits)];  // events are set whatever memory is left
  static Waits& all = *new (place) Waits;
  return all;
}

struct HostFunctions {
  std::mutex lock;
  std::map<std::string, std::map<std::string, HostFunction, std::less<>>, std::less<>> modules;
};
HostFunctions& hostFunctions() {
  static HostFunctions& all = *new HostFunctions;
  return all;
}

template <class Clock>
int64_t ticks() {
  using Ticks = std::chrono::duration<int64_t, std::ratio<1, ticksPerSecond>>;
  return std::chrono::duration_cast<Ticks>(Clock::now().time_since_epoch()).count() + advanced;
}

}  // namespace

int64_t counter() { return ticks<std::chrono::steady_clock>(); }
int64_t now() { return ticks<std::chrono::system_clock>() / ticksPerSecond; }

void advanceClock(int64_t milliseconds) {
  const std::lock_guard hold(waits().lock);
  advanced += milliseconds * (ticksPerSecond / 1000);
  waits().changed.notify_all();
}

void Event::set() {
  const std::lock_guard hold(waits().lock);
  set_ = true;
  waits().changed.notify_all();
}

bool Event::wait(uint32_t milliseconds) {
  std::unique_lock hold(waits().lock);
  const int64_t end = counter() + milliseconds * (ticksPerSecond / 1000);
  while (!set_) {
    const int64_t left = end - counter();
    if (left <= 0) return false;
    waits().changed.wait_for(hold, std::chrono::nanoseconds(left * (1'000'000'000 / ticksPerSecond)));
  }
  return true;
}

void provideHostFunction(const char* module, const char* name, HostFunction function) {
  if (!module || !name) return;
  const std::lock_guard hold(hostFunctions().lock);
  hostFunctions().modules[module][name] = function;
}

bool hostModule(const char* module) {
  const std::lock_guard hold(hostFunctions().lock);
  return hostFunctions().modules.contains(module);
}

HostFunction findHostFunction(const char* module, const char* name) {
  const std::lock_guard hold(hostFunctions().lock);
  const auto& modules = hostFunctions().modules;
  const auto found = modules.find(module);
  if (found == modules.end()) return nullptr;
  const auto function = found->second.find(name);
  return function == found->second.end() ? nullptr : function->second;
}

unsigned usableCores() {
  cpu_set_t cores;
  if (sched_getaffinity(0, sizeof cores, &cores) == 0) return unsigned(std::max(CPU_COUNT(&cores), 1));
  return std::max(std::thread::hardware_concurrency(), 1u);  // more than the set can name
}

size_t installedMemory() {
  static const size_t bytes = size_t(sysconf(_SC_PHYS_PAGES)) * size_t(sysconf(_SC_PAGESIZE));
  return bytes;
}

constexpr size_t largePage = size_t(2) << 20, littleMemory = size_t(256) << 20;

void* zeroedMemory(size_t count, size_t size, size_t row) {
  void* const memory = count <= installedMemory() / size ? std::calloc(count, size) : nullptr;
  const auto large = [](uintptr_t at) { return at / largePage * largePage; };
  const uintptr_t first = large(uintptr_t(memory) + largePage - 1), end = large(uintptr_t(memory) + count * size);
  if (memory && first < end && (row * size < largePage / 8 || count * size <= littleMemory))
    madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);  // a wish
  return memory;
}

namespace {

class LargePages : public std::pmr::memory_resource {
  static constexpr size_t page = largePage;

  void* do_allocate(size_t bytes, size_t alignment) override {
    if (bytes < page) return ::operator new(bytes, std::align_val_t(alignment));
    void* const memory = ::operator new(bytes, std::align_val_t(page));
    madvise(memory, bytes, MADV_HUGEPAGE);  // likewise
    return memory;
  }
  void do_deallocate(void* memory, size_t bytes, size_t alignment) override {
    ::operator delete(memory, std::align_val_t(bytes < page ? alignment : page));
  }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

}  // namespace

std::pmr::memory_resource* largePages() {
  static Lasting<LargePages> resource;
  return &resource.value;
}

void* lowMemory(size_t bytes) {
  const auto map = [=](void* at, int how) {
    void* const memory = mmap(at, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | how, -1, 0);
    return memory == MAP_FAILED ? nullptr : memory;
  };
#ifdef MAP_32BIT
  return map(nullptr, MAP_32BIT);
#else  // tries one place after the other
  constexpr uintptr_t first = 1 << 28, step = 1 << 24, end = uintptr_t(1) << 31;
  for (uintptr_t at = first; at + bytes < end; at += step)
    if (void* const memory = map(reinterpret_cast<void*>(at), MAP_FIXED_NOREPLACE)) return memory;
  return nullptr;
#endif
}
