// Measures what the depth plane shows.
#include <algorithm>
#include <limits>

#include "kelvor/rdkelvor.h"

namespace {

// Parts of the plane: small enough for their nearest and farthest depth to tell of all pixels.
constexpr int width = 32, height = 8;

struct Part {
  float low = 2, high = 0;  // depths
  int left = 0, right = 0;  // columns that have one
};
// Leaves out what is empty, and what is drawn before or behind everything.
Part measure(const float* depth, int step, int columns, int rows) {
  float low[width], high[width];
  std::fill_n(low, width, 2.0f), std::fill_n(high, width, 0.0f);
  for (int y = 0; y < rows; ++y, depth += step) {
    const auto take = [&](int x) {
      const float d = depth[x], seen = d <= 1 ? d : 0;
      low[x] = seen > 0 && seen < low[x] ? seen : low[x];
      high[x] = seen > high[x] ? seen : high[x];
    };
    if (columns == width)
      for (int x = 0; x < width; ++x) take(x);
    else
      for (int x = 0; x < columns; ++x) take(x);
  }
  Part part;
  while (part.left < columns && high[part.left] == 0) ++part.left;
  for (part.right = columns; part.right > part.left && high[part.right - 1] == 0;) --part.right;
  for (int x = part.left; x < part.right; ++x)
    part.low = std::min(part.low, low[x]), part.high = std::max(part.high, high[x]);
  return part;
}

}  // namespace

bool RDKelvor::measureSeen(const Mat3f& directions, Vec3f& low, Vec3f& high) {
  settle();
  if (!context_ || !target_.depth || !setClip()) return false;
  kelvor::readView(*context_, view_);
  kelvor::Projection projection;
  projection.define(view_, ownMatrix_ ? matrixStore_ : view_.projection, viewport_);
  constexpr float most = std::numeric_limits<float>::max();
  low = {most, most, most}, high = -low;
  const kelvor::ClipRect& area = draw_.state.clip;
  for (int y = area.top; y < area.bottom; y += height)
    for (int x = area.left; x < area.right; x += width) {
      const int rows = std::min(height, area.bottom - y);
      const Part part = measure(target_.depth + ptrdiff_t(y) * target_.width + x, target_.width,
                                std::min(width, area.right - x), rows);
      if (part.left == part.right) continue;
      for (const float depth : {part.low, part.high})
        for (const int column : {x + part.left - 1, x + part.right})
          for (const int row : {y - 1, y + rows}) {
            const Vec3f p = directions * projection.inView({float(column), float(row), depth});
            for (size_t i = 0; i < 3; ++i) low[i] = std::min(low[i], p[i]), high[i] = std::max(high[i], p[i]);
          }
    }
  return low.x <= high.x;
}
