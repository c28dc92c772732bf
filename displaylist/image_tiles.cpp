/*
 * Keeps the elements that a host made for image tiles in one list, the last used first, and finds
 * them again by image and tile. A missing tile is requested through the host's callback and kept
 * if it proves usable. Each node is stamped with the paint that used it, and trimming at the end
 * of a paint deletes from the back and starts the next number.
 */
#include "displaylist/image_tiles.h"

#include <algorithm>
#include <list>

#include "displaylist/builder.h"
#include "displaylist/cache.h"
#include "platform/floats.h"
#include "rendara/images.h"

namespace {

constexpr size_t leastKept = 32;

struct ImageTileNode {
  const MultiResImage* image;
  TileId tile;
  ElementRecord* element;
  uint32_t paint = 0;  // that used it last
};

struct TileList {
  std::list<ImageTileNode> nodes;  // the last used first
  uint32_t paint = 1;
  size_t used = 0;  // by this paint
  const MultiResImage* current = nullptr;
  RDImageTileCallback callback = nullptr;
};

TileList& tileList() {
  static auto& list = *new TileList;  // outlives every static object that owns a cache
  return list;
}

template <class F>
void forget(F gone) {
  TileList& list = tileList();
  std::erase_if(list.nodes, [&](const ImageTileNode& node) {
    if (!gone(node)) return false;
    // Takes off 1 for a node stamped by this paint and 0 for others, so `used` stays the count of
    // such nodes.
    list.used -= node.paint == list.paint;
    return true;
  });
}

// Works on nodes already taken off the shared list, so a `forgetImageTile` made meanwhile cannot
// upset the loop.
void deleteTiles(std::list<ImageTileNode> nodes) {
  for (const ImageTileNode& node : nodes) deleteElement(node.element);
}

}  // namespace

ElementRecord* findImageTile(const MultiResImage& image, const TileId& tile) {
  TileList& list = tileList();
  // Tiles are asked for in the same order each time: the next one is the last.
  const auto found = std::find_if(list.nodes.rbegin(), list.nodes.rend(),
                                  [&](const ImageTileNode& node) { return node.image == &image && node.tile == tile; });
  if (found == list.nodes.rend()) return nullptr;
  const auto node = std::prev(found.base());
  // Drawing A, B, C leaves C, B, A. The next paint finds A at the back and moves it to the front,
  // which puts B last for the next search.
  list.nodes.splice(list.nodes.begin(), list.nodes, node);
  // Counts a tile once per paint, so it has to come before the stamp.
  list.used += node->paint != list.paint;
  node->paint = list.paint;
  return node->element;
}

ElementRecord* requestImageTile(const MultiResImage& image, const TileId& tile, RDView* view, Cache& cache) {
  if (ElementRecord* const known = findImageTile(image, tile)) return known;
  TileList& list = tileList();
  if (!list.callback) return nullptr;
  // Read before the call, since the host may delete the image and it could not be read afterwards.
  const uint32_t serial = image.serial;
  auto* const handle = const_cast<MultiResImage*>(&image);
  ElementRecord* const element = callHost(list.callback, view, &cache, handle, tile.level, tile.row, tile.column);
  Cache* const home = cacheOfElement(element);
  if (!home || element->isOpen() || !element->geometry || !findImage(handle, serial)) return nullptr;
  home->hasImageTiles = true;
  list.nodes.push_front({handle, tile, element, list.paint});
  ++list.used;
  return element;
}

void setCurrentImage(const MultiResImage* image) { tileList().current = image; }
int32_t copyCurrentColorTable(uint32_t* out) {
  const MultiResImage* const image = findImage(tileList().current);
  return image ? copyImageColours(*image, out) : 0;
}
int32_t currentColorTableSize() { return copyCurrentColorTable(nullptr); }

void trimImageTileCache() {
  TileList& list = tileList();
  // Of 50 tiles, 40 used keep 40 and cut 10; 10 used keep 32 and cut 18. Used ones were moved to
  // the front, so the cut at the back spares them.
  const size_t kept = std::max(leastKept, list.used);
  std::list<ImageTileNode> cut;
  if (list.nodes.size() > kept) {
    const auto first = std::prev(list.nodes.end(), ptrdiff_t(list.nodes.size() - kept));
    cut.splice(cut.begin(), list.nodes, first, list.nodes.end());
  }
  ++list.paint;
  list.used = 0;
  list.current = nullptr;
  deleteTiles(std::move(cut));
}

void forgetImageTile(const ElementRecord* element) {
  forget([=](const ImageTileNode& node) { return node.element == element; });
}
void forgetImageTiles(const Cache& cache) {
  // Reads the cache from each node's element, so it must run while the elements still exist.
  forget([&](const ImageTileNode& node) { return node.element->cache == &cache; });
}

void rd_deleteMultiResImage(RDMultiResImage* handle) {
  if (!findImage(handle)) return;
  std::list<ImageTileNode> own;
  // The nodes go before the image does: they are matched by its address, which a later image may
  // get again.
  forget([&](const ImageTileNode& node) {
    if (node.image == handle) own.push_back(node);
    return node.image == handle;
  });
  deleteImage(handle);
  deleteTiles(std::move(own));
}

RDImageTileCallback rd_defineImageTileCB(RDImageTileCallback callback) { return tileList().callback = callback; }
