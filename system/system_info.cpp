// Gathers the system information on a thread of its own.

#include "system/system_info.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <new>
#include <string_view>
#include <thread>
#include <utility>

#include "base/signals_blocked.h"
#include "platform/machine.h"
#include "platform/os.h"
#include "system/settings.h"

namespace {

namespace Status {
enum : uint32_t {
  Devices = 0x1,
  Displays = 0x4,
  Window = 0x8,
  OsVersion = 0x10,
  Locator = 0x20,
  Connection = 0x40,
  Security = 0x80,
  Complete = 0x4000,
  WaitExpired = 0x80000000,
};
}

std::string modeText(const SystemInfo::Adapter& a) {
  if (!a.width) return {};  // it shows nothing
  char text[80];
  std::snprintf(text, sizeof text, "%d x %d x %d-bit color @ %d Hz", a.width, a.height, a.bitsPerPixel, a.refreshRate);
  return text;
}

// The four ids in a text such as "PCI\VEN_10DE&DEV_11C0&SUBSYS_843410DE&REV_A1"; none unless all are there.
struct PciIds {
  uint32_t vendor = 0, device = 0, subsystem = 0, revision = 0;

  explicit PciIds(std::string_view text) {
    constexpr std::string_view names[] = {"VEN_", "DEV_", "SUBSYS_", "REV_"};
    uint32_t* const ids[] = {&vendor, &device, &subsystem, &revision};
    if (std::any_of(std::begin(names), std::end(names),
                    [&](std::string_view name) { return text.find(name) == text.npos; }))
      return;
    for (size_t i = 0; i < 4; ++i) {
      const std::string digits(text.substr(text.find(names[i]) + names[i].size(), 8));
      *ids[i] = uint32_t(std::strtoul(digits.c_str(), nullptr, 16));
    }
  }
  bool operator==(const PciIds&) const = default;
};
void identify(SystemInfo::Adapter& adapter, const std::string& pciIdText) {
  const PciIds ids(pciIdText);
  adapter.pciIdText = pciIdText;
  adapter.vendorId = ids.vendor, adapter.deviceId = ids.device;
  adapter.subsysId = ids.subsystem, adapter.revision = ids.revision;
}

// Number of the adapter with these ids, from 1. One that is not recorded is added; 0 when there is no room.
int32_t findOrAddAdapter(SystemInfo& info, const std::string& pciIdText) {
  const PciIds ids(pciIdText);
  std::vector<SystemInfo::Adapter>& all = info.adapters;
  const auto found = std::find_if(all.begin(), all.end(), [&](const SystemInfo::Adapter& a) {
    return a.vendorId == ids.vendor && a.deviceId == ids.device && a.subsysId == ids.subsystem &&
           a.revision == ids.revision;
  });
  if (found != all.end()) return int32_t(found - all.begin()) + 1;
  if (all.size() == SystemInfo::maxAdapters) return 0;
  identify(all.emplace_back(), pciIdText);
  return int32_t(all.size());
}

std::string registryText(const std::string& key, const char* name) {
  const Machine::RegistryValue value = registryValue(key, name);
  if (const auto* const text = std::get_if<std::string>(&value)) return *text;
  const auto* const list = std::get_if<std::vector<std::string>>(&value);
  return list ? joined(*list) : std::string();
}

void describeDevice(SystemInfo::Adapter& adapter, const gpu::Adapter& device) {
  adapter.featureLevel = device.featureLevel;
  adapter.rasterizerBits |= device.level >= 11 ? 7 : device.level >= 9 ? 3 : 1;
}
// What the machine itself knows of a device.
void describeDevice(SystemInfo::Adapter& adapter, const Machine::Adapter& device) {
  if (!adapter.memoryMB) adapter.memoryMB = device.memoryMB;
  if (device.gpu) describeDevice(adapter, *device.gpu);
}

// Returns its number, from 1, or 0 when there is no room.
int32_t readAdapter(SystemInfo& info, const Machine::Adapter& device) {
  const int32_t number = findOrAddAdapter(info, device.pciIdText());
  if (!number) {
    info.errors |= 0x80;
    return 0;
  }
  SystemInfo::Adapter& adapter = info.adapters[size_t(number) - 1];
  if (adapter.description.empty()) adapter.description = device.description;
  adapter.rasterizerBits |= 1;
  describeDevice(adapter, device);
  if (adapter.modeText.empty()) {
    adapter.width = device.width, adapter.height = device.height;
    adapter.bitsPerPixel = device.bitsPerPixel, adapter.refreshRate = device.refreshRate;
    adapter.modeText = modeText(adapter);
  }
  const std::string key = device.registryKey();
  if (adapter.drivers.empty()) adapter.drivers = registryText(key, "InstalledDisplayDrivers");
  if (adapter.driverVersion.empty()) adapter.driverVersion = registryText(key, "DriverVersion");
  if (adapter.driverDate.empty()) adapter.driverDate = registryText(key, "DriverDate");
  return number;
}

void readDisplays(SystemInfo& info) {
  const std::vector<Machine::Adapter>& devices = machine().adapters;
  for (const Machine::Adapter& device : devices) {
    for (const Machine::Monitor& display : device.monitors) {
      if (!display.attached) continue;
      const int32_t number = readAdapter(info, device);
      if (info.monitors.size() == SystemInfo::maxMonitors) {
        info.errors |= 0x100;
        continue;
      }
      info.monitors.push_back({display.description.empty() ? display.name : display.description, number, display.area,
                               machine().ppiX, machine().ppiY, display.handle});
    }
  }
  if (info.adapters.empty() && !devices.empty()) readAdapter(info, devices.front());  // a service sees no monitor
}

// What the system knows of its graphics devices, whoever paints.
void readDevices(SystemInfo& info, const gpu::Listing& listing) {
  if (listing.failed) info.errors |= 0x8;
  if (listing.lacksSome) info.errors |= 0x4;
  size_t monitors = 0;
  for (const gpu::Adapter& device : listing.adapters) {
    info.library.runtime = std::max(info.library.runtime, device.runtime);
    if (device.monitors.empty()) continue;
    if (monitors += device.monitors.size(); monitors > SystemInfo::maxMonitors) info.errors |= 0x2;
    const auto monitor = std::ranges::find(info.monitors, device.monitors[0], &SystemInfo::Monitor::handle);
    int32_t number = monitor != info.monitors.end() ? monitor->adapter : 0;
    Machine::Adapter card;
    card.vendorId = device.vendor, card.deviceId = device.device;
    card.subsysId = device.subsystem, card.revision = device.revision;
    if (!number) number = findOrAddAdapter(info, card.pciIdText());
    if (!number) {
      info.errors |= 0x1;
      continue;
    }
    SystemInfo::Adapter& adapter = info.adapters[size_t(number) - 1];
    if (!adapter.vendorId) identify(adapter, card.pciIdText()), adapter.description.clear();
    if (adapter.description.empty()) adapter.description = device.name;
    adapter.memoryMB = double(device.memory) / (1 << 20);
    describeDevice(adapter, device);
  }
}

void readWindow(SystemInfo& info, HWND window) {
  info.window = placeOfWindow(window).value_or(Rect{});
  const MonitorHandle shown = monitorOfWindow(window);
  for (size_t i = info.monitors.size(); shown && i-- > 0;)
    if (info.monitors[i].handle == shown) info.windowMonitor = int32_t(i) + 1;
}

// The name of a system that has only a version.
std::string nameOfVersion(int32_t major, int32_t minor, bool server) {
  static constexpr const char* names[][2] = {{"Vista", "2008"}, {"7", "2008 R2"}, {"8", "2012"}, {"8.1", "2012 R2"}};
  if (major == 5)
    return minor == 0 ? "2000" : minor == 1 ? "XP" : minor != 2 ? "Unknown" : server ? "2003" : "XP 64-Bit Edition";
  if (major == 6 && minor >= 0 && minor < 4) return names[minor][server];
  return std::to_string(major) + "." + std::to_string(minor);
}

void readOsVersion(SystemInfo& info) {
  const Machine& here = machine();
  if (!here.osName.empty()) {
    info.osName = here.osName;
    info.osVersion = here.osVersion;
    return;
  }
  info.osName = std::string("Microsoft Windows") + (here.osServer ? " Server " : " ") +
                nameOfVersion(here.osMajor, here.osMinor, here.osServer);
  info.osVersion = std::to_string(here.osMajor) + "." + std::to_string(here.osMinor);
  if (here.osServicePack) info.osVersion += "  Service Pack " + std::to_string(here.osServicePack);
}

// A row of a table. What it lacks, or has in another type, changes nothing.
struct Row {
  const WmiTable::Row& row;

  template <class T>
  void get(const char* name, T& place) const {
    const auto found = row.find(name);
    if (found == row.end()) return;
    if (const T* const value = std::get_if<T>(&found->second)) place = *value;
  }
};

// "20141126093000.000000-000" as a long date and a time.
std::string driverDate(const std::string& text, const std::string& otherwise) {
  std::tm date{};
  if (std::sscanf(text.c_str(), "%4d%2d%2d%2d%2d", &date.tm_year, &date.tm_mon, &date.tm_mday, &date.tm_hour,
                  &date.tm_min) < 3)
    return otherwise;
  date.tm_year -= 1900, date.tm_mon -= 1;
  const std::string formatted = longDate(date);
  return formatted.empty() ? otherwise : formatted;
}

bool readVideoController(SystemInfo& info, const Row& row) {
  std::string id;
  row.get("PNPDeviceID", id);
  const int32_t number = findOrAddAdapter(info, id);
  if (!number) {
    info.errors |= 0x4000;
    return false;
  }
  SystemInfo::Adapter& adapter = info.adapters[size_t(number) - 1];
  row.get("Name", adapter.description);
  row.get("CurrentHorizontalResolution", adapter.width);
  row.get("CurrentVerticalResolution", adapter.height);
  row.get("CurrentBitsPerPixel", adapter.bitsPerPixel);
  row.get("CurrentRefreshRate", adapter.refreshRate);
  adapter.modeText = modeText(adapter);
  // The number ends at 4 GB: who knew it before knows it better.
  if (int32_t bytes = 0; row.get("AdapterRAM", bytes), bytes && !adapter.memoryMB)
    adapter.memoryMB = uint32_t(bytes) / double(1 << 20);
  for (const Machine::Adapter& device : machine().adapters)
    if (PciIds(device.pciIdText()) == PciIds(id)) describeDevice(adapter, device);
  row.get("InstalledDisplayDrivers", adapter.drivers);
  row.get("DriverVersion", adapter.driverVersion);
  std::string date;
  row.get("DriverDate", date);
  adapter.driverDate = driverDate(date, adapter.driverDate);
  return true;
}

bool readOperatingSystem(SystemInfo& info, const Row& row) {
  row.get("Caption", info.osName);
  row.get("OSArchitecture", info.osArchitecture);
  row.get("Version", info.osVersion);
  row.get("CSDVersion", info.servicePack);
  std::string kilobytes;
  row.get("TotalVisibleMemorySize", kilobytes);
  if (!kilobytes.empty()) info.memoryGB = std::strtod(kilobytes.c_str(), nullptr) / (1 << 20);
  return true;
}

bool readComputer(SystemInfo& info, const Row& row) {
  row.get("Name", info.computerName);
  row.get("Manufacturer", info.manufacturer);
  row.get("Model", info.model);
  return true;
}

bool readTimeZone(SystemInfo& info, const Row& row) {
  row.get("Caption", info.timeZone);
  return true;
}

bool readProcessor(SystemInfo& info, const Row& row) {
  row.get("Name", info.processorName);
  row.get("AddressWidth", info.addressWidth);
  row.get("NumberOfCores", info.coreCount);
  return true;
}

// Each query has an error for failing and one for silence; the handler returns false to end the reading.
struct Query {
  const char* table;
  uint32_t failed, silent, done, exception;
  bool (*read)(SystemInfo&, const Row&);
};
constexpr Query queries[] = {
    {"Win32_VideoController", 0x2000, 0x8000, 0x100, 0x80000, readVideoController},
    {"Win32_OperatingSystem", 0x10000, 0x20000, 0x200, 0x100000, readOperatingSystem},
    {"Win32_ComputerSystem", 0x40000, 0x80000, 0x400, 0x200000, readComputer},
    {"Win32_TimeZone", 0x100000, 0x200000, 0x800, 0x400000, readTimeZone},
    {"Win32_Processor", 0x400000, 0x800000, 0x1000, 0x800000, readProcessor},
};

class Gathering {
 public:
  void start(HWND window, bool withDevices) {
    if (started_ && !isComplete()) return;  // the thread reads the machine
    const bool changed = withDevices && findDevices(settings().swdevice);
    if (started_ && !changed && current().hasDisplay()) return;  // without a display memory had run out
    // At once, for rd_init needs it, and a busy machine may leave a thread no time.
    SystemInfo info;
    runStage(info, Status::Displays, 0x40000, [&] { readDisplays(info); });
    runStage(info, Status::Window, 0x2000000, [&] { readWindow(info, window); });
    started_ = true, waited_ = false, complete_ = {};
    if (!startThread(info)) run(std::move(info));
  }

  SystemInfo current() {
    const std::lock_guard hold(lock_);
    SystemInfo info = gathered_;
    info.status |= waitStatus_;
    const std::string runtime = std::move(info.library.runtime);
    info.library = library_;
    if (info.library.runtime.empty()) info.library.runtime = runtime;
    info.speed = speed_;
    return info;
  }
  SystemInfo waitAll(uint32_t patience) {
    if (!waited_ && !complete_.wait(patience)) waitStatus_ |= Status::WaitExpired;
    waited_ = true;
    return current();
  }
  bool isComplete() { return complete_.wait(0); }

  void recordInit(SystemInfo::Library library, std::function<DrawSpeed()> measure) {
    library_ = std::move(library);
    measure_ = std::move(measure), speed_ = {};
  }
  void measureOnce() {
    if (const auto measure = std::exchange(measure_, nullptr)) speed_ = measure();
  }

 private:
  std::mutex lock_;
  SystemInfo gathered_;  // what the thread has so far; behind the lock
  Event complete_;

  // Of the host's thread.
  bool started_ = false, waited_ = false;
  uint32_t waitStatus_ = 0;
  SystemInfo::Library library_;
  std::function<DrawSpeed()> measure_;
  DrawSpeed speed_;

  // False when the process may start none, or memory runs out.
  bool startThread(const SystemInfo& info) {
    const SignalsBlocked here;
    try {
      std::thread([this, info = SystemInfo(info)]() mutable { run(std::move(info)); }).detach();
      return true;
    } catch (const std::exception&) { return false; }
  }

  template <class Stage>
  void runStage(SystemInfo& info, uint32_t done, uint32_t exception, Stage stage) {
    try {
      stage();
    } catch (const std::exception&) { info.status |= exception; }
    info.status |= done;
    const std::lock_guard hold(lock_);
    try {
      gathered_ = info;
    } catch (const std::bad_alloc&) { gathered_.status = info.status; }
  }

  void run(SystemInfo info) {
    runStage(info, 0, 0x10000, [&] {
      if (!machine().listDevices) return;  // the first look at the machine may itself run out of memory
      info.status |= Status::Devices;
      readDevices(info, machine().listDevices());
    });
    runStage(info, Status::OsVersion, 0x2000000, [&] { readOsVersion(info); });
    WmiTables tables;
    runStage(info, Status::Locator | Status::Connection | Status::Security, 0, [&] {
      using Step = Machine::WmiStep;
      Step failure = Step::None;
      tables = connectTables(failure);
      constexpr std::pair<Step, uint32_t> errors[] = {
          {Step::Com, 0x200}, {Step::Locator, 0x400}, {Step::Connection, 0x800}, {Step::Security, 0x1000}};
      for (const auto& [step, error] : errors)
        if (failure == step) info.errors |= error;
    });
    for (const Query& query : queries)
      runStage(info, query.done, query.exception, [&] {
        if (tables) ask(info, query, tables(query.table));
      });
    tables = nullptr;
    runStage(info, Status::Complete, 0, [] {});
    complete_.set();
  }

  static void ask(SystemInfo& info, const Query& query, const WmiTable& table) {
    if (table.answer == WmiTable::Answer::Silent) Event().wait(sysInfoPatience);
    if (table.answer == WmiTable::Answer::Failed)
      info.errors |= query.failed;
    else if (table.rows.empty())
      info.errors |= query.silent;
    for (const WmiTable::Row& row : table.rows)
      if (!query.read(info, {row})) break;
  }
};

Gathering& gathering() {
  static Gathering& all = *new Gathering;  // a process may end while its thread is reading, a forked one without it
  return all;
}

}  // namespace

size_t SystemInfo::judgedAdapter() const {
  const int32_t adapter = windowMonitor ? monitors[size_t(windowMonitor) - 1].adapter : 0;
  return adapter ? size_t(adapter) - 1 : 0;
}

void gatherSystemInfo(HWND window, bool withDevices) { gathering().start(window, withDevices); }
SystemInfo listedAdapters() { return gathering().current(); }
SystemInfo waitSysInfo(uint32_t patience) { return gathering().waitAll(patience); }
bool isSysInfoComplete() { return gathering().isComplete(); }
SystemInfo answerSysInfo(uint32_t patience) {
  gathering().measureOnce();
  return waitSysInfo(patience);
}
void recordInit(SystemInfo::Library library, std::function<DrawSpeed()> measure) {
  gathering().recordInit(std::move(library), std::move(measure));
}
