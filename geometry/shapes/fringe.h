// What lies between the curves of a region and its triangles.
#pragma once

#include <array>

#include "base/function_ref.h"
#include "base/vec.h"
#include "kernel/regions/curve_piece.h"
#include "kernel/splines/bezier.h"

struct Region;

// Curves are followed in coordinates of the caller's choice.
struct FringeSpace {
  FunctionRef<Vec3f(Vec3f)> place;             // takes a point of the region there
  FunctionRef<bool(const BezierSeg&)> isFlat;  // whether its chord can stand for a part of a curve, as outside the view
  size_t mostSplits;                           // of one curve: what floats cannot resolve would never be flat
  FunctionRef<uint32_t(const CurvePiece&)> arcSteps;  // into which an arc is divided; 0 where `isFlat` decides
  int outwardHalvings = 0;  // that a curve which bends outwards gets in any case: none of what lies beside it is finer
};
// Counter-clockwise, as the region's loops run. Each side that is not part of the outline has a neighbour along it: in
// the fringe or in the triangles of the region.
using FringeTriangle = std::array<Vec3f, 3>;
void forEachFringeTriangle(const Region& region, const FringeSpace& space,
                           FunctionRef<void(const FringeTriangle&)> visit);
