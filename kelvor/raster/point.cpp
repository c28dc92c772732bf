#include "kelvor/raster/point.h"

namespace kelvor {

void discRow(int size, int row, int first, int end, bool hard, const float* ramp, float* weight) {
  const float c = (size - 1) * 0.5f, t = c - 0.33f, y = row - c;
  for (int i = first; i < end; ++i) {
    const float x = i - c, v = 1 - (std::sqrt(x * x + y * y) - t);
    *weight++ = hard ? v > 0.25f : v > 1 ? 1 : v > 0 ? ramp[int(255 * v)] : 0;
  }
}

}  // namespace kelvor
