#include "platform/screen.h"

namespace screen {

const uintptr_t ours = 0;

HWND windowOf(HDC) { return 0; }
HDC borrowDC(HWND) { return 0; }
void giveBack(HWND, HDC) {}
bool show(HDC, const Rect&, const DCPicture&, int32_t, int32_t) { return false; }
bool showLayered(HWND, int32_t, int32_t, const DCPicture&) { return false; }
bool isOpaque(HWND) { return false; }
MonitorHandle monitorOf(HWND) { return 0; }
std::optional<Rect> placeOf(HWND) { return std::nullopt; }

}  // namespace screen
