#include "view/kept.h"

#include <utility>

#include "displaylist/builder.h"
#include "displaylist/display_list.h"
#include "rendara/displaylist.h"
#include "resources/color_table.h"
#include "resources/symbology.h"
#include "view/modes.h"
#include "view/view.h"

namespace {

ElementRecord* openImmediateElement(RDView& view, const double* depth) {
  ElementRecord*& open = view.drawContext.immediateElement;
  DisplayList& list = *view.currentList;
  const Pen& pen = list.pen(view);
  const MatSymb* symbology = pen.matSymb;
  // What the host chooses next is not for this.
  if (!symbology) symbology = pen.overrideMatSymb ? pen.overrideMatSymb : &defaultMatSymb;
  if (symbology->flags & (symb::LineIndex | symb::FillIndex)) {
    symbology = makeOverrideMatSymb(symbology, view.drawContext.colourTable);
  }
  if (cacheOfElement(open) && open->isOpen() && open->id == view.immediateElementId && open->matSymb == symbology &&
      open->is2d() == (depth != nullptr) && (!depth || open->builder->depth == *depth)) {
    return open;
  }
  flushImmediateElement(view);
  Cache& cache = isCapturing(view) && list.captureCache ? *list.captureCache : list.scratch();
  open = depth ? rd_beginElement2d(&cache, view.immediateElementId, nullptr, *depth)
               : rd_beginElement(&cache, view.immediateElementId, nullptr);
  if (open) setElementSymbology(open, reinterpret_cast<SymbologyKey>(symbology), symbology, true);
  return open;
}

// What is drawn at once lies over what came before it, but elements are painted from the newest geometry to the oldest.
void putOldestFirst(ElementRecord& record) {
  RDGeom* turned = nullptr;
  for (RDGeom* rest = record.geometry; rest;) {
    RDGeom* const geometry = std::exchange(rest, rest->next);
    geometry->next = std::exchange(turned, geometry);
  }
  record.geometry = turned;
}

bool hasTransientTarget(const RDView& view) {
  return (view.mainList && view.mainList->captureCache) || (view.altList && view.altList->captureCache);
}

}  // namespace

ElementRecord* openImmediateElement3d(RDView& view) { return openImmediateElement(view, nullptr); }

ElementRecord* openImmediateElement2d(RDView& view, double z) { return openImmediateElement(view, &z); }

void flushImmediateElement(RDView& view) {
  ElementRecord* element = std::exchange(view.drawContext.immediateElement, nullptr);
  if (builderOf(element)) putOldestFirst(*element);
  if (element && rd_endElement(element)) recordElement(view, element, element->id, nullptr, nullptr);
}

void recordElement(RDView& view, ElementRecord* element, uint32_t captureId, const SymbologyKey* key,
                   const double* depth) {
  RDDrawContext& context = view.drawContext;
  DisplayList& list = *view.currentList;
  const uint32_t flags = AssignFlag::Transient | (context.immediateHighlight ? uint32_t(AssignFlag::Highlighted) : 0);
  // Only what waits keeps the mode that it is to be drawn in.
  const auto assign = [&](uint32_t id) {
    if (view.renderState.modeChanged) findMode(view.renderState);
    assignElementToList(view, element, id, key, depth, flags);
  };
  if (isCapturing(view)) return assign(captureId);

  const uint32_t current = list.currentSlot;
  for (uint32_t slot = 1; slot < EntrySlots::count; ++slot) {
    if (!context.pass.requests[slot]) continue;
    requestDeferredSlots(view, walkOf(view).later);
    list.selectSlot(slot);
    assign(element->id);
    element->cache->inPaint = true;
    context.pass.requests[slot] = 0;
  }
  list.selectSlot(current);
}

PaintWalk& walkOf(const RDView& view, uint32_t mode) {
  ShownList& shown = view.currentList->shownIn(view);
  if (mode & paint::Stepwise && shown.whole.isStopped()) return shown.drawn;
  return mode & paint::Export ? shown.output : mode & paint::Part ? shown.part : shown.whole;
}

void joinStoppedPaint(RDView& view) {
  DisplayList& list = *view.currentList;
  ShownList& shown = list.shownIn(view);
  LaterPasses& drawn = shown.drawn.later;
  if (drawn.empty()) return;
  requestDeferredSlots(view, shown.whole.later);
  for (uint32_t slot = 1; slot < EntrySlots::count; ++slot)
    for (const DisplayEntry* entry = drawn.queues[slot - 1].head; entry; entry = entry->queueNext)
      if (!entry->isDead()) list.addToSlot(view, *entry, slot);
  list.selectPasses(drawn);
  list.emptyTemporarySlots();
}

void freeDrawnTextures(RDView& view) {
  for (DisplayList* const list : {view.mainList.get(), view.altList.get()})
    if (const ShownList* const shown = list ? list->knownBy(view) : nullptr; shown && shown->hasLaterPasses()) return;
  freeViewTransientTextures(&view);
}

void forgetLists(const RDView& view) {
  for (DisplayList* list : {view.mainList.get(), view.altList.get()})
    if (list) list->forget(view);
}

void requestDeferredSlots(RDView& view, LaterPasses& later) {
  if (view.drawContext.locate.mode) return;
  DisplayList& list = *view.currentList;
  list.selectPasses(later);
  list.requestTemporarySlot(softSlot);
  if (view.renderState.sortsGlass()) {
    list.requestSortedSlot(softSlot);
  } else {
    list.requestTemporarySlot(transparentSlot);
  }
  if (view.renderState.highlightToOverlay) list.requestTemporarySlot(overlaySlot);
}

void releasePaintState(RDView& view, PaintWalk& walk, bool resetCaches) {
  view.drawContext.forgetSymbology();
  DisplayList& list = *view.currentList;
  LaterPasses& later = walk.later;
  list.selectSlot(0);
  list.selectPasses(later);
  const bool held = !later.empty();
  if (held) list.letGo();
  view.drawContext.deferredPass = 0;
  list.emptyTemporarySlots();
  if (!list.hasLaterPasses()) list.clips.dropPopped();
  const bool waits = list.shownIn(view).hasLaterPasses();  // for other paints of the view
  if (held && !waits && !hasTransientTarget(view)) forgetModes(view.renderState);
  freeUnheldElements();
  if (resetCaches && !list.hasLaterPasses() && list.scratchCache) list.scratchCache->reset();
  clearCachePaintFlags();
  freeDrawnTextures(view);
}
