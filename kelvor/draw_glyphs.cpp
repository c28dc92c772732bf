// Draws characters: each pixel as much as their outlines cover of it.
#include "kelvor/rdkelvor.h"

using kelvor::ClipRect;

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
    const bool isText = !run.isLine();
    const bool isFull = isText ? waiting_.lines.texts.isFull() : waiting_.lines.strokes.isFull();
    const bool waits = !isFull && asksOf(isText ? Drawn::Texts : Drawn::Lines);
    const bool slopes = !waits && run.slopes();
    const int kind = waits ? Lines : Soft | (slopes ? Slopes : 0) | (isText ? Texts : 0);
    if (!glyphs_.place(run, seen_.projection, draw_.state.clip, isText || !waits)) return;
    const ClipRect area = glyphs_.area();
    if (!prepareDraw(kind, &area)) return;
    if (waits && isText) return keepText();
    if (!waits) {
      if (slopes) draw_.state.depthTestOffset += depthRounding();  // characters of one plane keep their order
      prepareMasks();
    }
    glyphs_.forEach(
        equalDepthPass_, [&](std::span<const kelvor::Mask> masks) { bands_.masks(glyphDraw_, masks); },
        [&](kelvor::GlyphItem item, const auto& loops) {
          if (waits) return keepStroke(item);
          if (item.middle.isEven) item.middle = {};
          bands_.glyph(glyphDraw_, item, loops);
        });
  });
  vertices_.load({});
}
