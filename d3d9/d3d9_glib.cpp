#include "d3d9/d3d9_glib.h"

#include <array>
#include <utility>

#include "device/lights.h"
#include "device/scratch.h"
#include "device/screen.h"
#include "draw/draw_context.h"

namespace {

constexpr uint32_t litCode[] = {
#include "d3d9/shaders/lit.vert.inc"
};
constexpr uint32_t surfaceCode[] = {
#include "d3d9/shaders/surface.frag.inc"
};
constexpr uint32_t lightCode[] = {
#include "d3d9/shaders/light.frag.inc"
};
constexpr gpu::Shader lightShaders[] = {{"light.frag", lightCode}, {"light.frag", lightCode, 1}};

// Bits of variants.
constexpr uint32_t Textured = 1, Multiply = 4, Recoloured = 8, CorrectsGamma = 16;
constexpr gpu::Shader litShader{"lit.vert", litCode};
gpu::Shader surfaceShader(uint32_t variant) { return {"surface.frag", surfaceCode, variant}; }

}  // namespace

void D3D9Glib::prepare() {
  const auto make = [&](gpu::Format format) {
    return device_->texture({.format = format, .width = 3, .height = 3, .target = true});
  };
  const gpu::TextureRef colour = make(gpu::Format::BGRA8), depth = make(gpu::Format::DepthStencil);
  if (!colour || !depth) return;
  const gpu::Shader pixel = surfaceShader(0);
  gpu::Draw draw;
  draw.vertex = &litShader, draw.pixel = &pixel, draw.layout = &device::FaceBatch::layout;
  draw.depth.test = draw.depth.write = true;
  draw.targets = {{{{colour.get()}}}, depth.get()};
  device_->prepare(draw);
  device_->flush();
  gpu::prepareLater(*device_, families());
}

// The usual ones first.
std::vector<gpu::DrawFamily> D3D9Glib::families() {
  using gpu::Blend, gpu::Format;
  std::vector<gpu::DrawFamily> all;
  const auto add = [&](uint32_t variant, Format target, Blend blend) {
    all.push_back({.vertex = litShader,
                   .pixel = surfaceShader(variant),
                   .layout = &device::FaceBatch::layout,
                   .colours = {target},
                   .depth = true,
                   .blend = blend});
  };
  const auto addLight = [&](const gpu::Shader& light, Format target, bool depth) {
    all.push_back(
        {.vertex = device::screen::vertex, .pixel = light, .colours = {target}, .depth = depth, .blend = Blend::Add});
  };
  constexpr uint32_t texels[] = {0, Textured, Textured | Recoloured};
  // Light with shadows, and glass.
  add(0, Format::RGBA16, Blend::Off), addLight(lightShaders[0], Format::RGBA16, true);
  addLight(lightShaders[0], Format::BGRA8, false), add(0, Format::BGRA8, Blend::Over);
  for (const uint32_t gamma : {0u, CorrectsGamma})
    for (const uint32_t t : texels) {
      for (const Blend blend : {Blend::Off, Blend::Over, Blend::NoColour}) add(t | gamma, Format::BGRA8, blend);
      add(t | gamma | Multiply, Format::BGRA8, Blend::Multiply);
      for (const Blend blend : {Blend::Off, Blend::Over}) add(t | gamma, Format::RGBA16, blend);
    }
  for (const gpu::Shader& light : lightShaders)
    for (const bool shadow : {true, false}) addLight(light, Format::RGBA16, shadow);
  for (const uint32_t t : texels) add(t, Format::RGBA32F, Blend::Off);  // light that is measured
  return withShared(all);
}

std::unique_ptr<D3D9Glib> createD3D9Glib(device::Turns& turns) {
  auto glib = std::make_unique<D3D9Glib>(turns);
  if (!glib->makeShaders({litShader, surfaceShader(0), lightShaders[0], device::screen::vertex}, "D3D9"))
    return nullptr;
  glib->init();
  return glib;
}

gpu::Texture* D3D9Glib::target() const {
  return lights_.pass() < device::LightPass::Single ? frame_->colour.get() : frame_.scratch(DeviceScratch::OneLight);
}

gpu::Texture* D3D9Glib::sum() const { return frame_.scratch(DeviceScratch::LightSum); }

void D3D9Glib::paint(const device::DrawKind& kind, const device::FaceBatch& faces, const Corners& corners) {
  if (!frame_) return;
  gpu::DepthStencil depth = kind.depth;
  limitTo(kind.area, depth);
  gpu::Draw draw;
  if (!load(draw, kind, faces, corners, gpu::Until::Flush)) return;
  draw.depth = depth;
  uint32_t variant = kind.lights.correctsGamma ? CorrectsGamma : 0;
  if (kind.texture.texture) variant |= Textured;
  if (kind.texture.recoloured) variant |= Recoloured;
  if (kind.pass == Pass::Multiply) variant |= Multiply;
  const gpu::Shader pixel = surfaceShader(variant);
  draw.vertex = &litShader, draw.pixel = &pixel;
  draw.records = table_.records();
  draw.targets = {{{{target()}}}, frame_->depth.get()};
  device_->draw(draw), device_->flushPortion();
  showsThrough_ |= lights_.pass() == device::LightPass::CastingNone && kind.pass == Pass::Solid &&
                   kind.blend == gpu::Blend::Over && kind.depth.write && kind.texture.texture;
}

bool D3D9Glib::castsShadows() {
  return frame_ && context_ && frame_.grow({DeviceScratch::Volumes, DeviceScratch::OneLight, DeviceScratch::LightSum});
}

void D3D9Glib::beginShadows() {
  provide(Need::Faces);
  volumes_.forget();
  lights_.setPass(device::LightPass::CastingNone);
  inShadows_ = true, showsThrough_ = hasSum_ = false;
}

void D3D9Glib::markLit(const LightRecord& light) {
  DeviceGlib::markLit(light);
  if (!frame_ || !context_) return;
  const device::DrawKind kind = kindNow();
  provide(Need::Faces);
  hasShadow_ = volumes_.count(*frame_, frame_.drawIn(views_, kind), views_.of(kind));
}

void D3D9Glib::shadowFinalPass(LightRecord* light) {
  provide(Need::Faces);
  if (!frame_ || !context_) return;
  lights_.setPass(device::LightPass::Single + uint32_t(device::numberOf(context_->lights.head(), light)));
  constexpr std::array<uint32_t, 4> dark{};
  const gpu::Area all = frame_.all();
  device_->clear({{{{target()}}}}, all, {&dark, 1});
  if (!std::exchange(hasSum_, true)) device_->clear({{{{sum()}}}}, all, {&dark, 1});
  if (!showsThrough_) return;
  // With the depths of the whole picture nothing behind others would get its light.
  hideAreas();
  wholeDepth_ = frame_.copyOf(*frame_->depth, DeviceScratch::WholeDepth);
  if (wholeDepth_) device_->clear({{}, frame_->depth.get()}, all, {}, 0.0f);
}

gpu::Draw D3D9Glib::addition(gpu::Texture* light, gpu::Texture* to) const {
  gpu::Draw draw;
  draw.vertex = &device::screen::vertex, draw.pixel = &lightShaders[0], draw.count = 3;
  draw.textures[0].texture = light, draw.targets.colours[0] = {to};
  draw.viewport = views_.viewport(), draw.blend = gpu::Blend::Add;
  return draw;
}

void D3D9Glib::endShadowFinalPass() {
  provide(Need::Faces);
  if (!frame_ || lights_.pass() < device::LightPass::Single) return;
  gpu::Draw draw = addition(target(), sum());
  if (wholeDepth_)
    draw.pixel = &lightShaders[1], draw.textures[1].texture = frame_->depth.get(),
    draw.textures[2].texture = wholeDepth_;
  lights_.setPass(device::LightPass::CastingNone);
  if (std::exchange(hasShadow_, false)) volumes_.limitToLight(*frame_, draw);
  device_->draw(draw);
  if (!wholeDepth_) return;
  hideAreas();
  device_->copy(*frame_->depth, 0, 0, *std::exchange(wholeDepth_, nullptr), frame_.all());
}

void D3D9Glib::endShadows() {
  provide(Need::Faces);
  lights_.setPass(device::LightPass::All);
  inShadows_ = false;
  if (frame_ && std::exchange(hasSum_, false)) device_->draw(addition(sum(), frame_->colour.get()));
}
