// Clocks, events, the host's functions, threads and the cores at hand, and memory for 32-bit addresses.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory_resource>

// Clock ticks of 100 ns.
int64_t counter();
inline constexpr int64_t ticksPerSecond = 10'000'000;
// Seconds since 1970.
int64_t now();
// Moves both clocks forward and wakes the waits whose time has come, for tests.
void advanceClock(int64_t milliseconds);

// Once set, every wait returns at once.
class Event {
 public:
  void set();
  // False when the time ran out; wait(0) polls.
  bool wait(uint32_t milliseconds);

 private:
  bool set_ = false;
};

// What the host offers under a module's name. Nothing is loaded from disk.
using HostFunction = void (*)();
void provideHostFunction(const char* module, const char* name, HostFunction function);
bool hostModule(const char* module);
HostFunction findHostFunction(const char* module, const char* name);
// As a function of the given type; null when the host has none.
template <class Signature>
Signature* findHostFunction(const char* module, const char* name) {
  return reinterpret_cast<Signature*>(findHostFunction(module, name));
}

// How many cores the calling thread and those it starts may run on; at least 1.
unsigned usableCores();
// Starts a thread that nobody waits for. Throws what std::thread does when there can be none.
void startThread(std::function<void()> work);

// In bytes, as far as the process can use it.
size_t installedMemory();
// Whether a process of 32 bits has few addresses left: then nothing is kept that can be made again.
bool isMemoryScarce();
// Zeros, to be freed with std::free; much of it lies on large pages, where single pixels are found faster. Not so where
// few rows of so many values share one, and there are many: a small area would take all of the memory. Null when the
// machine has less, even if the system would promise it.
void* zeroedMemory(size_t count, size_t size, size_t row = 0);
// For what is needed for a short time: large blocks lie on large pages, which the system provides much faster.
std::pmr::memory_resource* largePages();
// Memory that an address of 32 bits reaches, zeroed and never freed; null when there is none left.
void* lowMemory(size_t bytes);
