// What a view puts over the symbology of elements, edges and highlights.
#include <algorithm>

#include "displaylist/cache.h"
#include "displaylist/display_list.h"
#include "displaylist/element.h"
#include "rendara/resources.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "view/view.h"

namespace {

constexpr uint32_t keptOptions = EdgeOption::Colour | EdgeOption::Width | EdgeOption::Style;
// Flags of rd_setEdgeOverride.
constexpr uint32_t keptFlags = EdgeFlag::Silhouettes | EdgeFlag::SymbologyStyle | EdgeFlag::OwnColour;
constexpr uint32_t useAsGiven = 0x2000, hiddenStyled = 0x4000, hiddenThin = 0x8000;

bool isUsable(const MatSymb* symbology, uint32_t options) {
  return symbology && !(options & EdgeOption::Colour && symbology->flags & symb::LineIndex) &&
         !(options & EdgeOption::Width && symbology->flags & symb::WorldWidth);
}

}  // namespace

void rd_overrideMatSymb(RDView* handle, const MatSymb* symbology, uint32_t mode) {
  RDView* view = target(handle);
  if (!view) return;
  if (!symbology || !mode) {
    symbology = nullptr;
    mode = 0;
  }
  DisplayList& list = *view->currentList;
  if (list.overrideMatSymb == symbology && list.overrideMask == mode) return;
  view->flushImmediateElement();
  list.overrideMatSymb = symbology;
  list.overrideMask = mode;
}

void rd_setEdgeOverride(RDView* handle, int32_t allViewlets, const MatSymb* symbology, uint32_t options,
                        uint32_t flags) {
  RDView* view = target(handle);
  if (!view) return;
  view->flushImmediateElement();
  EdgeOverride edge;
  edge.flags = uint16_t(flags & keptFlags);
  edge.visibleOptions = uint16_t(options & keptOptions);
  edge.visible = &defaultMatSymb;
  const bool usable = isUsable(symbology, options);
  if (usable && flags & useAsGiven) {
    edge.visible = symbology;
  } else if (usable) {
    edge.visible = rd_defineMatSymb(symbology->lineColor, symbology->fillColor, symbology->width, 0);
    edge.visibleOptions |= EdgeOption::Style;
  }
  if (flags & (hiddenStyled | hiddenThin)) {
    edge.hiddenOptions = uint16_t(options & keptOptions);
    edge.hidden = &defaultMatSymb;
    if (flags & hiddenThin) edge.hiddenOptions |= EdgeOption::Width;
    if (usable)
      edge.hidden =
          rd_defineMatSymb(symbology->lineColor, symbology->fillColor, flags & hiddenThin ? 1 : symbology->width,
                           flags & hiddenStyled && symbology->lineStyle ? symbology->lineStyle->id : 0);
  }
  setInAll(*view, allViewlets, [&](RDRenderState& state) { state.overrideEdges(edge); });
}

void rd_setEdgeOverrides(RDView* handle, int32_t allViewlets, const MatSymb* visible, uint32_t visibleOptions,
                         const MatSymb* hidden, uint32_t hiddenOptions, uint16_t flags) {
  RDView* view = target(handle);
  if (!view) return;
  view->flushImmediateElement();
  EdgeOverride edge;
  edge.flags = flags;
  edge.visibleOptions = uint16_t(visibleOptions & keptOptions);
  edge.hiddenOptions = uint16_t(hiddenOptions & keptOptions);
  edge.visible = isUsable(visible, visibleOptions) ? visible : &defaultMatSymb;
  edge.hidden = !hidden || isUsable(hidden, hiddenOptions) ? hidden : &defaultMatSymb;
  setInAll(*view, allViewlets, [&](RDRenderState& state) { state.overrideEdges(edge); });
}

uint32_t rd_setHighlightOverride(RDView* handle, const MatSymb* symbology, uint32_t mode, uint32_t options) {
  RDView* view = target(handle);
  if (!view) return 0;
  RDRenderState& state = view->renderState;
  view->flushImmediateElement();
  state.highlightSymbology = mode ? symbology : nullptr;
  state.highlightMerge = symbology ? mode : 0;
  state.highlightToOverlay = options & 2;
  state.highlightOpaque = options & 1;
  return options & 2;
}

int32_t rd_findElemMatSymbMaxCI(ElementRecord* element) {
  int32_t largest = -1;
  if (!cacheOfElement(element)) return largest;
  for (const ElementRecord& record : records(static_cast<const ElementRecord*>(element)))
    if (record.matSymb) largest = std::max(largest, record.matSymb->colorIndex);
  return largest;
}
