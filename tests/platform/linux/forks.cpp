// A child process has none of its parent's threads, so its graphics devices are of no use there.
#include <sys/wait.h>
#include <unistd.h>

#include "tests/platform/gpu/fixture.h"
#include "tests/support/device_window.h"

namespace {

class Fork : public DeviceWindow, public testing::WithParamInterface<int> {
 protected:
  void SetUp() override {
    setenv("RD_D3DVERSION", std::to_string(kind).c_str(), 1);
    DeviceWindow::SetUp();
    if (bound) rectangle(*bound, 0x0000FF, 10, 10, 40, 30);
  }
  const int kind = GetParam();
};

TEST_P(Fork, AChildPaintsWithItsOwnDevice) {
  const Picture whole = bound->paint();
  const pid_t child = fork();
  if (child == 0) {
    bool good = rd_paint(bound->view, 9, nullptr, nullptr, 0) == 12 && rd_needsPaint(bound->view);
    good = good && rd_paint(bound->view, 9, nullptr, nullptr, 0) == 0 && bound->picture().differences(whole) == 0;
    _exit(good && rd_isContextAccelerated(bound->view) == kind ? 0 : 1);
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  EXPECT_TRUE(samePicture(bound->paint(), whole));
}

INSTANTIATE_TEST_SUITE_P(Kinds, Fork, testing::Values(11, 9), testing::PrintToStringParamName());

}  // namespace

namespace gpu {
namespace {

// Of the parent's devices a child must touch nothing, for their driver's threads are not there.
TEST_F(GpuTest, AChildProcessMakesItsOwnDevice) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the thread sanitizer allows a child no threads";
#endif
  expectPicture();
  const Adapter adapter = adapters(true).back();
  if (const pid_t child = fork()) {
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    expectPicture();
  } else {
    EXPECT_EQ(device->loss(), Loss::Removed);
    start(adapter);
    expectPicture();
    _exit(HasFailure());
  }
}

}  // namespace
}  // namespace gpu
