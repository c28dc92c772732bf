// The shape of a Bezier segment: what it covers, how it bends, and the cubic that is nearest to it.
#pragma once

#include <array>
#include <cstddef>

#include "kernel/splines/bezier.h"
#include "kernel/splines/bezier_roots.h"

// Grows a box until it holds the curve; control points may lie outside.
void extendBox(const BezierSeg& segment, Vec3f& low, Vec3f& high);

// A plain cubic with the same ends and end directions; the error is a squared distance.
struct CubicFit {
  std::array<Vec3f, 4> points;
  float error;
};
CubicFit approxCubic(const BezierSeg& segment);

// Where a segment in a plane, z being nothing, must be cut to get pieces that turn one way and by less than a half
// turn.
BezierParameters findTurnParameter(const BezierSeg& segment);
