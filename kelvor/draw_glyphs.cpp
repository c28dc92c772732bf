// Draws characters: each pixel as much as their outlines cover of it.
#include <algorithm>
#include <cmath>

#include "kelvor/raster/mask.h"
#include "kelvor/rdkelvor.h"

using kelvor::ClipRect;

// Whether characters, or the area of a line, lie deeper at one place than at another.
static bool slopes(const GlyphRun& run) {
  const auto leadsAway = [](const Vec3f& way) { return way.z != 0; };
  const std::span<const Vec3f> ends = run.shapes[0]->middle.ends;
  return std::ranges::any_of(run.x, leadsAway) || std::ranges::any_of(run.y, leadsAway) ||
         std::ranges::any_of(ends, [&](const Vec3f& p) { return p.z != ends[0].z; });
}

// Finds the characters that show, and the pixels that they touch; false when there are none.
bool RDKelvor::placeGlyphs(const GlyphRun& run, ClipRect& area, bool withMasks) {
  const ClipRect& clip = draw_.state.clip;
  kelvor::GlyphMasks& known = kelvor::GlyphMasks::ofProcess();
  glyphPlaces_.begin(projection_, run);
  glyphs_.clear(), masks_.clear(), bareGlyphs_.clear();
  for (size_t i = 0; i < run.places.size(); ++i) {
    kelvor::PlacedGlyph& g = glyphs_.emplace_back();
    if (glyphPlaces_.find(i, g))
      known.expect(g);
    else
      glyphs_.pop_back();
  }
  area = {clip.right, clip.bottom, clip.left, clip.top};
  for (const kelvor::PlacedGlyph& g : glyphs_) {
    const kelvor::GlyphMasks::Entry* mask = withMasks ? known.find(g) : nullptr;
    const ClipRect box = mask ? mask->box() : g.place().box(*g.shape);
    const ClipRect on{g.column + box.left, g.row + box.top, g.column + box.right, g.row + box.bottom};
    if (on.left == on.right || on.left >= clip.right || on.right <= clip.left || on.top >= clip.bottom ||
        on.bottom <= clip.top)
      continue;
    area = around(area, on);
    if (!mask && withMasks) mask = known.make(g, box);
    if (mask) {
      const float z = g.z + g.dzdx * float(box.left) + g.dzdy * float(box.top);
      masks_.push_back({known.rows(*mask), on.left, on.top, mask->width, mask->height, z, g.dzdx, g.dzdy});
    } else {
      bareGlyphs_.push_back({size_t(&g - glyphs_.data()), masks_.size(), box});
    }
  }
  area = {std::max(area.left, clip.left), std::max(area.top, clip.top), std::min(area.right, clip.right),
          std::min(area.bottom, clip.bottom)};
  return !masks_.empty() || !bareGlyphs_.empty();
}

void RDKelvor::prepareMasks() {
  draw_.masks = kelvor::maskRoutine(kelvor::lineFeatures(featureWord_, false, true), draw_.state);
  draw_.pixelCost = 1;
  bands_.letWait();
  glyphDraw_.set(draw_);
}

void RDKelvor::drawGlyphs(const GlyphRun& run) {
  setConstantNormal(nullptr);
  guarded([&] {
    load({.count = run.places.size(), .positions = run.places.data()});
    if (!context_ || !set_.count || !setClip()) return;
    kelvor::readView(*context_, view_);
    project();
    ClipRect area;
    const bool isText = run.shapes[0]->middle.ends.empty();
    const bool waits = keepsLines() && (isText ? keepsText() : !late_.strokes.isFull());
    const int kind = waits ? Lines : slopes(run) ? Soft | Slopes : Soft;
    if (!placeGlyphs(run, area, !waits) || !prepareDraw(0, &area, kind)) return;
    if (!waits) prepareMasks();
    size_t painted = 0;
    const size_t first = late_.strokes.count();
    float nearest = -INFINITY;
    const auto paintMasks = [&](size_t end) {
      if (painted < end) bands_.masks(glyphDraw_, {&masks_[painted], &masks_[0] + end});
      painted = end;
    };
    for (const BareGlyph& bare : bareGlyphs_) {
      paintMasks(bare.before);
      const kelvor::PlacedGlyph& g = glyphs_[bare.glyph];
      const ClipRect& box = bare.box;
      const bool small = std::max(box.right - box.left, box.bottom - box.top) <= kelvor::GlyphMasks::largest;
      const float z = g.z + g.dzdx * float(box.left) + g.dzdy * float(box.top);
      LineMiddle middle = g.shape->middle;
      if (!middle.ends.empty()) middle = glyphPlaces_.onRaster(middle, equalDepthPass_ ? &g : nullptr);
      kelvor::GlyphItem item{{*g.shape, g.pixels}, g.place(), box, g.column, g.row, z, g.dzdx, g.dzdy, small, middle};
      if (!waits && !plans_ && middle.isEven) item.middle = {};
      if (!waits)
        bands_.glyph(glyphDraw_, item, !g.shape->id);
      else
        isText ? keepCharacter(item) : keepStroke(item);
      nearest = std::max(nearest, z + depthOffset_);
    }
    if (waits && isText) late_.strokes.joinText(first, area, nearest);
    paintMasks(masks_.size());
  });
  set_ = {};
}
