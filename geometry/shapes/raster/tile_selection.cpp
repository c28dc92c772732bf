#include "geometry/shapes/raster/tile_selection.h"

#include <algorithm>
#include <cmath>

#include "draw/draw_context.h"

namespace {

constexpr double largestTexel = 1.42;  // diagonal in pixels
constexpr size_t mostTiles = 1 << 20;  // beyond that larger texels have to do

struct Corner {
  Vec3d point;        // in the view
  uint32_t code = 0;  // the sides of the view that it lies beyond
};
using Corners = std::array<Corner, 4>;

class Selection {
 public:
  Selection(const RDRenderState& view, const MultiResImage& image, FunctionRef<void(const TileId&)> select)
      : view_(view), image_(image), select_(select) {}

  Corner corner(const Vec3d& point) const {
    Corner c{point};
    for (uint32_t i = 0; i < 6; ++i)
      if (dot(point - to<double>(view_.planes[i].point), to<double>(view_.planes[i].normal)) < 0) c.code |= 1u << i;
    return c;
  }

  void visit(const TileId& tile, const Corners& q) {
    if (q[0].code & q[1].code & q[2].code & q[3].code || !image_.hasTile(tile)) return;
    if (tile.level == 0 || texelSize(q) <= largestTexel || count_ >= mostTiles) {
      ++count_;
      return select_(tile);
    }

    const bool inside = !(q[0].code | q[1].code | q[2].code | q[3].code);
    const auto between = [&](const Corner& a, const Corner& b) {
      const Vec3d middle = (a.point + b.point) * 0.5;
      return inside ? Corner{middle} : corner(middle);
    };
    const Corner top = between(q[0], q[1]), left = between(q[0], q[2]), right = between(q[1], q[3]),
                 bottom = between(q[2], q[3]), centre = between(top, bottom);
    const int32_t level = tile.level - 1, row = 2 * tile.row, column = 2 * tile.column;
    visit({level, row, column}, {q[0], top, left, centre});
    visit({level, row, column + 1}, {top, q[1], centre, right});
    visit({level, row + 1, column}, {left, centre, q[2], bottom});
    visit({level, row + 1, column + 1}, {centre, right, bottom, q[3]});
  }

 private:
  // In pixels, where the tile is nearest.
  double texelSize(const Corners& q) const {
    const Vec3d along = (q[1].point - q[0].point) * (1.0 / image_.tileWidth);
    const Vec3d down = (q[2].point - q[0].point) * (1.0 / image_.tileHeight);
    const double size = length(along + down) * view_.pixelsPerUnit[0];
    if (!view_.def.perspective) return size;
    const double nearest = -std::max({q[0].point.z, q[1].point.z, q[2].point.z, q[3].point.z});
    return size * view_.def.distance / std::max(nearest, double(view_.def.near));
  }

  const RDRenderState& view_;
  const MultiResImage& image_;
  FunctionRef<void(const TileId&)> select_;
  size_t count_ = 0;
};

}  // namespace

TileCorners computeTileRect(const MultiResImage& image, const TileId& tile, Vec2d size) {
  const double scale = std::ldexp(1.0, tile.level);
  const double x = double(tile.column) * image.tileWidth, y = double(tile.row) * image.tileHeight;
  const MultiResImage::Level& whole = image.levels.front();
  const double left = x * scale / whole.width, right = (x + size.x) * scale / whole.width;
  const double top = y * scale / whole.height, bottom = (y + size.y) * scale / whole.height;
  return {image.at(left, top), image.at(right, top), image.at(left, bottom), image.at(right, bottom)};
}

void selectTiles(const RDRenderState& view, const Placement& placement, const MultiResImage& image,
                 FunctionRef<void(const TileId&)> select) {
  Selection selection(view, image, select);
  const MultiResImage::Level& coarsest = image.levels.back();
  const Vec2d whole{double(image.tileWidth), double(image.tileHeight)};
  TileId tile{int32_t(image.levels.size()) - 1};
  for (; uint32_t(tile.row) < coarsest.rows; ++tile.row) {
    for (tile.column = 0; uint32_t(tile.column) < coarsest.columns; ++tile.column) {
      const TileCorners place = computeTileRect(image, tile, whole);
      Corners corners;
      for (size_t i = 0; i < 4; ++i)
        corners[i] = selection.corner(placement.rotationD * place[i] + placement.translation);
      selection.visit(tile, corners);
    }
  }
}
