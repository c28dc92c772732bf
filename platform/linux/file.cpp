#include "platform/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// A host that has closed its standard error would find in the file what it writes there.
int aboveStandard(int file) {
  if (file < 0 || file > STDERR_FILENO) return file;
  const int other = fcntl(file, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  close(file);
  return other;
}

bool isOursAlone(int file) {
  struct stat is {};
  return fstat(file, &is) == 0 && S_ISREG(is.st_mode) && is.st_uid == geteuid() && is.st_nlink == 1 &&
         fchmod(file, 0600) == 0;
}

}  // namespace

bool TextFile::open(const std::string& path, Use use) {
  close();
  const bool own = use == Use::AddOwn;
  const int how = use == Use::Anew ? O_TRUNC | O_DSYNC : O_APPEND | O_NONBLOCK | (own ? O_NOFOLLOW : 0);
  file_ = aboveStandard(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | how, own ? 0600 : 0666));
  if (*this && own && !isOursAlone(int(file_))) close();
  return bool(*this);
}

void TextFile::write(std::string_view text) {
  while (!text.empty()) {
    const ssize_t written = ::write(int(file_), text.data(), text.size());
    if (written <= 0) return;
    text.remove_prefix(size_t(written));
  }
}

void TextFile::writeLines(std::string_view text) { write(text); }

void TextFile::flush() {
  if (*this) fsync(int(file_));
}

void TextFile::close() {
  if (!*this) return;
  flush();
  ::close(int(file_));
  file_ = -1;
}

std::FILE* createFile(const std::string& path) { return std::fopen(path.c_str(), "w"); }
