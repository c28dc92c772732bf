// The largest batches that every back end takes in one call.
#pragma once

#include <cstddef>

namespace batchLimits {
constexpr size_t vertices = 8000, triangles = 4000;
}
