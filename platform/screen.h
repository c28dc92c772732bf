// The system's own windows and device contexts, which the host makes. Linux has none: there all are in memory.
#pragma once

#include "platform/window.h"

namespace screen {

// The handle of a window in memory, for each number another; its device context has the second after it. The system
// gives neither to windows and device contexts of its own. 0 when they are used up.
uintptr_t unusedHandle(uint32_t number);
// Whether it may be the system's.
bool isSystems(uintptr_t handle);

HWND windowOf(HDC dc);
// One more device context of a window, to give back.
HDC borrowDC(HWND window);
void giveBack(HWND window, HDC dc);
// Shows the part of a picture that begins at x, y and lies in it.
bool show(HDC dc, const Rect& area, const DCPicture& picture, int32_t x, int32_t y);
bool showLayered(HWND window, int32_t width, int32_t height, const DCPicture& picture);
// No layered window.
bool isOpaque(HWND window);
MonitorHandle monitorOf(HWND window);
std::optional<Rect> placeOf(HWND window);

}  // namespace screen
