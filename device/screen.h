// Draws over a whole viewport: three vertices without a layout.
#pragma once

#include "platform/gpu/gpu.h"

namespace device::screen {

extern const gpu::Shader vertex;    // behind all that can be drawn
extern const gpu::Shader farthest;  // where the farthest of it lies
extern const gpu::Shader pixel;     // the colour in constants 1

}  // namespace device::screen
