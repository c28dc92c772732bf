// How this computer describes itself on Linux.

#include "platform/machine.h"

#include <sys/utsname.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <thread>
#include <utility>

#include "platform/linux/cards.h"

namespace {

std::string firstLine(const char* path) {
  std::string line;
  std::ifstream file(path);
  std::getline(file, line);
  return line;
}

// Calls f(name, value) for every line "name<separator>value", without blanks around them.
template <class F>
void forEachSetting(const char* path, char separator, F f) {
  const auto trimmed = [](std::string_view text) {
    const size_t first = text.find_first_not_of(" \t");
    return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(" \t") + 1 - first);
  };
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    const size_t at = line.find(separator);
    if (at == line.npos)
      f(trimmed(line), std::string_view());
    else
      f(trimmed(std::string_view(line).substr(0, at)), trimmed(std::string_view(line).substr(at + 1)));
  }
}

// Cards that no driver of ours can paint with have no other name than their maker's.
std::string nameOf(const gpu::Card& card) {
  static constexpr std::pair<uint32_t, const char*> makers[] = {
      {0x10DE, "NVIDIA "}, {0x1002, "AMD "}, {0x8086, "Intel "}, {0x102B, "Matrox "}, {0x1414, "Microsoft "}};
  const auto maker = std::ranges::find(makers, card.vendor, &std::pair<uint32_t, const char*>::first);
  return (maker == std::end(makers) ? std::string() : maker->second) + "graphics card";
}

// One for each package.
std::vector<Machine::Processor> processorsHere() {
  std::vector<Machine::Processor> processors;
  std::vector<std::string> packages;
  Machine::Processor processor{"", int32_t(sizeof(void*) * 8), 0};
  std::string package;
  const auto finish = [&] {
    if (!processor.name.empty() && std::find(packages.begin(), packages.end(), package) == packages.end()) {
      packages.push_back(package);
      processors.push_back(processor);
    }
    processor.name.clear();
  };
  forEachSetting("/proc/cpuinfo", ':', [&](std::string_view name, std::string_view value) {
    if (name.empty()) finish();
    if (name == "model name") processor.name = value;
    if (name == "physical id") package = value;
    if (name == "cpu cores") processor.coreCount = std::atoi(std::string(value).c_str());
  });
  finish();
  if (processors.empty()) processors.push_back({"", processor.addressWidth, 0});
  for (Machine::Processor& each : processors)
    if (each.coreCount < 1) each.coreCount = std::max(1, int32_t(std::thread::hardware_concurrency()));
  return processors;
}

std::string timeZoneHere() {
  const std::time_t time = std::time(nullptr);
  std::tm local{};
  localtime_r(&time, &local);
  const long minutes = local.tm_gmtoff / 60;
  char text[80];
  std::snprintf(text, sizeof text, "(UTC%c%02ld:%02ld) %s", minutes < 0 ? '-' : '+', std::labs(minutes) / 60,
                std::labs(minutes) % 60, local.tm_zone ? local.tm_zone : "");
  return text;
}

}  // namespace

Machine Machine::here() {
  Machine here;
  Adapter display;
  display.description = "Display in memory";
  display.width = 1920, display.height = 1080;
  display.monitors = {{"\\\\.\\DISPLAY1", "Monitor in memory", {0, 0, 1920, 1080}, true, 1}};
  here.adapters = {display};
  for (const gpu::Card& card : gpu::cards()) {
    Adapter& a = here.adapters.emplace_back();
    a.description = nameOf(card), a.drivers = {card.driver};
    a.vendorId = card.vendor, a.deviceId = card.device, a.subsysId = card.subsystem, a.revision = card.revision;
  }

  utsname system{};
  uname(&system);
  here.osName = system.sysname;
  forEachSetting("/etc/os-release", '=', [&](std::string_view name, std::string_view value) {
    if (value.size() > 1 && value.front() == '"' && value.back() == '"') value = value.substr(1, value.size() - 2);
    if (name == "PRETTY_NAME" && !value.empty()) here.osName = value;
  });
  here.osVersion = system.release;
  here.osArchitecture = system.machine;
  forEachSetting("/proc/meminfo", ':', [&](std::string_view name, std::string_view value) {
    if (name == "MemTotal") here.memoryGB = std::strtod(std::string(value).c_str(), nullptr) / (1 << 20);
  });
  here.computerName = system.nodename;
  here.manufacturer = firstLine("/sys/class/dmi/id/sys_vendor");
  here.model = firstLine("/sys/class/dmi/id/product_name");
  here.processors = processorsHere();
  here.timeZone = timeZoneHere();
  return here;
}

std::string longDate(const std::tm& date) {
  std::tm found = date;
  if (timegm(&found) == -1 || found.tm_mday != date.tm_mday || found.tm_mon != date.tm_mon) return {};
  char text[160];
  return {text, std::strftime(text, sizeof text, "%A, %B %-d, %Y %-I:%M %p", &found)};
}
