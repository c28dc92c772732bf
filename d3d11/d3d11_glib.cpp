#include "d3d11/d3d11_glib.h"

#include "d3d11/shaders.h"
#include "device/lights.h"
#include "device/screen.h"
#include "draw/draw_context.h"
#include "resources/light.h"
#include "resources/texture.h"

namespace shaders = d3d11::shaders;
using d3d11::Layer;

// With the first draw drivers load what they need for all. The textures are like those of a window, whose sides are
// seldom powers of two.
void D3D11Glib::prepare() {
  constexpr int32_t side = 3;
  const auto make = [&](gpu::Format format) {
    return device_->texture({.format = format, .width = side, .height = side, .target = true});
  };
  const gpu::TextureRef colour = make(gpu::Format::BGRA8), depth = make(gpu::Format::DepthStencil);
  DeviceScratch scratch;
  using enum DeviceScratch::Use;
  if (!colour || !depth || !scratch.grow(*device_, {Type, Normals, Owns}, side, side)) return;
  const auto layer = [&](DeviceScratch::Use use) { return gpu::Target{scratch.on(*device_, use)}; };
  gpu::Draw draw;
  draw.vertex = &shaders::surfaceVertex, draw.pixel = &shaders::surface[0], draw.layout = &device::FaceBatch::layout;
  draw.depth.test = draw.depth.write = true;
  draw.targets = {{{{colour.get()}, layer(Type), layer(Normals), layer(Owns)}}, depth.get()};
  device_->prepare(draw);
  device_->flush();
  gpu::prepareLater(*device_, families());
}

// The usual ones first.
std::vector<gpu::DrawFamily> D3D11Glib::families() {
  using enum gpu::Format;
  using gpu::Blend;
  using shaders::AtOnce, shaders::CorrectsGamma, shaders::InShadows;
  std::vector<gpu::DrawFamily> all;
  const auto add = [&](uint32_t variant, std::array<gpu::Format, 4> targets, Blend blend) {
    all.push_back({.vertex = shaders::surfaceVertex,
                   .pixel = shaders::surface[variant],
                   .layout = &device::FaceBatch::layout,
                   .colours = targets,
                   .depth = true,
                   .blend = blend});
  };
  const auto addMerges = [&](gpu::Format picture, uint32_t gamma) {
    for (const uint32_t variant : {0u, shaders::Shadowed})
      all.push_back({.vertex = device::screen::vertex, .pixel = shaders::merge[variant | gamma], .colours = {picture}});
  };
  constexpr std::array layer{BGRA8, RG32U, RG32F, RGBA8}, measured{RGBA32F, RG32U, RG32F, RGBA8};
  constexpr uint32_t texels[] = {0, shaders::Textured, shaders::Textured | shaders::Recoloured};

  addMerges(BGRA8, 0), add(0, {BGRA8}, Blend::Off);
  all.push_back({.vertex = device::screen::vertex,
                 .pixel = device::screen::pixel,
                 .colours = {RGBA8},
                 .depth = true,
                 .blend = Blend::Add});  // counts shadows
  all.push_back({.vertex = shaders::surfaceVertex,
                 .layout = &device::FaceBatch::layout,
                 .depth = true,
                 .blend = Blend::NoColour});
  for (const uint32_t t : texels) {
    add(t, layer, Blend::Off);
    for (const Blend blend : {Blend::Over, Blend::Off})
      for (const uint32_t light : {0u, AtOnce}) add(t | light, {BGRA8}, blend);
    add(t | shaders::Multiply, {BGRA8}, Blend::Multiply), add(t, {}, Blend::NoColour);
    add(t | AtOnce | InShadows, {BGRA8}, Blend::Over);
  }
  addMerges(BGRA8, CorrectsGamma);
  for (const uint32_t t : texels) {
    for (const Blend blend : {Blend::Over, Blend::Off}) add(t | AtOnce | CorrectsGamma, {BGRA8}, blend);
    add(t | AtOnce | InShadows | CorrectsGamma, {BGRA8}, Blend::Over);
    for (const uint32_t light : {0u, AtOnce, AtOnce | CorrectsGamma})
      add(t | light, layer, Blend::Over);  // glass with antialiasing
  }
  d3d11::Antialias::addFamilies(all);
  for (const uint32_t t : texels) add(t, measured, Blend::Off);
  for (const uint32_t gamma : {0u, CorrectsGamma}) addMerges(RGBA32F, gamma);
  return withShared(all);
}

std::unique_ptr<D3D11Glib> createD3D11Glib(device::Turns& turns) {
  auto glib = std::make_unique<D3D11Glib>(turns);
  if (!glib->makeShaders({shaders::surfaceVertex, shaders::surface[0], device::screen::vertex, device::screen::pixel,
                          shaders::merge[0]},
                         "D3D11"))
    return nullptr;
  glib->init();
  return glib;
}

bool D3D11Glib::bind(DeviceFrame& frame) {
  if (DeviceGlib::bind(frame) && merge_.bind(frame)) return true;
  frame_.bind(nullptr);
  return false;
}

void D3D11Glib::endFrame() {
  provide(Need::Picture);
  if (frame_) antialias_.soften(*frame_);
  DeviceGlib::endFrame();
}

void D3D11Glib::paint(const device::DrawKind& kind, const device::FaceBatch& faces, const Corners& corners) {
  if (!frame_) return;
  const bool lit = faces.lit(), blends = kind.blend != gpu::Blend::Off;
  const bool solid = kind.pass == Pass::Solid;
  // Glass first leaves its depths, for which shadows are counted. Then what lies in the nearest plane is laid on the
  // picture in its order.
  const bool glass = kind.colour ? kind.pass == Pass::Glass : drawsDepthAlone();
  const d3d11::Cover cover{
      device::pixelsOf(views_.of(kind), faces.low(), faces.high()), kind.projection, {faces.low(), faces.high()}};
  // In the plane of what waits it lies over that. Shadows need all faces in one layer.
  if (kind.colour && solid && !blends && !inShadows_ && merge_.holdsBack(cover)) merge_.finish();
  // What blends comes on the lit picture.
  const bool waits = kind.colour && solid && blends &&
                     (merge_.open() == Layer::Faces || (lit && inShadows_ && merge_.begin(Layer::Faces, kind)));

  const bool inGlass = glass && (inShadows_ || antialias_.isOn());
  const bool inLayer = kind.colour && solid && !blends && (lit || antialias_.isOn() || merge_.open() == Layer::Faces);
  if ((inLayer || inGlass) && !merge_.begin(glass ? Layer::Glass : Layer::Faces, kind)) return;
  if (kind.colour && !inLayer && !waits && !inGlass) merge_.finish();
  gpu::DepthStencil depth = kind.depth;
  if (!waits) limitTo(kind.area, depth);

  gpu::Draw draw;
  if (!load(draw, kind, faces, corners, waits ? gpu::Until::FrameEnd : gpu::Until::Flush)) return;
  draw.depth = depth;
  uint32_t variant = kind.texture.texture ? shaders::Textured : 0;
  if (kind.texture.recoloured) variant |= shaders::Recoloured;
  draw.targets = {{{{frame_->colour.get()}}}, frame_->depth.get()};
  if (inGlass) draw.targets = merge_.glassTargets(cover);
  if (!kind.colour) {
    draw.targets.colours = {};
    volumes_.forget();
  } else if (inLayer) {
    draw.targets = merge_.faceTargets(cover);
    draw.blend = gpu::Blend::Off;
    volumes_.forget();
  } else if (lit) {
    variant |= shaders::AtOnce | (kind.lights.correctsGamma ? shaders::CorrectsGamma : 0);
  }
  if (kind.pass == Pass::Multiply) variant |= shaders::Multiply;
  draw.vertex = &shaders::surfaceVertex, draw.pixel = &shaders::surface[variant];
  if (!kind.colour && !kind.texture.texture) draw.pixel = nullptr;
  if (variant & shaders::AtOnce) draw.records = table_.records();
  const gpu::Shader* const inShadows = lit && inShadows_ ? &shaders::surface[variant | shaders::InShadows] : nullptr;
  if (waits) {
    if (inShadows) merge_.cover(cover), volumes_.forget();
    const TextureRecord* const texture = kind.texture.texture;
    return merge_.drawLater(draw, cover, texture ? texture->keptCopy() : nullptr, kind.area, inShadows);
  }
  if (kind.colour && inGlass) merge_.shade(draw, inShadows);
  device_->draw(draw), device_->flushPortion();
}

// Glass that has left its depths gets shadows. What lies among it comes on the lit picture.
void D3D11Glib::endNoColorPass(Colourless why) {
  if (drawsDepthAlone()) provide(Need::Faces);
  if (drawsDepthAlone() && merge_.open() == Layer::Faces) merge_.finish();
  DeviceGlib::endNoColorPass(why);
}

bool D3D11Glib::castsShadows() {
  if (!frame_ || !context_ || !frame_.grow({DeviceScratch::Volumes, DeviceScratch::Shadows})) return false;
  merge_.makeRoomForShadows(device::numberOf(context_->lights.head(), nullptr));
  return true;
}

std::optional<FloatBox> D3D11Glib::shadowGround() {
  if (!context_) return {};
  provide(Need::Faces);
  return merge_.boxOf(views_.number());
}

void D3D11Glib::markLit(const LightRecord& light) {
  DeviceGlib::markLit(light);
  if (!frame_ || !context_) return;
  provide(Need::Faces);
  const device::DrawKind kind = kindNow();
  merge_.addShadow(device::numberOf(context_->lights.head(), &light), volumes_, frame_.drawIn(views_, kind),
                   views_.of(kind));
}

// What comes later has no part in the shadows that were counted, and counts its own.
void D3D11Glib::endShadows() {
  provide(Need::Faces);
  if (merge_.hasShadows()) merge_.finish();
  inShadows_ = false;
}

void D3D11Glib::beginUpdate(const UpdateRecord& update) {
  UpdateRecord begun = update;
  if (frame_) begun.targetWidth = frame_->width, begun.targetHeight = frame_->height;
  statistics_.begin(begun);
}

int D3D11Glib::presentWithStats(int shown) {
  if (!statistics_.isOpen()) return 0;
  finish();
  statistics_.end(shown);
  return 0;
}

DrawSpeed D3D11Glib::measureSpeed(int32_t width, int32_t height) { return statistics_.measure(width, height); }
