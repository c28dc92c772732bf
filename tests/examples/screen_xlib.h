// A virtual screen with the viewer on it, and a hand on its mouse.
#pragma once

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

inline pid_t start(const std::vector<const char*>& command, const char* display = nullptr) {
  const pid_t child = fork();
  if (child) return child;
  if (display) setenv("DISPLAY", display, 1);
  std::vector<char*> arguments;
  for (const char* word : command) arguments.push_back(const_cast<char*>(word));
  arguments.push_back(nullptr);
  execvp(arguments[0], arguments.data());
  _exit(127);
}

struct ViewerScreen {
  static constexpr int kinds = 2;  // without shared memory, and with it
  static constexpr uint32_t sky = 0xE0EBF5;
  pid_t server = 0, viewer = 0;
  Display* display = nullptr;
  Window window = 0;

  ViewerScreen(const char* program, int kind) {
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    const std::string end = std::to_string(ends[1]);
    std::vector<const char*> command{"Xvfb", "-displayfd", end.c_str(), "-screen", "0", "1200x800x24"};
    if (!kind) command.insert(command.end(), {"-extension", "MIT-SHM"});
    server = start(command);
    close(ends[1]);
    std::string name = ":";
    for (char c; read(ends[0], &c, 1) == 1 && c != '\n';) name += c;
    close(ends[0]);
    display = XOpenDisplay(name.c_str());
    if (!display) return;
    viewer = start({program}, name.c_str());
    eventually([&] {
      Window root, parent, *children = nullptr;
      unsigned count = 0;
      XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
      window = count ? children[0] : 0;
      if (children) XFree(children);
      return window && picture().at(2, 2) == sky;
    });
  }
  ~ViewerScreen() {
    if (viewer) kill(viewer, SIGKILL), waitpid(viewer, nullptr, 0);
    if (display) XCloseDisplay(display);
    kill(server, SIGTERM), waitpid(server, nullptr, 0);
  }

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

  void point(int x, int y) const { send(MotionNotify, x, y); }
  void press(int x, int y) const { send(ButtonPress, x, y, Button1); }
  void drag(int x, int y) const { send(MotionNotify, x, y, 0, Button1Mask); }
  // Another window comes and goes.
  void cover(int x, int y, unsigned width, unsigned height) const {
    const Window over = XCreateSimpleWindow(display, DefaultRootWindow(display), x, y, width, height, 0, 0, 0);
    XMapRaised(display, over);
    XSync(display, False);
    XDestroyWindow(display, over);
  }
  void resize(unsigned width, unsigned height) const { XResizeWindow(display, window, width, height); }
  // Returns how the viewer ended.
  int escape() {
    send(KeyPress, 0, 0, XKeysymToKeycode(display, XK_Escape));
    int status = -1;
    if (eventually([&] { return waitpid(viewer, &status, WNOHANG) == viewer; })) viewer = 0;
    return status;
  }

 private:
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
