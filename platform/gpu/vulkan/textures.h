// Textures and samplers. A texture lives until no draw uses it; what a host keeps longer than the device is hollow.
#pragma once

#include <optional>
#include <unordered_set>

#include "platform/gpu/clearing.h"
#include "platform/gpu/vulkan/blocks.h"

namespace gpu {

struct FormatRow {
  VkFormat vulkan;
  uint32_t bytes;
  bool whole;  // numbers
};
const FormatRow& row(Format format);

struct Textures;

class Texture {
 public:
  TextureInfo info;
  Textures* owner = nullptr;  // none once the device is gone
  VkImage image = nullptr;
  VkImageView view = nullptr;
  std::vector<VkImageView> slices;  // of a target
  Place place;
  VkImageLayout layout = VK_IMAGE_LAYOUT_UNDEFINED;
  bool mixes = false;                // its texels can be mixed
  std::optional<Clearing> clearing;  // that waits

  bool isDepth() const { return info.format == Format::DepthStencil; }
  VkImageAspectFlags aspects() const {
    return isDepth() ? VK_IMAGE_ASPECT_DEPTH_BIT | VK_IMAGE_ASPECT_STENCIL_BIT : VK_IMAGE_ASPECT_COLOR_BIT;
  }
};

struct Textures {
  Core& core;
  Blocks blocks{core};
  std::unordered_set<Texture*> living{};
  std::vector<std::pair<uint64_t, std::unique_ptr<Texture>>> leaving{};  // with the last submission that uses them
  std::vector<std::pair<Sampler, VkSampler>> samplers{};

  TextureRef make(const TextureInfo& info);
  void leave(Texture* texture);
  void collect();  // those that are used no more
  VkSampler sampler(const Sampler& wanted, const Texture& texture);
  // With the device: `works` says whether the driver still works.
  void end(bool works);

 private:
  VkImageView makeView(const Texture& texture, int32_t slice);
  void destroy(Texture& texture);
};

}  // namespace gpu
