// Memory that the program writes, and what the GPU reads of it: that goes to the device with the first draw that names
// it, for no draw may use a buffer which the program can write.
#pragma once

#include "platform/gpu/direct3d/core.h"

namespace gpu {

struct Room {
  std::unique_ptr<std::byte[]> memory;
  std::byte* data = nullptr;  // null: this place of the list is free
  uint32_t size = 0;
  uint32_t given = 0, used = 0;  // what lies between is lent
  uint64_t until = 0;            // the last submission that reads it
  uint64_t frame = 0;            // the last one that used it
  Until lentUntil = Until::Flush;

  // Without data when there is no memory for it.
  static Room make(Core& core, uint32_t size);
  void drop(Core& core);
  void empty();

  // Vertices and indices, and records, where draws read them; null without the memory.
  ID3D11Buffer* send(Core& core, uint32_t offset, uint32_t bytes);
  ID3D11ShaderResourceView* records(Core& core, uint32_t offset, uint32_t bytes);

 private:
  struct View {
    uint32_t offset, size;
    Ref<ID3D11ShaderResourceView> view;
  };
  Ref<ID3D11Buffer> buffer_;
  std::vector<uint32_t> sent_;  // so many bytes of what begins at each place
  std::vector<View> views_;
};

}  // namespace gpu
