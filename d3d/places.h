// Faces that have nothing but their corners: they are counted, not seen.
#pragma once

#include <span>

#include "base/vec.h"
#include "platform/gpu/gpu.h"

namespace d3d {

enum class Depth : uint32_t { Own, LittleBehind };

// Draws triangles in view coordinates. The draw has everything but their shader and vertices, from memory that lasts to
// the frame's end. False without the memory.
bool drawPlaces(gpu::Device& device, gpu::Draw draw, std::span<const Vec3f> corners, Depth depth);

}  // namespace d3d
