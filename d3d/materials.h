// Materials as the light of the shaders has them.
#pragma once

#include "d3d/table.h"

struct LitMaterial;

namespace d3d {

// Colour and opacity; specular colour and power; emissive colour; diffuse and ambient coefficient.
Entry entryOf(const LitMaterial& material);

}  // namespace d3d
