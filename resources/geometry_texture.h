// Textures that are drawings: their size, and the colours in which a face shows them.
#pragma once

#include <cstddef>
#include <cstdint>

struct ColorBlock;

struct DrawingSize {
  static constexpr int32_t largest = 1024;
  static constexpr uint16_t mostLevels = 10;  // the smallest one still has two texels a side

  int32_t width = largest, height = largest;
};
// For a drawing of that extent: powers of two in nearly its proportions.
DrawingSize sizeOfDrawing(double width, double height);

// Turns texels of 4 bytes, or of one that says whether something is drawn there, into texels of 4 bytes.
void recolourTexels(const ColorBlock& colours, size_t bytesPerTexel, const uint8_t* from, size_t count, uint8_t* to);
