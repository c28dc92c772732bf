// Where shaders find what a draw gives them.
#pragma once

#include <cstdint>

namespace gpu {

inline constexpr uint32_t constantCount = 5, recordBinding = 5, textureBinding = 6, textureCount = 16,
                          bindingCount = textureBinding + textureCount;

}  // namespace gpu
