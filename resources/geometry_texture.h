// Textures that are drawings: their size.
#pragma once

#include <cstdint>

struct DrawingSize {
  static constexpr int32_t largest = 1024;
  static constexpr uint16_t mostLevels = 10;  // the smallest one still has two texels a side

  int32_t width = largest, height = largest;
};
// For a drawing of that extent: powers of two in nearly its proportions.
DrawingSize sizeOfDrawing(double width, double height);
