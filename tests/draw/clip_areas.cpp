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

// Around what lies so far within, the picture has the depths of what the clip shows.
TEST(ClipPlace, TellsTheNearestPlaceWithinFourSides) {
  const Vec2f a{10, 10}, b{50, 25}, c{40, 60}, d{0, 45};
  const ClipPlace place = placeOnScreen(std::vector<Vec2f>{a, b, c, c, d, a});
  const auto within = [&](const Vec2f& p) { return place.within(p); };
  EXPECT_EQ(within({25, 35}), (Vec2f{25, 35}));
  const Vec2f onSide = within((a + b) * 0.5f), outside = within({34, 10}), way = (b - a) * (1 / length(b - a));
  for (const Vec2f& p : {onSide, outside}) EXPECT_NEAR(cross(way, p - a), ClipPlace::border, 1e-3f);
  EXPECT_NEAR(dot(way, onSide - a), length(b - a) / 2, 1e-3f);

  const ClipPlace notched = placeOnScreen(std::vector<Vec2f>{a, b, c, c, {0, 3}, a});
  EXPECT_EQ(notched.within({34, 10}), (Vec2f{34, 10})) << "its sides do not tell what lies within";
}
