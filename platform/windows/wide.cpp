#include "platform/windows/wide.h"

#include <windows.h>

std::wstring wide(std::string_view text) {
  const int size = int(text.size());
  std::wstring result(size_t(MultiByteToWideChar(CP_UTF8, 0, text.data(), size, nullptr, 0)), 0);
  MultiByteToWideChar(CP_UTF8, 0, text.data(), size, result.data(), int(result.size()));
  return result;
}

std::string narrow(std::wstring_view text) {
  const int size = int(text.size());
  std::string result(size_t(WideCharToMultiByte(CP_UTF8, 0, text.data(), size, nullptr, 0, nullptr, nullptr)), 0);
  WideCharToMultiByte(CP_UTF8, 0, text.data(), size, result.data(), int(result.size()), nullptr, nullptr);
  return result;
}
