// The library in a process with others: their signals, floats, threads, languages and ends.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cfenv>
#include <clocale>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "rendara.h"
#include "tests/support/picture.h"

namespace {

constexpr int width = 320, height = 240;

struct Host {
  RDWindow window = rdw_create(0, 0, width, height);
  const uint32_t started = rd_init(window, 0);
  RDView* view = rd_createView();
  RDCache* cache = rd_createCache(0);

  Host() {
    const double size[] = {width, height}, corner[] = {0, 0};
    const float paper[] = {1, 1, 1}, bright[] = {1, 1, 1};
    const double ahead[] = {0.5, 0.3, 0.8}, middle[] = {160, 120, 0}, up[] = {0, 0, 1};
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    rd_viewPhong(view, 0, 0);
    rd_addSolarLight(view, bright, ahead);
    RDElement* const e = rd_beginElement(cache, 1, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0x0000A0, 0xFFC080, 3, 0));
    for (int i = 0; i < 60; ++i) {
      const double x = i * 5, strip[] = {x, 5, 0, 300 - x, 90, 0, x / 3, 230, 0};
      rd_addLineStrip(e, 3, strip);
    }
    rd_addCircle(e, middle, up, 60, 1);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
  }
  int32_t paint() { return rd_paintFrame(view, 9, nullptr, nullptr); }
  Picture picture() { return pictureOfDC(rdw_dc(window)); }
};

// How a process ends in which this runs: 0 when it does so by itself.
int endOf(const std::function<void()>& what) {
  const pid_t child = fork();
  if (!child) {
    alarm(60);
    what();
    _exit(testing::Test::HasFailure());
  }
  int status = 0;
  waitpid(child, &status, 0);
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

TEST(Process, SignalsAreTheHosts) {
  EXPECT_EQ(endOf([] {
              Host host;
              host.paint();
              sigset_t set;
              sigemptyset(&set), sigaddset(&set, SIGUSR1);
              pthread_sigmask(SIG_BLOCK, &set, nullptr);
              kill(getpid(), SIGUSR1);
              const timespec patience{5, 0};
              EXPECT_EQ(sigtimedwait(&set, nullptr, &patience), SIGUSR1);
            }),
            0);
}

std::atomic<int> rounding;
void noteRounding(int32_t, const uint8_t*, const float*, int32_t) { rounding = std::fegetround(); }

TEST(Process, FloatsAreComputedAlikeWhateverTheHostHasSet) {
  EXPECT_EQ(endOf([] {
              Host host;
              host.paint();
              const Picture usual = host.picture();
              std::fesetround(FE_UPWARD);
              feenableexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW);
              {
                Host other;
                other.paint();
                EXPECT_TRUE(samePicture(other.picture(), usual));
              }
              rd_assignPlot(host.view, width, height, 0, 0, 0, 0, 1, 0, 1, width, height, nullptr);
              rd_paintExportPlot2(host.view, 0, nullptr, nullptr, nullptr, noteRounding, noteRounding, nullptr, nullptr,
                                  nullptr, nullptr, nullptr);
              EXPECT_EQ(rounding, FE_UPWARD) << "in a callback";
              EXPECT_EQ(std::fegetround(), FE_UPWARD);
              EXPECT_EQ(fegetexcept(), FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW);
            }),
            0);
}

int printForHost(const char*, ...) { return rounding = std::fegetround(), 0; }

TEST(Process, FloatsStayAsTheHostHasSetThemWhenItTakesTheLog) {
  EXPECT_EQ(endOf([] {
              rdw_provide("auxsvc.dll", "auxService_printf", reinterpret_cast<void (*)()>(printForHost));
              rd_init(0, RD_INIT_HOST);
              std::fesetround(FE_UPWARD);
              rd_log("a message\n");
              EXPECT_EQ(rounding, FE_UPWARD) << "in the host's function";
              EXPECT_EQ(std::fegetround(), FE_UPWARD);
            }),
            0);
}

TEST(Process, CallbacksMayThrow) {
  Host host;
  rd_assignPlot(host.view, width, height, 0, 0, 0, 0, 1, 0, 1, width, height, nullptr);
  static int paths, end;
  const auto count = [](int32_t, const uint8_t*, const float*, int32_t) {
    if (++paths != end) return;
    if (end % 2) throw std::runtime_error("no room on the page");
    throw end;
  };
  const auto sent = [&](int last) {
    paths = 0, end = last;
    const int32_t status = rd_paintExportPlot2(host.view, 0, nullptr, nullptr, nullptr, count, count, nullptr, nullptr,
                                               nullptr, nullptr, nullptr);
    EXPECT_EQ(status, paths == end ? 12 : 0);
    return paths;
  };
  const int all = sent(0);
  ASSERT_GT(all, 1);
  for (int last = 1; last <= all; ++last) sent(last);
  EXPECT_EQ(sent(0), all);
}

TEST(Process, MayEndAtAnyTime) {
  for (int i = 0; i < 10; ++i) {
    const auto ends = [=] {
      static Host& host = *new Host;
      std::thread([] {
        for (;;) host.paint();
      }).detach();
      usleep(useconds_t(20000 + i * 1000));
      exit(0);
    };
    EXPECT_EQ(endOf(ends), 0) << "while another thread paints";
  }
#if !defined __SANITIZE_ADDRESS__  // its heap stays locked in a child when a thread took memory as that was forked
  Host host;
  host.paint();
  EXPECT_EQ(endOf([] { exit(0); }), 0) << "forked";
#endif
}

TEST(Process, NeedsNoThreads) {
  EXPECT_EQ(endOf([] {
              if (getuid() == 0 && setuid(65534)) FAIL();
              const rlimit none{0, 0};
              setrlimit(RLIMIT_NPROC, &none);
              try {
                return std::thread([] {}).join();  // this user may start threads all the same
              } catch (const std::system_error&) {}
              Host host;
              EXPECT_EQ(host.paint(), 0);
              EXPECT_GT(host.picture().count(0xA00000), 100u);
            }),
            0);
}

#if !defined __SANITIZE_ADDRESS__ && !defined __SANITIZE_THREAD__  // they take more
// As some C libraries start them.
TEST(Process, PaintsInThreadsWithSmallStacks) {
  EXPECT_EQ(endOf([] {
              pthread_attr_t small;
              pthread_attr_init(&small);
              pthread_attr_setstacksize(&small, 128 << 10);
              pthread_setattr_default_np(&small);
              std::thread([] {
                Host host;
                EXPECT_EQ(host.paint(), 0);
                EXPECT_GT(host.picture().count(0xA00000), 100u);
              }).join();
            }),
            0);
}
#endif

TEST(Process, NumbersHavePointsInEveryCountry) {
  char name[] = "/tmp/rendara-XXXXXX";
  const std::filesystem::path folder = mkdtemp(name);
  std::filesystem::create_directory(folder / "comma");
  {  // a locale: its mark, then six texts, of which the first is the decimal point
    const uint32_t head[] = {0x20031114, 6, 32, 34, 35, 36, 40, 44}, wide[] = {',', 0};
    std::ofstream file(folder / "comma" / "LC_NUMERIC", std::ios::binary);
    file.write(reinterpret_cast<const char*>(head), sizeof head).write(",\0\0\0", 4);
    file.write(reinterpret_cast<const char*>(wide), sizeof wide).write("UTF-8", 6);
  }
  const std::filesystem::path log = folder / "log";
  EXPECT_EQ(endOf([&] {
              setenv("LOCPATH", folder.c_str(), 1);
              dup2(open(log.c_str(), O_WRONLY | O_CREAT, 0600), STDERR_FILENO);
              ASSERT_NE(setlocale(LC_NUMERIC, "comma"), nullptr);
              rd_log("%.1f\n", 1.5);
              EXPECT_STREQ(localeconv()->decimal_point, ",");
            }),
            0);
  std::ostringstream text;
  text << std::ifstream(log).rdbuf();
  EXPECT_EQ(text.str(), "1.5\n");
  std::filesystem::remove_all(folder);
}

}  // namespace
