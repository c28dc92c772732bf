#include "platform/gpu/vulkan/room.h"

namespace gpu {

Room Room::make(Core& core, uint32_t size, VkMemoryPropertyFlags wanted) {
  if (!core.allows(size)) return {};
  Room room{.size = size};
  const VkBufferCreateInfo info{.sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
                                .size = size,
                                .usage = VK_BUFFER_USAGE_VERTEX_BUFFER_BIT | VK_BUFFER_USAGE_INDEX_BUFFER_BIT |
                                         VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT | VK_BUFFER_USAGE_STORAGE_BUFFER_BIT |
                                         VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT};
  if (!core.good(core.vk.CreateBuffer(core.device, &info, nullptr, &room.buffer))) return {};
  VkMemoryRequirements needs;
  core.vk.GetBufferMemoryRequirements(core.device, room.buffer, &needs);
  room.memory = core.allocate(needs.size, needs.memoryTypeBits,
                              VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT, wanted)
                    .handle;
  void* data = nullptr;
  if (room.memory && core.good(core.vk.BindBufferMemory(core.device, room.buffer, room.memory, 0)) &&
      core.good(core.vk.MapMemory(core.device, room.memory, 0, VK_WHOLE_SIZE, 0, &data)))
    room.data = static_cast<std::byte*>(data);
  core.memoryUsed += size;
  if (!room.data) room.drop(core);
  return room;
}

void Room::drop(Core& core) {
  core.vk.DestroyBuffer(core.device, buffer, nullptr);
  core.vk.FreeMemory(core.device, memory, nullptr);
  core.memoryUsed -= size;
  *this = {};
}

}  // namespace gpu
