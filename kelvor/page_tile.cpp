#include "kelvor/page_tile.h"

#include <algorithm>
#include <new>

#include "base/area_list.h"
#include "resources/tone.h"

namespace kelvor {
namespace {

// Moves the planes to where the raster would begin.
void moveToRaster(RasterTarget& t) {
  const auto move = [&t](auto*& plane, ptrdiff_t channels) {
    if (plane) plane -= t.first() * channels;
  };
  move(t.depth, 1), move(t.stencil, 1), move(t.word, 1), move(t.colour, 3), move(t.alpha, 1);
}

}  // namespace

RasterTarget TilePlanes::place(const RasterTarget& tile, const PageTile& on) {
  const Rect whole{on.tile.x, on.tile.y, tile.width, tile.height}, page{0, 0, on.pageWidth, on.pageHeight};
  const Rect needed = around(intersection(on.tile, page), on.painted);
  own_ = needed == whole ? RasterTarget() : make(tile, needed);
  const Rect& part = hasOwn() ? needed : whole;
  layOut(part, part.w, on.pageWidth, on.pageHeight);
  const auto place = [this](RasterTarget& t, const Rect& area) {
    t.left = area.x - x(), t.top = area.y - y();
    moveToRaster(t);
  };
  tile_ = tile;
  place(tile_, whole);
  if (!hasOwn()) return tile_;
  place(own_, part);
  forEachRow([](const auto* of, auto* to, ptrdiff_t count) { std::copy_n(of, count, to); });
  return own_;
}

RasterTarget TilePlanes::make(const RasterTarget& tile, const Rect& part) {
  const size_t pixels = size_t(part.w) * size_t(part.h);
  RasterTarget t{.width = part.w, .height = part.h};
  try {
    const auto make = [](auto& values, size_t count, auto value) { return values.assign(count, value), values.data(); };
    t.depth = make(depth_, pixels, emptyDepth);
    if (tile.stencil) t.stencil = make(stencil_, pixels, uint8_t(0));
    if (tile.word) t.word = make(word_, pixels, 0u);
    if (tile.colour) t.colour = make(colour_, 3 * pixels, 0.0f);
    if (tile.alpha) t.alpha = make(alpha_, pixels, 0.0f);
  } catch (const std::bad_alloc&) { return {}; }  // then lines along its border see no faces beyond
  return t;
}

template <class F>
void TilePlanes::forEachRow(F f) const {
  const ClipRect shared = intersection(areaOf(tile_), areaOf(own_));
  const auto plane = [&](auto* of, auto* own, ptrdiff_t channels) {
    for (int y = shared.top; of && own && y < shared.bottom; ++y) {
      const auto in = [&](const RasterTarget& t) { return (ptrdiff_t(y) * t.width + shared.left) * channels; };
      f(of + in(tile_), own + in(own_), (shared.right - shared.left) * channels);
    }
  };
  plane(tile_.depth, own_.depth, 1), plane(tile_.stencil, own_.stencil, 1);
  plane(tile_.word, own_.word, 1), plane(tile_.colour, own_.colour, 3), plane(tile_.alpha, own_.alpha, 1);
}

void TilePlanes::copyToTile() const {
  forEachRow([](auto* of, const auto* from, ptrdiff_t count) { std::copy_n(from, count, of); });
}

}  // namespace kelvor
