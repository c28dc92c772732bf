#include "kelvor/glyph_layout.h"

#include <algorithm>

#include "kelvor/glyph_masks.h"

namespace kelvor {

bool GlyphLayout::place(const GlyphRun& run, const Projection& projection, const ClipRect& clip, bool withMasks) {
  GlyphMasks& known = GlyphMasks::ofProcess();
  places_.begin(projection, run);
  glyphs_.clear(), masks_.clear(), bare_.clear();
  for (size_t i = 0; i < run.places.size(); ++i) {
    PlacedGlyph& g = glyphs_.emplace_back();
    if (places_.find(i, g))
      known.expect(g);
    else
      glyphs_.pop_back();
  }
  area_ = {clip.right, clip.bottom, clip.left, clip.top};
  for (const PlacedGlyph& g : glyphs_) {
    const GlyphMasks::Entry* mask = withMasks ? known.find(g) : nullptr;
    const ClipRect box = mask ? mask->box() : g.place().box(*g.shape);
    const ClipRect on{g.column + box.left, g.row + box.top, g.column + box.right, g.row + box.bottom};
    if (on.left == on.right || on.left >= clip.right || on.right <= clip.left || on.top >= clip.bottom ||
        on.bottom <= clip.top)
      continue;
    area_ = around(area_, on);
    if (!mask && withMasks) mask = known.make(g, box);
    if (mask) {
      const float z = g.z + g.dzdx * float(box.left) + g.dzdy * float(box.top);
      masks_.push_back({known.rows(*mask), on.left, on.top, mask->width, mask->height, z, g.dzdx, g.dzdy});
    } else {
      bare_.push_back({size_t(&g - glyphs_.data()), masks_.size(), box});
    }
  }
  area_ = {std::max(area_.left, clip.left), std::max(area_.top, clip.top), std::min(area_.right, clip.right),
           std::min(area_.bottom, clip.bottom)};
  return !masks_.empty() || !bare_.empty();
}

GlyphItem GlyphLayout::item(const PlacedGlyph& g, const ClipRect& box, const GlyphShape::Loops& loops, bool hasDepths) {
  const bool small = std::max(box.right - box.left, box.bottom - box.top) <= GlyphMasks::largest;
  const float z = g.z + g.dzdx * float(box.left) + g.dzdy * float(box.top);
  LineMiddle middle = g.shape->middle;
  if (!middle.ends.empty()) middle = places_.onRaster(middle, hasDepths ? &g : nullptr);
  return {{*g.shape, loops}, g.place(), box, g.column, g.row, z, g.dzdx, g.dzdy, small, middle};
}

}  // namespace kelvor
