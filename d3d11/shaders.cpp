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

constexpr std::array<gpu::Shader, Variants> family(const char* name, std::span<const uint32_t> code) {
  std::array<gpu::Shader, Variants> all;
  for (uint32_t i = 0; i < Variants; ++i) all[i] = {name, code, i};
  return all;
}

}  // namespace

constexpr gpu::Shader surfaceVertex{"surface.vert", surfaceVertexCode};
constexpr std::array<gpu::Shader, Variants> surface = family("surface.frag", surfaceCode);
constexpr std::array<gpu::Shader, Variants> merge = family("merge.frag", mergeCode);

}  // namespace d3d11::shaders
