#include "platform/gpu/vulkan/textures.h"

#include <algorithm>
#include <bit>

#include "base/restore.h"

namespace gpu {

const FormatRow& row(Format format) {
  static constexpr FormatRow rows[] = {{VK_FORMAT_UNDEFINED, 0, false},
                                       {VK_FORMAT_R8_UNORM, 1, false},
                                       {VK_FORMAT_R8G8B8A8_UNORM, 4, false},
                                       {VK_FORMAT_R16G16B16A16_UNORM, 8, false},
                                       {VK_FORMAT_B8G8R8A8_UNORM, 4, false},
                                       {VK_FORMAT_R32_UINT, 4, true},
                                       {VK_FORMAT_R32G32_UINT, 8, true},
                                       {VK_FORMAT_R32_SFLOAT, 4, false},
                                       {VK_FORMAT_R32G32_SFLOAT, 8, false},
                                       {VK_FORMAT_R32G32B32_SFLOAT, 12, false},
                                       {VK_FORMAT_R32G32B32A32_SFLOAT, 16, false},
                                       {VK_FORMAT_UNDEFINED, 4, false}};  // the device's own depth format
  return rows[size_t(format)];
}

TextureRef Textures::make(const TextureInfo& info) {
  const bool isDepth = info.format == Format::DepthStencil;
  auto made = std::make_unique<Texture>();
  const AtExit undo([&] {
    if (made) destroy(*made);
  });
  Texture& t = *made;
  t.info = info;
  t.slices.resize(info.target ? size_t(std::max(info.slices, 1)) : 0);
  // Each that is there has room among those that leave.
  if (const size_t most = living.size() + leaving.size() + 1; leaving.capacity() < most) leaving.reserve(2 * most);
  VkImageUsageFlags usage =
      VK_IMAGE_USAGE_SAMPLED_BIT | VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT;
  if (info.target) usage |= isDepth ? VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT : VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;
  const VkImageCreateInfo image{.sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
                                .imageType = VK_IMAGE_TYPE_2D,
                                .format = isDepth ? core.depthFormat : row(info.format).vulkan,
                                .extent = {uint32_t(info.width), uint32_t(info.height), 1},
                                .mipLevels = uint32_t(info.levels),
                                .arrayLayers = uint32_t(std::max(info.slices, 1)),
                                .samples = VK_SAMPLE_COUNT_1_BIT,
                                .tiling = VK_IMAGE_TILING_OPTIMAL,
                                .usage = usage};
  VkImageFormatProperties possible;
  if (instance()->GetPhysicalDeviceImageFormatProperties(core.physical, image.format, image.imageType, image.tiling,
                                                         usage, 0, &possible))
    return nullptr;
  VkFormatProperties format;
  instance()->GetPhysicalDeviceFormatProperties(core.physical, image.format, &format);
  t.mixes = format.optimalTilingFeatures & VK_FORMAT_FEATURE_SAMPLED_IMAGE_FILTER_LINEAR_BIT;

  bool good = core.good(core.vk.CreateImage(core.device, &image, nullptr, &t.image));
  if (good) {
    VkMemoryRequirements needs;
    core.vk.GetImageMemoryRequirements(core.device, t.image, &needs);
    t.place = blocks.take(needs);
    if (!t.place.block && core.wait(core.submitted)) {  // what left may have been in use
      collect();
      t.place = blocks.take(needs);
    }
    good = t.place.block &&
           core.good(core.vk.BindImageMemory(core.device, t.image, t.place.block->memory, t.place.offset));
  }
  if (good) {
    t.view = makeView(t, -1);
    for (size_t i = 0; i < t.slices.size(); ++i) t.slices[i] = makeView(t, int32_t(i));
    good = t.view && std::ranges::all_of(t.slices, [](VkImageView view) { return view != nullptr; });
  }
  if (!good) return nullptr;
  t.owner = this;
  living.insert(&t);
  return {made.release(), [](Texture* old) {
            if (old->owner)
              old->owner->leave(old);
            else
              delete old;
          }};
}

void Textures::leave(Texture* texture) {
  living.erase(texture);
  leaving.emplace_back(core.current(), texture);
}

void Textures::collect() {
  std::erase_if(leaving, [&](auto& old) {
    if (!core.isThrough(old.first)) return false;
    destroy(*old.second);
    return true;
  });
}

VkSampler Textures::sampler(const Sampler& wanted, const Texture& texture) {
  Sampler key = texture.mixes ? wanted : Sampler{.wrapU = wanted.wrapU, .wrapV = wanted.wrapV};
  if (!key.magnify || !key.minify || !key.levels) key.anisotropy = 1;
  for (const auto& [known, made] : samplers)
    if (known == key) return made;
  const auto filter = [](bool mix) { return mix ? VK_FILTER_LINEAR : VK_FILTER_NEAREST; };
  const auto address = [](bool wrap) {
    return wrap ? VK_SAMPLER_ADDRESS_MODE_REPEAT : VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE;
  };
  const float anisotropy = std::min(float(key.anisotropy), core.mostAnisotropy);
  const VkSamplerCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
      .magFilter = filter(key.magnify),
      .minFilter = filter(key.minify),
      .mipmapMode = key.levels ? VK_SAMPLER_MIPMAP_MODE_LINEAR : VK_SAMPLER_MIPMAP_MODE_NEAREST,
      .addressModeU = address(key.wrapU),
      .addressModeV = address(key.wrapV),
      .anisotropyEnable = anisotropy > 1,
      .maxAnisotropy = anisotropy,
      .maxLod = VK_LOD_CLAMP_NONE};
  VkSampler made = nullptr;
  if (core.good(core.vk.CreateSampler(core.device, &info, nullptr, &made))) samplers.emplace_back(key, made);
  return made;
}

void Textures::end(bool works) {
  for (Texture* texture : living) {
    if (works) destroy(*texture);
    texture->owner = nullptr;
  }
  if (!works) return;
  for (auto& [until, texture] : leaving) destroy(*texture);
  for (auto& [key, sampler] : samplers) core.vk.DestroySampler(core.device, sampler, nullptr);
}

// Of all levels and slices, as shaders read it, or of one slice, as a target.
VkImageView Textures::makeView(const Texture& texture, int32_t slice) {
  const bool one = slice >= 0, array = !one && texture.info.slices > 0;
  const VkImageAspectFlags read = texture.isDepth() ? VK_IMAGE_ASPECT_DEPTH_BIT : VK_IMAGE_ASPECT_COLOR_BIT;
  const VkImageViewCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
      .image = texture.image,
      .viewType = array ? VK_IMAGE_VIEW_TYPE_2D_ARRAY : VK_IMAGE_VIEW_TYPE_2D,
      .format = texture.isDepth() ? core.depthFormat : row(texture.info.format).vulkan,
      .subresourceRange = {one ? texture.aspects() : read, 0, one ? 1 : VK_REMAINING_MIP_LEVELS,
                           uint32_t(std::max(slice, 0)), array ? VK_REMAINING_ARRAY_LAYERS : 1}};
  VkImageView view = nullptr;
  core.good(core.vk.CreateImageView(core.device, &info, nullptr, &view));
  return view;
}

void Textures::destroy(Texture& texture) {
  for (VkImageView view : texture.slices) core.vk.DestroyImageView(core.device, view, nullptr);
  core.vk.DestroyImageView(core.device, texture.view, nullptr);
  core.vk.DestroyImage(core.device, texture.image, nullptr);
  blocks.giveBack(texture.place);
}

}  // namespace gpu
