#include "fx/face_cover.h"

#include <gtest/gtest.h>

// Floats are 128 apart there, so that a line of two neighbours cannot be halved.
TEST(FaceCover, HidesLinesFarBesideThePage) {
  constexpr float x = 1 << 30, step = 128;
  FaceCover faces;
  for (int i = 0; i < 100; ++i) faces.add({{{x - step, -step, 1}, {x + step, -step, 1}, {x, step, 1}}});
  std::vector<FaceCover::Part> hidden;
  faces.find({x, 0, 0}, {x + step, 0, 0}, hidden);
  ASSERT_FALSE(hidden.empty());
  for (const FaceCover::Part& part : hidden) {
    EXPECT_NEAR(part.from, 0, 0.01);
    EXPECT_NEAR(part.to, 0.5, 0.01);
  }
}
