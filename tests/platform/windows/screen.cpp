// Views in windows of the system, as hosts on Windows have them, painted by Kelvor or with RD_SWDEVICE by a device.
#include <gtest/gtest.h>

#include <functional>
#include <optional>

#include "platform/gpu/gpu.h"
#include "platform/screen.h"
#include "rendara.h"
#include "tests/support/picture.h"

// Last, for its macros are plain words.
#include "tests/support/direct3d.h"

namespace {

// A window without a frame, beside what else Wine shows on the screen. What it does with a message may be changed.
struct Screen {
  std::function<void(UINT message)> onMessage;
  HWND window;
  HDC dc;

  Screen(int width, int height, int x = 30, DWORD extended = WS_EX_TOPMOST) {
    WNDCLASSW kind{};
    kind.style = CS_OWNDC;
    kind.lpfnWndProc = receive;
    kind.lpszClassName = L"Rendara test";
    RegisterClassW(&kind);  // once
    window = CreateWindowExW(extended, kind.lpszClassName, L"", WS_POPUP | WS_VISIBLE, x, 740, width, height, nullptr,
                             nullptr, nullptr, this);
    dc = GetDC(window);
    pump();
  }
  ~Screen() {
    if (IsWindow(window)) DestroyWindow(window);
  }
  Screen(const Screen&) = delete;

  static void pump() {
    for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);) DispatchMessageW(&message);
  }
  static LRESULT CALLBACK receive(HWND window, UINT message, WPARAM w, LPARAM l) {
    if (message == WM_NCCREATE)
      SetWindowLongPtrW(window, GWLP_USERDATA, LONG_PTR(reinterpret_cast<CREATESTRUCTW*>(l)->lpCreateParams));
    auto* const screen = reinterpret_cast<Screen*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    if (screen && screen->onMessage) screen->onMessage(message);
    return DefWindowProcW(window, message, w, l);
  }
};

// A window and a device context in memory get one for each number: also in 32 bits, which the system uses itself.
TEST(Handles, AreNoneOfTheSystem) {
  uintptr_t last = 0;
  for (uint64_t number = 0; number < uint64_t(1) << 32; number = number * 9 / 8 + 1) {
    const uintptr_t handle = screen::unusedHandle(uint32_t(number));
    if (!handle) break;
    ASSERT_GT(handle, last) << number;
    last = handle + 2;
    ASSERT_FALSE(screen::isSystems(handle) || screen::isSystems(last)) << number;
  }
  EXPECT_GT(last, 1u << 24);
  for (int i = 0; i < 100; ++i) {
    const HWND window = CreateWindowExW(0, L"Static", L"", 0, 0, 0, 9, 9, HWND_MESSAGE, nullptr, nullptr, nullptr);
    const HDC dc = GetDC(window), memory = CreateCompatibleDC(dc);
    EXPECT_TRUE(screen::isSystems(uintptr_t(window)) && screen::isSystems(uintptr_t(dc)) &&
                screen::isSystems(uintptr_t(memory)));
  }
}

// A device context in memory, with a picture that the system has made.
struct Memory {
  Picture shape;
  int bits;
  HDC dc = CreateCompatibleDC(nullptr);
  uint8_t* pixels = nullptr;
  HBITMAP bitmap;

  Memory(int width, int height, int bitsPerPixel = 32, bool topDown = true) : bits(bitsPerPixel) {
    shape.width = width, shape.height = height;
    BITMAPINFO info{};
    info.bmiHeader = {sizeof info.bmiHeader, width, topDown ? -height : height, 1, WORD(bits), BI_RGB, 0, 0, 0, 0, 0};
    bitmap = CreateDIBSection(dc, &info, DIB_RGB_COLORS, reinterpret_cast<void**>(&pixels), nullptr, 0);
    SelectObject(dc, bitmap);
  }
  ~Memory() { DeleteDC(dc), DeleteObject(bitmap); }
  Memory(const Memory&) = delete;

  Picture picture() const {
    GdiFlush();
    Picture p = shape;
    for (int y = 0; y < p.height; ++y)
      for (int x = 0; x < p.width; ++x) p.pixels.push_back(GetPixel(dc, x, y));
    for (uint32_t& pixel : p.pixels) pixel = (pixel & 255) << 16 | (pixel & 0xFF00) | (pixel >> 16 & 255);
    return p;
  }
};

// What the user sees there, whoever has drawn it.
Picture seenIn(HWND window, int width, int height) {
  const Memory copy(width, height);
  RECT place;
  GetWindowRect(window, &place);
  const HDC all = GetDC(nullptr);
  BitBlt(copy.dc, 0, 0, width, height, all, place.left, place.top, SRCCOPY);
  ReleaseDC(nullptr, all);
  return copy.picture();
}
// It comes a moment later.
void expectSeen(HWND window, const Picture& expected) {
  for (int tries = 0; tries < 100 && seenIn(window, expected.width, expected.height).differences(expected); ++tries)
    Screen::pump(), Sleep(20);
  EXPECT_TRUE(samePicture(seenIn(window, expected.width, expected.height), expected));
}

// What the system is asked for each picture of a device, and what it says.
class Presents {
 public:
  static inline std::vector<UINT> waits;   // for so many frames of the screen
  static inline HRESULT answer = S_OK;     // others stand for a picture that is not shown
  static inline IUnknown* last = nullptr;  // what has shown one

  Presents() {
    waits.clear();
    if (const gpu::Ref<IDXGISwapChain> any = anySwapChain()) watched_.emplace(any.get(), 8, note);
  }
  ~Presents() { watched_.reset(); }

 private:
  using Present = HRESULT STDMETHODCALLTYPE(IDXGISwapChain*, UINT interval, UINT flags);
  static inline std::optional<Instead<Present>> watched_;

  static HRESULT STDMETHODCALLTYPE note(IDXGISwapChain* chain, UINT interval, UINT flags) {
    waits.push_back(interval), last = chain;
    return answer == S_OK ? watched_->original(chain, interval, flags) : answer;
  }
};

// A view of the one model: lines, a filled shape and a circle.
struct Bound {
  RDView* view = rd_createView();
  int width = 0, height = 0;

  Bound(HDC dc, int w, int h) { bind(dc, w, h); }
  ~Bound() { rd_deleteView(view); }

  void bind(HDC dc, int w, int h) {
    width = w, height = h;
    const double size[] = {double(w), double(h)}, corner[] = {0, 0};
    const float paper[] = {0.9f, 0.95f, 1};
    EXPECT_EQ(rd_assignDC(view, dc, size, corner, size, paper), 0);
    rd_viewWireframe(view, 0, 0);
  }
  void show(RDElement* element) { rd_assignElementToView(view, element, 0); }
  int32_t paint() { return rd_paintFrame(view, 9, nullptr, nullptr); }
  Picture read() const {
    Picture picture;
    picture.width = width, picture.height = height, picture.pixels.resize(size_t(width) * size_t(height));
    EXPECT_EQ(rd_readPixels(view, 8, 0, 0, 1, 4 * width, width, height, 1, picture.pixels.data()), 0);
    return picture;
  }
};

class SystemWindow : public testing::Test {
 protected:
  Screen main{200, 150};
  RDElement* element = nullptr;
  static inline gpu::Device* device = nullptr;  // the last one that was made

  void SetUp() override {
    gpu::onCreate([](gpu::Device& made) { device = &made; });
    ASSERT_EQ(rd_init(main.window, 0), 0u);
    element = rd_beginElement(rd_createCache(0), 1, nullptr);
    const double line[] = {5, 5, 0, 190, 140, 0}, square[] = {60, 40, 0, 140, 40, 0, 140, 110, 0, 60, 110, 0};
    const double middle[] = {40, 100, 0}, up[] = {0, 0, 1};
    rd_setElemMatSymb(element, rd_defineMatSymb(0x0000C0, 0xFFC080, 3, 0));
    rd_addLineStrip(element, 2, line), rd_addShape(element, 4, square, 1), rd_addCircle(element, middle, up, 30, 0);
    rd_endElement(element);
  }
};

void expectShown(const Bound& bound, HWND window) {
  const Picture read = bound.read();
  EXPECT_GT(read.count(0x80C0FF), 1000u);
  expectSeen(window, read);
}

TEST_F(SystemWindow, ShowsThePictureInEverySize) {
  Bound bound(main.dc, 200, 150);
  bound.show(element);
  EXPECT_EQ(bound.paint(), 0);
  expectShown(bound, main.window);
  for (const auto& [width, height] : {std::pair(320, 240), {150, 170}}) {
    SetWindowPos(main.window, nullptr, 500, 740, width, height, SWP_NOZORDER);
    Screen::pump();
    bound.bind(main.dc, width, height);
    EXPECT_EQ(bound.paint(), 0);
    expectShown(bound, main.window);
  }
  ShowWindow(main.window, SW_MINIMIZE);
  EXPECT_EQ(bound.paint(), 0);
  ShowWindow(main.window, SW_RESTORE);
  Screen::pump();
  EXPECT_EQ(bound.paint(), 0);
  expectShown(bound, main.window);
}

TEST_F(SystemWindow, TwoShowOneModelBesideOneInMemory) {
  Screen second(120, 150, 400);
  const HWND inMemory = rdw_create(0, 0, 200, 150);
  Bound first(main.dc, 200, 150), other(second.dc, 120, 150), memory(rdw_dc(inMemory), 200, 150);
  for (Bound* each : {&first, &other, &memory}) {
    each->show(element);
    EXPECT_EQ(each->paint(), 0);
  }
  expectShown(first, main.window), expectShown(other, second.window);
  EXPECT_TRUE(samePicture(pictureOfDC(rdw_dc(inMemory)), first.read()));
  rdw_destroy(inMemory);

  // A view of a destroyed window still paints, to be read.
  const Picture before = other.read();
  DestroyWindow(second.window);
  EXPECT_EQ(other.paint(), 0);
  EXPECT_TRUE(samePicture(other.read(), before));
  EXPECT_EQ(first.paint(), 0);
  expectShown(first, main.window);
}

TEST_F(SystemWindow, PaintsFromItsOwnMessages) {
  Bound bound(main.dc, 200, 150);
  bound.show(element);
  static int painted;
  painted = 0;
  main.onMessage = [&](UINT message) {
    if (message == WM_SIZE) {
      RECT area;
      GetClientRect(main.window, &area);
      bound.bind(main.dc, area.right, area.bottom);
    } else if (message == WM_PAINT) {
      PAINTSTRUCT paint;
      BeginPaint(main.window, &paint);
      painted += bound.paint() == 0;
      EndPaint(main.window, &paint);
    }
  };
  SetWindowPos(main.window, nullptr, 0, 0, 260, 180, SWP_NOMOVE | SWP_NOZORDER);
  InvalidateRect(main.window, nullptr, FALSE);
  UpdateWindow(main.window);
  EXPECT_GE(painted, 1);
  EXPECT_EQ(bound.width, 260);
  expectShown(bound, main.window);
}

TEST_F(SystemWindow, PicturesInMemoryTakeEveryForm) {
  for (const int bits : {24, 32})
    for (const bool topDown : {false, true}) {
      const Memory memory(200, 150, bits, topDown);
      Bound bound(memory.dc, 200, 150);
      bound.show(element);
      EXPECT_EQ(bound.paint(), 0);
      EXPECT_TRUE(samePicture(memory.picture(), bound.read())) << bits << topDown;
      const double corner[] = {0, 0}, size[] = {200, 150};
      EXPECT_EQ(rd_assignPlotDC(bound.view, memory.dc, 200, 150, 200, 150, 1, nullptr), 0);
      BitBlt(memory.dc, 0, 0, 200, 150, nullptr, 0, 0, BLACKNESS);
      EXPECT_EQ(rd_plotTile(bound.view, 0, corner, size), 0);
      EXPECT_GT(memory.picture().count(0x80C0FF), 1000u);
    }
}

// As hosts have for print previews, and in windows that run from right to left.
TEST_F(SystemWindow, PicturesHaveTheirPixelsWhateverUnitsTheHostCountsIn) {
  const std::pair<const char*, void (*)(HDC)> all[] = {
      {"tenths of millimetres, up", [](HDC dc) { SetMapMode(dc, MM_LOMETRIC); }},
      {"half pixels",
       [](HDC dc) {
         SetMapMode(dc, MM_ANISOTROPIC);
         SetWindowExtEx(dc, 2, 2, nullptr), SetViewportExtEx(dc, 1, 1, nullptr);
       }},
      {"turned",
       [](HDC dc) {
         SetGraphicsMode(dc, GM_ADVANCED);
         const XFORM turn{0, 1, -1, 0, 0, 0};
         SetWorldTransform(dc, &turn);
       }},
      {"from the right", [](HDC dc) { SetLayout(dc, LAYOUT_RTL); }},
  };
  for (const auto& [name, set] : all) {
    const Memory memory(200, 150);
    const int plain = SaveDC(memory.dc);
    set(memory.dc);
    POINT point{7, 9}, after = point;
    LPtoDP(memory.dc, &point, 1);
    Bound bound(memory.dc, 200, 150);
    bound.show(element);
    EXPECT_EQ(bound.paint(), 0);
    LPtoDP(memory.dc, &after, 1);
    EXPECT_TRUE(after.x == point.x && after.y == point.y) << name;  // the host goes on as before
    RestoreDC(memory.dc, plain);
    EXPECT_TRUE(samePicture(memory.picture(), bound.read())) << name;
  }
}

// With its own tools, beside what the library paints anew.
TEST_F(SystemWindow, KeepsWhatTheHostDrawsOverThePicture) {
  Bound bound(main.dc, 200, 150);
  bound.show(element);
  // After a device's first picture in a window Wine clears that once.
  EXPECT_EQ(bound.paint(), 0);
  expectShown(bound, main.window);
  Sleep(200), Screen::pump();
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(bound.paint(), 0);
    Picture expected = bound.read();
    const RECT band{150, 20, 190, 60};
    const HBRUSH brush = CreateSolidBrush(RGB(0x20, 0xC0, 0x40));
    FillRect(main.dc, &band, brush), DeleteObject(brush);
    for (int y = band.top; y < band.bottom; ++y)
      for (int x = band.left; x < band.right; ++x) expected.pixels[size_t(y * 200 + x)] = 0x20C040;
    expectSeen(main.window, expected);

    const double corner[] = {50, 30}, size[] = {60, 60};
    BitBlt(main.dc, 50, 30, 60, 60, nullptr, 0, 0, BLACKNESS);
    EXPECT_EQ(rd_paintFrame(bound.view, 9, corner, size), 0);
    expectSeen(main.window, expected);
  }
}

TEST_F(SystemWindow, TwoViewsShareOne) {
  Bound left(main.dc, 200, 150);
  left.show(element);
  EXPECT_EQ(left.paint(), 0);
  expectShown(left, main.window);
  Bound right(main.dc, 200, 150);
  const double size[] = {200, 150}, corner[] = {100, 0}, half[] = {100, 150};
  const float paper[] = {1, 0, 0};
  EXPECT_EQ(rd_assignDC(right.view, main.dc, size, corner, half, paper), 0);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(left.paint(), 0);
    EXPECT_EQ(right.paint(), 0);
    Picture expected = left.read();
    for (int y = 0; y < 150; ++y) std::fill_n(&expected.pixels[size_t(y * 200 + 100)], 100, 0xFF0000);
    expectSeen(main.window, expected);
  }
}

TEST_F(SystemWindow, ShowsAPictureOfTheNextDeviceWhenOneIsLost) {
  Bound bound(main.dc, 200, 150);
  bound.show(element);
  EXPECT_EQ(bound.paint(), 0);
  if (!device) GTEST_SKIP() << "Kelvor paints";
  expectShown(bound, main.window);
  device->fail(gpu::Call::Read);  // the whole takes no way through memory
  EXPECT_EQ(bound.paint(), 0);
  const gpu::Device* const lost = device;
  device->lose(gpu::Loss::Removed);
  EXPECT_EQ(bound.paint(), 12);
  BitBlt(main.dc, 0, 0, 200, 150, nullptr, 0, 0, BLACKNESS);
  EXPECT_EQ(bound.paint(), 0);
  EXPECT_NE(device, lost);
  expectShown(bound, main.window);
}

TEST_F(SystemWindow, FourMoveAsFastAsOneAndAtThePaceOfTheScreen) {
  const Presents presents;
  Screen second(100, 80, 250), third(100, 80, 370), fourth(100, 80, 490);
  {
    Bound views[] = {{main.dc, 200, 150}, {second.dc, 100, 80}, {third.dc, 100, 80}, {fourth.dc, 100, 80}};
    for (int round = 0; round < 3; ++round)
      for (const Bound& each : views) {
        EXPECT_EQ(rdi_beginPaint(each.view, 9, nullptr, nullptr, 1), 0);
        rdi_displayElement(each.view, element);
        EXPECT_EQ(rdi_showProgress(each.view), 0);
        EXPECT_EQ(rdi_endPaint(each.view), 0);
      }
    if (!device) GTEST_SKIP() << "Kelvor paints";
    const std::vector<UINT> first(8, 0), round{0, 1, 0, 0, 0, 0, 0, 0};  // what is shown of an open frame never waits
    std::vector<UINT> expected = first;
    for (int i = 0; i < 2; ++i) expected.insert(expected.end(), round.begin(), round.end());
    EXPECT_EQ(Presents::waits, expected);
  }
  Presents::waits.clear();
  ASSERT_EQ(rd_init(second.window, RD_INIT_IMMEDIATE), 0u);
  Bound bound(main.dc, 200, 150);
  bound.show(element);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(bound.paint(), 0);
  EXPECT_EQ(Presents::waits, std::vector<UINT>(3, 0));
}

// The system shows nothing of it then, and says so.
TEST_F(SystemWindow, ShowsAfterwardsWhatWasPaintedWhileTheDesktopWasLocked) {
  const Presents presents;
  Bound bound(main.dc, 200, 150);
  EXPECT_EQ(bound.paint(), 0);
  expectSeen(main.window, bound.read());
  Sleep(200), Screen::pump();  // Wine clears the window once
  bound.show(element);
  Presents::answer = DXGI_STATUS_OCCLUDED;
  EXPECT_EQ(bound.paint(), 0);
  Presents::answer = S_OK;
  expectShown(bound, main.window);
}

// Else a picture that moves is torn.
TEST_F(SystemWindow, ScrollsAtThePaceOfTheScreen) {
  const Presents presents;
  Bound bound(main.dc, 200, 150);
  bound.show(element);
  const double ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  for (int i = 0; i < 4; ++i) {
    const double eye[] = {100.0 + 10 * i, 75, 500};
    rd_defineCamera(bound.view, eye, ahead, up, -100, 100, -75, 75, 1, 1000, 500, 0);
    EXPECT_EQ(i < 2 ? bound.paint() : rd_scroll(bound.view), 0);
  }
  if (!device) GTEST_SKIP() << "Kelvor paints";
  EXPECT_EQ(Presents::waits, (std::vector<UINT>{0, 1, 1, 1}));
}

TEST_F(SystemWindow, KeepsNoPicturesOfADeviceAfterItsLastView) {
  const Presents presents;
  std::optional<Bound> bound(std::in_place, main.dc, 200, 150);
  EXPECT_EQ(bound->paint(), 0);
  if (!device) GTEST_SKIP() << "Kelvor paints";
  IUnknown* const pictures = Presents::last;
  pictures->AddRef(), bound.reset();
  EXPECT_EQ(pictures->Release(), 0u);
}

// As hosts do that get one for each paint.
TEST_F(SystemWindow, ShowsThePictureAfterItsDeviceContextIsReleased) {
  const HWND common =
      CreateWindowExW(0, L"Static", L"", WS_POPUP | WS_VISIBLE, 400, 740, 200, 150, nullptr, nullptr, nullptr, nullptr);
  Screen::pump();
  const HDC released = GetDC(common);
  Bound bound(released, 200, 150);
  bound.show(element);
  ReleaseDC(common, released);
  const HDC others = GetDC(main.window);
  EXPECT_EQ(bound.paint(), 0);
  ReleaseDC(main.window, others);
  expectShown(bound, common);

  // Who binds anew may get another one, and paint but a part.
  const Picture before = bound.read();
  const HDC held = GetDC(common), next = GetDC(common);
  const double corner[] = {50, 30}, size[] = {60, 60};
  bound.bind(next, 200, 150);
  EXPECT_EQ(rd_paintFrame(bound.view, 9, corner, size), 0);
  EXPECT_TRUE(samePicture(bound.read(), before));
  ReleaseDC(common, held), ReleaseDC(common, next);
  DestroyWindow(common);
}

// The system takes their pixels and their size, and alone knows what they look like.
TEST_F(SystemWindow, LayeredOnesHaveTheAlphaOfThePicture) {
  Screen layered(120, 90, 400, WS_EX_LAYERED | WS_EX_TOPMOST);
  Bound bound(layered.dc, 200, 150);
  bound.show(element);
  EXPECT_EQ(rd_shareAlpha(bound.view, 1), -1);
  EXPECT_EQ(bound.paint(), 0);
  RECT place;
  GetWindowRect(layered.window, &place);
  EXPECT_EQ(place.right - place.left, 200);
  EXPECT_EQ(place.bottom - place.top, 150);
  EXPECT_EQ(GetPixel(GetDC(nullptr), place.left + 100, place.top + 60), 0xFFC080u);  // red is its lowest byte
}

}  // namespace
