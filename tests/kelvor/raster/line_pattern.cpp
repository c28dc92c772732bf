#include "kelvor/raster/line_pattern.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using kelvor::LinePattern;

std::string pixels(LinePattern& pattern, int n) {
  std::string all;
  while (n--) all += pattern.nextPixel() ? '#' : '.';
  return all;
}
std::string repeated(int n, const std::string& s) {
  std::string all;
  while (n--) all += s;
  return all;
}

TEST(LinePattern, Steps) {
  LinePattern p;
  p.init(0);
  EXPECT_EQ(pixels(p, 40), repeated(40, "#"));
  p.init(0xF0F0F0F0);
  EXPECT_EQ(pixels(p, 40), repeated(5, "####...."));
  p.restart();
  EXPECT_EQ(pixels(p, 5), "####.");
  p.init(0x80000000, 3);
  EXPECT_EQ(pixels(p, 192), repeated(2, "###" + std::string(93, '.')));
  p.init(0xA0000000, 3);
  p.setPositionModulo(100);  // the second pixel of the second bit
  EXPECT_EQ(pixels(p, 6), "..###.");
  p.init(0xF0F0F0F0, 1.25f);
  EXPECT_EQ(pixels(p, 80), repeated(8, "#####....."));
  p.init(0xAAAAAAAA, 1.5f);
  EXPECT_EQ(pixels(p, 96), repeated(32, "##."));
  p.init(0x80000000, 0);
  EXPECT_EQ(pixels(p, 2), "#.");
}

TEST(LinePattern, SlantedLinesTakeShorterOnes) {
  struct Case {
    uint32_t mask;
    bool xMajor;
    float a, b;
    const char* period;
  };
  const Case cases[] = {
      {0xE0E0E0E0, true, 10, 2, "###.....###....."},  {0xE0E0E0E0, true, 10, 4, "###....###....."},
      {0xE0E0E0E0, true, 10, 5, "###....###...."},    {0xE0E0E0E0, false, 7, 10, "##....##....."},
      {0xE0E0E0E0, false, 9, 10, "##....##...."},     {0xE0E0E0E0, true, 10, 10, "##...##...."},
      {0xE1E1E1E1, true, 10, 10, "###....####....#"}, {0xE0E0E0E0, true, 0, 10, "###.....###....."},
  };
  for (const Case& c : cases) {
    const std::string period = c.period;
    LinePattern p;
    p.init(c.mask);
    p.foreshorten(c.xMajor, c.a, c.b);
    EXPECT_EQ(pixels(p, int(2 * period.size())), period + period);
    p.restoreMaskRescaled(), p.restart();
    const std::string whole = c.mask == 0xE1E1E1E1 ? "###....####....#" : "###.....###.....";
    EXPECT_EQ(pixels(p, 32), whole + whole);
  }
}

// Along a strip the dashes go on where the last segment left them, as nearly as the lengths allow.
TEST(LinePattern, KeepsItsPlaceBetweenSegments) {
  LinePattern p;
  p.init(0xFFE0FFE0);  // 11 on, 5 off
  pixels(p, 19);       // bit 20, the fourth of the second dash
  p.foreshorten(true, 10, 9);
  EXPECT_EQ(pixels(p, 12), "######....##") << "from bit 3 of 12";
  p.init(0xFFE0FFE0);
  pixels(p, 16);  // the first bit of the second dash
  p.foreshorten(true, 10, 9);
  EXPECT_EQ(pixels(p, 3), "###");
  p.init(0xFFE0FFE0);
  for (const Vec2f nowhere : {Vec2f{5, NAN}, {NAN, 5}, {5, INFINITY}}) p.pass({}, nowhere, true);
  EXPECT_EQ(pixels(p, 12), "###########.");
}

TEST(LinePattern, WideLinesTakeBolderOnes) {
  EXPECT_EQ(kelvor::substituteVariant(0x80808080), 0xC0C0C0C0);
  EXPECT_EQ(kelvor::substituteVariant(0x12345678), 0x12345678u);

  float ramp[256], steps[kelvor::patternSteps];
  for (int i = 0; i < 256; ++i) ramp[i] = float(i);
  const auto between = [&](bool from, bool to) {
    const float* const first = steps + 16 * from + 8 * to;
    return std::vector<float>(first, first + 8);
  };
  const std::vector<float> off(8, 0), on(8, 1);
  kelvor::setPatternSteps(nullptr, steps);
  EXPECT_EQ(between(false, true), off);
  EXPECT_EQ(between(true, false), on);
  kelvor::setPatternSteps(ramp, steps);
  EXPECT_EQ(between(false, false), off);
  EXPECT_EQ(between(true, true), on);
  EXPECT_EQ(between(true, false), std::vector<float>({1, 223, 191, 159, 127, 95, 63, 31}));
  EXPECT_EQ(between(false, true), std::vector<float>({0, 31, 63, 95, 127, 159, 191, 223}));
}

}  // namespace
