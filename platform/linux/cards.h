// The graphics cards that the system lists, also those without a driver that could paint.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace gpu {

struct Card {
  uint32_t vendor = 0, device = 0, subsystem = 0, revision = 0;  // PCI
  std::string driver;                                            // of the system's kernel; may be empty
};
std::vector<Card> cards(const std::string& devices = "/sys/bus/pci/devices");

}  // namespace gpu
