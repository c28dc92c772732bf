#include "kelvor/shadow_reach.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace kelvor {
namespace {

constexpr float nowhere = -1e30f, never = -std::numeric_limits<float>::infinity();

template <class F>
Reach each(F f) {
  Reach r;
  for (size_t i = 0; i < Reach::directions; ++i) r.far[i] = f(i);
  return r;
}

}  // namespace

void ShadowReach::begin(const ShadowRays& rays, const Projection& projection, const ClipRect& tiles) {
  rays_ = rays, perspective_ = projection.perspective, depthScale_ = projection.depthScale;
  const int columns = tiles.right - tiles.left, rows = tiles.bottom - tiles.top;
  picture_ = tiles, blockColumns_ = (columns + side - 1) / side;
  for (size_t k = 0; k < 3; ++k) axes_[k] = each([&](size_t i) { return rays.directions[i][k]; });
  const auto along = [&](const Vec3f& p) { return each([&](size_t i) { return dot(rays.directions[i], p); }); };
  constexpr float far = 4096;
  const float depth = perspective_ ? depthScale_ : 0;
  const Vec3f corner = projection.inView({0, 0, depth});
  corner_ = along(corner);
  right_ = along((projection.inView({far, 0, depth}) - corner) * (1 / far));
  down_ = along((projection.inView({0, far, depth}) - corner) * (1 / far));
  deeper_ = along(perspective_ ? Vec3f{} : projection.inView({0, 0, 1}) - corner);
  source_ = along(rays.source);
  // From the middle of a tile to a pixel beside it.
  beside_ = each(
      [&](size_t i) { return (float(CountTile::side) / 2 + 1) * (std::abs(right_.far[i]) + std::abs(down_.far[i])); });
  const size_t needed = 2 * size_t(columns) * size_t(rows);
  if (room_ < needed) room_ = 0, tiles_.reset(new Reach[needed]), room_ = needed;
  blocks_.assign(size_t(blockColumns_) * size_t((rows + side - 1) / side), each([](size_t) { return never; }));
  known_ = true;
}

void ShadowReach::clearBlock(int left, int top) {
  const int columns = picture_.right - picture_.left, rows = picture_.bottom - picture_.top;
  const auto width = size_t(std::min(side, columns - left));
  for (int y = top; y < std::min(top + side, rows); ++y)
    std::fill_n(&tiles_[2 * (size_t(y) * size_t(columns) + size_t(left))], 2 * width,
                each([](size_t) { return never; }));
}

void ShadowReach::set(int column, int row, const TileDepths& seen) {
  const float x = (float(column) + 0.5f) * CountTile::side - 0.5f, y = (float(row) + 0.5f) * CountTile::side - 0.5f;
  const int across = column - picture_.left, down = row - picture_.top, columns = picture_.right - picture_.left;
  Reach* const tile = &tiles_[2 * (size_t(down) * size_t(columns) + size_t(across))];
  Reach& block = blocks_[size_t(down / side) * size_t(blockColumns_) + size_t(across / side)];
  if (block.far[0] == never) clearBlock(across / side * side, down / side * side);
  for (size_t k = 0; k < 2; ++k) {
    const auto [farthest, nearest] = seen.parts[k];
    if (!(farthest <= nearest)) continue;
    const float a = perspective_ ? depthScale_ / farthest : 1, b = perspective_ ? depthScale_ / nearest : 1;
    for (size_t i = 0; i < Reach::directions; ++i) {
      const float at = corner_.far[i] + right_.far[i] * x + down_.far[i] * y + beside_.far[i];
      const float one = at * a + deeper_.far[i] * farthest, other = at * b + deeper_.far[i] * nearest;
      const float far = (one > other ? one : other) - source_.far[i];
      tile[k].far[i] = far;
      block.far[i] = block.far[i] > far ? block.far[i] : far;
    }
  }
}

FoundTiles ShadowReach::find(std::span<const Vec3f> corners, size_t most, uint32_t* tiles) const {
  const ShadedRoutines& routines = shadedRoutines();
  Reach least;
  routines.least(axes_, corners.data(), corners.size(), least);
  for (size_t i = 0; i < Reach::directions; ++i) {
    const float far = least.far[i] - source_.far[i] - rays_.margin;
    least.far[i] = rays_.spread && !(far > 0) ? 2 * nowhere : far;
  }
  const int columns = picture_.right - picture_.left, rows = picture_.bottom - picture_.top;
  FoundTiles found = routines.find({columns, rows, tiles_.get(), blocks_.data()}, least, most, tiles);
  found.top += picture_.top, found.bottom += picture_.top;
  return found;
}

}  // namespace kelvor
