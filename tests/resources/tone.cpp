// Luminance and tone mapping of float images.
#include "resources/tone.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

#include "rendara/resources.h"

namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN(), inf = std::numeric_limits<float>::infinity();

TEST(Tone, LuminanceOfImages) {
  // Two grey pixels, one black, one outside the row.
  const float rgb[] = {0.5f, 0.5f, 0.5f, 0.125f, 0.125f, 0.125f, 0, 0, 0, 9, 9, 9};
  LuminanceStats stats = calcLuminanceStats(3, 1, 4, rgb);
  EXPECT_NEAR(stats.logAverage, 0.25f, 1e-6);
  EXPECT_NEAR(stats.white, 0.5f, 1e-6);
  const float alpha[] = {0.5f, 0, 1, 1};
  stats = calcLuminanceStats(3, 1, 4, rgb, alpha);
  EXPECT_NEAR(stats.white, 1, 1e-6);
  const float bad[] = {nan, 0, 0, inf, 1, 1, -1, -1, -1, 0.5f, 0.5f, 0.5f};
  EXPECT_NEAR(calcLuminanceStats(4, 1, 4, bad).logAverage, 0.5f, 1e-6);
  EXPECT_EQ(calcLuminanceStats(1, 1, 1, bad).white, 0);
  EXPECT_EQ(calcLuminanceStats(-1, 2, size_t(-1), nullptr).white, 0);

  // A large image is measured as exactly as a small one.
  const std::vector<float> large(3 * 4000 * 3000, 0.18f);
  EXPECT_NEAR(calcLuminanceStats(4000, 3000, 4000, large.data()).logAverage, 0.18f, 1e-6);

  ToneTerms terms;
  terms.set({0.5f, 0.5f});
  terms.derive();
  EXPECT_FLOAT_EQ(terms.scale, 0.36f);
  EXPECT_FLOAT_EQ(terms.whiteTerm, 1 / (0.18f * 0.18f));
  terms.set({});
  terms.derive();
  EXPECT_TRUE(terms.scale == 1 && terms.whiteTerm == 1);
}

TEST(Tone, PixelsCountByTheirAlpha) {
  const float rgb[] = {0.05f, 0.05f, 0.05f, 0.5f, 0.5f, 0.5f}, alpha[] = {0.5f, 0.5f};
  float average = 0, white = 0;
  rd_calcLuminanceValuesImage(2, 1, rgb, alpha, &average, &white);
  EXPECT_NEAR(average, std::sqrt(0.1f), 1e-3);
  EXPECT_NEAR(white, 1, 1e-3);
  uint32_t out;
  rd_calcLuminanceValuesImage(2, 1, nullptr, nullptr, &average, &white);
  rd_calcLuminanceValuesImage(2, 1, rgb, nullptr, nullptr, nullptr);
  rd_toneMapImage(0, 1, 1, nullptr, nullptr, nullptr, &out);
  rd_toneMapImage(0, 1, 1, rgb, nullptr, nullptr, nullptr);
}

TEST(Tone, Bytes) {
  const struct {
    float v;
    int byte;
  } cases[] = {{0, 0},  {1, 255}, {0.5f, 128}, {126.5f / 255, 127}, {0.49999997f / 255, 0},
               {-1, 0}, {7, 255}, {nan, 0},    {inf, 255},          {-inf, 0}};
  for (const auto& c : cases) {
    EXPECT_EQ(channelToByte(c.v), c.byte) << c.v;
    const float rgb[] = {c.v, c.v, c.v};
    uint32_t out = 0;
    toneMapBuffer(0, nullptr, nullptr, 1, 1, rgb, nullptr, false, nullptr, nullptr, 0, &out);
    EXPECT_EQ(out, uint32_t(c.byte) * 0x10101) << c.v;
  }
  const float bright[] = {4, 2, 1};
  uint32_t out = 0;
  toneMapBuffer(0, nullptr, nullptr, 1, 1, bright, nullptr, false, nullptr, nullptr, 0, &out);
  EXPECT_EQ(out, 0xFF8040u) << "it keeps its hue";
}

TEST(Tone, MapsByTheTerms) {
  ToneTerms terms;
  terms.scale = 2;
  terms.whiteTerm = 0.25f;  // white is 1
  const float rgb[] = {1, 1, 1, 0.25f, 0.25f, 0.25f, 1, 0.5f, 0.25f, -1, -1, -1, nan, 0.5f, inf};
  uint32_t out[5];
  toneMapBuffer(3, &terms, nullptr, 5, 1, rgb, nullptr, false, nullptr, nullptr, 0, out);
  EXPECT_EQ(out[0], 0xFFFFFFu);
  EXPECT_EQ(out[1] & 255, 96u);  // 0.5 * (1 + 0.125) / 1.5 = 0.375
  EXPECT_EQ(out[2] >> 16, 255u) << "dimmed as a whole";
  EXPECT_NEAR(int(out[2] >> 8 & 255), 128, 1);
  EXPECT_NEAR(int(out[2] & 255), 64, 1);
  EXPECT_EQ(out[3], 0u);

  terms.gamma = 2;
  const float alpha[] = {1, 0.5f, 0, 1, 1}, depth[] = {-257, 0.3f, nan, -257, 1};
  toneMapBuffer(3, &terms, nullptr, 5, 1, rgb, alpha, false, nullptr, depth, 0, out);
  EXPECT_EQ(out[1], 0x80000000u | uint32_t(std::lround(std::sqrt(0.375) * 255)) * 0x10101u);
  toneMapBuffer(0, nullptr, nullptr, 5, 1, rgb, nullptr, false, nullptr, depth, 0, out);
  EXPECT_EQ(out[0] >> 24, 0u);
  EXPECT_EQ(out[1] >> 24, 255u);
}

TEST(Tone, FindsTheLightOfAPictureHoweverBrightItsWhiteIs) {
  for (const float white : {1.0f, 1e3f, 1e9f, 1e30f}) {
    ToneTerms terms;
    terms.set({1, white});
    terms.derive();
    float light[] = {0.2f, 0.4f, 0.6f, 0, 0, 0, 1, 1, 1};
    for (float* rgb : {light, light + 3, light + 6}) terms.unmap(rgb);
    uint32_t out[3];
    toneMapBuffer(3, &terms, nullptr, 3, 1, light, nullptr, false, nullptr, nullptr, 0, out);
    EXPECT_EQ(out[0], 0x336699u) << white;
    EXPECT_EQ(out[1], 0u) << white;
    EXPECT_EQ(out[2], 0xFFFFFFu) << white;
  }
}

TEST(Tone, CompositesOverABackgroundOrThePicture) {
  const float rgb[] = {0.4f, 0.4f, 0.4f, 0.2f, 0.2f, 0.2f, 9, 9, 9}, alpha[] = {1, 0.5f, 0}, paper[] = {0, 1, 0};
  uint32_t out[] = {0x11223344, 0x110000FF, 0x55667788};
  toneMapBuffer(0, nullptr, nullptr, 3, 1, rgb, alpha, true, nullptr, nullptr, 0, out);
  EXPECT_EQ(out[0], 0xFF666666u);
  EXPECT_EQ(out[1], 0x803333B3u);  // 0.2, and 0.2 + 0.5
  EXPECT_EQ(out[2], 0x55667788u) << "untouched";
  toneMapBuffer(0, nullptr, nullptr, 3, 1, rgb, alpha, true, paper, nullptr, 0, out);
  EXPECT_EQ(out[1], 0x8033B333u);
  EXPECT_EQ(out[2], 0x0000FF00u);

  const float grey[] = {0.18f, 0.18f, 0.18f, 0.18f, 0.18f, 0.18f};
  rd_toneMapImage(0, 2, 1, grey, nullptr, nullptr, out);
  EXPECT_EQ(out[0], 0xFFFFFFu) << "what is as bright as white is white";
  const float white[] = {1, 1, 1}, covered[] = {1, 1, 1, 0.25f, 0.25f, 0.25f}, covers[] = {1, 0.25f};
  rd_toneMapImage(0, 2, 1, covered, covers, white, out);
  EXPECT_EQ(out[1], 0x40FFFFFFu) << "white light stays white over white";
}

TEST(Tone, ARegionLeavesTheRestAlone) {
  std::vector<float> rgb(3 * 7 * 5, 1.0f);
  const int32_t region[] = {1, 2, 7, 4}, beyond[] = {-3, -3, 70, 50}, empty[] = {5, 0, 2, 5};
  std::vector<uint32_t> out(10 * 5, 7);
  toneMapBuffer(0, nullptr, region, 7, 5, rgb.data(), nullptr, false, nullptr, nullptr, 10, out.data());
  for (int y = 0; y < 5; ++y)
    for (int x = 0; x < 10; ++x)
      EXPECT_EQ(out[size_t(10 * y + x)], x >= 1 && x < 7 && y >= 2 && y < 4 ? 0xFFFFFFu : 7u) << x << ' ' << y;
  toneMapBuffer(0, nullptr, empty, 7, 5, rgb.data(), nullptr, false, nullptr, nullptr, 10, out.data());
  EXPECT_EQ(out[0], 7u);
  toneMapBuffer(0, nullptr, beyond, 7, 5, rgb.data(), nullptr, false, nullptr, nullptr, 10, out.data());
  EXPECT_EQ(std::count(out.begin(), out.begin() + 35, 0xFFFFFFu), 35) << "the whole image: rows follow each other";
}

}  // namespace
