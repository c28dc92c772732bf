// Parts what a line on uneven ground covers into masks that lie in planes.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/function_ref.h"
#include "draw/glyph_run.h"
#include "kelvor/raster/mask.h"

namespace kelvor {

// How a segment of a line rises along itself, beside the slope of all, and how much nearer than its middle it is
// painted: as text, it lies on a face through it.
struct SegmentRise {
  float x = 0, y = 0, over;
  SegmentRise(const Vec3f& way, float dzdx, float dzdy);
};

class UnevenMask {
 public:
  static constexpr size_t mostBytes = 8192;  // of a mask

  // Each pixel is as deep as the closest place on the middle, or the upper one where the line runs over itself.
  void paint(const LineMiddle& middle, const Mask& mask, FunctionRef<void(const Mask&)> part);

 private:
  static constexpr int tile = 32;  // pixels
  static constexpr int side = 8;   // of a block

  // Where many segments have been, most others are too far away or too deep to take a pixel.
  struct Block {
    float farthest, lowest;  // of its pixels, while they are known
    bool known;
    uint32_t visits;
  };

  uint64_t blocksToVisit(const LineMiddle& middle, const Mask& mask, size_t segment, int row, int from, int to);
  void measure(const Mask& mask, int column, int row, Block& block) const;
  Block measure(const Mask& mask);
  template <class F>
  void forEachFour(const Mask& mask, F four);
  bool findOwners(const LineMiddle& middle, const Mask& mask, size_t segment);
  void paintTile(const LineMiddle& middle, const Mask& mask, int left, int top, const ClipRect& box,
                 FunctionRef<void(const Mask&)> part);
  static void paintPlane(const LineMiddle& middle, uint32_t owner, Mask mask, FunctionRef<void(const Mask&)> part);

  std::array<Mask::Columns, mostBytes / 4> covered_;  // of each row: a thin line leaves most of its box free
  // Of each pixel between them: the place that is the closest, the square of its distance, and its depth.
  alignas(16) std::array<uint32_t, mostBytes + 4> owners_;
  alignas(16) std::array<float, mostBytes> distances_, depths_;
  std::array<Block, mostBytes / (side * side) + mostBytes / 4 / side + 2> blocks_;
  std::array<uint8_t, tile * tile + 2 * Mask::beside> tile_;
};

}  // namespace kelvor
