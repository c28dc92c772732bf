#include "device/screen.h"

#include <cstring>

#include "device/view.h"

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

static constexpr uint32_t limitCode[] = {
#include "device/shaders/seen_limits.frag.inc"
};
static constexpr gpu::Shader limitShader{"seen_limits.frag", limitCode};

bool findSeenLimits(gpu::Device& device, const gpu::Texture& depths, gpu::Texture& limits, const gpu::Area& picture) {
  const View whole{.projection = {}, .viewport = {0, 0, float(picture.width), float(picture.height)}};
  const int32_t size[] = {picture.width, picture.height};
  gpu::Draw draw;
  draw.constants[0] = device.room(sizeof whole), draw.constants[1] = device.room(sizeof size);
  if (!draw.constants[0].data || !draw.constants[1].data) return false;
  std::memcpy(draw.constants[0].data, &whole, sizeof whole), std::memcpy(draw.constants[1].data, size, sizeof size);
  draw.vertex = &vertex, draw.pixel = &limitShader, draw.count = 3;
  draw.textures[0].texture = &depths, draw.targets.colours[0] = {&limits};
  draw.viewport = {0, 0, (picture.width + squareSide - 1) / squareSide, (picture.height + squareSide - 1) / squareSide};
  return device.draw(draw);
}

void addDepthFamilies(std::vector<gpu::DrawFamily>& all) {
  for (const gpu::Shader& shader : depthShaders)
    all.push_back({.vertex = vertex, .pixel = shader, .depth = true, .blend = gpu::Blend::NoColour});
  all.push_back({.vertex = vertex, .pixel = limitShader, .colours = {gpu::Format::R32F}});
}

}  // namespace device::screen
