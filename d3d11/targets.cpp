#include "d3d11/targets.h"

#include <algorithm>

namespace d3d11 {

bool Targets::grow(gpu::Device& device, int32_t w, int32_t h) {
  if (reaches(w, h)) return true;
  Targets larger;
  larger.width = std::max(w, width), larger.height = std::max(h, height);
  const auto make = [&](gpu::Format format) {
    return device.texture({.format = format, .width = larger.width, .height = larger.height, .target = true});
  };
  larger.type = make(gpu::Format::RG32U), larger.normals = make(gpu::Format::RG32F);
  larger.owns = make(gpu::Format::RGBA8), larger.glass = make(gpu::Format::BGRA8);
  if (!larger.type || !larger.normals || !larger.owns || !larger.glass) return false;
  const std::array<uint32_t, 4> nothing{};
  if (!device.clear({{{{larger.type.get()}}}}, {0, 0, larger.width, larger.height}, {&nothing, 1})) return false;
  *this = std::move(larger);
  return true;
}

void Targets::growShadows(gpu::Device& device, size_t lights) {
  size_t wanted = std::min((lights + lightsPerSlice - 1) / lightsPerSlice, mostSlices);
  const std::array<uint32_t, 4> nothing{};
  for (; wanted > slices; wanted /= 2) {
    gpu::TextureRef made = device.texture(
        {.format = gpu::Format::RGBA8, .width = width, .height = height, .slices = int32_t(wanted), .target = true});
    bool clean = made != nullptr;
    for (size_t i = 0; clean && i < wanted; ++i)
      clean = device.clear({{{{made.get(), int32_t(i)}}}}, {0, 0, width, height}, {&nothing, 1});
    if (!clean) continue;
    shadows = std::move(made), slices = wanted;
    return;
  }
}

}  // namespace d3d11
