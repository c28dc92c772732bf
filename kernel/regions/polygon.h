// A single planar polygon: its plane, whether its outline keeps clear of itself, and its triangles.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"

// Origin and orthonormal axes in the plane; the normal is axis1 x axis2.
struct PlaneBasis {
  Vec3f origin, axis1, axis2;
  Vec3f normal() const { return normalized(cross(axis1, axis2)); }
  Vec2f flat(Vec3f p) const { return {dot(axis1, p - origin), dot(axis2, p - origin)}; }
};

// 1 planar, 0 without a plane, -1 when the points stray from it; 0 leaves only the origin written.
int computePolygonPlane(std::span<const Vec3f> points, PlaneBasis& basis);

std::vector<Vec2f> flattened(std::span<const Vec3f> points, const PlaneBasis& basis);

// Whether edges cross, touch within the tolerance (a squared length) or double back.
bool polygonSelfIntersects(std::span<const Vec2f> points, float tolerance);

// Three indices a triangle, counter-clockwise; none when the polygon has no area or crosses itself.
std::vector<uint16_t> triangulateSimplePolygon(std::span<const Vec2f> points, float tolerance);
