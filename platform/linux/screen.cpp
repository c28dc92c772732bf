#include "platform/screen.h"

namespace screen {

uintptr_t unusedHandle(uint32_t number) { return number < 1u << 30 ? 4 * number + 1 : 0; }
bool isSystems(uintptr_t) { return false; }

HWND windowOf(HDC) { return 0; }
HDC borrowDC(HWND) { return 0; }
void giveBack(HWND, HDC) {}
bool show(HDC, const Rect&, const DCPicture&, int32_t, int32_t) { return false; }
bool showLayered(HWND, int32_t, int32_t, const DCPicture&) { return false; }
bool isOpaque(HWND) { return false; }
MonitorHandle monitorOf(HWND) { return 0; }
std::optional<Rect> placeOf(HWND) { return std::nullopt; }

}  // namespace screen
