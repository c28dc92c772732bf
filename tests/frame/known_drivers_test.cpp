/*
 * Checks, row by row, the number judgeDriver gives for a card name and a version string, then the
 * name makerOf gives for such a number. Several rows sit on both sides of a version limit:
 * 8.17.12.7533 gives 1, and 8.17.12.7532 gives 65, which is 1 + 64.
 */
#include "frame/known_drivers.h"

#include <gtest/gtest.h>

namespace {

TEST(KnownDrivers, ByCardAndVersion) {
  const struct {
    const char *card, *version;
    int expected;
  } cases[] = {
      {"NVIDIA GeForce GTX 660", "9.18.13.4052", 1},
      {"NVIDIA GeForce GTX 660", "8.17.12.7533", 1},
      {"NVIDIA GeForce GTX 660", "8.17.12.7532", 65},
      {"NVIDIA GeForce GTX 660", "8.17.12.8100", 65},
      {"NVIDIA GeForce GTX 660", "8.17.12.8500", 1},
      {"NVIDIA Quadro FX 580", "8.16.11.9107", 193},
      {"NVIDIA Quadro FX 580", "8.16.11.9178", 65},
      {"ATI Radeon HD 4800 Series", "6.14.10.6525", 2},
      {"ATI Radeon HD 4800 Series", "6.14 . 10.6524", 130},
      {"ATI Radeon HD 4800 Series", "6.13.99.9999", 130},
      {"Intel(R) HD Graphics 3600 Series", "", 132},
      {"Intel(R) HD Graphics 4000", "1.0.0.0", 4},
      {"Microsoft Basic Render Driver", "", 32},
      {"Intel and AMD", "", 2},
      {"CORPORATION", "", 2},
      {"Matrox", "", 8},
      {"llvmpipe", "Mesa 22.3.6", 16},
      // As Linux has them.
      {"NVIDIA GeForce GTX 1660", "535.183.01", 1},
      {"AMD Radeon RX 580 (RADV POLARIS10)", "Mesa 22.3.6", 2},
  };
  for (const auto& c : cases) EXPECT_EQ(judgeDriver(c.card, c.version), c.expected) << c.card << ' ' << c.version;
  // With false as third argument, an AMD card without a version gets 2 + 128, and makerOf still
  // finds its maker.
  EXPECT_EQ(judgeDriver("AMD Radeon", "", false), 130);
  EXPECT_STREQ(makerOf(130), "AMD");
}

}  // namespace
