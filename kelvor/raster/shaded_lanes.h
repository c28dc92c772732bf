// How the tiles are found on which shadows can fall. A file that defines KELVOR_LANES gets it for that width.
#pragma once

#include <algorithm>

#include "kelvor/raster/lanes.h"
#include "kelvor/raster/shaded.h"
#include "resources/tone.h"

namespace kelvor::kelvor_lanes {
namespace {

KELVOR_VECTORS

// Of all numbers, the one that `first` takes before the others.
template <class First>
float firstOf(const Floats& v, First first) {
  float all[lanes];
  store(all, v);
  for (int half = lanes / 2; half; half /= 2)
    for (int i = 0; i < half; ++i) all[i] = first(all[i], all[i + half]);
  return all[0];
}
inline float leastOf(const Floats& v) {
  return firstOf(v, [](float a, float b) { return a < b ? a : b; });
}
inline float mostOf(const Floats& v) {
  return firstOf(v, [](float a, float b) { return a > b ? a : b; });
}

[[maybe_unused]] bool copyTile(const float* from, ptrdiff_t width, CountTile& tile) {
  constexpr int side = CountTile::side;
  for (int y = 0; y < side; ++y) std::memcpy(tile.depth + side * y, from + width * y, side * sizeof(float));
  bool usual = true;
  for (int i = 0; i < CountTile::pixels; i += lanes) {
    const auto depth = load<Floats>(tile.depth + i);
    const auto isEmpty = depth == all(emptyDepth);
    usual &= !any((depth <= all(0.0f) || depth > all(1.0f)) && !isEmpty);
    store(tile.depth + i, isEmpty ? all(CountTile::empty) : depth);
  }
  return usual;
}

[[maybe_unused]] TileDepths depthsOf(const CountTile& tile) {
  const Floats none = all(0.0f), empty = all(CountTile::empty);
  Floats low = empty, high = none;
  for (int i = 0; i < CountTile::pixels; i += lanes) {
    const auto depth = load<Floats>(tile.depth + i);
    low = smaller(depth, low);
    const Floats seen = depth == empty ? none : depth;
    high = seen > high ? seen : high;
  }
  const float farthest = leastOf(low), nearest = mostOf(high);
  const Floats middle = all((farthest + nearest) / 2);
  Floats end = none, begin = empty;  // of the farther part and of the nearer one
  for (int i = 0; i < CountTile::pixels; i += lanes) {
    const auto depth = load<Floats>(tile.depth + i);
    const Floats behind = depth > middle ? none : depth, before = depth > middle ? depth : empty;
    end = behind > end ? behind : end;
    begin = smaller(before, begin);
  }
  return {{{farthest, mostOf(end)}, {leastOf(begin), nearest}}};
}

inline bool reaches(const Reach& a, const Reach& least) {
  for (size_t i = 0; i < Reach::directions; i += lanes)
    if (any(load<Floats>(a.far + i) < load<Floats>(least.far + i))) return false;
  return true;
}

[[maybe_unused]] void leastReach(const Reach (&axes)[3], const Vec3f* points, size_t count, Reach& out) {
  for (size_t i = 0; i < Reach::directions; i += lanes) {
    const auto x = load<Floats>(axes[0].far + i), y = load<Floats>(axes[1].far + i), z = load<Floats>(axes[2].far + i);
    Floats least = all(1e30f);
    for (size_t k = 0; k < count; ++k) least = smaller(x * points[k].x + y * points[k].y + z * points[k].z, least);
    store(out.far + i, least);
  }
}

[[maybe_unused]] FoundTiles findShaded(const ShadedTiles& s, const Reach& least, size_t most, uint32_t* tiles) {
  constexpr int side = 8;
  FoundTiles found{0, s.rows, 0};
  const Reach* block = s.blocks;
  for (int top = 0; top < s.rows; top += side)
    for (int left = 0; left < s.columns; left += side) {
      if (!reaches(*block++, least)) continue;
      for (int y = top; y < std::min(top + side, s.rows); ++y)
        for (int x = left; x < std::min(left + side, s.columns); ++x) {
          const auto at = uint32_t(y * s.columns + x);
          if (!reaches(s.tiles[2 * at], least) && !reaches(s.tiles[2 * at + 1], least)) continue;
          found.top = std::min(found.top, y), found.bottom = std::max(found.bottom, y + 1);
          tiles[found.count++] = at;
          if (found.count == most) return found;
        }
    }
  return found;
}

KELVOR_VECTORS_END

}  // namespace
}  // namespace kelvor::kelvor_lanes
