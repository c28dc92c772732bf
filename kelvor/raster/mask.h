// Pixels in one colour, each as much as a mask says.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"

namespace kelvor {

// Its rows follow each other in steps of eight bytes; those beyond the width are 0.
struct Mask {
  const uint8_t* rows;
  int left, top, width, height;  // on the raster
  float z, dzdx, dzdy;           // the depth of its first pixel, and from pixel to pixel

  static size_t pitch(int width) { return size_t(width + 7) & ~size_t(7); }
};
using DrawMask = void (*)(const KelvorDrawState&, const Mask&);
DrawMask maskRoutine(const Features& features, const KelvorDrawState& state);

}  // namespace kelvor
