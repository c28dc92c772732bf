// What tests provoke on a device.
#pragma once

#include "platform/gpu/gpu.h"

namespace gpu {

struct Provoked {
  struct Failure {
    int32_t after = -1;  // below 0: none
    std::string shader;  // empty: any
  };
  std::array<Failure, 5> failures;  // by Call
  uint64_t memoryLimit = ~uint64_t(0);
  bool stalledQueries = false, patternedMemory = false;

  // True once, when the planned call has come.
  bool fails(Call call, std::string_view shader = {}) {
    Failure& planned = failures[size_t(call)];
    return planned.after >= 0 && (planned.shader.empty() || planned.shader == shader) && planned.after-- == 0;
  }
};

inline constexpr std::array<uint32_t, 4> pattern{0x3F123456, 0x3F654321, 0x3EABCDEF, 0x3F0F0F0F};  // odd floats

}  // namespace gpu
