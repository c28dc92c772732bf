// What the process asks Windows for: its language, cores and memory. There are no signals.

#include "platform/os.h"

#include <locale.h>
#include <malloc.h>
#include <process.h>
#include <windows.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <span>
#include <system_error>
#include <utility>

#include "base/decimal_points.h"
#include "base/signals_blocked.h"
#include "base/wait.h"
#include "platform/modules.h"

DecimalPoints::DecimalPoints() {
  if (*localeconv()->decimal_point == '.') return;
  before_ = reinterpret_cast<void*>(intptr_t(_configthreadlocale(_ENABLE_PER_THREAD_LOCALE)));
  own_ = strdup(setlocale(LC_NUMERIC, nullptr));
  setlocale(LC_NUMERIC, "C");
}
DecimalPoints::~DecimalPoints() {
  if (!own_) return;
  setlocale(LC_NUMERIC, static_cast<char*>(own_));
  std::free(own_);
  _configthreadlocale(int(reinterpret_cast<intptr_t>(before_)));
}

// Once loaded the library stays: its threads and those of drivers do not end.
[[maybe_unused]] static const bool stays = [] {
  constexpr DWORD how = GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_PIN;
  HMODULE library;
  return GetModuleHandleExA(how, reinterpret_cast<const char*>(&usableCores), &library) != 0;
}();

SignalsBlocked::SignalsBlocked() = default;
SignalsBlocked::~SignalsBlocked() = default;

void waitWhile(const std::atomic<int>& number, int is) {
  while (number == is) WaitOnAddress(const_cast<std::atomic<int>*>(&number), &is, sizeof is, INFINITE);
}
void wakeAll(std::atomic<int>& number) { WakeByAddressAll(&number); }

bool isModuleLoaded(const char* module) { return GetModuleHandleA(module) != nullptr; }
void (*functionOfModule(const char* module, const char* name))() {
  const HMODULE loaded = GetModuleHandleA(module);
  return loaded ? reinterpret_cast<void (*)()>(GetProcAddress(loaded, name)) : nullptr;
}

unsigned usableCores() {
  // Processors beyond 64 are further groups, and a process has them all or a part of one.
  USHORT groups[64], count = 64;
  unsigned cores = 0;
  if (GetProcessGroupAffinity(GetCurrentProcess(), &count, groups) && count > 1) {
    for (const USHORT group : std::span(groups, count)) cores += GetActiveProcessorCount(group);
  } else {
    DWORD_PTR mine = 0, all = 0;
    GetProcessAffinityMask(GetCurrentProcess(), &mine, &all);
    cores = unsigned(std::popcount(mine));
  }
  return std::max(cores, 1u);
}

using Work = std::function<void()>;

static unsigned __stdcall runThread(void* work) {
  (*std::unique_ptr<Work>(static_cast<Work*>(work)))();
  return 0;
}
// The stack of a std::thread takes as many addresses as the program wants for its own: where that is 64 MB, the threads
// of one picture took a quarter of all that a process of 32 bits has.
void startThread(Work work) {
  constexpr unsigned stack = 1 << 20;
  auto kept = std::make_unique<Work>(std::move(work));
  const uintptr_t thread =
      _beginthreadex(nullptr, stack, runThread, kept.get(), STACK_SIZE_PARAM_IS_A_RESERVATION, nullptr);
  if (!thread) throw std::system_error(EAGAIN, std::generic_category());
  kept.release();  // it is the thread's
  CloseHandle(reinterpret_cast<HANDLE>(thread));
}

static MEMORYSTATUSEX memoryStatus() {
  MEMORYSTATUSEX status{};
  status.dwLength = sizeof status;
  GlobalMemoryStatusEx(&status);
  return status;
}
size_t installedMemory() {
  static const size_t bytes = [] {
    const MEMORYSTATUSEX status = memoryStatus();
    return size_t(std::min(status.ullTotalPhys, status.ullTotalVirtual));
  }();
  return bytes;
}
bool isMemoryScarce() {
  if (sizeof(void*) > 4) return false;
  const MEMORYSTATUSEX status = memoryStatus();
  return status.ullAvailVirtual < status.ullTotalVirtual / 4;
}

void* zeroedMemory(size_t count, size_t size, size_t) {
  return count <= installedMemory() / size ? std::calloc(count, size) : nullptr;
}

namespace {

// Windows gives large pages only to those whom its administrator allows them, and clears each small one when it is
// first used, which takes longer than what is done with it. So some blocks stay for the next picture.
class KeptBlocks : public std::pmr::memory_resource {
  static constexpr size_t large = size_t(256) << 10;
  const size_t mostKept_ = std::min(size_t(256) << 20, installedMemory() / 32);

  std::mutex lock_;
  std::multimap<size_t, void*> kept_;
  size_t total_ = 0;

  // Few sizes, so that most blocks fit.
  static size_t rounded(size_t bytes) {
    const size_t step = std::bit_floor(bytes) / 8;
    return (bytes + step - 1) / step * step;
  }
  void* do_allocate(size_t bytes, size_t alignment) override {
    if (bytes < large) return ::operator new(bytes, std::align_val_t(alignment));
    const size_t size = rounded(bytes);
    {
      const std::lock_guard hold(lock_);
      if (const auto found = kept_.find(size); found != kept_.end()) {
        total_ -= size;
        return kept_.extract(found).mapped();
      }
    }
    if (void* const memory = VirtualAlloc(nullptr, size, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE)) return memory;
    throw std::bad_alloc();
  }
  void do_deallocate(void* memory, size_t bytes, size_t alignment) override {
    if (bytes < large) return ::operator delete(memory, std::align_val_t(alignment));
    const size_t size = rounded(bytes);
    const std::lock_guard hold(lock_);
    if (total_ + size <= mostKept_ && !isMemoryScarce()) try {
        kept_.emplace(size, memory), total_ += size;
        return;
      } catch (const std::bad_alloc&) {}
    VirtualFree(memory, 0, MEM_RELEASE);
  }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

}  // namespace

std::pmr::memory_resource* largePages() {
  static auto& resource = *new KeptBlocks;
  return &resource;
}

void* lowMemory(size_t bytes) {
  const auto take = [=](uintptr_t at) {
    return VirtualAlloc(reinterpret_cast<void*>(at), bytes, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE);
  };
  if (sizeof(void*) == 4) return take(0);  // any place will do
  constexpr uintptr_t first = 1 << 28, step = 1 << 24, end = uintptr_t(1) << 31;
  for (uintptr_t at = first; at + bytes < end; at += step)
    if (void* const memory = take(at)) return memory;
  return nullptr;
}
