#include "device/screen.h"

namespace device::screen {

constexpr uint32_t vertexCode[] = {
#include "device/shaders/screen.vert.inc"
};
constexpr uint32_t pixelCode[] = {
#include "device/shaders/screen.frag.inc"
};

constexpr gpu::Shader vertex{"screen.vert", vertexCode}, farthest{"screen.vert", vertexCode, 1};
constexpr gpu::Shader pixel{"screen.frag", pixelCode};

}  // namespace device::screen
