// Solids so much larger than the view that floats would put their surface beside its place: the part that is near the
// view, worked out in doubles.
#pragma once

#include <array>
#include <cstddef>

#include "base/function_ref.h"
#include "base/vec.h"

struct RDDrawContext;

// A point by two parameters: centre(s) + (axisA cos t + axisB sin t) radius(s), s from 0 to 1, t a whole turn.
struct RoundSolid {
  struct Control {
    Vec3d centre;
    double radius = 0, weight = 1;
  };
  Vec3d axisA, axisB;
  double radius = 0;  // the largest
  double length = 0;  // of the way along s
  size_t degree = 1;  // of that way; parts of a conic must be shorter than half a turn
  // The control points of a part of it.
  FunctionRef<void(double from, double to, std::array<Control, 3>& out)> along;
};

// The origin for the points of a solid of this size: the element's, or its own centre where floats from the element's
// would tell little of its shape.
inline Vec3f originOfPoints(Vec3f centre, float size) {
  constexpr float far = 1000;
  return length(centre) > far * size ? centre : Vec3f{};
}

// False when the solid is not so large, or shows a texture that runs over all of it: then nothing is drawn.
bool drawNearPart(RDDrawContext& context, const RoundSolid& solid);
