#include "page/line_rows.h"

#include <algorithm>
#include <cmath>

#include "draw/line_depths.h"
#include "draw/pixel_way.h"

LineRows::LineRows(const PageBox& box) : start_(box.low) {
  constexpr float most = 2048;  // pixels of the raster on each side: that of larger pages is coarser
  const Vec2f size = box.high - box.low;
  scale_ = std::min(1.0f, most / std::max({size.x, size.y, 1.0f}));
  const auto pixels = [=, this](float side) { return int(std::min(side * scale_, most)) + 2; };
  raster_ = {0, 0, pixels(size.x), pixels(size.y)};
  nearest_.assign(size_t(raster_.w) * size_t(raster_.h), {-INFINITY, 0});
}

void LineRows::add(const Vec3f& a, const Vec3f& b, uint32_t line) {
  const Vec3f start = onRaster(a), end = onRaster(b);
  PixelWay(start, end).forEachPixel(raster_, [&](int x, int y, float share) {
    Nearest& nearest = nearest_[size_t(y) * size_t(raster_.w) + size_t(x)];
    const float depth = start.z + (end.z - start.z) * share;
    nearest = depth > nearest.depth ? Nearest{depth, line} : nearest;
  });
}

// Half a pixel beyond both ends, too: so far off may the pixel of a line lie that passes there.
void LineRows::find(const Vec3f& a, const Vec3f& b, double from, double to, uint32_t line,
                    std::vector<Part>& parts) const {
  const Vec3f on = onRaster(a), way = onRaster(b) - on;
  const float pixels = std::max(std::abs(way.x), std::abs(way.y));
  if (pixels == 0) return;
  const Vec3f half = way * (0.5f / pixels), start = on - half, end = on + way + half;
  const float rise = PixelWay(on, on + way).perPixel(way.z);
  const double step = (to - from) / double(pixels);
  PixelWay(start, end).forEachPixel(raster_, [&](int x, int y, float share) {
    const Nearest& over = nearest_[size_t(y) * size_t(raster_.w) + size_t(x)];
    if (!(over.line < line && LineDepths::isNearer(over.depth, start.z + (end.z - start.z) * share, rise))) return;
    const double middle = std::clamp(from - step / 2 + (to - from + step) * double(share), from, to);
    if (parts.empty() || parts.back().behind != over.line || middle - parts.back().to > 1.5 * step)
      parts.push_back({middle - step / 2, middle, over.line, 0, false});
    Part& part = parts.back();
    part.to = std::max(part.to, middle + step / 2), ++part.pixels;
    part.hasEnd |= middle < from + step / 2 || middle > to - step / 2;
  });
}
