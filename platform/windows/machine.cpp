// How this computer describes itself on Windows.

#include "platform/machine.h"

#include <windows.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

struct Key {
  const char* path;

  // Of one text, or the first of several; empty when there is none.
  std::string text(const char* name) const {
    char value[512] = {};
    DWORD size = sizeof value - 1;
    RegGetValueA(HKEY_LOCAL_MACHINE, path, name, RRF_RT_REG_SZ | RRF_RT_REG_MULTI_SZ, nullptr, value, &size);
    return value;
  }
  uint64_t number(const char* name) const {
    uint64_t value = 0;
    DWORD size = sizeof value;
    const DWORD types = RRF_RT_REG_DWORD | RRF_RT_REG_QWORD | RRF_RT_REG_BINARY;
    return RegGetValueA(HKEY_LOCAL_MACHINE, path, name, types, nullptr, &value, &size) ? 0 : value;
  }
};

std::vector<Machine::Monitor> monitorsOf(const char* device) {
  struct Search {
    const char* device;
    std::vector<Machine::Monitor> found;
  } search{device, {}};
  const auto look = [](HMONITOR monitor, HDC, RECT*, LPARAM to) -> BOOL {
    Search& s = *reinterpret_cast<Search*>(to);
    MONITORINFOEXA info{};
    info.cbSize = sizeof info;
    if (!GetMonitorInfoA(monitor, &info) || std::strcmp(info.szDevice, s.device)) return TRUE;
    DISPLAY_DEVICEA display{};
    display.cb = sizeof display;
    EnumDisplayDevicesA(s.device, 0, &display, 0);
    const RECT& r = info.rcMonitor;
    s.found.push_back({s.device,
                       display.DeviceString,
                       {r.left, r.top, r.right - r.left, r.bottom - r.top},
                       true,
                       MonitorHandle(uintptr_t(monitor))});
    return TRUE;
  };
  EnumDisplayMonitors(nullptr, nullptr, look, LPARAM(&search));
  return std::move(search.found);
}

// Of a card there is a device for each output.
std::vector<Machine::Adapter> adaptersHere() {
  std::vector<Machine::Adapter> all;
  DISPLAY_DEVICEA device{};
  device.cb = sizeof device;
  for (DWORD i = 0; EnumDisplayDevicesA(nullptr, i, &device, 0); ++i) {
    if (!(device.StateFlags & DISPLAY_DEVICE_ATTACHED_TO_DESKTOP)) continue;
    Machine::Adapter a;
    a.description = device.DeviceString;
    std::sscanf(device.DeviceID, "PCI\\VEN_%x&DEV_%x&SUBSYS_%x&REV_%x", &a.vendorId, &a.deviceId, &a.subsysId,
                &a.revision);
    a.monitors = monitorsOf(device.DeviceName);
    const auto same = std::ranges::find_if(all, [&](const Machine::Adapter& other) {
      return other.pciIdText() == a.pciIdText() && other.description == a.description;
    });
    if (same != all.end()) {
      same->monitors.insert(same->monitors.end(), a.monitors.begin(), a.monitors.end());
      continue;
    }
    DEVMODEA mode{};
    mode.dmSize = sizeof mode;
    if (EnumDisplaySettingsA(device.DeviceName, ENUM_CURRENT_SETTINGS, &mode)) {
      a.width = int32_t(mode.dmPelsWidth), a.height = int32_t(mode.dmPelsHeight);
      a.bitsPerPixel = int32_t(mode.dmBitsPerPel), a.refreshRate = int32_t(mode.dmDisplayFrequency);
    }
    constexpr char root[] = "\\Registry\\Machine\\";
    const size_t skipped = _strnicmp(device.DeviceKey, root, sizeof root - 1) ? 0 : sizeof root - 1;
    const Key key{device.DeviceKey + skipped};
    a.drivers = {key.text("InstalledDisplayDrivers")};
    a.driverVersion = key.text("DriverVersion");
    int year = 0, month = 0, day = 0;
    if (std::sscanf(key.text("DriverDate").c_str(), "%d-%d-%d", &month, &day, &year) == 3) {
      char text[40];
      std::snprintf(text, sizeof text, "%04d%02d%02d", year, month, day);
      a.driverDate = text;
    }
    a.memoryMB = double(key.number("HardwareInformation.qwMemorySize")) / (1 << 20);
    all.push_back(std::move(a));
  }
  return all;
}

// One for each package.
std::vector<Machine::Processor> processorsHere() {
  std::vector<Machine::Processor> all;
  DWORD size = 0;
  GetLogicalProcessorInformation(nullptr, &size);
  std::vector<SYSTEM_LOGICAL_PROCESSOR_INFORMATION> parts(size / sizeof(SYSTEM_LOGICAL_PROCESSOR_INFORMATION));
  if (parts.empty() || !GetLogicalProcessorInformation(parts.data(), &size)) parts.clear();
  const std::string name = Key{"HARDWARE\\DESCRIPTION\\System\\CentralProcessor\\0"}.text("ProcessorNameString");
  for (const auto& package : parts) {
    if (package.Relationship != RelationProcessorPackage) continue;
    const auto isCore = [&](const auto& p) {
      return p.Relationship == RelationProcessorCore && p.ProcessorMask & package.ProcessorMask;
    };
    all.push_back({name, 64, int32_t(std::ranges::count_if(parts, isCore))});
  }
  return all;
}

}  // namespace

Machine Machine::here() {
  Machine here;
  here.adapters = adaptersHere();
  if (const HDC screen = GetDC(nullptr)) {
    here.ppiX = GetDeviceCaps(screen, LOGPIXELSX), here.ppiY = GetDeviceCaps(screen, LOGPIXELSY);
    ReleaseDC(nullptr, screen);
  }
  here.remoteSession = GetSystemMetrics(SM_REMOTESESSION);
  const auto other = [&](const Adapter& a) { return a.bitsPerPixel != here.adapters.front().bitsPerPixel; };
  here.sameFormatOnAll = std::ranges::none_of(here.adapters, other);

  const Key system{"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion"};
  const std::string build = system.text("CurrentBuildNumber");
  here.osName = system.text("ProductName");
  if (!here.osName.starts_with("Microsoft")) here.osName = "Microsoft " + here.osName;
  constexpr int firstEleven = 22000;  // whose name still says 10
  if (const size_t ten = here.osName.find("10"); ten != std::string::npos && std::atoi(build.c_str()) >= firstEleven)
    here.osName.replace(ten, 2, "11");
  const uint64_t major = system.number("CurrentMajorVersionNumber");
  here.osVersion = (major ? std::to_string(major) + "." + std::to_string(system.number("CurrentMinorVersionNumber"))
                          : system.text("CurrentVersion")) +
                   "." + build;
  here.osArchitecture = "64-bit";
  here.servicePack = system.text("CSDVersion");
  MEMORYSTATUSEX memory{};
  memory.dwLength = sizeof memory;
  if (GlobalMemoryStatusEx(&memory)) here.memoryGB = double(memory.ullTotalPhys) / (1 << 30);
  char name[MAX_COMPUTERNAME_LENGTH + 1] = {};
  DWORD size = sizeof name;
  GetComputerNameA(name, &size);
  here.computerName = name;
  const Key board{"HARDWARE\\DESCRIPTION\\System\\BIOS"};
  here.manufacturer = board.text("SystemManufacturer");
  here.model = board.text("SystemProductName");
  here.processors = processorsHere();
  const std::string zone = Key{"SYSTEM\\CurrentControlSet\\Control\\TimeZoneInformation"}.text("TimeZoneKeyName");
  here.timeZone = Key{("SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\Time Zones\\" + zone).c_str()}.text("Display");
  return here;
}
