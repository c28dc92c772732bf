// Draws over a whole viewport: three vertices without a layout.
#pragma once

#include <vector>

#include "platform/gpu/families.h"
#include "platform/gpu/gpu.h"

namespace device::screen {

extern const gpu::Shader vertex;    // behind all that can be drawn
extern const gpu::Shader farthest;  // where the farthest of it lies
extern const gpu::Shader pixel;     // the colour in constants 1

// Takes over the depths of a picture, and leaves the stencil as it is: as if all lay in the scene, or as they are.
enum class Depths : uint32_t { InScene, Same };
bool copyDepths(gpu::Device& device, const gpu::Texture& from, gpu::Texture& to, const gpu::Area& area, Depths depths);
// For each square of a picture the depth behind which no line is seen there, from a copy of its depths.
bool findSeenLimits(gpu::Device& device, const gpu::Texture& depths, gpu::Texture& limits, const gpu::Area& picture);
constexpr int32_t squareSide = 8;  // in pixels; seen.glsl has it, too
void addDepthFamilies(std::vector<gpu::DrawFamily>& all);

}  // namespace device::screen
