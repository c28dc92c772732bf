// How an element looks in the frame that is painted: its symbology, and the view mode that it was made in.
#include "paint/looks.h"

#include "draw/draw_context.h"
#include "resources/color_table.h"
#include "resources/symbology.h"
#include "view/modes.h"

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
  if (symbology == context.symbology) return;
  context.symbology = symbology;
  context.setDrawSymbology();
}

void takeLooks(RDDrawContext& context, const DisplayEntry& entry) {
  const uint32_t request = overrideRequest(context, isHighlighted(entry));
  useSymbology(context, resolveSymbology(context, entry.matSymb, request & state::Override));
  context.requestedState = request;
}

EntryModes::EntryModes(const Paint& paint, bool on) : view_(paint.view), asked_(paint.asked) {
  RDRenderState& state = view_.renderState;
  on_ = on && !state.modes.empty() && !state.ownMode;
  if (!on_) return;
  if (state.modeChanged) findMode(state);
  state.ownMode = {modeOf(state), state.mode};
}

EntryModes::~EntryModes() {
  if (!on_) return;
  RDRenderState& state = view_.renderState;
  exchangeModes(state, asked_);
  state.ownMode.reset();
}
