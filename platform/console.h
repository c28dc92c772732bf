// Where messages go that no host takes: the standard error output, or on Windows, where a program may have none, a
// console.
#pragma once

#include <cstddef>

inline constexpr size_t messageSize = 5120;  // of the longest one, with its end

// Threads 0 to 6 have a colour each, all others the last one. Takes no memory, and one call at a time.
void putToConsole(const char* message, size_t thread);
