// Where on the screen draws lie that wait, pixel by pixel: those beside each other may be painted in any order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/function_ref.h"
#include "platform/gpu/gpu.h"

namespace device {

// Draws have numbers in the order in which they are painted, from 1 on.
class Overlaps {
 public:
  static constexpr size_t most = 1000;  // the largest number

  // Nothing lies anywhere.
  void begin(int32_t width, int32_t height);
  // What lies there from now on has this number, which is not below the last one there, and that of its plane, or 0.
  void add(const gpu::Area& pixels, size_t number, uint16_t plane = 0) { added_.push_back({pixels, number, plane}); }
  // The last number that has any of these pixels, or 0.
  size_t last(const gpu::Area& pixels);
  // Whether this holds for the planes of all that has the last number there.
  bool holdsForLast(const gpu::Area& pixels, size_t last, FunctionRef<bool(uint16_t plane)> holds) const;

 private:
  struct Added {
    gpu::Area pixels;
    size_t number;
    uint16_t plane;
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
  // The upper half of each has its number, the lower one the plane. They are emptied seldom: what is not above
  // `before_` was there before.
  std::vector<uint32_t> cells_;
  size_t before_ = 0;
  struct Last {
    size_t number = 0;
    uint16_t plane = 0;  // 0 where it has several
    void add(const Added& added);
  };
  Last used_, everywhere_;  // of all, and of the large ones, which would take long
};

}  // namespace device
