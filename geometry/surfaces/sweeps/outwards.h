// Swept solids face outwards, whichever way a profile runs around its area or is carried along.
#pragma once

#include <vector>

#include "kernel/regions/region_tessellator.h"

// Fits a plane to the contours that faces this way. False when they lie in none.
bool fitPlaneFacing(RegionTessellator& contours, Vec3d way);
// Of each loop around an area that leaves on this way, whether the surface that it draws would face inwards. `open`:
// also of loops that do not return to their start.
std::vector<bool> facingInwards(RegionTessellator& contours, ContourList area, Vec3d way, bool open);
// Turns those loops of a profile around.
void turnLoops(RegionTessellator& contours, ContourList& profile, const std::vector<bool>& which);
