// A plane that a texture lies on.
#pragma once

#include "base/vec.h"

// The coordinates of a point are its offsets from the origin, measured along the two axes.
struct TexturePlaneRecord {
  Vec3f origin, uAxis, vAxis;
};
static_assert(sizeof(TexturePlaneRecord) == 9 * sizeof(float));

// The plane of a texture that covers a parallelogram once. Its sides need not be square to each other.
TexturePlaneRecord planeOver(const Vec3f& corner, const Vec3f& sideU, const Vec3f& sideV);
