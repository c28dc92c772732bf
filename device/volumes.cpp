#include "device/volumes.h"

#include <algorithm>

#include "device/places.h"
#include "device/scratch.h"
#include "device/screen.h"
#include "draw/rdglib_d3d.h"

namespace device {

void Volumes::add(const FaceSet& set) {
  const auto corners = size_t(set.kind);
  for (size_t k = 0; k + corners <= set.indexCount; k += corners) {
    const uint16_t* const face = set.indices + k;
    if (std::any_of(face, face + corners, [&](uint16_t i) { return i >= set.vertexCount; })) continue;
    const auto at = [&](size_t c) { return set.positions[face[c]]; };
    if (corners == 4)
      corners_.insert(corners_.end(), {at(0), at(1), at(2), at(3), at(0), at(2)});
    else
      corners_.insert(corners_.end(), {at(0), at(1), at(2)});
  }
}

void Volumes::end() {
  constexpr size_t together = 100;
  if (++volumes_ % together == 0) ends_.push_back(corners_.size());
}

bool Volumes::copyDepths(const DeviceFrame& frame, std::span<const gpu::Draw> missing) {
  gpu::Texture* const counts = frame.scratch->on(*device_, DeviceScratch::Volumes);
  if (copied_ || !counts) return copied_;
  const gpu::Area all{0, 0, frame.width, frame.height};
  gpu::Texture* depths = frame.depth.get();
  if (!missing.empty()) {
    // Layers hide each other as they do in the picture.
    if (!frame.scratch->grow(*device_, {DeviceScratch::SeenDepth}, frame.width, frame.height)) return false;
    depths = frame.scratch->on(*device_, DeviceScratch::SeenDepth);
    if (!device_->copy(*depths, 0, 0, *frame.depth, all)) return false;
  }
  for (gpu::Draw draw : missing) {
    draw.targets = {{}, depths}, draw.blend = gpu::Blend::NoColour;
    draw.depth = {.test = true, .write = true};
    device_->draw(draw);
  }
  return copied_ = screen::copyDepths(*device_, *depths, *counts, all, screen::Depths::InScene) &&
                   device_->clear({{}, counts}, all, {}, {}, uint8_t(0));
}

bool Volumes::count(const DeviceFrame& frame, gpu::Draw draw, const View& view) {
  gpu::Texture* const counts = frame.scratch->on(*device_, DeviceScratch::Volumes);
  if (corners_.empty() || !counts) return false;
  if (!copyDepths(frame, {})) return clear(), false;
  draw.targets.depth = counts, draw.blend = gpu::Blend::NoColour;
  draw.depth.test = draw.depth.stencil = draw.depth.yields = true, draw.depth.compare = gpu::Compare::Greater;
  draw.depth.front.pass = gpu::StencilOp::Increment, draw.depth.back.pass = gpu::StencilOp::Decrement;
  if (view.mirrored) std::swap(draw.depth.front, draw.depth.back);
  // Where some are missing the others tell nothing.
  if (ends_.empty() || ends_.back() < corners_.size()) ends_.push_back(corners_.size());
  for (size_t i = 0, from = 0; copied_ && i < ends_.size(); from = ends_[i++]) {
    if (i) keepCountsLow(draw);
    copied_ = drawPlaces(*device_, view, draw, std::span(corners_).subspan(from, ends_[i] - from), Depth::LittleBehind);
  }
  clear();
  return copied_;
}

void Volumes::keepCountsLow(gpu::Draw draw) const {
  constexpr int8_t deep = -16;  // more than the surface itself can add
  draw.vertex = &screen::vertex, draw.count = 3;
  draw.depth = {.stencil = true, .readMask = 0x80, .reference = uint8_t(deep)};
  draw.depth.front =
      draw.depth.back = {gpu::Compare::Equal, gpu::StencilOp::Keep, gpu::StencilOp::Keep, gpu::StencilOp::Replace};
  device_->draw(draw);
}

void Volumes::limit(const DeviceFrame& frame, gpu::Draw& draw, gpu::Compare compare) const {
  draw.targets.depth = frame.scratch->on(*device_, DeviceScratch::Volumes);
  draw.depth.test = draw.depth.write = false, draw.depth.stencil = true;
  // Faces of surfaces that the light only just leaves count once or twice.
  draw.depth.reference = 2;
  draw.depth.front = draw.depth.back = {compare, gpu::StencilOp::Zero, gpu::StencilOp::Zero, gpu::StencilOp::Zero};
}
void Volumes::limitToShadow(const DeviceFrame& frame, gpu::Draw& draw) const { limit(frame, draw, gpu::Compare::Less); }
void Volumes::limitToLight(const DeviceFrame& frame, gpu::Draw& draw) const {
  limit(frame, draw, gpu::Compare::GreaterEqual);
}

void Volumes::addFamilies(std::vector<gpu::DrawFamily>& all) { screen::addDepthFamilies(all), addPlaceFamilies(all); }

}  // namespace device
