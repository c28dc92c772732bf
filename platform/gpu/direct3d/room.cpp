#include "platform/gpu/direct3d/room.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace gpu {

constexpr uint32_t place = 256;  // what is lent begins at a multiple of it

Room Room::make(Core& core, uint32_t size) {
  Room room;
  if (core.allows(size)) room.memory.reset(new (std::nothrow) std::byte[size]);
  if (!room.memory) return room;
  room.data = room.memory.get(), room.size = size;
  core.memoryUsed += size;
  return room;
}

void Room::drop(Core& core) {
  core.memoryUsed -= size;
  *this = {};
}

void Room::empty() {
  std::ranges::fill(sent_, 0u);
  views_.clear();
  given = used = 0;
}

ID3D11Buffer* Room::send(Core& core, uint32_t offset, uint32_t bytes) {
  const bool isNew = !buffer_;
  if (isNew) {
    const D3D11_BUFFER_DESC info{size,
                                 core.recordsGrow ? D3D11_USAGE_DYNAMIC : D3D11_USAGE_DEFAULT,
                                 D3D11_BIND_VERTEX_BUFFER | D3D11_BIND_INDEX_BUFFER | D3D11_BIND_SHADER_RESOURCE,
                                 UINT(core.recordsGrow ? D3D11_CPU_ACCESS_WRITE : 0),
                                 D3D11_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS,
                                 0};
    if (!core.good(core.device->CreateBuffer(&info, nullptr, buffer_.out()))) return nullptr;
    sent_.assign((size + place - 1) / place, 0);
  }
  // What is written later follows what draws may be reading.
  uint32_t unknown = 0;
  uint32_t& there = offset % place ? unknown : sent_[offset / place];
  if (there >= bytes) return buffer_.get();
  const uint32_t from = offset + there, to = offset + bytes;
  if (core.recordsGrow) {
    D3D11_MAPPED_SUBRESOURCE mapped{};
    // Drivers may still be busy with emptying a buffer that is new.
    const D3D11_MAP how = isNew ? D3D11_MAP_WRITE_DISCARD : D3D11_MAP_WRITE_NO_OVERWRITE;
    if (!core.good(core.context->Map(buffer_.get(), 0, how, 0, &mapped))) return nullptr;
    std::memcpy(static_cast<std::byte*>(mapped.pData) + from, data + from, to - from);
    core.context->Unmap(buffer_.get(), 0);
  } else {
    const D3D11_BOX box{from, 0, 0, to, 1, 1};
    core.context->UpdateSubresource(buffer_.get(), 0, &box, data + from, 0, 0);
  }
  there = bytes;
  return buffer_.get();
}

ID3D11ShaderResourceView* Room::records(Core& core, uint32_t offset, uint32_t bytes) {
  ID3D11Buffer* const buffer = send(core, offset, bytes);
  if (!buffer) return nullptr;
  for (const View& known : views_)
    if (known.offset == offset && known.size == bytes) return known.view.get();
  D3D11_SHADER_RESOURCE_VIEW_DESC info{};
  info.Format = DXGI_FORMAT_R32_TYPELESS;
  info.ViewDimension = D3D11_SRV_DIMENSION_BUFFEREX;
  info.BufferEx = {offset / 4, (bytes + 3) / 4, D3D11_BUFFEREX_SRV_FLAG_RAW};
  Ref<ID3D11ShaderResourceView> view;
  if (!core.good(core.device->CreateShaderResourceView(buffer, &info, view.out()))) return nullptr;
  return views_.emplace_back(offset, bytes, view).view.get();
}

}  // namespace gpu
