// Characters cover as much of each pixel as their areas do, where lines and faces lie.
#include "tests/kelvor/glyphs.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <numeric>
#include <random>

#include "kelvor/raster/glyph_area.h"
#include "tests/kelvor/painter.h"

namespace {

TEST(GlyphArea, IsThatOfEachPixel) {
  constexpr int width = 24, height = 24;
  kelvor::GlyphArea area;
  const auto fill = [&](const std::vector<Vec2f>& loop, int left, int first, int rows, bool inside = false,
                        int seenFrom = 0, int seenEnd = 24) {
    std::vector<uint8_t> out(size_t(width * rows));
    area.begin(width, first, rows);
    area.see(seenFrom, seenEnd);
    for (size_t i = 0; i < loop.size(); ++i) {
      const Vec2f corner{float(left), 0}, from = loop[i] - corner, to = loop[(i + 1) % loop.size()] - corner;
      inside ? area.lineInside(from, to) : area.line(from, to);
    }
    area.write(out.data(), width);
    return out;
  };
  const auto half = fill({{1, 1}, {3, 1}, {3, 3}}, 0, 0, height);
  EXPECT_EQ(half[width + 1], 128);
  EXPECT_EQ(half[width + 2], 255);
  EXPECT_EQ(half[2 * width + 2], 128);
  EXPECT_EQ(half[2 * width + 1], 0);

  std::mt19937 random(3);
  for (int i = 0; i < 300; ++i) {
    const auto number = [&] { return float(random() % (i % 2 ? 2400 : 25)) / (i % 2 ? 100.0f : 1.0f); };
    const std::vector<Vec2f> loop{{number(), number()}, {number(), number()}, {number(), number()}};
    const auto whole = fill(loop, 0, 0, height);
    const double size = std::abs(cross(loop[1] - loop[0], loop[2] - loop[0])) / 2;
    EXPECT_NEAR(std::accumulate(whole.begin(), whole.end(), 0.0) / 255, size, 0.2) << i;
    const auto quick = fill(loop, 0, 0, height, true);
    for (size_t k = 0; k < whole.size(); ++k) EXPECT_NEAR(quick[k], whole[k], 1) << i;
    // Any rows alone have the same values, and columns nearly so.
    const int first = int(random() % height), left = int(random() % width);
    const auto rows = fill(loop, 0, first, height - first), columns = fill(loop, left, 0, height);
    EXPECT_TRUE(std::equal(rows.begin(), rows.end(), whole.begin() + width * first)) << i;
    auto seen = quick;
    std::fill_n(seen.begin(), width * first, uint8_t(0)), std::fill(seen.end() - width * 2, seen.end(), uint8_t(0));
    EXPECT_EQ(fill(loop, 0, 0, height, true, first, height - 2), seen) << i;
    for (int y = 0; y < height; ++y)
      for (int x = left; x < width; ++x)
        EXPECT_NEAR(columns[size_t(y * width + x - left)], whole[size_t(y * width + x)], 1) << i;
  }
}

// What comes again has a mask, as long as there is room; when most masks are of no use any more, others take theirs.
TEST(GlyphMasks, MakePlaceForOthers) {
  const Loop square({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
  kelvor::GlyphMasks masks;
  const auto hasMask = [&](int i) {
    kelvor::PlacedGlyph g{};
    g.shape = &square, g.pixels = 60;
    g.key = {
        square.id, uint8_t(i & 3), uint8_t(i >> 2 & 3), {int16_t(3500 + i / 16 % 64), 0, 0, int16_t(3500 + i / 1024)}};
    return masks.find(g) || masks.make(g, g.place().box(square));
  };
  EXPECT_FALSE(hasMask(0));
  EXPECT_TRUE(hasMask(0));
  int kept = 0;
  const auto drawAll = [&](int first) {
    masks.beginFrame(), kept = 0;
    for (int again = 0; again < 3; ++again)
      for (int i = first; i < first + 10000; ++i) kept += hasMask(i) && again == 2;
  };
  drawAll(0), drawAll(0);
  EXPECT_GT(kept, 3000);
  EXPECT_LT(kept, 6000) << "16 MB";
  const int before = kept;
  drawAll(20000);
  EXPECT_EQ(kept, 0);
  drawAll(20000), drawAll(20000);
  EXPECT_GE(kept, before * 9 / 10);
}

TEST(Glyphs, WildOnesAreHarmless) {
  constexpr float wild[] = {0, 0, 0, 1, 1, 2, -0.3f, 0.6f, 5, 9, -7, 1e-30f, 50, 3e5f, 1e7f, -1e9f, 1e30f};
  std::mt19937 random(7);
  const auto number = [&] { return wild[random() % std::size(wild)]; };
  Painter flat(40, 30), deep(40, 30);
  deep.perspective(1, 1, 0.1f, 100);
  for (int i = 0; i < 5000; ++i) {
    const Loop shape({{number(), number()}, {number(), number()}, {number(), number()}}, i % 3);
    const GlyphShape* const shapes[] = {&shape};
    const Vec3f at{number(), number(), -number()}, x{number(), number(), number()}, y{number(), number(), number()};
    for (Painter* p : {&flat, &deep}) p->kelvor->drawGlyphs({shapes, {&at, 1}, {&x, 1}, {&y, 1}});
  }
  for (const Painter* p : {&flat, &deep}) EXPECT_GT(p->painted(), 100u) << "some are not wild";
}

// The host may delete the font while characters wait: for other draws, or for what lies behind them.
TEST(Glyphs, OutliveTheirFont) {
  const std::pmr::vector<Vec2f> triangle{{0, 0}, {1, 0}, {0.5f, 1}}, other{{0.4f, 0.4f}, {0.5f, 0.4f}, {0.5f, 0.5f}};
  const Vec3f at{5, 45, -0.5f}, x{50, 0, 0}, y{0, -40, 0};
  for (const bool waitsForOthers : {false, true}) {
    Painter p;
    p.context.linesMayWait = waitsForOthers;
    auto font = std::make_unique<Loop>(triangle);
    const GlyphShape* const shape = font.get();
    (*p.kelvor).drawGlyphs({{&shape, 1}, {&at, 1}, {&x, 1}, {&y, 1}});
    EXPECT_EQ(p.painted(), 0u) << "it waits";
    font.reset();
    const Loop next(other);  // takes its memory
    next.loops(50);
    (*p.kelvor).settle();
    EXPECT_NEAR(double(p.painted()), 1000, 60) << waitsForOthers;
  }
}

// The middle of the ink.
Vec2f middle(const Painter& p) {
  double ink = 0, x = 0, y = 0;
  for (int v = 0; v < p.height; ++v)
    for (int u = 0; u < p.width; ++u) {
      const double part = 255 - (p.at(u, v) & 255);
      ink += part, x += u * part, y += v * part;
    }
  return {float(x / ink), float(y / ink)};
}

TEST(Glyphs, LieWhereLinesAndFacesDo) {
  const Loop bar({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
  for (const bool deep : {false, true})
    for (int turn = 0; turn < 8; ++turn) {
      const float angle = float(turn) * std::numbers::pi_v<float> / 4, c = std::cos(angle), s = std::sin(angle);
      Vec2f places[3];  // of a character, a face and a line, over many places between pixels
      constexpr int steps = 11;
      for (int i = 0; i < steps * steps; ++i) {
        const Vec2f at{32 + float(i % steps) / steps, 24 + float(i / steps) / steps};
        const auto point = [&](float along, float up) {
          const Vec2f q = at + Vec2f{c, s} * along + Vec2f{-s, c} * up;
          return deep ? Vec3f{(q.x - 32) / 32 * 2, (24 - q.y) / 24 * 2, -2} : Vec3f{q.x, q.y, -0.5f};
        };
        const std::array corners{point(0, -3), point(12, -3), point(12, 3), point(0, 3)};
        const std::array ends{point(0, 0), point(12, 0)};
        const Vec3f x = corners[1] - corners[0], y = corners[3] - corners[0];
        for (int kind = 0; kind < 3; ++kind) {
          Painter p;
          if (deep) p.perspective(1, 1, 0.5f, 10);
          p.setColor(0, 0, 0);
          const GlyphShape* const shape = &bar;
          constexpr uint16_t quad[] = {0, 1, 2, 3};
          if (kind == 0) p.kelvor->drawGlyphs({{&shape, 1}, {&corners[0], 1}, {&x, 1}, {&y, 1}});
          if (kind == 1) p.kelvor->setVertexArrays(4, corners.data()), p.kelvor->drawIndexed(4, 4, quad);
          if (kind == 2) p.kelvor->setVertexArrays(2, ends.data()), p.kelvor->drawLineStrings(0);
          ASSERT_GT(p.painted(), 5u) << deep << ' ' << turn << ' ' << kind;
          places[kind] = places[kind] + middle(p) * (1.0f / (steps * steps));
        }
      }
      for (const int other : {1, 2}) {
        EXPECT_NEAR(places[0].x, places[other].x, 0.25f) << deep << ' ' << turn << ' ' << other;
        EXPECT_NEAR(places[0].y, places[other].y, 0.25f) << deep << ' ' << turn << ' ' << other;
      }
    }
}

}  // namespace
