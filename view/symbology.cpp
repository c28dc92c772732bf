// The symbology that an element is drawn with.
#include "resources/symbology.h"

#include "view/draw_context.h"
#include "view/walk.h"

const MatSymb* resolveSymbology(const RDDrawContext& context, const MatSymb* symbology, bool highlight) {
  const RDRenderState& view = *context.renderState;
  if (highlight && view.highlightSymbology) {
    symbology = mergeMatSymb(symbology, view.highlightSymbology, view.highlightMerge);
  }
  if (!symbology) return &defaultMatSymb;
  const bool indexed = symbology->flags & (symb::LineIndex | symb::FillIndex);
  return indexed && !context.locate.mode ? makeOverrideMatSymb(symbology, context.colourTable) : symbology;
}

void useSymbology(RDDrawContext& context, const MatSymb* symbology) {
  if (symbology != context.symbology) {
    context.symbology = symbology;
    context.setDrawSymbology();
  } else if (!(context.requestedState & state::Resend)) {
    return;
  }
  context.currentState &= state::ConstantColour;
}
