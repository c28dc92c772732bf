// What the machine answers, and how this one describes itself.

#include "platform/machine.h"

#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <span>
#include <thread>
#include <utility>

#include "platform/gpu/cards.h"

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

uint32_t lastMonitor = 0;
bool wasSet = false;

Machine withHandles(Machine description) {
  for (Machine::Adapter& adapter : description.adapters)
    for (Machine::Monitor& monitor : adapter.monitors) monitor.handle = ++lastMonitor;
  return description;
}

Machine& current() {
  static Machine& machine = *new Machine(withHandles(Machine::here()));
  return machine;
}

// Leaves texts out that the machine does not know.
class RowMaker {
 public:
  RowMaker& text(const char* name, const std::string& value) {
    if (!value.empty()) row_[name] = value;
    return *this;
  }
  RowMaker& number(const char* name, int32_t value) {
    row_[name] = value;
    return *this;
  }
  operator WmiTable::Row() { return std::move(row_); }

 private:
  WmiTable::Row row_;
};

}  // namespace

std::string Machine::Adapter::pciIdText() const {
  char text[80];
  std::snprintf(text, sizeof text, "PCI\\VEN_%.4X&DEV_%.4X&SUBSYS_%.8X&REV_%.2X", vendorId, deviceId, subsysId,
                revision);
  return text;
}

std::string Machine::Adapter::registryKey() const {
  return "SYSTEM\\CurrentControlSet\\Control\\Video\\" + pciIdText();
}

Machine Machine::here() {
  Machine here;
  Adapter display;
  display.description = "Display in memory";
  display.width = 1920, display.height = 1080;
  display.monitors = {{"\\\\.\\DISPLAY1", "Monitor in memory", {0, 0, 1920, 1080}, true, 0}};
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

const Machine& machine() { return current(); }
void setMachine(Machine description) {
  wasSet = true;
  current() = withHandles(std::move(description));
}

bool findDevices(bool software) {
  static bool searched = false;
  if (wasSet || searched) return false;
  const std::vector<gpu::Adapter> found = gpu::adapters(software);
  searched = true;
  if (found.empty()) return false;
  std::vector<Machine::Adapter> adapters;
  for (const gpu::Adapter& gpu : found) {
    // The display belongs to the first.
    Machine::Adapter& a = adapters.emplace_back(adapters.empty() ? machine().adapters.front() : Machine::Adapter());
    a.description = gpu.name, a.drivers = {gpu.driver}, a.driverVersion = gpu.driverVersion;
    a.vendorId = gpu.vendor, a.deviceId = gpu.device, a.subsysId = gpu.subsystem, a.revision = gpu.revision;
    a.memoryMB = double(gpu.memory) / (1 << 20);
    a.gpu = gpu;
  }
  for (const Machine::Adapter& card : std::span(machine().adapters).subspan(1)) {
    const auto isSame = [&](const gpu::Adapter& g) { return g.vendor == card.vendorId && g.device == card.deviceId; };
    if (std::ranges::none_of(found, isSame)) adapters.push_back(card);
  }
  current().adapters = std::move(adapters);
  return true;
}

Machine::RegistryValue registryValue(std::string_view key, std::string_view name) {
  const Machine& here = machine();
  for (const Machine::Adapter& adapter : here.adapters) {
    if (adapter.registryKey() != key) continue;
    if (name == "InstalledDisplayDrivers" && !adapter.drivers.empty()) return adapter.drivers;
    if (name == "DriverVersion" && !adapter.driverVersion.empty()) return adapter.driverVersion;
    if (name == "DriverDate" && adapter.driverDate.size() >= 8)
      return adapter.driverDate.substr(4, 2) + "-" + adapter.driverDate.substr(6, 2) + "-" +
             adapter.driverDate.substr(0, 4);
  }
  const auto found = here.registry.find(std::string(key));
  if (found == here.registry.end()) return {};
  const auto value = found->second.find(std::string(name));
  return value == found->second.end() ? Machine::RegistryValue() : value->second;
}

WmiTable wmiTable(std::string_view name) {
  const Machine& here = machine();
  const auto names = [&](const std::vector<std::string>& list) {
    return std::find(list.begin(), list.end(), name) != list.end();
  };
  if (names(here.failingTables)) return {WmiTable::Answer::Failed, {}};
  if (names(here.silentTables)) return {WmiTable::Answer::Silent, {}};

  WmiTable table;
  if (name == "Win32_VideoController") {
    for (const Machine::Adapter& adapter : here.adapters) {
      const double bytes = std::clamp(adapter.memoryMB * (1 << 20), 0.0, double(UINT32_MAX));
      table.rows.push_back(RowMaker()
                               .text("PNPDeviceID", adapter.pciIdText())
                               .text("Name", adapter.description)
                               .number("CurrentHorizontalResolution", adapter.width)
                               .number("CurrentVerticalResolution", adapter.height)
                               .number("CurrentBitsPerPixel", adapter.bitsPerPixel)
                               .number("CurrentRefreshRate", adapter.refreshRate)
                               .number("AdapterRAM", int32_t(uint32_t(bytes)))
                               .text("InstalledDisplayDrivers", joined(adapter.drivers))
                               .text("DriverVersion", adapter.driverVersion)
                               .text("DriverDate", adapter.driverDate.empty()
                                                       ? std::string()
                                                       : adapter.driverDate + "000000.000000-000"));
    }
  } else if (name == "Win32_OperatingSystem") {
    char kilobytes[32];
    std::snprintf(kilobytes, sizeof kilobytes, "%.0f", here.memoryGB * (1 << 20));
    table.rows.push_back(RowMaker()
                             .text("Caption", here.osName)
                             .text("OSArchitecture", here.osArchitecture)
                             .text("Version", here.osVersion)
                             .text("CSDVersion", here.servicePack)
                             .text("TotalVisibleMemorySize", kilobytes));
  } else if (name == "Win32_ComputerSystem") {
    table.rows.push_back(
        RowMaker().text("Name", here.computerName).text("Manufacturer", here.manufacturer).text("Model", here.model));
  } else if (name == "Win32_TimeZone") {
    table.rows.push_back(RowMaker().text("Caption", here.timeZone));
  } else if (name == "Win32_Processor") {
    for (const Machine::Processor& processor : here.processors)
      table.rows.push_back(RowMaker()
                               .text("Name", processor.name)
                               .number("AddressWidth", processor.addressWidth)
                               .number("NumberOfCores", processor.coreCount));
  } else {
    table.answer = WmiTable::Answer::Failed;
  }
  return table;
}

std::string joined(const std::vector<std::string>& texts) {
  std::string all;
  for (const std::string& text : texts) all += (all.empty() ? "" : ",") + text;
  return all;
}
