#include "resources/image.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>
#include <new>
#include <unordered_map>

#include "resources/color_table.h"
#include "resources/texels.h"
#include "resources/texture.h"

namespace {

using TileLevels = RDMultiResImage::TileLevels;

constexpr uint32_t bgra = 1, grey = 4;  // texel formats

auto& images() {
  using Images = std::unordered_map<const MultiResImage*, std::unique_ptr<MultiResImage>>;
  alignas(Images) static std::byte place[sizeof(Images)];  // a view that goes asks for them, whatever memory is left
  static auto& all = *new (place) Images;
  return all;
}

uint32_t tilesFor(uint32_t size, int32_t tile) {
  return uint32_t((uint64_t(size) + uint32_t(tile) - 1) / uint32_t(tile));
}

// False for a format that is none.
bool setFormat(MultiResImage& image, const ImageDefinition& definition) {
  const uint32_t how = definition.flags & 15;
  image.format = definition.format;
  image.filterMode = definition.flags >> 4;
  image.tileLevels = how == 0 ? TileLevels::Built : how & 2 ? TileLevels::Given : TileLevels::None;
  image.alpha = definition.alpha;
  const CIFormat* const colours = findCIFormat(definition.format);
  if (!colours) {
    image.texelFormat = uint32_t(definition.format);
    return findTexelFormat(image.texelFormat) != nullptr;
  }
  image.texelFormat = bgra;
  image.palette = colours->colors;
  if (colours->kind == 1) image.palette.resize(256);
  if (image.hasRuns() && image.filterMode < 3) image.tileLevels = TileLevels::None;
  if (definition.alpha && colours->minOpacity < 255) image.paletteAlpha = colours->binaryOpacity ? 1 : 2;
  return true;
}

// One level of a tile as the host has it.
struct SourceLevel {
  TexelImage image;  // as far as it is seen
  int32_t rows;
};

// Converts a level and gives where the next one starts; null when a row does not come to its end.
const uint8_t* readLevel(const MultiResImage& image, const SourceLevel& source, uint8_t* to, int32_t storageWidth) {
  const TexelImage& seen = source.image;
  if (image.hasRuns()) {
    const uint32_t colours[] = {image.palette[0], image.palette[1]};
    std::vector<uint32_t> row(size_t(seen.width));
    const uint8_t* runs = seen.texels;
    for (int32_t y = 0; y < source.rows && runs; ++y) {
      runs = expandRuns(runs, colours, row.data(), seen.width);
      if (y < seen.height) std::memcpy(to + size_t(y) * size_t(storageWidth) * 4, row.data(), row.size() * 4);
    }
    return runs;
  }
  if (image.palette.empty()) {
    copyTexels(*findTexelFormat(image.texelFormat), seen, to, storageWidth);
  } else {
    for (int32_t y = 0; y < seen.height; ++y, to += size_t(storageWidth) * 4) {
      const uint8_t* const indices = seen.texels + y * seen.rowBytes;
      for (int32_t x = 0; x < seen.width; ++x) std::memcpy(to + x * 4, &image.palette[indices[x]], 4);
    }
  }
  return seen.texels + source.rows * seen.rowBytes;
}

int32_t paddedRow(int32_t bytesPerTexel, int32_t width) { return (bytesPerTexel * width + 3) & ~3; }

// Texels in a row of the host's first level, of which the row bytes are those; 0 when they fit none. Tiles at the edge
// may have a size of their own.
int32_t givenRowWidth(const MultiResImage& image, int32_t bytesPerTexel, int32_t rowBytes, int32_t storageWidth) {
  for (int32_t width = storageWidth; width < image.tileWidth; width *= 2)
    if (paddedRow(bytesPerTexel, width) == rowBytes) return width;
  return paddedRow(bytesPerTexel, image.tileWidth) == rowBytes ? image.tileWidth : 0;
}

int32_t halved(int32_t size, size_t times) { return std::max(size >> times, 1); }

// Fills the texture with the host's texels.
bool loadImageTileTexture(TextureRecord& texture, const MultiResImage& image, const TileTexels& tile) {
  const TexelFormat& format = *findTexelFormat(image.texelFormat);
  const int32_t sourceBytes = image.hasRuns() ? 0 : image.palette.empty() ? format.sourceBytes : 1;
  const int32_t packed = sourceBytes * tile.width;
  const bool given = image.tileLevels == TileLevels::Given;
  int32_t rowWidth = tile.width;
  if (given && sourceBytes) {
    rowWidth = givenRowWidth(image, sourceBytes, tile.rowBytes, texture.storageWidth);
    if (rowWidth < tile.width) return false;
  }
  const int32_t rowBytes = sourceBytes == 0 ? 0 : tile.rowBytes ? tile.rowBytes : packed;
  if (rowBytes < packed) return false;

  const uint8_t* from = tile.texels;
  for (size_t i = 0;; ++i) {
    const int32_t rows = halved(tile.rows, i), width = halved(tile.width, i);
    const int32_t height = std::min(halved(tile.height, i), rows);
    const ptrdiff_t bytes = i == 0 ? rowBytes : paddedRow(sourceBytes, halved(rowWidth, i));
    const int32_t storageWidth = texture.levelWidth(i);
    from = readLevel(image, {{from, bytes, width, height}, rows}, texture.levels[i], storageWidth);
    if (!from) return false;
    padTexels(texture.levels[i], texture.bytesPerTexel, width, height, storageWidth, texture.levelHeight(i));
    if (!given) break;
    // The host's levels may end before those of the storage.
    if (i + 1 == texture.levelCount || (rows == 1 && halved(rowWidth, i) == 1)) {
      texture.levelCount = uint16_t(i + 1);
      return true;
    }
  }
  if (!image.hasRuns()) {
    texture.buildLevels();
  } else {
    for (size_t i = 1; i < texture.levelCount; ++i)
      joinTexels(TexelJoin::KeyColour, texture.levels[i - 1], texture.levelWidth(i - 1), texture.levelHeight(i - 1),
                 texture.levels[i], image.palette[1]);
  }
  return true;
}

}  // namespace

bool RDMultiResImage::hasTile(const TileId& tile) const {
  if (tile.level < 0 || size_t(tile.level) >= levels.size() || tile.row < 0 || tile.column < 0) return false;
  const Level& level = levels[size_t(tile.level)];
  return uint32_t(tile.row) < level.rows && uint32_t(tile.column) < level.columns;
}

Vec3d RDMultiResImage::at(double u, double v) const {
  const Vec3d left = corners[0] * (1 - v) + corners[2] * v, right = corners[1] * (1 - v) + corners[3] * v;
  return left * (1 - u) + right * u;
}

int32_t RDMultiResImage::findTileValue(const void* key) const {
  for (const auto& [known, value] : tileValues_)
    if (known == key) return value;
  return -1;
}

void RDMultiResImage::setTileValue(const void* key, int32_t value) {
  for (auto& [known, kept] : tileValues_)
    if (known == key) {
      kept = value;
      return;
    }
  tileValues_.emplace_back(key, value);
}

MultiResImage* defineImage(const ImageDefinition& d) {
  if (!d.corners || !std::all_of(d.corners, d.corners + 4, [](const Vec3d& p) { return isFinite(to<float>(p)); }))
    return nullptr;
  if (d.width < 1 || d.height < 1 || d.levels < 1) return nullptr;
  for (const int32_t side : {d.tileWidth, d.tileHeight})
    if (side < 1 || side > MultiResImage::largestTile) return nullptr;

  static uint32_t newest = 0;
  auto image = std::make_unique<MultiResImage>();
  image->serial = ++newest;
  std::copy_n(d.corners, 4, image->corners);
  image->is2d = d.is2d;
  image->tileWidth = d.tileWidth;
  image->tileHeight = d.tileHeight;
  if (!setFormat(*image, d)) return nullptr;
  MultiResImage::Level level{uint32_t(d.width), uint32_t(d.height), tilesFor(uint32_t(d.height), d.tileHeight),
                             tilesFor(uint32_t(d.width), d.tileWidth)};
  for (int32_t i = 0; i < std::min(d.levels, MultiResImage::mostLevels); ++i) {
    image->levels.push_back(level);
    for (uint32_t* size : {&level.width, &level.height, &level.rows, &level.columns}) *size = (*size + 1) / 2;
  }
  const MultiResImage::Level& coarsest = image->levels.back();
  if (double(coarsest.rows) * coarsest.columns > MultiResImage::mostTiles) return nullptr;
  MultiResImage* const handle = image.get();
  images()[handle] = std::move(image);
  return handle;
}

void deleteImage(const MultiResImage* image) { images().erase(image); }
void deleteImages() { images().clear(); }
void forgetTileValues(const void* key) {
  for (const auto& [handle, image] : images()) image->forgetTileValue(key);
}

MultiResImage* findImage(const MultiResImage* handle, uint32_t serial) {
  const auto found = images().find(handle);
  if (found == images().end() || (serial && found->second->serial != serial)) return nullptr;
  return found->second.get();
}

std::unique_ptr<TextureRecord> newImageTileTexture(const MultiResImage& image, int32_t level, const TileTexels& tile) {
  if (!tile.texels || tile.rows < 1 || tile.width < 1 || tile.height < 1 || tile.width > image.tileWidth ||
      tile.height > image.tileHeight)
    return nullptr;
  auto texture = std::make_unique<TextureRecord>();
  const MultiResImage::Level& size = image.levels[size_t(level)];
  const bool wholeLevel = image.levels.size() > 1 && size.rows == 1 && size.columns == 1;
  texture->kind = image.hasRuns() ? TextureKind::TwoColourImageTile
                  : wholeLevel    ? TextureKind::SingleImageTile
                                  : TextureKind::ImageTile;
  texture->filterMode = image.filterMode;
  texture->load({.width = tile.width,
                 .height = tile.height,
                 .storageWidth = int32_t(std::bit_ceil(uint32_t(tile.width))),
                 .storageHeight = int32_t(std::bit_ceil(uint32_t(tile.height))),
                 .alpha = image.alpha,
                 .format = image.texelFormat,
                 .makeLevels = image.tileLevels != TileLevels::None});
  if (!image.palette.empty()) texture->alphaMode = image.paletteAlpha;
  return loadImageTileTexture(*texture, image, tile) ? std::move(texture) : nullptr;
}

int32_t copyImageColours(const MultiResImage& image, uint32_t* out) {
  if (const CIFormat* const colours = findCIFormat(image.format)) {
    if (out) std::copy(colours->colors.begin(), colours->colors.end(), out);
    return int32_t(colours->colors.size());
  }
  if (image.texelFormat != grey) return 0;
  for (uint32_t i = 0; out && i < 256; ++i) out[i] = 0xFF000000 + i * 0x010101;
  return 256;
}
