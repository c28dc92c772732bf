// Shadow volumes: counts, for each pixel, the faces that lie before it.
#pragma once

#include "kelvor/raster/draw_state.h"

namespace kelvor {

// Adds a triangle in raster coordinates to the counts, which are the stencil of the state: 1 when it turns clockwise,
// else -1. Where triangles share an edge, it divides the pixels between them, however far off its ends lie: what is
// closed and before everything adds nothing.
void countTriangle(const KelvorDrawState& s, const Corner& a, const Corner& b, const Corner& c);

}  // namespace kelvor
