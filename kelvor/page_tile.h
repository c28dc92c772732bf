// A tile of a page is painted as a part of it, on the raster of the whole page, so that it shows what the page would.
// Lines ask the faces around them, which may lie in the next tile: then more is painted, into planes of its own. These
// are no larger than that, so that small tiles in the buffers of a large page take little.
#pragma once

#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "kelvor/page_raster.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

struct PageTile {
  Rect tile;  // on a page of this size; the buffers may be larger
  int32_t pageWidth = 0, pageHeight = 0;
  Rect painted;  // what of the page is painted
};

class TilePlanes : public PageRaster {
 public:
  // Places the planes of a tile on the raster, or own ones when they do not show just what is needed.
  RasterTarget place(const RasterTarget& tile, const PageTile& on);
  // The target is no tile any more.
  void leave() { close(), own_ = {}; }

  bool hasOwn() const { return own_.depth != nullptr; }
  // The tile gets what was painted on it.
  void copyToTile() const;

 private:
  // Own planes of the kinds that the tile has; none without the memory for them.
  RasterTarget make(const RasterTarget& tile, const Rect& part);
  // Calls f(of the tile, of the own planes, values in a row) for each row of each plane.
  template <class F>
  void forEachRow(F f) const;

  RasterTarget tile_, own_;
  std::vector<float> depth_, colour_, alpha_;
  std::vector<uint8_t> stencil_;
  std::vector<uint32_t> word_;
};

}  // namespace kelvor
