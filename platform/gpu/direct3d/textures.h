// Textures and samplers. Direct3D keeps what draws still use; what a host keeps longer than the device is hollow.
#pragma once

#include <optional>
#include <unordered_set>

#include "platform/gpu/clearing.h"
#include "platform/gpu/direct3d/core.h"

namespace gpu {

struct FormatRow {
  DXGI_FORMAT direct3d;
  uint32_t bytes;
  bool whole;  // numbers
};
const FormatRow& row(Format format);

struct Textures;

class Texture {
 public:
  TextureInfo info;
  Textures* owner = nullptr;  // none once the device is gone
  Ref<ID3D11Texture2D> texture;
  Ref<ID3D11ShaderResourceView> view, stencil;
  std::vector<Ref<ID3D11RenderTargetView>> slices;  // of a target
  Ref<ID3D11DepthStencilView> depth;
  uint64_t bytes = 0;
  bool mixes = false;                // its texels can be mixed
  std::optional<Clearing> clearing;  // that waits
  uint8_t marked = 0;                // the bits that its stencil may hold
  TextureRef twin;                   // of a depth target, but none itself: parts of it can be copied

  bool isDepth() const { return info.format == Format::DepthStencil; }
  UINT place(Part part) const { return UINT(part.level + part.slice * info.levels); }
  void leave();  // its device
};

struct Textures {
  Core& core;
  std::unordered_set<Texture*> living{};
  std::vector<std::pair<Sampler, Ref<ID3D11SamplerState>>> samplers{};

  TextureRef make(const TextureInfo& info);
  ID3D11SamplerState* sampler(const Sampler& wanted, const Texture& texture);
  // With the device: `works` says whether the driver still works.
  void end(bool works);
};

}  // namespace gpu
