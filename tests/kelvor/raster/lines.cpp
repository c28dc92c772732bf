// Which pixels thin lines and points cover, in which order, and with which weights.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

#include "kelvor/raster/line.h"
#include "kelvor/raster/point.h"

namespace {

using namespace kelvor;

// Colours are added to black, so that the red of a pixel is its weight.
struct Canvas {
  int width, height;
  std::vector<float> depth, colour, ramp;
  KelvorDrawState state;
  LinePattern pattern;

  Canvas(int w, int h) : width(w), height(h), depth(size_t(w) * h, -257), colour(3 * depth.size()), ramp(256) {
    for (size_t i = 0; i < 256; ++i) ramp[i] = std::sqrt(float(i) * 0.003921569f);
    state.target = {w, h, depth.data(), nullptr, nullptr, colour.data(), nullptr};
    state.view = state.clip = {0, 0, w, h};
    state.depthTestOffset = 258, state.subpixelScale = 16, state.ramp = ramp.data();
    state.sourceTerms = {1, 1, 1, 1};
    pattern.init(0);
  }
  float weight(int x, int y) const { return colour[3 * (size_t(y) * width + x)]; }
  bool isDeep(int x, int y) const { return depth[size_t(y) * width + x] != -257; }
  bool painted(int x, int y) const { return weight(x, y) > 0 || isDeep(x, y); }
  std::string text() const {
    std::string all;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        if (painted(x, y)) all += '(' + std::to_string(x) + ',' + std::to_string(y) + ')';
    return all;
  }
  void line(float ax, float ay, float bx, float by, bool smooth = false) {
    Corner a{ax, ay, 0, {}, {}, {}}, b{bx, by, 0, {}, {}, {}};
    state.smoothed = smooth;
    const Steps steps = plan(a, b, state, true, pattern);
    pattern.pass({ax, ay}, {bx, by}, smooth);
    const Features f{.target = Target::Float, .depthWrite = true, .soft = smooth};
    (smooth ? smoothedLines : steppedLines)[number(f)](state, a, b, steps);
  }
  void disc(float x, float y, int size, bool hard = false) {
    Disc d{size, hard, nullptr};
    std::vector<float> weights(d.room());
    d.weights = weights.data();
    for (int row = 0; !weights.empty() && row < size; ++row)
      discRow(size, row, 0, size, hard, state.ramp, d.weights + row * size);
    const Features f{.target = Target::Float, .depthWrite = true, .soft = true};
    discPoints[number(f)](state, {x, y, 0, {}, {}, {}}, d);
  }
};

TEST(Lines, SteppedPixels) {
  struct Case {
    float ax, ay, bx, by;
    bool anchored;
    const char* pixels;
  };
  const Case cases[] = {
      {0, 0, 4, 2, false, "(0,0)(1,1)(2,1)(3,2)(4,2)"},
      {4, 2, 0, 0, false, "(0,0)(1,0)(2,1)(3,1)(4,2)"},
      {4, 2, 0, 0, true, "(0,0)(1,1)(2,1)(3,2)(4,2)"},
      {0, 0, 2, 4, false, "(0,0)(1,1)(1,2)(2,3)(2,4)"},
      {1.2f, 4.5f, 8.7f, 4.5f, false, "(1,5)(2,5)(3,5)(4,5)(5,5)(6,5)(7,5)(8,5)(9,5)"},
      {4.5f, 1.2f, 4.5f, 3.7f, false, "(5,1)(5,2)(5,3)(5,4)"},
      {3.2f, 2.1f, 3.21f, 2.11f, false, "(3,2)"},
      {-10, 5, -5, 6, false, ""},
      {-4, -2, 4, 2, false, "(0,0)(1,1)(2,1)(3,2)(4,2)"},
      {2, 2, NAN, 3, false, ""},
      {2, 2, 3e38f, 3, false, ""},
  };
  for (const Case& c : cases) {
    Canvas canvas(12, 8);
    canvas.state.useScaledPattern = c.anchored;
    canvas.line(c.ax, c.ay, c.bx, c.by);
    EXPECT_EQ(canvas.text(), c.pixels) << c.ax << ' ' << c.ay << ' ' << c.bx << ' ' << c.by;
  }
}

TEST(Lines, SmoothedPairs) {
  Canvas falling(14, 4);
  falling.line(0, 1, 12, -3, true);
  for (int x = 1; x < 14; ++x) EXPECT_EQ(falling.painted(x, 0), x < 6) << x;  // it leaves over the top

  Canvas above(6, 4);
  above.line(0, -0.25f, 4, -0.25f, true);
  EXPECT_FLOAT_EQ(above.weight(2, 0), above.ramp[191]);
  EXPECT_FALSE(above.painted(2, 1));
}

// What comes behind a line goes on under its soft edges, but never breaks it.
TEST(Lines, TakeTheDepthWhereTheyCoverHalfOfAPixel) {
  Canvas s(30, 8);
  s.line(0, 2.03f, 20, 4.03f, true);
  for (int x = 0; x <= 20; ++x)
    for (int y = 0; y < 8; ++y)
      EXPECT_EQ(s.isDeep(x, y), std::abs(float(y) - (2.03f + float(x) * 0.1f)) < 0.5f) << x << ' ' << y;
}

// However many points a line has, it has each pixel once, and its dashes keep their length.
TEST(Lines, OfShortSegmentsLookLikeLongOnes) {
  for (const bool smooth : {true, false})
    for (const uint32_t mask : {0u, 0xFF00FF00u, 0xFE10FE10u})
      for (const Vec2f way : {Vec2f{90, 20}, {-90, 35}, {31, -90}, {80, 80}}) {
        const Vec2f start = way.x < 0 ? Vec2f{95.3f, 3.6f} : way.y < 0 ? Vec2f{3.3f, 95.6f} : Vec2f{3.3f, 3.6f};
        Canvas one(100, 100), many(100, 100);
        one.pattern.init(mask), many.pattern.init(mask);
        one.line(start.x, start.y, start.x + way.x, start.y + way.y, smooth);
        const auto at = [&](int i) { return start + way * (float(i) / 250); };
        for (int i = 0; i < 250; ++i) many.line(at(i).x, at(i).y, at(i + 1).x, at(i + 1).y, smooth);
        const auto ink = [](const Canvas& c) { return std::accumulate(c.colour.begin(), c.colour.end(), 0.0f) / 3; };
        EXPECT_NEAR(ink(many), ink(one), 3) << smooth << ' ' << mask << ' ' << way.x;
      }
}

TEST(Points, Discs) {
  Canvas small(24, 24);
  small.disc(10, 20, 3);
  EXPECT_FLOAT_EQ(small.weight(10, 20), 1);
  EXPECT_NEAR(small.weight(11, 20), 0.8165, 1e-4);
  EXPECT_NEAR(small.weight(9, 19), 0.5049, 1e-4);
  EXPECT_FALSE(small.painted(8, 20));

  Canvas edge(24, 24);
  edge.disc(0.6f, 20, 3);
  EXPECT_FLOAT_EQ(edge.weight(1, 20), 1);

  Canvas large(120, 120);
  large.disc(100, 100, 33);
  EXPECT_NEAR(large.weight(116, 100), 0.8165, 1e-4);
  EXPECT_FLOAT_EQ(large.weight(89, 89), 1);
  EXPECT_FALSE(large.painted(88, 88));

  Canvas hard(24, 24);
  hard.disc(10, 10, 4, true);
  EXPECT_EQ(std::count(hard.depth.begin(), hard.depth.end(), 0.0f), 12);  // without the corners
  EXPECT_FLOAT_EQ(hard.weight(9, 10), 1);
}

// Neighbouring parts of a picture, repainted apart, show what one paint shows.
TEST(Points, PartsOfADiscJoin) {
  for (const int size : {9, 300}) {
    Canvas whole(40, 40), parts(40, 40);
    whole.disc(20.3f, 17.8f, size);
    parts.state.clip.right = 19, parts.disc(20.3f, 17.8f, size);
    parts.state.clip = {19, 0, 40, 40}, parts.disc(20.3f, 17.8f, size);
    EXPECT_EQ(whole.colour, parts.colour);
    EXPECT_EQ(whole.depth, parts.depth);
  }
}

}  // namespace
