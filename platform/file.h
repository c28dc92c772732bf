// A file that logs and reports are written to. Paths are UTF-8.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

class TextFile {
 public:
  enum class Use {
    Anew,    // whatever it had is gone, and each text is on the disk at once
    Add,     // after what it has
    AddOwn,  // likewise, in a folder where everybody may write: none may make it lead elsewhere, or read it
  };
  TextFile() = default;
  ~TextFile() { close(); }
  TextFile(const TextFile&) = delete;
  TextFile& operator=(const TextFile&) = delete;

  // False when it cannot be written.
  bool open(const std::string& path, Use use);
  explicit operator bool() const { return file_ != -1; }
  void write(std::string_view text);
  void writeLines(std::string_view text);  // that end as the system's other text files have them
  void flush();
  void close();

 private:
  intptr_t file_ = -1;  // of the system
};

// For a new file, whose lines end with '\n' everywhere; null when it cannot be written.
std::FILE* createFile(const std::string& path);
