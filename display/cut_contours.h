// What the visible region leaves of contours.
#pragma once

#include "kernel/regions/region_tessellator.h"

class VisibleRegion;
struct RDDrawContext;

// Open pieces, or closed loops, of the tessellator's contours, which stay as they are.
ContourList cutContours(const RDDrawContext& context, bool closed, const VisibleRegion& region,
                        RegionTessellator& tessellator);
