#include "system/log.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <thread>
#include <vector>

#include "rendara.h"
#include "system/settings.h"

namespace {

struct LogFile {
  std::string path = testing::TempDir() + "rendara-log-" + std::to_string(getpid());
  LogFile() { setenv("RD_LOGFILE", path.c_str(), 1); }
  ~LogFile() { std::remove(path.c_str()); }
  std::string text() const {
    std::stringstream all;
    all << std::ifstream(path, std::ios::binary).rdbuf();
    return all.str();
  }
};

TEST(Log, FileHasWindowsLineEndsAndCutMessages) {
  const LogFile file;
  rd_log("a\nb%d\r\n", 7);
  rd_log("%s", std::string(10'000, 'x').c_str());
  rd_flushLog();
  EXPECT_EQ(file.text(), "a\r\nb7\r\r\n" + std::string(5119, 'x'));
}

TEST(Log, MessagesOfManyThreadsStayWhole) {
  const LogFile file;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 20; ++i)
      threads.emplace_back([i] {
        for (int k = 0; k < 20; ++k) rd_log("%s\n", std::string(50, char('a' + i)).c_str());
      });
  }
  std::istringstream lines(file.text());
  int count = 0;
  for (std::string line; std::getline(lines, line); ++count) {
    ASSERT_EQ(line.size(), 51u);
    ASSERT_EQ(line.find_first_not_of(line[0]), 50u);
  }
  EXPECT_EQ(count, 400);
}

std::string hostText;
int printForHost(const char* format, ...) {
  char text[100];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  hostText += text;
  if (hostText.size() < 20) rd_log("again ");  // the host's function may log
  return 0;
}

TEST(Log, GoesToTheHost) {
  rd_init(0, RD_INIT_HOST);
  rdw_provide("auxsvc.dll", "other", [] {});
  rd_log("lost ");
  rdw_provide("auxsvc.dll", "auxService_printf", reinterpret_cast<void (*)()>(printForHost));
  rd_log("first ");
  EXPECT_EQ(hostText, "first again again again ");
}

template <char name>
int putName(const char*, ...) {
  return hostText += name, 0;
}

// The one before may be gone, as when the host loads a part of itself anew.
TEST(Log, GoesToTheFunctionThatTheHostHasNow) {
  rd_init(0, RD_INIT_HOST);
  using Print = int (*)(const char*, ...);
  for (const Print print : {Print(putName<'a'>), Print(putName<'b'>), Print()}) {
    rdw_provide("auxsvc.dll", "auxService_printf", reinterpret_cast<void (*)()>(print));
    rd_log("a message\n");
  }
  EXPECT_EQ(hostText, "ab");
}

TEST(Log, Numbers) {
  EXPECT_EQ(formatThousands("%d", 1234567), "1,234,567");
  EXPECT_EQ(formatThousands("%10d", 1234567), " 1,234,567");
  EXPECT_EQ(formatThousands("%.2f", 1234.5), "1,234.50");
  EXPECT_EQ(formatThousands("%d px", 123), "123 px");
  EXPECT_EQ(formatThousands("%s", "none"), "none");
}

TEST(Log, Times) {
  setenv("TZ", "UTC0", 1);
  constexpr int64_t midnight = 1417046400;  // 27 November 2014
  EXPECT_EQ(formatTimeText(midnight + 309), "12:05:09 AM Thu Nov 27 2014");
  EXPECT_EQ(formatTimeText(midnight + 45000), "12:30:00 PM Thu Nov 27 2014");
  EXPECT_EQ(formatTimeText(midnight + 46800), "01:00:00 PM Thu Nov 27 2014");
}

int copyRasterClip(char16_t* value, int, const char16_t*) { return value[0] = u'1', 0; }

TEST(Settings, Defaults) {
  rdw_provide("corvale.dll", "cvlSystem_copyCfgVar", reinterpret_cast<void (*)()>(copyRasterClip));
  const Settings& s = settings();
  EXPECT_FALSE(s.timing || s.stopwatch || s.glstats || s.compatible || s.rasterclip);  // the host was not asked
  EXPECT_EQ(s.dtol, 2);
  EXPECT_EQ(s.dlights, -1);
}

TEST(Settings, HostAsksForRasterClip) {
  rdw_provide("corvale.dll", "cvlSystem_copyCfgVar", reinterpret_cast<void (*)()>(copyRasterClip));
  rd_init(0, RD_INIT_HOST | RD_INIT_COMPATIBLE);
  EXPECT_TRUE(settings().rasterclip && settings().compatible);
}

TEST(Settings, ValuesAreLimited) {
  for (const auto& [name, value] : {std::pair{"RD_STOPWATCH", "0"},
                                    {"RD_DTOL", "0.5"},
                                    {"RD_DLIGHTS", "-7"},
                                    {"RD_GLSTATS", "0"},
                                    {"RD_TIMING", ""},
                                    {"RD_D3DVERSION", "9x"}})
    setenv(name, value, 1);
  const Settings& s = settings();
  EXPECT_EQ(std::tuple(s.stopwatch, s.dtol, s.dlights, s.glstats, s.timing, s.d3dversion),
            std::tuple(1, 1.0f, -1, 0, true, 9));
}

TEST(Settings, TextsThatAreNoNumbers) {
  for (const char* const name : {"RD_STOPWATCH", "RD_DTOL", "RD_DLIGHTS", "RD_GLSTATS", "RD_D3DVERSION"})
    setenv(name, "many", 1);
  const Settings& s = settings();
  EXPECT_EQ(std::tuple(s.stopwatch, s.dtol, s.dlights, s.glstats, s.d3dversion), std::tuple(1, 1.0f, -1, 1, 11));
}

}  // namespace
