// Line strings with fewer points: short edges become chords, and small steps between long edges vanish.
#pragma once

#include <span>
#include <vector>

#include "base/vec.h"
#include "kernel/regions/plane_fit.h"

// The points in the plane; no edge longer than twice the distance is joined with others.
std::vector<Vec3f> smoothed(std::span<const Vec3f> points, const PlaneBasis& plane, float distance);
