// Pixels that hosts read and write, and frames that are kept, restored and moved.
#include <gtest/gtest.h>

#include <climits>
#include <cstring>
#include <random>

#include "frame/depth.h"
#include "frame/pixels.h"
#include "frame/present.h"
#include "platform/window.h"
#include "tests/support/bound_view.h"
#include "tests/support/seeds.h"
#include "view/view.h"

namespace {

constexpr int width = 64, height = 48;

// A view with a red triangle over half of its window.
struct Scene : BoundView {
  // The triangle has its corners at (0, 0), (64, 0) and (0, 48), so the first pixel is drawn and
  // the last is background; tests below rely on both. Colours given to rd_defineMatSymb have red
  // in the low byte, while a Picture has it in bits 16 to 23.
  Scene() : BoundView(width, height) {
    const double triangle[] = {0, 0, 0, width, 0, 0, 0, height, 0};
    element(rd_defineMatSymb(0x0000FF, 0x0000FF, 1, 0), [&](RDElement* e) { rd_addShape(e, 3, triangle, 1); });
    paint();
  }
  // Depth of the whole window, top row first, so that value y * width + x belongs to the picture's
  // pixel (x, y). EXPECT is used because ASSERT cannot stand in a function that returns a value.
  std::vector<float> depth() {
    std::vector<float> values(width * height);
    EXPECT_EQ(readDepthValues(*view, 0, 0, nullptr, nullptr, values.data(), width, height, width, true), 0);
    return values;
  }
};

// Byte i is i * 37 + 11 modulo 256, so the first pixel of four bytes is 11, 48, 85, 0. The fourth
// byte stays 0, and the test below expects to read that 0 back as well.
std::vector<uint8_t> testImage(int w, int h, int bytes) {
  std::vector<uint8_t> image(size_t(w) * h * bytes);
  for (size_t i = 0; i < image.size(); ++i) image[i] = bytes == 4 && i % 4 == 3 ? 0 : uint8_t(i * 37 + 11);
  return image;
}

TEST(Pixels, WrittenOnesAreReadBack) {
  Scene scene;
  const Picture before = scene.picture();
  std::vector<uint8_t> image = testImage(10, 10, 4);
  // The stride is in bytes, 40 for ten pixels of four. Nothing paints or presents afterwards, so
  // the call itself has to bring the 100 changed pixels into the window.
  ASSERT_EQ(rd_copyBGRAToHeal(scene.view, 5, 7, 40, 10, 10, image.data(), 1), 0);
  EXPECT_EQ(scene.picture().differences(before), 100u);

  for (const int bytes : {3, 4}) {
    for (const bool topDown : {false, true}) {
      std::vector<uint8_t> read(100 * bytes);
      ASSERT_EQ(readBackPixels(*scene.view, 5, 7, read.data(), 10, 10, bytes, 10 * bytes, topDown, true), 0);
      // The image was written with its top row first. Read bottom up, its row 0 comes back as row
      // 9, from pixel 90 on. With three bytes a pixel, just the first three of each four are
      // compared.
      for (int y = 0; y < 10; ++y)
        for (int x = 0; x < 10; ++x)
          ASSERT_EQ(std::memcmp(&read[((topDown ? y : 9 - y) * 10 + x) * bytes], &image[(y * 10 + x) * 4], bytes), 0);
    }
  }
  // Two bytes a pixel are refused with 12, both in reading and in writing.
  EXPECT_EQ(readBackPixels(*scene.view, 0, 0, image.data(), 1, 1, 2, 2, true, false), 12);
  EXPECT_EQ(writeHealImage(*scene.view, 0, 0, image.data(), 1, 1, 2, 2, false), 12);
}

TEST(Frame, SavedPictureAndDepthComeBack) {
  Scene scene;
  const Picture picture = scene.picture();
  const std::vector<float> depth = scene.depth();
  EXPECT_EQ(presentFrame(*scene.view, 4, 9, 0, 0, width, height), 12);  // nothing saved yet
  // The source comes first, then the target: 8 is the frame, 4 its saved copy and 1 the window.
  // The 9 above is 8 and 1 together.
  ASSERT_EQ(presentFrame(*scene.view, 8, 4, 0, 0, width, height), 0);
  rd_blankArea(scene.view, 9, nullptr, nullptr);
  // If blanking left the depth as it was, the comparison after restoring would prove nothing.
  ASSERT_NE(scene.depth(), depth);
  ASSERT_EQ(presentFrame(*scene.view, 4, 8, 0, 0, width, height), 0);
  // Restoring fills the frame; the window gets the picture with this second step.
  ASSERT_EQ(presentFrame(*scene.view, 8, 1, 0, 0, width, height), 0);
  EXPECT_TRUE(samePicture(scene.picture(), picture));
  EXPECT_EQ(scene.depth(), depth);

  // Ten columns to the right; what falls out is gone.
  scrollPixels(*scene.view, 4, 0, 0, 8, 10, 0, width, height);
  ASSERT_EQ(presentFrame(*scene.view, 8, 1, 0, 0, width, height), 0);
  const Picture moved = scene.picture();
  const std::vector<float> movedDepth = scene.depth();
  for (int y = 0; y < height; ++y)
    for (int x = 10; x < width; ++x) {
      // Column 10 now holds what column 0 had, and column 63 what column 53 had. Columns 0 to 9
      // have no source in the move and are left out of the check.
      ASSERT_EQ(moved.at(x, y), picture.at(x - 10, y));
      ASSERT_EQ(movedDepth[y * width + x], depth[y * width + x - 10]);
    }
}

// Parts go to and fro between the frame and its saved copy, and drawings come in between.
TEST(Frame, SavedPartsComeBack) {
  constexpr int w = 150, h = 100;
  // Colour words and depths of all pixels, top row first. It serves both for what is read from the
  // view and for the model it is compared with; depths must match exactly, since copies may not
  // change them.
  struct Planes {
    std::vector<uint32_t> word = std::vector<uint32_t>(w * h);
    std::vector<float> depth = std::vector<float>(w * h);
    bool operator==(const Planes&) const = default;
  };
  // Plays random copies and drawings on a view and repeats the copies on two models in plain
  // memory, one of the frame and one of its saved copy. The seed fixes the whole course, so a
  // failing one can be played again.
  const auto goToAndFro = [](uint32_t seed) {
    std::mt19937 random(seed);
    const auto number = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    BoundView b(w, h);
    const auto read = [&] {
      Planes p;
      readBackPixels(*b.view, 0, 0, p.word.data(), w, h, 4, 4 * w, true, false);
      readDepthValues(*b.view, 0, 0, nullptr, nullptr, p.depth.data(), w, h, w, true);
      return p;
    };
    b.paint();
    Planes frame = read(), saved = frame;
    // Saves everything, depth included, so that the saved copy really equals its model before the
    // first partial copy.
    rd_copyBuffer(b.view, 8, 4, nullptr, nullptr, 1);
    for (int step = 0; step < 20; ++step) {
      // Each side is at least 8 long, so the square of 7 drawn below fits inside. With x at its
      // highest, 141, right is 149 or 150, so the range given to number is never empty.
      const double x = number(0, w - 9), y = number(0, h - 9), right = number(int(x) + 8, w),
                   bottom = number(int(y) + 8, h);
      const double origin[] = {x, y}, size[] = {right - x, bottom - y};
      const bool depth = number(0, 1), back = number(0, 1);
      // Two steps in three copy a part, the third draws.
      if (number(0, 2)) {
        Planes &from = back ? saved : frame, &to = back ? frame : saved;
        ASSERT_EQ(rd_copyBuffer(b.view, back ? 4 : 8, back ? 8 : 4, origin, size, depth), 0);
        for (int row = int(y); row < int(bottom); ++row)
          for (int i = row * w + int(x); i < row * w + int(right); ++i) {
            to.word[size_t(i)] = from.word[size_t(i)];
            // Without the depth flag the target has to keep its old depth, so the model leaves it
            // alone too.
            if (depth) to.depth[size_t(i)] = from.depth[size_t(i)];
          }
      } else {
        const double square[] = {x, y, 0, x + 7, y, 0, x + 7, y + 7, 0, x, y + 7, 0};
        const auto colour = uint32_t(number(0, 0xFFFFFF));
        b.element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, square, 1); });
        rd_paint(b.view, 9, nullptr, nullptr, back);
        // What a drawing does to the frame is not modelled but read anew. The model of the saved
        // copy stays as it is, so a later copy back shows whether the paint disturbed the saved
        // pixels.
        frame = read();
      }
      ASSERT_TRUE(read() == frame) << step;
      // About half of the steps go on without presenting, so that several changes can gather
      // before the window is compared.
      if (number(0, 1)) continue;
      presentFrame(*b.view, 8, 1, 0, 0, w, h);
      const Picture shown = b.picture();
      // The top byte of a frame word is masked off, because at() gives just the 24 bits of colour.
      for (int i = 0; i < w * h; ++i) ASSERT_EQ(shown.at(i % w, i / w), frame.word[size_t(i)] & 0xFFFFFF) << step;
    }
  };
  forEachSeed(40, goToAndFro, 1);
}

TEST(Frame, TakesTheNewSizeOfItsWindow) {
  Scene scene;
  ASSERT_EQ(presentFrame(*scene.view, 8, 4, 0, 0, width, height), 0);
  // The view gets its new size with rd_assignDC, so the stored size and the window are both set to
  // 128 columns before that call.
  scene.size[0] = 2 * width;
  rdw_place(scene.window, 0, 0, 2 * width, height);
  ASSERT_EQ(rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, scene.corner, scene.size, nullptr), 0);
  const Picture wide = scene.paint();
  EXPECT_EQ(wide.width, 2 * width);
  // Column 127 lies beyond the old 64 columns; white there shows that the background reaches the
  // added part.
  EXPECT_EQ(wide.at(2 * width - 1, height - 1), 0xFFFFFFu);
  EXPECT_EQ(presentFrame(*scene.view, 4, 9, 0, 0, width, height), 12);  // of the old size, gone
}

// A window shows the whole picture, also where it was painted long ago and others drew in the window since.
TEST(Frame, ShowsAllAgainWhereOthersDrew) {
  constexpr int w = 200, h = 150;
  BoundView a(w, h, 0, 0, 1), other(w, h, 0, 1, 0);
  const double square[] = {10, 10, 0, 20, 10, 0, 20, 20, 0, 10, 20, 0};
  a.element(rd_defineMatSymb(0xFF, 0xFF, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, square, 1); });
  const Picture picture = a.paint(), green = other.paint();
  const auto assign = [](BoundView& b, HWND window) {
    rd_assignDC(b.view, rdw_dc(window), b.size, b.corner, b.size, nullptr);
  };
  // Reads the window through its own device context and not through the view, so it also works
  // while a is assigned to the window of the other view.
  const auto sameIn = [&](HWND window) {
    a.paint();
    EXPECT_TRUE(samePicture(pictureOfDC(rdw_dc(window)), picture));
  };
  sameIn(a.window);
  // The window shrinks to half its width and grows back without the view being told, and the next
  // paint must still fill all of it.
  rdw_place(a.window, 0, 0, w / 2, h), rdw_place(a.window, 0, 0, w, h);
  sameIn(a.window);
  assign(other, a.window);
  EXPECT_TRUE(samePicture(other.paint(), green));
  // a has painted nothing since, yet its picture is the other's: picture() reads the window, not
  // the frame of the view.
  EXPECT_TRUE(samePicture(a.picture(), green));
  sameIn(a.window);
  // The drawing of a is unchanged, but this window has never shown it, so a paint that brought
  // over just what changed would not be enough.
  assign(a, other.window);
  sameIn(other.window);
  assign(a, a.window);
  sameIn(a.window);
}

TEST(Frame, MemoryDeviceContextsShowItUpright) {
  Scene scene;
  const Picture picture = scene.picture();
  for (const int bits : {24, 32}) {
    for (const int topDown : {0, 1}) {
      const HDC dc = rdw_memoryDC(width, height, bits, topDown);
      ASSERT_EQ(rd_assignDC(scene.view, dc, scene.size, scene.corner, scene.size, nullptr), 0);
      ASSERT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 0);
      const DCPicture shown = *pictureOf(dc);
      for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
          // A pixel takes bits / 8 bytes, blue first: at 24 bits, pixel 5 begins at byte 15. Since
          // row(y) counts from the top for both row orders, an upside-down picture would fail
          // here.
          const uint8_t* const p = shown.row(y) + x * bits / 8;
          ASSERT_EQ(uint32_t(p[0] | p[1] << 8 | p[2] << 16), picture.at(x, y)) << bits << " " << topDown;
        }
      rdw_releaseDC(dc);
      // The view still has the released context assigned, and painting reports that with 55. The
      // next round assigns a new one before it paints.
      EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 55);
    }
  }
}

TEST(Frame, SharedAlphaIsLayered) {
  Scene scene;
  rd_shareAlpha(scene.view, 1);
  const Picture picture = scene.paint();
  EXPECT_TRUE(lastShown(scene.window).layered);
  EXPECT_EQ(picture.pixels[0], 0xFFFF0000u);                // drawn
  EXPECT_EQ(picture.pixels[width * height - 1] >> 24, 0u);  // background
}

TEST(Frame, SharedAlphaMovesWithThePicture) {
  Scene scene;
  rd_shareAlpha(scene.view, 1);
  const Picture picture = scene.paint();
  ASSERT_EQ(presentFrame(*scene.view, 8, 4, 0, 0, width, height), 0);
  // The same move by ten columns as in SavedPictureAndDepthComeBack, but here whole words are
  // compared, so the alpha in the top byte has to move along with the colour.
  scrollPixels(*scene.view, 4, 0, 0, 8, 10, 0, width, height);
  ASSERT_EQ(presentFrame(*scene.view, 8, 1, 0, 0, width, height), 0);
  const Picture moved = scene.picture();
  for (int y = 0; y < height; ++y)
    for (int x = 10; x < width; ++x) ASSERT_EQ(moved.pixels[y * width + x], picture.pixels[y * width + x - 10]);
}

// Whatever was done to the frame before, a part that is painted again shows the drawing as it was.
TEST(Frame, PartsArePaintedOverAnything) {
  const std::vector<uint32_t> pixels(width * height, 0x123456);
  const std::vector<float> rgb(3 * width * height, 0.3f), alpha(width * height, 0.5f);
  // Each step disturbs the view in one of ten ways and then, about every second time, paints the
  // same rectangle again and compares it with the first drawing. Where the repaint is skipped,
  // disturbances pile up for a later step.
  const auto disturbAndPaint = [&](uint32_t seed) {
    std::mt19937 random(seed);
    const auto number = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    BoundView b(width, height), other(32, 32);
    // Nine squares go down to the right, with x from -19 to 85. The one at -6 crosses the left
    // edge, the one at 59 the right edge, and those at -19, 72 and 85 lie outside the window.
    for (int x = -19, y = 4; y < height; x += 13, y += 5) {
      const double square[] = {x + 0., y + 0., 0, x + 7., y + 0., 0, x + 7., y + 6., 0, x + 0., y + 6., 0};
      b.element(rd_defineMatSymb(0xFF, 0xFF, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, square, 1); });
    }
    const Picture drawing = b.paint();
    for (int step = 0; step < 4; ++step) {
      // The rectangle always lies inside the window and is never empty: with x at 50 the width is
      // 1 to 14, with y at 40 the height is 1 to 8.
      const int x = number(0, 50), y = number(0, 40), w = number(1, width - x), h = number(1, height - y);
      const double place[] = {double(x), double(y)}, size[] = {double(w), double(h)};
      const uint32_t bits = uint32_t(number(0, 15));
      switch (number(0, 9)) {
        case 0:
          rd_copyBGRAToHeal(b.view, x, y, 4 * width, w, h, pixels.data(), bits);
          break;
        case 1:
          // The random bits are spread over the flags 0x1, 0x10 and 0x100, and bit 2 decides
          // whether alpha is passed. With bits at 13 the flags are 0x111 and there is no alpha.
          // The stride counts pixels here, not bytes as in case 0.
          rd_copyfRGBToHeal(b.view, x, y, width, w, h, rgb.data(), bits & 2 ? alpha.data() : nullptr,
                            (bits & 1) | (bits & 4) << 2 | (bits & 8) << 5);
          break;
        case 2:
          rd_shareAlpha(b.view, bits & 1);
          break;
        case 3:
          rd_copyBuffer(b.view, 8, 4, nullptr, nullptr, 1);
          break;
        case 4:
          rd_copyBuffer(b.view, 4, 8, place, size, bits & 1);
          break;
        case 5:
          rd_setLuminanceExposure(b.view, float(bits) / 8);
          break;
        case 6:
          rd_calcLuminanceValues(b.view);
          break;
        case 7:
          rd_blankArea(b.view, 9, place, size);
          break;
        case 8:
          other.paint();
          break;
        case 9:
          rd_paint(b.view, 2 | bits, place, size, 1);
          break;
      }
      if (number(0, 1)) continue;
      ASSERT_EQ(rd_paint(b.view, 9, place, size, 1), 0);
      const Picture now = b.picture();
      // Just the repainted rectangle is compared; the rest may still show what the disturbances
      // left.
      for (int py = y; py < y + h; ++py)
        for (int px = x; px < x + w; ++px)
          ASSERT_EQ(now.at(px, py), drawing.at(px, py)) << "step " << step << ": " << px << " " << py;
    }
  };
  forEachSeed(300, disturbAndPaint, 1);
}

// A float image is mapped to the window; the next paint shows the drawing again in its own colours.
TEST(Frame, HostImageIsShownOnce) {
  Scene scene;
  const Picture drawing = scene.picture();
  std::vector<float> rgb(3 * width * height, 0.18f);
  ASSERT_EQ(rd_copyfRGBToHeal(scene.view, 0, 0, width, width, height, rgb.data(), nullptr, 0x111), 0);
  float average = 0, white = 0;
  EXPECT_EQ(rd_getLuminanceValues(scene.view, &average, &white), 1);
  EXPECT_NEAR(average, 0.18, 1e-3);
  // An even image must give one colour in all 3072 pixels, and the next check rules out that it is
  // black.
  EXPECT_EQ(scene.picture().count(scene.picture().at(0, 0)), size_t(width * height));
  EXPECT_NE(scene.picture().at(0, 0), 0u);

  // The exposure is changed before the paint to show that it has no hold on the colours of the
  // drawing.
  rd_setLuminanceExposure(scene.view, 1);
  EXPECT_TRUE(samePicture(scene.paint(), drawing));
}

// Reads and writes stay inside the frame and the caller's memory, wherever the rectangle lies.
TEST(Pixels, RectanglesBeyondTheFrame) {
  Scene scene;
  RDView& view = *scene.view;
  rd_setLuminanceValues(&view, 0.2f, 1);
  // A saved copy has to exist, or the calls below that take 4 as their source would be refused
  // before they reach any pixels.
  ASSERT_EQ(presentFrame(view, 8, 4, 0, 0, width, height), 0);
  constexpr int places[] = {INT_MIN, -width - 3, -3, 0, 5, width - 1, width, INT_MAX};
  constexpr int sizes[] = {INT_MIN, -1, 0, 1, 2 * width, INT_MAX};
  // As much as a reader may touch for a rectangle that begins up to a frame's size before the frame.
  constexpr int stride = 3 * width;
  // Seen from the leftmost start used with this memory, -67, the last frame column 63 is at offset
  // 130, within the stride of 192.
  std::vector<uint8_t> bytes(4 * stride * 3 * height);
  std::vector<float> floats(3 * stride * 3 * height);
  for (const int p : places) {
    for (const int n : sizes) {
      // Results are not compared in these loops. A mistake shows as a crash or in a memory
      // checker, with extreme places and sizes whose sums would overflow an int.
      presentFrame(view, 8, 1, p, 0, n, n), presentFrame(view, 8, 4, 0, p, n, n), presentFrame(view, 4, 8, p, p, n, n);
      scrollPixels(view, 4, p, 3, 8, 0, p, n, n), scrollPixels(view, 8, 3, p, 0, p, p, n, n);
      // This skips INT_MIN alone; -67 itself still goes through.
      if (p < -width - 3) continue;  // no caller has that much memory
      for (const bool topDown : {false, true}) {
        readBackPixels(view, p, p / 2, bytes.data(), n, n, 4, 4 * stride, topDown, true);
        readDepthValues(view, p, p / 2, nullptr, nullptr, floats.data(), n, n, stride, topDown);
      }
      writeHealImage(view, p, p / 2, bytes.data(), n, n, 4, 4 * stride, false);
      bindSoftwareTarget(view, p, p / 2, floats.data(), floats.data(), n, n, stride, n & 1);
    }
  }
  // A read from left of the frame leaves the columns before it alone.
  scene.paint();
  // Pixels 0 to 2 lie left of the frame and keep their 77. Pixel 3 is column 0 of the frame, where
  // the triangle painted just before gives 255 in the red byte, the third of the four.
  std::vector<uint8_t> row(4 * 8, 77);
  ASSERT_EQ(readBackPixels(view, -3, 0, row.data(), 8, 1, 4, 32, true, true), 0);
  EXPECT_EQ(row[4 * 2], 77);
  EXPECT_EQ(row[4 * 3 + 2], 255);
}

}  // namespace
