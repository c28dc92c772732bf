// Shadow volumes: counts, for each pixel, the faces that lie before it. Pixels come in tiles of 8 x 8, so that a face
// passes those that it lies behind, and the counts of the others are together.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

struct CountTile {
  static constexpr int side = 8, pixels = side * side;
  static int place(int x, int y) { return y % side * side + x % side; }
  using Counts = std::array<uint8_t, pixels>;

  // Of each pixel, the depth up to which a face lies behind it: whatever layer the pixel is in, its own place counts.
  alignas(64) float depth[pixels];
  static constexpr float empty = 9;  // where nothing is seen: before all faces
};

// What faces are counted in; the tiles of a row follow one another, and all begin where the raster would.
struct CountPlane {
  ClipRect clip;    // the pixels that count
  int columns = 0;  // of tiles
  const CountTile* tiles = nullptr;
  const float *farthest = nullptr, *nearest = nullptr;  // depth in each tile; without pixels the farthest is above all
  // Signed numbers, and those of 256 that they have run over by; `runOver` is set when any does.
  CountTile::Counts *counts = nullptr, *over = nullptr;
  bool* runOver = nullptr;
};

// Adds a triangle in raster coordinates to the counts: 1 when it turns clockwise, else -1. Where triangles share an
// edge, it divides the pixels between them, however far off its ends lie: what is closed and before everything adds
// nothing.
using CountTriangle = void (*)(const CountPlane&, const Vec3f&, const Vec3f&, const Vec3f&);
CountTriangle triangleCounter();  // for this processor

}  // namespace kelvor
