// How much small characters cover of their pixels, kept for those that come again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "kelvor/glyph_places.h"
#include "kelvor/raster/glyph_area.h"
#include "kelvor/raster/mask.h"
#include "platform/zeroed_array.h"

namespace kelvor {

// Loops of a glyph, which a draw can take along.
struct GlyphLoops {
  std::span<const Vec2f> points;
  std::span<const uint32_t> ends;
  bool outline = false;

  GlyphLoops() = default;
  GlyphLoops(const GlyphShape& shape, const GlyphShape::Loops& loops)
      : points(loops.points), ends(loops.ends), outline(shape.outline) {}
  // Adds what they enclose, counted from a pixel on; `inside`: all of it lies in the area.
  void addTo(GlyphArea& area, const GlyphPlace& place, int left, int top, bool inside) const;
};

class GlyphMasks {
 public:
  static constexpr int largest = 64;  // pixels, of both sides

  // How much a glyph covers of each pixel of its box: a byte each, in rows as those of a Mask.
  struct Entry {
    GlyphKey key;
    uint32_t frame = 0;  // in which it was used last; 0: free
    uint32_t rows = 0;   // where they begin
    int16_t left = 0, top = 0;
    uint8_t width = 0, height = 0;

    ClipRect box() const { return {left, top, left + width, top + height}; }
  };

  // Those of the process, which all back ends share.
  static GlyphMasks& ofProcess();

  // A glyph will be asked for.
  void expect(const PlacedGlyph& g) const {
    if (!entries_.empty()) __builtin_prefetch(&entries_[g.key.hash() & (entries_.size() - 1)]);
  }
  // The mask of a glyph; it stays until the next frame begins. Null when it has none.
  const Entry* find(const PlacedGlyph& glyph);
  // Makes it, unless the glyph is asked for the first time or too large, or there is no room left: then it is painted
  // without a mask, with the same values.
  const Entry* make(const PlacedGlyph& glyph, const ClipRect& box);
  const uint8_t* rows(const Entry& e) const { return rows_.get() + e.rows; }
  // When there is no room, and most masks were of no use in the last frame, all make place for others.
  void beginFrame();
  // Until this goes they stay, also when other frames begin.
  std::shared_ptr<const void> hold() const { return held_; }

 private:
  static constexpr size_t room = 16 << 20;

  Entry& entry(const GlyphKey& key, size_t hash);
  bool comesAgain(size_t hash);
  void grow();

  std::vector<Entry> entries_;
  size_t count_ = 0, usedNow_ = 0;
  uint32_t frame_ = 1;
  std::vector<uint32_t> seen_;  // of keys without a mask: their hash, and in the last byte the frame
  ZeroedArray<uint8_t> rows_;
  size_t taken_ = Mask::beside;
  bool full_ = false;
  std::shared_ptr<const void> held_ = std::make_shared<char>();
  GlyphArea area_;
};

}  // namespace kelvor
