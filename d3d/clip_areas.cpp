#include "d3d/clip_areas.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "d3d/device_glib.h"

void DeviceGlib::beginClipArea(std::span<const Vec3f> triangles) {
  constexpr size_t most = d3d::FaceBatch::mostVertices / 3 * 3;
  static const auto numbers = [] {
    std::array<uint16_t, most> all;
    std::iota(all.begin(), all.end(), uint16_t(0));
    return all;
  }();
  if (!context_ || !frame_) return void(areas_.begin({}));
  const Projection& projection = projections_[projectionNow()];
  const ClipPlace place = placeOnScreen(d3d::onScreen(projection.view, triangles));
  d3d::ClipFaces& area = areas_.begin(place);
  if (place.isBox) return;
  area.view = projection.view, area.inverse = projection.inverse;
  area.kind.viewport = viewport_, area.kind.scissor = scissor_;
  area.kind.colour = false, area.kind.blend = gpu::Blend::NoColour;
  for (; !triangles.empty(); triangles = triangles.subspan(std::min(most, triangles.size()))) {
    const size_t count = std::min(most, triangles.size());
    area.batches.emplace_back().add(
        {.indexCount = count, .indices = numbers.data(), .vertexCount = count, .positions = triangles.data()}, {},
        nullptr, nullptr);
  }
}

gpu::Area DeviceGlib::within(const gpu::Area& scissor, const Rect& pixels) const {
  const Rect part = intersection(pixels, {0, 0, frame_->width, frame_->height});  // devices know no larger ones
  const Rect r = intersection({scissor.x, scissor.y, scissor.width, scissor.height}, part);
  return {r.x, r.y, r.w, r.h};
}

void DeviceGlib::limitTo(const d3d::ClipAreas::Area& area, gpu::DepthStencil& draw) {
  if (!area) return;
  const uint8_t bit = areas_.show(area, [this](const auto& shown, ClipMark mark) { markArea(shown, mark); });
  if (!bit) return;
  draw.stencil = true;
  draw.front.compare = draw.back.compare = gpu::Compare::Equal;
  draw.readMask |= bit, draw.reference |= bit;
}

void DeviceGlib::completePicture() {
  finishDraws();
  areas_.hide([this](const auto& shown, ClipMark mark) { markArea(shown, mark); });
}

void DeviceGlib::markArea(const ClipArea<d3d::ClipFaces>& area, ClipMark mark) {
  const d3d::ClipFaces& faces = *area.faces;
  d3d::DrawKind kind = faces.kind;
  kind.scissor = within(kind.scissor.value_or(kind.viewport), area.place.pixels);
  kind.projection = projectionOf(faces.view, faces.inverse);
  gpu::DepthStencil& d = kind.depth = {.stencil = true};
  const auto change = mark.set ? gpu::StencilOp::Replace : gpu::StencilOp::Zero;
  d.front = d.back = {mark.within ? gpu::Compare::Equal : gpu::Compare::Always, gpu::StencilOp::Keep, change, change};
  d.readMask = mark.within, d.writeMask = mark.set | mark.clear, d.reference = mark.within | mark.set;
  for (const d3d::FaceBatch& batch : faces.batches)
    if (!batch.empty()) paint(kind, batch, {batch.indices(), batch.cover(faces.view)});
}
