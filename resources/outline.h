// The outlines of what is opaque in an image.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"

// Four bytes a pixel, the fourth is the alpha; rows from the top.
struct AlphaImage {
  const uint8_t* pixels = nullptr;
  int32_t width = 0, height = 0;
  size_t rowPixels = 0;   // from one row to the next
  uint8_t threshold = 0;  // alpha above it is opaque
};

// Closed polygons through the corners of pixels, each ending with its first point. On the screen outer ones run
// clockwise, holes the other way. None for images below two pixels.
std::vector<std::vector<Vec2f>> traceAlphaOutline(const AlphaImage& image);
