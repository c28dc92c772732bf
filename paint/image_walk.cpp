// Images of many levels in the walk: what the host gives of them is drawn tile by tile.
#include <algorithm>
#include <span>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "displaylist/image_tiles.h"
#include "draw/projection.h"
#include "paint/export.h"
#include "paint/hosts_turn.h"
#include "paint/walk.h"
#include "rendara/images.h"

namespace {

// The image whose tiles take the place of a geometry, or null.
MultiResImage* wholeImage(RDGeom& geometry) {
  GeomByType kind;
  return geometry.classify(kind) == GeomCode::ImageTile && !kind.texture ? kind.image : nullptr;
}

std::span<const TileId> visibleTiles(RDView& view, const DisplayEntry& entry, MultiResImage& image,
                                     VertexArena& memory) {
  const Restore clips(view.currentList->pen(view).clipSet, entry.clipSet);
  TileId* tiles = nullptr;
  int32_t room = 0;
  for (int32_t count = 100;;) {
    if (count <= room) return {tiles, size_t(std::max(count, 0))};
    room = count;
    tiles = memory.array<TileId>(size_t(room));
    count = rdi_getVisibleTiles(&view, &image, 3 * room, &tiles->level);
  }
}

}  // namespace

bool askForTiles(RDView& view, DisplayEntry& entry, DisplayEntry*& place) {
  DisplayList& list = *view.currentList;
  place = &entry;
  RDRenderState& state = view.renderState;
  const Rect sides = state.sidePlaneRect;
  const bool exports = view.asked & paint::Export;
  const AtExit back([&] {
    if (exports) state.setSidePlanes(sides);
  });
  // Frames of exported pictures reach a pixel of theirs beyond the page, and show no tile after one that is missing.
  if (exports) {
    const int32_t around = 2 + toPixel(1 / std::clamp(state.plotScale, 0.01, 1.0));
    state.setSidePlanes({sides.x - around, sides.y - around, sides.w + 2 * around, sides.h + 2 * around});
  }
  const PictureScale scale(view);
  for (RDGeom* geometry = entry.record->geometry; geometry; geometry = geometry->next) {
    MultiResImage* const image = wholeImage(*geometry);
    if (!image) continue;
    const DrawMemory memory(view.drawContext.drawMemory);
    for (const TileId& tile : visibleTiles(view, entry, *image, *memory)) {
      const HostsTurn turn(view);
      const bool known = requestImageTile(*image, tile, &view, list.tiles());
      view.drawContext.keptSurfaces.reset();  // the host may have changed them
      if (place != &entry || entry.isDead()) return false;
      if (!known) break;
    }
  }
  return true;
}

void drawImageTiles(RDView& view, DisplayEntry& entry, MultiResImage& image) {
  const DrawMemory memory(view.drawContext.drawMemory);
  setCurrentImage(&image);
  for (const TileId& id : visibleTiles(view, entry, image, *memory)) {
    ElementRecord* const tile = findImageTile(image, id);
    if (!tile) return;
    const double z = tile->is2d() ? originOf(entry).z : tile->origin.z;
    if (!enterElement(view, *tile, z, *entry.clipSet, &entry, nullptr)) continue;
    const WholeSides sides(view);
    tile->geometry->draw(view.drawContext);
  }
}

void drawWithImages(RDView& view, DisplayEntry& entry, const Part& part) {
  ElementRecord& record = *entry.record;
  for (RDGeom* geometry = part.firstOf(record); geometry != part.end; geometry = geometry->next) {
    if (!belongsTo(part, view.drawContext, *geometry)) continue;
    if (MultiResImage* const image = wholeImage(*geometry)) {
      drawImageTiles(view, entry, *image);
      if (geometry->next) enterElement(view, entry);
    } else {
      const WholeSides sides(view);
      geometry->draw(view.drawContext);
    }
  }
}
