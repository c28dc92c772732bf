#include "platform/window.h"

#include <gtest/gtest.h>

#include <climits>
#include <random>

#include "platform/machine.h"
#include "tests/support/picture.h"
#include "tests/support/seeds.h"

namespace {

// Blue, green, red of a pixel that differs from all its neighbours.
uint32_t colourAt(int x, int y) { return uint32_t(x * 7 + 1) << 16 | uint32_t(y * 11 + 2) << 8 | uint32_t(x + y + 3); }

void paint(const DCPicture& picture) {
  for (int y = 0; y < picture.height; ++y)
    for (int x = 0; x < picture.width; ++x)
      for (int k = 0; k < 3; ++k) picture.row(y)[x * picture.bits / 8 + k] = uint8_t(colourAt(x, y) >> 8 * k);
}

TEST(Window, ShowsPicturesUprightInEveryForm) {
  for (const int bits : {24, 32}) {
    for (const bool topDown : {false, true}) {
      const HWND window = rdw_create(10, 20, 30, 20);
      const MemoryDC memory(9, 5, bits, topDown);
      paint(*pictureOf(memory.dc()));
      for (const int state : {1, 0, 2, 1}) {
        rdw_show(window, state);
        ASSERT_TRUE(copyToDC(windowDC(window), 4, 6, 9, 5, memory.dc(), 0, 0));
        const Picture shown = pictureOfDC(windowDC(window));
        EXPECT_EQ(shown.at(4, 6), colourAt(0, 0));
        EXPECT_EQ(shown.at(12, 10), colourAt(8, 4));
        EXPECT_EQ(shown.count(0), 30 * 20 - 9 * 5);
      }
      EXPECT_EQ(lastShown(window).count, 4);
      EXPECT_EQ(lastShown(window).area, (Rect{4, 6, 9, 5}));

      rdw_place(window, -3, 0, 12, 50);  // keeps what both sizes share
      const Picture resized = pictureOfDC(windowDC(window));
      EXPECT_EQ(resized.at(11, 10), colourAt(7, 4));
      EXPECT_EQ(resized.count(0), 12 * 50 - 8 * 5);
      rdw_destroy(window);
    }
  }
}

TEST(Window, LayeredPictureGivesSizeAndAlpha) {
  const HWND window = rdw_create(0, 0, 4, 4);
  const MemoryDC memory(7, 3);
  memory.bits()[3] = 200;
  EXPECT_TRUE(showLayered(window, 7, 3, memory.dc()));
  const Picture shown = pictureOfDC(rdw_dc(window));
  EXPECT_EQ(shown.width, 7);
  EXPECT_EQ(shown.pixels[0], 200u << 24);
  EXPECT_TRUE(lastShown(window).layered);
}

// Every copy equals one made pixel by pixel from an untouched source, also within one picture and over its edges.
TEST(Window, CopiesMatchPixelByPixel) {
  const auto copyAndCompare = [](std::mt19937& random) {
    const auto number = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    const MemoryDC a(number(1, 12), number(1, 12), 32, number(0, 1)), b(number(1, 12), number(1, 12), 32, number(0, 1));
    const MemoryDC& from = number(0, 1) ? a : b;
    const DCPicture target = *pictureOf(a.dc()), source = *pictureOf(from.dc());
    paint(target), paint(*pictureOf(b.dc()));
    const int x = number(-5, 15), y = number(-5, 15), w = number(-2, 20), h = number(-2, 20);
    const int fromX = number(-5, 15), fromY = number(-5, 15);
    copyToDC(a.dc(), x, y, w, h, from.dc(), fromX, fromY);
    for (int py = 0; py < target.height; ++py) {
      for (int px = 0; px < target.width; ++px) {
        const int sx = px - x + fromX, sy = py - y + fromY;
        const bool copied = px >= x && px < x + w && py >= y && py < y + h && sx >= 0 && sx < source.width && sy >= 0 &&
                            sy < source.height;
        const uint8_t* const p = target.row(py) + 4 * px;
        ASSERT_EQ(uint32_t(p[0] | p[1] << 8 | p[2] << 16), copied ? colourAt(sx, sy) : colourAt(px, py))
            << px << " " << py;
      }
    }
  };
  forEachSeed(
      20,
      [&](uint32_t seed) {
        std::mt19937 random(seed);
        for (int i = 0; i < 100 && !HasFatalFailure(); ++i) copyAndCompare(random);
      },
      1);
}

// Whoever copies in parts learns when others changed the target in between.
TEST(Window, CopiesTheGivenParts) {
  const MemoryDC from(30, 20), other(30, 20);
  paint(*pictureOf(from.dc()));
  const HWND window = rdw_create(0, 0, 30, 20);
  uint64_t last = 0;
  const auto copyTwoRows = [&](const Rect& area, uint64_t changes, FunctionRef<void(const Rect&)> copy) {
    EXPECT_EQ(area, (Rect{10, 5, 20, 15}));
    copy({10, 19, 20, 1}), copy({15, 5, 5, 1});
    last = changes;
  };
  const CopyParts copyParts = copyTwoRows;
  const auto changedByOthers = [&] {
    const uint64_t before = last;
    EXPECT_TRUE(copyToDC(rdw_dc(window), 10, 5, 80, 80, from.dc(), 2, 3, &copyParts));
    return last != before + 1;
  };
  changedByOthers();
  const Picture shown = pictureOfDC(rdw_dc(window));
  EXPECT_EQ(shown.at(15, 5), colourAt(7, 3));
  EXPECT_EQ(shown.at(29, 19), colourAt(21, 17));
  EXPECT_EQ(shown.count(0), 30 * 20 - 25);

  EXPECT_FALSE(changedByOthers());
  copyToDC(rdw_dc(window), 0, 0, 1, 1, other.dc(), 0, 0);
  EXPECT_TRUE(changedByOthers());
  showLayered(window, 30, 20, other.dc());
  EXPECT_TRUE(changedByOthers());
  rdw_place(window, 0, 0, 10, 10), rdw_place(window, 0, 0, 30, 20);
  EXPECT_TRUE(changedByOthers());
  EXPECT_FALSE(changedByOthers());
}

TEST(Window, BadInputDoesNothing) {
  const HWND gone = rdw_create(0, 0, 8, 8);
  const HDC goneDC = rdw_dc(gone);
  rdw_destroy(gone);
  const HWND window = rdw_create(INT_MAX, INT_MIN, 8, 8);
  const HDC dc = rdw_dc(window);
  for (const uintptr_t number : {uintptr_t(0), uintptr_t(1), uintptr_t(goneDC), uintptr_t(gone), uintptr_t(~0u),
                                 uintptr_t(~0u - 1), uintptr_t(window)}) {
    const HDC bad = HDC(number);
    EXPECT_FALSE(copyToDC(bad, 0, 0, 8, 8, dc, 0, 0));
    EXPECT_FALSE(copyToDC(dc, 0, 0, 8, 8, bad, 0, 0));
    EXPECT_EQ(rdw_pixels(bad, nullptr, nullptr, nullptr), nullptr);
    EXPECT_EQ(windowOfDC(bad), HWND());
    rdw_releaseDC(bad);
  }
  for (const uintptr_t number : {uintptr_t(0), uintptr_t(gone), uintptr_t(dc), uintptr_t(~0u)}) {
    const HWND bad = HWND(number);
    EXPECT_EQ(rdw_dc(bad), HDC());
    EXPECT_EQ(monitorOfWindow(bad), 0u);
    EXPECT_FALSE(placeOfWindow(bad));
    rdw_place(bad, 0, 0, 5, 5), rdw_show(bad, 1), rdw_destroy(bad);
  }
  rdw_releaseDC(dc);  // belongs to its window
  EXPECT_EQ(windowOfDC(dc), window);

  constexpr int extremes[] = {INT_MIN, -1, 0, INT_MAX};
  for (const int p : extremes)
    for (const int n : extremes) {
      copyToDC(dc, p, 0, n, n, dc, 0, p);
      copyToDC(dc, p, p, n, 8, dc, p, -p / 2);
      showLayered(window, n, p, dc);
      rdw_place(window, p, n, n, p);
      rdw_place(window, 0, 0, 8, 8);
    }
  EXPECT_EQ(rdw_create(0, 0, INT_MAX, INT_MAX), HWND());
  EXPECT_EQ(rdw_memoryDC(8, 8, 16, 1), HDC());
  EXPECT_THROW(MemoryDC(INT_MAX, INT_MAX), std::bad_alloc);
  const MemoryDC empty(0, 5);
  EXPECT_FALSE(pictureOf(empty.dc()));
}

TEST(Window, MonitorThatShowsMostOfIt) {
  Machine two;
  two.adapters.resize(2);
  two.adapters[0].monitors = {{"one", "", {0, 0, 100, 100}}};
  two.adapters[1].monitors = {{"off", "", {0, 0, 500, 500}, false}, {"two", "", {100, 0, 100, 100}}};
  setMachine(two);
  const MonitorHandle one = machine().adapters[0].monitors[0].handle, second = machine().adapters[1].monitors[1].handle;
  const HWND window = rdw_create(60, 0, 50, 50);
  EXPECT_EQ(monitorOfWindow(window), one);
  rdw_place(window, 90, 0, 50, 50);
  EXPECT_EQ(monitorOfWindow(window), second);
  rdw_place(window, 200, 0, 50, 50);
  EXPECT_EQ(monitorOfWindow(window), 0u);
  rdw_place(window, 90, 0, 50, 50);
  rdw_show(window, 2);
  EXPECT_EQ(monitorOfWindow(window), 0u);
}

}  // namespace
