// A thread sleeps until a number is another one. Not the waits of std::atomic: where the system gives the standard
// library none, those of gcc 12 oversleep at times, and for good.
#pragma once

#include <atomic>

void waitWhile(const std::atomic<int>& number, int is);
void wakeAll(std::atomic<int>& number);
