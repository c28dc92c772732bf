// What Windows says at once of its displays; its management interface knows the rest.

#include "platform/machine.h"

#include <windows.h>

#include <algorithm>
#include <cstdio>
#include <cwchar>
#include <optional>

#include "platform/gpu/direct3d/adapters.h"
#include "platform/windows/management.h"
#include "platform/windows/wide.h"

namespace {

// Takes the beginning off a text that has it, in small letters or capitals.
bool skip(std::wstring& text, std::wstring_view beginning) {
  if (_wcsnicmp(text.c_str(), beginning.data(), beginning.size())) return false;
  text.erase(0, beginning.size());
  return true;
}

constexpr std::wstring_view machineRoot = L"\\Registry\\Machine\\", systemRoot = L"\\SystemRoot\\";

// A key of the whole machine.
struct Key {
  std::wstring path;

  // One text, or several; none when there is no such value.
  std::vector<std::wstring> texts(const wchar_t* name) const {
    constexpr DWORD types = RRF_RT_REG_SZ | RRF_RT_REG_MULTI_SZ;
    DWORD size = 0;
    if (RegGetValueW(HKEY_LOCAL_MACHINE, path.c_str(), name, types, nullptr, nullptr, &size)) return {};
    std::wstring all(size / sizeof(wchar_t) + 1, 0);
    if (RegGetValueW(HKEY_LOCAL_MACHINE, path.c_str(), name, types, nullptr, all.data(), &size)) return {};
    std::vector<std::wstring> texts;
    for (const wchar_t* next = all.c_str(); *next; next += texts.back().size() + 1) texts.emplace_back(next);
    return texts;
  }
  std::wstring text(const wchar_t* name) const {
    const std::vector<std::wstring> all = texts(name);
    return all.empty() ? std::wstring() : all.front();
  }
  uint64_t number(const wchar_t* name) const {
    uint64_t value = 0;
    DWORD size = sizeof value;
    constexpr DWORD types = RRF_RT_REG_DWORD | RRF_RT_REG_QWORD | RRF_RT_REG_BINARY;
    return RegGetValueW(HKEY_LOCAL_MACHINE, path.c_str(), name, types, nullptr, &value, &size) ? 0 : value;
  }
};

template <class Record>
Record sized(DWORD Record::*size) {
  Record record{};
  record.*size = sizeof record;
  return record;
}

// "11-26-2014" as "20141126".
std::string dateOf(const std::wstring& text) {
  unsigned month = 0, day = 0, year = 0;
  if (std::swscanf(text.c_str(), L"%u-%u-%u", &month, &day, &year) != 3) return {};
  char date[40];
  std::snprintf(date, sizeof date, "%04u%02u%02u", year, month, day);
  return date;
}

BOOL WINAPI addMonitor(HMONITOR monitor, HDC, RECT*, LPARAM to) {
  reinterpret_cast<std::vector<HMONITOR>*>(to)->push_back(monitor);
  return true;
}

// What a device shows on; nothing for one that is switched off.
std::vector<Machine::Monitor> monitorsOf(const DISPLAY_DEVICEW& device) {
  std::vector<HMONITOR> all;
  EnumDisplayMonitors(nullptr, nullptr, addMonitor, LPARAM(&all));
  std::vector<Machine::Monitor> found;
  for (const HMONITOR monitor : all) {
    MONITORINFOEXW info{};
    info.cbSize = sizeof info;
    if (!GetMonitorInfoW(monitor, &info) || std::wcscmp(info.szDevice, device.DeviceName)) continue;
    auto display = sized(&DISPLAY_DEVICEW::cb);
    const bool named = EnumDisplayDevicesW(device.DeviceName, 0, &display, 0);
    const RECT& area = info.rcMonitor;
    found.push_back({narrow(device.DeviceName), named ? narrow(display.DeviceString) : std::string(),
                     Rect{area.left, area.top, area.right - area.left, area.bottom - area.top}, true,
                     MonitorHandle(uintptr_t(monitor))});
  }
  return found;
}

Machine::Adapter adapterOf(const DISPLAY_DEVICEW& device) {
  Machine::Adapter adapter;
  adapter.description = narrow(device.DeviceString);
  std::swscanf(device.DeviceID, L"PCI\\VEN_%x&DEV_%x&SUBSYS_%x&REV_%x", &adapter.vendorId, &adapter.deviceId,
               &adapter.subsysId, &adapter.revision);
  DEVMODEW mode{};
  mode.dmSize = sizeof mode;
  if (EnumDisplaySettingsW(device.DeviceName, ENUM_CURRENT_SETTINGS, &mode)) {
    adapter.width = int32_t(mode.dmPelsWidth), adapter.height = int32_t(mode.dmPelsHeight);
    adapter.bitsPerPixel = int32_t(mode.dmBitsPerPel), adapter.refreshRate = int32_t(mode.dmDisplayFrequency);
  }
  Key key{device.DeviceKey};
  skip(key.path, machineRoot);
  for (const std::wstring& driver : key.texts(L"InstalledDisplayDrivers")) adapter.drivers.push_back(narrow(driver));
  adapter.driverVersion = narrow(key.text(L"DriverVersion"));
  adapter.driverDate = dateOf(key.text(L"DriverDate"));
  adapter.memoryMB = double(key.number(L"HardwareInformation.qwMemorySize")) / (1 << 20);
  adapter.monitors = monitorsOf(device);
  return adapter;
}

// The file that drives the first display.
std::wstring driverFile() {
  Key key{Key{L"HARDWARE\\DEVICEMAP\\VIDEO"}.text(L"\\Device\\Video0")};
  if (!skip(key.path, machineRoot)) return {};
  if (const size_t end = key.path.rfind(L'\\'); end != key.path.npos) {
    std::wstring last = key.path.substr(end);
    key.path.resize(end);
    if (!skip(last, L"\\Device0")) {
      const std::wstring service = Key{key.path + L"\\Video"}.text(L"Service");
      const size_t control = key.path.find(L"\\Control\\Video");
      if (service.empty()) return {};
      if (control != key.path.npos) key.path = key.path.substr(0, control) + L"\\Services\\" + service;
    }
  }
  std::wstring file = key.text(L"ImagePath");
  if (file.empty()) return {};
  skip(file, systemRoot);
  wchar_t windows[MAX_PATH] = {};
  GetSystemWindowsDirectoryW(windows, MAX_PATH);
  return std::wstring(windows) + L"\\" + file;
}

// Who drives the display where the system shows none, as to a service.
std::optional<Machine::Adapter> adapterOfDriver() {
  const std::wstring file = driverFile();
  DWORD unused;
  std::vector<std::byte> all(file.empty() ? 0 : GetFileVersionInfoSizeW(file.c_str(), &unused));
  if (all.empty() || !GetFileVersionInfoW(file.c_str(), 0, DWORD(all.size()), all.data())) return std::nullopt;
  void* value = nullptr;
  UINT size = 0;
  if (!VerQueryValueW(all.data(), L"\\VarFileInfo\\Translation", &value, &size) || size < 4) return std::nullopt;
  const auto* const language = static_cast<const WORD*>(value);
  const auto text = [&](const wchar_t* name) {
    wchar_t path[80];
    std::swprintf(path, std::size(path), L"\\StringFileInfo\\%04x%04x\\%ls", language[0], language[1], name);
    const bool found = VerQueryValueW(all.data(), path, &value, &size);
    return (found ? narrow(static_cast<const wchar_t*>(value)) : std::string()) + " [Registry]";
  };
  Machine::Adapter adapter;
  adapter.description = text(L"CompanyName"), adapter.driverVersion = text(L"FileVersion");
  return adapter;
}

void readVersion(Machine& here) {
  // GetVersionEx tells programs that do not name a newer system in their manifest that it is an old one.
  using Get = LONG WINAPI(OSVERSIONINFOEXW*);
  const HMODULE library = GetModuleHandleW(L"ntdll.dll");
  const auto get = reinterpret_cast<Get*>(reinterpret_cast<void*>(GetProcAddress(library, "RtlGetVersion")));
  auto version = sized(&OSVERSIONINFOEXW::dwOSVersionInfoSize);
  if (!get || get(&version)) return;
  here.osMajor = int32_t(version.dwMajorVersion), here.osMinor = int32_t(version.dwMinorVersion);
  here.osServicePack = version.wServicePackMajor;
  here.osServer = version.wProductType != VER_NT_WORKSTATION;
}

}  // namespace

Machine Machine::here() {
  Machine here;
  auto device = sized(&DISPLAY_DEVICEW::cb);
  for (DWORD i = 0; EnumDisplayDevicesW(nullptr, i, &device, 0); ++i) {
    if (!(device.StateFlags & DISPLAY_DEVICE_ATTACHED_TO_DESKTOP)) continue;
    Adapter adapter = adapterOf(device);
    // A card has a device for each monitor.
    const auto same = std::ranges::find(here.adapters, adapter.pciIdText(), &Adapter::pciIdText);
    if (same == here.adapters.end())
      here.adapters.push_back(std::move(adapter));
    else
      same->monitors.insert(same->monitors.end(), adapter.monitors.begin(), adapter.monitors.end());
  }
  if (here.adapters.empty())
    if (auto adapter = adapterOfDriver()) here.adapters.push_back(std::move(*adapter));
  if (const HDC screen = GetDC(nullptr)) {
    here.ppiX = GetDeviceCaps(screen, LOGPIXELSX), here.ppiY = GetDeviceCaps(screen, LOGPIXELSY);
    ReleaseDC(nullptr, screen);
  }
  here.remoteSession = GetSystemMetrics(SM_REMOTESESSION);
  here.sameFormatOnAll = GetSystemMetrics(SM_SAMEDISPLAYFORMAT);
  readVersion(here);
  here.connect = connectManagement;
  here.listDevices = [] { return mayAsk() ? gpu::listAdapters() : gpu::Listing(); };
  static const bool once = (endManagementInOrder(), true);
  (void)once;
  return here;
}

std::string longDate(const std::tm& date) {
  const SYSTEMTIME time{WORD(date.tm_year + 1900), WORD(date.tm_mon + 1), 0, WORD(date.tm_mday),
                        WORD(date.tm_hour),        WORD(date.tm_min),     0, 0};
  wchar_t day[160], minute[80];
  if (!GetDateFormatEx(LOCALE_NAME_USER_DEFAULT, DATE_LONGDATE, &time, nullptr, day, std::size(day), nullptr) ||
      !GetTimeFormatEx(LOCALE_NAME_USER_DEFAULT, TIME_NOSECONDS, &time, nullptr, minute, std::size(minute)))
    return {};
  return narrow(day) + " " + narrow(minute);
}
