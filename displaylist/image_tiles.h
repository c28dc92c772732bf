// The tiles of images that were drawn last. They are kept, so that a repaint need not ask the host again.
#pragma once

#include <cstdint>

#include "base/handles.h"
#include "resources/image.h"

// The element of a tile, or null while there is none. `find` counts it as used by the current paint; `request` asks the
// host for one that is missing, who may change anything meanwhile.
ElementRecord* findImageTile(const MultiResImage& image, const TileId& tile);
ElementRecord* requestImageTile(const MultiResImage& image, const TileId& tile, RDView* view, Cache& cache);

// The image that is being drawn, whose colours a host may ask for; null outside a paint.
void setCurrentImage(const MultiResImage* image);
// 0xAARRGGBB, at most 256; both give the number of colours.
int32_t copyCurrentColorTable(uint32_t* out);
int32_t currentColorTableSize();

// At the end of a paint: keeps what it used, and 32 tiles at least.
void trimImageTileCache();

// For caches whose elements go: the tiles among them are asked for again.
void forgetImageTile(const ElementRecord* element);
void forgetImageTiles(const Cache& cache);
