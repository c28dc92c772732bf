// The shape of a Bezier segment: what it covers, how it bends, and the cubic that is nearest to it.
#pragma once

#include <array>
#include <cstddef>

#include "kernel/splines/bezier.h"
#include "kernel/splines/bezier_roots.h"

// Grows a box until it holds the curve; control points may lie outside.
void extendBox(const BezierSeg& segment, Vec3f& low, Vec3f& high);

// A rectangle, and how the curve runs where it reaches farthest: 1 clockwise, -1 counter-clockwise, 0 unknown.
struct TurningRect {
  Vec2f low, high;
  int maxY = 0, maxX = 0, minY = 0, minX = 0;
};
// The same in a plane, between the segment's ends: these are in the rectangle already.
void extendRect2d(const BezierSeg& segment, TurningRect& rect);

// A plain cubic with the same ends and end directions; the error is a squared distance.
struct CubicFit {
  std::array<Vec3f, 4> points;
  float error;
};
CubicFit approxCubic(const BezierSeg& segment);

// Where a segment in a plane, z being nothing, must be cut to get pieces that turn one way and by less than a half
// turn.
BezierParameters findTurnParameter(const BezierSeg& segment);

// What a pair of control points, a < b, adds to an area: this times their cross product.
double bezierAreaEntry(size_t degree, size_t a, size_t b);
// The area that a ray from this point sweeps along the segment, as a vector along the normal: counter-clockwise is
// positive z.
Vec3d sweptArea(const BezierSeg& segment, Vec3f from);
