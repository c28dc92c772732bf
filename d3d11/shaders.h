// The shaders of the deferred back end, by variant.
#pragma once

#include <array>

#include "platform/gpu/gpu.h"

namespace d3d11::shaders {

// Bits of a surface's variant.
constexpr uint32_t Textured = 1, AtOnce = 2, Multiply = 4, Recoloured = 8, InShadows = 32;
// Of a merge's variant.
constexpr uint32_t Shadowed = 2;
// Of both.
constexpr uint32_t CorrectsGamma = 16, Variants = 64;

extern const gpu::Shader surfaceVertex;
extern const std::array<gpu::Shader, Variants> surface, merge;

}  // namespace d3d11::shaders
