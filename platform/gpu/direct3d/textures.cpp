#include "platform/gpu/direct3d/textures.h"

#include <algorithm>

namespace gpu {

const FormatRow& row(Format format) {
  static constexpr FormatRow rows[] = {{DXGI_FORMAT_UNKNOWN, 0, false},
                                       {DXGI_FORMAT_R8_UNORM, 1, false},
                                       {DXGI_FORMAT_R8G8B8A8_UNORM, 4, false},
                                       {DXGI_FORMAT_R16G16B16A16_UNORM, 8, false},
                                       {DXGI_FORMAT_B8G8R8A8_UNORM, 4, false},
                                       {DXGI_FORMAT_R32_UINT, 4, true},
                                       {DXGI_FORMAT_R32G32_UINT, 8, true},
                                       {DXGI_FORMAT_R32_FLOAT, 4, false},
                                       {DXGI_FORMAT_R32G32_FLOAT, 8, false},
                                       {DXGI_FORMAT_R32G32B32_FLOAT, 12, false},
                                       {DXGI_FORMAT_R32G32B32A32_FLOAT, 16, false},
                                       {DXGI_FORMAT_UNKNOWN, 4, false}};  // see below
  return rows[size_t(format)];
}

namespace {

// A depth texture has one format for each way to see it.
constexpr DXGI_FORMAT depthAndStencil = DXGI_FORMAT_R32G8X24_TYPELESS, depthTarget = DXGI_FORMAT_D32_FLOAT_S8X24_UINT,
                      depthAlone = DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS,
                      stencilAlone = DXGI_FORMAT_X32_TYPELESS_G8X24_UINT;

bool makeViews(Core& core, Texture& t) {
  const DXGI_FORMAT format = row(t.info.format).direct3d;
  ID3D11Device& device = *core.device.get();
  ID3D11Texture2D* const texture = t.texture.get();
  const UINT levels = UINT(t.info.levels), slices = UINT(std::max(t.info.slices, 1));
  D3D11_SHADER_RESOURCE_VIEW_DESC read{};
  read.Format = t.isDepth() ? depthAlone : format;
  if (t.info.slices) {
    read.ViewDimension = D3D11_SRV_DIMENSION_TEXTURE2DARRAY;
    read.Texture2DArray = {0, levels, 0, slices};
  } else {
    read.ViewDimension = D3D11_SRV_DIMENSION_TEXTURE2D;
    read.Texture2D = {0, levels};
  }
  if (!core.good(device.CreateShaderResourceView(texture, &read, t.view.out()))) return false;
  if (!t.info.target) return true;
  // All targets are seen as arrays, for those of one draw must be alike.
  if (t.isDepth()) {
    read.Format = stencilAlone;
    D3D11_DEPTH_STENCIL_VIEW_DESC info{};
    info.Format = depthTarget, info.ViewDimension = D3D11_DSV_DIMENSION_TEXTURE2DARRAY;
    info.Texture2DArray = {0, 0, 1};
    t.slices.resize(1);
    return core.good(device.CreateShaderResourceView(texture, &read, t.stencil.out())) &&
           core.good(device.CreateDepthStencilView(texture, &info, t.depth.out()));
  }
  for (UINT i = 0; i < slices; ++i) {
    D3D11_RENDER_TARGET_VIEW_DESC info{};
    info.Format = format, info.ViewDimension = D3D11_RTV_DIMENSION_TEXTURE2DARRAY;
    info.Texture2DArray = {0, i, 1};
    if (!core.good(device.CreateRenderTargetView(texture, &info, t.slices.emplace_back().out()))) return false;
  }
  return true;
}

}  // namespace

void Texture::leave() {
  texture = {}, view = stencil = {}, slices.clear(), depth = {};
  owner = nullptr;
}

TextureRef Textures::make(const TextureInfo& info) {
  const bool isDepth = info.format == Format::DepthStencil;
  const DXGI_FORMAT format = isDepth ? depthAndStencil : row(info.format).direct3d;
  auto made = std::make_unique<Texture>();
  Texture& t = *made;
  t.info = info;
  const uint64_t texels = uint64_t(info.width) * uint64_t(info.height) * uint64_t(std::max(info.slices, 1));
  t.bytes = texels * (isDepth ? 8 : row(info.format).bytes) * (info.levels > 1 ? 4 : 3) / 3;
  if (!core.allows(t.bytes)) return nullptr;
  const D3D11_TEXTURE2D_DESC desc{UINT(info.width),
                                  UINT(info.height),
                                  UINT(info.levels),
                                  UINT(std::max(info.slices, 1)),
                                  format,
                                  {1, 0},
                                  D3D11_USAGE_DEFAULT,
                                  UINT(D3D11_BIND_SHADER_RESOURCE | (!info.target ? 0
                                                                     : isDepth    ? D3D11_BIND_DEPTH_STENCIL
                                                                                  : D3D11_BIND_RENDER_TARGET)),
                                  0,
                                  0};
  if (!core.good(core.device->CreateTexture2D(&desc, nullptr, t.texture.out())) || !makeViews(core, t)) return nullptr;
  UINT can = 0;
  core.device->CheckFormatSupport(isDepth ? depthAlone : format, &can);
  t.mixes = can & D3D11_FORMAT_SUPPORT_SHADER_SAMPLE && !row(info.format).whole;
  t.owner = this;
  core.memoryUsed += t.bytes;
  living.insert(&t);
  return {made.release(), [](Texture* old) {
            if (Textures* const owner = old->owner) owner->living.erase(old), owner->core.memoryUsed -= old->bytes;
            delete old;
          }};
}

ID3D11SamplerState* Textures::sampler(const Sampler& wanted, const Texture& texture) {
  Sampler key = texture.mixes ? wanted : Sampler{.wrapU = wanted.wrapU, .wrapV = wanted.wrapV};
  if (!key.magnify || !key.minify || !key.levels) key.anisotropy = 1;
  for (const auto& [known, made] : samplers)
    if (known == key) return made.get();
  const auto address = [](bool wrap) { return wrap ? D3D11_TEXTURE_ADDRESS_WRAP : D3D11_TEXTURE_ADDRESS_CLAMP; };
  const D3D11_SAMPLER_DESC info{key.anisotropy > 1
                                    ? D3D11_FILTER_ANISOTROPIC
                                    : D3D11_FILTER(D3D11_ENCODE_BASIC_FILTER(key.minify, key.magnify, key.levels, 0)),
                                address(key.wrapU),
                                address(key.wrapV),
                                D3D11_TEXTURE_ADDRESS_CLAMP,
                                0,
                                key.anisotropy,
                                D3D11_COMPARISON_NEVER,
                                {},
                                0,
                                D3D11_FLOAT32_MAX};
  Ref<ID3D11SamplerState> made;
  if (!core.good(core.device->CreateSamplerState(&info, made.out()))) return nullptr;
  return samplers.emplace_back(key, made).second.get();
}

void Textures::end(bool) {
  for (Texture* texture : living) texture->leave();
  living.clear();
}

}  // namespace gpu
