#include "d3d11/shaders.h"

namespace d3d11::shaders {

namespace {

constexpr uint32_t surfaceVertexCode[] = {
#include "d3d11/shaders/surface.vert.inc"
};
constexpr uint32_t surfaceCode[] = {
#include "d3d11/shaders/surface.frag.inc"
};
constexpr uint32_t mergeCode[] = {
#include "d3d11/shaders/merge.frag.inc"
};

template <size_t count>
constexpr std::array<gpu::Shader, count> family(const char* name, std::span<const uint32_t> code) {
  std::array<gpu::Shader, count> all;
  for (uint32_t i = 0; i < count; ++i) all[i] = {name, code, i};
  return all;
}

}  // namespace

constexpr gpu::Shader surfaceVertex{"surface.vert", surfaceVertexCode};
constexpr std::array<gpu::Shader, 8> surface = family<8>("surface.frag", surfaceCode);
constexpr std::array<gpu::Shader, 4> merge = family<4>("merge.frag", mergeCode);

}  // namespace d3d11::shaders
