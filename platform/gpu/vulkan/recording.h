// The commands that wait for the next flush. Puts barriers between them, and sends only what a draw changes.
#pragma once

#include "platform/gpu/pipelines.h"
#include "platform/gpu/rooms.h"
#include "platform/gpu/vulkan/queries.h"
#include "platform/gpu/vulkan/textures.h"

namespace gpu {

class Recording {
 public:
  Recording(Core& core, Rooms& rooms, Textures& textures, Pipelines& pipelines, Queries& queries)
      : core_(core), rooms_(rooms), textures_(textures), pipelines_(pipelines), queries_(queries) {}
  bool start();
  void end();

  // False when the device is lost.
  bool open();
  bool submit();

  bool write(Texture& to, const Area& area, Part part, const void* pixels, size_t pitch);
  void copy(Texture& to, int32_t x, int32_t y, Part toPart, Texture& from, const Area& area, Part fromPart);
  // The pixels come with `fetch`, after the next submission.
  bool read(Texture& from, const Area& area, Part part);
  bool fetch(void* pixels, size_t pitch);
  bool present(Texture&, const Area&, uintptr_t, bool) { return false; }  // all windows are in memory
  void forget(uintptr_t) {}
  void fill(Texture& texture);  // with the pattern
  bool clear(const Targets& targets, const Area& area, std::span<const std::array<uint32_t, 4>> colours,
             std::optional<float> depth, std::optional<uint8_t> stencil);
  bool draw(const Draw& draw, const Pipeline& pipeline);
  uint32_t mark();
  bool countWork(bool on);

 private:
  struct Buffer {
    VkCommandBuffer handle = nullptr;
    uint64_t until = 0;
  };
  struct Use {
    Texture* texture = nullptr;
    VkImageLayout layout = VK_IMAGE_LAYOUT_UNDEFINED;
  };

  Core& core_;
  Rooms& rooms_;
  Textures& textures_;
  Pipelines& pipelines_;
  Queries& queries_;
  VkQueue queue_ = nullptr;
  VkCommandPool pool_ = nullptr;
  std::array<TextureRef, 4> zeros_;  // stand for what a draw leaves empty; whole numbers 1, arrays 2
  std::vector<Buffer> buffers_;
  VkCommandBuffer commands_ = nullptr;
  std::vector<Use> before_;  // the layouts that this submission changes

  // Texels on their way to one texture.
  Texture* writing_ = nullptr;
  VkBuffer writingFrom_ = nullptr;
  std::vector<VkBufferImageCopy> writes_;

  // What is read.
  Room back_;
  size_t backRow_ = 0, backRows_ = 0;  // bytes in each
  bool backIsDepth_ = false;

  // What the commands have set.
  bool rendering_ = false;
  Targets targets_;
  VkPipeline pipeline_ = nullptr;
  uint32_t pushed_ = 0;  // bindings
  std::array<VkDescriptorBufferInfo, recordBinding + 1> pushedBuffers_;
  std::array<VkDescriptorImageInfo, textureCount> pushedTextures_;
  std::optional<DepthStencil> depth_;
  struct Areas {
    Area viewport, scissor;
    std::array<float, 2> depths;
    bool operator==(const Areas&) const = default;
  };
  std::optional<Areas> areas_;

  void barrier(std::span<const Use> uses);
  void write(Texture& to, const Area& area, Part part, const Slice& texels);
  void settleWrites();
  void endRendering();
  void render(const Targets& targets, std::span<const Texture* const> textures);
  void bind(const Draw& draw, const Pipeline& pipeline);
  void setDepth(const DepthStencil& depth);
  void setAreas(const Draw& draw);
  void setVertices(const Draw& draw);
};

}  // namespace gpu
