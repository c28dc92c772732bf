#include "base/vec.h"

#include <gtest/gtest.h>

// Normals of faces that are ten metres wide, in nanometres.
TEST(Vec, OfAnyLengthHasADirection) {
  for (const float size : {1e-15f, 1.0f, 1e20f, 1e37f})
    EXPECT_LT(length(normalized(Vec3f{3 * size, 0, 4 * size}) - Vec3f{0.6f, 0, 0.8f}), 1e-6f) << size;
}
