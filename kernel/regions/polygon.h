// A single planar polygon: whether its outline keeps clear of itself, and its triangles.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"
#include "kernel/regions/plane_fit.h"

// Whether edges cross, touch within the tolerance (a squared length) or double back.
bool polygonSelfIntersects(std::span<const Vec2f> points, float tolerance);

// Three indices a triangle, counter-clockwise; none when the polygon has no area or crosses itself.
std::vector<uint16_t> triangulateSimplePolygon(std::span<const Vec2f> points, float tolerance);
