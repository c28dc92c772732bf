// Images of many levels: where they lie, how they are cut into tiles, and the texels of a tile.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "base/handles.h"
#include "base/vec.h"

struct TextureRecord;

// A tile of an image. Level 0 is the finest; each further one has half as many texels a side.
struct TileId {
  int32_t level = 0, row = 0, column = 0;
  bool operator==(const TileId&) const = default;
};

struct RDMultiResImage {
  static constexpr int32_t mostLevels = 31;
  static constexpr int32_t largestTile = 32768;
  static constexpr double mostTiles = 1 << 20;  // of the coarsest level

  struct Level {
    uint32_t width, height, rows, columns;  // in texels, and in tiles
  };
  // Where the smaller texels of a tile's texture come from, with which it is seen from afar.
  enum class TileLevels : uint8_t { None, Built, Given };

  uint32_t serial = 0;  // no other image ever has it
  Vec3d corners[4];     // rows of texels run from the first to the second, columns from the first to the third
  bool is2d = false;    // the corners have one depth
  std::vector<Level> levels;
  int32_t tileWidth = 0, tileHeight = 0;

  int32_t format = 0;        // as the host names it
  uint32_t texelFormat = 0;  // of rd_defineTexture; that of the palette's colours when there is one
  bool alpha = false;
  std::vector<uint32_t> palette;  // 256 colours; two for run lengths
  uint16_t paletteAlpha = 0;      // the alpha mode of its colours
  uint32_t filterMode = 0;
  TileLevels tileLevels = TileLevels::None;

  bool hasRuns() const { return palette.size() == 2; }
  bool hasTile(const TileId& tile) const;
  // A point between the corners, from 0 to 1 along rows and along columns.
  Vec3d at(double u, double v) const;

  // What the drawing of tiles keeps for each view: the finest level in use, -1 at first.
  int32_t findTileValue(const void* key) const;
  void setTileValue(const void* key, int32_t value);
  void forgetTileValue(const void* key) {
    std::erase_if(tileValues_, [=](const auto& known) { return known.first == key; });
  }

 private:
  std::vector<std::pair<const void*, int32_t>> tileValues_;
};

struct ImageDefinition {
  const Vec3d* corners = nullptr;
  bool is2d = false;
  int32_t width = 0, height = 0, tileWidth = 0, tileHeight = 0;
  bool alpha = false;
  int32_t format = 0;
  uint32_t flags = 0;  // the low 4 bits: 0 build the tiles' levels, 2 the host gives them; then the filter mode
  int32_t levels = 0;
};
// Null for sizes or a format that cannot be used.
MultiResImage* defineImage(const ImageDefinition& definition);
void deleteImage(const MultiResImage* image);
void deleteImages();
// A view is gone.
void forgetTileValues(const void* key);
// Null for a handle that no longer lives; with a serial also for a newer image at the same address.
MultiResImage* findImage(const MultiResImage* handle, uint32_t serial = 0);

// What a host gives of a tile. Levels of its own follow each other.
struct TileTexels {
  int32_t rows = 0, rowBytes = 0;
  int32_t width = 0, height = 0;
  const uint8_t* texels = nullptr;
};
// Null for texels that do not fit the image.
std::unique_ptr<TextureRecord> newImageTileTexture(const MultiResImage& image, int32_t level, const TileTexels& tile);

// The colours of an image of 8 bits a texel as 0xAARRGGBB, at most 256; gives their number. `out` may be null.
int32_t copyImageColours(const MultiResImage& image, uint32_t* out);
