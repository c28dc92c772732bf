#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "tests/view/scene.h"
#include "view/view.h"

namespace {

// 64 x 48 pixels, of which the view has those from (10, 8) on, 40 x 30.
struct Inset : Scene {
  Inset() {
    const double origin[] = {10, 8}, extent[] = {40, 30};
    const float paper[] = {1, 1, 1};
    rd_assignDC(view, rdw_dc(window), size, origin, extent, paper);
    square(red, 0, 0, 10);  // at the viewport's corner
    paint();
  }
};

TEST(Readback, ReadsRowsInTheAskedForm) {
  Inset scene;
  RDView* const view = scene.view;
  uint8_t pixels[4 * 12 * 12];
  // An area that starts left of the viewport starts at its edge.
  std::fill_n(pixels, sizeof pixels, uint8_t(9));
  ASSERT_EQ(rd_readPixels(view, 8, 0, 0, 1, 48, 12, 12, 1, pixels), 0);
  const auto colour = [&](int column, int row, int bytes, int pitch) {
    const uint8_t* p = pixels + row * pitch + column * bytes;
    return uint32_t(p[2]) << 16 | uint32_t(p[1]) << 8 | p[0];
  };
  EXPECT_EQ(colour(1, 1, 4, 48), seenRed);
  EXPECT_EQ(colour(11, 1, 4, 48), seenWhite);
  EXPECT_EQ(colour(1, 11, 4, 48), seenWhite);
  ASSERT_EQ(rd_readPixels(view, 1, 0, 0, 0, 36, 12, 12, 3, pixels), 0);
  EXPECT_EQ(colour(1, 0, 3, 36), seenWhite) << "the bottom row first";
  EXPECT_EQ(colour(1, 11, 3, 36), seenRed);
  ASSERT_EQ(rd_readHealBGR(view, 37, 12, pixels), 0);  // 12 pixels a row and a byte
  EXPECT_EQ(colour(1, 11, 3, 37), seenRed);
  ASSERT_EQ(rd_copyHealToBGRA(view, 10, 8, 48, 12, 12, pixels), 0);
  EXPECT_EQ(colour(1, 1, 4, 48), seenRed);

  uint8_t bands[4][4] = {};
  ASSERT_EQ(rd_copyImage32ToBands(view, 12, 10, 1, 2, 1, 2, 2, bands[0], bands[1], bands[2], bands[3]), 0);
  EXPECT_EQ(bands[0][3], 255);
  EXPECT_EQ(bands[1][3], 0);
  EXPECT_EQ(rd_copyImageToBands(view, 12, 10, 1, 2, 1, 2, 2, nullptr, bands[1], nullptr), 0);

  float depth[4] = {9, 9, 9, 9}, margins[2];
  ASSERT_EQ(rd_readDepth(view, 12, 10, 1, 2, 2, 2, depth, &margins[0], &margins[1]), 0);
  EXPECT_FLOAT_EQ(margins[0] + margins[1], 1);
  EXPECT_NE(depth[0], 9);
}

// As after each step of a solid that is dragged.
// Laid over a page, a picture with alpha shows what the view would show there.
TEST(Readback, AlphaIsWhatHidesThePage) {
  uint8_t texels[4 * 8 * 8];
  for (int i = 0; i < 64; ++i) std::fill_n(texels + 4 * i, 3, uint8_t(200)), texels[4 * i + 3] = i % 8 < 4 ? 255 : 0;
  constexpr uint32_t cutOut = 1;
  rd_defineTexture(cutOut, "", 8, 8, 1, 6, texels);
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 0.8, 0.2, 20, 0, 0, 0, 0, nullptr, cutOut);
  rd_setRenderTexture(1, cutOut, 0, 0, 0, 0);
  constexpr uint32_t grey = 0x808080, pane = 0x99808080, clearPane = 0xF0FFFFFF;
  const std::pair<const char*, std::function<void(Scene&)>> drawings[] = {
      {"panes",
       [](Scene& s) { s.square(pane, 5, 5, 20), s.square(pane, 15, 15, 20, 1), s.square(clearPane, 9, 9, 40, 2); }},
      {"a pane in wireframe", [](Scene& s) { rd_viewWireframe(s.view, 0, 0), s.square(pane, 5, 5, 30); }},
      {"a cut-out",
       [](Scene& s) {
         RDElement* const e = s.makeSquare(grey, 5, 5, 30);
         rd_setElemMatSymb(e, rd_defineFullMatSymb(0, grey, 1, 0, 0, 0, 0, 0, 0, 1));
         rd_assignElementToView(s.view, e, 0);
       }},
      {"a line before an area",
       [](Scene& s) {
         const double ends[] = {3, 4, -2, 50, 37, -2};
         s.element(rd_defineMatSymb(grey, grey, 5, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
         s.square(grey, 10, 10, 25);
       }},
      {"the ground of a viewlet, also where a blank area hides something",
       [](Scene& s) {
         RDView* const viewlet = rd_createView();
         const double middle[] = {32, 24, 0};
         const float ground[] = {0.5f, 0.5f, 0};
         look(viewlet, 0), rd_viewWireframe(viewlet, 0, 2);
         ASSERT_EQ(rd_attachViewlet(s.view, viewlet, middle, 40, 30, nullptr, ground), 0);
         RDElement* const blank = s.makeSquare(grey, 20, 20, 10, 1);
         rd_setElemMatSymb(blank, rd_defineBlankMatSymb(grey));
         rd_assignElementToView(viewlet, s.makeSquare(grey, 10, 10, 15), 0);
         rd_assignElementToView(viewlet, blank, 0);
       }},
  };
  for (const auto& [name, draw] : drawings) {
    constexpr int pixels = 64 * 48;
    std::vector<uint8_t> seen[2];
    for (const float page : {0.0f, 0.8f}) {
      Scene scene(64, 48, page, page, page);
      const float white[] = {1, 1, 1};
      rd_viewPhong(scene.view, 0, 0), rd_addAmbientLight(scene.view, white);
      draw(scene);
      rd_shareAlpha(scene.view, 1);
      rd_paintFrame(scene.view, 9, nullptr, nullptr);
      std::vector<uint8_t>& to = seen[page > 0];
      to.resize(4 * pixels);
      ASSERT_EQ(rd_copyImage32ToBands(scene.view, 0, 0, 1, 4 * 64, 4, 64, 48, &to[0], &to[1], &to[2], &to[3]), 0);
    }
    int painted = 0;
    for (size_t i = 0; i < 4 * pixels; i += 4) {
      const int alpha = seen[0][i + 3];
      painted += alpha > 0;
      ASSERT_NEAR(seen[0][i] + 0.8 * (255 - alpha), seen[1][i], 2)
          << name << ", pixel " << i / 4 << ", alpha " << alpha;
    }
    EXPECT_GT(painted, 400) << name;
  }
}

TEST(Readback, LinesWithAlphaLookRightOnWhitePages) {
  const std::pair<uint32_t, int> colours[] = {{0, 1}, {0xFFFFFF, 1}, {0x808080, 25}, {0x0000FF, 30}};
  for (const auto& [colour, most] : colours) {
    const double bent[] = {3, 4, 0, 60, 30, 0, 20, 44, 0};
    const auto draw = [&](Scene& s) {
      for (const uint32_t width : {1, 3})
        s.element(rd_defineMatSymb(colour, colour, width, 0), [&](RDElement* e) { rd_addLineStrip(e, 3, bent); });
    };
    Scene own(64, 48, 0, 0, 0), white(64, 48, 1, 1, 1);
    rd_shareAlpha(own.view, 1);
    draw(own), draw(white);
    rd_paintFrame(own.view, 9, nullptr, nullptr);
    const Picture onWhite = white.paint();
    uint8_t seen[64 * 48][4];
    ASSERT_EQ(rd_copyImage32ToBands(own.view, 0, 0, 1, 4 * 64, 4, 64, 48, *seen, *seen + 1, *seen + 2, *seen + 3), 0);
    int soft = 0;
    for (int i = 0; i < 64 * 48; ++i)
      for (int k = 0; k < 3; ++k) {
        const int alpha = seen[i][3], page = int(onWhite.pixels[size_t(i)] >> (16 - 8 * k) & 255);
        soft += alpha > 0 && alpha < 255;
        ASSERT_NEAR(seen[i][k] + 255 - alpha, page, most) << std::hex << colour << std::dec << ", pixel " << i;
      }
    EXPECT_GT(soft, 100);
  }
}

TEST(Readback, TheSavedPictureBringsItsDepthsBack) {
  Scene scene;
  scene.square(red, 4, 4, 40);
  scene.paint();
  const auto depth = [&] {
    float z = -9;
    EXPECT_EQ(rd_readDepth(scene.view, 20, 20, 1, 1, 1, 1, &z, nullptr, nullptr), 0);
    return z;
  };
  const float before = depth();
  ASSERT_EQ(rd_copyBuffer(scene.view, 8, 4, nullptr, nullptr, 1), 0);
  rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0);
  rdi_overlay(scene.view);
  rdi_clearZ(scene.view);
  rdi_endPaint(scene.view);
  EXPECT_NE(depth(), before);
  ASSERT_EQ(rd_copyBuffer(scene.view, 4, 8, nullptr, nullptr, 1), 0);
  EXPECT_EQ(depth(), before);
}

// Also where the host has saved only a part of it.
TEST(Readback, TheFirstSavedPictureIsWhole) {
  Scene scene;
  scene.square(red, 4, 4, 40);
  const Picture before = scene.paint();
  const double origin[] = {10, 10}, size[] = {20, 20};
  ASSERT_EQ(rd_copyBuffer(scene.view, 8, 4, origin, size, 1), 0);
  ASSERT_EQ(rd_copyBuffer(scene.view, 4, 8, nullptr, nullptr, 1), 0);
  rd_refresh(scene.view, 8, 1, nullptr, nullptr);
  EXPECT_EQ(scene.picture().differences(before), 0u);
}

TEST(Readback, RefusesWhatItCannotRead) {
  Inset scene;
  uint8_t pixel[4];
  EXPECT_EQ(rd_readPixels(scene.view, 8, 0, 0, 1, 4, 1, 1, 2, pixel), 12);
  EXPECT_EQ(rd_readPixels(scene.view, 2, 0, 0, 1, 4, 1, 1, 1, pixel), 12);
  RDView* const unbound = rd_createView();
  EXPECT_EQ(rd_readPixels(unbound, 8, 0, 0, 1, 4, 1, 1, 1, pixel), 14);
  EXPECT_EQ(rd_copyHealToBGRA(unbound, 0, 0, 4, 1, 1, pixel), 12);
  EXPECT_EQ(rd_copyBuffer(unbound, 8, 4, nullptr, nullptr, 0), 14);
  rd_deleteView(unbound);
}

TEST(Readback, SavesAndRestoresTheFrame) {
  Inset scene;
  const Picture before = scene.picture();
  ASSERT_EQ(rd_copyBuffer(scene.view, 8, 4, nullptr, nullptr, 1), 0);
  const uint32_t patch[] = {0x00FF00, 0x00FF00};
  ASSERT_EQ(rd_copyBGRAToHeal(scene.view, 12, 10, 8, 2, 1, patch, 0), 0);
  EXPECT_TRUE(samePicture(scene.picture(), before)) << "written, not shown";
  ASSERT_EQ(rd_refresh(scene.view, 8, 1, nullptr, nullptr), 0);
  EXPECT_EQ(scene.at(13, 10), seenGreen);
  EXPECT_EQ(scene.picture().differences(before), 2u);
  ASSERT_EQ(rd_copyBuffer(scene.view, 4, 8, nullptr, nullptr, 1), 0);
  ASSERT_EQ(rd_refresh(scene.view, 8, 1, nullptr, nullptr), 0);
  EXPECT_TRUE(samePicture(scene.picture(), before));
  EXPECT_EQ(rd_isHealCurrent(scene.view), 1);
}

TEST(Readback, CutsWhatIsWrittenBesideTheView) {
  Inset scene;
  uint32_t image[4 * 12];
  for (uint32_t i = 0; i < 48; ++i) image[i] = i % 12 + 1;  // blue is the column, from 1
  ASSERT_EQ(rd_copyBGRAToHeal(scene.view, 5, 7, 48, 12, 4, image, 1), 0);
  EXPECT_EQ(scene.at(10, 9), 6u);
  EXPECT_EQ(scene.at(10, 11), seenRed) << "the image ends above";
  const Picture before = scene.picture();
  for (const int32_t far : {INT32_MIN, INT32_MAX}) rd_copyBGRAToHeal(scene.view, far, far, 48, 12, 4, image, 1);
  EXPECT_TRUE(samePicture(scene.picture(), before));
}

TEST(Readback, LeavesThePictureAroundAPartOfAnotherForm) {
  const float sky[] = {0.2f, 0.4f, 0.6f};
  const std::vector<float> grey(64 * 48 * 3, 0.18f);
  const double half[] = {32, 48}, right[] = {32, 0};
  const auto near = [](uint32_t a, uint32_t b) {
    for (int shift = 0; shift < 24; shift += 8)
      if (std::abs(int(a >> shift & 255) - int(b >> shift & 255)) > 64) return false;
    return true;
  };
  for (const bool restored : {false, true}) {
    Scene scene;
    rd_defineBGColor(scene.view, sky);
    scene.paint();
    const uint32_t before = scene.at(5, 5);
    if (restored) {  // a part of the saved picture over a float image
      rd_copyBuffer(scene.view, 8, 4, nullptr, nullptr, 1);
      rd_copyfRGBToHeal(scene.view, 0, 0, 64, 64, 48, grey.data(), nullptr, 0x111);
      const uint32_t image = scene.at(5, 5);
      rd_copyBuffer(scene.view, 4, 8, right, half, 1);
      rd_refresh(scene.view, 8, 1, nullptr, nullptr);
      EXPECT_TRUE(near(scene.at(5, 5), image));
      EXPECT_TRUE(near(scene.at(50, 5), before));
    } else {
      rd_copyfRGBToHeal(scene.view, 32, 0, 32, 32, 48, grey.data(), nullptr, 0x110);
      EXPECT_TRUE(near(scene.at(5, 5), before));
      EXPECT_FALSE(near(scene.at(50, 5), before));
    }
  }
}

TEST(Readback, MapsFloatImages) {
  Inset scene;
  const float beside[3] = {1, 1, 1};
  EXPECT_EQ(rd_copyfRGBToHeal(scene.view, 1000, 8, 1, 1, 1, beside, nullptr, 0x110), 0);
  EXPECT_EQ(scene.at(12, 10), seenRed);
  EXPECT_EQ(rd_calcLuminanceValues(scene.view), 12);
  std::vector<float> image(40 * 30 * 3, 0.2f);
  image[0] = image[1] = image[2] = 2;
  ASSERT_EQ(rd_copyfRGBToHeal(scene.view, 10, 8, 40, 40, 30, image.data(), nullptr, 0x111), 0);
  float logAverage, white;
  EXPECT_EQ(rd_getLuminanceValues(scene.view, &logAverage, &white), 1);
  EXPECT_NEAR(white, 2, 1e-4);
  const uint32_t middle = scene.at(30, 20);
  EXPECT_GT(middle & 0xFF, 5u);
  rd_setLuminanceExposure(scene.view, 3);
  ASSERT_EQ(rd_refresh(scene.view, 8, 1, nullptr, nullptr), 0);
  EXPECT_GT(scene.at(30, 20) & 0xFF, middle & 0xFF) << "a new exposure needs no paint";
  scene.paint();
  EXPECT_EQ(scene.at(12, 10), seenRed);
}

TEST(Readback, MeasuresLightWhereTheViewLies) {
  const std::vector<float> light(3 * 32 * 48, 0.5f);
  const float paper[] = {1, 1, 1}, two[] = {2, 2, 2};
  float measured[2][2], white;  // written and painted, in the left and in the right half of a window
  for (const bool right : {false, true}) {
    Scene scene;
    const double corner[] = {right * 32.0, 0}, half[] = {32, 48};
    rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corner, half, paper);
    rd_viewSmooth(scene.view, 0, 0);
    rd_addAmbientLight(scene.view, two);
    RDElement* const floor = scene.square(0xC0C0C0, -100, -100, 300);
    scene.paint();
    rd_copyfRGBToHeal(scene.view, int(corner[0]), 0, 32, 32, 48, light.data(), nullptr, 0x11);
    rd_getLuminanceValues(scene.view, &measured[0][right], &white);
    rdi_beginPaintMetered(scene.view);
    rdi_displayElement(scene.view, floor);
    EXPECT_EQ(rdi_endPaint(scene.view), 0);
    rd_getLuminanceValues(scene.view, &measured[1][right], &white);
  }
  for (const auto& [left, right] : measured) EXPECT_FLOAT_EQ(left, right);
  EXPECT_FLOAT_EQ(measured[0][0], 0.5f);
}

// Whether it was saved and put back, came before the first paint, or the view goes to a page.
TEST(Readback, WrittenLightIsGoneWithTheNextWholePaint) {
  const std::vector<float> light(3 * 64 * 48, 0.2f);
  const float paper[] = {1, 1, 1};
  const auto scenes = [&](auto write) {
    Scene scene;
    rd_viewSmooth(scene.view, 0, 0);
    scene.square(0x40A0E0, 10, 10, 20);
    write(scene);
    return scene.paint();
  };
  const Picture plain = scenes([](Scene&) {});
  const auto put = [&](Scene& scene, uint32_t flags) {
    rd_copyfRGBToHeal(scene.view, 0, 0, 64, 64, 48, light.data(), nullptr, flags);
  };
  EXPECT_TRUE(samePicture(scenes([&](Scene& scene) { put(scene, 0x110); }), plain));
  EXPECT_TRUE(samePicture(scenes([&](Scene& scene) {
                            scene.paint(), put(scene, 0x111);
                            rd_copyBuffer(scene.view, 8, 4, nullptr, nullptr, 1);
                            rd_copyBuffer(scene.view, 4, 8, nullptr, nullptr, 1);
                          }),
                          plain));
  Picture pages[2];
  for (const bool written : {false, true})
    scenes([&](Scene& scene) {
      scene.paint();
      if (written) put(scene, 0x111);
      const HDC page = rdw_memoryDC(64, 48, 32, 1);
      rd_assignPlotDC(scene.view, page, 64, 48, 64, 48, 1, paper);
      EXPECT_EQ(rd_plotTile(scene.view, 0, nullptr, nullptr), 0);
      pages[written] = pictureOfDC(page);
    });
  EXPECT_TRUE(samePicture(pages[1], pages[0]));
}

TEST(Readback, KeepsTheToneTerms) {
  Scene scene;
  float a, b;
  EXPECT_EQ(rd_getLuminanceValues(scene.view, &a, &b), 0);
  EXPECT_FLOAT_EQ(a, 0.18f);
  EXPECT_FLOAT_EQ(b, 1);
  EXPECT_EQ(rd_setLuminanceValues(scene.view, 0.5f, 2), 1);
  EXPECT_EQ(rd_getLuminanceValues(scene.view, &a, &b), 1);
  EXPECT_EQ(b, 2);
  EXPECT_EQ(rd_setLuminanceValues(scene.view, 0.5f, 0), 0);
  const float& key = scene.view->renderState.tone.key;
  rd_setLuminanceExposure(scene.view, 4);
  EXPECT_FLOAT_EQ(key, 2.88f);
  for (const float ignored : {4.5f, -4.1f, NAN}) rd_setLuminanceExposure(scene.view, ignored);
  EXPECT_FLOAT_EQ(key, 2.88f);
}

TEST(Readback, CountsUntestedBoxesAsVisible) {
  Scene scene;
  uint32_t results[3] = {};
  EXPECT_EQ(rdi_checkOcclusion(scene.view, 3, nullptr, results), 0u);
  EXPECT_EQ(results[2], 0xFFFFFFFFu);
}

// Edges wait for all faces, and would go into a picture that is not there any more.
TEST(Readback, AFloatImageComesWhileEdgesWait) {
  Scene scene;
  rd_viewRasterHLine(scene.view, 0, 0);
  const std::vector<float> image(3 * 64 * 48, 0.5f);
  const double low[] = {10, 10, 0}, high[] = {50, 40, 0}, right[] = {1, 0, 0}, up[] = {0, 1, 0};
  const double range[] = {0, 0, -20, 64, 48, 20};
  rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1);
  rdi_displayCone(scene.view, range, right, up, low, high, 8, 4, 1);
  EXPECT_EQ(rd_copyfRGBToHeal(scene.view, 0, 0, 64, 64, 48, image.data(), nullptr, 0x111), 0);
  rdi_endPaint(scene.view);
  scene.paint();
}

}  // namespace
