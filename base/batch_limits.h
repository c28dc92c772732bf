// The largest batches that every back end takes in one call.
#pragma once

#include <cstddef>

namespace batchLimits {
constexpr size_t faceVertices = 8100, triangles = 4000, quads = 3000;
constexpr size_t vertices = 8000, edges = 4000;  // of edges
}  // namespace batchLimits
