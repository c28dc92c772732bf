// The shaders of the deferred back end, by variant.
#pragma once

#include <array>

#include "d3d/lights.h"
#include "platform/gpu/gpu.h"

namespace d3d11::shaders {

// Bits of a surface's variant.
constexpr uint32_t Textured = 1, AtOnce = 2, Multiply = 4, Recoloured = 8;
// Of a merge's variant.
constexpr uint32_t OfGlass = 1, Shadowed = 2;

// Above those, d3d::Lights::variant.
constexpr uint32_t LightShift = 4, Variants = uint32_t(d3d::lightCounts) * 2 << LightShift;

extern const gpu::Shader surfaceVertex;
extern const std::array<gpu::Shader, Variants> surface, merge;

}  // namespace d3d11::shaders
