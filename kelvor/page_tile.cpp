#include "kelvor/page_tile.h"

#include <algorithm>
#include <limits>
#include <new>

#include "resources/tone.h"

namespace kelvor {
namespace {

constexpr int64_t mostPixels = std::numeric_limits<int32_t>::max();  // that the raster can number

// Moves the planes to where the raster would begin.
void moveToRaster(RasterTarget& t) {
  const auto move = [&t](auto*& plane, ptrdiff_t channels) {
    if (plane) plane -= t.first() * channels;
  };
  move(t.depth, 1), move(t.stencil, 1), move(t.word, 1), move(t.colour, 3), move(t.alpha, 1);
}

}  // namespace

void TilePlanes::layOut(const Rect& part, int32_t width, int32_t pageWidth, int32_t pageHeight) {
  // Floats get coarse far from where the raster begins, so on a large page it begins anew now and then.
  constexpr int32_t block = 16384;
  x_ = part.x / block * block, y_ = part.y / block * block;
  if (int64_t(part.y - y_ + part.h) * width > mostPixels) x_ = part.x, y_ = part.y;
  page_ = {0, 0, pageWidth - x_, int(std::min<int64_t>(pageHeight - y_, mostPixels / width))};
}

RasterTarget TilePlanes::place(const RasterTarget& tile, const PageTile& on) {
  // As much of the page as is painted, or lies on the tile.
  const Rect own{on.x, on.y, tile.width, tile.height}, page{0, 0, on.pageWidth, on.pageHeight};
  const Rect inside = intersection(own, page), &around = on.painted;
  const int32_t left = std::min(inside.x, around.x), top = std::min(inside.y, around.y);
  const int32_t width = std::max(inside.x + inside.w, around.x + around.w) - left;
  const int32_t height = std::max(inside.y + inside.h, around.y + around.h) - top;
  layOut({left, top, width, height}, width, on.pageWidth, on.pageHeight);
  tile_ = tile, tile_.left = own.x - x_, tile_.top = own.y - y_;
  larger_ = {};
  moveToRaster(tile_);
  if (Rect{left, top, width, height} == own) return tile_;
  const size_t pixels = size_t(width) * size_t(height);
  RasterTarget t{.width = width, .height = height, .left = left - x_, .top = top - y_};
  try {
    const auto make = [](auto& values, size_t count, auto value) { return values.assign(count, value), values.data(); };
    t.depth = make(depth_, pixels, emptyDepth);
    if (tile.stencil) t.stencil = make(stencil_, pixels, uint8_t(0));
    if (tile.word) t.word = make(word_, pixels, 0u);
    if (tile.colour) t.colour = make(colour_, 3 * pixels, 0.0f);
    if (tile.alpha) t.alpha = make(alpha_, pixels, 0.0f);
  } catch (const std::bad_alloc&) { return tile_; }  // then lines along its border see no faces beyond
  moveToRaster(t);
  larger_ = t;
  forEachRow([](const auto* of, auto* to, ptrdiff_t count) { std::copy_n(of, count, to); });
  return larger_;
}

template <class F>
void TilePlanes::forEachRow(F f) const {
  const ClipRect shared = intersection(areaOf(tile_), areaOf(larger_));
  const auto plane = [&](auto* of, auto* larger, ptrdiff_t channels) {
    for (int y = shared.top; of && larger && y < shared.bottom; ++y) {
      const auto in = [&](const RasterTarget& t) { return (ptrdiff_t(y) * t.width + shared.left) * channels; };
      f(of + in(tile_), larger + in(larger_), (shared.right - shared.left) * channels);
    }
  };
  plane(tile_.depth, larger_.depth, 1), plane(tile_.stencil, larger_.stencil, 1);
  plane(tile_.word, larger_.word, 1), plane(tile_.colour, larger_.colour, 3), plane(tile_.alpha, larger_.alpha, 1);
}

void TilePlanes::copyToTile() const {
  forEachRow([](auto* of, const auto* from, ptrdiff_t count) { std::copy_n(from, count, of); });
}

}  // namespace kelvor
