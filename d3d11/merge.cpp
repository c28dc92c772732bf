#include "d3d11/merge.h"

#include <algorithm>
#include <cstring>

#include "d3d/screen.h"
#include "d3d/view.h"
#include "d3d11/shaders.h"
#include "draw/rdglib_d3d.h"

namespace d3d11 {

static gpu::Area united(const gpu::Area& a, const gpu::Area& b) {
  const int32_t x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

bool Merge::bind(const DeviceFrame* frame) {
  finish();
  frame_ = frame;
  return !frame || targets_.grow(device_, frame->width, frame->height);
}

void Merge::begin(Layer layer, const gpu::Area& viewport, const d3d::Lights& lights) {
  if (layer == open_ && viewport == viewport_ && lights == lights_) return;
  finish();
  open_ = layer, viewport_ = viewport, lights_ = lights, drawn_ = {};
}

gpu::Targets Merge::faceTargets(const gpu::Area& covered) {
  drawn_ = drawn_.width ? united(drawn_, covered) : covered;
  gpu::Texture* const colour = open_ == Layer::Glass ? targets_.glass.get() : frame_->colour.get();
  return {{{{colour}, {targets_.type.get()}, {targets_.normals.get()}, {targets_.owns.get()}}}, frame_->depth.get()};
}

void Merge::drawLater(const gpu::Draw& draw) {
  if (open_ == Layer::None) {
    device_.draw(draw);
    return;
  }
  waiting_.push_back(draw);
  texturesWait_ |= draw.textures[0].texture != nullptr;
  if (draw.depth.stencil) awaitedMarks_ |= draw.depth.readMask;
}

void Merge::finish() {
  if (open_ != Layer::None) merge();
  open_ = Layer::None;
  for (const gpu::Draw& draw : waiting_) device_.draw(draw);
  waiting_.clear(), awaitedMarks_ = 0, texturesWait_ = false;
}

bool Merge::prepareShadows(size_t lights) {
  targets_.growShadows(device_, lights);
  return targets_.slices != 0;
}

void Merge::addShadow(size_t light, d3d::Volumes& volumes, const gpu::Slice& view, std::optional<gpu::Area> scissor) {
  const size_t slice = light / Targets::lightsPerSlice, bit = light % Targets::lightsPerSlice;
  if (open_ == Layer::None || slice >= targets_.slices) return volumes.clear();
  if (!volumes.count(*frame_->depth, view, viewport_, scissor)) return;
  gpu::Draw draw;
  draw.vertex = &d3d::screen::vertex, draw.pixel = &d3d::screen::pixel, draw.count = 3;
  float colour[4] = {};
  colour[bit / 8] = float(1 << bit % 8) / 255;  // each bit comes once, so their sum is exact
  draw.constants[1] = device_.room(sizeof colour);
  if (!draw.constants[1].data) return;
  std::memcpy(draw.constants[1].data, colour, sizeof colour);
  draw.targets.colours[0] = {targets_.shadows.get(), int32_t(slice)};
  draw.viewport = part(), draw.blend = gpu::Blend::Add;
  volumes.limitToShadow(draw);
  device_.draw(draw);
  shadowedSlices_ = std::max(shadowedSlices_, slice + 1);
}

gpu::Area Merge::part() const {
  const auto rect = [](const gpu::Area& a) { return Rect{a.x, a.y, a.width, a.height}; };
  const Rect part = intersection(intersection(rect(drawn_), rect(viewport_)), {0, 0, frame_->width, frame_->height});
  return {part.x, part.y, part.w, part.h};
}

void Merge::merge() {
  const gpu::Area area = part();
  if (area.width < 1 || area.height < 1) return;
  const d3d::View view{{}, {float(viewport_.x), float(viewport_.y), float(viewport_.width), float(viewport_.height)}};
  const bool glass = open_ == Layer::Glass, shadowed = shadowedSlices_ != 0;
  gpu::Draw draw;
  draw.constants = {device_.room(sizeof view), {}, lights_.block};
  if (!draw.constants[0].data) return;
  std::memcpy(draw.constants[0].data, &view, sizeof view);
  draw.vertex = &d3d::screen::vertex, draw.count = 3;
  draw.pixel = &shaders::merge[(glass ? shaders::OfGlass : 0) | (shadowed ? shaders::Shadowed : 0) |
                               lights_.variant << shaders::LightShift];
  const gpu::Texture* const read[] = {frame_->depth.get(),
                                      targets_.type.get(),
                                      targets_.normals.get(),
                                      targets_.owns.get(),
                                      glass ? targets_.glass.get() : nullptr,
                                      shadowed ? targets_.shadows.get() : nullptr};
  for (size_t i = 0; i < std::size(read); ++i) draw.textures[i].texture = read[i];
  draw.records = table_.records();
  draw.targets.colours[0] = {frame_->colour.get()};
  draw.viewport = viewport_, draw.scissor = area;
  draw.blend = glass ? gpu::Blend::Over : gpu::Blend::Off;
  device_.draw(draw);
  antialias_.measure(*frame_, targets_, glass, viewport_, area);

  const std::array<uint32_t, 4> nothing{};
  device_.clear({{{{targets_.type.get()}}}}, area, {&nothing, 1});
  for (; shadowedSlices_; --shadowedSlices_)
    device_.clear({{{{targets_.shadows.get(), int32_t(shadowedSlices_ - 1)}}}}, area, {&nothing, 1});
}

}  // namespace d3d11
