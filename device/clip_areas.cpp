#include "device/clip_areas.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "device/device_glib.h"

void DeviceGlib::beginClipArea(std::span<const Vec3f> triangles) {
  if (!context_ || !frame_) return void(areas_.begin({}));
  const device::Views::Known& seen = views_.now();
  device::ClipFaces faces{
      views_.viewport(), views_.scissor(), seen.view, seen.inverse, {triangles.begin(), triangles.end()}};
  areas_.begin(std::move(faces), [&] { return placeOnScreen(device::onScreen(seen.view, triangles)); });
}

void DeviceGlib::limitTo(const device::ClipAreas::Area& area, gpu::DepthStencil& draw) {
  if (!area) return;
  const uint8_t bit = areas_.show(area, [this](const auto& shown, ClipMark mark) { markArea(shown, mark); });
  if (!bit) return;
  draw.stencil = true;
  draw.front.compare = draw.back.compare = gpu::Compare::Equal;
  draw.readMask |= bit, draw.reference |= bit;
}

void DeviceGlib::hideAreas() {
  areas_.hide([this](const auto& shown, ClipMark mark) { markArea(shown, mark); });
}

void DeviceGlib::markArea(const ClipArea<device::ClipFaces>& area, ClipMark mark) {
  constexpr size_t most = device::FaceBatch::mostVertices / 3 * 3;
  static const auto numbers = [] {
    std::array<uint16_t, most> all;
    std::iota(all.begin(), all.end(), uint16_t(0));
    return all;
  }();
  const device::ClipFaces& faces = *area.faces;
  device::DrawKind kind;
  kind.viewport = faces.viewport;
  kind.scissor = frame_.common(faces.scissor.value_or(faces.viewport), area.place.pixels);
  kind.projection = views_.numberOf(faces.view, faces.inverse);
  kind.colour = false, kind.blend = gpu::Blend::NoColour;
  gpu::DepthStencil& d = kind.depth = {.stencil = true};
  const auto change = mark.set ? gpu::StencilOp::Replace : gpu::StencilOp::Zero;
  d.front = d.back = {mark.within ? gpu::Compare::Equal : gpu::Compare::Always, gpu::StencilOp::Keep, change, change};
  d.readMask = mark.within, d.writeMask = mark.set | mark.clear, d.reference = mark.within | mark.set;
  for (std::span<const Vec3f> rest = faces.triangles; !rest.empty();) {
    const size_t count = std::min(most, rest.size());
    device::FaceBatch batch;
    batch.add({.indexCount = count, .indices = numbers.data(), .vertexCount = count, .positions = rest.data()}, {},
              nullptr, nullptr);
    if (!batch.empty()) paint(kind, batch, {batch.indices(), batch.cover(faces.view)});
    rest = rest.subspan(count);
  }
}
