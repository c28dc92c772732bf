// The largest batch that a back end takes in one call.
#pragma once

#include <cstdint>

struct BatchLimits {
  uint32_t faceVertices = 8100;
  uint32_t edgeVertices = 8000;  // of segments and line strings, also of one shape or mesh element
  uint32_t edges = 4000;
  uint32_t triangles = 4000;
  uint32_t quads = 3000;
};

// The last back end that sets them rules for all windows.
inline BatchLimits batchLimits;
