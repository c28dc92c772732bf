// In which order draws are painted that wait.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "draw/painting_order.h"

// The numbers of lines with these z, by turns.
static std::vector<float> numbersOf(const std::vector<std::vector<float>>& lines, float middle) {
  PaintingOrder order;
  std::vector<float> planes, numbers;
  for (const std::vector<float>& z : lines)
    numbers.push_back(order.next(PaintingOrder::placeOf(
        z.size(), [&](size_t i) { return z[i]; }, [](float depth) { return depth; }, true, [&] { return middle; },
        planes)));
  return numbers;
}

TEST(PaintingOrder, ComesFromBehindButKeepsItsTurnsInAPlane) {
  const std::vector<float> low(3, 0.25f), high(2, 0.75f), stairs{0.25f, 0.25f, 0.75f, 0.75f}, slope{0.25f, 0.75f};
  using Numbers = std::vector<float>;
  EXPECT_EQ(numbersOf({high, low}, 0.5f), (Numbers{0.75f, 0.25f}));
  EXPECT_EQ(numbersOf({slope, low, high}, 0.5f), (Numbers{0.5f, 0.25f, 0.75f})) << "it lies in neither plane";
  EXPECT_EQ(numbersOf({high, stairs, low}, 0.5f), (Numbers{0.75f, 0.5f, 0.25f})) << "it moves nothing else";
  EXPECT_EQ(numbersOf({{NAN, NAN}, low}, NAN), (Numbers{0, 0.25f}));

  PaintingOrder order;
  std::vector<float> planes;
  for (int i = 0; i < 1000; ++i) planes.push_back(float(i) / 1000);
  EXPECT_EQ(order.next({0.5f, planes}), 0.5f);
  EXPECT_TRUE(std::ranges::all_of(planes, [&](const float& plane) { return order.isIn({&plane, 1}); }));
  const float rounded = std::nextafter(planes[7], 1.0f);
  EXPECT_EQ(order.next({rounded, {&rounded, 1}}), planes[7]) << "all in a plane have one number";
  EXPECT_EQ(order.numberIn(rounded, 0.5f), planes[7]) << "and so have parts of others";
  EXPECT_EQ(order.numberIn(2, 0.5f), 0.5f);
  order.clear();
  EXPECT_FALSE(order.isIn(planes));
}
