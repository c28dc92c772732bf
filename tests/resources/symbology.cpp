// Symbologies: definition, interning, merging, colour indices.
#include "resources/symbology.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "rendara/resources.h"
#include "resources/color_table.h"
#include "resources/definitions.h"
#include "resources/gradient.h"
#include "resources/material.h"

namespace {

TEST(Symbology, DefinersFillTheRecord) {
  const struct {
    const char* what;
    const MatSymb* symbology;
    uint32_t flags, line, fill;
    int32_t width;
    float start, end;
  } cases[] = {
      {"plain", rd_defineMatSymb(0xC0, 0xFFC080, 3, 0), 0, 0xC0, 0xFFC080, 3, 0, 0},
      {"width 0", rd_defineMatSymb(1, 2, 0, 0), symb::WidthDefaulted, 1, 2, 1, 0, 0},
      {"white", rd_defineMatSymb(0xFFFFFF, 0x80FFFFFF, 1, 0), symb::LineWhite | symb::FillWhite | symb::FillTransparent,
       0xFFFFFF, 0x80FFFFFF, 1, 0, 0},
      {"invisible line takes the fill", rd_defineMatSymb(0xFF000001, 0x000002, 1, 0), 0, 2, 2, 1, 0, 0},
      {"invisible fill", rd_defineMatSymb(0xFF000001, 0xFF000002, 1, 0),
       symb::FillInvisible | symb::FillTransparent | symb::LineTransparent, 0xFF000001, 0xFF000002, 1, 0, 0},
      {"index keeps an invisible line", rd_defineMatSymbCI(5, -1, 0xFFFFFFFF, 0x2, 1, 0),
       symb::LineIndex | symb::LineTransparent, 0xFF000005, 2, 1, 0, 0},
      {"index is cut to 24 bits", rd_defineMatSymbCI(-1, 0x7FFFFFFF, 1, 0, 1, 0), symb::FillIndex, 1, 0xFFFFFF, 1, 0,
       0},
      {"world widths", rd_defineFullMatSymb(1, 2, 0, 0, 2, 4, 1, nullptr, 0, 0),
       symb::WorldWidth | symb::WorldWidthOption, 1, 2, 0, 1, 2},
      {"no world widths", rd_defineFullMatSymb(1, 2, 0, 0, 1e-7, 0, 0, nullptr, 0, 0), symb::WidthDefaulted, 1, 2, 1, 0,
       0},
      {"blank", rd_defineBlankMatSymb(0xFFFFFFFF),
       symb::Blank | symb::FillTransparent | symb::FillInvisible | symb::LineWhite | symb::FillWhite, 0xFFFFFFFF,
       0xFFFFFFFF, 0, 0, 0},
      {"blank index", rd_defineBlankMatSymbCI(7, 0x10000000),
       symb::Blank | symb::LineIndex | symb::FillIndex | symb::FillTransparent, 0x10000007, 0x10000007, 0, 0, 0},
      {"wireframe only", rd_defineWFOnlyMatSymb(0xFFFFFF, 0, 0),
       symb::WireframeOnly | symb::FillInvisible | symb::WidthDefaulted | symb::LineWhite, 0xFFFFFF, 0, 1, 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    EXPECT_EQ(c.symbology->flags, c.flags);
    EXPECT_EQ(c.symbology->lineColor, c.line);
    EXPECT_EQ(c.symbology->fillColor, c.fill);
    EXPECT_EQ(c.symbology->width, c.width);
    EXPECT_EQ(c.symbology->startHalfWorldWidth, c.start);
    EXPECT_EQ(c.symbology->endHalfWorldWidth, c.end);
  }
  const MatSymb* indices = rd_defineMatSymbCI(5, 9, 0, 0x80000000, 1, 0);
  EXPECT_EQ(indices->colorIndex, 9);
  EXPECT_EQ(indices->lineRgba[1], 0.5f);
  EXPECT_EQ(indices->fillRgba[3], 128 / 255.0f);
  EXPECT_EQ(rd_defineMatSymbExt(1, 2, 1, 0, 0, 0, 0, 77, 0)->extSymbology, nullptr) << "not defined";
  rd_defineLineFinishes(77, 0, 0, 0);
  EXPECT_EQ(rd_defineMatSymbExt(1, 2, 1, 0, 0, 0, 0, 77, 0)->extSymbology, findExtSymbology(77));
}

TEST(Symbology, EqualDefinitionsShareOneRecordAcrossThreads) {
  constexpr int count = 300;
  std::atomic<const MatSymb*> shared[count] = {};
  std::atomic<int> different = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < count; ++i) {
        const MatSymb* s = rd_defineFullMatSymb(i, 5, 1 + i % 3, 1 + i % 7, 0, 0, 0, nullptr, 1 + i % 5, 1 + i % 4);
        const MatSymb* merged = mergeMatSymb(s, rd_defineMatSymb(0x123456, 0, 1, 0), merge::LineColor);
        const MatSymb* first = nullptr;
        if (!shared[i].compare_exchange_strong(first, merged) && first != merged) ++different;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(different, 0);
  EXPECT_NE(rd_defineMatSymb(1, 2, 3, 4), rd_defineMatSymb(1, 2, 3, 5));
}

TEST(Symbology, MergeTakesWhatTheModeNames) {
  const MatSymb* base = rd_defineFullMatSymb(0x10000001, 0x20000002, 2, 3, 0, 0, 0, nullptr, 1, 1);
  const MatSymb* over = rd_defineFullMatSymb(0x30000004, 0x40000005, 6, 7, 0, 0, 0, nullptr, 2, 2);
  const MatSymb* world = rd_defineMatSymbExt(0x10000001, 0x20000002, 0, 0, 4, 4, 0, 0, 0);
  const MatSymb* blank = rd_defineBlankMatSymb(0x50000008);
  const MatSymb* blank2 = rd_defineBlankMatSymb(0x60000009);
  const struct {
    const char* what;
    const MatSymb *base, *over;
    uint32_t mode;
    uint32_t line, fill;
    int32_t width;
  } cases[] = {
      {"nothing", base, over, 0, 0x10000001, 0x20000002, 2},
      {"line colour", base, over, merge::LineColor, 0x10000004, 0x20000002, 2},
      {"line transparency", base, over, merge::LineTransparency, 0x30000001, 0x20000002, 2},
      {"both", base, over, merge::LineColor | merge::LineTransparency, 0x30000004, 0x20000002, 2},
      {"fill colour", base, over, merge::FillColor, 0x10000001, 0x20000005, 2},
      {"fill transparency", base, over, merge::FillTransparency, 0x10000001, 0x40000002, 2},
      {"width", base, over, merge::Width, 0x10000001, 0x20000002, 6},
      {"no width", base, world, merge::Width, 0x10000001, 0x20000002, 1},
      {"no world widths", world, base, merge::WorldWidths, 0x10000001, 0x20000002, 1},
      {"blank override", base, blank, ~0u, 0x10000001, 0x20000002, 2},
      {"blank base", blank, over, merge::FillColor, 0x50000008, 0x50000008, 0},
      {"both blank", blank, blank2, merge::FillColor, 0x50000009, 0x50000009, 0},
      {"into blank", blank, over, merge::IntoBlank | merge::FillTransparency, 0x40000008, 0x40000008, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const MatSymb* merged = mergeMatSymb(c.base, c.over, c.mode);
    EXPECT_EQ(merged->lineColor, c.line);
    EXPECT_EQ(merged->fillColor, c.fill);
    EXPECT_EQ(merged->width, c.width);
    EXPECT_EQ(mergeMatSymb(c.base, c.over, c.mode), merged);
  }
  const MatSymb* all = mergeMatSymb(base, over, merge::Style | merge::Extended | merge::Material);
  EXPECT_EQ(all->lineStyle->id, 7u);
  EXPECT_EQ(all->extSymbology->id, 2u);
  EXPECT_EQ(all->renderMaterial->id, 2u);
  EXPECT_TRUE(all->flags & symb::MaterialOverridden);

  EXPECT_EQ(mergeMatSymb(base, nullptr, ~0u), base);
  EXPECT_EQ(mergeMatSymb(nullptr, over, ~0u), over);
  const MatSymb* looks = mergeMatSymb(&emptyMatSymb, over, merge::IntoEmpty);
  EXPECT_EQ(looks->lineColor, 0x30000004u);
  EXPECT_EQ(looks->width, 6);
  EXPECT_FALSE(looks->flags & (symb::Empty | symb::LineOverridden));
}

TEST(Symbology, IndicesAreLookedUpInATable) {
  const uint32_t colors[] = {0xFFFFFF, 0xFFFFFF, 0x80030201, 0xFF000000};
  rd_defineColorTable(1, 4, colors, 1);
  const ColorTable* table = definitions<ColorTable>().refer(1);  // as a view does
  const auto resolve = [&](int line, int fill, uint32_t color) {
    return makeOverrideMatSymb(rd_defineMatSymbCI(line, fill, color, color, 1, 0), table);
  };
  EXPECT_EQ(resolve(0, 1, 0)->flags, uint32_t(symb::LineWhite | symb::LineTableWhite))
      << "the exempt index is unmarked";
  EXPECT_EQ(resolve(2, -1, 0)->lineColor, 0x80030201u);
  EXPECT_EQ(resolve(2, -1, 0x10000000)->lineColor, 0x10030201u) << "its own transparency holds";
  EXPECT_TRUE(resolve(-1, 3, 0)->flags & symb::FillInvisible);
  EXPECT_EQ(resolve(4, -1, 0)->lineColor, 4u) << "outside the table";
  EXPECT_EQ(makeOverrideMatSymb(rd_defineMatSymbCI(1, 1, 0, 0, 1, 0), nullptr), &defaultMatSymb);

  EXPECT_EQ(rd_modifyColorTable(1, 4, 0) + rd_modifyColorTable(1, -1, 0) + rd_modifyColorTable(2, 0, 0), 0);
  EXPECT_EQ(rd_modifyColorTable(1, 0, 0x123), 1);
  EXPECT_EQ(resolve(0, -1, 0)->lineColor, 0x123u);
  rd_deleteColorTable(1);
  EXPECT_EQ(findColorTable(1), nullptr);
  EXPECT_EQ(resolve(0, -1, 0), &defaultMatSymb) << "a view may still have the table";
}

TEST(Symbology, DerivedOnesGoWhenNothingUsesThem) {
  const uint32_t colors[] = {0};
  rd_defineColorTable(1, 1, colors, -1);
  const MatSymb* const indexed = rd_defineMatSymbCI(0, 0, 0, 0, 1, 0);
  const auto resolve = [&](uint32_t color) {
    rd_modifyColorTable(1, 0, color);
    return makeOverrideMatSymb(indexed, findColorTable(1));
  };
  const MatSymb *const used = resolve(1), *const given = resolve(2);
  EXPECT_EQ(rd_defineMatSymb(2, 2, 1, 0), given) << "the host has it now";
  int trims = 0;
  const auto trim = [&] {
    trimSymbologies([&](FunctionRef<void(const MatSymb*)> use) { ++trims, use(used), use(nullptr); });
  };
  trim();
  EXPECT_EQ(trims, 0) << "too few";
  for (uint32_t color = 3; color < 20000; ++color) resolve(color), trim();
  EXPECT_GT(trims, 1);
  EXPECT_LT(trims, 20) << "each looks at all that views draw";
  EXPECT_EQ(resolve(1), used);
  EXPECT_EQ(resolve(2), given);
}

TEST(Symbology, DeletedDefinitionsStartAfresh) {
  const uint32_t colors[] = {1, 2, 3}, stops[] = {1, 2};
  const auto define = [&] {
    rd_defineTexture(1, "t", 1, 1, 0, 4, colors);
    rd_defineColorTable(1, 3, colors, 0);
    rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
    rd_defineLineDashLengths(1, 0, nullptr);
    GradientFill* gradient = rd_defineGradientFill(0, 0, 1, 2, stops, nullptr, nullptr, nullptr);
    const MatSymb* s = rd_defineFullMatSymb(1, 2, 3, 4, 0, 0, 0, gradient, 1, 1);
    EXPECT_EQ(mergeMatSymb(&defaultMatSymb, s, merge::Material)->renderMaterial, s->renderMaterial);
    EXPECT_EQ(mergeMatSymb(&defaultMatSymb, s, merge::Material)->renderMaterial->texture, findTexture(1));
    EXPECT_EQ(rd_defineCIFormat(1, 3, colors), -1);
    EXPECT_EQ(rd_defineCIFormat(2, 2, colors), -2);
  };
  deleteAllDefinitions();
  define();
  const MatSymb* const looks = rd_defineMatSymb(7, 7, 1, 0);
  GradientFill* const gradient = rd_defineGradientFill(0, 0, 1, 2, stops, nullptr, nullptr, nullptr);
  EXPECT_TRUE(liveMatSymb(looks) == looks && liveGradient(gradient) == gradient);
  deleteAllDefinitions();
  EXPECT_FALSE(liveMatSymb(looks) || liveGradient(gradient));
  EXPECT_EQ(rd_defineFullMatSymb(1, 2, 3, 4, 0, 0, 0, gradient, 0, 0)->fillWord, nullptr);
  EXPECT_FALSE(rd_haveTexture(1) || rd_haveExtendedSymbology(1) || findColorTable(1) || findRenderMaterial(1));
  define();
}

}  // namespace
