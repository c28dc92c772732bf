// Materials as the light of the shaders has them.
#pragma once

#include "device/table.h"

struct LitMaterial;

namespace device {

// Colour and opacity; specular colour and power; emissive colour; diffuse and ambient coefficient.
Entry entryOf(const LitMaterial& material);

}  // namespace device
