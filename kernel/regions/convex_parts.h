// Joins the triangles of a region to larger convex polygons.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/regions/build_region.h"

struct ConvexPart {
  struct Corner {
    uint32_t point;  // of the region
    bool isOutline;  // the side to the next corner is part of a loop, else another part lies behind it
  };
  std::vector<Corner> corners;  // counter-clockwise
};
std::vector<ConvexPart> convexParts(const BuiltRegion& region);
