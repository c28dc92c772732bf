// The computer that the library runs on, described once; tests set up their own.
#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/vec.h"
#include "platform/gpu/gpu.h"
#include "platform/window.h"

// The rows of a table of the system's management interface, such as "Win32_Processor".
struct WmiTable {
  using Row = std::map<std::string, std::variant<std::string, int32_t>, std::less<>>;
  enum class Answer { Rows, Failed, Silent } answer = Answer::Rows;
  std::vector<Row> rows;
};
using WmiTables = std::function<WmiTable(std::string_view name)>;

struct Machine {
  struct Monitor {
    std::string name;         // of the device, "\\.\DISPLAY1"
    std::string description;  // may be empty
    Rect area;                // on the desktop
    bool attached = true;
    MonitorHandle handle = 0;  // of the system, or given by setMachine
  };
  struct Adapter {
    std::string description;
    uint32_t vendorId = 0, deviceId = 0, subsysId = 0, revision = 0;  // PCI
    double memoryMB = 0;
    std::vector<std::string> drivers;
    std::string driverVersion;
    std::string driverDate;  // year, month and day: "20141126"
    int32_t width = 0, height = 0, bitsPerPixel = 32, refreshRate = 60;
    std::vector<Monitor> monitors;
    std::optional<gpu::Adapter> gpu;  // that can paint windows

    std::string pciIdText() const;
    std::string registryKey() const;
  };
  struct Processor {
    std::string name;
    int32_t addressWidth = 64, coreCount = 1;
  };

  std::vector<Adapter> adapters;
  int32_t ppiX = 96, ppiY = 96;
  bool remoteSession = false, sameFormatOnAll = true;

  std::string osName, osArchitecture, osVersion, servicePack;
  int32_t osMajor = 0, osMinor = 0, osServicePack = 0;  // name the system when osName is empty
  bool osServer = false;
  double memoryGB = 0;
  std::string computerName, manufacturer, model;
  std::vector<Processor> processors;
  std::string timeZone;

  // A text, or a list of texts.
  using RegistryValue = std::variant<std::monostate, std::string, std::vector<std::string>>;
  std::map<std::string, std::map<std::string, RegistryValue>> registry;  // by key and name, beside those of adapters

  // What goes wrong when the system is queried.
  enum class WmiStep { None, Com, Locator, Connection, Security };
  WmiStep wmiFailure = WmiStep::None;
  std::vector<std::string> failingTables, silentTables;
  // Of a system that has such tables.
  WmiTables (*connect)(WmiStep& failure) = nullptr;
  // Of one that knows its graphics devices, whoever paints. It loads their drivers, which may take long.
  gpu::Listing (*listDevices)() = nullptr;

  // This computer.
  static Machine here();
};

const Machine& machine();
// The graphics devices of this computer take the place of its plain display, and of the cards that they are. A machine
// that was set stays as it is, and they are looked for once. Whether the machine has changed.
bool findDevices(bool software);
// Once more, where cards and drivers come and go while a process runs. Nobody else may read the machine meanwhile.
void findDevicesAgain(bool software);
// Those devices in place of the displays and cards that they are.
std::vector<Machine::Adapter> withDevices(std::vector<Machine::Adapter> listed, const std::vector<gpu::Adapter>& found);
// Before rd_init, or between two of them once the system information is complete.
void setMachine(Machine description);

Machine::RegistryValue registryValue(std::string_view key, std::string_view name);

// As the machine's description tells them.
WmiTable wmiTable(std::string_view name);
// For the calling thread, which also lets them go; none when a step fails. The system may take seconds for each row.
WmiTables connectTables(Machine::WmiStep& failure);

// A day and its time in the user's language; empty when there is no such day.
std::string longDate(const std::tm& date);
// Texts in a row, with commas between them.
std::string joined(const std::vector<std::string>& texts);
