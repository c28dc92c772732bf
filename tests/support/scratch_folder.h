// A folder that takes the temporary files of this process while it lives.
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

struct ScratchFolder {
#ifdef _WIN32
  static constexpr const char* variable = "TMP";
#else
  static constexpr const char* variable = "TMPDIR";
#endif
  const std::filesystem::path usual = std::filesystem::temp_directory_path();
  const std::filesystem::path path = usual / ("scratch" + std::to_string(getpid()));

  ScratchFolder() {
    std::filesystem::create_directory(path);
    setenv(variable, path.string().c_str(), 1);
  }
  ~ScratchFolder() {
    setenv(variable, usual.string().c_str(), 1);
    std::filesystem::remove_all(path);
  }
  ScratchFolder(const ScratchFolder&) = delete;
  ScratchFolder& operator=(const ScratchFolder&) = delete;
};
