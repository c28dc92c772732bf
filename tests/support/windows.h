// What the tests use of POSIX and the GNU C library, on Windows.
#pragma once

#include <malloc.h>
#include <stdlib.h>

inline int setenv(const char* name, const char* value, int) { return _putenv_s(name, value); }
inline int unsetenv(const char* name) { return _putenv_s(name, ""); }

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wshadow"
struct mallinfo2 {
  size_t uordblks = 0;
};
inline struct mallinfo2 mallinfo2() {
  struct mallinfo2 all;
  _HEAPINFO block{};
  while (_heapwalk(&block) == _HEAPOK)
    if (block._useflag == _USEDENTRY) all.uordblks += block._size;
  return all;
}
#pragma GCC diagnostic pop
