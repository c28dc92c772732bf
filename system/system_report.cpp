// Formats the system report.

#include "system/system_report.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "base/decimal_points.h"
#include "system/log.h"
#include "system/startup.h"

namespace {

class Report {
 public:
  std::string text;

  RD_PRINTF(2, 3) void add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    text += formatText(format, arguments);
    va_end(arguments);
  }
  void line(const char* name, const std::string& value) {
    text.append("        ").append(name).append(value).append("\n");
  }
};

std::string interfaceName(int32_t code) {
  if (code >= 91) {
    char text[40];
    std::snprintf(text, sizeof text, "D3D11 Feature Level %.1f", code * 0.1);
    return text;
  }
  return code == 11 ? "D3D11" : code == 9 ? "D3D9" : code == 1 ? "Software Rasterizer" : "Unknown";
}

const char* stateName(int32_t state) {
  static constexpr const char* names[] = {"D11 disabled - known bad driver",  "D11 disabled - unable to load",
                                          "D11 disabled at user's request",   "D3D disabled - known bad driver",
                                          "D3D disabled - no adapters found", "D3D disabled at user's request"};
  return state >= 1 && state <= 6 ? names[state - 1] : "(Unknown)";
}

void addAdapter(Report& report, size_t number, const SystemInfo::Adapter& adapter) {
  report.add("    Graphics Adapter %zu:\n", number);
  report.line("Name:    ", adapter.description);
  report.line("Mode:    ", adapter.modeText);
  report.add("        Memory:  %.2f MB\n", adapter.memoryMB);
  report.line("Drivers: ", adapter.drivers);
  report.line("Version: ", adapter.driverVersion);
  report.line("Date:    ", adapter.driverDate);
  report.line("Feature: ", interfaceName(adapter.featureLevel));
  const uint32_t seen = adapter.rasterizerBits;
  report.add("        RastAvl: %s%s%s\n", seen & 4 ? "D3D11 " : "", seen & 2 ? "D3D9 " : "", seen & 1 ? "KELVOR " : "");
  if (adapter.acpBits) report.add("        AcpBits: 0x%.8x\n", adapter.acpBits);
  report.line("DevID:   ", adapter.pciIdText);
}

void addMonitor(Report& report, size_t number, const SystemInfo::Monitor& monitor, const SystemInfo& info) {
  report.add("    Monitor %zu:\n", number);
  report.line("Name:    ", monitor.name);
  if (monitor.adapter)
    report.add("        Adapter: %d (%s)\n", monitor.adapter,
               info.adapters[size_t(monitor.adapter) - 1].description.c_str());
  else
    report.add("        Adapter: Unknown\n");
  report.add("        Origin:  %d, %d\n", monitor.area.x, monitor.area.y);
  report.add("        Size:    %d x %d\n", monitor.area.w, monitor.area.h);
  report.add("        PPI:     %d x %d\n", monitor.ppiX, monitor.ppiY);
}

}  // namespace

std::string formatSysInfoReport(const SystemInfo& info, const char* prefix) {
  const DecimalPoints points;
  Report report;
  report.add("System Information:\n    Computer:\n");
  report.line("Name:    ", info.computerName);
  report.line("Mfgr:    ", info.manufacturer);
  report.line("Model:   ", info.model);
  report.add("    OS:\n");
  report.line("System:  ", info.osName);
  report.line("Arch:    ", info.osArchitecture);
  report.add("        Version: %s  %s\n", info.osVersion.c_str(), info.servicePack.c_str());
  report.add("        Memory:  %.2f GB\n", info.memoryGB);
  report.add("    Processor:\n");
  report.line("Name:    ", info.processorName);
  report.add("        Addr:    %d\n", info.addressWidth);
  report.add("        Cores:   %d\n", info.coreCount);
  for (size_t i = 0; i < info.adapters.size(); ++i) addAdapter(report, i + 1, info.adapters[i]);
  for (size_t i = 0; i < info.monitors.size(); ++i) addMonitor(report, i + 1, info.monitors[i], info);

  report.add("    Main Window:\n");
  report.add("        Origin:     %d, %d\n", info.window.x, info.window.y);
  report.add("        Size:       %d x %d\n", info.window.w, info.window.h);
  report.line("On Monitor: ", info.windowMonitor ? std::to_string(info.windowMonitor) : "Unknown");
  report.add("    Time Zone:\n");
  report.line("", info.timeZone);
  const SystemInfo::Library& library = info.library;
  report.add("    Direct3D Runtime:\n        Version:    %s\n    Rendara:\n", library.runtime.c_str());
  report.line("Version:    ", rd_getVersion());
  report.add("        Runtime:    %d-bit\n", library.bits);
  report.add("        Rasterizer: %s", interfaceName(library.rasterizer).c_str());
  if (library.rasterizerState) report.add(" (%s)", stateName(library.rasterizerState));
  report.add("\n");
  if (const DrawSpeed& speed = info.speed; speed.width) {
    report.add("        PixDraw:    %.1f MPx/s (%d x %d)\n", speed.pixels, speed.width, speed.height);
    report.add("        PixShdwVol: %.1f MPx/s (%d x %d)\n", speed.shadowVolumes, speed.width, speed.height);
  }
  report.line("Init Time:  ", formatTimeText(library.initTime));
  if (info.errors) report.add("        SysInfErr:  0x%.8x\n", info.errors);
  if (info.errors || info.status >= 0x10000) report.add("        SysInfSts:  0x%.8x\n", info.status);
  if (!*prefix) return report.text;
  std::string text;
  for (size_t start = 0, end; start < report.text.size(); start = end) {
    end = report.text.find('\n', start) + 1;
    text.append(prefix).append(report.text, start, end - start);
  }
  return text;
}

void logSysInfoReport(const SystemInfo& info) {
  startUp().reportPending = false;
  const std::string report = formatSysInfoReport(info);
  rd_log("\n");
  for (size_t start = 0, end; start < report.size(); start = end) {
    end = report.find('\n', start) + 1;
    rd_log("%s", report.substr(start, end - start).c_str());
  }
  rd_log("\n");
}

uint32_t rd_getSysInfoStr(uint32_t size, char* buffer) {
  if (!startUp().started) return 0;
  std::string report = formatSysInfoReport(answerSysInfo());
  if (size && buffer) {
    report.resize(std::min<size_t>(report.size(), size - 1));
    std::memcpy(buffer, report.c_str(), report.size() + 1);
  }
  return uint32_t(report.size()) + 1;
}
