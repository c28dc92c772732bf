// What happens to a picture as a whole.
#include <bit>

#include "base/area_list.h"
#include "device/device_glib.h"
#include "device/screen.h"

namespace {

constexpr uint32_t groundCode[] = {
#include "device/shaders/ground.frag.inc"
};
constexpr gpu::Shader groundShader{"ground.frag", groundCode};

// A colour as the picture holds it.
using Channels = std::array<float, 4>;
Channels stored(const float* rgba) {
  const uint32_t word = packColor(rgba);
  Channels out;
  for (size_t i = 0; i < 4; ++i) out[i] = float(word >> (i < 3 ? 16 - 8 * i : 24) & 255) / 255;
  return out;
}

}  // namespace

void DeviceGlib::addGroundFamilies(std::vector<gpu::DrawFamily>& all) {
  all.push_back({.vertex = device::screen::farthest, .depth = true});
  all.push_back(
      {.vertex = device::screen::vertex, .pixel = groundShader, .colours = {gpu::Format::BGRA8}, .depth = true});
}

void DeviceGlib::clear(const Rect& area, uint32_t planes, const float* rgba) {
  if (!frame_) return;
  provide(Need::Picture);
  const auto colour = std::bit_cast<std::array<uint32_t, 4>>(rgba ? stored(rgba) : Channels{});
  const size_t colours = planes & Colour ? 1 : 0;
  device_->clear({{{{frame_->colour.get()}}}, frame_->depth.get()}, frame_.partIn(area), {&colour, colours},
                 planes & Depth ? std::optional(0.0f) : std::nullopt,
                 planes & Stencil ? std::optional(uint8_t(0)) : std::nullopt);
}

void DeviceGlib::fill(const Rect& area, gpu::Draw draw) {
  const gpu::Area part = frame_.partIn(area);
  if (part.width < 1 || part.height < 1) return;
  draw.count = 3, draw.targets.depth = frame_->depth.get(), draw.viewport = part;
  device_->draw(draw);
}

void DeviceGlib::recolourGround(const Rect& area, const Rect& stays, const float* from, const float* to, float) {
  if (!frame_ || packColor(from) == packColor(to)) return;
  provide(Need::Picture);
  changePaper(packColor(from), packColor(to));
  const Channels colours[] = {stored(from), stored(to)};
  gpu::Draw draw;
  draw.vertex = &device::screen::vertex, draw.pixel = &groundShader;
  draw.constants[1] = put(colours, std::size(colours), gpu::Until::Flush);
  draw.textures[0].texture = frame_.copyOf(*frame_->colour, DeviceScratch::Picture);
  if (!draw.constants[1].data || !draw.textures[0].texture) return;
  draw.targets.colours[0] = {frame_->colour.get()};
  draw.depth.test = true;  // passes where nothing was drawn, for that has the depth 0
  const Rect s = intersection(area, stays);
  if (isEmpty(s)) return fill(area, draw);
  const int32_t right = area.x + area.w, bottom = area.y + area.h;
  fill({area.x, area.y, area.w, s.y - area.y}, draw);
  fill({area.x, s.y, s.x - area.x, s.h}, draw);
  fill({s.x + s.w, s.y, right - s.x - s.w, s.h}, draw);
  fill({area.x, s.y + s.h, area.w, bottom - s.y - s.h}, draw);
}

void DeviceGlib::clearDrawnDepth(const Rect& area, uint32_t bits) {
  if (!frame_) return;
  provide(Need::Picture);
  gpu::Draw draw;
  draw.vertex = &device::screen::farthest;
  draw.depth.test = draw.depth.write = true, draw.depth.compare = gpu::Compare::LessEqual;
  draw.depth.stencil = bits != 0;
  draw.depth.front.compare = draw.depth.back.compare = gpu::Compare::Equal;
  draw.depth.readMask = draw.depth.reference = uint8_t(bits), draw.depth.writeMask = 0;
  fill(area, draw);
}

void DeviceGlib::clearMarks(uint32_t bits) {
  if (!frame_) return;
  provide(Need::Picture);
  gpu::Draw draw;
  draw.vertex = &device::screen::farthest;
  draw.depth.stencil = true, draw.depth.writeMask = uint8_t(bits);
  draw.depth.front.pass = draw.depth.back.pass = gpu::StencilOp::Zero;
  fill(RDGlib::wholePicture, draw);
}

void DeviceGlib::beginOwnDepth(bool keepsOld) {
  if (!frame_) return;
  provide(Need::Picture);
  gpu::TextureRef& kept = frame_->keptDepth;
  if (!kept) kept = device_->texture(gpu::infoOf(*frame_->depth));
  ownDepth_ = kept && device_->copy(*kept, 0, 0, *frame_->depth, frame_.all());
  if (!ownDepth_) return frame_.missDraw();
  if (!keepsOld) device_->clear({{}, frame_->depth.get()}, frame_.all(), {}, 0.0f);
}

void DeviceGlib::endOwnDepth() {
  if (!ownDepth_ || !frame_) return;
  provide(Need::Picture);
  device::screen::copyDepths(*device_, *frame_->keptDepth, *frame_->depth, frame_.all(), device::screen::Depths::Same);
  ownDepth_ = false;
}
