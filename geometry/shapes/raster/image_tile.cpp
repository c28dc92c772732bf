#include "geometry/shapes/raster/image_tile.h"

#include <algorithm>
#include <cmath>

#include "displaylist/builder.h"
#include "displaylist/display_list.h"
#include "draw/draw_context.h"
#include "geometry/shapes/raster/textured_quad.h"
#include "geometry/shapes/raster/tile_selection.h"
#include "paint/placement.h"
#include "rendara/images.h"
#include "resources/symbology.h"
#include "resources/texture.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

constexpr int32_t mostHalvings = 6;  // of the sides of a tile beside finer ones

// Where a side of a tile is divided, from 0 to 1 along the tile and along the image.
struct Division {
  size_t count;  // of the parts
  double first, step, end, size;

  Division(int32_t place, int32_t tileSize, double texels, int32_t level, int32_t finest, uint32_t imageSize)
      : first(double(place) * tileSize * std::ldexp(1.0, level)),
        step(std::ldexp(tileSize, std::max(finest, level - mostHalvings))),
        end(first + texels * std::ldexp(1.0, level)),
        size(imageSize) {
    count = size_t(std::ceil((end - first) / step));
  }
  double texel(size_t i) const { return std::min(first + double(i) * step, end); }
  double inImage(size_t i) const { return texel(i) / size; }
  float inTile(size_t i) const { return float((texel(i) - first) / (end - first)); }
};

// How many texels of a tile lie in the image, which need not end with one of a coarse level.
double texelsInImage(int32_t place, int32_t tileSize, int32_t texels, int32_t level, uint32_t imageSize) {
  return std::min(double(texels), std::ldexp(imageSize, -level) - double(place) * tileSize);
}

bool isParallelogram(const Vec3d (&c)[4]) {
  return length(c[0] - c[1] - c[2] + c[3]) <= 1e-9 * (length(c[1] - c[0]) + length(c[2] - c[0]));
}

ImageTile& addTile(OpenElementState& builder, MultiResImage& image, const TileCorners& corners) {
  builder.setOriginOnce(image.corners[0]);
  ImageTile& tile = *builder.add<ImageTile>();
  builder.toLocal(corners.size(), corners.data(), tile.corners);
  builder.head->growRange(corners.size(), tile.corners);
  tile.image = &image;
  tile.imageSerial = image.serial;
  tile.origin = builder.origin;
  tile.cache = builder.cache;
  return tile;
}

// The number of tiles, -1 in a capture for a plot: that is not known yet.
int32_t collectVisibleTiles(RDView& view, MultiResImage& image, ClipSetEntry& clipSet, int32_t capacity,
                            int32_t* tiles) {
  RDDrawContext& context = view.drawContext;
  prepareElement(context, &clipSet, nullptr);
  Placement placement = context.placement;
  if (image.is2d) placement.translation += placement.rotationD * Vec3d{0, 0, clipSet.depthOffset};
  int32_t count = 0, finest = int32_t(image.levels.size()) - 1;
  selectTiles(view.renderState, placement, image, [&](const TileId& tile) {
    if (tiles && int64_t(count) * 3 + 2 < capacity) {
      const int32_t triple[] = {tile.level, tile.row, tile.column};
      std::copy_n(triple, 3, tiles + size_t(count) * 3);
    }
    finest = std::min(finest, tile.level);
    ++count;
  });
  image.setTileValue(&view.renderState, finest);
  return count && view.asked & paint::CaptureForOutput ? -1 : count;
}

}  // namespace

void ImageTile::draw(RDDrawContext& context) {
  if (!texture || context.symbology->flags & symb::FillInvisible || !drawsRasterNow(context, *texture)) return;
  if (MultiResImage* const whole = findImage(image, imageSerial)) {
    const int32_t finest = whole->findTileValue(context.renderState);
    if (finest >= 0 && finest < tile.level) return drawDivided(context, finest);
    whole->setTileValue(context.renderState, tile.level);
  }
  const Placement& placement = context.placement;
  QuadCorners seen;
  std::transform(corners, corners + 4, seen.begin(), [&](const Vec3f& p) { return placement.toView(p); });
  drawTexturedQuad(context, seen, *texture, content());
}

Vec2f ImageTile::content() const {
  return {float(size.x / texture->storageWidth), float(size.y / texture->storageHeight)};
}

GeomCode ImageTile::classify(GeomByType& out) {
  out.imageTile = this;
  std::copy_n(corners, 4, out.corners);
  out.texture = texture;
  out.image = findImage(image, imageSerial);
  return GeomCode::ImageTile;
}

// Has a corner wherever a finer tile beside it may have one, and the same: no pixel between them is left out or painted
// twice.
void ImageTile::drawDivided(RDDrawContext& context, int32_t finest) const {
  const MultiResImage::Level& whole = image->levels.front();
  const Division across(tile.column, image->tileWidth, size.x, tile.level, finest, whole.width);
  const Division down(tile.row, image->tileHeight, size.y, tile.level, finest, whole.height);
  const size_t columns = across.count, rows = down.count;
  const Vec2f end = content();
  const DrawMemory memory(context.drawMemory);
  const bool flat = isParallelogram(image->corners);
  const size_t most = flat ? 2 * (columns + rows) + 1 : (columns + 1) * (rows + 1);
  auto* const points = memory->array<Vec3f>(most);
  auto* const texCoords = memory->array<Vec2f>(most);
  auto* const indices = memory->array<uint16_t>(flat ? 6 * (columns + rows) : 6 * columns * rows);
  size_t count = 0, indexCount = 0;
  const auto add = [&](size_t row, size_t column) {
    const Vec3f local = to<float>(image->at(across.inImage(column), down.inImage(row)) - origin);
    points[count] = context.placement.toView(local);
    texCoords[count++] = {across.inTile(column) * end.x, down.inTile(row) * end.y};
  };
  const auto triangle = [&](size_t a, size_t b, size_t c) {
    for (const size_t i : {a, b, c}) indices[indexCount++] = uint16_t(i);
  };

  if (flat) {  // corners on the sides are enough
    for (size_t i = 0; i < columns; ++i) add(0, i);
    for (size_t i = 0; i < rows; ++i) add(i, columns);
    for (size_t i = columns; i > 0; --i) add(rows, i);
    for (size_t i = rows; i > 0; --i) add(i, 0);
    points[count] = (points[0] + points[columns + rows]) * 0.5f;
    texCoords[count] = end * 0.5f;
    for (size_t i = 0; i < count; ++i) triangle(count, i, (i + 1) % count);
    ++count;
  } else {
    for (size_t row = 0; row <= rows; ++row)
      for (size_t column = 0; column <= columns; ++column) add(row, column);
    for (size_t row = 0; row < rows; ++row)
      for (size_t column = 0; column < columns; ++column) {
        const size_t first = row * (columns + 1) + column, below = first + columns + 1;
        triangle(first, first + 1, below);
        triangle(first + 1, below + 1, below);
      }
  }
  drawTexturedFaces(context, *texture, count, points, texCoords, indexCount, indices);
}

void ImageTile::releaseStorage(GenericPool& pool) {
  if (texture) cache->dropTexture(texture);
  pool.free(this);
}

void rd_addImageTile(RDElement* element, RDMultiResImage* handle, int32_t level, int32_t row, int32_t column,
                     int32_t rows, int32_t rowBytes, int32_t width, int32_t height, const uint8_t* texels) {
  OpenElementState* const builder = builderOf(element);
  MultiResImage* const image = findImage(handle);
  const TileId id{level, row, column};
  if (addTo(builder) != AddTo::Element || builder->hasPlacement || !image || !image->hasTile(id)) return;
  if (element->is2d() != image->is2d || (image->is2d && builder->depth != 0)) return;
  auto texture = newImageTileTexture(*image, level, {rows, rowBytes, width, height, texels});
  if (!texture) return;
  const MultiResImage::Level& whole = image->levels.front();
  const Vec2d size{texelsInImage(column, image->tileWidth, width, level, whole.width),
                   texelsInImage(row, image->tileHeight, height, level, whole.height)};
  ImageTile& tile = addTile(*builder, *image, computeTileRect(*image, id, size));
  tile.texture = builder->cache->keepTexture(std::move(texture));
  tile.tile = id;
  tile.size = size;
}

int32_t rd_getVisibleTiles(RDView* view, RDMultiResImage* handle, const uint32_t* clipIds, int32_t capacity,
                           int32_t* tiles) {
  MultiResImage* const image = findImage(handle);
  if (!isLive(view) || !image) return 0;
  DisplayList& list = *view->currentList;
  ClipSetEntry* const clipSet = clipIds && *clipIds ? list.clips.findSet(clipIds) : list.pen(*view).clipSet;
  return clipSet ? collectVisibleTiles(*view, *image, *clipSet, capacity, tiles) : 0;
}

int32_t rdi_getVisibleTiles(RDView* handle, RDMultiResImage* imageHandle, int32_t capacity, int32_t* tiles) {
  RDView* const view = target(handle);
  MultiResImage* const image = findImage(imageHandle);
  if (!view || !image) return 0;
  const int32_t count = collectVisibleTiles(*view, *image, *view->currentList->pen(*view).clipSet, capacity, tiles);
  if (count >= 0) return count;
  ElementRecord* const element =
      image->is2d ? openImmediateElement2d(*view, image->corners[0].z) : openImmediateElement3d(*view);
  TileCorners whole;
  std::copy_n(image->corners, 4, whole.begin());
  addTile(*element->builder, *image, whole);
  element->flags |= ElementFlag::HasImage;
  return count;
}
