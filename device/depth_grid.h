// Tells whether what is drawn lies behind something that was drawn before it, roughly: by squares of the picture.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace device {

// The pixels that something may have, and between which depths it lies; 1 is at the eye.
struct Reach {
  float left, top, right, bottom, far, near;
};

class DepthGrid {
 public:
  // Squares have so many pixels on a side.
  void begin(int32_t width, int32_t height, int side = 16);
  // False when something there may lie before it, which then stays as it was.
  bool add(const Reach& reach);

 private:
  int side_ = 1, columns_ = 0, rows_ = 0;
  std::vector<float> nearest_;
};

}  // namespace device
