// Small pictures of glyphs: 16 x 16 cells a texture, each with how much of its texels a glyph covers.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "base/vec.h"

struct Region;
struct TextureRecord;

// Where a glyph's picture lies in its page, and what of the glyph's units it shows.
struct AtlasCell {
  TextureRecord* page = nullptr;
  Vec2f low, high, texLow, texHigh;
};

std::unique_ptr<TextureRecord> newAtlasPage();
// Draws a glyph into the cell of its code, on all levels: its area or, when it is not filled, its outline. Both corners
// are those of the glyph.
AtlasCell renderGlyphCell(const Region& glyph, Vec2f low, Vec2f high, uint16_t code, TextureRecord& page);

// Adds the area of each pixel that lies in a triangle. Pixel (x, y) begins there; rows follow each other.
void triangleCoverage(const std::array<Vec2f, 3>& corners, size_t width, size_t height, std::span<float> coverage);
// Raises each pixel to how near it lies to a line string: 1 up to a pixel within the radius, 0 beyond it.
void strokeCoverage(std::span<const Vec2f> line, float radius, size_t width, size_t height, std::span<float> coverage);
