#include "platform/gpu/vulkan/blocks.h"

#include <algorithm>
#include <utility>

namespace gpu {
namespace {

constexpr VkDeviceSize blockSize = 64 << 20;

Place cut(Block& block, const VkMemoryRequirements& needs) {
  for (const auto& [offset, size] : block.free) {
    const VkDeviceSize start = (offset + needs.alignment - 1) / needs.alignment * needs.alignment;
    const VkDeviceSize end = start + needs.size, freeEnd = offset + size;
    if (end > freeEnd) continue;
    if (end < freeEnd) block.free[end] = freeEnd - end;
    if (start > offset)
      block.free[offset] = start - offset;
    else
      block.free.erase(offset);
    return {&block, start, needs.size, {}};
  }
  return {};
}

}  // namespace

Place Blocks::take(const VkMemoryRequirements& needs) {
  if (!core.allows(needs.size)) return {};
  Ranges own{{0, needs.size}};
  Place place;
  for (const auto& block : all)
    if (needs.memoryTypeBits >> block->type & 1 && (place = cut(*block, needs)).block) break;
  if (!place.block) {
    // What is large has a block of its own, so that its memory comes back with it.
    const VkDeviceSize size = needs.size > blockSize / 8 ? needs.size : blockSize;
    Block& made = *all.emplace_back(std::make_unique<Block>(Block{.size = size, .free = {{0, size}}}));
    const Core::Memory memory = core.allocate(size, needs.memoryTypeBits, 0, VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT);
    if (!memory.handle) return all.pop_back(), Place();
    made.memory = memory.handle, made.type = memory.type;
    place = cut(made, needs);
  }
  place.range = own.extract(own.begin());
  core.memoryUsed += place.size;
  return place;
}

void Blocks::giveBack(Place& place) {
  if (!place.block) return;
  Block& block = *std::exchange(place.block, nullptr);
  core.memoryUsed -= place.size;
  place.range.key() = place.offset;
  auto it = block.free.insert(std::move(place.range)).position;
  if (const auto next = std::next(it); next != block.free.end() && it->first + it->second == next->first) {
    it->second += next->second;
    block.free.erase(next);
  }
  if (it != block.free.begin())
    if (const auto before = std::prev(it); before->first + before->second == it->first) {
      before->second += it->second;
      block.free.erase(it);
    }
  if (block.free.begin()->second != block.size) return;
  core.vk.FreeMemory(core.device, block.memory, nullptr);
  std::erase_if(all, [&](auto& b) { return b.get() == &block; });
}

}  // namespace gpu
