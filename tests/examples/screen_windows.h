// The viewer on the screen of this session, and a hand on its mouse.
#pragma once

#include <windows.h>

#include <chrono>
#include <functional>
#include <thread>

#include "tests/support/picture.h"

struct ViewerScreen {
  static constexpr int kinds = 1;
  static constexpr uint32_t sky = 0xE0EBF5;
  PROCESS_INFORMATION viewer{};
  HWND window = nullptr;

  ViewerScreen(const char* program, int) {
    SetCursorPos(GetSystemMetrics(SM_CXSCREEN) - 1, GetSystemMetrics(SM_CYSCREEN) - 1);  // it points as well
    STARTUPINFOA info{};
    info.cb = sizeof info;
    if (!CreateProcessA(program, nullptr, nullptr, nullptr, false, 0, nullptr, nullptr, &info, &viewer)) return;
    eventually([&] {
      window = FindWindowA("Plant", nullptr);
      return window && picture().at(2, 2) == sky;
    });
  }
  ~ViewerScreen() {
    TerminateProcess(viewer.hProcess, 1);
    CloseHandle(viewer.hProcess), CloseHandle(viewer.hThread);
  }
  ViewerScreen(const ViewerScreen&) = delete;
  ViewerScreen& operator=(const ViewerScreen&) = delete;

  // As the screen shows it.
  Picture picture() const {
    Picture result;
    RECT area{};
    POINT corner{};
    GetClientRect(window, &area), ClientToScreen(window, &corner);
    result.width = area.right, result.height = area.bottom;
    result.pixels.resize(size_t(area.right) * size_t(area.bottom));
    BITMAPINFO form{};
    form.bmiHeader = {sizeof form.bmiHeader, area.right, -area.bottom, 1, 32, BI_RGB, 0, 0, 0, 0, 0};
    const HDC screen = GetDC(nullptr), copy = CreateCompatibleDC(screen);
    const HBITMAP bitmap = CreateCompatibleBitmap(screen, area.right, area.bottom);
    const HGDIOBJ before = SelectObject(copy, bitmap);
    BitBlt(copy, 0, 0, area.right, area.bottom, screen, corner.x, corner.y, SRCCOPY);
    SelectObject(copy, before);
    GetDIBits(copy, bitmap, 0, UINT(area.bottom), result.pixels.data(), &form, DIB_RGB_COLORS);
    DeleteObject(bitmap), DeleteDC(copy), ReleaseDC(nullptr, screen);
    return result;
  }
  bool eventually(const std::function<bool()>& holds) const {
    for (int i = 0; i < 400; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(50)))
      if (holds()) return true;
    return false;
  }

  void point(int x, int y) const { PostMessageW(window, WM_MOUSEMOVE, 0, MAKELPARAM(x, y)); }
  void press(int x, int y) const { PostMessageW(window, WM_LBUTTONDOWN, MK_LBUTTON, MAKELPARAM(x, y)); }
  void drag(int x, int y) const { PostMessageW(window, WM_MOUSEMOVE, MK_LBUTTON, MAKELPARAM(x, y)); }
  // Another window comes and goes.
  void cover(int x, int y, int width, int height) const {
    const HWND over = CreateWindowExA(WS_EX_TOPMOST, "STATIC", "", WS_POPUP | WS_VISIBLE, x, y, width, height, nullptr,
                                      nullptr, nullptr, nullptr);
    UpdateWindow(over);
    DestroyWindow(over);
  }
  void resize(int width, int height) const {
    RECT area{0, 0, width, height};
    AdjustWindowRect(&area, DWORD(GetWindowLongW(window, GWL_STYLE)), false);
    SetWindowPos(window, nullptr, 0, 0, area.right - area.left, area.bottom - area.top, SWP_NOMOVE | SWP_NOZORDER);
  }
  // Returns how the viewer ended.
  int escape() const {
    PostMessageW(window, WM_KEYDOWN, VK_ESCAPE, 0);
    DWORD status = DWORD(-1);
    if (WaitForSingleObject(viewer.hProcess, 20'000) == WAIT_OBJECT_0) GetExitCodeProcess(viewer.hProcess, &status);
    return int(status);
  }
};
