#include "platform/gpu/vulkan/recording.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace gpu {
namespace {

constexpr VkImageLayout sampled = VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL,
                        copyTo = VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, copyFrom = VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL,
                        drawTo = VK_IMAGE_LAYOUT_ATTACHMENT_OPTIMAL;
constexpr VkPipelineStageFlags2 allStages = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT;
constexpr VkAccessFlags2 written = VK_ACCESS_2_MEMORY_WRITE_BIT, used = VK_ACCESS_2_MEMORY_READ_BIT | written;

VkImageSubresourceLayers layersOf(const Texture& texture, Part part, VkImageAspectFlags aspects) {
  return {texture.isDepth() ? aspects : VkImageAspectFlags(VK_IMAGE_ASPECT_COLOR_BIT), uint32_t(part.level),
          uint32_t(part.slice), 1};
}
VkOffset3D cornerOf(const Area& area) { return {area.x, area.y, 0}; }
VkExtent3D sizeOf(const Area& area) { return {uint32_t(area.width), uint32_t(area.height), 1}; }

VkBufferImageCopy between(const Texture& texture, const Area& area, Part part, uint32_t offset) {
  return {.bufferOffset = offset,
          .imageSubresource = layersOf(texture, part, VK_IMAGE_ASPECT_DEPTH_BIT),
          .imageOffset = cornerOf(area),
          .imageExtent = sizeOf(area)};
}

void copyRows(std::byte* to, size_t toPitch, const std::byte* from, size_t fromPitch, size_t bytes, size_t rows) {
  if (toPitch == bytes && fromPitch == bytes)
    std::memcpy(to, from, bytes * rows);
  else
    for (size_t y = 0; y < rows; ++y) std::memcpy(to + toPitch * y, from + fromPitch * y, bytes);
}

bool overlap(const VkBufferImageCopy& a, const VkBufferImageCopy& b) {
  const auto meet = [](int32_t from, uint32_t length, int32_t other, uint32_t otherLength) {
    return from < other + int32_t(otherLength) && other < from + int32_t(length);
  };
  return a.imageSubresource.mipLevel == b.imageSubresource.mipLevel &&
         a.imageSubresource.baseArrayLayer == b.imageSubresource.baseArrayLayer &&
         meet(a.imageOffset.x, a.imageExtent.width, b.imageOffset.x, b.imageExtent.width) &&
         meet(a.imageOffset.y, a.imageExtent.height, b.imageOffset.y, b.imageExtent.height);
}

}  // namespace

bool Recording::start() {
  core_.vk.GetDeviceQueue(core_.device, core_.queueFamily, 0, &queue_);
  const VkCommandPoolCreateInfo info{.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
                                     .flags = VK_COMMAND_POOL_CREATE_RESET_COMMAND_BUFFER_BIT,
                                     .queueFamilyIndex = core_.queueFamily};
  if (!core_.good(core_.vk.CreateCommandPool(core_.device, &info, nullptr, &pool_)) || !open()) return false;
  std::array<Use, 4> uses;
  for (size_t i = 0; i < zeros_.size(); ++i) {
    zeros_[i] = textures_.make(
        {.format = i & 1 ? Format::R32U : Format::RGBA8, .width = 1, .height = 1, .slices = i & 2 ? 1 : 0});
    if (!zeros_[i]) return false;
    write(*zeros_[i], {0, 0, 1, 1}, {}, {.data = rooms_.all[0].data, .size = 4});
    uses[i] = {zeros_[i].get(), sampled};
  }
  settleWrites();
  barrier(uses);
  return submit();
}

void Recording::end() {
  back_.drop(core_);
  core_.vk.DestroyCommandPool(core_.device, pool_, nullptr);
}

bool Recording::open() {
  if (core_.lost()) return false;
  if (commands_) return true;
  textures_.collect();
  auto free = std::ranges::find_if(buffers_, [&](const Buffer& b) { return core_.isThrough(b.until); });
  if (free == buffers_.end()) {
    const VkCommandBufferAllocateInfo info{
        .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO, .commandPool = pool_, .commandBufferCount = 1};
    VkCommandBuffer made = nullptr;
    if (!core_.good(core_.vk.AllocateCommandBuffers(core_.device, &info, &made))) return false;
    free = buffers_.insert(free, {made, 0});
  }
  const VkCommandBufferBeginInfo begin{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO,
                                       .flags = VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT};
  if (!core_.good(core_.vk.BeginCommandBuffer(free->handle, &begin))) return false;
  commands_ = free->handle;
  core_.recording = true;
  pipeline_ = nullptr;
  pushed_ = 0;
  depth_.reset();
  areas_.reset();
  before_.clear();
  queries_.beginWork(commands_);
  return true;
}

bool Recording::submit() {
  if (!commands_) return !core_.lost();
  if (!core_.lost()) {
    settleWrites();
    endRendering();
    queries_.finishWork(commands_);
  }
  const VkCommandBuffer ended = std::exchange(commands_, nullptr);
  core_.recording = false;
  if (core_.lost()) return false;
  if (core_.provoked.fails(Call::Submit)) {
    core_.loss = Loss::DriverError;
    return false;
  }
  VkResult result = core_.vk.EndCommandBuffer(ended);
  if (result == VK_SUCCESS) {
    const VkCommandBufferSubmitInfo buffer{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_SUBMIT_INFO,
                                           .commandBuffer = ended};
    const VkSemaphoreSubmitInfo signal{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_SUBMIT_INFO,
                                       .semaphore = core_.timeline,
                                       .value = core_.submitted + 1,
                                       .stageMask = allStages};
    const VkSubmitInfo2 info{.sType = VK_STRUCTURE_TYPE_SUBMIT_INFO_2,
                             .commandBufferInfoCount = 1,
                             .pCommandBufferInfos = &buffer,
                             .signalSemaphoreInfoCount = 1,
                             .pSignalSemaphoreInfos = &signal};
    result = core_.vk.QueueSubmit2(queue_, 1, &info, nullptr);
  }
  if (result == VK_SUCCESS) {
    ++core_.submitted;
    std::ranges::find(buffers_, ended, &Buffer::handle)->until = core_.submitted;
  } else if (result == VK_ERROR_OUT_OF_HOST_MEMORY || result == VK_ERROR_OUT_OF_DEVICE_MEMORY) {
    // Nothing was done: these draws are lost, not the device.
    for (const Use& use : before_) use.texture->layout = use.layout;
  } else if (core_.good(result) || core_.loss == Loss::None) {
    core_.loss = Loss::DriverError;
  }
  rooms_.flushed();
  return result == VK_SUCCESS;
}

void Recording::endRendering() {
  if (!rendering_) return;
  queries_.endSamples(commands_);
  core_.vk.CmdEndRendering(commands_);
  rendering_ = false;
}

// Everything before it is seen by everything after it; the textures_ are ready for their use.
void Recording::barrier(std::span<const Use> uses) {
  endRendering();
  if (const size_t most = before_.size() + uses.size(); before_.capacity() < most) before_.reserve(2 * most);
  std::array<VkImageMemoryBarrier2, textureCount + 5> images;
  uint32_t count = 0;
  for (const auto& [texture, layout] : uses) {
    if (texture->layout == layout) continue;
    images[count++] = {
        .sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER_2,
        .srcStageMask = allStages,
        .srcAccessMask = written,
        .dstStageMask = allStages,
        .dstAccessMask = used,
        .oldLayout = texture->layout,
        .newLayout = layout,
        .image = texture->image,
        .subresourceRange = {texture->aspects(), 0, VK_REMAINING_MIP_LEVELS, 0, VK_REMAINING_ARRAY_LAYERS}};
    if (std::ranges::find(before_, texture, &Use::texture) == before_.end())
      before_.push_back({texture, texture->layout});
    texture->layout = layout;
  }
  const VkMemoryBarrier2 all{.sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
                             .srcStageMask = allStages,
                             .srcAccessMask = written,
                             .dstStageMask = allStages,
                             .dstAccessMask = used};
  const VkDependencyInfo info{.sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
                              .memoryBarrierCount = 1,
                              .pMemoryBarriers = &all,
                              .imageMemoryBarrierCount = count,
                              .pImageMemoryBarriers = images.data()};
  core_.vk.CmdPipelineBarrier2(commands_, &info);
}

bool Recording::write(Texture& to, const Area& area, Part part, const void* pixels, size_t pitch) {
  const size_t bytes = size_t(area.width) * row(to.info.format).bytes, rows = size_t(area.height);
  const Slice texels = rooms_.lend(bytes * rows, Until::Flush);
  if (!texels.data) return false;
  copyRows(texels.data, bytes, static_cast<const std::byte*>(pixels), pitch, bytes, rows);
  write(to, area, part, texels);
  return true;
}

// Many small areas of one texture, such as new glyphs, go up together.
void Recording::write(Texture& to, const Area& area, Part part, const Slice& texels) {
  constexpr size_t most = 256;
  const VkBufferImageCopy region = between(to, area, part, texels.offset);
  const VkBuffer from = rooms_.all[texels.buffer].buffer;
  if (writing_ != &to || writingFrom_ != from || writes_.size() == most ||
      std::ranges::any_of(writes_, [&](const VkBufferImageCopy& other) { return overlap(region, other); }))
    settleWrites();
  writes_.push_back(region);
  writing_ = &to;
  writingFrom_ = from;
}

void Recording::settleWrites() {
  if (!writing_) return;
  Texture& to = *std::exchange(writing_, nullptr);
  barrier({{{&to, copyTo}}});
  core_.vk.CmdCopyBufferToImage(commands_, writingFrom_, to.image, copyTo, uint32_t(writes_.size()), writes_.data());
  writes_.clear();
}

void Recording::copy(Texture& to, int32_t x, int32_t y, Part toPart, Texture& from, const Area& area, Part fromPart) {
  settleWrites();
  barrier({{{&to, copyTo}, {&from, copyFrom}}});
  const VkImageCopy region{layersOf(from, fromPart, from.aspects()),
                           cornerOf(area),
                           layersOf(to, toPart, to.aspects()),
                           {x, y, 0},
                           sizeOf(area)};
  core_.vk.CmdCopyImage(commands_, from.image, copyFrom, to.image, copyTo, 1, &region);
}

bool Recording::read(Texture& from, const Area& area, Part part) {
  backRow_ = size_t(area.width) * row(from.info.format).bytes, backRows_ = size_t(area.height);
  backIsDepth_ = from.isDepth();
  if (back_.size < backRow_ * backRows_) {
    back_.drop(core_);  // no draw uses it
    if (backRow_ * backRows_ > UINT32_MAX) return false;
    back_ = Room::make(core_, uint32_t(backRow_ * backRows_), VK_MEMORY_PROPERTY_HOST_CACHED_BIT);
    if (!back_.data) return false;
  }
  settleWrites();
  barrier({{{&from, copyFrom}}});
  const VkBufferImageCopy region = between(from, area, part, 0);
  core_.vk.CmdCopyImageToBuffer(commands_, from.image, copyFrom, back_.buffer, 1, &region);
  const VkMemoryBarrier2 toHost{.sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
                                .srcStageMask = allStages,
                                .srcAccessMask = written,
                                .dstStageMask = VK_PIPELINE_STAGE_2_HOST_BIT,
                                .dstAccessMask = VK_ACCESS_2_HOST_READ_BIT};
  const VkDependencyInfo info{
      .sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO, .memoryBarrierCount = 1, .pMemoryBarriers = &toHost};
  core_.vk.CmdPipelineBarrier2(commands_, &info);
  return true;
}

bool Recording::fetch(void* pixels, size_t pitch) {
  if (!core_.wait(core_.submitted)) return false;
  if (backIsDepth_ && core_.depthFormat == VK_FORMAT_D24_UNORM_S8_UINT) {
    uint32_t* const depths = reinterpret_cast<uint32_t*>(back_.data);
    for (size_t i = 0; i < backRow_ * backRows_ / 4; ++i)
      depths[i] = std::bit_cast<uint32_t>(float(double(depths[i] & 0xFFFFFF) / 0xFFFFFF));
  }
  copyRows(static_cast<std::byte*>(pixels), pitch, back_.data, backRow_, backRow_, backRows_);
  return true;
}

void Recording::fill(Texture& texture) {
  settleWrites();
  barrier({{{&texture, copyTo}}});
  const VkImageSubresourceRange all{texture.aspects(), 0, VK_REMAINING_MIP_LEVELS, 0, VK_REMAINING_ARRAY_LAYERS};
  VkClearColorValue colour;
  std::ranges::copy(pattern, colour.uint32);
  const VkClearDepthStencilValue depth{0.37f, 0xA5};
  if (texture.isDepth())
    core_.vk.CmdClearDepthStencilImage(commands_, texture.image, copyTo, &depth, 1, &all);
  else
    core_.vk.CmdClearColorImage(commands_, texture.image, copyTo, &colour, 1, &all);
}

bool Recording::clear(const Targets& targets, const Area& area, std::span<const std::array<uint32_t, 4>> colours,
                      std::optional<float> depth, std::optional<uint8_t> stencil) {
  std::array<VkClearAttachment, 5> clears;
  uint32_t count = 0;
  for (uint32_t i = 0; i < std::min(targets.colours.size(), colours.size()); ++i) {
    if (!targets.colours[i].texture) continue;
    clears[count] = {VK_IMAGE_ASPECT_COLOR_BIT, i, {}};
    std::ranges::copy(colours[i], clears[count++].clearValue.color.uint32);
  }
  if (targets.depth && (depth || stencil))
    clears[count++] = {VkImageAspectFlags(depth ? VK_IMAGE_ASPECT_DEPTH_BIT : 0) |
                           VkImageAspectFlags(stencil ? VK_IMAGE_ASPECT_STENCIL_BIT : 0),
                       0,
                       {.depthStencil = {depth.value_or(0), stencil.value_or(uint8_t(0))}}};
  if (!count) return true;
  settleWrites();
  render(targets, {});
  const VkClearRect rect{{{area.x, area.y}, {uint32_t(area.width), uint32_t(area.height)}}, 0, 1};
  core_.vk.CmdClearAttachments(commands_, count, clears.data(), 1, &rect);
  return true;
}

void Recording::render(const Targets& targets, std::span<const Texture* const> textures) {
  if (rendering_ && targets == targets_ &&
      std::ranges::all_of(textures, [](const Texture* texture) { return texture->layout == sampled; }))
    return;
  std::array<Use, textureCount + 5> uses;
  size_t count = 0;
  for (const Texture* texture : textures) uses[count++] = {const_cast<Texture*>(texture), sampled};
  VkExtent2D size{core_.offers.maxFramebufferWidth, core_.offers.maxFramebufferHeight};
  const auto attach = [&](const Target& target) {
    VkRenderingAttachmentInfo info{.sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO};
    if (!target.texture) return info;
    uses[count++] = {target.texture, drawTo};
    size = {std::min(size.width, uint32_t(target.texture->info.width)),
            std::min(size.height, uint32_t(target.texture->info.height))};
    info.imageView = target.texture->slices[size_t(target.slice)];
    info.imageLayout = drawTo;
    info.loadOp = VK_ATTACHMENT_LOAD_OP_LOAD;
    info.storeOp = VK_ATTACHMENT_STORE_OP_STORE;
    return info;
  };
  std::array<VkRenderingAttachmentInfo, 4> colours;
  std::ranges::transform(targets.colours, colours.begin(), attach);
  const VkRenderingAttachmentInfo depth = attach({targets.depth, 0});
  barrier({uses.data(), count});
  const VkRenderingInfo info{.sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
                             .renderArea = {{0, 0}, size},
                             .layerCount = 1,
                             .colorAttachmentCount = core_.targetCount,
                             .pColorAttachments = colours.data(),
                             .pDepthAttachment = &depth,
                             .pStencilAttachment = &depth};
  core_.vk.CmdBeginRendering(commands_, &info);
  rendering_ = true;
  targets_ = targets;
}

bool Recording::draw(const Draw& draw, const Pipeline& pipeline) {
  settleWrites();
  std::array<const Texture*, textureCount> read;
  size_t count = 0;
  for (uint32_t i = 0; i < textureCount; ++i)
    if (pipeline.bindings >> (textureBinding + i) & 1 && draw.textures[i].texture)
      read[count++] = draw.textures[i].texture;
  render(draw.targets, {read.data(), count});
  if (draw.samples) {
    if (!queries_.begin(commands_, *draw.samples)) return false;
  } else {
    queries_.endSamples(commands_);
  }
  if (pipeline_ != pipeline.handle)
    core_.vk.CmdBindPipeline(commands_, VK_PIPELINE_BIND_POINT_GRAPHICS, pipeline_ = pipeline.handle);
  bind(draw, pipeline);
  setDepth(draw.depth);
  setAreas(draw);
  setVertices(draw);
  if (draw.indices.size)
    core_.vk.CmdDrawIndexed(commands_, draw.count, 1, 0, 0, 0);
  else
    core_.vk.CmdDraw(commands_, draw.count, 1, 0, 0);
  return true;
}

void Recording::bind(const Draw& draw, const Pipeline& pipeline) {
  std::array<VkWriteDescriptorSet, bindingCount> writes;
  uint32_t count = 0, pushed = std::exchange(pushed_, 0);  // without memory for a sampler, all are pushed again
  const auto push = [&](uint32_t binding, VkDescriptorType type) -> VkWriteDescriptorSet& {
    pushed |= 1u << binding;
    return writes[count++] = {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                              .dstBinding = binding,
                              .descriptorCount = 1,
                              .descriptorType = type};
  };
  for (uint32_t i = 0; i <= recordBinding; ++i) {
    if (!(pipeline.bindings >> i & 1)) continue;
    const Slice& slice = i < constantCount ? draw.constants[i] : draw.records;
    const VkDescriptorBufferInfo info{rooms_.all[slice.size ? slice.buffer : 0].buffer, slice.size ? slice.offset : 0,
                                      slice.size ? slice.size : zeroBytes};
    VkDescriptorBufferInfo& last = pushedBuffers_[i];
    if (pushed >> i & 1 && last.buffer == info.buffer && last.offset == info.offset && last.range == info.range)
      continue;
    last = info;
    push(i, i < constantCount ? VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER : VK_DESCRIPTOR_TYPE_STORAGE_BUFFER).pBufferInfo =
        &last;
  }
  for (uint32_t i = 0; i < textureCount; ++i) {
    const uint32_t binding = textureBinding + i;
    if (!(pipeline.bindings >> binding & 1)) continue;
    const size_t empty = (pipeline.wholeTextures >> binding & 1) + 2 * (pipeline.arrayTextures >> binding & 1);
    const Texture& texture = draw.textures[i].texture ? *draw.textures[i].texture : *zeros_[empty];
    const VkDescriptorImageInfo info{textures_.sampler(draw.textures[i].sampler, texture), texture.view, sampled};
    VkDescriptorImageInfo& last = pushedTextures_[i];
    if (pushed >> binding & 1 && last.sampler == info.sampler && last.imageView == info.imageView) continue;
    last = info;
    push(binding, VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER).pImageInfo = &last;
  }
  if (count)
    core_.vk.CmdPushDescriptorSetKHR(commands_, VK_PIPELINE_BIND_POINT_GRAPHICS, pipelines_.maker().layout(), 0, count,
                                     writes.data());
  pushed_ = pushed;
}

void Recording::setDepth(const DepthStencil& d) {
  if (depth_ == d) return;
  depth_ = d;
  constexpr VkStencilOp ops[] = {VK_STENCIL_OP_KEEP, VK_STENCIL_OP_ZERO, VK_STENCIL_OP_REPLACE,
                                 VK_STENCIL_OP_INCREMENT_AND_WRAP, VK_STENCIL_OP_DECREMENT_AND_WRAP};
  core_.vk.CmdSetDepthTestEnable(commands_, d.test || d.write);
  core_.vk.CmdSetDepthWriteEnable(commands_, d.write);
  core_.vk.CmdSetDepthCompareOp(commands_, d.test ? VkCompareOp(d.compare) : VK_COMPARE_OP_ALWAYS);
  core_.vk.CmdSetDepthBiasEnable(commands_, d.yields);
  core_.vk.CmdSetDepthBias(commands_, 0, 0, -1 / float(1u << core_.offers.subPixelPrecisionBits));
  core_.vk.CmdSetStencilTestEnable(commands_, d.stencil);
  for (const auto& [side, face] :
       {std::pair(VK_STENCIL_FACE_FRONT_BIT, &d.front), std::pair(VK_STENCIL_FACE_BACK_BIT, &d.back)})
    core_.vk.CmdSetStencilOp(commands_, side, ops[size_t(face->fail)], ops[size_t(face->pass)],
                             ops[size_t(face->depthFail)], VkCompareOp(face->compare));
  core_.vk.CmdSetStencilCompareMask(commands_, VK_STENCIL_FACE_FRONT_AND_BACK, d.readMask);
  core_.vk.CmdSetStencilWriteMask(commands_, VK_STENCIL_FACE_FRONT_AND_BACK, d.writeMask);
  core_.vk.CmdSetStencilReference(commands_, VK_STENCIL_FACE_FRONT_AND_BACK, d.reference);
}

void Recording::setAreas(const Draw& draw) {
  const Area& v = draw.viewport;
  const Area s = draw.scissor.value_or(v);
  // Vulkan wants a scissor that begins in the picture.
  const auto clip = [](int32_t from, int32_t length) {
    const int64_t start = std::max(from, 0), end = int64_t(from) + std::max(length, 0);
    return std::pair(int32_t(start), uint32_t(std::clamp<int64_t>(end - start, 0, INT32_MAX - start)));
  };
  const auto [x, width] = clip(s.x, s.width);
  const auto [y, height] = clip(s.y, s.height);
  const VkRect2D scissor{{x, y}, {width, height}};
  const Areas now{v, {x, y, int32_t(width), int32_t(height)}, draw.depths};
  if (areas_ == now) return;
  areas_ = now;
  const VkViewport viewport{float(v.x),     float(v.y + v.height), float(v.width), -float(v.height),  // y is up
                            draw.depths[0], draw.depths[1]};
  core_.vk.CmdSetViewport(commands_, 0, 1, &viewport);
  core_.vk.CmdSetScissor(commands_, 0, 1, &scissor);
}

void Recording::setVertices(const Draw& draw) {
  const VkBuffer zeros = rooms_.all[0].buffer;
  const bool given = draw.vertices.size;
  const VkBuffer buffers[] = {given ? rooms_.all[draw.vertices.buffer].buffer : zeros, zeros};
  const VkDeviceSize offsets[] = {given ? draw.vertices.offset : 0, 0};
  const VkDeviceSize sizes[] = {given ? draw.vertices.size : zeroBytes, zeroBytes};
  core_.vk.CmdBindVertexBuffers2(commands_, 0, 2, buffers, offsets, sizes, nullptr);
  if (draw.indices.size)
    core_.vk.CmdBindIndexBuffer(commands_, rooms_.all[draw.indices.buffer].buffer, draw.indices.offset,
                                VK_INDEX_TYPE_UINT16);
}

uint32_t Recording::mark() {
  settleWrites();
  endRendering();
  return queries_.mark(commands_);
}

bool Recording::countWork(bool on) {
  settleWrites();
  endRendering();
  queries_.finishWork(commands_);
  if (!on) return queries_.endWork(), true;
  if (!queries_.startWork()) return false;
  queries_.beginWork(commands_);
  return true;
}

}  // namespace gpu
