// Where shadows can fall. In some directions all that lies in a shadow reaches as far as the nearest part of what casts
// it: a tile whose pixels do not is passed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/vec.h"
#include "kelvor/raster/count.h"

namespace kelvor {

// How far something reaches in each direction.
struct Reach {
  static constexpr size_t directions = 16;
  alignas(64) float far[directions];
};

// The depths in a tile: those of one thing, or of one before another. Nothing is seen where the farthest is the nearer.
struct TileDepths {
  struct {
    float farthest, nearest;
  } parts[2];
};

struct ShadedTiles {
  int columns = 0, rows = 0;
  // Two for each tile: what is seen there is mostly one thing, or one before another. And those of 8 x 8 tiles.
  const Reach *tiles = nullptr, *blocks = nullptr;
};

struct FoundTiles {
  size_t count = 0;
  int top = 0, bottom = 0;  // of their rows
};
struct ShadedRoutines {
  // Copies the depths of a whole tile from rows of a picture; false where something has a layer of its own.
  bool (*copy)(const float* from, ptrdiff_t width, CountTile& tile);
  TileDepths (*depths)(const CountTile& tile);
  // The least that any of these points reaches; the axes are the directions' x, y and z.
  void (*least)(const Reach (&axes)[3], const Vec3f* points, size_t count, Reach& out);
  // Finds the tiles that reach as far as this, until there are so many.
  FoundTiles (*find)(const ShadedTiles& shaded, const Reach& least, size_t most, uint32_t* tiles);
};
const ShadedRoutines& shadedRoutines();  // for this processor

}  // namespace kelvor
