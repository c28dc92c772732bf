// Where a profile goes along a sweep.
#pragma once

#include "base/vec.h"

struct AffineMap {
  Mat3d linear;
  Vec3d offset;

  Vec3f operator()(Vec3f p) const { return to<float>(linear * to<double>(p) + offset); }
};
