#include "d3d/places.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "d3d/cover.h"

namespace d3d {

namespace {

constexpr uint32_t code[] = {
#include "d3d/shaders/place.vert.inc"
};
constexpr gpu::Shader shaders[] = {{"place.vert", code, 0}, {"place.vert", code, 1}};
constexpr gpu::Element place[] = {{0, 0, gpu::Format::RGB32F}};
constexpr gpu::Layout layout{sizeof(Vec3f), place};

}  // namespace

bool drawPlaces(gpu::Device& device, const View& view, gpu::Draw draw, std::span<const Vec3f> corners, Depth depth) {
  draw.vertex = &shaders[uint32_t(depth)], draw.layout = &layout;
  const size_t triangles = corners.size() / 3;
  const uint64_t pixels = coverOf(view, triangles, [=](size_t i) {
    return std::array{corners[3 * i], corners[3 * i + 1], corners[3 * i + 2]};
  });
  const size_t portions = 1 + pixels / device.portionPixels();
  const size_t together = 3 * std::clamp<size_t>(triangles / portions, 1, std::min(device.portion(), 65536u));
  draw.pixels = pixels / portions;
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
