// The shaders of the deferred back end, by variant.
#pragma once

#include <array>

#include "platform/gpu/gpu.h"

namespace d3d11::shaders {

// Bits of a surface's variant.
constexpr uint32_t Textured = 1, AtOnce = 2, Multiply = 4;
// Of a merge's variant.
constexpr uint32_t OfGlass = 1, Shadowed = 2;

extern const gpu::Shader surfaceVertex;
extern const std::array<gpu::Shader, 8> surface;
extern const std::array<gpu::Shader, 4> merge;

}  // namespace d3d11::shaders
