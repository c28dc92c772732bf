#include "platform/environment.h"

#include <windows.h>

#include "platform/windows/wide.h"

// Not getenv: the host may have set the variable with another C library than this one's.
std::optional<std::string> environmentVariable(const char* name) {
  const std::wstring wideName = wide(name);
  std::wstring value;
  SetLastError(ERROR_SUCCESS);
  for (DWORD size = 0;;) {
    size = GetEnvironmentVariableW(wideName.c_str(), value.data(), DWORD(value.size()));
    if (!size && GetLastError() != ERROR_SUCCESS) return std::nullopt;
    if (size < value.size() || !size) return narrow(value.substr(0, size));
    value.resize(size);  // with its end
  }
}

// That of this user alone.
std::string temporaryFolder() {
  wchar_t folder[MAX_PATH + 1];
  const DWORD size = GetTempPathW(MAX_PATH + 1, folder);  // ends with a backslash
  return narrow({folder, size ? size - 1 : 0});
}
