#include "platform/gpu/direct3d/maker.h"

#include <algorithm>

#include "platform/gpu/direct3d/textures.h"

namespace gpu {
namespace {

struct Factors {
  D3D11_BLEND from, to, fromAlpha, toAlpha;
};
constexpr D3D11_BLEND one = D3D11_BLEND_ONE, zero = D3D11_BLEND_ZERO, alpha = D3D11_BLEND_SRC_ALPHA,
                      rest = D3D11_BLEND_INV_SRC_ALPHA;
// By Blend. An opaque picture stays opaque.
constexpr Factors factors[] = {{one, zero, one, zero},
                               {one, zero, one, zero},
                               {one, one, one, one},
                               {alpha, rest, one, rest},
                               {zero, D3D11_BLEND_SRC_COLOR, zero, one},
                               {one, one, one, one}};

}  // namespace

// Threads of the background leave it to the others to see whether the device is lost.
bool Maker::isMade(HRESULT result) {
  if (FAILED(result)) core_.failure = result;
  return SUCCEEDED(result);
}

const Maker::Program* Maker::find(const Shader& shader) {
  const std::pair key(shader.code.data(), shader.variant);
  {
    const std::lock_guard hold(lock_);
    if (const auto known = programs_.find(key); known != programs_.end()) return &known->second;
  }
  Program made{.code = programOf(shader.code, shader.variant), .does = {}, .vertex = {}, .pixel = {}};
  if (made.code.empty()) return nullptr;
  made.does = readInterface(made.code);
  ID3D11Device& device = *core_.device.get();
  const auto [words, bytes] = std::pair(made.code.data(), made.code.size_bytes());
  if (!isMade(made.does.isPixel ? device.CreatePixelShader(words, bytes, nullptr, made.pixel.out())
                                : device.CreateVertexShader(words, bytes, nullptr, made.vertex.out())))
    return nullptr;
  const std::lock_guard hold(lock_);
  return &programs_.try_emplace(key, std::move(made)).first->second;
}

// Inputs that the layout lacks come from a second buffer, of zeros.
bool Maker::makeLayout(const Layout* layout, const Program& vertex, Pipeline& made) {
  const std::span<const Element> elements = layout ? layout->elements : std::span<const Element>();
  std::array<D3D11_INPUT_ELEMENT_DESC, 32> inputs;
  uint32_t count = 0;
  for (uint32_t i = 0; i < inputs.size(); ++i) {
    if (!(vertex.does.inputs >> i & 1)) continue;
    const bool whole = vertex.does.wholeInputs >> i & 1;
    D3D11_INPUT_ELEMENT_DESC& input =
        inputs[count++] = {"TEXCOORD", i, whole ? DXGI_FORMAT_R32G32B32A32_UINT : DXGI_FORMAT_R32G32B32A32_FLOAT,
                           1,          0, D3D11_INPUT_PER_VERTEX_DATA,
                           0};
    const auto given = std::ranges::find(elements, i, &Element::location);
    if (given == elements.end()) continue;
    const FormatRow& format = row(given->format);
    if (format.whole != whole || !format.direct3d) return false;
    input.Format = format.direct3d, input.InputSlot = 0, input.AlignedByteOffset = given->offset;
    made.readsVertices = true;
  }
  return !count || isMade(core_.device->CreateInputLayout(inputs.data(), count, vertex.code.data(),
                                                          vertex.code.size_bytes(), made.layout.out()));
}

bool Maker::makeBlend(const DrawFamily& draw, uint32_t outputs, Pipeline& made) {
  D3D11_BLEND_DESC info{};
  info.IndependentBlendEnable = true;
  const Factors& f = factors[size_t(draw.blend)];
  const D3D11_BLEND_OP operation = draw.blend == Blend::Largest ? D3D11_BLEND_OP_MAX : D3D11_BLEND_OP_ADD;
  for (uint32_t i = 0; i < std::size(info.RenderTarget); ++i) {
    const bool written =
        i < draw.colours.size() && draw.colours[i] != Format::None && outputs >> i & 1 && draw.blend != Blend::NoColour;
    info.RenderTarget[i] = {!i && draw.blend > Blend::NoColour,
                            f.from,
                            f.to,
                            operation,
                            f.fromAlpha,
                            f.toAlpha,
                            operation,
                            UINT8(written ? D3D11_COLOR_WRITE_ENABLE_ALL : 0)};
  }
  return isMade(core_.device->CreateBlendState(&info, made.blend.out()));
}

Pipeline Maker::make(const DrawFamily& draw) {
  const Program* const vertex = find(draw.vertex);
  const Program* const pixel = draw.pixel.code.empty() ? nullptr : find(draw.pixel);
  if (!vertex || (!draw.pixel.code.empty() && !pixel)) return {};
  const Interface &reads = vertex->does, writes = pixel ? pixel->does : Interface();
  for (size_t i = 0; i < writes.links.size(); ++i)
    if (writes.links[i] && writes.links[i] != reads.links[i]) return {};
  Pipeline made;
  made.vertexBindings = reads.bindings, made.pixelBindings = writes.bindings;
  made.bindings = reads.bindings | writes.bindings;
  made.wholeTextures = reads.wholeTextures | writes.wholeTextures;
  made.arrayTextures = reads.arrayTextures | writes.arrayTextures;
  if (!makeLayout(draw.layout, *vertex, made) || !makeBlend(draw, writes.outputs, made)) return {};
  made.vertex = vertex->vertex;
  if (pixel) made.pixel = pixel->pixel;
  return made;
}

}  // namespace gpu
