#include "device/scratch.h"

#include <algorithm>

#include "device/screen.h"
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
    int32_t side = 1;  // of the squares of a picture that have a texel
  } kinds[Uses] = {{Format::RG32U, "TypeTex"},
                   {Format::RG32F, "Norms"},
                   {Format::RGBA8, "CpvTexCol"},
                   {Format::RGBA8, "ShadowsTex"},
                   {Format::DepthStencil, "ShadowVolumes"},
                   {Format::DepthStencil, "OpaqueZ"},
                   {Format::R32F, "SeenLimits", device::screen::squareSide},
                   {Format::DepthStencil, "LinesZ"},
                   {Format::BGRA8, "OutCol2"},
                   {Format::RGBA16, "LightTex"},
                   {Format::RGBA16, "LightSumTex"},
                   {Format::DepthStencil, "WholeZ"}};
  std::array<gpu::TextureRef, Uses> made = textures_;
  for (const Use use : uses) {
    const auto [format, name, side] = kinds[use];
    gpu::TextureInfo info{
        .format = format, .width = (width + side - 1) / side, .height = (height + side - 1) / side, .target = true};
    if (use == Shadows) info.slices = slices;
    if (made[use] && gpu::infoOf(*made[use]).slices >= info.slices) continue;
    made[use] = makeEmpty(device, info);
    if (made[use]) continue;
    if (settings().glstats)
      rd_log("\n  Create of %s Texture Failed at width %d height %d  sts = %d\n", name, info.width, info.height,
             device.failure());
    return false;
  }
  textures_ = std::move(made);
  return true;
}
