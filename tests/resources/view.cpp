// Symbology, overrides, colour tables and lights of a view, and textures in its picture.
#include <gtest/gtest.h>

#include <algorithm>

#include "displaylist/display_list.h"
#include "frame/window_context.h"
#include "kelvor/rdkelvor.h"
#include "rendara.h"
#include "resources/color_table.h"
#include "resources/light.h"
#include "resources/symbology.h"
#include "resources/tone.h"
#include "tests/support/bound_view.h"
#include "view/view.h"

namespace {

TEST(ViewResources, CurrentSymbologyAndTable) {
  BoundView bound;
  DisplayList& list = *bound.view->currentList;
  const Pen& pen = list.pen(*bound.view);
  EXPECT_EQ(rd_matSymb(bound.view, 0, 1, 2, 3, 0), 0);
  EXPECT_EQ(pen.matSymb, rd_defineMatSymb(1, 2, 3, 0));
  EXPECT_NE(rd_matSymb(bound.view, 5, 1, 2, 3, 0), 0);
  EXPECT_EQ(*list.currentMultiMatTable->find(5), pen.matSymb);
  const intptr_t light = rd_matSymbLight(bound.view, 7);
  EXPECT_EQ(light, reinterpret_cast<intptr_t>(pen.matSymb));
  EXPECT_TRUE(pen.matSymb->flags & symb::Light);
  rd_matSymbNull(bound.view, 0);
  EXPECT_EQ(pen.matSymb, nullptr);
  EXPECT_EQ(rd_matSymb(nullptr, 0, 1, 2, 3, 0), 0);
}

TEST(ViewResources, Overrides) {
  BoundView bound;
  const auto& edge = bound.view->renderState.edge;
  const MatSymb* styled = rd_defineMatSymb(1, 2, 3, 0xF0F0F0F0);
  rd_overrideMatSymb(bound.view, styled, merge::LineColor);
  EXPECT_EQ(bound.view->currentList->pen(*bound.view).overrideMatSymb, styled);
  rd_overrideMatSymb(bound.view, styled, 0);
  EXPECT_EQ(bound.view->currentList->pen(*bound.view).overrideMatSymb, nullptr);

  rd_setEdgeOverride(bound.view, 0, styled, 0x11, 0x4000);
  EXPECT_EQ(edge.visible, rd_defineMatSymb(1, 2, 3, 0));
  EXPECT_EQ(edge.visibleOptions, 0x31);
  EXPECT_EQ(edge.hidden, styled);
  rd_setEdgeOverride(bound.view, 0, styled, 0x11, 0xA000);
  EXPECT_EQ(edge.visible, styled);
  EXPECT_EQ(edge.hidden, rd_defineMatSymb(1, 2, 1, 0));
  rd_setEdgeOverride(bound.view, 0, rd_defineMatSymbCI(1, 1, 0, 0, 1, 0), 0x1, 0x8000);
  EXPECT_TRUE(edge.visible == &defaultMatSymb && edge.hidden == &defaultMatSymb);
  rd_setEdgeOverrides(bound.view, 0, styled, 1, nullptr, 0, 0x123);
  EXPECT_TRUE(edge.visible == styled && edge.hidden == nullptr && edge.flags == 0x123);

  EXPECT_EQ(rd_setHighlightOverride(bound.view, styled, merge::LineColor, 3), 2u);
  EXPECT_EQ(bound.view->renderState.highlightSymbology, styled);
  rd_setHighlightOverride(bound.view, nullptr, merge::LineColor, 0);
  EXPECT_EQ(bound.view->renderState.highlightMerge, 0u);
}

TEST(ViewResources, LightsInvalidateToneTerms) {
  BoundView bound;
  auto& tone = bound.view->renderState.tone;
  const float white[] = {1, 1, 1};
  const double zero[] = {0, 0, 0};
  EXPECT_EQ(rd_haveLights(bound.view), 0);
  tone.current = tone.known = 1;
  rd_addLight(bound.view, white, 1, nullptr, zero, 0, 0);
  EXPECT_TRUE(tone.current && tone.known && rd_haveLights(bound.view));
  rd_addSolarLight(bound.view, white, zero);
  EXPECT_FALSE(tone.current || tone.known);
  EXPECT_EQ(bound.view->currentList->lights.tail()->direction.y, -1);
  rd_light(bound.view, nullptr, nullptr, 0, 0, white);
  EXPECT_EQ(bound.view->currentList->lights.head()->colour[2], 1);

  // While the window is painted only the ambient light changes.
  bound.view->windowContext->frameKind = 8;
  rd_deleteLights(bound.view);
  rd_addLight(bound.view, white, 1, zero, nullptr, 0, 0);
  EXPECT_EQ(bound.view->currentList->lights.head()->next->next, nullptr);
  bound.view->windowContext->frameKind = 0;
  rd_deleteLights(bound.view);
  EXPECT_EQ(rd_haveLights(bound.view), 0);
}

// The estimate is the same each time, between the ambient light and all lights together, and 0 in the dark.
TEST(ViewResources, SceneLuminanceComesFromTheLights) {
  BoundView bound;
  bound.paint();
  const auto kelvor = RDKelvor::create();
  const auto estimate = [&](LightRecord* lights) {
    std::copy_n(lights->colour, 4, bound.view->drawContext.ambient);
    kelvor->prepareSceneSampling(&bound.view->drawContext);
    kelvor->applyLights(lights);
    kelvor->prepareViewVolumeLighting();
    return calcSceneLuminance([&](size_t count, float* colours) { kelvor->sampleLitColours(count, colours); });
  };
  const LuminanceStats stats = estimate(defaultLights().head());
  EXPECT_GT(stats.logAverage, 0.03f);
  EXPECT_LT(stats.logAverage, stats.white);
  EXPECT_LT(stats.white, 1.5f);
  EXPECT_EQ(estimate(defaultLights().head()).logAverage, stats.logAverage);
  LightRecord dark;
  EXPECT_EQ(estimate(&dark).white, 0);
}

TEST(ViewResources, IndexedColoursFollowTheTable) {
  BoundView bound(40, 20);
  const uint32_t colors[] = {0x0000FF, 0x00FF00};  // red, green
  const double line[] = {0, 10, 0, 40, 10, 0};
  rd_defineColorTable(1, 2, colors, -1);
  EXPECT_EQ(rd_selectColorTable(bound.view, 9), 0);
  EXPECT_EQ(rd_selectColorTable(bound.view, 1), 1);
  RDElement* element =
      bound.element(rd_defineMatSymbCI(1, -1, 0, 0, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  EXPECT_EQ(rd_findElemMatSymbMaxCI(element), 1);
  EXPECT_EQ(bound.paint().at(20, 10), 0x00FF00u);
  rd_modifyColorTable(1, 1, 0xFF0000);
  EXPECT_EQ(bound.paint().at(20, 10), 0x0000FFu);
  rd_deleteColorTable(1);
  bound.paint();
  rd_deleteCache(bound.cache);
  EXPECT_EQ(rd_findElemMatSymbMaxCI(element), -1);
}

// What is drawn at once sees each change of the view's table, whoever drew with it since.
TEST(ViewResources, LinesDrawnAtOnceFollowTheTable) {
  BoundView bound(40, 20), other(40, 20);
  const uint32_t first[] = {0x0000FF}, second[] = {0x00FF00};
  rd_defineColorTable(1, 1, first, -1), rd_defineColorTable(2, 1, second, -1);
  const RDMatSymb* const indexed = rd_defineMatSymbCI(0, -1, 0, 0, 1, 0);
  const auto draw = [&](BoundView& in, double y) {
    const double line[] = {0, y, 0, 40, y, 0};
    rdi_displayLineStrip(in.view, nullptr, 2, line);
  };
  for (BoundView* in : {&bound, &other}) {
    rdi_beginPaint(in->view, 9, nullptr, nullptr, 1);
    rd_setViewMatSymb(in->view, indexed, 0);
    rd_selectColorTable(in->view, 1);
  }
  draw(bound, 2);
  rd_selectColorTable(bound.view, 2), draw(bound, 4);
  rd_selectColorTable(bound.view, 0), draw(bound, 6);
  rd_selectColorTable(bound.view, 1), draw(bound, 8);
  rd_modifyColorTable(1, 0, 0xFF0000), draw(other, 2), draw(bound, 10);
  rdi_endPaint(bound.view), rdi_endPaint(other.view);
  const Picture seen = bound.picture();
  const uint32_t colours[] = {0xFF0000, 0x00FF00, 0xFF7F7F, 0xFF0000, 0x0000FF};  // without a table the default one
  for (int i = 0; i < 5; ++i) EXPECT_EQ(seen.at(20, 2 + 2 * i), colours[i]) << i;
}

TEST(ViewResources, EveryTexelFormatIsSeen) {
  BoundView bound;
  const size_t bytes[] = {4, 4, 3, 3, 1, 1, 4, 4};
  const uint32_t seen[] = {0x285078, 0x785028, 0x285078, 0x785028, 0x282828, 0, 0x285078, 0x785028};
  rd_addBackdrop(bound.view, 4);
  for (uint32_t format = 0; format < 8; ++format) {
    if (format == 5) continue;  // only an alpha
    std::vector<uint8_t> texels;
    for (int i = 0; i < 64; ++i)
      for (size_t c = 0; c < bytes[format]; ++c) texels.push_back(uint8_t(c == 3 ? 255 : 40 * (c + 1)));
    rd_defineTexture(4, nullptr, 8, 8, 0, format, texels.data());
    EXPECT_EQ(bound.paint().at(30, 20), seen[format]) << format;
  }
}

// Their storage has sides of 8.
TEST(ViewResources, TilesOfAnySizeFillAFace) {
  uint32_t texels[25];
  for (size_t i = 0; i < 25; ++i) texels[i] = i % 5 == 4 || i >= 20 ? 0xFFFF0000 : 0xFF00FF00;
  const double corners[] = {0, 0, 0, 40, 0, 0, 40, 40, 0, 0, 40, 0}, whole[] = {1 / 40.0, 0, 0, 0, 1 / 40.0, 0};
  for (const auto define : {rd_defineTile, rd_defineIcon}) {
    define(6, nullptr, 5, 5, 0, 1, texels);
    rd_setFillTexture(6, 6, whole);
    BoundView bound(40, 40);
    bound.element(rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 6, 0),
                  [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    const Picture picture = bound.paint();
    EXPECT_EQ(picture.at(26, 26), 0x00FF00u);
    EXPECT_EQ(picture.at(37, 10), 0xFF0000u);
    EXPECT_EQ(picture.at(10, 37), 0xFF0000u);
  }
}

// A texture that changes its size, goes and comes back is still the backdrop.
TEST(ViewResources, BackdropFollowsItsTexture) {
  BoundView bound;
  const auto define = [](int side, uint32_t colour) {
    const std::vector<uint32_t> texels(size_t(side * side), colour);
    rd_defineTexture(3, nullptr, side, side, 0, 1, texels.data());
  };
  define(4, 0xFF112233);
  rd_addBackdrop(bound.view, 3);
  EXPECT_EQ(bound.paint().at(30, 20), 0x112233u);
  define(64, 0xFF445566);
  EXPECT_EQ(bound.paint().at(30, 20), 0x445566u);
  rd_deleteTexture(3);
  EXPECT_EQ(bound.paint().at(30, 20), 0xFFFFFFu);
  define(16, 0xFF778899);
  EXPECT_EQ(bound.paint().at(30, 20), 0x778899u);
}

}  // namespace
