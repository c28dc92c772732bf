// Mends the cubics of outlines like those of glyphs, which hosts convert from other forms.
#pragma once

#include <span>

#include "kernel/regions/region_tessellator.h"

// Cubics that double back or come back to their start become their chords; where the host says that they stand for
// quadratics, they become those.
void repairOutline(std::span<ContourRecord> pieces, bool quadratic);
