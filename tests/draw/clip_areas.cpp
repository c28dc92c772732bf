// Where the areas of filled clips lie on the screen.
#include "draw/clip_areas.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

TEST(ClipPlace, IsUnknownWithoutNumbers) {
  for (const Vec2f& odd : {Vec2f{NAN, 1}, Vec2f{1, NAN}, Vec2f{NAN, NAN}, Vec2f{1, 1e30f}}) {
    const ClipPlace place = placeOnScreen(std::vector<Vec2f>{odd, {9, 1}, {9, 9}});
    EXPECT_FALSE(place.isBox);
    EXPECT_EQ(place.pixels, ClipPlace::anywhere) << odd.x << ' ' << odd.y;
  }
}
