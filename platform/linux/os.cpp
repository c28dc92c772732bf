// What the process asks Linux for: its language, signals, cores and memory.

#include "platform/os.h"

#include <langinfo.h>
#include <locale.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <thread>
#include <utility>

#include "base/decimal_points.h"
#include "base/lasting.h"
#include "base/signals_blocked.h"
#include "base/wait.h"
#include "platform/modules.h"

DecimalPoints::DecimalPoints() {
  if (*nl_langinfo(RADIXCHAR) == '.') return;
  own_ = newlocale(LC_NUMERIC_MASK, "C", duplocale(uselocale(nullptr)));
  if (own_) before_ = uselocale(locale_t(own_));
}
DecimalPoints::~DecimalPoints() {
  if (!own_) return;
  uselocale(locale_t(before_));
  freelocale(locale_t(own_));
}

SignalsBlocked::SignalsBlocked() {
  static_assert(sizeof before_ >= sizeof(sigset_t));
  sigset_t set;
  sigfillset(&set);
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT, SIGSYS, SIGPROF}) sigdelset(&set, fault);
  pthread_sigmask(SIG_BLOCK, &set, reinterpret_cast<sigset_t*>(before_));
}
SignalsBlocked::~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, reinterpret_cast<sigset_t*>(before_), nullptr); }

void waitWhile(const std::atomic<int>& number, int is) { number.wait(is); }
void wakeAll(std::atomic<int>& number) { number.notify_all(); }

bool isModuleLoaded(const char*) { return false; }
void (*functionOfModule(const char*, const char*))() { return nullptr; }

unsigned usableCores() {
  cpu_set_t cores;
  if (sched_getaffinity(0, sizeof cores, &cores) == 0) return unsigned(std::max(CPU_COUNT(&cores), 1));
  return std::max(std::thread::hardware_concurrency(), 1u);  // more than the set can name
}

void startThread(std::function<void()> work) { std::thread(std::move(work)).detach(); }

size_t installedMemory() {
  static const size_t bytes = size_t(sysconf(_SC_PHYS_PAGES)) * size_t(sysconf(_SC_PAGESIZE));
  return bytes;
}

bool isMemoryScarce() { return false; }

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
