#include "platform/screen.h"

#include <windows.h>

#include <algorithm>

#include "base/restore.h"

namespace screen {

#ifdef _WIN64
// The system's have 32 bits, and it ignores what stands above them.
uintptr_t unusedHandle(uint32_t number) { return number < 1u << 30 ? uintptr_t(1) << 32 | (4 * number + 1) : 0; }
bool isSystems(uintptr_t handle) { return handle >> 32 != 1; }
#else
// The system's windows have even numbers, and those of all that draws have its kind in some bits.
constexpr uintptr_t kind = 0x7F0000;
uintptr_t unusedHandle(uint32_t number) {
  const uint32_t low = 4 * number + 1;
  return number < 1u << 23 ? (low & 0xFFFF) | (low >> 16) << 23 : 0;
}
bool isSystems(uintptr_t handle) { return !(handle & 1) || handle & kind; }
#endif

// Rows as they lie in memory.
static BITMAPINFO describe(const DCPicture& picture, int32_t height) {
  BITMAPINFO info{};
  BITMAPINFOHEADER& header = info.bmiHeader;
  header.biSize = sizeof header;
  header.biWidth = picture.width;
  header.biHeight = picture.topDown ? -height : height;
  header.biPlanes = 1;
  header.biBitCount = WORD(picture.bits);
  return info;
}

HWND windowOf(HDC dc) { return WindowFromDC(dc); }
HDC borrowDC(HWND window) { return GetDC(window); }
void giveBack(HWND window, HDC dc) { ReleaseDC(window, dc); }

// Pixels from the left and down, whatever units and directions the host has set. Its origin stays.
static void countPixels(HDC dc) {
  SetLayout(dc, 0);
  POINT origin{0, 0};
  LPtoDP(dc, &origin, 1);
  ModifyWorldTransform(dc, nullptr, MWT_IDENTITY);
  SetMapMode(dc, MM_TEXT);
  SetWindowOrgEx(dc, 0, 0, nullptr), SetViewportOrgEx(dc, origin.x, origin.y, nullptr);
}

bool show(HDC dc, const Rect& area, const DCPicture& picture, int32_t x, int32_t y) {
  const int hosts = SaveDC(dc);
  const AtExit putBack([=] { RestoreDC(dc, hosts); });
  countPixels(dc);
  // Its rows alone: where a part begins in a picture of more rows, drivers do not agree.
  const BITMAPINFO info = describe(picture, area.h);
  const uint8_t* const first = std::min(picture.row(y), picture.row(y + area.h - 1));
  return StretchDIBits(dc, area.x, area.y, area.w, area.h, x, 0, area.w, area.h, first, &info, DIB_RGB_COLORS,
                       SRCCOPY) > 0;
}

bool showLayered(HWND window, int32_t width, int32_t height, const DCPicture& picture) {
  const HDC dc = CreateCompatibleDC(nullptr);
  const AtExit deleteDC([=] { DeleteDC(dc); });
  const BITMAPINFO info = describe(picture, picture.height);
  void* pixels = nullptr;
  const HBITMAP bitmap = CreateDIBSection(dc, &info, DIB_RGB_COLORS, &pixels, nullptr, 0);
  if (!bitmap) return false;
  const AtExit deleteBitmap([=] { DeleteObject(bitmap); });
  std::copy_n(picture.pixels, picture.pitch * size_t(picture.height), static_cast<uint8_t*>(pixels));
  const HGDIOBJ before = SelectObject(dc, bitmap);
  const AtExit putBack([=] { SelectObject(dc, before); });
  SIZE size{width, height};
  POINT from{0, 0};
  BLENDFUNCTION blend{AC_SRC_OVER, 0, 255, AC_SRC_ALPHA};
  return UpdateLayeredWindow(window, nullptr, nullptr, &size, dc, &from, 0, &blend, ULW_ALPHA);
}

bool isOpaque(HWND window) { return !(GetWindowLongW(window, GWL_EXSTYLE) & WS_EX_LAYERED); }

MonitorHandle monitorOf(HWND window) {
  return window ? MonitorHandle(uintptr_t(MonitorFromWindow(window, MONITOR_DEFAULTTONULL))) : 0;
}

std::optional<Rect> placeOf(HWND window) {
  RECT place;
  if (!GetWindowRect(window, &place)) return std::nullopt;
  return Rect{place.left, place.top, place.right - place.left, place.bottom - place.top};
}

}  // namespace screen
