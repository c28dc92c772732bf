// Line strings on their way to the screen: stroked, handed to the effects layer whole, or clipped first.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/point_array.h"
#include "base/vec.h"

struct RDDrawContext;

// Whether a line string ends where it begins, but for rounding errors beside its own extent.
bool comesBack(const PointArray& points);

// A whole line: where it comes back to its start, a wide one has a joint there, not two blunt ends.
void drawPolyline(RDDrawContext& context, const PointArray& points);
// The join word is made of LineFlag: 0 for an open line, LineFlag::Outline for a closed one that repeats its first
// point.
void drawPolyline(RDDrawContext& context, const PointArray& points, uint32_t joinWord);
// Of points in view coordinates.
void drawCurvePolyline(RDDrawContext& context, size_t count, const Vec3f* xyz, uint32_t joinWord);
