#include "frame/choice.h"

#include <gtest/gtest.h>

namespace {

TEST(Choice, WhoPaints) {
  const struct {
    const char* what;
    RasterizerFacts facts;
    int expected;
  } cases[] = {
      {"no device", {}, 1},
      {"a device", {.device = 11}, 11},
      {"a weak one", {.device = 9}, 9},
      {"software is forced", {.softwareForced = true, .device = 11}, 1},
      {"a texture", {.inMemory = true, .device = 11}, 1},
      {"three losses", {.device = 11, .lossesInRow = 3, .lossesWithShadows = 3, .recentLosses = 3}, 11},
      {"four in a row", {.device = 11, .lossesInRow = 4}, 1},
      {"four with shadows", {.device = 11, .lossesWithShadows = 4}, 1},
      {"four in all windows", {.device = 9, .recentLosses = 4}, 1},
      {"no memory for its size", {.device = 11, .refusedSize = true}, 1},
  };
  for (const auto& c : cases) EXPECT_EQ(chooseRasterizer(c.facts), c.expected) << c.what;
  EXPECT_EQ(deviceKind(11, 11), 11);
  EXPECT_EQ(deviceKind(11, 10), 9);
  EXPECT_EQ(deviceKind(9, 11), 9);
}

}  // namespace
