// Pieces of wide lines that lie on each other by the hundred, as those of a line do that is wider than the picture:
// what comes then in the same colour is not seen any more.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"

namespace device {

class Pile {
 public:
  // Whether one more piece with these corners may still be seen in a picture of this size.
  bool add(const float (&x)[4], const float (&y)[4], uint32_t colour, Vec2<int32_t> picture);
  // Something else lies on it.
  void forget() { pixels_ = 0; }

 private:
  void begin(Vec2<int32_t> picture);

  double pixels_ = 0;  // that were covered so far, each as often as it was
  uint32_t colour_ = 0;
  float scale_ = 1;  // of a large picture some pixels stand for the others
  int columns_ = 0, rows_ = 0;
  std::vector<uint8_t> layers_;
};

}  // namespace device
