// What a device can do at most.
#pragma once

#include <cstdint>

namespace gpu {

struct Limits {
  uint32_t viewportWidth = 0, viewportHeight = 0;
  float viewportFrom = 0, viewportTo = 0;  // on each axis
  uint32_t records = 0, constants = 0;     // bytes that a shader sees at once
  int32_t texture = 0, slices = 0;         // its width and height, and how many an array has
};

}  // namespace gpu
