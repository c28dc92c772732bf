// The depth and stencil planes of a frame.
#pragma once

#include <cstdint>

struct RDView;

void clearStencil(RDView& view);
// Clears the depth of what was drawn in the area that is repainted.
void clearDepthArea(RDView& view);
// Depth values, with the margins that drawing leaves at both ends of the range. 0, or 12.
int32_t readDepthValues(RDView& view, int32_t x, int32_t y, float* nearValue, float* farValue, float* destination,
                        int32_t width, int32_t height, int32_t pitch, bool topDown);
