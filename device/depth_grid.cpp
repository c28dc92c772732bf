#include "device/depth_grid.h"

#include <algorithm>
#include <limits>

namespace device {

void DepthGrid::begin(int32_t width, int32_t height, int side) {
  side_ = side, columns_ = (width + side - 1) / side, rows_ = (height + side - 1) / side;
  nearest_.assign(size_t(columns_) * size_t(rows_), std::numeric_limits<float>::lowest());
}

bool DepthGrid::add(const Reach& r) {
  // Also for what is not a number.
  const auto square = [this](float at, int count) {
    return at > 0 ? int(std::min(at / float(side_), float(count - 1))) : 0;
  };
  const int left = square(r.left, columns_), right = square(r.right, columns_), top = square(r.top, rows_),
            bottom = square(r.bottom, rows_);
  const auto forEachRow = [&](auto visit) {
    for (int y = top; y <= bottom; ++y) {
      float* const row = &nearest_[size_t(y) * size_t(columns_)];
      if (!visit(row + left, row + right + 1)) return false;
    }
    return true;
  };
  return forEachRow([&](float* from, float* to) {
           return std::none_of(from, to, [&](float nearest) { return nearest > r.far; });
         }) &&
         forEachRow([&](float* from, float* to) {
           for (; from != to; ++from) *from = std::max(*from, r.near);
           return true;
         });
}

}  // namespace device
