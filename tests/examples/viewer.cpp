// Drives the example viewer as a person would, in a window on a virtual screen.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <initializer_list>
#include <string>
#include <thread>

#include "tests/support/picture.h"

// Last, for its macros are plain words.
#include <X11/keysym.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace {

pid_t start(const std::vector<const char*>& command, const char* display = nullptr) {
  const pid_t child = fork();
  if (child) return child;
  if (display) setenv("DISPLAY", display, 1);
  std::vector<char*> arguments;
  for (const char* word : command) arguments.push_back(const_cast<char*>(word));
  arguments.push_back(nullptr);
  execvp(arguments[0], arguments.data());
  _exit(127);
}

// A screen of its own with the viewer on it.
struct Screen {
  pid_t server = 0, viewer = 0;
  Display* display = nullptr;
  Window window = 0;

  explicit Screen(bool sharedMemory) {
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    const std::string end = std::to_string(ends[1]);
    std::vector<const char*> command{"Xvfb", "-displayfd", end.c_str(), "-screen", "0", "1200x800x24"};
    if (!sharedMemory) command.insert(command.end(), {"-extension", "MIT-SHM"});
    server = start(command);
    close(ends[1]);
    std::string name = ":";
    for (char c; read(ends[0], &c, 1) == 1 && c != '\n';) name += c;
    close(ends[0]);
    display = XOpenDisplay(name.c_str());
    if (!display) return;
    viewer = start({VIEWER}, name.c_str());
    eventually([&] {
      Window root, parent, *children = nullptr;
      unsigned count = 0;
      XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
      window = count ? children[0] : 0;
      if (children) XFree(children);
      return window && picture().at(2, 2) == sky;
    });
  }
  ~Screen() {
    if (viewer) kill(viewer, SIGKILL), waitpid(viewer, nullptr, 0);
    if (display) XCloseDisplay(display);
    kill(server, SIGTERM), waitpid(server, nullptr, 0);
  }

  static constexpr uint32_t sky = 0xE0EBF5;

  Picture picture() const {
    Picture result;
    XWindowAttributes at;
    if (!XGetWindowAttributes(display, window, &at) || at.map_state != IsViewable) return result;
    result.width = at.width, result.height = at.height;
    XImage* image = XGetImage(display, window, 0, 0, unsigned(at.width), unsigned(at.height), AllPlanes, ZPixmap);
    for (int y = 0; image && y < at.height; ++y)
      for (int x = 0; x < at.width; ++x) result.pixels.push_back(uint32_t(XGetPixel(image, x, y)));
    if (image) XDestroyImage(image);
    return result;
  }
  bool eventually(const std::function<bool()>& holds) const {
    for (int i = 0; i < 400; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(50)))
      if (holds()) return true;
    return false;
  }
  void send(int type, int x, int y, unsigned buttonOrKey = 0, unsigned state = 0) const {
    XEvent event{};
    event.type = type;
    event.xbutton.display = display, event.xbutton.window = window;  // keys, buttons and movements begin alike
    event.xbutton.x = x, event.xbutton.y = y, event.xbutton.state = state;
    if (type != MotionNotify) event.xbutton.button = buttonOrKey;
    XSendEvent(display, window, False, NoEventMask, &event);
    XFlush(display);
  }
};

TEST(Viewer, ShowsItsModelOnAScreen) {
  Picture without;
  for (const bool sharedMemory : {false, true}) {
    Screen screen(sharedMemory);
    ASSERT_TRUE(screen.window) << "no window";
    const Picture first = screen.picture();
    EXPECT_LT(first.count(Screen::sky), first.pixels.size() * 3 / 4);
    if (!sharedMemory)
      without = first;
    else
      EXPECT_TRUE(samePicture(first, without));

    // What lies under the cursor is highlighted, until it moves away.
    screen.send(MotionNotify, 700, 320);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first, 40) > 5000; }));
    screen.send(MotionNotify, 3, 3);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first) == 0; }));

    // A window that covered it leaves no hole.
    const Window over =
        XCreateSimpleWindow(screen.display, DefaultRootWindow(screen.display), 300, 200, 300, 300, 0, 0, 0);
    XMapRaised(screen.display, over);
    XSync(screen.display, False);
    XDestroyWindow(screen.display, over);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first) == 0; }));

    // Turned there and back.
    screen.send(ButtonPress, 500, 300, Button1);
    screen.send(MotionNotify, 560, 330, 0, Button1Mask);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first, 40) > 20000; }));
    screen.send(MotionNotify, 500, 300, 0, Button1Mask);
    EXPECT_TRUE(screen.eventually([&] { return screen.picture().differences(first, 40) < 100; }));

    XResizeWindow(screen.display, screen.window, 1150, 500);
    EXPECT_TRUE(screen.eventually([&] {
      const Picture larger = screen.picture();
      return larger.width == 1150 && larger.height == 500 && larger.at(1148, 2) == Screen::sky &&
             larger.at(2, 498) == Screen::sky;
    }));

    screen.send(KeyPress, 0, 0, XKeysymToKeycode(screen.display, XK_Escape));
    int status = -1;
    EXPECT_TRUE(screen.eventually([&] { return waitpid(screen.viewer, &status, WNOHANG) == screen.viewer; }));
    screen.viewer = 0;
    EXPECT_EQ(status, 0);
  }
}

TEST(Viewer, SaysThatThereIsNoDisplay) {
  int status = 0;
  waitpid(start({VIEWER}, ":4711"), &status, 0);
  EXPECT_EQ(WEXITSTATUS(status), 1);
}

}  // namespace
