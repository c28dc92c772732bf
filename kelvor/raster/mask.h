// Pixels in one colour, each as much as masks say.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"

namespace kelvor {

// Its rows follow each other in steps of four bytes; those beyond the width are 0.
struct Mask {
  static constexpr size_t beside = 16;  // bytes before and behind them that can be read
  // Weights from which on a pixel takes the depth, that of what covers most of it: what comes behind a character goes
  // on under its soft edges.
  static constexpr int half = 128;

  const uint8_t* rows;
  int left, top, width, height;   // on the raster
  float z, dzdx, dzdy;            // the depth of its first pixel, and from pixel to pixel
  const Vec3f* middle = nullptr;  // both ends of the segment of a line to which it belongs, if the line has a middle

  // The rows come nearer.
  void expect() const {
    for (size_t i = 0, size = pitch(width) * size_t(height); i < size; i += 64) __builtin_prefetch(rows + i);
  }
  static size_t pitch(int width) { return size_t(width + 3) & ~size_t(3); }

  // Of a row, in steps of four.
  struct Columns {
    int from, end;
  };
  // From the first to the last four pixels of a row that are covered; without any, `from` is not below `end`.
  static Columns coveredOf(const uint8_t* row, int pitch);
};
using DrawMasks = void (*)(const KelvorDrawState&, std::span<const Mask>);
DrawMasks maskRoutine(const Features& features, const KelvorDrawState& state);

// In a colour that covers, without and with depths: a pixel after the other, eight at once, or sixteen.
extern const DrawMasks opaqueMasks[2];
namespace lanes {
extern const DrawMasks opaqueMasks[2];
}
namespace lanes16 {
extern const DrawMasks opaqueMasks[2];
}

}  // namespace kelvor
