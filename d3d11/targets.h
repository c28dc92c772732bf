// What all windows share while one of their layers is drawn: for each pixel what the merge needs to light it.
#pragma once

#include "platform/gpu/gpu.h"

namespace d3d11 {

struct Targets {
  // Makes them at least so large. Without the memory for it they stay as they are, and the answer is false.
  bool grow(gpu::Device& device, int32_t width, int32_t height);
  bool reaches(int32_t w, int32_t h) const { return w <= width && h <= height; }
  // Makes room for the shadows of so many lights, or of as many as the memory allows.
  void growShadows(gpu::Device& device, size_t lights);

  int32_t width = 0, height = 0;
  gpu::TextureRef type;     // kind and projection, material; 0 outside of layers
  gpu::TextureRef normals;  // x and y
  gpu::TextureRef owns;     // colours of vertices and texels
  gpu::TextureRef glass;    // what see-through faces look like
  gpu::TextureRef shadows;  // a bit for each light that does not reach the pixel; made when needed

  static constexpr size_t lightsPerSlice = 32, mostSlices = 32;
  size_t slices = 0;
};

}  // namespace d3d11
