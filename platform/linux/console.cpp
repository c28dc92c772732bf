#include "platform/console.h"

#include <unistd.h>

#include <cstdio>

void putToConsole(const char* message, size_t thread) {
  static const bool coloured = isatty(STDERR_FILENO);
  static constexpr const char* colours[] = {"93", "96", "95", "92", "91", "94", "32", "30;47"};
  if (coloured)
    std::fprintf(stderr, "\033[%sm%s\033[0m", colours[thread], message);
  else
    std::fputs(message, stderr);
}
