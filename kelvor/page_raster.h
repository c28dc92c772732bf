// A part of a page has a raster of its own, which shows what the page would.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

class PageRaster {
 public:
  // Chooses where the raster begins for a part of a page. The planes that are painted have rows of so many pixels.
  void layOut(const Rect& part, int32_t width, int32_t pageWidth, int32_t pageHeight);
  bool isOpen() const { return page_.right > 0; }
  // The page on the raster.
  const ClipRect& page() const { return page_; }
  // Where the raster begins on the page, else 0.
  int32_t x() const { return x_; }
  int32_t y() const { return y_; }

 protected:
  void close() { x_ = y_ = 0, page_ = {}; }

 private:
  int32_t x_ = 0, y_ = 0;
  ClipRect page_;
};

}  // namespace kelvor
