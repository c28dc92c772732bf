// What all of a texture is going to hold once the GPU needs it.
#pragma once

#include <array>
#include <cstdint>

namespace gpu {

struct Clearing {
  std::array<uint32_t, 4> colour{};
  float depth = 0;
  uint8_t stencil = 0;
};

}  // namespace gpu
