// Gradient fills: colour stops, their shape, and the texture that they are drawn with. Equal definitions share one
// record.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/handles.h"
#include "base/vec.h"
#include "resources/material.h"
#include "resources/texture.h"

struct RDGradientFill {
  float angle = 0, shift = 0;
  int32_t mode = 0;              // shape; negative: from the last stop to the first
  std::vector<uint32_t> colors;  // bytes red, green, blue, transparency
  std::vector<float> positions;  // of three and more stops
  Vec3f vector1{1, 0, 0}, vector2{0, 1, 0};
  std::unique_ptr<TextureRecord> texture;  // 256 x 256, with texels from `drawn` on
  int64_t lastDrawn = 0;                   // of counter()
  MappingRecord mapping;

  // The texture with its texels, which go again when it was not drawn for a minute and others are; the more there are,
  // the sooner. Only some hundreds have theirs at the same time.
  TextureRecord* drawn();
};

// `positions` and the vectors may be null. Null for a count below 1.
GradientFill* defineGradientFill(double angle, double shift, int32_t mode, int32_t count, const uint32_t* colors,
                                 const double* positions, const double* vector1, const double* vector2);
// Null for a handle from before they were deleted.
GradientFill* liveGradient(GradientFill* handle);
void deleteGradients();
