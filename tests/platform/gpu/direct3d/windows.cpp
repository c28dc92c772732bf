// Pictures of a device in windows of the system, as the screen shows them.
#include "tests/platform/gpu/fixture.h"

// Last, for its macros are plain words.
#include <windows.h>

namespace gpu {
namespace {

// Written as 0xRRGGBB, which is also how a BGRA8 texel reads as a little-endian word, so one
// constant serves for painting and for comparing.
constexpr uint32_t green = 0x00FF00, blue = 0x0000FF, orange = 0xFF8000;

struct Window {
  static constexpr int left = 1100, top = 900;  // beside what else Wine's screen shows
  HWND handle = make();

  static HWND make() {
    WNDCLASSW kind{};
    kind.lpfnWndProc = DefWindowProcW;
    kind.lpszClassName = L"Rendara device";
    RegisterClassW(&kind);  // once
    // Without a border the picture area is the whole window, so its corner lies at left, top on
    // the screen, where expect() reads. Being topmost keeps ordinary windows from covering it.
    return CreateWindowExW(WS_EX_TOPMOST, kind.lpszClassName, L"", WS_POPUP | WS_VISIBLE, left, top, 64, 48, nullptr,
                           nullptr, nullptr, nullptr);
  }
  Window() { pump(); }
  ~Window() { DestroyWindow(handle); }
  Window(const Window&) = delete;

  // Handles the messages that wait and returns when there are none, for no message loop runs here.
  static void pump() {
    for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);) DispatchMessageW(&message);
  }
  void resize(int width, int height) const {
    SetWindowPos(handle, nullptr, 0, 0, width, height, SWP_NOMOVE | SWP_NOZORDER);
    pump();
  }
  void fill(const RECT& area, uint32_t colour) const {
    const HDC dc = GetDC(handle);
    const HBRUSH brush = CreateSolidBrush(RGB(colour >> 16 & 255, colour >> 8 & 255, colour & 255));
    FillRect(dc, &area, brush);
    DeleteObject(brush), ReleaseDC(handle, dc);
  }
  // What the screen shows comes a moment later.
  void expect(int x, int y, uint32_t colour, const char* when) const {
    COLORREF seen = 0;
    // Gives up after 100 tries with 20 ms between them, about two seconds.
    for (int tries = 0; tries < 100; ++tries) {
      pump();
      GdiFlush();
      const HDC dc = GetDC(nullptr);
      seen = GetPixel(dc, left + x, top + y);
      ReleaseDC(nullptr, dc);
      // A COLORREF holds red in its lowest byte, so red and blue change places to give 0xRRGGBB
      // again.
      seen = GetBValue(seen) | GetGValue(seen) << 8 | GetRValue(seen) << 16;
      if (seen == colour) return;
      Sleep(20);
    }
    ADD_FAILURE() << when << ": " << std::hex << seen << " in place of " << colour;
  }
};

class GpuWindows : public GpuTest {
 protected:
  Window window;
  TextureRef picture;

  void SetUp() override {
    GpuTest::SetUp();
    if (device) picture = device->texture({Format::BGRA8, 200, 100, 1, 0, true});
  }
  void paint(const Area& area, uint32_t filled) {
    // The rows follow each other without gaps, hence a pitch of four bytes for each pixel of the
    // width.
    const std::vector<uint32_t> pixels(size_t(area.width) * size_t(area.height), filled);
    EXPECT_TRUE(device->write(*picture, area, pixels.data(), size_t(area.width) * 4));
  }
  bool show(const Area& area) { return device->present(*picture, area, uintptr_t(window.handle)); }
};

TEST_F(GpuWindows, ShowAPictureAndWhatTheHostDrawsOverIt) {
  const Area area{10, 20, 64, 48};
  // The colour changes each round, so a picture left from the round before cannot pass. From the
  // second round on, the new picture must also cover the orange.
  for (const uint32_t each : {green, blue, green}) {
    paint(area, each);
    ASSERT_TRUE(show(area));
    window.expect(0, 0, each, "a corner"), window.expect(63, 47, each, "the other corner");
    // A RECT ends before its right and bottom edges: this is the lower right quarter in width,
    // which holds 40, 40 but not 8, 8.
    window.fill({32, 32, 64, 48}, orange);
    window.expect(40, 40, orange, "drawn by the host"), window.expect(8, 8, each, "beside that");
  }
  EXPECT_EQ(device->loss(), Loss::None);
}

TEST_F(GpuWindows, OfAnotherSizeTakeNoPicture) {
  const Area small{0, 0, 64, 48}, large{0, 0, 128, 96};
  paint(large, green);
  // The area must match the window in both directions; here only the height does.
  EXPECT_FALSE(show({0, 0, 32, 48}));
  ASSERT_TRUE(show(small));
  window.resize(128, 96);
  // What fitted before the window grew is now refused.
  EXPECT_FALSE(show(small));
  ASSERT_TRUE(show(large));
  window.expect(127, 95, green, "a new size");
  EXPECT_FALSE(device->present(*colour, whole, uintptr_t(window.handle)));
  EXPECT_FALSE(device->present(*picture, small, 0));
}

}  // namespace
}  // namespace gpu
