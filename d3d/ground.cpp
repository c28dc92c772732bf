// What happens to a picture as a whole.
#include <bit>

#include "d3d/device_glib.h"
#include "d3d/screen.h"

gpu::Area DeviceGlib::within(const Rect& area) const {
  const Rect r = intersection(area, {0, 0, frame_->width, frame_->height});
  return {r.x, r.y, r.w, r.h};
}

void DeviceGlib::clear(const Rect& area, uint32_t planes, const float* rgba) {
  if (!frame_) return;
  takeDevice(), finishDraws();
  std::array<uint32_t, 4> colour{};
  if (rgba) {  // the bytes that the picture gets
    const uint32_t word = packColor(rgba);
    for (size_t i = 0; i < 4; ++i)
      colour[i] = std::bit_cast<uint32_t>(float(word >> (i < 3 ? 16 - 8 * i : 24) & 255) / 255);
  }
  const size_t colours = planes & Colour ? 1 : 0;
  device_.clear({{{{frame_->colour.get()}}}, frame_->depth.get()}, within(area), {&colour, colours},
                planes & Depth ? std::optional(0.0f) : std::nullopt,
                planes & Stencil ? std::optional(uint8_t(0)) : std::nullopt);
}

void DeviceGlib::fill(const Rect& area, gpu::Draw draw, const float* rgba) {
  takeDevice(), finishDraws();
  const gpu::Area part = within(area);
  if (part.width < 1 || part.height < 1) return;
  if (rgba) {
    draw.constants[1] = put(rgba, 4, gpu::Until::Flush);
    if (!draw.constants[1].data) return;
    draw.pixel = &d3d::screen::pixel, draw.targets.colours[0] = {frame_->colour.get()};
  }
  draw.count = 3, draw.targets.depth = frame_->depth.get(), draw.viewport = part;
  device_.draw(draw);
}

void DeviceGlib::recolourGround(const Rect& area, const float*, const float* to) {
  if (!frame_) return;
  gpu::Draw draw;
  draw.vertex = &d3d::screen::vertex;
  draw.depth.test = true;  // passes where nothing was drawn, for that has the depth 0
  fill(area, draw, to);
}

void DeviceGlib::clearDrawnDepth(const Rect& area, uint32_t bits) {
  if (!frame_) return;
  gpu::Draw draw;
  draw.vertex = &d3d::screen::farthest;
  draw.depth.test = draw.depth.write = true, draw.depth.compare = gpu::Compare::LessEqual;
  draw.depth.stencil = bits != 0;
  draw.depth.front.compare = draw.depth.back.compare = gpu::Compare::NotEqual;
  draw.depth.readMask = uint8_t(bits), draw.depth.writeMask = 0;
  fill(area, draw, nullptr);
}

void DeviceGlib::beginOwnDepth() {
  if (!frame_) return;
  takeDevice(), finishDraws();
  gpu::TextureRef& kept = frame_->keptDepth;
  if (!kept) kept = device_.texture(gpu::infoOf(*frame_->depth));
  const gpu::Area all{0, 0, frame_->width, frame_->height};
  ownDepth_ = kept && device_.copy(*kept, 0, 0, *frame_->depth, all);
  lacksDraws_ |= !ownDepth_;
  if (ownDepth_) device_.clear({{}, frame_->depth.get()}, all, {}, 0.0f);
}

void DeviceGlib::endOwnDepth() {
  if (!ownDepth_ || !frame_) return;
  takeDevice(), finishDraws();
  device_.copy(*frame_->depth, 0, 0, *frame_->keptDepth, {0, 0, frame_->width, frame_->height});
  ownDepth_ = false;
}
