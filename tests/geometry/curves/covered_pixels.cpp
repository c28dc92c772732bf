/*
 * Fills an outline of one cubic curve, three straight sides and a four-sided hole, then asks
 * covered.hide about small squares of a 128 by 128 grid. An exact formula of the same outline
 * judges the answers: a hidden square must lie wholly inside, and enough squares must be hidden to
 * show that the answer isn't always no. The sides have to be added before fillSides, and the
 * questions come after it.
 */
#include "geometry/curves/covered_pixels.h"

#include <gtest/gtest.h>

#include <array>

namespace {

// A square with a hole, of which a curve cuts off the top.
TEST(CoveredPixels, AreWithinTheOutlineThatWasFilled) {
  CoveredPixels covered(128, 128, *std::pmr::get_default_resource());
  const std::array<Vec2f, 4> curve{{{110, 110}, {80, 70}, {40, 70}, {10, 110}}};
  const std::array<Vec2f, 4> outer{{{10, 110}, {10, 10}, {110, 10}, {110, 110}}};
  const std::array<Vec2f, 5> hole{{{50, 30}, {50, 50}, {70, 50}, {70, 30}, {50, 30}}};
  covered.addSide(curve);
  for (size_t i = 0; i < 3; ++i) covered.addSide({&outer[i], 2});
  for (size_t i = 0; i < 4; ++i) covered.addSide({&hole[i], 2});
  covered.fillSides();
  const auto isInside = [&](float x, float y) {
    if (x < 10 || x > 110 || y < 10 || (x > 50 && x < 70 && y > 30 && y < 50)) return false;
    float low = 0, high = 1;
    const auto at = [&](float t, size_t k) {
      const float s = 1 - t;
      return s * s * s * curve[0][k] + 3 * s * t * (s * curve[1][k] + t * curve[2][k]) + t * t * t * curve[3][k];
    };
    // Along the curve x falls from 110 to 10, so thirty halvings find the t that belongs to x. At
    // x = 60 that is t = 0.5, where y is (110 + 3 * 70 + 3 * 70 + 110) / 8 = 80, and points with a
    // smaller y are inside.
    for (int i = 0; i < 30; ++i) (at((low + high) / 2, 0) > x ? low : high) = (low + high) / 2;
    return y < at(low, 1);
  };
  int hidden = 0, wrong = 0;
  for (float x = 0; x < 128; x += 8)
    for (float y = 0; y < 128; y += 8) {
      // The square asked about is one unit smaller on each side than its cell, yet the whole cell
      // of 8 by 8 is checked below, edges included: a yes has to hold for the full cell.
      if (!covered.hide(std::array<Vec2f, 4>{{{x + 1, y + 1}, {x + 7, y + 1}, {x + 7, y + 7}, {x + 1, y + 7}}}))
        continue;
      ++hidden;
      for (float dx = 0; dx <= 8; ++dx)
        for (float dy = 0; dy <= 8; ++dy) wrong += !isInside(x + dx, y + dy);
    }
  EXPECT_EQ(wrong, 0);
  // Without this a hide that refuses everything would pass, since no wrong point could then be
  // found.
  EXPECT_GT(hidden, 60);
}

}  // namespace
