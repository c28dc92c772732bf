#include "kelvor/page_raster.h"

#include <algorithm>
#include <limits>

namespace kelvor {

void PageRaster::layOut(const Rect& part, int32_t width, int32_t pageWidth, int32_t pageHeight) {
  constexpr int64_t mostPixels = std::numeric_limits<int32_t>::max();  // that the raster can number
  // Floats get coarse far from where the raster begins, so on a large page it begins anew now and then.
  constexpr int32_t block = 16384;
  x_ = part.x / block * block, y_ = part.y / block * block;
  if (int64_t(part.y - y_ + part.h) * width > mostPixels) x_ = part.x, y_ = part.y;
  page_ = {0, 0, pageWidth - x_, int(std::min<int64_t>(pageHeight - y_, mostPixels / width))};
}

}  // namespace kelvor
