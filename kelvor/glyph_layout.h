// Lays characters on the raster: masks of those that come again, and others with their loops.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "kelvor/glyph_places.h"
#include "kelvor/items.h"

namespace kelvor {

class GlyphLayout {
 public:
  // Finds the characters that show, and the pixels that they touch; false when there are none. All are used until the
  // next call.
  bool place(const GlyphRun& run, const Projection& projection, const ClipRect& clip, bool withMasks);
  const ClipRect& area() const { return area_; }
  // Calls masks(some that follow each other) and glyph(GlyphItem, its loops as the shape gives them) in their order.
  // `hasDepths`: a line has left its own.
  template <class Masks, class Glyph>
  void forEach(bool hasDepths, Masks masks, Glyph glyph) {
    size_t given = 0;
    const auto give = [&](size_t end) {
      if (given < end) masks(std::span<const Mask>(masks_).subspan(given, end - given));
      given = end;
    };
    for (const Bare& bare : bare_) {
      give(bare.before);
      const PlacedGlyph& g = glyphs_[bare.glyph];
      const auto& loops = g.shape->loops(g.pixels);
      glyph(item(g, bare.box, *loops, hasDepths), loops);
    }
    give(masks_.size());
  }

 private:
  struct Bare {
    size_t glyph, before;  // without a mask: comes after so many of them
    ClipRect box;
  };
  GlyphItem item(const PlacedGlyph& g, const ClipRect& box, const GlyphShape::Loops& loops, bool hasDepths);

  GlyphPlaces places_;
  std::vector<PlacedGlyph> glyphs_;
  std::vector<Mask> masks_;  // of those that show
  std::vector<Bare> bare_;
  ClipRect area_;
};

}  // namespace kelvor
