// Faces that have nothing but their corners: they are counted, not seen.
#pragma once

#include <span>

#include "device/view.h"
#include "platform/gpu/families.h"

namespace device {

enum class Depth : uint32_t { Own, LittleBehind };

// Draws triangles that lie in the view. The draw has everything but their shader and vertices, from memory that lasts
// to the frame's end. False without the memory.
bool drawPlaces(gpu::Device& device, const View& view, gpu::Draw draw, std::span<const Vec3f> corners, Depth depth);

void addPlaceFamilies(std::vector<gpu::DrawFamily>& all);

}  // namespace device
