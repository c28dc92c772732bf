// What the machine answers.

#include "platform/machine.h"

#include <algorithm>
#include <cstdio>
#include <utility>

namespace {

bool wasSet = false;

Machine& current() {
  static Machine& machine = *new Machine(Machine::here());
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

const Machine& machine() { return current(); }
void setMachine(Machine description) {
  static uint32_t lastMonitor = 0;
  wasSet = true;
  for (Machine::Adapter& adapter : description.adapters)
    for (Machine::Monitor& monitor : adapter.monitors) monitor.handle = ++lastMonitor;
  current() = std::move(description);
}

bool findDevices(bool software) {
  static bool searched = false;
  if (wasSet || searched) return false;
  const std::vector<gpu::Adapter> found = gpu::adapters(software);
  searched = true;
  if (found.empty()) return false;
  current().adapters = withDevices(machine().adapters, found);
  return true;
}

void findDevicesAgain(bool software) {
  if (wasSet || !machine().listDevices) return;
  Machine now = Machine::here();
  now.adapters = withDevices(std::move(now.adapters), gpu::adapters(software));
  current() = std::move(now);
}

std::vector<Machine::Adapter> withDevices(std::vector<Machine::Adapter> listed,
                                          const std::vector<gpu::Adapter>& found) {
  if (found.empty()) return listed;
  // Cards that are alike may be listed as one. Where the devices know their monitors, each has its own.
  std::vector<std::vector<Machine::Monitor>> shown(found.size());
  for (size_t i = 0; i < found.size(); ++i)
    for (Machine::Adapter& card : listed)
      std::erase_if(card.monitors, [&](const Machine::Monitor& monitor) {
        const std::vector<uint32_t>& own = found[i].monitors;
        const bool isOwn = std::ranges::find(own, monitor.handle) != own.end();
        if (isOwn) shown[i].push_back(monitor);
        return isOwn;
      });

  std::vector<Machine::Adapter> adapters, taken;
  for (size_t i = 0; i < found.size(); ++i) {
    const gpu::Adapter& gpu = found[i];
    const auto isSame = [&](const Machine::Adapter& a) { return a.vendorId == gpu.vendor && a.deviceId == gpu.device; };
    Machine::Adapter& a = adapters.emplace_back();
    if (const auto card = std::ranges::find_if(listed, isSame); card != listed.end()) {
      a = *card;
      card->monitors.clear(), taken.push_back(std::move(*card)), listed.erase(card);
    } else if (const auto twin = std::ranges::find_if(taken, isSame); twin != taken.end()) {
      a = *twin;
    } else {
      a.subsysId = gpu.subsystem, a.revision = gpu.revision;
    }
    a.monitors.insert(a.monitors.end(), shown[i].begin(), shown[i].end());
    a.description = gpu.name, a.vendorId = gpu.vendor, a.deviceId = gpu.device;
    if (a.driverVersion.empty()) a.drivers = {gpu.driver}, a.driverVersion = gpu.driverVersion;
    a.memoryMB = double(gpu.memory) / (1 << 20);
    a.gpu = gpu;
  }
  for (Machine::Adapter& card : listed) {
    Machine::Adapter& first = adapters.front();
    if (card.monitors.empty()) {
      adapters.push_back(std::move(card));
      continue;
    }
    // Nothing paints with the card of this display: the first device does it.
    if (first.monitors.empty()) {
      first.width = card.width, first.height = card.height;
      first.bitsPerPixel = card.bitsPerPixel, first.refreshRate = card.refreshRate;
    }
    first.monitors.insert(first.monitors.end(), card.monitors.begin(), card.monitors.end());
  }
  return adapters;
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

WmiTables connectTables(Machine::WmiStep& failure) {
  if (machine().connect) return machine().connect(failure);
  failure = machine().wmiFailure;
  return failure == Machine::WmiStep::None ? wmiTable : WmiTables();
}

std::string joined(const std::vector<std::string>& texts) {
  std::string all;
  for (const std::string& text : texts) all += (all.empty() ? "" : ",") + text;
  return all;
}
