// How much small characters cover of their pixels, kept for those that come again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "kelvor/glyph_places.h"
#include "kelvor/raster/glyph_area.h"

namespace kelvor {

// Loops of a glyph, which a draw can take along.
struct GlyphLoops {
  std::span<const Vec2f> points;
  std::span<const uint32_t> ends;
  bool outline = false;

  GlyphLoops() = default;
  GlyphLoops(const GlyphShape& shape, float pixels);
  // Adds what they enclose, counted from a pixel on; `inside`: all of it lies in the area.
  void addTo(GlyphArea& area, const GlyphPlace& place, int left, int top, bool inside) const;
};

class GlyphMasks {
 public:
  static constexpr int largest = 64;  // pixels, of both sides

  // Those of the process, which all back ends share.
  static GlyphMasks& ofProcess();

  // A byte for each pixel of the glyph's box, in rows that follow each other in steps of eight bytes; it stays until
  // the next frame begins. Null when it is asked for the first time, when the glyph is too large, or when there is no
  // room left: then the glyph is painted without a mask, with the same values.
  const uint8_t* find(const PlacedGlyph& glyph, const ClipRect& box);
  // When there is no room, and most masks were of no use in the last frame, all make place for others.
  void beginFrame();

 private:
  static constexpr size_t blockSize = 1 << 20, mostBlocks = 16;

  struct Entry {
    GlyphKey key;
    uint32_t frame = 0;  // in which it was used last; 0: free
    const uint8_t* mask = nullptr;
  };
  Entry& entry(const GlyphKey& key, size_t hash);
  bool comesAgain(size_t hash);
  void grow();
  uint8_t* room(size_t size);

  std::vector<Entry> entries_;
  size_t count_ = 0, usedNow_ = 0;
  uint32_t frame_ = 1;
  std::vector<uint32_t> seen_;  // of keys without a mask: their hash, and in the last byte the frame
  std::vector<std::unique_ptr<uint8_t[]>> blocks_;
  size_t block_ = 0, taken_ = 0;  // the one with room left, and the part of it that is used
  bool full_ = false;
  GlyphArea area_;
};

}  // namespace kelvor
