// A string of an element: glyphs, each at a place of its own.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "base/vec.h"
#include "displaylist/geom.h"
#include "geometry/shapes/text/fonts.h"

// In units of its character; it reaches past the ink on both sides.
struct UnderlineBar {
  static constexpr float beside = 0.03f, top = -0.15625f, height = 0.0625f;
};

struct Text : RDGeom {
  size_t count = 0;
  const GlyphStore* store = nullptr;  // of the glyphs
  bool ownFrames = false;             // each character has its own directions, else all share the first ones
  const Glyph** glyphs = nullptr;     // null where the font has none
  Vec3f* positions = nullptr;
  Vec3f* xDirections = nullptr;  // of the glyphs' units
  Vec3f* yDirections = nullptr;
  uint8_t* flags = nullptr;    // bit 0: underlined; or null
  uint16_t* string = nullptr;  // of the host, ending with 0; or null

  // Null where there is nothing to draw, as of a space.
  const Glyph* inkOf(size_t i) const { return glyphs[i] && !glyphs[i]->empty() ? glyphs[i] : nullptr; }
  size_t frameOf(size_t i) const { return ownFrames ? i : 0; }
  // Around a character and its underline: in units of the character, and in the element.
  std::pair<Vec2f, Vec2f> boxOf(size_t i) const;
  std::array<Vec3f, 4> cornersOf(size_t i) const;

  void draw(RDDrawContext& context) override;
  // By its place: it may have to be told from that of its element.
  void extendRange(const RDDrawContext& context, Vec3f& low, Vec3f& high) const override;
  const GlyphStore* fonts() const override { return store; }
  GeomCode classify(GeomByType& out) override { return out.text = this, GeomCode::Text; }
  void releaseStorage(GenericPool& pool) override;
};
