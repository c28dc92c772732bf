#include "d3d/screen.h"

namespace d3d::screen {

constexpr uint32_t vertexCode[] = {
#include "d3d/shaders/screen.vert.inc"
};
constexpr uint32_t pixelCode[] = {
#include "d3d/shaders/screen.frag.inc"
};

constexpr gpu::Shader vertex{"screen.vert", vertexCode}, farthest{"screen.vert", vertexCode, 1};
constexpr gpu::Shader pixel{"screen.frag", pixelCode};

}  // namespace d3d::screen
