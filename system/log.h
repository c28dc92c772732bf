// The log, and the texts of times and numbers in it.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>

#include "platform/os.h"
#include "rendara/frame.h"  // rd_log, rd_flushLog

// Takes what the first message needs, for it may tell that memory has run out.
void prepareLog();

// "01:00:00 PM Tue Dec 22 2026"; a time in seconds since 1970, 0 for now.
std::string formatTimeText(int64_t time);
// Formats like vprintf.
RD_PRINTF(1, 0) std::string formatText(const char* format, va_list arguments);
// Formats like printf and puts commas between thousands, taking leading blanks for them.
RD_PRINTF(1, 2) std::string formatThousands(const char* format, ...);

// Runs from its making or the last start.
class Stopwatch {
 public:
  void start() { start_ = counter(); }
  double elapsedMs() const { return double(counter() - start_) * 1000.0 / double(ticksPerSecond); }

 private:
  int64_t start_ = counter();
};
