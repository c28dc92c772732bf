// Memory that the process gives back while it runs.
#include <gtest/gtest.h>
#include <malloc.h>

#include "rendara/images.h"
#include "resources/material.h"
#include "tests/support/bound_view.h"

namespace {

// A texture on an icon and in a material, and a material of the view: both deleted while they are in use, as a host
// does that replaces them again and again.
TEST(Trim, DeletedDefinitionsGiveTheirMemoryBackWhenNothingUsesThem) {
  BoundView bound;
  constexpr uint32_t rounds = 100'000, texel = 0xFF0000FF;
  const double at[] = {30, 20, 0};
  const RDMatSymb* const black = rd_defineMatSymb(0, 0, 1, 0);
  RDElement* last = nullptr;
  size_t before = 0;
  const auto memory = [&] { return rd_paintFrame(bound.view, 9, nullptr, nullptr), mallinfo2().uordblks; };
  for (uint32_t i = 1; i <= rounds; ++i) {
    rd_defineIcon(i, "icon", 1, 1, 0, 0, &texel);
    rd_defineFullRenderMaterial(i, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
    rd_setRenderTexture(i, i, 0, nullptr, 0, 0);
    rd_setFillTexture(i, i, nullptr);
    rd_setMonochromeStyle(bound.view, 0, 0xFF, i);
    rd_defineColorTable(i, 1, &texel, -1), rd_selectColorTable(bound.view, i);
    if (last) rd_deleteElement(last);
    last = bound.element(black, [&](RDElement* e) { rd_addIcon(e, i, i, at, nullptr); });
    rd_deleteTexture(i), rd_deleteRenderMaterial(i), rd_deleteExtendedSymbology(i), rd_deleteColorTable(i);
    if (i % 100 == 0) rd_paintFrame(bound.view, 9, nullptr, nullptr);
    if (i == 2000) before = memory();
  }
  EXPECT_LT(memory(), before + 1'000'000);
  // What is still used stays, and shows what is defined anew.
  EXPECT_TRUE(findTexture(rounds) && findRenderMaterial(rounds) && !findTexture(1) && !findRenderMaterial(1));
  rd_defineIcon(rounds, "icon", 1, 1, 0, 0, &texel);
  const Picture picture = bound.paint();
  EXPECT_LT(picture.count(0xFFFFFF), picture.pixels.size());
}

TEST(Trim, WhatALargePictureNeededGoesWithItsWindow) {
  const auto memoryAfter = [](int width, int height) {
    {
      BoundView bound(width, height);
      rd_viewSmooth(bound.view, 0, 1);
      for (const uint32_t colour : {0xFF, 0xFF00})
        bound.element(rd_defineMatSymb(colour, 0, 5, 0), [&](RDElement* e) {
          const double line[] = {colour == 0xFF ? 0. : width, 0, 0, colour == 0xFF ? width : 0., double(height), 0};
          rd_addLineStrip(e, 2, line);
        });
      bound.paint();
    }
    const struct mallinfo2 now = mallinfo2();
    return now.uordblks + now.hblkhd;
  };
  const size_t before = memoryAfter(100, 80), pixels = 2000 * 1500;
  if (rd_isContextAccelerated(nullptr)) GTEST_SKIP() << "devices have memory of their own";
  EXPECT_LT(memoryAfter(2000, 1500), before + pixels);
}

}  // namespace
