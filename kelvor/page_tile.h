// A tile of a page is painted as a part of it, on the raster of the whole page, so that it shows what the page would.
// Lines ask the faces around them, which may lie in the next tile: then more is painted, into planes of its own. These
// are no larger than that, so that small tiles in the buffers of a large page take little.
#pragma once

#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

struct PageTile {
  Rect tile;  // on a page of this size; the buffers may be larger
  int32_t pageWidth = 0, pageHeight = 0;
  Rect painted;  // what of the page is painted
};

class TilePlanes {
 public:
  // Places the planes of a tile on the raster, or own ones when they do not show just what is needed.
  RasterTarget place(const RasterTarget& tile, const PageTile& on);
  // Chooses where the raster begins for a part of a page. The planes that are painted have rows of so many pixels.
  void layOut(const Rect& part, int32_t width, int32_t pageWidth, int32_t pageHeight);
  // The target is no tile any more.
  void leave() { x_ = y_ = 0, page_ = {}, own_ = {}; }
  bool isOpen() const { return page_.right > 0; }
  // The page on the raster.
  const ClipRect& page() const { return page_; }
  // Where the raster begins on the page, else 0.
  int32_t x() const { return x_; }
  int32_t y() const { return y_; }

  bool hasOwn() const { return own_.depth != nullptr; }
  // The tile gets what was painted on it.
  void copyToTile() const;

 private:
  // Own planes of the kinds that the tile has; none without the memory for them.
  RasterTarget make(const RasterTarget& tile, const Rect& part);
  // Calls f(of the tile, of the own planes, values in a row) for each row of each plane.
  template <class F>
  void forEachRow(F f) const;

  int32_t x_ = 0, y_ = 0;
  ClipRect page_;
  RasterTarget tile_, own_;
  std::vector<float> depth_, colour_, alpha_;
  std::vector<uint8_t> stencil_;
  std::vector<uint32_t> word_;
};

}  // namespace kelvor
