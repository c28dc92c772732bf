#include "device/scratch.h"

#include <algorithm>

#include "system/log.h"
#include "system/settings.h"

using gpu::Format;

gpu::TextureRef makeEmpty(gpu::Device& device, const gpu::TextureInfo& info) {
  gpu::TextureRef made = device.texture(info);
  const gpu::Area all{0, 0, info.width, info.height};
  constexpr std::array<uint32_t, 4> nothing{};
  bool clean = made != nullptr;
  if (info.format == Format::DepthStencil)
    clean = clean && device.clear({{}, made.get()}, all, {}, 0.0f, uint8_t(0));
  else
    for (int32_t i = 0; clean && i < std::max(info.slices, 1); ++i)
      clean = device.clear({{{{made.get(), i}}}}, all, {&nothing, 1});
  return clean ? made : nullptr;
}

bool DeviceScratch::grow(gpu::Device& device, std::initializer_list<Use> uses, int32_t width, int32_t height,
                         int32_t slices) {
  constexpr struct {
    Format format;
    const char* name;
  } kinds[Uses] = {{Format::RG32U, "TypeTex"},
                   {Format::RG32F, "Norms"},
                   {Format::RGBA8, "CpvTexCol"},
                   {Format::RGBA8, "ShadowsTex"},
                   {Format::DepthStencil, "ShadowVolumes"},
                   {Format::DepthStencil, "OpaqueZ"},
                   {Format::DepthStencil, "LinesZ"},
                   {Format::BGRA8, "OutCol2"},
                   {Format::RGBA16, "LightTex"},
                   {Format::RGBA16, "LightSumTex"},
                   {Format::DepthStencil, "WholeZ"}};
  std::array<gpu::TextureRef, Uses> larger = textures_;
  for (const Use use : uses) {
    gpu::TextureInfo info{.format = kinds[use].format, .width = width, .height = height, .target = true};
    if (use == Shadows) info.slices = slices;
    if (const gpu::TextureRef& old = larger[use]) {
      const gpu::TextureInfo& has = gpu::infoOf(*old);
      if (has.width >= width && has.height >= height && has.slices >= info.slices) continue;
      info.width = std::max(width, has.width), info.height = std::max(height, has.height);
      info.slices = std::max(info.slices, has.slices);
    }
    larger[use] = makeEmpty(device, info);
    if (larger[use]) continue;
    if (settings().glstats)
      rd_log("\n  Create of %s Texture Failed at width %d height %d  sts = %d\n", kinds[use].name, info.width,
             info.height, device.failure());
    return false;
  }
  textures_ = std::move(larger);
  return true;
}
