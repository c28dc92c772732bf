// The library in the process of a host on Windows.
#include <float.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/environment.h"
#include "platform/floats.h"
#include "platform/os.h"
#include "rendara.h"

// Last, for its macros are plain words.
#include <windows.h>

void logTdrEvent(const char* text);  // its header and the system's have one name for two things

namespace {

// Another C library than this program's may have set it.
TEST(Environment, IsTheSystems) {
  EXPECT_FALSE(environmentVariable("RD_OF_THE_HOST"));
  SetEnvironmentVariableW(L"RD_OF_THE_HOST", L"Pl\u00E4ne");
  EXPECT_EQ(environmentVariable("RD_OF_THE_HOST"), "Pl\u00E4ne");
  EXPECT_TRUE(std::filesystem::is_directory(temporaryFolder()));
}

TEST(Log, LiesInAFolderWithAnyName) {
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / L"Pl\u00E4ne \u0434",
                              file = folder / "log";
  std::filesystem::create_directories(folder);
  SetEnvironmentVariableW(L"RD_LOGFILE", file.c_str());
  rd_log("written\n");
  EXPECT_EQ(std::filesystem::file_size(file), 9u);
}

TEST(Log, ReportsOnLostDevicesHaveTheLineEndsOfWindows) {
  const std::filesystem::path file = std::filesystem::temp_directory_path() / "report";
  SetEnvironmentVariableW(L"RD_TDRFILE", file.c_str());
  logTdrEvent("lost");
  std::stringstream text;
  text << std::ifstream(file, std::ios::binary).rdbuf();
  EXPECT_TRUE(text.str().ends_with("\r\n")) << text.str();
  std::filesystem::remove(file);
}

// As hosts have none that show nothing but windows.
TEST(Log, OpensAConsoleWhereTheHostHasNone) {
  FreeConsole();
  SetStdHandle(STD_ERROR_HANDLE, nullptr);
  rd_log("Pl\u00E4ne\n");
  wchar_t title[80] = {}, text[6] = {};
  WORD colours[5] = {};
  GetConsoleTitleW(title, 80);
  EXPECT_STREQ(title, L"Rendara output window");
  const HANDLE screen = CreateFileW(L"CONOUT$", GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE,
                                    nullptr, OPEN_EXISTING, 0, nullptr);
  DWORD count = 0;
  ReadConsoleOutputCharacterW(screen, text, 5, {0, 0}, &count);
  EXPECT_STREQ(text, L"Pl\u00E4ne");
  ReadConsoleOutputAttribute(screen, colours, 5, {0, 0}, &count);
  EXPECT_EQ(colours[4], FOREGROUND_RED | FOREGROUND_GREEN | FOREGROUND_INTENSITY);
  CloseHandle(screen);
}

TEST(Cores, AreThoseOfTheProcess) {
  DWORD_PTR mine = 0, all = 0;
  GetProcessAffinityMask(GetCurrentProcess(), &mine, &all);
  EXPECT_EQ(usableCores(), unsigned(std::popcount(mine)));
  SetProcessAffinityMask(GetCurrentProcess(), mine & -mine);
  EXPECT_EQ(usableCores(), 1u);
}

// Also where the program, as this one, has more for its own.
TEST(Thread, HasAStackOfOneMegabyte) {
  ULONG_PTR low = 0, high = 0;
  Event measured;
  startThread([&] { GetCurrentThreadStackLimits(&low, &high), measured.set(); });
  ASSERT_TRUE(measured.wait(60'000));
  EXPECT_EQ(high - low, ULONG_PTR(1) << 20);
}

#ifndef _WIN64
// As Direct3D 9 does for its hosts.
TEST(Floats, HaveAllDigitsWhereTheHostAsksForFew) {
  volatile double base = 1.1;
  const double usual = std::pow(base, 9.3);
  _controlfp(_PC_24, _MCW_PC);
  EXPECT_NE(std::pow(base, 9.3), usual);
  {
    const UsualFloats here;
    EXPECT_EQ(std::pow(base, 9.3), usual);
  }
  EXPECT_EQ(_controlfp(0, 0) & _MCW_PC, unsigned(_PC_24));
}
#endif

TEST(Library, StaysWhenItsHostLetsItGo) {
  const HMODULE library = LoadLibraryW(L"rendara.dll");
  ASSERT_TRUE(library);
  const auto create =
      reinterpret_cast<RDView* (*)()>(reinterpret_cast<void*>(GetProcAddress(library, "rd_createView")));
  ASSERT_TRUE(create);
  create();
  EXPECT_TRUE(FreeLibrary(library));
  EXPECT_EQ(GetModuleHandleW(L"rendara.dll"), library);
}

}  // namespace
