#include "platform/file.h"

#include <windows.h>

#include "platform/windows/wide.h"

// The folder for temporary files belongs to the user, so a file of one's own there needs no more care.
bool TextFile::open(const std::string& path, Use use) {
  close();
  const bool anew = use == Use::Anew;
  const DWORD access = anew ? GENERIC_WRITE : FILE_APPEND_DATA, flags = anew ? FILE_FLAG_WRITE_THROUGH : 0;
  file_ = intptr_t(CreateFileW(wide(path).c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                               anew ? CREATE_ALWAYS : OPEN_ALWAYS, FILE_ATTRIBUTE_NORMAL | flags, nullptr));
  return bool(*this);
}

void TextFile::write(std::string_view text) {
  DWORD written = 0;
  WriteFile(HANDLE(file_), text.data(), DWORD(text.size()), &written, nullptr);
}

void TextFile::writeLines(std::string_view text) {
  std::string lines;
  for (const char c : text) {
    if (c == '\n') lines += '\r';
    lines += c;
  }
  write(lines);
}

void TextFile::flush() {
  if (*this) FlushFileBuffers(HANDLE(file_));
}

void TextFile::close() {
  if (!*this) return;
  flush();
  CloseHandle(HANDLE(file_));
  file_ = -1;
}

std::FILE* createFile(const std::string& path) { return _wfopen(wide(path).c_str(), L"wb"); }
