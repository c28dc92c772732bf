// In the common temporary folder others may have laid a link, or a file of theirs.
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "tests/support/device_window.h"

namespace {

using Reports = DeviceWindow;

TEST_F(Reports, GoWhereNobodyElseReads) {
  unsetenv("RD_TDRFILE");
  const std::string folder = testing::TempDir() + "tdr-folder" + std::to_string(getpid());
  const std::string file = folder + "/CorvaleTDR.log", victim = folder + "/victim";
  mkdir(folder.c_str(), 0700);
  setenv("TMPDIR", folder.c_str(), 1);
  std::ofstream(victim) << "mine";
  ASSERT_EQ(symlink(victim.c_str(), file.c_str()), 0);
  const auto lose = [&] {
    device->lose(gpu::Loss::Hung), rd_paint(bound->view, 9, nullptr, nullptr, 1), bound->paint();
  };
  bound->paint(), lose();
  struct stat is {};
  ASSERT_EQ(stat(victim.c_str(), &is), 0);
  EXPECT_EQ(is.st_size, 4);
  std::remove(file.c_str()), lose();
  ASSERT_EQ(lstat(file.c_str(), &is), 0);
  EXPECT_EQ(is.st_mode & 0777, 0600u);
  EXPECT_GT(is.st_size, 500);
  for (const std::string& each : {file, victim, folder}) std::remove(each.c_str());
}

}  // namespace
