#include "platform/gpu/direct3d/recording.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace gpu {
namespace {

constexpr uint32_t wholeVertexCode[] = {
#include "platform/gpu/direct3d/shaders/whole.vert.inc"
};
constexpr uint32_t colourCode[] = {
#include "platform/gpu/direct3d/shaders/colour.frag.inc"
};
constexpr uint32_t numbersCode[] = {
#include "platform/gpu/direct3d/shaders/numbers.frag.inc"
};
constexpr uint32_t copyDepthCode[] = {
#include "platform/gpu/direct3d/shaders/copy_depth.frag.inc"
};
constexpr uint32_t copyStencilCode[] = {
#include "platform/gpu/direct3d/shaders/copy_stencil.frag.inc"
};
constexpr Shader wholeVertex{"whole.vert", wholeVertexCode};
constexpr Shader ownPixels[] = {{"colour.frag", colourCode},
                                {"numbers.frag", numbersCode},
                                {},
                                {"copy_depth.frag", copyDepthCode},
                                {"copy_stencil.frag", copyStencilCode}};

D3D11_BOX boxOf(const Area& area) {
  return {UINT(area.x), UINT(area.y), 0, UINT(area.x + area.width), UINT(area.y + area.height), 1};
}
bool isWhole(const Texture& texture, const Area& area) {
  return area == Area{0, 0, texture.info.width, texture.info.height};
}
// The bits of the stencil that a draw may set.
uint8_t marksOf(const DepthStencil& d) {
  uint8_t bits = 0;
  for (const Face& f : {d.front, d.back})
    for (const StencilOp op : {f.fail, f.depthFail, f.pass}) {
      if (op == StencilOp::Replace) bits |= d.reference;
      if (op == StencilOp::Increment || op == StencilOp::Decrement) bits = 0xFF;
    }
  return d.stencil ? bits & d.writeMask : 0;
}

}  // namespace

bool Recording::start() {
  for (const bool yields : {false, true}) {
    D3D11_RASTERIZER_DESC info{};
    info.FillMode = D3D11_FILL_SOLID, info.CullMode = D3D11_CULL_NONE;
    info.SlopeScaledDepthBias = yields ? -1 / float(1u << 8) : 0;
    info.DepthClipEnable = info.ScissorEnable = true;
    if (!core_.good(core_.device->CreateRasterizerState(&info, rasters_[yields].out()))) return false;
  }
  if (!open()) return false;
  for (size_t i = 0; i < zeros_.size(); ++i) {
    zeros_[i] = textures_.make(
        {.format = i & 1 ? Format::R32U : Format::RGBA8, .width = 1, .height = 1, .slices = i & 2 ? 1 : 0});
    if (!zeros_[i]) return false;
    write(*zeros_[i], {0, 0, 1, 1}, {}, rooms_.all[0].data, 4);
  }
  return submit();
}

bool Recording::open() {
  if (core_.lost()) return false;
  if (!std::exchange(core_.recording, true))
    core_.context->IASetPrimitiveTopology(D3D11_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  return true;
}

bool Recording::submit() {
  if (!core_.recording) return !core_.lost();
  if (!core_.lost()) queries_.endSamples(), queries_.submitted();
  core_.recording = false;
  if (core_.lost()) return false;
  if (core_.provoked.fails(Call::Submit)) {
    core_.loss = Loss::DriverError;
    return false;
  }
  const bool good = core_.submit();
  // Else Direct3D would hold textures that nobody else has any more.
  core_.context->ClearState();
  set_ = {};
  for (Constants& constants : constants_) constants.held.reset();  // their memory may be lent again
  rooms_.flushed();
  return good;
}

bool Recording::write(Texture& to, const Area& area, Part part, const void* pixels, size_t pitch) {
  const D3D11_BOX box = boxOf(area);
  core_.context->UpdateSubresource(to.texture.get(), to.place(part), &box, pixels, UINT(pitch), 0);
  return true;
}

bool Recording::copy(Texture& to, int32_t x, int32_t y, Part toPart, Texture& from, const Area& area, Part fromPart) {
  if (to.isDepth()) return copyDepth(to, x, y, from, area);
  const D3D11_BOX box = boxOf(area);
  core_.context->CopySubresourceRegion(to.texture.get(), to.place(toPart), UINT(x), UINT(y), 0, from.texture.get(),
                                       from.place(fromPart), &box);
  return true;
}

// Direct3D copies depth targets only whole, between textures of one size. Most parts are drawn.
bool Recording::copyDepth(Texture& to, int32_t x, int32_t y, Texture& from, const Area& area) {
  if (core_.copiesDepth && isWhole(to, area) && isWhole(from, area)) {
    core_.context->CopySubresourceRegion(to.texture.get(), 0, 0, 0, 0, from.texture.get(), 0, nullptr);
    to.marked = from.marked;
    return true;
  }
  if (core_.copiesParts && copyByTwins(to, x, y, from, area)) return true;
  Draw draw;
  draw.targets.depth = &to;
  draw.textures[0].texture = &from;
  draw.depth = {.write = true, .stencil = to.marked || from.marked, .reference = 0};
  draw.depth.front.pass = draw.depth.back.pass = StencilOp::Replace;
  const Area place{x, y, area.width, area.height};
  const auto way = [](int32_t source, int32_t target) { return uint32_t(source - target); };
  std::array<uint32_t, 4> constants{way(area.x, x), way(area.y, y)};
  if (!drawOwn(CopyDepth, draw, place, constants)) return false;
  if (!from.marked) return true;
  draw.depth.write = false, draw.depth.reference = 0xFF;
  for (uint32_t bit = 1; bit < 256; bit *= 2) {
    if (!(from.marked & bit)) continue;
    draw.depth.writeMask = uint8_t(bit), constants[2] = bit;
    if (!drawOwn(CopyStencil, draw, place, constants)) return false;
  }
  return true;
}

// False for a part that is drawn sooner than all is copied, and without the memory for twins.
bool Recording::copyByTwins(Texture& to, int32_t x, int32_t y, Texture& from, const Area& area) {
  if (4 * int64_t(area.width) * area.height < int64_t(to.info.width) * to.info.height) return false;
  for (Texture* const each : {&from, &to}) {
    TextureInfo info = each->info;
    info.target = false;
    if (!each->twin) each->twin = textures_.make(info);
    if (!each->twin) return false;
    core_.context->CopyResource(each->twin->texture.get(), each->texture.get());
  }
  const D3D11_BOX box = boxOf(area);
  core_.context->CopySubresourceRegion(to.twin->texture.get(), 0, UINT(x), UINT(y), 0, from.twin->texture.get(), 0,
                                       &box);
  core_.context->CopyResource(to.texture.get(), to.twin->texture.get());
  to.marked |= from.marked;
  return true;
}

bool Recording::read(Texture& from, const Area& area, Part part) {
  D3D11_TEXTURE2D_DESC info{};
  from.texture->GetDesc(&info);
  // Depths come whole.
  const bool isDepth = from.isDepth();
  const int32_t width = isDepth ? from.info.width : area.width, height = isDepth ? from.info.height : area.height;
  const bool fits =
      isDepth ? back_.width == width && back_.height == height : back_.width >= width && back_.height >= height;
  if (back_.format != info.Format || !fits) {
    const D3D11_TEXTURE2D_DESC made{UINT(width), UINT(height),          1, 1, info.Format, {1, 0}, D3D11_USAGE_STAGING,
                                    0,           D3D11_CPU_ACCESS_READ, 0};
    back_ = {};
    if (!core_.good(core_.device->CreateTexture2D(&made, nullptr, back_.texture.out()))) return false;
    back_.format = info.Format, back_.width = width, back_.height = height;
  }
  back_.area = isDepth ? area : Area{0, 0, area.width, area.height};
  back_.isDepth = isDepth, back_.texel = row(from.info.format).bytes;
  const D3D11_BOX box = boxOf(area);
  core_.context->CopySubresourceRegion(back_.texture.get(), 0, 0, 0, 0, from.texture.get(), from.place(part),
                                       isDepth ? nullptr : &box);
  return true;
}

bool Recording::fetch(void* pixels, size_t pitch) {
  D3D11_MAPPED_SUBRESOURCE mapped{};
  if (core_.lost() || !core_.good(core_.context->Map(back_.texture.get(), 0, D3D11_MAP_READ, 0, &mapped))) return false;
  const Area& area = back_.area;
  const size_t step = back_.isDepth ? 2 * sizeof(float) : back_.texel;  // the stencil lies between depths
  for (int32_t y = 0; y < area.height; ++y) {
    const std::byte* const from =
        static_cast<const std::byte*>(mapped.pData) + size_t(area.y + y) * mapped.RowPitch + size_t(area.x) * step;
    std::byte* const to = static_cast<std::byte*>(pixels) + size_t(y) * pitch;
    if (back_.isDepth)
      for (size_t x = 0; x < size_t(area.width); ++x)
        std::memcpy(to + x * sizeof(float), from + x * step, sizeof(float));
    else
      std::memcpy(to, from, size_t(area.width) * step);
  }
  core_.context->Unmap(back_.texture.get(), 0);
  return true;
}

bool Recording::present(Texture& texture, const Area& picture, uintptr_t window, bool waits) {
  queries_.endSamples();
  return chains_.present(texture, picture, HWND(window), waits);
}

void Recording::fill(Texture& texture) {
  if (texture.isDepth()) {
    core_.context->ClearDepthStencilView(texture.depth.get(), D3D11_CLEAR_DEPTH | D3D11_CLEAR_STENCIL, 0.37f, 0xA5);
    texture.marked = 0xFF;
    return;
  }
  const TextureInfo& info = texture.info;
  const size_t pitch = size_t(info.width) * row(info.format).bytes;
  std::vector<std::byte> odd(pitch * size_t(info.height));
  for (size_t i = 0; i < odd.size(); ++i) odd[i] = std::byte(pattern[i / 4 % pattern.size()] >> 8 * (i % 4));
  for (int32_t slice = 0; slice < std::max(info.slices, 1); ++slice)
    for (int32_t level = 0; level < info.levels; ++level)
      write(texture, {0, 0, std::max(info.width >> level, 1), std::max(info.height >> level, 1)}, {level, slice},
            odd.data(), pitch);
}

const Pipeline* Recording::own(Own kind) {
  Pipeline& made = own_[kind];
  if (!made)
    made = pipelines_.maker().make({.vertex = wholeVertex,
                                    .pixel = ownPixels[kind],
                                    .colours = {Format::RGBA8},
                                    .blend = kind == Colour || kind == Numbers ? Blend::Off : Blend::NoColour});
  return made ? &made : nullptr;
}

bool Recording::drawOwn(Own kind, Draw draw, const Area& area, const std::array<uint32_t, 4>& constants) {
  const Pipeline* const pipeline = own(kind);
  if (pipeline && pipeline->bindings) {
    draw.constants[0] = rooms_.lend(sizeof constants, Until::Flush);
    if (!draw.constants[0].data) return false;
    std::memcpy(draw.constants[0].data, constants.data(), sizeof constants);
  }
  draw.count = 3, draw.viewport = area;
  return pipeline && this->draw(draw, *pipeline);
}

// Whole targets are cleared by a call of their own, but for numbers, which it would take for floats.
bool Recording::clear(const Targets& targets, const Area& area, std::span<const std::array<uint32_t, 4>> colours,
                      std::optional<float> depth, std::optional<uint8_t> stencil) {
  for (size_t i = 0; i < std::min(targets.colours.size(), colours.size()); ++i) {
    const Target& target = targets.colours[i];
    if (!target.texture) continue;
    const bool numbers = row(target.texture->info.format).whole;
    if (isWhole(*target.texture, area) && (!numbers || colours[i] == std::array<uint32_t, 4>{})) {
      const auto colour = std::bit_cast<std::array<float, 4>>(colours[i]);
      core_.context->ClearRenderTargetView(target.texture->slices[size_t(target.slice)].get(), colour.data());
      continue;
    }
    Draw draw;
    draw.targets.colours[0] = target;
    if (!drawOwn(numbers ? Numbers : Colour, draw, area, colours[i])) return false;
  }
  if (!targets.depth || (!depth && !stencil)) return true;
  Texture& to = *targets.depth;
  if (isWhole(to, area)) {
    core_.context->ClearDepthStencilView(to.depth.get(),
                                         (depth ? D3D11_CLEAR_DEPTH : 0) | (stencil ? D3D11_CLEAR_STENCIL : 0),
                                         depth.value_or(0), stencil.value_or(uint8_t(0)));
    if (stencil) to.marked = *stencil;
    return true;
  }
  if (!depth && !to.marked && !*stencil) return true;
  Draw draw;
  draw.targets.depth = &to;
  draw.depth = {.write = depth.has_value(), .stencil = stencil.has_value(), .reference = stencil.value_or(uint8_t(0))};
  draw.depth.front.pass = draw.depth.back.pass = StencilOp::Replace;
  draw.depths = {depth.value_or(0), depth.value_or(0)};
  return drawOwn(DepthAlone, draw, area, {});
}

void Recording::setView(Stage stage, uint32_t place, ID3D11ShaderResourceView* view) {
  ID3D11ShaderResourceView*& last = set_.slots[stage].views[place];
  if (last == view) return;
  last = view;
  if (stage == Vertex)
    core_.context->VSSetShaderResources(place, 1, &view);
  else
    core_.context->PSSetShaderResources(place, 1, &view);
}

void Recording::render(const Targets& targets) {
  Rendered now{.colours = {}, .depth = targets.depth ? targets.depth->depth.get() : nullptr};
  UINT count = 0;
  for (UINT i = 0; i < now.colours.size(); ++i)
    if (const Target& target = targets.colours[i]; target.texture)
      now.colours[i] = target.texture->slices[size_t(target.slice)].get(), count = i + 1;
  if (now == set_.rendered) return;
  set_.rendered = now;
  // Direct3D takes a target from the places where shaders read it: so it has to be known.
  const auto leave = [&](const ID3D11ShaderResourceView* view) {
    for (const Stage stage : {Vertex, Pixel})
      for (uint32_t i = textureBinding; i < bindingCount; ++i)
        if (view && set_.slots[stage].views[i] == view) setView(stage, i, nullptr);
  };
  for (const Target& target : targets.colours)
    if (target.texture) leave(target.texture->view.get());
  if (targets.depth) leave(targets.depth->view.get()), leave(targets.depth->stencil.get());
  core_.context->OMSetRenderTargets(count, now.colours.data(), now.depth);
}

bool Recording::draw(const Draw& draw, const Pipeline& pipeline) {
  render(draw.targets);
  if (draw.samples) {
    if (!queries_.begin(*draw.samples)) return false;
  } else {
    queries_.endSamples();
  }
  ID3D11DeviceContext& context = *core_.context.get();
  if (set_.pipeline != &pipeline) {
    context.VSSetShader(pipeline.vertex.get(), nullptr, 0);
    context.PSSetShader(pipeline.pixel.get(), nullptr, 0);
    context.IASetInputLayout(pipeline.layout.get());
    context.OMSetBlendState(pipeline.blend.get(), nullptr, ~0u);
    set_.pipeline = &pipeline;
  }
  if (!bind(draw, pipeline, Vertex, pipeline.vertexBindings) || !bind(draw, pipeline, Pixel, pipeline.pixelBindings) ||
      !setDepth(draw.depth) || !setVertices(draw))
    return false;
  setAreas(draw);
  if (draw.targets.depth) draw.targets.depth->marked |= marksOf(draw.depth);
  if (draw.indices.size)
    context.DrawIndexed(draw.count, 0, 0);
  else
    context.Draw(draw.count, 0);
  return true;
}

bool Recording::sendConstants(Constants& to, const Slice& slice) {
  if (to.held == slice) return true;
  constexpr uint32_t least = 256;
  if (!to.buffer || to.size < slice.size) {
    const uint32_t size = std::max(least, std::bit_ceil(slice.size));
    const D3D11_BUFFER_DESC info{size, D3D11_USAGE_DYNAMIC, D3D11_BIND_CONSTANT_BUFFER, D3D11_CPU_ACCESS_WRITE, 0, 0};
    if (!core_.good(core_.device->CreateBuffer(&info, nullptr, to.buffer.out()))) return to = {}, false;
    to.size = size;
  }
  D3D11_MAPPED_SUBRESOURCE mapped{};
  if (!core_.good(core_.context->Map(to.buffer.get(), 0, D3D11_MAP_WRITE_DISCARD, 0, &mapped))) return false;
  std::byte* const data = static_cast<std::byte*>(mapped.pData);
  if (slice.size) std::memcpy(data, slice.data, slice.size);
  std::memset(data + slice.size, 0, to.size - slice.size);
  core_.context->Unmap(to.buffer.get(), 0);
  to.held = slice;
  return true;
}

bool Recording::bind(const Draw& draw, const Pipeline& pipeline, Stage stage, uint32_t bindings) {
  for (uint32_t i = 0; i < constantCount; ++i) {
    if (!(bindings >> i & 1)) continue;
    if (!sendConstants(constants_[i], draw.constants[i])) return false;
    ID3D11Buffer* const buffer = constants_[i].buffer.get();
    if (std::exchange(set_.slots[stage].constants[i], buffer) == buffer) continue;
    if (stage == Vertex)
      core_.context->VSSetConstantBuffers(i, 1, &buffer);
    else
      core_.context->PSSetConstantBuffers(i, 1, &buffer);
  }
  if (bindings >> recordBinding & 1) {
    const Slice& slice = draw.records;
    ID3D11ShaderResourceView* const view = rooms_.all[slice.size ? slice.buffer : 0].records(
        core_, slice.size ? slice.offset : 0, slice.size ? slice.size : zeroBytes);
    if (!view) return false;
    setView(stage, recordBinding, view);
  }
  return bindTextures(draw, pipeline, stage, bindings);
}

bool Recording::bindTextures(const Draw& draw, const Pipeline& pipeline, Stage stage, uint32_t bindings) {
  for (uint32_t i = 0; i < textureCount; ++i) {
    const uint32_t binding = textureBinding + i;
    if (!(bindings >> binding & 1)) continue;
    const bool whole = pipeline.wholeTextures >> binding & 1;
    const size_t empty = whole + 2 * (pipeline.arrayTextures >> binding & 1);
    const Texture& texture = draw.textures[i].texture ? *draw.textures[i].texture : *zeros_[empty];
    setView(stage, binding, whole && texture.isDepth() ? texture.stencil.get() : texture.view.get());
    if (whole || binding >= D3D11_COMMONSHADER_SAMPLER_SLOT_COUNT) continue;
    ID3D11SamplerState* const sampler = textures_.sampler(draw.textures[i].sampler, texture);
    if (!sampler) return false;
    if (std::exchange(set_.slots[stage].samplers[binding], sampler) == sampler) continue;
    if (stage == Vertex)
      core_.context->VSSetSamplers(binding, 1, &sampler);
    else
      core_.context->PSSetSamplers(binding, 1, &sampler);
  }
  return true;
}

bool Recording::setDepth(const DepthStencil& d) {
  if (set_.depth == d) return true;
  DepthStencil key = d;
  key.reference = 0, key.yields = false;
  auto known = std::ranges::find(depths_, key, [](auto& pair) { return pair.first; });
  if (known == depths_.end()) {
    constexpr D3D11_STENCIL_OP ops[] = {D3D11_STENCIL_OP_KEEP, D3D11_STENCIL_OP_ZERO, D3D11_STENCIL_OP_REPLACE,
                                        D3D11_STENCIL_OP_INCR, D3D11_STENCIL_OP_DECR};
    const auto compare = [](Compare c) { return D3D11_COMPARISON_FUNC(int(c) + D3D11_COMPARISON_NEVER); };
    const auto face = [&](const Face& f) {
      return D3D11_DEPTH_STENCILOP_DESC{ops[size_t(f.fail)], ops[size_t(f.depthFail)], ops[size_t(f.pass)],
                                        compare(f.compare)};
    };
    const D3D11_DEPTH_STENCIL_DESC info{d.test || d.write,
                                        d.write ? D3D11_DEPTH_WRITE_MASK_ALL : D3D11_DEPTH_WRITE_MASK_ZERO,
                                        d.test ? compare(d.compare) : D3D11_COMPARISON_ALWAYS,
                                        d.stencil,
                                        d.readMask,
                                        d.writeMask,
                                        face(d.front),
                                        face(d.back)};
    Ref<ID3D11DepthStencilState> made;
    if (!core_.good(core_.device->CreateDepthStencilState(&info, made.out()))) return false;
    known = depths_.insert(depths_.end(), {key, made});
  }
  core_.context->OMSetDepthStencilState(known->second.get(), d.reference);
  if (!set_.depth || set_.depth->yields != d.yields) core_.context->RSSetState(rasters_[d.yields].get());
  set_.depth = d;
  return true;
}

void Recording::setAreas(const Draw& draw) {
  const Area& v = draw.viewport;
  const Area s = draw.scissor.value_or(v);
  const auto clip = [](int32_t from, int32_t length) {
    const int64_t start = std::max(from, 0), end = int64_t(from) + std::max(length, 0);
    return std::pair(int32_t(start), int32_t(std::clamp<int64_t>(end - start, 0, INT32_MAX - start)));
  };
  const auto [x, width] = clip(s.x, s.width);
  const auto [y, height] = clip(s.y, s.height);
  const Areas now{v, {x, y, width, height}, draw.depths};
  if (set_.areas == now) return;
  set_.areas = now;
  const D3D11_VIEWPORT viewport{float(v.x),      float(v.y),     float(v.width),
                                float(v.height), draw.depths[0], draw.depths[1]};
  const D3D11_RECT scissor{x, y, x + width, y + height};
  core_.context->RSSetViewports(1, &viewport);
  core_.context->RSSetScissorRects(1, &scissor);
}

bool Recording::setVertices(const Draw& draw) {
  if (set_.pipeline->layout) {
    const Slice& v = draw.vertices;
    ID3D11Buffer* const zeros = rooms_.all[0].send(core_, 0, zeroBytes);
    ID3D11Buffer* const given = v.size ? rooms_.all[v.buffer].send(core_, v.offset, v.size) : zeros;
    if (!zeros || !given) return false;
    ID3D11Buffer* const buffers[] = {given, zeros};
    const UINT strides[] = {draw.layout ? draw.layout->stride : 0, 0}, offsets[] = {v.size ? v.offset : 0, 0};
    core_.context->IASetVertexBuffers(0, 2, buffers, strides, offsets);
  }
  if (!draw.indices.size) return true;
  const Slice& i = draw.indices;
  ID3D11Buffer* const indices = rooms_.all[i.buffer].send(core_, i.offset, i.size);
  if (indices) core_.context->IASetIndexBuffer(indices, DXGI_FORMAT_R16_UINT, i.offset);
  return indices;
}

uint32_t Recording::mark() {
  queries_.endSamples();
  return queries_.mark();
}

bool Recording::countWork(bool on) {
  queries_.endSamples();
  if (on) return queries_.startWork();
  queries_.endWork();
  return true;
}

}  // namespace gpu
