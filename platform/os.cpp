// Clocks, events and the host's functions.

#include "platform/os.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <new>
#include <string>

#include "platform/modules.h"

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
  return hostFunctions().modules.contains(module) || isModuleLoaded(module);
}

HostFunction findHostFunction(const char* module, const char* name) {
  const std::lock_guard hold(hostFunctions().lock);
  const auto& modules = hostFunctions().modules;
  const auto found = modules.find(module);
  if (found == modules.end()) return functionOfModule(module, name);
  const auto function = found->second.find(name);
  return function == found->second.end() ? nullptr : function->second;
}
