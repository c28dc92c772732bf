#include "d3d/volumes.h"

#include <algorithm>

#include "d3d/places.h"

namespace d3d {

bool Volumes::grow(int32_t width, int32_t height) {
  if (width <= width_ && height <= height_) return true;
  const int32_t w = std::max(width, width_), h = std::max(height, height_);
  gpu::TextureRef made =
      device_.texture({.format = gpu::Format::DepthStencil, .width = w, .height = h, .target = true});
  if (!made) return false;
  counts_ = std::move(made), width_ = w, height_ = h, copied_ = false;
  return true;
}

void Volumes::add(const FaceSet& set) {
  const auto corners = size_t(set.kind);
  for (size_t k = 0; k + corners <= set.indexCount; k += corners) {
    const uint16_t* const face = set.indices + k;
    if (std::any_of(face, face + corners, [&](uint16_t i) { return i >= set.vertexCount; })) continue;
    for (const size_t c : {0, 1, 2}) corners_.push_back(set.positions[face[c]]);
    if (corners == 4)
      for (const size_t c : {3, 0, 2}) corners_.push_back(set.positions[face[c]]);
  }
}

bool Volumes::count(gpu::Texture& depth, const gpu::Slice& view, const gpu::Area& viewport,
                    std::optional<gpu::Area> scissor) {
  if (corners_.empty() || !counts_) return false;
  const gpu::TextureInfo& info = gpu::infoOf(depth);
  const gpu::Area all{0, 0, info.width, info.height};
  if (!copied_) {
    device_.copy(*counts_, 0, 0, depth, all);
    device_.clear({{}, counts_.get()}, all, {}, {}, uint8_t(0));  // the copy brings the marks of the picture along
    copied_ = true;
  }
  gpu::Draw draw;
  draw.constants[0] = view, draw.viewport = viewport, draw.scissor = scissor;
  draw.targets.depth = counts_.get(), draw.blend = gpu::Blend::NoColour;
  draw.depth.test = draw.depth.stencil = true, draw.depth.compare = gpu::Compare::Greater;
  draw.depth.front.pass = gpu::StencilOp::Increment, draw.depth.back.pass = gpu::StencilOp::Decrement;
  drawPlaces(device_, draw, corners_, Depth::LittleBehind);
  corners_.clear();
  return true;
}

void Volumes::limitToShadow(gpu::Draw& draw) const {
  draw.targets.depth = counts_.get();
  draw.depth.test = draw.depth.write = false, draw.depth.stencil = true;
  // Faces of surfaces that the light only just leaves count once or twice.
  draw.depth.reference = 2;
  draw.depth.front =
      draw.depth.back = {gpu::Compare::Less, gpu::StencilOp::Zero, gpu::StencilOp::Zero, gpu::StencilOp::Zero};
}

}  // namespace d3d
