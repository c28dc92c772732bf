#include "kelvor/detail.h"

#include <algorithm>
#include <cmath>

namespace kelvor {

void Detail::addLine(const Vec3f& a, const Vec3f& b) {
  const Vec3f way = b - a;
  // The part of a line that lies between two sides.
  const auto share = [](float from, float to, float end) {
    const auto [low, high] = std::minmax(from, to);
    return (std::min(high, end) - std::max(low, 0.0f) + 1) / (high - low + 1);
  };
  const float within = std::min({share(a.x, b.x, width_), share(a.y, b.y, height_), 1.0f});
  if (within > 0) length_ += within * std::max(std::abs(way.x), std::abs(way.y));
}

}  // namespace kelvor
