#include "page/line_rows.h"

#include <algorithm>
#include <cmath>

#include "draw/pixel_way.h"

LineRows::LineRows(const PageBox& box) : start_(box.low) {
  constexpr float most = 2048;  // pixels of the raster on each side: that of larger pages is coarser
  const Vec2f size = box.high - box.low;
  scale_ = std::min(1.0f, most / std::max({size.x, size.y, 1.0f}));
  const auto pixels = [=, this](float side) { return int(std::min(side * scale_, most)) + 2; };
  nearest_.reset(0, 0, pixels(size.x), pixels(size.y));
}

void LineRows::find(const Vec3f& a, const Vec3f& b, double from, double to, uint32_t line,
                    std::vector<Part>& parts) const {
  const Vec3f start = onRaster(a), end = onRaster(b);
  const PixelWay way(start, end);
  if (way.run == 0) return;
  const float perPixel = 1 / way.run, rise = std::abs((end.z - start.z) * perPixel);
  const double step = (to - from) * std::abs(perPixel);
  const int first = int(std::ceil(std::min(0.0f, way.run) + way.from)), count = int(std::abs(way.run)) + 1;
  for (int i = 0; i < count; ++i) {
    const float t = (float(way.run > 0 ? first + i : first + count - 1 - i) - way.from) * perPixel;
    if (!(t >= 0 && t <= 1)) continue;
    const Vec3f place = start + (end - start) * t;
    if (!nearest_.cover(place, rise)) continue;
    const uint32_t over = nearest_.lineAt(place);
    if (over >= line) continue;
    const double middle = from + (to - from) * double(t);
    if (parts.empty() || parts.back().behind != over || middle - parts.back().to > 1.5 * step)
      parts.push_back({middle - step / 2, middle, over});
    parts.back().to = middle + step / 2;
  }
}
