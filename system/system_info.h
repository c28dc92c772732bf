// What the library knows about the machine, and the thread that gathers it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/window.h"

// How fast a graphics device paints, in million pixels a second, measured on an area of that size.
struct DrawSpeed {
  float pixels = 0, shadowVolumes = 0;
  int32_t width = 0, height = 0;
};

struct SystemInfo {
  struct Adapter {
    std::string description;
    int32_t width = 0, height = 0, bitsPerPixel = 0, refreshRate = 0;  // current mode
    std::string modeText;
    double memoryMB = 0;
    std::string drivers, driverVersion, driverDate;
    int32_t featureLevel = 0;
    std::string pciIdText;
    uint32_t vendorId = 0, deviceId = 0, subsysId = 0, revision = 0;
    uint32_t rasterizerBits = 0;  // who draws on it: 1 Kelvor, 2 and 4 the back ends of devices
    uint32_t acpBits = 0;
  };
  struct Monitor {
    std::string name;
    int32_t adapter = 0;  // from 1; 0 unknown
    Rect area;
    int32_t ppiX = 0, ppiY = 0;
    MonitorHandle handle = 0;
  };
  static constexpr size_t maxAdapters = 6, maxMonitors = 10;

  std::string computerName, manufacturer, model;
  std::string osName, osArchitecture, osVersion, servicePack;
  double memoryGB = 0;
  std::string processorName;
  int32_t addressWidth = 0, coreCount = 0;
  std::vector<Adapter> adapters;
  std::vector<Monitor> monitors;
  int32_t windowMonitor = 0;  // from 1; 0 unknown
  Rect window;                // of the host
  std::string timeZone;
  uint32_t status = 0;  // stages done, exceptions, and waits that ran out
  uint32_t errors = 0;

  // Of the library itself.
  struct Library {
    int32_t rasterizer = 1;       // 1 Kelvor, 9, or 110: what the device in use serves
    int32_t rasterizerState = 0;  // why no device draws
    std::string runtime;          // "11.0" or "9"
    int64_t initTime = 0;
    int32_t bits = 8 * int32_t(sizeof(void*));
  } library;
  DrawSpeed speed;

  // Index of the adapter that shows the host's window, else 0.
  size_t judgedAdapter() const;
  // Whether something can be painted for it.
  bool hasDisplay() const { return !adapters.empty() && adapters[judgedAdapter()].rasterizerBits; }
};

// How long a reader waits, in milliseconds.
inline constexpr uint32_t sysInfoPatience = 5000;

// Lists the adapters and monitors, and starts to gather the rest, once in the process; again when graphics devices are
// asked for later.
void gatherSystemInfo(HWND window, bool withDevices);
// What there is so far.
SystemInfo listedAdapters();
// Waits for everything, once; later calls take what there is.
SystemInfo waitSysInfo(uint32_t patience = sysInfoPatience);
bool isSysInfoComplete();
// For reports, and a host that asks: the first time, the speed is measured too.
SystemInfo answerSysInfo(uint32_t patience = sysInfoPatience);
// What rd_init adds, and what measures the speed of its device.
void recordInit(SystemInfo::Library library, std::function<DrawSpeed()> measure);
