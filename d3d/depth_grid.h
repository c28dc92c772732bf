// Tells whether what is drawn lies behind something that was drawn before it, roughly: by squares of the picture.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace d3d {

// The pixels that something may have, and between which depths it lies; 1 is at the eye.
struct Reach {
  float left, top, right, bottom, far, near;
};

class DepthGrid {
 public:
  void begin(int32_t width, int32_t height);
  // False when something there may lie before it, which then stays as it was.
  bool add(const Reach& reach);

 private:
  static constexpr int side = 16;  // of a square, in pixels
  int columns_ = 0, rows_ = 0;
  std::vector<float> nearest_;
};

}  // namespace d3d
