// The looks of a view's elements: what the host puts over their symbology, and what comes out for each of them.

#include "resources/symbology.h"
#include "view/kept.h"

#include <optional>

#include "displaylist/display_list.h"
#include "rendara/resources.h"
#include "resources/color_table.h"
#include "resources/definitions.h"
#include "resources/material.h"
#include "view/modes.h"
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

// Makes it the view's current symbology or, in a table, that of an index. Returns the key that the table has it under.
std::optional<SymbologyKey> setSymbology(const RDView& view, const MatSymb* symbology, uint32_t index) {
  DisplayList& list = *view.currentList;
  if (index == 0 && list.currentMultiMatTable == &list.ownMultiMatTable) {
    list.pen(view).matSymb = symbology;
    return std::nullopt;
  }
  return list.currentMultiMatTable->setEntry(index, symbology);
}

int32_t setViewSymbology(RDView* view, const MatSymb* symbology, uint32_t index) {
  return listOf(view) && setSymbology(*target(view), symbology, index).value_or(0) != 0;
}

}  // namespace

int32_t rd_matSymb(RDView* view, uint32_t index, uint32_t lineColor, uint32_t fillColor, int32_t width,
                   uint32_t style) {
  return setViewSymbology(view, rd_defineMatSymb(lineColor, fillColor, width, style), index);
}

int32_t rd_matSymbExt(RDView* view, uint32_t index, uint32_t lineColor, uint32_t fillColor, int32_t width,
                      uint32_t style, double worldWidth1, double worldWidth2, int32_t worldFlag, uint32_t extended,
                      uint32_t material) {
  return setViewSymbology(
      view,
      rd_defineMatSymbExt(lineColor, fillColor, width, style, worldWidth1, worldWidth2, worldFlag, extended, material),
      index);
}

intptr_t rd_matSymbLight(RDView* view, uint32_t color) {
  if (!listOf(view)) return 0;
  MatSymb light;
  light.flags = symb::Light;
  light.lineColor = light.fillColor = color;
  light.width = 1;
  const MatSymb* symbology = internMatSymb(light);
  setSymbology(*target(view), symbology, 0);
  return reinterpret_cast<intptr_t>(symbology);
}

int32_t rd_matSymbNull(RDView* view, uint32_t index) { return setViewSymbology(view, nullptr, index); }

void rd_setViewMatSymb(RDView* view, const MatSymb* symbology, uint32_t index) {
  setViewSymbology(view, liveMatSymb(symbology), index);
}

void rd_overrideMatSymb(RDView* handle, const MatSymb* symbology, uint32_t mode) {
  RDView* view = target(handle);
  if (!view) return;
  symbology = liveMatSymb(symbology);
  if (!symbology || !mode) {
    symbology = nullptr;
    mode = 0;
  }
  Pen& pen = view->currentList->pen(*view);
  if (pen.overrideMatSymb == symbology && pen.overrideMask == mode) return;
  flushImmediateElement(*view);
  pen.overrideMatSymb = symbology;
  pen.overrideMask = mode;
}

void rd_setEdgeOverride(RDView* handle, int32_t allViewlets, const MatSymb* symbology, uint32_t options,
                        uint32_t flags) {
  RDView* view = target(handle);
  if (!view) return;
  symbology = liveMatSymb(symbology);
  flushImmediateElement(*view);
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
  setInAll(*view, allViewlets, [&](RDRenderState& state) { overrideEdges(state, edge); });
}

void rd_setEdgeOverrides(RDView* handle, int32_t allViewlets, const MatSymb* visible, uint32_t visibleOptions,
                         const MatSymb* hidden, uint32_t hiddenOptions, uint16_t flags) {
  RDView* view = target(handle);
  if (!view) return;
  visible = liveMatSymb(visible), hidden = liveMatSymb(hidden);
  flushImmediateElement(*view);
  EdgeOverride edge;
  edge.flags = flags;
  edge.visibleOptions = uint16_t(visibleOptions & keptOptions);
  edge.hiddenOptions = uint16_t(hiddenOptions & keptOptions);
  edge.visible = isUsable(visible, visibleOptions) ? visible : &defaultMatSymb;
  edge.hidden = !hidden || isUsable(hidden, hiddenOptions) ? hidden : &defaultMatSymb;
  setInAll(*view, allViewlets, [&](RDRenderState& state) { overrideEdges(state, edge); });
}

uint32_t rd_setHighlightOverride(RDView* handle, const MatSymb* symbology, uint32_t mode, uint32_t options) {
  RDView* view = target(handle);
  if (!view) return 0;
  symbology = liveMatSymb(symbology);
  RDRenderState& state = view->renderState;
  flushImmediateElement(*view);
  state.highlightSymbology = mode ? symbology : nullptr;
  state.highlightMerge = symbology ? mode : 0;
  state.highlightToOverlay = options & 2;
  state.highlightOpaque = options & 1;
  return options & 2;
}

int32_t rd_selectColorTable(RDView* handle, uint32_t id) {
  RDView* view = target(handle);
  if (!view) return 0;
  const ColorTable* table = id && findColorTable(id) ? definitions<ColorTable>().refer(id) : nullptr;
  view->drawContext.colourTable = table;
  return table != nullptr;
}
