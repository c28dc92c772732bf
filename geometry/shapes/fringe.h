// What lies between the curves of a region and its triangles.
#pragma once

#include <array>

#include "base/function_ref.h"
#include "base/vec.h"
#include "kernel/splines/bezier.h"

struct Region;

// Curves are followed in coordinates of the caller's choice.
struct FringeSpace {
  FunctionRef<Vec3f(Vec3f)> place;             // takes a point of the region there
  FunctionRef<bool(const BezierSeg&)> isFlat;  // whether its chord can stand for a part of a curve, as outside the view
};
struct FringeTriangle {
  std::array<Vec3f, 3> corners;   // counter-clockwise, as the region's loops run
  std::array<bool, 3> onOutline;  // of the sides, each from its corner to the next
};
void forEachFringeTriangle(const Region& region, const FringeSpace& space,
                           FunctionRef<void(const FringeTriangle&)> visit);
