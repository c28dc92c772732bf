// A single core for what begins in its scope.
#pragma once

#ifdef _WIN32
#define NOGDI  // which has a GradientFill too
#include <windows.h>

class OneCore {
 public:
  OneCore() {
    DWORD_PTR all;
    GetProcessAffinityMask(GetCurrentProcess(), &before_, &all);
    SetProcessAffinityMask(GetCurrentProcess(), before_ & -before_);
  }
  ~OneCore() { SetProcessAffinityMask(GetCurrentProcess(), before_); }

 private:
  DWORD_PTR before_;
};
#else
#include <sched.h>

class OneCore {
 public:
  OneCore() {
    sched_getaffinity(0, sizeof before_, &before_);
    cpu_set_t one;
    CPU_ZERO(&one);
    for (int i = 0; i < CPU_SETSIZE && !CPU_COUNT(&one); ++i)
      if (CPU_ISSET(i, &before_)) CPU_SET(i, &one);
    sched_setaffinity(0, sizeof one, &one);
  }
  ~OneCore() { sched_setaffinity(0, sizeof before_, &before_); }

 private:
  cpu_set_t before_;
};
#endif
