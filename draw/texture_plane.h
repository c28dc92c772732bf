// A plane that a texture lies on.
#pragma once

#include "base/vec.h"

// The coordinates of a point are its offsets from the origin, measured along the two axes.
struct TexturePlaneRecord {
  Vec3f origin, uAxis, vAxis;
};
static_assert(sizeof(TexturePlaneRecord) == 9 * sizeof(float));
