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

static constexpr uint32_t depthCode[] = {
#include "device/shaders/own_depth.frag.inc"
};
static constexpr gpu::Shader depthShaders[] = {{"own_depth.frag", depthCode}, {"own_depth.frag", depthCode, 1}};

bool copyDepths(gpu::Device& device, const gpu::Texture& from, gpu::Texture& to, const gpu::Area& area, Depths depths) {
  gpu::Draw draw;
  draw.vertex = &vertex, draw.pixel = &depthShaders[size_t(depths)], draw.count = 3;
  draw.textures[0].texture = &from, draw.targets.depth = &to;
  draw.viewport = area, draw.blend = gpu::Blend::NoColour;
  draw.depth.test = draw.depth.write = true, draw.depth.compare = gpu::Compare::Always;
  return device.draw(draw);
}

void addDepthFamilies(std::vector<gpu::DrawFamily>& all) {
  for (const gpu::Shader& shader : depthShaders)
    all.push_back({.vertex = vertex, .pixel = shader, .depth = true, .blend = gpu::Blend::NoColour});
}

}  // namespace device::screen
