// Characters come out the same, however many pixels are painted at once.
#include "kelvor/raster/mask.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "kelvor/raster/selection.h"

namespace {

using namespace kelvor;

TEST(Masks, EveryRoutineGivesTheSamePixels) {
  std::mt19937 random(5);
  const auto number = [&](int low, int high) { return low + int(random() % unsigned(high - low + 1)); };
  for (int round = 0; round < 3000; ++round) {
    KelvorDrawState s;
    s.packedColour = random(), s.depthOffset = 0.125f, s.depthTestOffset = round % 3 ? s.depthOffset : 258;
    RasterTarget& t = s.target;
    t.width = number(16, 50), t.height = 12;
    s.clip = {number(0, 9), number(0, 3), number(10, t.width), number(4, t.height)};
    const size_t pixels = size_t(t.width * t.height), shift = random() % 16;
    std::vector<uint32_t> words(pixels);
    std::vector<float> depths(shift + pixels);
    for (uint32_t& w : words) w = random();
    for (float& z : depths) z = float(number(0, 9)) / 8;

    std::vector<uint8_t> weights(4000);
    for (uint8_t& w : weights) w = uint8_t(number(0, 2) ? random() : 0);
    std::vector<Mask> masks(size_t(number(1, 5)));
    const bool flat = random() % 2;
    for (Mask& m : masks)
      m = {&weights[Mask::beside + random() % 100],
           number(-20, t.width),
           number(-9, t.height),
           number(1, 40),
           number(1, 20),
           float(number(0, 9)) / 8,
           flat ? 0 : 0.01f,
           flat ? 0 : -0.03f};
    const auto painted = [&](const DrawMasks* routines) {
      auto word = words;
      auto depth = depths;
      t.word = word.data(), t.depth = depth.data() + shift;
      routines[round % 2](s, masks);
      return std::pair(word, depth);
    };
    const auto alone = painted(opaqueMasks);
    ASSERT_TRUE(!hasEightLanes() || painted(lanes::opaqueMasks) == alone) << round;
    ASSERT_TRUE(!hasSixteenLanes() || painted(lanes16::opaqueMasks) == alone) << round;
  }
}

}  // namespace
