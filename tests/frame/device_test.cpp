// Windows that a graphics device paints.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <fstream>
#include <functional>
#include <sstream>

#include "draw/view_record.h"
#include "frame/graphics_context.h"
#include "platform/os.h"
#include "tests/display/definition.h"
#include "tests/support/device_window.h"

namespace {

using gpu::Loss;

class Device : public DeviceWindow, public testing::WithParamInterface<int> {
 protected:
  void SetUp() override {
    setenv("RD_TDRFILE", report.c_str(), 1);
    setenv("RD_D3DVERSION", std::to_string(kind).c_str(), 1);
    DeviceWindow::SetUp();
    if (!bound) return;
    rectangle(*bound, 0x0000FF, 10, 10, 40, 30), rectangle(*bound, 0x00FF00, 30, 20, 50, 35);
  }
  void TearDown() override {
    std::remove(report.c_str());
    DeviceWindow::TearDown();
  }
  std::string reported() const {
    std::stringstream text;
    text << std::ifstream(report).rdbuf();
    return text.str();
  }

  const int kind = GetParam();
  const std::string report = testing::TempDir() + "tdr" + std::to_string(getpid());
};

TEST_P(Device, PaintsTheWindow) {
  EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 1), 0);
  const Picture picture = bound->picture();
  EXPECT_EQ(picture.at(15, 15), 0xFF0000u);
  EXPECT_EQ(picture.at(60, 40), 0x00FF00u);
  EXPECT_EQ(picture.at(90, 5), 0xFFFFFFu);
  EXPECT_EQ(rd_isContextAccelerated(bound->view), kind);
  EXPECT_EQ(rd_isContextAccelerated(nullptr), kind);
  const gpu::Adapter adapter = gpu::adapters(true).front();
  const std::string level = adapter.featureLevel == 110 ? "11.0" : "11.1";
  EXPECT_EQ(rd_getContextStr(bound->view), kind == 11
                                               ? "0: Direct3D11 (HAL g4, featureLevel " + level + " - SM5)"
                                               : "0: Direct3D9 (HAL g3, vs3.0 +3, ps3.0 +3) RGBA=24+8, Z=32, St=8");
  EXPECT_EQ(rd_getDirectXVersion(), !adapter.runtime.empty() ? adapter.runtime : kind == 11 ? "11.0" : "9");
  const RDSysInfo& info = *rd_getSysInfo(sizeof(RDSysInfo));
  EXPECT_EQ(info.rasterizer, kind == 11 ? adapter.featureLevel : 9);
  EXPECT_EQ(info.rasterizerState, kind == 11 ? 0 : 3);
  EXPECT_EQ(info.speedWidth != 0 && info.pixDrawSpeed > 0, kind == 11);
  EXPECT_EQ(info.adapters[0].rasterizerBits, 7u);
  EXPECT_EQ(info.adapters[0].featureLevel, adapter.featureLevel);
}

TEST(DeviceText, TellsOfMissingShaders) {
  setenv("RD_SWDEVICE", "1", 1), setenv("RD_D3DVERSION", "9", 1), setenv("RD_NOSHADER", "1", 1);
  BoundView bound;
  if (!rd_isContextAccelerated(bound.view)) GTEST_SKIP() << "no driver is installed";
  EXPECT_STREQ(rd_getContextStr(bound.view), "0: Direct3D9 (HAL g3, vs3.0 +3, ps3.0 -3) RGBA=24+8, Z=32, St=8");
}

// The values are those of Kelvor, for a sun lights corners and pixels alike.
TEST_P(Device, MeasuresLight) {
  RDView* const view = bound->view;
  const float dim[] = {0.25f, 0.25f, 0.25f}, bright[] = {5, 4, 3};
  const double down[] = {0.2, 0.1, 1};  // the view is y down
  rd_viewSmooth(view, 0, 0);
  rd_addAmbientLight(view, dim), rd_addSolarLight(view, bright, down);
  const auto pane = [&](uint32_t colour, double side, double z) {
    const double corners[] = {0, 0, z, side, 0, z, side, side, z, 0, side, z};
    RDElement* const e = rd_beginElement(bound->cache, bound->nextId++, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(colour, colour, 0, 0));
    rd_addShape(e, 4, corners, 1), rd_endElement(e);
    return e;
  };
  RDElement *const floor = pane(0x303030, 96, 0), *const glass = pane(0x80FFFFFF, 32, -5);
  EXPECT_EQ(rd_paint(view, 9, nullptr, nullptr, 1), 0);
  const Picture before = bound->picture();
  rdi_beginPaintMetered(view);
  rdi_displayElement(view, floor), rdi_displayElement(view, glass);
  rdi_showTransparent(view);
  EXPECT_EQ(rdi_endPaint(view), 0);
  float average = 0, white = 0;
  rd_getLuminanceValues(view, &average, &white);
  EXPECT_GT(average, 1.87f);
  EXPECT_LT(average, 2.2f);
  EXPECT_NEAR(white, 3.2845f, 0.01f);  // of the glass
  EXPECT_EQ(rd_isContextAccelerated(view), kind);
  EXPECT_TRUE(samePicture(bound->picture(), before));
}

// Where a page ends within the frame of its last tile, the face that hides a line ends there as well.
TEST_P(Device, HiddenLinesBelowAPageShowInNoTile) {
  BoundView own(96, 64);
  const double eye[] = {0, 0, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0}, line[] = {-40, -33, -5, 40, -33, -5};
  rd_defineCamera(own.view, eye, ahead, up, -48, 48, -32, 32, 10, 200, 100, 0);
  rd_viewSmooth(own.view, 0, 1);
  own.element(rd_defineMatSymb(0, 0, 8, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  rectangle(own, 0xC0C0C0, -60, -50, 120, 100);
  const float paper[] = {1, 1, 1};
  const double corner[] = {0, 0}, size[] = {96, 40};
  const HDC page = rdw_memoryDC(96, 64, 32, 1);
  rd_assignPlotDC(own.view, page, 96, 64, 96, 64, 1, paper);
  EXPECT_EQ(rd_plotTile(own.view, 0, corner, size), 0);
  EXPECT_LT(pictureOfDC(page).count(0), 96 * 24 + 30u);  // of 240, above what the tile leaves as it was
}

// Devices take pixels in pairs, and those of a page are other ones than those of its tiles.
TEST_P(Device, TexturesInPerspectiveLookTheSameInATile) {
  BoundView own(96, 64);
  const double eye[] = {0, -62, 30}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1}, uv[] = {0.03, 0, 0, 0, 0.03, 0};
  std::vector<uint8_t> stripes;
  for (int i = 0; i < 3 * 32 * 32; ++i) stripes.push_back(i / 12 % 2 ? 255 : 0);
  rd_defineTexture(1, "stripes", 32, 32, 0, 2, stripes.data()), rd_setFillTexture(1, 1, uv);
  rd_defineCamera(own.view, eye, ahead, up, -48, 48, -32, 32, 60, 400, 60, 1);
  rd_viewWireframe(own.view, 0, 4 | 8 | 16);
  const double ground[] = {-90, 0, 0, 90, 0, 0, 90, 200, 0, -90, 200, 0};
  own.element(rd_defineMatSymbExt(0, 0, 1, 0, 0, 0, 0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, ground, 1); });
  const float paper[] = {1, 1, 1};
  const HDC page = rdw_memoryDC(96, 64, 32, 1);
  rd_assignPlotDC(own.view, page, 96, 64, 96, 64, 1, paper);
  const auto plot = [&](double left, double top) {
    const double corner[] = {left, 0}, size[] = {96 - left, 64 - top};
    EXPECT_EQ(rd_plotTile(own.view, 0, corner, size), 0);
    return pictureOfDC(page);
  };
  constexpr int left = 32, top = 32, width = 96 - left, height = 64 - top;
  const Picture whole = plot(0, 0), tile = plot(left, top);
  const auto blue = [](uint32_t colour) { return int(colour & 255); };
  int unlike = 0;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) unlike += std::abs(blue(whole.at(left + x, top + y)) - blue(tile.at(x, y))) > 1;
  EXPECT_EQ(unlike, 0);
}

TEST_P(Device, UpdatesAreKnownByTheirKind) {
  if (kind == 9) GTEST_SKIP() << "keeps no records";
  const auto last = [&] {
    return graphicsContext()->device()->glibs.of(*bound->view->windowContext)->updates().front().type;
  };
  const double corner[] = {5, 5}, size[] = {20, 20};
  rd_paint(bound->view, 9, nullptr, nullptr, 1);
  EXPECT_EQ(last(), UpdateRecord::Normal);
  rd_paint(bound->view, 3, nullptr, nullptr, 1);
  EXPECT_EQ(last(), UpdateRecord::Dynamic);
  rd_paint(bound->view, 9, corner, size, 1);
  EXPECT_EQ(last(), UpdateRecord::Partial);
  rd_viewPhong(bound->view, 0, 0);
  rd_paint(bound->view, 9, nullptr, nullptr, 1);
  EXPECT_EQ(last(), UpdateRecord::Shadow);
  rd_viewSmooth(bound->view, 0, 0);
  uint32_t pixel;
  const float paper[] = {1, 1, 1};
  const HDC page = rdw_memoryDC(96, 64, 24, 1);
  rd_assignPlotDC(bound->view, page, 96, 64, 96, 64, 1, paper);
  rd_plotTile(bound->view, 0, nullptr, nullptr);
  EXPECT_EQ(last(), UpdateRecord::Tiled);
  rd_assignPlot(bound->view, 96, 64, 48, 32, 0, 0, 1, 0, 1, 96, 64, paper);
  rd_plotTile(bound->view, 0, nullptr, nullptr);
  rd_copyHealToBGRA(bound->view, 0, 0, 4, 1, 1, &pixel);
  EXPECT_EQ(last(), UpdateRecord::TiledBufCopy);
}

TEST_P(Device, WhatIsWrittenIsRead) {
  bound->paint();
  const Picture before = bound->picture();
  const std::vector<uint32_t> dirt(100, 0x123456);
  ASSERT_EQ(rd_copyBGRAToHeal(bound->view, 20, 15, 40, 10, 10, dirt.data(), 1), 0);
  EXPECT_EQ(bound->picture().differences(before), 100u);
  uint32_t pixels[12 * 12];
  ASSERT_EQ(rd_readPixels(bound->view, 8, 19, 14, 1, 48, 12, 12, 1, pixels), 0);
  for (int y = 0; y < 12; ++y)
    for (int x = 0; x < 12; ++x) {
      const bool inside = x > 0 && y > 0 && x < 11 && y < 11;
      EXPECT_EQ(pixels[12 * y + x] & 0xFFFFFF, inside ? 0x123456 : before.at(19 + x, 14 + y)) << x << " " << y;
    }
  // A frame that goes on keeps it.
  rectangle(*bound, 0x00FFFF, 80, 0, 10, 10);
  ASSERT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 0), 0);
  EXPECT_EQ(bound->picture().at(25, 20), 0x123456u);
  EXPECT_EQ(bound->picture().at(85, 5), 0xFFFF00u);
  float depth = 0;
  EXPECT_EQ(rd_readDepth(bound->view, 0, 0, 1, 1, 1, 1, &depth, nullptr, nullptr), 12);
}

// Light that a host writes takes the window from the device, in the middle of a paint that draws in a clip.
TEST_P(Device, APaintThatLeavesItLeavesNoMarks) {
  const Picture before = bound->paint();
  const double unturned[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, square[] = {0, 0, 0, 9, 0, 0, 9, 9, 0};
  RDElement* const shape = rd_beginElement(bound->cache, 90, 0);
  rd_addShape(shape, 3, square, 1);
  rd_endElement(shape);
  ASSERT_EQ(rdi_beginPaint(bound->view, 9, nullptr, nullptr, 1), 0);
  rdi_pushTransClipFill(bound->view, 0, unturned, 0, shape);
  rdi_displayElement(bound->view, shape);
  const std::vector<float> light(3 * 100, 0.5f);
  ASSERT_EQ(rd_copyfRGBToHeal(bound->view, 0, 0, 10, 10, 10, light.data(), nullptr, 0), 0);
  rdi_endPaint(bound->view);
  rd_popAll(bound->view);
  EXPECT_TRUE(samePicture(bound->paint(), before));
  EXPECT_EQ(rd_isContextAccelerated(bound->view), kind);
}

// A saved copy has depths of its own: what is drawn over it is hidden where it was before.
TEST_P(Device, SavedPicturesKeepTheirDepth) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  rd_defineFrustum(bound->view, p0, p1, p2, p3, 1);
  rd_viewSmooth(bound->view, 0, 0);
  rectangle(*bound, 0xFF0000, 0, 0, 48, 64, 0.5);
  const Picture before = bound->paint();
  ASSERT_EQ(rd_copyBuffer(bound->view, 8, 4, nullptr, nullptr, 1), 0);
  rd_blankArea(bound->view, 9, nullptr, nullptr);
  EXPECT_EQ(bound->picture().count(0xFFFFFF), 96u * 64);
  ASSERT_EQ(rd_copyBuffer(bound->view, 4, 8, nullptr, nullptr, 1), 0);
  ASSERT_EQ(rd_refresh(bound->view, 8, 1, nullptr, nullptr), 0);
  EXPECT_TRUE(samePicture(bound->picture(), before));
  rectangle(*bound, 0x00FFFF, 0, 0, 96, 64, -0.25);
  ASSERT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 0), 0);
  const Picture on = bound->picture();
  EXPECT_EQ(on.at(5, 50), before.at(5, 50));
  EXPECT_NE(on.at(90, 5), before.at(90, 5));
  EXPECT_TRUE(samePicture(bound->paint(), on));
}

// Of ten looks, with lines between them, in one plane and in space.
TEST_P(Device, DrawsDoNotGrowWithElements) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  constexpr void (*displays[])(RDView*, int32_t, uint32_t) = {rd_viewSmooth, rd_viewWireframe};
  for (const double tall : {0.0, 1.0}) {
    BoundView window(96, 64);
    rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
    uint64_t draws[2][2] = {};
    for (int count = 0; const int many : {0, 1}) {
      for (; count < (many ? 2000 : 100); ++count) {
        const uint32_t colour = 0x050A14u * uint32_t(count % 10);
        const double x = count * 7 % 90, y = count * 5 % 50, z = tall * (count % 15 - 7),
                     line[] = {x, y, z, x + 9, y + 7, -z};
        rectangle(window, colour, x, y, 8, 8, z);
        window.element(rd_defineMatSymb(colour, 0, 1 + count % 3, 0),
                       [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
      }
      for (const int i : {0, 1}) {
        displays[i](window.view, 0, 0);
        window.paint();
        const uint64_t before = device->totals().all.draws;
        window.paint();
        draws[i][many] = device->totals().all.draws - before;
      }
    }
    for (const auto& [few, manyMore] : draws) EXPECT_EQ(few, manyMore) << tall;
  }
}

// Beside each other on the screen, where their order doesn't show.
TEST_P(Device, WhatComesByTurnsSharesItsDraws) {
  const double eye[] = {200, -200, 400}, ahead[] = {0, 0.7, -0.7}, up[] = {0, 0.7, 0.7}, along[] = {1, 0, 0};
  const float full[] = {1, 1, 1};
  const std::vector<uint8_t> grey(4 * 16, 0x80);
  constexpr int textures = 40, count = 400;
  for (int i = 1; i <= textures; ++i) {
    rd_defineTexture(uint32_t(i), nullptr, 4, 4, 0, 0, grey.data());
    rd_defineFullRenderMaterial(i, full, nullptr, nullptr, 0.6, 0.4, 1, 0, 0, 0, 0, nullptr, 0);
    rd_setRenderTexture(i, uint32_t(i), 0, nullptr, 2, 1);
  }
  const auto outline = [&](RDElement* e, int, const double* at) {
    const double x = at[0], y = at[1], corners[] = {x, y, 0, x + 12, y, 0, x + 12, y + 9, 0};
    rd_addShape(e, 3, corners, 1);
  };
  const auto icon = [&](RDElement* e, int i, const double* at) { rd_addIcon(e, 1 + i % 2, 0, at, along); };
  const auto line = [](RDElement* e, const double* at) {
    const double ends[] = {at[0], at[1], 0, at[0] + 24, at[1] + 9, 0};
    rd_addLineStrip(e, 2, ends);
  };
  const auto clear = [&](RDElement* e, int i, const double* at) {
    rd_setElemMatSymb(e, rd_defineMatSymb(0x800000FF, 0x8080C0FF, 1, 0));
    i % 2 ? line(e, at) : outline(e, i, at);
  };
  const RDGlyphRecord triangle[] = {{0, 0, 0, 1, 0, 0, {}}, {1, 0, 0, 1, 0, 0, {}}, {1, 1, 0, 1, 0, 1, {}}};
  const double origin[] = {0, 0};
  rd_addGlyphToFont(1, 'a', origin, 3, triangle, 1);
  const auto text = [&](RDElement* e, int i, const double* at) {
    const double x[] = {6, 0, 0}, y[] = {0, 8, 0};
    const uint16_t code = 'a';
    i % 2 ? line(e, at) : void(rd_addTextString(e, 1, 1, 0, &code, at, x, y, nullptr));
  };
  // Those that touch share a plane, which is seen from its edge.
  const auto box = [](RDElement* e, int, const double* at) {
    double p[24];
    for (int c = 0; c < 8; ++c)
      p[3 * c] = at[0] + (c & 1) * 20, p[3 * c + 1] = at[1] + (c >> 1 & 1) * 15, p[3 * c + 2] = c / 4 * 5;
    const int32_t sides[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
    rd_addIndexedPolys(e, 4, 24, sides, nullptr, nullptr, p, nullptr, nullptr, nullptr, 0);
  };
  const auto tilted = [&](RDView* v) { rd_defineCamera(v, eye, ahead, up, -200, 200, -150, 150, 10, 2000, 600, 0); };
  const auto plan = [](RDView* v) {
    const double p[][3] = {{0, 0, -10}, {400, 0, -10}, {0, 300, -10}, {0, 0, 10}};
    rd_defineFrustum2d(v, p[0], p[1], p[2], p[3]);
  };
  const struct {
    const char* name;
    std::function<void(RDElement*, int, const double*)> add;
    std::function<void(RDView*)> look;
    uint64_t draws;
  } cases[] = {{"tilted areas with outlines", outline, [&](RDView* v) { tilted(v), rd_viewWireframe(v, 0, 1); }, 20},
               {"icons of two kinds", icon, [](RDView* v) { rd_viewWireframe(v, 0, 0); }, 10},
               {"icons and lines", [&](RDElement* e, int i, const double* at) { i % 2 ? line(e, at) : icon(e, 0, at); },
                [](RDView* v) { rd_viewWireframe(v, 0, 0); }, 15},
               {"boxes with many textures", box, [](RDView* v) { rd_viewSmooth(v, 0, 0x8000000C); }, textures + 5},
               {"clear areas and lines", clear, [&](RDView* v) { tilted(v), rd_viewWireframe(v, 0, 0); }, 20},
               {"and from above", clear, [](RDView* v) { rd_viewWireframe(v, 0, 0); }, 20},
               {"texts painted with their elements, and lines", text,
                [&](RDView* v) { tilted(v), rd_setViewAttributes(v, rd_getViewAttributes(v) | 0x800); }, 20},
               {"lines of a plan", [&](RDElement* e, int, const double* at) { line(e, at); }, plan, 1},
               {"texts and lines of a sorted plan with edges", text,
                [&](RDView* v) { plan(v), rd_setDispListAttributes(v, 1), rd_viewSmooth(v, 0, 1); }, 2}};
  for (const auto& each : cases) {
    BoundView window(400, 300);
    each.look(window.view);
    for (int i = 0; i < count; ++i) {
      const double at[] = {i % 20 * 20.0, i / 20 * 15.0, 0};
      window.element(rd_defineFullMatSymb(0, 0xFFC080, 1, 0, 0, 0, 0, nullptr, 0, 1 + i % textures),
                     [&](RDElement* e) { each.add(e, i, at); });
    }
    window.paint();
    const uint64_t before = device->totals().all.draws;
    window.paint();
    EXPECT_LE(device->totals().all.draws - before, each.draws) << each.name;
  }
}

// In a tilted plane, too, nothing of those below shines through.
TEST_P(Device, OutlinedAreasLieOverThoseOfTheirPlaneThatCameBefore) {
  const double eye[] = {48, -60, 90}, ahead[] = {0, 0.7, -0.7}, up[] = {0, 0.7, 0.7};
  constexpr int count = 60;
  const auto paint = [&](int first) {
    BoundView window(96, 64);
    rd_defineCamera(window.view, eye, ahead, up, -48, 48, -32, 32, 10, 300, 120, 0);
    rd_viewWireframe(window.view, 0, 1);
    for (int i = first; i <= count; ++i) {
      const double x = i < count ? i * 7 % 60 : 10, y = i < count ? i * 11 % 50 : 5, w = i < count ? 20 : 70, z = x / 5;
      const double corners[] = {x, y, z, x + w, y, z + w / 5, x + w, y + w, z + w / 5, x, y + w, z};
      window.element(rd_defineMatSymb(0x0000FF, i < count ? 0x00FF00 : 0xFF8000, 1, 0),
                     [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    }
    window.paint();
    const uint64_t before = device->totals().all.draws;
    const Picture picture = window.paint();
    EXPECT_LT(device->totals().all.draws - before, 10u);
    return picture;
  };
  const Picture all = paint(0), last = paint(count);
  EXPECT_GT(last.count(0x0080FF), 1000u);
  EXPECT_EQ(all.count(0x0080FF), last.count(0x0080FF));
}

// Solids that touch and sheets in one plane, with and without a texture by turns.
TEST_P(Device, FacesByTurnsTakeFewDrawsAndKeepTheirOrderInAPlane) {
  const double eye[] = {80, -60, 90}, ahead[] = {-50, 60, -90}, up[] = {0, 0, 1};
  const float full[] = {1, 1, 1};
  const std::vector<uint8_t> grey(4 * 16, 0x80);
  rd_defineTexture(1, "grey", 4, 4, 0, 0, grey.data());
  rd_defineFullRenderMaterial(1, full, nullptr, nullptr, 0.6, 0.4, 1, 0, 0, 0, 0, nullptr, 0);
  rd_setRenderTexture(1, 1, 0, nullptr, 2, 1);
  uint64_t draws = 0;
  const auto paint = [&](bool solid, int count, double lift) {
    BoundView window(96, 64);
    rd_viewSmooth(window.view, 0, 0x8000000C);
    if (solid) rd_defineCamera(window.view, eye, ahead, up, -48, 48, -32, 32, 10, 300, 100, 0);
    for (int i = 0; i < count; ++i) {
      const double at[] = {double(i * 7 % 70), double(i * 11 % 50), -i * lift};
      const double side = 5, x = i % 10 * side, y = i / 10 % 10 * side, z = i / 100 * side;
      window.element(
          rd_defineFullMatSymb(0, 0x0A0000u * (i % 25), 1, 0, 0, 0, 0, nullptr, 0, i % 2), [&](RDElement* e) {
            const double sheet[] = {at[0], at[1], at[2], at[0] + 25, at[1], at[2], at[0] + 25, at[1] + 15, at[2]};
            if (!solid) return void(rd_addShape(e, 3, sheet, 1));
            double p[24];
            for (int c = 0; c < 8; ++c)
              p[3 * c] = x + (c & 1) * side, p[3 * c + 1] = y + (c >> 1 & 1) * side, p[3 * c + 2] = z + c / 4 * side;
            const int32_t sides[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
            rd_addIndexedPolys(e, 4, 24, sides, nullptr, nullptr, p, nullptr, nullptr, nullptr, 0);
          });
    }
    window.paint();
    const uint64_t before = device->totals().all.draws;
    const Picture picture = window.paint();
    draws = device->totals().all.draws - before;
    return picture;
  };
  paint(true, 400, 0);
  EXPECT_LT(draws, 10u);
  const Picture inOnePlane = paint(false, 40, 0);
  EXPECT_TRUE(samePicture(inOnePlane, paint(false, 40, 1)));
  EXPECT_LT(draws, 10u);
}

// Whatever else is in the view, and whether or not the area has a texture.
TEST_P(Device, AnAreaLiesOverALineInItsPlaneThatCameBefore) {
  const float full[] = {1, 1, 1};
  const std::vector<uint8_t> grey(4 * 16, 0x80);
  rd_defineTexture(1, "grey", 4, 4, 0, 0, grey.data());
  rd_defineFullRenderMaterial(1, full, nullptr, nullptr, 0.6, 0.4, 1, 0, 0, 0, 0, nullptr, 0);
  rd_setRenderTexture(1, 1, 0, nullptr, 2, 1);
  const double line[] = {5, 20, 5, 90, 20, 5}, roof[] = {70, 40, 5, 90, 40, 9, 90, 60, 9};
  for (const int material : {0, 1})
    for (const bool space : {false, true}) {
      BoundView window(96, 64);
      rd_viewSmooth(window.view, 0, 0x8000000C);
      const auto area = [&](int size, const double* corners) {
        window.element(rd_defineFullMatSymb(0, 0x00FF00, 1, 0, 0, 0, 0, nullptr, 0, material),
                       [&](RDElement* e) { rd_addShape(e, size, corners, 1); });
      };
      if (space) area(3, roof);
      window.element(rd_defineMatSymb(0xFF, 0, 4, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
      for (const double x : {10, 30}) {
        const double corners[] = {x, 10, 5, x + 30, 10, 5, x + 30, 30, 5, x, 30, 5};
        area(4, corners);
      }
      const Picture picture = window.paint();
      EXPECT_EQ(picture.at(45, 20), picture.at(45, 13)) << material << space;
      EXPECT_EQ(picture.at(80, 20), 0xFF0000u) << material << space;
    }
}

// A mesh around the eye takes as many draws as one before it.
TEST_P(Device, FacesBehindTheEyeAreNoWork) {
  constexpr int n = 100;
  std::vector<double> ground;
  for (int i = 0; i < n * n; ++i) ground.insert(ground.end(), {i % n * 4.0 - 200, i / n * 4.0 - 200, double(i % 3)});
  bound->element(rd_defineMatSymb(0, 0x00FF00, 1, 0),
                 [&](RDElement* e) { rd_addQuadMesh(e, n, n * n, ground.data(), nullptr, nullptr); });
  rd_viewSmooth(bound->view, 0, 0);
  uint64_t draws[2] = {};
  for (const bool within : {false, true}) {
    const double eye[] = {0, within ? 0. : -220., 9}, ahead[] = {0, 1, -0.1}, up[] = {0, 0, 1};
    rd_defineCamera(bound->view, eye, ahead, up, -48, 48, -32, 32, 1, 900, 50, 1);
    const uint64_t before = device->totals().all.draws;
    bound->paint();
    draws[within] = device->totals().all.draws - before;
  }
  EXPECT_LE(draws[1], draws[0] + 2);
}

// At heights of their own, in one plane each or across them, it makes no difference which of them comes first.
TEST_P(Device, SoftEdgesOfLinesLieOverFillsThatComeLater) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  const auto paint = [&](double rise, int fills, bool linesFirst) {
    BoundView window(96, 64);
    rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
    const auto lines = [&] {
      for (const int width : {1, 3}) {
        const double line[] = {5, 9.0 * width, 5, 90, 20.0 * width, 5 + rise};
        window.element(rd_defineMatSymb(0x400000, 0, width, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
      }
    };
    if (linesFirst) lines();
    for (int i = 0; i < fills; ++i)
      rectangle(window, i % 2 ? 0x602000 : 0x206000, 20 + i * 20 % 50, 4 + i * 16 % 40, 30, 20, -rise);
    if (!linesFirst) lines();
    return window.paint();
  };
  for (const double rise : {0.0, 4.0})
    for (const int fills : {2, 600})
      EXPECT_TRUE(samePicture(paint(rise, fills, true), paint(rise, fills, false))) << rise << " " << fills;
}

// Also where a text comes between the two, or the fill has a texture, with or without another one in its plane.
TEST_P(Device, NoPaperShowsBetweenALineAndAFillBehindItThatComesLater) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10},
               uv[] = {1, 0, 0, 0, 1, 0};
  const std::vector<uint8_t> grey(3 * 16, 0x80);
  rd_defineTexture(1, "grey", 4, 4, 0, 2, grey.data()), rd_setFillTexture(1, 1, uv);
  const RDGlyphRecord box[] = {{0, 0, 0, 1, 0, 0, {}}, {1, 0, 0, 1, 0, 0, {}}, {1, 1, 0, 1, 0, 1, {}}};
  rd_addGlyphToFont(1, 'a', uv + 1, 3, box, 1);
  enum { Text, Fill, Nothing };
  for (const int between : {Text, Fill, Nothing}) {
    BoundView window(96, 64);
    rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
    rd_viewWireframe(window.view, 0, 4 | 8 | 16);
    rd_setViewAttributes(window.view, 0x800 | rd_getViewAttributes(window.view));
    const double line[] = {5, 9, 5, 90, 50, 5}, x[] = {9, 0, 0}, y[] = {0, 9, 0};
    const double corners[] = {0, 0, 0, 96, 0, 0, 96, 64, 0, 0, 64, 0};
    const uint16_t code = 'a';
    window.element(rd_defineMatSymb(0, 0, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    window.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      if (between == Text) rd_addTextString(e, 1, 1, 0, &code, corners, x, y, nullptr);
      if (between == Fill) rd_addShape(e, 3, corners, 1);
    });
    window.element(rd_defineMatSymbExt(0x808080, 0x808080, 1, 0, 0, 0, 0, between != Text, 0),
                   [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    const Picture picture = window.paint();
    int pale = 0;
    for (int i = 0; i < 96 * 64; ++i) pale += (picture.at(i % 96, i / 96) & 255) > 0x90;
    EXPECT_EQ(pale, 0) << between;
  }
}

// Text comes after all lines.
TEST_P(Device, NoPaperShowsBetweenALineAndATextBehindItInHiddenLineDisplay) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  const double line[] = {5, 9, 5, 90, 50, 5}, origin[] = {0, 0, 0}, x[] = {96, 0, 0}, y[] = {0, 64, 0};
  const RDGlyphRecord whole[] = {{0, 0, 0, 1, 0, 0, {}}, {2, 0, 0, 1, 0, 0, {}}, {0, 2, 0, 1, 0, 1, {}}};
  const uint16_t code = 'w';
  rd_addGlyphToFont(1, code, origin, 3, whole, 1);
  rd_defineFrustum(bound->view, p0, p1, p2, p3, 1);
  rd_viewRasterHLine(bound->view, 0, 0);
  for (const int width : {1, 3}) {
    rd_resetView(bound->view);
    bound->element(rd_defineMatSymb(0, 0, width, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    bound->element(rd_defineMatSymb(0x808080, 0, 1, 0),
                   [&](RDElement* e) { rd_addTextString(e, 1, 1, 0, &code, origin, x, y, nullptr); });
    rd_paintFrame(bound->view, 9, nullptr, nullptr);
    const Picture picture = bound->picture();
    int pale = 0;
    for (int i = 0; i < 96 * 64; ++i) pale += (picture.at(i % 96, i / 96) & 255) > 0xE0;
    EXPECT_EQ(pale, 0) << width;
  }
}

// A red line and white paper keep all their red where no glass lies over them: in one pixel of each column.
TEST_P(Device, GlassTintsThePixelsBesideALineBeforeIt) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  const double corners[] = {0, 0, 0, 96, 0, 0, 96, 64, 0, 0, 64, 0};
  const auto columns = [&](BoundView& window, int lines) {
    window.element(rd_defineMatSymb(0, 0x80000000, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    rd_paintFrame(window.view, 9, nullptr, nullptr);
    const Picture picture = window.picture();
    for (int x = 6; x < 90; ++x) {
      int red = 0;
      for (int y = 0; y < 64; ++y) red += picture.at(x, y) >> 16 == 0xFF;
      EXPECT_EQ(red, lines) << x;
    }
  };
  const auto line = [](BoundView& window, double z0, double z1, double y) {
    const double ends[] = {5, y, z0, 90, y + 41, z1};
    window.element(rd_defineMatSymb(0x0000FF, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  };
  for (const double rise : {0, 2}) {
    BoundView window(96, 64);
    rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
    rd_viewSmooth(window.view, 0, 0x40);
    line(window, 5, 5 + rise, 9);
    columns(window, 1);
  }
  for (const bool flat : {true, false}) {
    BoundView plan(96, 64);
    flat ? rd_defineFrustum2d(plan.view, p0, p1, p2, p3) : rd_defineFrustum(plan.view, p0, p1, p2, p3, 1);
    line(plan, 5, 5, 9), rectangle(plan, 0x602000, 75, 10, 5, 5), line(plan, 6, 6, 20);
    columns(plan, 2);
  }
}

// The farthest comes first, then the nearest, then one between the two.
TEST_P(Device, HighlightsOverEverythingHideTheLinesBehindThem) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  const float red[] = {1, 0, 0}, yellow[] = {1, 1, 0};
  BoundView window(96, 64);
  rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
  rd_viewRasterHLine(window.view, 0, 0);
  rd_setHighlightMode(window.view, 0, 2, red, yellow);
  for (const Vec3d& at : {Vec3d{30, 5, -5}, Vec3d{20, 10, 5}, Vec3d{10, 15, 0}}) {
    const double corners[] = {at.x,      at.y,      at.z, at.x + 50, at.y,      at.z,
                              at.x + 50, at.y + 40, at.z, at.x,      at.y + 40, at.z};
    const auto add = [&](RDElement* e) { rd_addShape(e, 4, corners, 1); };
    rd_highlightElement(window.element(rd_defineMatSymb(0, 0x808080, 1, 0), add), 1);
  }
  rd_paintFrame(window.view, 9, nullptr, nullptr);
  const Picture picture = window.picture();
  for (int x = 22; x < 69; ++x) EXPECT_EQ(picture.at(x, 30), 0xFFFF00u) << x;
}

// A curve, whose short pieces meet within pixels, beside a fill; and lines in a row beside one that slopes. The part
// lacks what lies beside.
TEST_P(Device, LinesLookTheSameInAPart) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  rd_defineFrustum(bound->view, p0, p1, p2, p3, 1);
  const auto line = [this](uint32_t colour, const std::vector<double>& at) {
    bound->element(rd_defineMatSymb(colour, 0, 1, 0),
                   [&](RDElement* e) { rd_addLineStrip(e, int32_t(at.size() / 3), at.data()); });
  };
  for (const bool curved : {true, false}) {
    rd_resetView(bound->view);
    if (curved) {
      std::vector<double> curve;
      for (int i = 0; i < 40; ++i)
        curve.insert(curve.end(), {5 + 1.3 * i, 20 + 8 * std::sin(i * 0.3), 4 * std::cos(i * 0.5)});
      line(0x5A78, curve), rectangle(*bound, 0x602000, 70, 10, 20, 20);
    } else {
      line(0x303030, {5, 20, 5, 60, 31, 5}), line(0x303030, {5, 20, 0, 60, 31, 0}), line(0, {70, 9, 5, 90, 20, 0});
      line(0x80000000, {5, 50, 0, 90, 55, 0});  // glass may follow behind them
    }
    rd_paintFrame(bound->view, 9, nullptr, nullptr);
    const Picture whole = bound->picture();
    const double part[] = {64, 64};
    ASSERT_EQ(rd_paintFrame(bound->view, 9, bound->corner, part), 0);
    EXPECT_TRUE(samePicture(bound->picture(), whole)) << curved;
  }
}

// A fill with a texture, or one in a clip, has a draw of its own, also where it lies behind the line.
TEST_P(Device, ALineOverALaterFillLooksTheSameWhateverLiesBeside) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10},
               uv[] = {1, 0, 0, 0, 1, 0};
  const std::vector<uint8_t> grey(3 * 16, 0x80);
  rd_defineTexture(1, "grey", 4, 4, 0, 2, grey.data()), rd_setFillTexture(1, 1, uv);
  enum { Nothing, Texture, Clip };
  Picture alone;
  for (const int beside : {Nothing, Texture, Clip}) {
    BoundView window(96, 64);
    rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
    rd_viewWireframe(window.view, 0, 4 | 8 | 16);
    const double line[] = {10, 9, 5, 90, 50, 7}, small[] = {2, 2, 0, 18, 2, 0, 18, 18, 0, 2, 18, 0};
    const double corners[] = {24, 0, 0, 96, 0, 0, 96, 64, 0, 24, 64, 0};
    window.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    if (beside == Clip) {
      RDElement* const area = rd_beginElement(window.cache, 99, nullptr);
      rd_addShape(area, 4, small, 1), rd_endElement(area);
      rd_defineTransClipFill(window.view, 1, 0, nullptr, 0, area), rd_pushTransClip(window.view, 1);
    }
    if (beside != Nothing)
      window.element(rd_defineMatSymbExt(0x808080, 0x808080, 1, 0, 0, 0, 0, beside == Texture, 0),
                     [&](RDElement* e) { rd_addShape(e, 4, small, 1); });
    if (beside == Clip) rd_popAll(window.view);
    window.element(rd_defineMatSymb(0x40C040, 0x40C040, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    const Picture picture = window.paint();
    if (beside == Nothing) alone = picture;
    for (int y = 0; y < 64; ++y)
      for (int x = 24; x < 96; ++x) ASSERT_EQ(picture.at(x, y), alone.at(x, y)) << beside << ": " << x << " " << y;
  }
}

// Texts may have a paint of their own, and the depth of a fill that slopes comes after its outline.
TEST_P(Device, ALineBeforeATextLooksTheSameWhateverComesBetween) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  const double origin[] = {0, 0};
  const RDGlyphRecord triangle[] = {{0, 0, 0, 1, 0, 0, {}}, {1, 0, 0, 1, 0, 0, {}}, {1, 1, 0, 1, 0, 1, {}}};
  rd_addGlyphToFont(1, 'a', origin, 3, triangle, 1);
  enum { Nothing, Paint, Fill };
  Picture alone;
  for (const int between : {Nothing, Paint, Fill}) {
    BoundView window(96, 64);
    rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
    rd_viewWireframe(window.view, 0, 1);
    const double line[] = {30, 9, 5, 90, 50, 7}, slope[] = {2, 2, 0, 18, 2, 3, 2, 18, 3};
    const double place[] = {24, 0, 0}, x[] = {72, 0, 0}, y[] = {0, 64, 0};
    const uint16_t code = 'a';
    window.element(rd_defineMatSymb(0x800000, 0, 1, 0),
                   [&](RDElement* e) { rd_addTextString(e, 1, 1, 0, &code, place, x, y, nullptr); });
    window.element(rd_defineMatSymb(0x40C0, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    if (between == Fill)
      window.element(rd_defineMatSymb(0, 0x808080, 1, 0), [&](RDElement* e) { rd_addShape(e, 3, slope, 1); });
    if (between == Paint)
      window.paint(), rd_paintLast(window.view, 9, nullptr, nullptr);
    else
      rd_paintFrame(window.view, 9, nullptr, nullptr);
    const Picture picture = window.picture();
    if (between == Nothing) alone = picture;
    int unlike = 0;
    for (int i = 0; i < 64 * 72; ++i) unlike += picture.at(24 + i % 72, i / 72) != alone.at(24 + i % 72, i / 72);
    EXPECT_EQ(unlike, 0) << between;
  }
}

// With solids, glass, wide lines and characters across its border.
TEST_P(Device, APartThatIsPaintedAgainLeavesTheRest) {
  const double p0[] = {0, 0, -10}, p1[] = {96, 0, -10}, p2[] = {0, 64, -10}, p3[] = {0, 0, 10};
  const RDMatSymb *const glass = rd_defineMatSymb(0x8000FF, 0x80FF8000, 1, 0), *const wide =
                                                                                   rd_defineMatSymb(0x2000C0, 0, 5, 0);
  const auto add = [&](double x) {
    const double x0[] = {1, 0, 0}, y[] = {0, 1, 0}, foot[] = {x, 32, -5}, top[] = {x, 32, 5},
                 line[] = {x - 30, 5, 6, x + 30, 60, -6};
    const double pane[] = {x - 20, 20, 7, x + 20, 24, 7, x + 20, 50, 7, x - 20, 44, 7};
    bound->element(wide, [&](RDElement* e) { rd_addLineStrip(e, 2, line), rd_addCone(e, x0, y, foot, top, 14, 6, 1); });
    bound->element(glass, [&](RDElement* e) { rd_addShape(e, 4, pane, 1); });
  };
  for (const bool solid : {false, true}) {
    rd_defineFrustum(bound->view, p0, p1, p2, p3, 0.6);
    solid ? rd_viewSmooth(bound->view, 0, 0) : rd_viewWireframe(bound->view, 0, 0);
    add(30);
    rd_paintFrame(bound->view, 9, nullptr, nullptr);
    const Picture before = bound->picture();
    add(60);
    const double origin[] = {41, 13}, size[] = {30, 29};
    ASSERT_EQ(rd_paintFrame(bound->view, 9, origin, size), 0);
    const Picture part = bound->picture();
    rd_paintFrame(bound->view, 9, nullptr, nullptr);
    const Picture whole = bound->picture();
    EXPECT_GT(whole.differences(before), 500u);
    for (int y = 0; y < 64; ++y)
      for (int x = 0; x < 96; ++x) {
        const bool inside = x >= 41 && x < 71 && y >= 13 && y < 42;
        ASSERT_EQ(part.at(x, y), (inside ? whole : before).at(x, y)) << solid << ": " << x << " " << y;
      }
  }
}

// Glass strokes have a paint of their own after the rest: of this one, which runs by the part, it draws nothing.
TEST_P(Device, ShadowsFallOnAPartBesideGlassStrokes) {
  const double p0[] = {0, 0, -100}, p1[] = {300, 0, -100}, p2[] = {0, 200, -100}, p3[] = {0, 0, 100};
  const float sun[] = {1, 1, 1};
  const double down[] = {0.5, -0.3, -1}, stroke[] = {60, 60, 2, 240, 150, 2};
  BoundView window(300, 200);
  rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
  rd_viewPhong(window.view, 0, 0);
  rd_addSolarLight(window.view, sun, down);
  const auto face = [&](double x, double y, double w, double h, double z) {
    const double corners[] = {x, y, z, x + w, y, z, x + w, y + h, z, x, y + h, z};
    window.element(rd_defineMatSymb(0, 0x80C0C0, 1, 0),
                   [&](RDElement* e) { rd_addPolys(e, 4, 0, nullptr, 4, corners, nullptr, nullptr, nullptr); });
  };
  face(0, 0, 300, 200, -60), face(40, 40, 220, 120, 0);
  window.element(rd_defineFullMatSymb(0x800000FF, 0, 0, 0, 7, 7, 1, nullptr, 0, 0),
                 [&](RDElement* e) { rd_addLineStrip(e, 2, stroke); });
  rd_paintFrame(window.view, 9, nullptr, nullptr);
  const Picture whole = window.picture();
  EXPECT_NE(whole.at(200, 170), whole.at(200, 195));
  const double origin[] = {180, 110}, size[] = {60, 90};
  ASSERT_EQ(rd_paintFrame(window.view, 9, origin, size), 0);
  EXPECT_TRUE(samePicture(window.picture(), whole));
}

// The far end has fewer corners or a single one, and a clip may have cut it.
TEST_P(Device, NoFacetsShowOnCones) {
  if (kind == 9) return;  // it lights corners
  const double p0[] = {0, 0, -100}, p1[] = {300, 0, -100}, p2[] = {0, 200, -100}, p3[] = {0, 0, 100};
  const double x[] = {1, 0, 0}, z[] = {0, 0, 1}, foot[] = {150, 20, 0}, top[] = {150, 180, 0}, falls[] = {0.6, 0, -0.8};
  const float sun[] = {1, 1, 1};
  const Definition above{{{0, 1, 0, 30}}};
  for (const double radius : {0, 6, 30})
    for (const bool cut : {false, true}) {
      BoundView window(300, 200);
      rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
      rd_viewSmooth(window.view, 0, 0);
      rd_addSolarLight(window.view, sun, falls);
      rd_defineTransClip(window.view, 1, 0, nullptr, 0, cut ? above.host() : nullptr);
      rd_pushTransClip(window.view, 1);
      window.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0),
                     [&](RDElement* e) { rd_addCone(e, x, z, foot, top, 80, radius, 0); });
      const Picture picture = window.paint();
      int bend = 0;
      const auto level = [&](int column) { return int(picture.at(column, 100) & 255); };
      for (int i = 130; i < 170; ++i) bend = std::max(bend, std::abs(level(i - 2) - 2 * level(i) + level(i + 2)));
      EXPECT_GT(level(130), level(170) + 40);
      EXPECT_LE(bend, 4) << radius << (cut ? " cut" : "");
    }
}

// Strips that came into view fit to the parts that were moved, with their depths.
TEST_P(Device, ScrolledPicturesEqualPaintedOnes) {
  const auto define = [&](double x, double y) {
    const double p0[] = {x, y, -10}, p1[] = {x + 96, y, -10}, p2[] = {x, y + 64, -10}, p3[] = {x, y, 10};
    return rd_defineFrustum(bound->view, p0, p1, p2, p3, 1);
  };
  define(0, 0);
  rd_viewSmooth(bound->view, 0, 0);
  for (int i = 0; i < 30; ++i)
    rectangle(*bound, 0x101010u * uint32_t(i % 16), 9 * i - 80, 7 * i % 90 - 20, 30, 20, i % 7);
  bound->paint();
  for (const auto& [x, y] : {std::pair{13, 5}, {-20, 11}, {0, -9}}) {
    ASSERT_EQ(define(x, y), 110);
    bound->view->windowContext->shown.scrollTook = x < 0 ? INT64_MAX : 0;  // strips are slow, or not
    ASSERT_EQ(rd_scroll(bound->view), 0);
    rectangle(*bound, 0x00FFFF, x, y, 96, 64, 3.5);
    ASSERT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 0), 0);
    const Picture scrolled = bound->picture();
    EXPECT_TRUE(samePicture(bound->paint(), scrolled)) << x;
  }
  EXPECT_EQ(rd_isContextAccelerated(bound->view), kind);
}

TEST_P(Device, TwoWindowsByTurns) {
  BoundView other(64, 64, 0, 0, 0);
  const auto paint = [&](bool together) {
    BoundView* const both[] = {&*bound, &other};
    const auto end = [](BoundView& b) { EXPECT_EQ(rdi_endPaint(b.view), 0); };
    const auto steps = [&](BoundView& b, int step) {
      const double x = 10 * step + 1, corners[] = {x, 5, 0, x + 8, 5, 0, x, 60, 0, x + 8, 60, 0};
      rd_matSymb(b.view, 0, &b == &other ? 0xFF : 0xFF00, &b == &other ? 0xFF : 0xFF00, 1, 0);
      rdi_displayTriStrip(b.view, nullptr, 4, corners);
    };
    for (BoundView* b : both) {
      EXPECT_EQ(rdi_beginPaint(b->view, 9, nullptr, nullptr, 1), 0);
      for (int step = 0; !together && step < 5; ++step) steps(*b, step);
      if (!together) end(*b);
    }
    for (int step = 0; together && step < 5; ++step)
      for (BoundView* b : both) steps(*b, step);
    for (BoundView* b : both)
      if (together) end(*b);
    return std::pair(bound->picture(), other.picture());
  };
  const auto apart = paint(false), together = paint(true);
  EXPECT_GT(apart.first.count(0x00FF00), 1000u);
  EXPECT_TRUE(samePicture(apart.first, together.first));
  EXPECT_TRUE(samePicture(apart.second, together.second));
}

// What was drawn keeps the texels that it was drawn with.
TEST_P(Device, TexturesChangeWhileAFrameIsOpen) {
  constexpr uint32_t colours[] = {0xFF4060, 0x20E040, 0x3050FF, 0xC0C010};
  ASSERT_EQ(rdi_beginPaint(bound->view, 9, nullptr, nullptr, 1), 0);
  for (int i = 0; i < 80; ++i) {
    const std::vector<uint32_t> texels(64, colours[i % 4]);
    const int side = i % 3 ? 4 : 8;
    rd_defineIcon(7, nullptr, side, side, 0, 1, texels.data());
    const double middle[] = {i % 10 * 9.0 + 6, i / 10 * 8.0 + 4, 0};
    rdi_displayIcon(bound->view, 7, middle, nullptr);
    if (i % 5 == 0) rd_deleteTexture(7);
  }
  ASSERT_EQ(rdi_endPaint(bound->view), 0);
  const Picture picture = bound->picture();
  for (int i = 0; i < 80; ++i) EXPECT_EQ(picture.at(i % 10 * 9 + 6, i / 10 * 8 + 4), colours[i % 4]) << i;
}

// Whatever goes wrong and when: the paint tells, and the next one renews the whole picture.
TEST_P(Device, LossesCostNoPicture) {
  const Picture whole = bound->paint();
  const float white[] = {1, 1, 1};
  const struct {
    const char* when;
    std::function<int32_t()> paint;
  } cases[] = {
      {"before a paint", [&] { return device->lose(Loss::Removed), rd_paint(bound->view, 9, nullptr, nullptr, 0); }},
      {"while it draws",
       [&] {
         rdi_beginPaint(bound->view, 9, nullptr, nullptr, 1);
         device->lose(Loss::Reset);
         return rdi_endPaint(bound->view);
       }},
      {"while it makes textures",
       [&] {
         const double corner[] = {0, 0}, size[] = {95, 64};
         rd_assignDC(bound->view, rdw_dc(bound->window), size, corner, size, nullptr);
         bound->paint();
         rd_assignDC(bound->view, rdw_dc(bound->window), bound->size, corner, bound->size, white);
         device->lose(Loss::DriverError);
         return rd_paint(bound->view, 9, nullptr, nullptr, 1);
       }},
      {"while it is read",
       [&] {
         rd_paint(bound->view, 8, nullptr, nullptr, 1);
         device->lose(Loss::OutOfMemory);
         uint32_t pixel = 0;
         return rd_readPixels(bound->view, 8, 0, 0, 1, 4, 1, 1, 1, &pixel);
       }},
      {"as a metered paint begins", [&] { return device->lose(Loss::Removed), rdi_beginPaintMetered(bound->view); }},
      {"when it is handed over",
       [&] { return device->fail(gpu::Call::Submit), rd_paint(bound->view, 9, nullptr, nullptr, 1); }},
  };
  for (const auto& [when, paint] : cases) {
    advanceClock(61000);
    EXPECT_EQ(paint(), 12) << when;
    EXPECT_EQ(rd_needsPaint(bound->view), 1) << when;
    EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 0), 0) << when;
    EXPECT_TRUE(samePicture(bound->picture(), whole)) << when;
    EXPECT_EQ(rd_needsPaint(bound->view), 0) << when;
    EXPECT_EQ(rd_isContextAccelerated(bound->view), kind) << when;
  }
  EXPECT_EQ(devices, 7);
}

// What the host has fetched before is still there.
TEST_P(Device, AFailedReadCostsOnePresent) {
  const Picture whole = bound->paint();
  device->fail(gpu::Call::Read);
  EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 1), 12);
  EXPECT_EQ(rd_refresh(bound->view, 8, 1, nullptr, nullptr), 0);
  EXPECT_TRUE(samePicture(bound->picture(), whole));
  device->lose(Loss::Hung);
  uint32_t pixel = 0;
  EXPECT_EQ(rd_readPixels(bound->view, 8, 15, 15, 1, 4, 1, 1, 1, &pixel), 0);
  EXPECT_EQ(pixel & 0xFFFFFF, whole.at(15, 15));
}

TEST_P(Device, LossesBringKelvor) {
  BoundView other(32, 32, 0, 0, 1);
  const Picture whole = bound->paint();
  const auto lose = [&](BoundView& in, Loss reason) {
    device->lose(reason);
    EXPECT_EQ(rd_paint(in.view, 9, nullptr, nullptr, 1), 12);
    rd_paint(in.view, 9, nullptr, nullptr, 0);
  };
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(rd_isContextAccelerated(other.view), kind);
    lose(i % 2 ? other : *bound, i % 2 ? Loss::Hung : i ? Loss(0x887A0001) : Loss::Removed);
  }
  for (BoundView* b : {&*bound, &other}) {
    EXPECT_EQ(rd_paint(b->view, 9, nullptr, nullptr, 1), 0);
    EXPECT_EQ(rd_isContextAccelerated(b->view), 0);
  }
  EXPECT_TRUE(samePicture(bound->picture(), whole));

  advanceClock(61000);
  for (int i = 0; i < 2; ++i) {  // the other window has lost two already
    EXPECT_EQ(rd_paint(other.view, 9, nullptr, nullptr, 1), 0);
    EXPECT_EQ(rd_isContextAccelerated(other.view), kind);
    lose(other, Loss::Hung);
  }
  advanceClock(61000);
  EXPECT_EQ(rd_paint(other.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(rd_isContextAccelerated(other.view), 0) << "four in a row are too many for it";
  EXPECT_EQ(rd_isContextAccelerated(bound->view), kind);

  const std::string text = reported();
  EXPECT_NE(text.find("error: DXGI_ERROR_DEVICE_REMOVED, removed reason: DXGI_ERROR_DEVICE_HUNG\n"), text.npos) << text;
  EXPECT_NE(text.find("removed reason: DXGI_ERROR_DEVICE_REMOVED\n"), text.npos);
  EXPECT_NE(text.find("removed reason: DXGI_ERROR_INVALID_CALL\n"), text.npos);
  EXPECT_NE(text.find("    Reset count sequential: 4  run total: 4\n    Active Model: Unknown, last changed at "),
            text.npos);
  EXPECT_NE(text.find("\n    System Information:\n        Computer:\n"), text.npos);
  EXPECT_NE(text.find("    Too many sequential TDRs, reverting view to software graphics at "), text.npos);
}

TEST_P(Device, WindowsThatItCannotHave) {
  const Picture small = bound->paint();
  const double corner[] = {0, 0}, wide[] = {20000, 3};
  ASSERT_EQ(rd_assignDC(bound->view, rdw_dc(bound->window), wide, corner, wide, nullptr), 0);
  EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(rd_isContextAccelerated(bound->view), 0);
  const float white[] = {1, 1, 1};
  ASSERT_EQ(rd_assignDC(bound->view, rdw_dc(bound->window), bound->size, corner, bound->size, white), 0);
  EXPECT_TRUE(samePicture(bound->paint(), small));
  EXPECT_EQ(rd_isContextAccelerated(bound->view), kind);

  device->limitMemory(1);
  BoundView other(200, 200);
  EXPECT_EQ(rd_paint(other.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(rd_isContextAccelerated(other.view), 0);
}

TEST_P(Device, SmallWindowsTakeLittleMemoryBesideALargeOne) {
  const BoundView large(1000, 800);
  rd_paint(large.view, 9, nullptr, nullptr, 1), bound->paint();
  device->limitMemory(100 << 20);
  std::vector<std::unique_ptr<BoundView>> small;
  for (int i = 0; i < 12; ++i) {
    small.push_back(std::make_unique<BoundView>(96, 64));
    EXPECT_EQ(rd_paint(small.back()->view, 9, nullptr, nullptr, 1), 0);
    EXPECT_EQ(rd_isContextAccelerated(small.back()->view), kind);
  }
}

TEST_P(Device, AWindowGoesBetweenLossAndRecovery) {
  auto other = std::make_unique<BoundView>(40, 40);
  other->paint();
  const Picture whole = bound->paint();
  device->lose(Loss::Hung);
  other.reset();
  EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 0), 12);
  BoundView another(30, 30, 0, 1, 0);
  EXPECT_EQ(another.paint().count(0x00FF00), 900u);
  EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 0), 0);
  EXPECT_TRUE(samePicture(bound->picture(), whole));
}

// What the host is asked for a report.
const char16_t modelName[] = u"Pl\u00E4ne \U0001F600", modelFile[] = u"plan.dgn";
template <size_t n>
int answer(const char16_t (&text)[n], char16_t* to) {
  return std::copy_n(text, n, to), 0;
}
int anything = 5;

TEST_P(Device, ReportsNameTheHostsDrawing) {
  const auto provide = [](const char* name, auto* function) {
    provideHostFunction("corvale.dll", name, reinterpret_cast<HostFunction>(function));
  };
  provide(
      "cvlVersion_getVersionNumbers", +[](uint16_t* v, int) { v[0] = 8, v[1] = 11, v[2] = 9, v[3] = 357; });
  provide(
      "cvlModelRef_getActive", +[]() -> void* { return &anything; });
  provide(
      "cvlModelRef_getModelName", +[](void*, char16_t* to, int) { return answer(modelName, to); });
  provide(
      "cvlModelRef_getFileName", +[](void*, char16_t* to, int) { return answer(modelFile, to); });
  provide(
      "cvlWindow_getFirst", +[]() -> void* { return &anything; });
  provide(
      "cvlWindow_getNext", +[](void*) -> void* { return nullptr; });
  provide(
      "cvlWindow_isView", +[](int32_t* number, void*) { return *number = 2, 1; });
  static HWND shown;
  shown = bound->window;
  provide(
      "win32NativeWindow_getWindowHandle", +[](void*) { return shown; });
  bound->paint();
  rd_deleteView(std::exchange(bound->view, rd_createView()));
  ASSERT_EQ(rd_init(0, RD_INIT_HOST), 0u);
  ASSERT_EQ(rd_assignDC(bound->view, rdw_dc(bound->window), bound->size, bound->corner, bound->size, nullptr), 0);
  bound->paint();
  device->lose(Loss::Reset);
  EXPECT_EQ(rd_paint(bound->view, 9, nullptr, nullptr, 1), 12);
  const std::string text = reported();
  for (const char* part :
       {"\n    v08.11.09.357,  Rendara version ", "    Active Model: Pl\u00E4ne \U0001F600, last changed at ",
        "    Plan: plan.dgn\n    Drawing to View: 3\n", "removed reason: DXGI_ERROR_DEVICE_RESET\n"})
    EXPECT_NE(text.find(part), text.npos) << part << text;
}

INSTANTIATE_TEST_SUITE_P(Kinds, Device, testing::Values(11, 9), testing::PrintToStringParamName());

}  // namespace
