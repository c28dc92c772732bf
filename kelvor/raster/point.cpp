#include "kelvor/raster/point.h"

#include <algorithm>
#include <cmath>

#include "kelvor/raster/shape.h"

namespace kelvor {

void discRow(int size, int row, int first, int end, bool hard, const float* ramp, float* weight) {
  const float c = (size - 1) * 0.5f, t = c - 0.33f, y = row - c;
  for (int i = first; i < end; ++i) {
    const float x = i - c, v = 1 - (std::sqrt(x * x + y * y) - t);
    *weight++ = hard ? v > 0.25f : v > 1 ? 1 : v > 0 ? ramp[int(255 * v)] : 0;
  }
}

std::pair<int, int> Disc::paintMiddle(const KelvorDrawState& s, int y, int top, int left, std::pair<int, int> columns,
                                      float z) const {
  const auto [first, end] = columns;
  const double c = (size - 1) * 0.5, down = y - top - c, most = (c - 0.33) * (1 - 0x1p-20);  // for what is rounded
  const double reach = std::sqrt(std::max(most * most - down * down, 0.0));
  const auto column = [&](double x) { return int(std::clamp(left + x, double(first), double(end))); };
  const int from = column(std::ceil(c - reach)), to = column(std::floor(c + reach));
  if (!middle || from >= to) return {end, end};
  const auto corner = [z](int x, int row) { return Corner{float(x), float(row), z, {}, {}, {}}; };
  Shape span;
  span.corner = {corner(from, y), corner(to, y), corner(to, y + 1), corner(from, y + 1)};
  span.band[0] = {y, y + 1, {0, 3}, {1, 2}}, span.bands = 1;
  middle(s, span);
  return {from, to};
}

}  // namespace kelvor
