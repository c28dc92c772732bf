// What a compiled shader reads and writes.
#pragma once

#include <cstdint>
#include <span>

namespace gpu {

struct Interface {
  uint32_t inputs = 0, wholeInputs = 0, outputs = 0;            // by location; whole: of whole numbers
  uint32_t bindings = 0, wholeTextures = 0, arrayTextures = 0;  // by binding
};
Interface readInterface(std::span<const uint32_t> code);

}  // namespace gpu
