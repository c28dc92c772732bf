// What the tests use of POSIX and the GNU C library, on Windows.
#pragma once

#define _USE_MATH_DEFINES
#include <malloc.h>
#include <stdlib.h>

extern "C" __declspec(dllimport) int __stdcall SetEnvironmentVariableA(const char* name, const char* value);

// The C library has no empty variables, the system does.
inline int setenv(const char* name, const char* value, int) {
  return _putenv_s(name, value) || !SetEnvironmentVariableA(name, value) ? -1 : 0;
}
inline int unsetenv(const char* name) { return _putenv_s(name, ""); }

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wshadow"
struct mallinfo2 {
  size_t uordblks = 0, hblkhd = 0;
};
inline struct mallinfo2 mallinfo2() {
  struct mallinfo2 all;
  _HEAPINFO block{};
  while (_heapwalk(&block) == _HEAPOK)
    if (block._useflag == _USEDENTRY) all.uordblks += block._size;
  return all;
}
#pragma GCC diagnostic pop
