// Draws characters: each pixel as much as their outlines cover of it.
#include <algorithm>

#include "kelvor/raster/mask.h"
#include "kelvor/rdkelvor.h"

using kelvor::ClipRect;

// Finds the characters that show, and the pixels that they touch; false when there are none.
bool RDKelvor::placeGlyphs(const GlyphRun& run, ClipRect& area) {
  const ClipRect& clip = draw_.state.clip;
  kelvor::GlyphMasks& masks = kelvor::GlyphMasks::ofProcess();
  glyphPlaces_.begin(projection_, run);
  glyphs_.clear();
  area = {clip.right, clip.bottom, clip.left, clip.top};
  SeenGlyph g;
  for (size_t i = 0; i < run.places.size(); ++i) {
    if (!glyphPlaces_.find(i, g.at)) continue;
    g.box = g.at.place.box(*g.at.shape);
    const ClipRect on{g.at.column + g.box.left, g.at.row + g.box.top, g.at.column + g.box.right,
                      g.at.row + g.box.bottom};
    if (on.left == on.right || on.left >= clip.right || on.right <= clip.left || on.top >= clip.bottom ||
        on.bottom <= clip.top)
      continue;
    g.mask = masks.find(g.at, g.box);
    glyphs_.push_back(g);
    area = {std::min(area.left, on.left), std::min(area.top, on.top), std::max(area.right, on.right),
            std::max(area.bottom, on.bottom)};
  }
  area = {std::max(area.left, clip.left), std::max(area.top, clip.top), std::min(area.right, clip.right),
          std::min(area.bottom, clip.bottom)};
  return !glyphs_.empty();
}

void RDKelvor::drawGlyphs(const GlyphRun& run) {
  setConstantNormal(nullptr);
  guarded([&] {
    load({.count = run.places.size(), .positions = run.places.data()});
    if (!context_ || !set_.count || !setClip()) return;
    kelvor::readView(*context_, view_);
    project();
    ClipRect area;
    if (!placeGlyphs(run, area) || !prepareDraw(0, &area)) return;
    const kelvor::Features features = kelvor::lineFeatures(featureWord_, false, true);
    draw_.mask = kelvor::maskRoutine(features, draw_.state);
    draw_.pixelCost = 1;
    glyphDraw_.set(draw_);
    for (const SeenGlyph& g : glyphs_) {
      const auto& [shape, pixels, key, column, row, place, z, dzdx, dzdy] = g.at;
      const int width = g.box.right - g.box.left, height = g.box.bottom - g.box.top;
      const float first = z + dzdx * float(g.box.left) + dzdy * float(g.box.top);
      if (g.mask) {
        bands_.mask(glyphDraw_, {g.mask, column + g.box.left, row + g.box.top, width, height, first, dzdx, dzdy});
        continue;
      }
      const bool small = width <= kelvor::GlyphMasks::largest && height <= kelvor::GlyphMasks::largest;
      bands_.glyph(glyphDraw_, {{*shape, pixels}, place, g.box, column, row, first, dzdx, dzdy, small}, !shape->id);
    }
  });
  set_ = {};
}
