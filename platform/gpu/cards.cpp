#include "platform/gpu/cards.h"

#include <dirent.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <fstream>
#include <memory>

namespace gpu {

std::vector<std::string> namesIn(const std::string& folder) {
  std::vector<std::string> names;
  const std::unique_ptr<DIR, int (*)(DIR*)> open(opendir(folder.c_str()), closedir);
  while (const dirent* const entry = open ? readdir(open.get()) : nullptr) names.emplace_back(entry->d_name);
  std::ranges::sort(names);
  return names;
}

static uint32_t readNumber(const std::string& file) {
  uint32_t number = 0;
  std::ifstream(file) >> std::hex >> number;
  return number;
}

// The last name of the path that a link leads to.
static std::string endOfLink(const std::string& link) {
  char path[PATH_MAX];
  const ssize_t length = readlink(link.c_str(), path, sizeof path);
  const std::string to(path, size_t(std::max<ssize_t>(length, 0)));
  return to.substr(to.rfind('/') + 1);
}

std::vector<Card> cards(const std::string& devices) {
  constexpr uint32_t display = 0x03;  // the class of all controllers that drive one
  std::vector<Card> found;
  for (const std::string& name : namesIn(devices)) {
    const std::string place = devices + '/' + name + '/';
    if (readNumber(place + "class") >> 16 != display) continue;
    found.push_back({readNumber(place + "vendor"), readNumber(place + "device"),
                     readNumber(place + "subsystem_device") << 16 | readNumber(place + "subsystem_vendor"),
                     readNumber(place + "revision"), endOfLink(place + "driver")});
  }
  return found;
}

}  // namespace gpu
