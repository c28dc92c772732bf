// Formats messages and writes them to the host or to a console, and to a file.

#include "system/log.h"

#include <algorithm>
#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>
#include <thread>

#include "base/decimal_points.h"
#include "platform/console.h"
#include "platform/environment.h"
#include "platform/file.h"
#include "platform/floats.h"
#include "platform/os.h"
#include "system/startup.h"

namespace {

using Print = int(const char* format, ...);

class Log {
 public:
  // May be entered twice: the host's output function may log.
  std::recursive_mutex lock;

  void put(const char* message) {
    const size_t thread = threadIndex();
    const bool isHosts = chooseHost();
    if (output_)
      callHost(output_, "%s", message);
    else if (!isHosts)
      putToConsole(message, thread);
    putToFile(message);
  }

  // False without a host. Each message asks for the function anew: the host may have another one, or none.
  bool chooseHost() {
    output_ = nullptr;
    if (!startUp().hostIntegration || !hostModule("auxsvc.dll")) return false;
    output_ = findHostFunction<Print>("auxsvc.dll", "auxService_printf");
    return true;
  }

  void flush() { file_.flush(); }

 private:
  Print* output_ = nullptr;
  std::thread::id threads_[7];
  bool fileTried_ = false;
  TextFile file_;

  size_t threadIndex() {
    const std::thread::id self = std::this_thread::get_id();
    for (size_t i = 0; i < std::size(threads_); ++i) {
      if (threads_[i] == std::thread::id()) threads_[i] = self;
      if (threads_[i] == self) return i;
    }
    return std::size(threads_);
  }

  void putToFile(const char* message) {
    if (!fileTried_) {
      fileTried_ = true;
      if (const auto name = environmentVariable("RD_LOGFILE")) file_.open(*name, TextFile::Use::Anew);
    }
    if (!file_) return;
    char lines[2 * messageSize];
    char* end = lines;
    for (; *message; ++message) {
      if (*message == '\n') *end++ = '\r';
      *end++ = *message;
    }
    file_.write({lines, size_t(end - lines)});
  }
};

Log& theLog() {
  static Log& log = *new Log;  // messages may come until the very end
  return log;
}

}  // namespace

void rd_log(const char* format, ...) {
  if (!format) return;
  const std::lock_guard hold(theLog().lock);
  const DecimalPoints points;
  char message[messageSize];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(message, sizeof message, format, arguments);
  va_end(arguments);
  theLog().put(message);
}

void prepareLog() {
  const std::lock_guard hold(theLog().lock);
  theLog().chooseHost();
}

void rd_flushLog() {
  const std::lock_guard hold(theLog().lock);
  theLog().flush();
}

std::string formatTimeText(int64_t time) {
  const std::time_t seconds = time ? time : now();
  std::tm local{};
  localtime_r(&seconds, &local);
  const bool afternoon = local.tm_hour >= 12;
  local.tm_hour = local.tm_hour % 12 ? local.tm_hour % 12 : 12;
  char text[26];  // "Tue Dec 22 01:00:00 2026\n", whatever language the host has set
  if (!asctime_r(&local, text)) return {};
  const std::string all = text;
  return all.substr(11, 8) + (afternoon ? " PM " : " AM ") + all.substr(0, 10) + " " + all.substr(20, 4);
}

std::string formatText(const char* format, va_list arguments) {
  va_list again;
  va_copy(again, arguments);
  std::string text(size_t(std::max(std::vsnprintf(nullptr, 0, format, arguments), 0)), ' ');
  std::vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  return text;
}

std::string formatThousands(const char* format, ...) {
  const DecimalPoints points;
  char buffer[90];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(buffer, sizeof buffer, format, arguments);
  va_end(arguments);
  std::string text = buffer;

  const auto isDigit = [&](size_t i) { return std::isdigit(static_cast<unsigned char>(text[i])); };
  size_t end = text.rfind('.');
  if (end == text.npos)
    for (end = text.size(); end > 0 && !isDigit(end - 1);) --end;
  size_t start = end;
  while (start > 0 && isDigit(start - 1)) --start;
  size_t separators = 0;
  for (size_t at = end; at > start + 3; ++separators) text.insert(at -= 3, 1, ',');
  text.erase(0, std::min(separators, std::min(text.find_first_not_of(' '), text.size())));
  return text;
}
