#include "platform/gpu/cards.h"

#include <algorithm>
#include <fstream>

namespace gpu {

namespace files = std::filesystem;

static uint32_t readNumber(const files::path& file) {
  uint32_t number = 0;
  std::ifstream(file) >> std::hex >> number;
  return number;
}

std::vector<Card> cards(const files::path& devices) {
  constexpr uint32_t display = 0x03;  // the class of all controllers that drive one
  std::vector<files::path> places;
  std::error_code error;
  for (const files::directory_entry& entry : files::directory_iterator(devices, error))
    if (readNumber(entry.path() / "class") >> 16 == display) places.push_back(entry.path());
  std::ranges::sort(places);  // as they sit on the bus
  std::vector<Card> found;
  for (const files::path& place : places)
    found.push_back({readNumber(place / "vendor"), readNumber(place / "device"),
                     readNumber(place / "subsystem_device") << 16 | readNumber(place / "subsystem_vendor"),
                     readNumber(place / "revision"), files::read_symlink(place / "driver", error).filename()});
  return found;
}

}  // namespace gpu
