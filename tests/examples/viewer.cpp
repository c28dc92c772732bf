// Drives the example viewer as a person would.
#include <gtest/gtest.h>

#ifdef _WIN32
#include "tests/examples/screen_windows.h"
#else
#include "tests/examples/screen_xlib.h"
#endif

namespace {

TEST(Viewer, ShowsItsModelOnAScreen) {
  Picture before;
  for (int kind = 0; kind < ViewerScreen::kinds; ++kind) {
    ViewerScreen screen(VIEWER, kind);
    ASSERT_TRUE(screen.window) << "no window";
    const Picture first = screen.picture();
    EXPECT_LT(first.count(ViewerScreen::sky), first.pixels.size() * 3 / 4);
    if (kind) { EXPECT_TRUE(samePicture(first, before)); }
    before = first;

    // What lies under the cursor is highlighted, until it moves away.
    screen.point(700, 320);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first, 40) > 5000; }));
    screen.point(3, 3);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first) == 0; }));

    // A window that covered it leaves no hole.
    screen.cover(300, 200, 300, 300);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first) == 0; }));

    // Turned there and back.
    screen.press(500, 300);
    screen.drag(560, 330);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first, 40) > 20000; }));
    screen.drag(500, 300);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first, 40) < 100; }));

    screen.resize(1150, 500);
    EXPECT_TRUE(screen.eventually([&] {
      const Picture larger = screen.picture();
      return larger.width == 1150 && larger.height == 500 && larger.at(1148, 2) == ViewerScreen::sky &&
             larger.at(2, 498) == ViewerScreen::sky;
    }));
    EXPECT_EQ(screen.escape(), 0);
  }
}

#ifndef _WIN32
TEST(Viewer, SaysThatThereIsNoDisplay) {
  int status = 0;
  waitpid(start({VIEWER}, ":4711"), &status, 0);
  EXPECT_EQ(WEXITSTATUS(status), 1);
}
#endif

}  // namespace
