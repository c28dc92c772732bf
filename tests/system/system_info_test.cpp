#include "system/system_info.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <sstream>
#include <thread>

#include "platform/machine.h"
#include "platform/os.h"
#include "rendara/frame.h"
#include "system/system_report.h"

namespace {

Machine testMachine() {
  Machine m;
  m.adapters.resize(2);
  for (size_t i = 0; i < 2; ++i) {
    Machine::Adapter& a = m.adapters[i];
    a.description = i ? "Second card" : "First card";
    a.vendorId = 0x10DE, a.deviceId = 0x11C0, a.subsysId = 0x843410DE, a.revision = 0xA0 + uint32_t(i);
    a.memoryMB = i ? 8192 : 1024;
    a.drivers = {"a", "b"};
    a.driverVersion = "1.2.3.4";
    a.driverDate = "20141126";
    a.width = 1600, a.height = 1200;
    a.monitors = {{"D" + std::to_string(i), i ? "Right" : "", {int(i) * 1600, 0, 1600, 1200}}};
  }
  m.osName = "System", m.osArchitecture = "64-bit", m.osVersion = "1.2", m.servicePack = "Pack";
  m.memoryGB = 8;
  m.computerName = "pc", m.manufacturer = "Maker", m.model = "Model";
  m.processors = {{"Old", 32, 1}, {"Chip", 64, 4}};
  m.timeZone = "UTC";
  return m;
}

// What a record holds, as "offset:value" for each field that is neither 0 nor an empty text. One letter a field: t
// text, i or u 4-byte number, d double, l 8-byte number that is only looked at for 0, x reserved; N( ) repeats.
std::string dump(const void* record, std::string_view format, size_t size) {
  std::string out;
  const auto* const bytes = static_cast<const char*>(record);
  size_t at = 0;
  const auto read = [&](auto value) {
    std::memcpy(&value, bytes + at, sizeof value);
    at += sizeof value;
    return value;
  };
  const auto walk = [&](const auto& self, std::string_view part) -> void {
    for (size_t i = 0; i < part.size(); ++i) {
      const std::string place = " " + std::to_string(at) + ":";
      if (std::isdigit(part[i])) {
        const size_t open = part.find('(', i), close = part.find(')', i);
        for (int n = std::atoi(part.data() + i); n > 0; --n) self(self, part.substr(open + 1, close - open - 1));
        i = close;
      } else if (part[i] == 't') {
        const std::string text = RD_TEXT(read(uint32_t()));
        if (!text.empty()) out += place + text;
      } else if (part[i] == 'd') {
        if (const double value = read(0.0)) out += place + std::to_string(int(value));
      } else if (part[i] == 'l') {
        if (read(int64_t())) out += place + "set";
      } else if (part[i] == 'x') {
        EXPECT_EQ(read(uint32_t()), 0u) << place;
      } else if (const uint32_t value = read(uint32_t())) {
        out += place + std::to_string(int32_t(value));
      }
    }
  };
  walk(walk, format);
  EXPECT_EQ(at, size);
  return out;
}

TEST(SystemInfo, OfThisComputer) {
  gatherSystemInfo(0, false);
  const SystemInfo info = waitSysInfo(60'000);
  constexpr uint32_t noTimeZone = 0x200000;  // Wine has none, and no cores where /sys is missing
  EXPECT_EQ(info.errors & ~noTimeZone, 0u);
  EXPECT_TRUE(info.timeZone.starts_with(info.errors ? "" : "(UTC")) << info.timeZone;
  EXPECT_TRUE(info.hasDisplay());
  EXPECT_FALSE(info.computerName.empty());
  EXPECT_FALSE(info.osName.empty());
  EXPECT_FALSE(info.processorName.empty());
  EXPECT_GT(info.memoryGB, 0.01);
  EXPECT_GE(info.coreCount, info.errors ? 0 : 1);
  if (!machine().listDevices) return;
  EXPECT_EQ(info.library.runtime.substr(0, 3), "11.");
  EXPECT_GE(info.adapters[0].featureLevel, 100);
  EXPECT_EQ(info.adapters.size(), 1u) << "the same card twice";
}

TEST(SystemInfo, FourLayouts) {
  setMachine(testMachine());
  ASSERT_EQ(rd_init(rdw_create(1700, 10, 100, 50), 0), 0u);

  using Fields = std::initializer_list<std::pair<int, std::string>>;
  const auto at = [](int start, Fields fields) {
    std::string all;
    for (const auto& [offset, value] : fields) all += " " + std::to_string(start + offset) + ":" + value;
    return all;
  };
  const std::string mode = "1600 x 1200 x 32-bit color @ 60 Hz", date = "Wednesday, November 26, 2014 12:00 AM";
  const auto adapter = [&](int start, int i) {
    return at(start, {{0, i ? "Second card" : "First card"},
                      {4, "1600"},
                      {8, "1200"},
                      {12, "32"},
                      {16, "60"},
                      {20, mode},
                      {24, i ? "8192" : "1024"},
                      {32, "a,b"},
                      {36, "1.2.3.4"},
                      {40, date},
                      {48, "PCI\\VEN_10DE&DEV_11C0&SUBSYS_843410DE&REV_A" + std::to_string(i)},
                      {52, "4318"},
                      {56, "4544"},
                      {60, "-2076962594"},
                      {64, std::to_string(160 + i)},
                      {68, "1"}});
  };
  const auto monitors = [&](int start, int step, bool withPpi) {
    std::string all = at(start, {{0, "2"}, {4, "D0"}, {8, "1"}, {20, "1600"}, {24, "1200"}});
    const std::string pixels = withPpi ? at(start, {{28, "96"}, {32, "96"}}) : "";
    all += pixels + at(start, {{withPpi ? 36 : 28, "1"}});
    start += step;
    all += at(start, {{4, "Right"}, {8, "2"}, {12, "1600"}, {20, "1600"}, {24, "1200"}});
    return all + (withPpi ? at(start, {{28, "96"}, {32, "96"}}) : "") + at(start, {{withPpi ? 36 : 28, "2"}});
  };
  const Fields window = {{0, "2"}, {4, "1700"}, {8, "10"}, {12, "100"}, {16, "50"}, {20, "UTC"}};
  const Fields library = {
      {28, rd_getVersion()}, {32, std::to_string(8 * sizeof(void*))}, {36, "1"}, {40, "2"}, {60, "set"}, {68, "1"}};
  const Fields system = {{4, "pc"},    {8, "Maker"}, {12, "Model"}, {16, "System"}, {20, "64-bit"}, {24, "1.2"},
                         {28, "Pack"}, {32, "8"},    {40, "Chip"},  {44, "64"},     {48, "4"},      {52, "2"}};
  const Fields oldSystem = {{0, "pc"},    {4, "Maker"}, {8, "Model"}, {12, "System"}, {16, "1.2"},
                            {20, "Pack"}, {24, "8"},    {32, "Chip"}, {36, "64"},     {40, "4"}};

  EXPECT_EQ(
      dump(rd_getSysInfo(1128), "utttttttdtiii6(tiiiitdtttituuuuuuxxx)i10(tiiiiiiiuxx)iiiiitttiiixxxxliuuxxxxx", 1128),
      " 0:3" + at(0, system) + adapter(56, 0) + adapter(144, 1) + monitors(584, 44, true) + at(1028, window) +
          at(1028, library) + " 1100:" + std::to_string(0x5FFC));
  EXPECT_EQ(dump(rd_getSysInfo(928), "utttttttdtiii6(tiiiitdtttituuuuu)i10(tiiiiiiiu)iiiiitttiiixxxxlix", 928),
            " 0:2" + at(0, system) + adapter(56, 0) + adapter(128, 1) + monitors(488, 36, true) + at(852, window) +
                at(852, library));
  EXPECT_EQ(dump(rd_getSysInfo(648), "ttttttdtiii4(tiiiitdtttituuuuu)i10(tiiiiiu)iiiiitt", 648),
            at(0, oldSystem) + " 44:2" + adapter(48, 0) + adapter(120, 1) + monitors(336, 28, false) + at(620, window));
  // The adapter that shows the window.
  EXPECT_EQ(dump(rd_getSysInfo(0), "ttttttdtiitiiiitxdtttttx", 104),
            at(0, oldSystem) +
                at(44, {{0, "Second card"}, {4, "1600"}, {8, "1200"}, {12, "32"}, {16, "60"}, {20, mode}}) +
                at(72, {{0, "8192"}, {8, "a,b"}, {12, "1.2.3.4"}, {16, date}, {20, "UTC"}}));
}

TEST(SystemInfo, Report) {
  setenv("TZ", "UTC0", 1);
  SystemInfo info;
  info.computerName = "pc", info.manufacturer = "Maker", info.model = "Model";
  info.osName = "System", info.osArchitecture = "64-bit", info.osVersion = "1.2", info.servicePack = "Pack";
  info.memoryGB = 7.5;
  info.processorName = "Chip", info.addressWidth = 64, info.coreCount = 4;
  info.adapters.resize(1);
  info.adapters[0] = {"Card", 0, 0, 0, 0, "mode", 1024, "a,b", "1.2", "today", 9, "PCI", 0, 0, 0, 0, 7, 0x20};
  info.monitors = {{"Left", 1, {0, 0, 160, 120}, 96, 97, 5}, {"Right", 0, {160, 0, 160, 120}, 96, 97, 6}};
  info.window = {1, 2, 3, 4};
  info.timeZone = "UTC";
  info.library.rasterizerState = 2;
  info.library.initTime = 1417046400;
  info.library.bits = 64;
  info.errors = 0x200, info.status = 0x5FFC;
  EXPECT_EQ(formatSysInfoReport(info), R"(System Information:
    Computer:
        Name:    pc
        Mfgr:    Maker
        Model:   Model
    OS:
        System:  System
        Arch:    64-bit
        Version: 1.2  Pack
        Memory:  7.50 GB
    Processor:
        Name:    Chip
        Addr:    64
        Cores:   4
    Graphics Adapter 1:
        Name:    Card
        Mode:    mode
        Memory:  1024.00 MB
        Drivers: a,b
        Version: 1.2
        Date:    today
        Feature: D3D9
        RastAvl: D3D11 D3D9 KELVOR 
        AcpBits: 0x00000020
        DevID:   PCI
    Monitor 1:
        Name:    Left
        Adapter: 1 (Card)
        Origin:  0, 0
        Size:    160 x 120
        PPI:     96 x 97
    Monitor 2:
        Name:    Right
        Adapter: Unknown
        Origin:  160, 0
        Size:    160 x 120
        PPI:     96 x 97
    Main Window:
        Origin:     1, 2
        Size:       3 x 4
        On Monitor: Unknown
    Time Zone:
        UTC
    Direct3D Runtime:
        Version:    
    Rendara:
        Version:    03.40.18 - 26.Nov.2014
        Runtime:    64-bit
        Rasterizer: Software Rasterizer (D11 disabled - unable to load)
        Init Time:  12:00:00 AM Thu Nov 27 2014
        SysInfErr:  0x00000200
        SysInfSts:  0x00005ffc
)");
}

TEST(SystemInfo, ReportIsCutToTheBuffer) {
  rd_init(0, 0);
  char buffer[41];
  buffer[40] = 'x';
  EXPECT_EQ(rd_getSysInfoStr(40, buffer), 40u);
  EXPECT_STREQ(buffer, "System Information:\n    Computer:\n     ");
  EXPECT_EQ(buffer[40], 'x');
  const uint32_t whole = rd_getSysInfoStr(0, nullptr);
  std::string text(whole, ' ');
  EXPECT_EQ(rd_getSysInfoStr(whole, text.data()), whole);
  EXPECT_EQ(text.substr(whole - 2), std::string("\n\0", 2));
}

TEST(SystemInfo, ReportReachesTheLog) {
  const std::string path = testing::TempDir() + "rendara-report-" + std::to_string(getpid());
  setenv("RD_LOGFILE", path.c_str(), 1);
  setenv("RD_GLSTATS", "2", 1);
  setMachine(testMachine());
  ASSERT_EQ(rd_init(0, 0), 0u);
  std::stringstream log;
  log << std::ifstream(path, std::ios::binary).rdbuf();
  std::remove(path.c_str());
  EXPECT_NE(log.str().find("Kelvor Context [1]:"), std::string::npos);
  EXPECT_NE(log.str().find("0 or more adapters support interface\r\nno monitor\r\n"), std::string::npos);
  EXPECT_NE(log.str().find("        Name:    Chip\r\n"), std::string::npos);
  EXPECT_NE(log.str().find("Init Time:"), std::string::npos);
}

// Seven seconds after the start the report is written with what there is, and the call that writes it does not wait.
TEST(SystemInfo, LateReportIsWrittenAtOnce) {
  const std::string path = testing::TempDir() + "rendara-late-" + std::to_string(getpid());
  setenv("RD_LOGFILE", path.c_str(), 1);
  setenv("RD_GLSTATS", "1", 1);
  Machine slow = testMachine();
  slow.silentTables = {"Win32_OperatingSystem", "Win32_ComputerSystem", "Win32_TimeZone", "Win32_Processor"};
  setMachine(slow);
  ASSERT_EQ(rd_init(0, 0), 0u);
  const auto log = [&] { return (std::stringstream() << std::ifstream(path).rdbuf()).str(); };
  rd_isDisplayTrueColor(0);
  EXPECT_EQ(log().find("System Information:"), std::string::npos);
  advanceClock(7001);
  const int64_t start = counter();
  rd_isDisplayTrueColor(0);
  EXPECT_LT(counter() - start, 3 * ticksPerSecond);
  EXPECT_NE(log().find("SysInfSts:  0x8"), std::string::npos);
  std::remove(path.c_str());
}

// Each source that fails leaves its own fields empty, with its own error bits, and no others.
struct Failure {
  const char* name;
  void (*spoil)(Machine&);
  uint32_t errors;
  std::string missing;  // of the texts below
  friend void PrintTo(const Failure& failure, std::ostream* out) { *out << failure.name; }
};
class FailingSource : public testing::TestWithParam<Failure> {};

TEST_P(FailingSource, ChangesOnlyItsFields) {
  Machine spoilt = testMachine();
  GetParam().spoil(spoilt);
  setMachine(spoilt);
  gatherSystemInfo(0, false);
  std::jthread impatient([](std::stop_token stop) {
    while (!stop.stop_requested()) advanceClock(100), std::this_thread::sleep_for(std::chrono::milliseconds(1));
  });
  while (!isSysInfoComplete()) std::this_thread::yield();
  const SystemInfo info = waitSysInfo();
  EXPECT_EQ(info.errors, GetParam().errors);
  EXPECT_EQ(info.status, 0x5FFCu);
  std::string missing;
  if (info.adapters[0].driverDate.find("November") == std::string::npos) missing += "video ";
  if (info.osArchitecture.empty()) missing += "os ";
  if (info.computerName.empty()) missing += "computer ";
  if (info.timeZone.empty()) missing += "zone ";
  if (info.processorName.empty()) missing += "processor ";
  EXPECT_EQ(missing, GetParam().missing);
}

const std::string all = "video os computer zone processor ";
using Step = Machine::WmiStep;
INSTANTIATE_TEST_SUITE_P(
    SystemInfo, FailingSource,
    testing::Values(
        Failure{"None", [](Machine&) {}, 0, ""},
        Failure{"Com", [](Machine& m) { m.wmiFailure = Step::Com; }, 0x200, all},
        Failure{"Locator", [](Machine& m) { m.wmiFailure = Step::Locator; }, 0x400, all},
        Failure{"Connection", [](Machine& m) { m.wmiFailure = Step::Connection; }, 0x800, all},
        Failure{"Security", [](Machine& m) { m.wmiFailure = Step::Security; }, 0x1000, all},
        Failure{"Video", [](Machine& m) { m.failingTables = {"Win32_VideoController"}; }, 0x2000, "video "},
        Failure{"System", [](Machine& m) { m.silentTables = {"Win32_OperatingSystem"}; }, 0x20000, "os "},
        Failure{"Computer", [](Machine& m) { m.failingTables = {"Win32_ComputerSystem"}; }, 0x40000, "computer "},
        Failure{"Zone", [](Machine& m) { m.silentTables = {"Win32_TimeZone"}; }, 0x200000, "zone "},
        Failure{"Processor", [](Machine& m) { m.failingTables = {"Win32_Processor"}; }, 0x400000, "processor "}),
    [](const auto& test) { return test.param.name; });

// The system's own list of devices, also where none of them paints.
TEST(SystemInfo, WhatTheSystemTellsOfDevices) {
  setenv("RD_SWRASTERIZER", "1", 1);
  Machine listing = testMachine();
  listing.listDevices = [] {
    gpu::Listing told;
    told.adapters.resize(3), told.lacksSome = true;
    for (gpu::Adapter& a : told.adapters) a.vendor = 0x10DE, a.device = 0x11C0, a.subsystem = 0x843410DE;
    told.adapters[0].revision = 0xA1, told.adapters[0].monitors = {2}, told.adapters[0].memory = 6ull << 30;
    told.adapters[0].featureLevel = 111, told.adapters[0].runtime = "11.2", told.adapters[0].level = 11;
    told.adapters[1].name = "Third card", told.adapters[1].monitors = {3}, told.adapters[1].level = 0;
    return told;  // the last one shows nothing
  };
  setMachine(listing);
  EXPECT_EQ(rd_getDirectXVersion(), nullptr);
  ASSERT_EQ(rd_init(0, 0), 0u);
  EXPECT_STREQ(rd_getDirectXVersion(), "11.2");
  const RDSysInfo& info = *rd_getSysInfo(sizeof(RDSysInfo));
  EXPECT_EQ(info.status, 0x5FFDu);
  EXPECT_EQ(info.errors, 0x4u);
  EXPECT_STREQ(RD_TEXT(info.d3dRuntime), "11.2");
  ASSERT_EQ(info.adapterCount, 3);
  EXPECT_EQ(info.adapters[1].featureLevel, 111);
  EXPECT_EQ(info.adapters[1].memoryMB, 6144);
  EXPECT_EQ(info.adapters[1].rasterizerBits, 7u);
  EXPECT_STREQ(RD_TEXT(info.adapters[2].description), "Third card");
  EXPECT_EQ(info.adapters[2].rasterizerBits, 1u);
}

TEST(SystemInfo, SeventhAdapterAndEleventhMonitor) {
  Machine many = testMachine();
  many.adapters.resize(7, many.adapters[1]);
  for (uint32_t i = 0; i < 7; ++i) {
    many.adapters[i].revision = i;
    many.adapters[i].monitors.resize(2);
  }
  setMachine(many);
  gatherSystemInfo(0, false);
  const SystemInfo info = waitSysInfo();
  EXPECT_EQ(info.errors, 0x80u | 0x100 | 0x4000);
  EXPECT_EQ(info.adapters.size(), 6u);
  EXPECT_EQ(info.monitors.size(), 10u);
}

TEST(SystemInfo, NamesOfVersions) {
  Machine old = testMachine();
  old.osName.clear();
  old.osMajor = 6, old.osMinor = 1, old.osServicePack = 1, old.osServer = true;
  old.wmiFailure = Step::Com;
  setMachine(old);
  gatherSystemInfo(0, false);
  const SystemInfo info = waitSysInfo();
  EXPECT_EQ(info.osName, "Microsoft Windows Server 2008 R2");
  EXPECT_EQ(info.osVersion, "6.1  Service Pack 1");
}

}  // namespace
