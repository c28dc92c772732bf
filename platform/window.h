// Windows, device contexts and monitors: where pictures are shown. Every handle is a number, 0 for none.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "base/function_ref.h"
#include "base/vec.h"
#include "rendara/window.h"

using MonitorHandle = uint32_t;

HDC windowDC(HWND window);
// 0 for a memory device context.
HWND windowOfDC(HDC dc);

// Where a window shows pictures: the host's device context, or one of its own once the host has released that.
class ShownIn {
 public:
  ShownIn(HWND window, HDC dc);
  ~ShownIn();
  ShownIn(const ShownIn&) = delete;
  ShownIn& operator=(const ShownIn&) = delete;

  HDC dc() const { return borrowed_ ? borrowed_ : dc_; }

 private:
  HWND window_;
  HDC dc_, borrowed_ = 0;
};

struct DCPicture {
  int32_t width = 0, height = 0;
  int32_t bits = 0;  // a pixel: 24 or 32
  size_t pitch = 0;
  bool topDown = true;
  uint8_t* pixels = nullptr;

  // A row counted from the top.
  uint8_t* row(int32_t y) const { return pixels + pitch * size_t(topDown ? y : height - 1 - y); }
};

// A device context with a picture in memory. Made whole, or std::bad_alloc; without width or height it has no picture.
class MemoryDC {
 public:
  MemoryDC() = default;
  MemoryDC(int32_t width, int32_t height, int32_t bits = 32, bool topDown = true);
  ~MemoryDC();
  MemoryDC(MemoryDC&& other) noexcept;
  MemoryDC& operator=(MemoryDC&& other) noexcept;

  HDC dc() const { return dc_; }
  uint8_t* bits() const { return picture_.pixels; }
  size_t pitch() const { return picture_.pitch; }

 private:
  HDC dc_ = 0;
  DCPicture picture_;
};

// Of a window or a memory device context; none without pixels.
std::optional<DCPicture> pictureOf(HDC dc);

// Copies pixels unchanged, alpha too; cut at the edges of both pictures, which may be the same.
// `copyParts` may leave out what the target holds already, and share the work: it is given the area in the target,
// calls copy(part) on any threads, and learns how often the target's pixels have changed, this time included.
using CopyParts = FunctionRef<void(const Rect& area, uint64_t changes, FunctionRef<void(const Rect&)> copy)>;
bool copyToDC(HDC to, int32_t x, int32_t y, int32_t width, int32_t height, HDC from, int32_t fromX, int32_t fromY,
              const CopyParts* copyParts = nullptr);
// The window takes this size and these pixels, whose alpha counts on the desktop.
bool showLayered(HWND window, int32_t width, int32_t height, HDC from);

// Whether it is a window of the system that shows colours alone: there a device may present its pictures.
bool isOpaque(HWND window);

// What a window was shown last.
struct Shown {
  uint32_t count = 0;
  bool layered = false;
  Rect area;
};
Shown lastShown(HWND window);

// The monitor that shows most of the window; 0 for none, a minimised window, or one beside all monitors.
MonitorHandle monitorOfWindow(HWND window);
// Place on the desktop; none for a window that does not exist.
std::optional<Rect> placeOfWindow(HWND window);
