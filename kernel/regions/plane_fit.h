// The plane in which points and contours lie.
#pragma once

#include <span>
#include <vector>

#include "base/vec.h"

// Origin and orthonormal axes in the plane; the normal is axis1 x axis2.
struct PlaneBasis {
  Vec3f origin, axis1{1, 0, 0}, axis2{0, 1, 0};
  Vec3f normal() const { return normalized(cross(axis1, axis2)); }
  Vec2f flat(Vec3f p) const { return {dot(axis1, p - origin), dot(axis2, p - origin)}; }
};

// Points that follow each other, for the area that they run around together with others.
struct PointRun {
  std::span<const Vec3f> points;
  bool newLoop = false;
};

// 1 planar, 0 without a plane, -1 when the points stray from it; 0 leaves only the origin written. The normal is that
// of the area that the runs enclose together, the last point being joined to the first.
int fitPlane(std::span<const PointRun> runs, PlaneBasis& basis);
// The same of one polygon.
int computePolygonPlane(std::span<const Vec3f> points, PlaneBasis& basis);

std::vector<Vec2f> flattened(std::span<const Vec3f> points, const PlaneBasis& basis);
