#include "fx/page_cells.h"

#include <algorithm>
#include <cmath>

#include "fx/pixel_face.h"

namespace {

Vec2f onPage(const Vec3f& p) { return {p.x, p.y}; }

// Whether a face may come so near to a place, to either side.
bool reaches(const PageFace& face, Vec2f place, float way) {
  for (size_t i = 0; i < 3; ++i) {
    const Vec2f a = onPage(face.corners[i]), side = onPage(face.corners[(i + 1) % 3]) - a;
    const float inside = cross(side, onPage(face.corners[(i + 2) % 3]) - a), here = cross(side, place - a);
    if ((inside > 0 ? -here : here) > (std::abs(side.x) + std::abs(side.y)) * way) return false;
  }
  return true;
}

}  // namespace

PageCells::PageCells(std::span<const Fill> fills, const std::function<bool(uint32_t)>& showsSource) : fills_(fills) {
  PageBox all;
  for (const Fill& fill : fills)
    for (const Vec3f& p : fill.face.corners) all.add(onPage(p));
  constexpr float most = 1 << 22;
  const Vec2f whole = all.high - all.low + Vec2f{2, 2};
  size = std::ceil(std::sqrt(std::max(whole.x * whole.y / most, 1.0f)));
  box = {toPixel(std::floor(all.low.x / size)), toPixel(std::floor(all.low.y / size)), toPixel(whole.x / size) + 1,
         toPixel(whole.y / size) + 1};
  constexpr int side = 64;
  const int columns = (box.w + side - 1) / side, rows = (box.h + side - 1) / side;
  for (int y = 0; y < box.h; y += side)
    for (int x = 0; x < box.w; x += side)
      tiles.push_back({{x, y, std::min(side, box.w - x), std::min(side, box.h - y)},
                       at(x + side / 2, y + side / 2),
                       float(side / 2 + rim) * size,
                       {}});
  const auto tileAt = [&](float p, int32_t first, int end) {
    return int(std::clamp((p / size - float(first)) / side, 0.0f, float(end - 1)));
  };
  // Of those that reach the middle of no cell, none is painted.
  const auto liesBetween = [&](float from, float to) {
    constexpr float slack = 1 / 64.0f;
    return std::floor(to / size + slack) < from / size - slack;
  };
  for (uint32_t i = 0; i < fills.size(); ++i) {
    if (!showsSource(fills[i].source)) continue;
    const auto [low, high] = boxOf(fills[i].face);
    if (liesBetween(low.x, high.x) || liesBetween(low.y, high.y)) continue;
    const float around = rim * size;
    const int left = tileAt(low.x - around, box.x, columns), right = tileAt(high.x + around, box.x, columns);
    const int bottom = tileAt(low.y - around, box.y, rows), top = tileAt(high.y + around, box.y, rows);
    const bool isSmall = left == right && bottom == top;
    for (int y = bottom; y <= top; ++y)
      for (int x = left; x <= right; ++x)
        if (Tile& tile = tiles[size_t(y * columns + x)]; isSmall || reaches(fills[i].face, tile.middle, tile.reach))
          tile.fills.push_back(i);
  }
}

void PageCells::clear(const Tile& tile, std::vector<Cell>& cells) const {
  cells.assign(size_t(tile.pitch()) * size_t(tile.box.h + 2 * rim), {});
}

void PageCells::paint(const Tile& tile, std::span<const uint32_t> fills, std::vector<Cell>& cells) const {
  const int columns = tile.pitch(), rows = tile.box.h + 2 * rim;
  const Vec2f origin{float(box.x + tile.box.x - rim), float(box.y + tile.box.y - rim)};
  for (const uint32_t i : fills) {
    PageFace face = fills_[i].face;
    // A pixel shows what lies at its corner.
    for (Vec3f& p : face.corners) p.x = p.x / size - origin.x + 0.5f, p.y = p.y / size - origin.y + 0.5f;
    const PixelFace pixels(face);
    if (!pixels.hasArea()) continue;
    pixels.forRows(0, rows, columns, [&](int y, int from, int to) {
      Cell* const row = &cells[size_t(y) * size_t(columns)];
      const float start = pixels.depthAt(from + 0.5, y + 0.5), change = pixels.change();
      const float same = pixels.rounding(start);
      for (int x = from; x < to; ++x) {
        Cell& cell = row[x];
        const float depth = start + float(x - from) * change;
        const bool isNearest = depth + same >= cell.depth;
        cell.last = i;
        cell.nearest = isNearest ? i : cell.nearest;
        cell.depth = std::max(cell.depth, depth);
      }
      return true;
    });
  }
}
