#include "platform/environment.h"

#include <cstdlib>

std::optional<std::string> environmentVariable(const char* name) {
  const char* const value = std::getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

std::string temporaryFolder() { return environmentVariable("TMPDIR").value_or("/tmp"); }
