#include "platform/console.h"

#include <windows.h>

#include <algorithm>
#include <cstdio>
#include <iterator>

namespace {

// The program's own console, or one that is opened for the messages.
class Console {
 public:
  Console() {
    const bool isNew = AllocConsole();
    if (isNew) setUp();
    screen_ = CreateFileW(L"CONOUT$", GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                          OPEN_EXISTING, 0, nullptr);
    CONSOLE_SCREEN_BUFFER_INFO info;
    if (!GetConsoleScreenBufferInfo(screen_, &info)) return;
    if (isNew) SetConsoleScreenBufferSize(screen_, {info.dwSize.X, std::max<SHORT>(info.dwSize.Y, 800)});
    usual_ = info.wAttributes;
    // No thread writes in the usual colour, nor in white where that is grey.
    const WORD usual = usual_ & 0xFF, bright = usual | FOREGROUND_INTENSITY;
    WORD* const end = std::end(colours_) - 1;
    WORD* const same = bright == colours_[0] ? colours_ : std::find(colours_, end, usual);
    if (same != end) std::copy(same + 1, std::end(colours_), same);
  }

  void put(const char* message, size_t thread) const {
    wchar_t text[messageSize];
    const int size = MultiByteToWideChar(CP_UTF8, 0, message, -1, text, messageSize);
    SetConsoleTextAttribute(screen_, colours_[thread]);
    WriteConsoleW(screen_, text, DWORD(std::max(size, 1) - 1), nullptr, nullptr);
    SetConsoleTextAttribute(screen_, usual_);
  }

 private:
  HANDLE screen_;
  WORD usual_ = 15;
  WORD colours_[9] = {15, 14, 11, 13, 10, 12, 9, 2, 0x70};

  // Who closes it, or copies a text there with Ctrl+C, does not mean to end the program.
  static BOOL WINAPI keepRunning(DWORD event) { return event == CTRL_C_EVENT || event == CTRL_BREAK_EVENT; }
  static void setUp() {
    SetConsoleTitleW(L"Rendara output window");
    DeleteMenu(GetSystemMenu(GetConsoleWindow(), false), SC_CLOSE, MF_BYCOMMAND);
    SetConsoleCtrlHandler(keepRunning, true);
  }
};

// Whether somebody has sent it to a file or to another program.
bool isStandardErrorElsewhere() {
  const HANDLE error = GetStdHandle(STD_ERROR_HANDLE);
  DWORD mode;
  return GetFileType(error) != FILE_TYPE_UNKNOWN && !GetConsoleMode(error, &mode);
}

}  // namespace

void putToConsole(const char* message, size_t thread) {
  static const bool elsewhere = isStandardErrorElsewhere();
  if (elsewhere) {
    std::fputs(message, stderr);
    return;
  }
  static const Console console;
  console.put(message, thread);
}
