#include "d3d/places.h"

#include <algorithm>
#include <cstring>

namespace d3d {

namespace {

constexpr uint32_t code[] = {
#include "d3d/shaders/place.vert.inc"
};
constexpr gpu::Shader shaders[] = {{"place.vert", code, 0}, {"place.vert", code, 1}};
constexpr gpu::Element place[] = {{0, 0, gpu::Format::RGB32F}};
constexpr gpu::Layout layout{sizeof(Vec3f), place};

}  // namespace

bool drawPlaces(gpu::Device& device, gpu::Draw draw, std::span<const Vec3f> corners, Depth depth) {
  draw.vertex = &shaders[uint32_t(depth)], draw.layout = &layout;
  const size_t together = 3 * std::min<size_t>(device.portion(), 65536);
  for (; corners.size() > 2; corners = corners.subspan(std::min(corners.size(), together))) {
    draw.count = uint32_t(std::min(corners.size(), together) / 3 * 3);
    draw.vertices = device.room(draw.count * sizeof(Vec3f));
    if (!draw.vertices.data) return false;
    std::memcpy(draw.vertices.data, corners.data(), draw.count * sizeof(Vec3f));
    device.draw(draw), device.flushPortion();
  }
  return true;
}

}  // namespace d3d
