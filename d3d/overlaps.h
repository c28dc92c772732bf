// Where on the screen draws lie that wait, pixel by pixel: those beside each other may be painted in any order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/gpu/gpu.h"

namespace d3d {

// Draws have numbers in the order in which they are painted, from 1 on.
class Overlaps {
 public:
  static constexpr size_t most = 1000;  // the largest number

  // Nothing lies anywhere.
  void begin(int32_t width, int32_t height);
  // What lies there from now on has this number, which is not below the last one there.
  void add(const gpu::Area& pixels, size_t number) { added_.push_back({pixels, number}); }
  // The last number that has any of these pixels, or 0.
  size_t last(const gpu::Area& pixels);

 private:
  struct Added {
    gpu::Area pixels;
    size_t number;
  };
  struct Part {
    int left, top, right, bottom;
    bool isLarge;
  };
  Part partOf(const gpu::Area& pixels) const;
  void lay(const Added& added);

  std::vector<Added> added_;  // most are never asked for
  int side_ = 1;              // of large pictures one cell has some pixels
  int columns_ = 0, rows_ = 0;
  std::vector<uint16_t> cells_;   // they are emptied seldom: what is not above `before_` was there before
  size_t before_ = 0, used_ = 0;  // used_: the last number of all
  size_t everywhere_ = 0;         // the last of the large ones, which would take long
};

}  // namespace d3d
