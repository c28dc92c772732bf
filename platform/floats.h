// How the processor computes with floats: in the library as when a program starts, whatever the host has set for
// itself.
#pragma once

#include <cfenv>
#include <cstdint>

#include "platform/catching.h"

// Rounds to the nearest, keeps tiny numbers, and no exception traps.
inline bool floatsAreUsual() {
#if defined __SSE2__
  constexpr unsigned raised = 0x3F;  // what was computed before
#ifdef __i386__
  // The C library also computes with the processor's older part, where hosts may ask for few digits.
  uint16_t older;
  asm volatile("fnstcw %0" : "=m"(older));
  if ((older & 0xE3F) != 0x23F) return false;
#endif
  return (__builtin_ia32_stmxcsr() & ~raised) == 0x1F80;
#elif defined __aarch64__
  return __builtin_aarch64_get_fpcr() == 0;
#else
  return std::fegetround() == FE_TONEAREST;
#endif
}

// While a call of the host lasts.
class UsualFloats {
 public:
  UsualFloats() {
    hosts = nullptr;
    if (floatsAreUsual()) return;
    std::fegetenv(&own_);
    std::fesetenv(FE_DFL_ENV);
    hosts = &own_;
  }
  ~UsualFloats() {
    if (hosts) std::fesetenv(hosts);
    hosts = outer_;
  }
  UsualFloats(const UsualFloats&) = delete;

 private:
  template <class Function, class... Arguments>
  friend auto callHost(Function function, Arguments... arguments);

  static inline thread_local const std::fenv_t* hosts = nullptr;  // of the innermost call; null: the usual one

  const std::fenv_t* const outer_ = hosts;
  std::fenv_t own_;
};

// Calls a function of the host, which finds its own setting.
template <class Function, class... Arguments>
auto callHost(Function function, Arguments... arguments) {
  struct Back {
    ~Back() {
      if (!floatsAreUsual()) std::fesetenv(FE_DFL_ENV);
    }
  } back;
  if (UsualFloats::hosts) std::fesetenv(UsualFloats::hosts);
  return catching([&] { return function(arguments...); });
}
