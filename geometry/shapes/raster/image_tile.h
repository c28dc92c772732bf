// A tile of an image of many levels; or the whole image, whose tiles are asked for when it is drawn.
#pragma once

#include <cstdint>

#include "base/handles.h"
#include "base/vec.h"
#include "displaylist/geom.h"
#include "resources/image.h"

struct TextureRecord;

struct ImageTile : RDGeom {
  Vec3f corners[4];                  // of a mosaic's cell
  TextureRecord* texture = nullptr;  // null for the whole image
  MultiResImage* image = nullptr;    // may be gone: see findImage
  uint32_t imageSerial = 0;
  TileId tile;
  Vec2d size;    // in texels; the last ones of a level may lie beyond the image in part
  Vec3d origin;  // what the corners are relative to
  Cache* cache = nullptr;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override;
  void releaseStorage(GenericPool& pool) override;

 private:
  Vec2f content() const;
  void drawDivided(RDDrawContext& context, int32_t finest) const;
};
