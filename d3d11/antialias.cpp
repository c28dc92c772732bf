#include "d3d11/antialias.h"

#include <algorithm>
#include <cstring>

#include "device/scratch.h"
#include "device/screen.h"
#include "device/view.h"
#include "draw/rdglib_d3d.h"

namespace d3d11 {

namespace {

constexpr uint32_t measureCode[] = {
#include "d3d11/shaders/measure.frag.inc"
};
constexpr uint32_t softenCode[] = {
#include "d3d11/shaders/soften.frag.inc"
};
constexpr gpu::Shader measureShaders[] = {{"measure.frag", measureCode}, {"measure.frag", measureCode, 1}};
constexpr gpu::Shader softenShader{"soften.frag", softenCode};

}  // namespace

void Antialias::addFamilies(std::vector<gpu::DrawFamily>& all) {
  const auto add = [&](const gpu::Shader& shader, gpu::Format target, gpu::Blend blend) {
    all.push_back({.vertex = device::screen::vertex, .pixel = shader, .colours = {target}, .blend = blend});
  };
  for (const gpu::Shader& shader : measureShaders) add(shader, gpu::Format::R8, gpu::Blend::Largest);
  add(softenShader, gpu::Format::BGRA8, gpu::Blend::Off);
}

void Antialias::measure(DeviceFrame& frame, bool glass, const gpu::Area& viewport, const gpu::Area& area) {
  if (!on_ || gpu::infoOf(*frame.colour).format != gpu::Format::BGRA8) return;  // not light that is measured
  if (!frame.borders)
    frame.borders =
        makeEmpty(*device_, {.format = gpu::Format::R8, .width = frame.width, .height = frame.height, .target = true});
  if (!frame.borders) return;
  parts_.push_back({viewport, area});
  const auto layer = [&](DeviceScratch::Use use) { return frame.scratch->on(*device_, use); };
  const gpu::Bound read[] = {{frame.depth.get()},
                             {layer(DeviceScratch::Type)},
                             {layer(DeviceScratch::Normals)},
                             {glass ? layer(DeviceScratch::Owns) : frame.colour.get()}};
  draw(parts_.back(), measureShaders[glass], read, *frame.borders, gpu::Blend::Largest);
}

void Antialias::soften(DeviceFrame& frame) {
  if (parts_.empty()) return;
  if (!frame.scratch->grow(*device_, {DeviceScratch::Picture}, frame.width, frame.height)) frame.borders.reset();
  const std::array<uint32_t, 4> none{};
  gpu::Texture* const copy = frame.scratch->on(*device_, DeviceScratch::Picture);
  if (frame.borders) device_->copy(*copy, 0, 0, *frame.colour, {0, 0, frame.width, frame.height});
  for (const Part& part : parts_) {
    if (!frame.borders) break;
    const gpu::Bound read[] = {{copy, {.magnify = true, .minify = true}}, {frame.borders.get()}};
    draw(part, softenShader, read, *frame.colour, gpu::Blend::Off);
    device_->clear({{{{frame.borders.get()}}}}, part.area, {&none, 1});  // what lies in two parts is softened once
  }
  parts_.clear();
}

void Antialias::draw(const Part& part, const gpu::Shader& shader, std::span<const gpu::Bound> read, gpu::Texture& to,
                     gpu::Blend blend) {
  const gpu::Area& v = part.viewport;
  const device::View view{{}, {float(v.x), float(v.y), float(v.width), float(v.height)}};
  gpu::Draw draw;
  draw.constants[0] = device_->room(sizeof view);
  if (!draw.constants[0].data) return;
  std::memcpy(draw.constants[0].data, &view, sizeof view);
  draw.vertex = &device::screen::vertex, draw.pixel = &shader, draw.count = 3;
  std::ranges::copy(read, draw.textures.begin());
  draw.targets.colours[0] = {&to}, draw.blend = blend;
  draw.viewport = v, draw.scissor = part.area;
  device_->draw(draw);
}

}  // namespace d3d11
