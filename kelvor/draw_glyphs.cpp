// Draws characters: each pixel as much as their outlines cover of it.
#include <algorithm>
#include <cmath>

#include "kelvor/rdkelvor.h"

using kelvor::ClipRect;

// Whether characters, or the area of a line, lie deeper at one place than at another.
static bool slopes(const GlyphRun& run) {
  const auto leadsAway = [](const Vec3f& way) { return way.z != 0; };
  const std::span<const Vec3f> ends = run.shapes[0]->middle.ends;
  return std::ranges::any_of(run.x, leadsAway) || std::ranges::any_of(run.y, leadsAway) ||
         std::ranges::any_of(ends, [&](const Vec3f& p) { return p.z != ends[0].z; });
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
    if (!context_ || !vertices_.count || !setClip()) return;
    seen_.read(*context_);
    project();
    kelvor::LateStrokes& kept = waiting_.lines.strokes;
    const bool isText = run.shapes[0]->middle.ends.empty();
    const bool waits = keepsLines() && (isText ? keepsText() : !kept.isFull());
    const int kind = waits ? Lines : slopes(run) ? Soft | Slopes : Soft;
    if (!glyphs_.place(run, seen_.projection, draw_.state.clip, !waits)) return;
    const ClipRect area = glyphs_.area();
    if (!prepareDraw(kind, &area)) return;
    if (!waits) prepareMasks();
    const size_t first = kept.count();
    float nearest = -INFINITY;
    glyphs_.forEach(
        equalDepthPass_, [&](std::span<const kelvor::Mask> masks) { bands_.masks(glyphDraw_, masks); },
        [&](kelvor::GlyphItem item, bool isGone) {
          nearest = std::max(nearest, item.z + depthOffset_);
          if (waits) return isText ? keepCharacter(item) : keepStroke(item);
          if (item.middle.isEven) item.middle = {};
          bands_.glyph(glyphDraw_, item, isGone);
        });
    if (waits && isText) kept.joinText(first, area, nearest);
  });
  vertices_.load({});
}
