// The compiled code of a shader: a program for each variant that occurs. script/bytecode makes it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace gpu {

// That of a variant; empty when there is none.
std::span<const uint32_t> programOf(std::span<const uint32_t> code, uint32_t variant);

// What a program reads and writes.
struct Interface {
  bool isPixel = false;                                         // a pixel shader's, else a vertex shader's
  uint32_t inputs = 0, wholeInputs = 0, outputs = 0;            // by location; whole: of whole numbers
  uint32_t bindings = 0, wholeTextures = 0, arrayTextures = 0;  // by binding
  // Where a vertex shader puts what it writes, and a pixel shader looks for that, by location; 0 for none. Both have to
  // agree.
  std::array<uint8_t, 32> links{};
};
Interface readInterface(std::span<const uint32_t> program);

}  // namespace gpu
