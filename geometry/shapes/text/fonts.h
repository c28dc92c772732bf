// Fonts: glyphs as regions and strokes, in units of the character's size.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>

#include "base/vec.h"
#include "displaylist/generic_pool.h"
#include "draw/glyph_run.h"
#include "geometry/shapes/region.h"
#include "kernel/regions/region_tessellator.h"

struct Font {
  uint32_t id = 0;
  size_t glyphs = 0, filled = 0;  // tell fonts of lines from filled ones
};

// As a shape it is its area, or the outline of a small one.
struct Glyph final : GlyphShape {
  Glyph() : GlyphShape(true) {}

  const Font* font = nullptr;
  uint16_t code = 0;
  Region region;                  // its outline and, when it is filled, its triangles
  std::span<CurvePiece> strokes;  // drawn as lines, over the same points
  bool filled() const { return !region.groups.empty(); }
  bool empty() const { return region.count == 0; }

 private:
  void makeLoops(float pixels, Loops& out) const override;
};

class GlyphStore {
 public:
  // Null when the font has no such glyph.
  const Glyph* find(uint32_t font, uint16_t code) const;
  // An empty set of contours for the outline of a new glyph.
  RegionTessellator& begin();
  // Makes a glyph of them: its outline, drawn as lines at every size or as an area when it is small; filled; or filled
  // with parts that overlap as one.
  enum class Form { Lines, Outline, Filled, United };
  void add(uint32_t font, uint16_t code, Form form);

 private:
  std::unordered_map<uint64_t, Glyph> glyphs_;
  std::unordered_map<uint32_t, Font> fonts_;
  GenericPool pool_;
  RegionTessellator contours_;
};

// The fonts that hosts fill now. Text keeps those that it was made from.
std::shared_ptr<GlyphStore> glyphStore();
