#include "draw/drawing_colours.h"

#include <algorithm>

#include "draw/colour.h"
#include "draw/rdglib.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"

namespace {

// The fourth value is 1 when lines of every colour take this one.
void inkOf(const RDDrawContext& context, const ColorBlock& block, const float* colour, bool wireframe, bool overNothing,
           float* ink) {
  const RDRenderState& view = *context.renderState;
  const MatSymb& symbology = *context.symbology;
  const RenderMaterial* material = symbology.renderMaterial;
  const bool hasAlpha = block.blockFlags & ColorBlock::Alpha;
  if (wireframe && symbology.flags & symb::LineOverridden) {
    resolveLineColour(context, ink);
  } else if (context.monochrome || context.requestedState & (state::Override | state::ConstantColour) ||
             (view.edge.ownColour &&
              (block.blockFlags == ColorBlock::Grey || view.edge.visibleOptions & EdgeOption::Colour))) {
    std::copy_n(symbology.fillRgba, 3, ink);
  } else if (view.hiddenLineDisplay && !view.hiddenLineFill && !hasAlpha) {
    std::fill_n(ink, 3, view.contrastGrey(material && material->hasColor ? material->color : colour));
    ink[3] = 1;
    return;
  } else if (!hasAlpha) {
    resolveLineColour(context, ink, false, context.lineTexture);
    if (view.hiddenLineDisplay && material && material->hasColor) std::copy_n(material->color, 3, ink);
    if (!overNothing) keepColourApart(ink, colour, view);
  }
  ink[3] = 0;
}

}  // namespace

ColorBlock drawingColours(const RDDrawContext& context, ColorBlock block, const float* colour, const float* ink,
                          bool wireframe) {
  const RDRenderState& view = *context.renderState;
  uint32_t ground = packColor(colour);
  if (view.hiddenLineDisplay) ground &= 0xFFFFFF;
  const bool overNothing = wireframe && ground <= 0xFFFFFF;
  float own[4] = {};
  if (!ink && context.symbology) inkOf(context, block, colour, wireframe, overNothing, own);

  block.backgroundColor = ground;
  block.foregroundColor = packColor(ink ? ink : own);
  // White lines are printed black where nothing but the paper lies behind them.
  const bool whiteToBlack = !ink && block.blockFlags & ColorBlock::Alpha && view.hiddenLineDisplay && context.markMode;
  block.conversionWord = (block.conversionWord & ~0xFFu) | whiteToBlack;
  return block;
}
