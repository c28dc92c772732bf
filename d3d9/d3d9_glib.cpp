#include "d3d9/d3d9_glib.h"

#include <algorithm>
#include <array>

#include "d3d/lights.h"
#include "d3d/scratch.h"
#include "d3d/screen.h"
#include "draw/draw_context.h"

namespace {

constexpr uint32_t litCode[] = {
#include "d3d9/shaders/lit.vert.inc"
};
constexpr uint32_t surfaceCode[] = {
#include "d3d9/shaders/surface.frag.inc"
};
constexpr uint32_t shadowCode[] = {
#include "d3d9/shaders/shadow.frag.inc"
};
constexpr gpu::Shader shadowShader{"shadow.frag", shadowCode};

// Bits of variants; above them lie those of d3d::Lights.
constexpr uint32_t Textured = 1, Multiply = 4, Recoloured = 8, LightShift = 4;
gpu::Shader litShader(uint32_t variant) { return {"lit.vert", litCode, variant}; }
gpu::Shader surfaceShader(uint32_t variant) { return {"surface.frag", surfaceCode, variant}; }

}  // namespace

void D3D9Glib::prepare() {
  const auto make = [&](gpu::Format format) {
    return device_.texture({.format = format, .width = 3, .height = 3, .target = true});
  };
  const gpu::TextureRef colour = make(gpu::Format::BGRA8), depth = make(gpu::Format::DepthStencil);
  if (!colour || !depth) return;
  constexpr uint32_t lights = 3;
  const gpu::Shader vertex = litShader(lights << 1 << LightShift), pixel = surfaceShader(0);
  gpu::Draw draw;
  draw.vertex = &vertex, draw.pixel = &pixel, draw.layout = &d3d::FaceBatch::layout;
  draw.depth.test = draw.depth.write = true;
  draw.targets = {{{{colour.get()}}}, depth.get()};
  device_.prepare(draw);
  device_.flush();
}

std::unique_ptr<D3D9Glib> createD3D9Glib(gpu::Device& device) {
  if (!d3d::makeShaders(device, {litShader(0), surfaceShader(0), shadowShader, d3d::screen::vertex, d3d::screen::pixel},
                        "D3D9"))
    return nullptr;
  auto glib = std::make_unique<D3D9Glib>(device);
  glib->init();
  return glib;
}

void D3D9Glib::paint(const d3d::Look& look, const d3d::FaceBatch& faces) {
  gpu::Draw draw;
  if (!frame_ || !load(draw, look, faces, gpu::Until::Flush)) return;
  const uint32_t lights = look.lights.variant << LightShift;
  uint32_t variant = lights & 1 << LightShift;  // gamma
  if (look.texture.texture) variant |= Textured;
  if (look.texture.recoloured) variant |= Recoloured;
  if (look.pass == d3d::Pass::Multiply) variant |= Multiply;
  const gpu::Shader vertex = litShader(lights), pixel = surfaceShader(variant);
  draw.vertex = &vertex, draw.pixel = &pixel;
  draw.records = table_.records();
  draw.targets = {{{{frame_->colour.get()}}}, frame_->depth.get()};
  device_.draw(draw), device_.flushPortion();
}

bool D3D9Glib::castsShadows() {
  return frame_ && context_ && growScratch({DeviceScratch::Volumes, DeviceScratch::LightShadow});
}

void D3D9Glib::beginShadows() {
  flushFaces();
  volumes_.forget();
  setLightPass(d3d::LightPass::CastingNone);
}

void D3D9Glib::shadowFinalPass(LightRecord* light) {
  flushFaces();
  DeviceGlib::shadowFinalPass(light);
  if (light) setLightPass(d3d::LightPass::Single + uint32_t(d3d::numberOf(context_->lights, light)));
}

void D3D9Glib::endShadows() {
  flushFaces();
  DeviceGlib::endShadows();
  setLightPass(d3d::LightPass::All);
}

// The stencil tells it: the pass of the light that follows tests that mark.
void D3D9Glib::markLit(const LightRecord&) {
  gpu::Texture* const shadow = frame_ && context_ ? (*frame_->scratch)[DeviceScratch::LightShadow] : nullptr;
  if (!shadow) return;
  const gpu::Draw inView = drawIn(lookNow());
  flushFaces();
  gpu::Draw draw;
  draw.vertex = &d3d::screen::vertex, draw.count = 3;
  draw.viewport = viewport_, draw.scissor = scissor_;

  gpu::Draw mark = draw;
  mark.targets.depth = frame_->depth.get(), mark.blend = gpu::Blend::NoColour;
  mark.depth.stencil = true, mark.depth.writeMask = mark.depth.reference = StencilBit::Lit;
  mark.depth.front.pass = mark.depth.back.pass = gpu::StencilOp::Replace;
  device_.draw(mark);
  if (!volumes_.count(*frame_, inView, context_->renderState->plotMirror)) return;

  const std::array<uint32_t, 4> nothing{};
  device_.clear({{{{shadow}}}}, {0, 0, frame_->width, frame_->height}, {&nothing, 1});
  const float white[] = {1, 1, 1, 1};
  draw.constants[1] = put(white, 4, gpu::Until::Flush);
  draw.pixel = &d3d::screen::pixel, draw.targets.colours[0] = {shadow};
  d3d::Volumes::limitToShadow(*frame_, draw);
  device_.draw(draw);

  mark.pixel = &shadowShader, mark.textures[0].texture = shadow;
  mark.depth.reference = 0;
  device_.draw(mark);
}
