// Outlines of glyphs, as hosts give them, to contours in units of the character's size.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/vec.h"
#include "rendara/text.h"

class RegionTessellator;

// Strokes that are not filled go to the tessellator's second list.
void addGlyphContours(RegionTessellator& contours, std::span<const RDGlyphRecord> records, Vec2d origin);
// What does not fit into the buffer is left out.
void addTrueTypeContours(RegionTessellator& contours, std::span<const std::byte> buffer, Vec2d origin, float scale);
