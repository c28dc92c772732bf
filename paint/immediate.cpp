// What a host draws into an open frame: stored elements, geometry that is never stored, and the locate cursor.
#include "paint/immediate.h"
#include "frame/present.h"
#include "frame/window_context.h"
#include "view/kept.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/builder.h"
#include "displaylist/display_list.h"
#include "draw/depth_range.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "paint/damage.h"
#include "paint/looks.h"
#include "paint/passes.h"
#include "paint/placement.h"
#include "paint/walk.h"
#include "rendara/curves.h"
#include "rendara/displaylist.h"
#include "rendara/resources.h"
#include "rendara/view.h"
#include "resources/color_table.h"
#include "resources/symbology.h"
#include "system/settings.h"
#include "view/modes.h"

namespace {

// An export asks the host amid a primitive, where nothing else can be drawn.
bool exporting(const RDView& view) { return view.asked & paint::Export; }

// A frame or locate of this very view is open: not that of its parent or of another viewlet.
bool frameIsOpen(const RDView& view) { return view.drawContext.fx && !exporting(view); }

uint32_t changesOf(const ColorTable* table) { return table ? table->changes : 0; }

// Whether the state that the last immediate geometry was drawn in still holds.
bool isSettled(const RDView& view) {
  const RDDrawContext& context = view.drawContext;
  const auto& resolved = context.resolvedList;
  const Pen& pen = view.currentList->pen(view);
  return !isCapturing(view) && !view.frame.isOutside && frameIsOpen(view) && context.symbology &&
         context.activeClipSet == pen.clipSet->fillSource && resolved.symbology == pen.matSymb &&
         resolved.override == pen.overrideMatSymb && resolved.merge == pen.overrideMask &&
         resolved.colourTable == context.colourTable && resolved.tableChanges == changesOf(context.colourTable);
}

// A bounding range that the host pushed, lying inside the view, needs no test of what is drawn in it.
const BoundingRangeRecord* coveringRange(const RDView& view) {
  const RDDrawContext& context = view.drawContext;
  DisplayList& list = *view.currentList;
  const BoundingRangeRecord* range = list.shownIn(view).ranges.top();
  const bool covers = range && range->insideView && context.lineMethod != LineMethod::Stroker &&
                      !list.pen(view).clipSet->planeSets && !context.openPlanes &&
                      !context.displayContext->clipPathMode();
  return covers ? range : nullptr;
}

// The common way of the four exports that draw a stored element. A key limits it to the records that have it.
void displayElement(RDView* handle, ElementRecord* element, const SymbologyKey* key, const double* depth) {
  RDView* view = target(handle);
  if (!view || !cacheOfElement(element)) return;
  flushImmediateElement(*view);
  if (isCapturing(*view)) return recordElement(*view, element, view->immediateElementId, key, depth);
  if (exporting(*view)) return;

  RDDrawContext& context = view->drawContext;
  const bool layers = !key && context.glib && !context.locate.mode && !context.vectorMode;
  ElementRecord* firstBlank = nullptr;
  int32_t writesDepth = 0;
  for (ElementRecord& record : records(element)) {
    if (key && record.symbologyKey != *key) continue;
    if (!prepareRecord(view, &record, depth)) continue;
    context.partAlone = key && context.immediateHighlight;
    if (layers && context.symbology->flags & symb::Blank) {
      const bool highlighted = context.requestedState & state::Override;
      if (!firstBlank) {
        firstBlank = &record;
        context.stencilDrawState = 1;
        writesDepth = context.glib->depthWriteFlag;
        if (!highlighted) context.glib->depthWriteOff();
      }
      if (highlighted) continue;
    } else if (context.stencilDrawState == 1) {  // what lies over the blank area is marked, to be left free by it
      context.stencilDrawState = 2;
      context.glib->depthWriteFlag = writesDepth;
      context.glib->setupStencil(StencilBit::BlankArea, RDGlib::Sets | RDGlib::Within | RDGlib::Paints);
    }
    drawGeometry(*view, record);
  }
  if (firstBlank) {
    context.glib->depthWriteFlag = writesDepth;
    drawElementNow(view, firstBlank, depth);
  }
  recordElement(*view, element, 0, key, depth);
  context.element = nullptr;
}

}  // namespace

RDView* switchable(RDView* handle, uint32_t refused) {
  RDView* view = target(handle);
  if (!view || view->asked & refused || !view->drawContext.glib || !frameIsOpen(*view)) return nullptr;
  const RDWindowContext* window = windowOf(view);
  return window && window->frameKind ? view : nullptr;
}

namespace {

// Settles the state that immediate geometry is drawn in. False when nothing may be drawn now.
bool settleState(RDView& view) {
  RDDrawContext& context = view.drawContext;
  const Pen& pen = view.currentList->pen(view);
  if (isCapturing(view)) {
    context.pass = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, {}};
    context.insideView = context.subPixel = false;
    return true;
  }
  if (!frameIsOpen(view) || view.frame.isOutside) return false;
  const ClipSetEntry& clipSet = *pen.clipSet;
  followClipSet(view, clipSet);
  if (context.skipDrawing) return false;

  const uint32_t request =
      overrideRequest(context, context.immediateHighlight || clipSet.stateBits & ClipState::Highlighted);
  const MatSymb* symbology = pen.matSymb;
  if (symbology && symbology->flags & symb::WireframeOnly && !view.renderState.wireframeDisplay) return false;
  symbology = mergeMatSymb(symbology, pen.overrideMatSymb, pen.overrideMask);
  useSymbology(context, resolveSymbology(context, symbology, request & state::Override));
  context.resolvedList = {pen.matSymb, pen.overrideMatSymb, pen.overrideMask, context.colourTable,
                          changesOf(context.colourTable)};
  if (request & state::Override) context.resolvedList.merge = ~pen.overrideMask;  // look again next time
  context.requestedState = request;
  context.choosePasses();
  return true;
}

// `parts` gives the words of what is drawn.
int32_t displayParts(RDView* handle, FunctionRef<std::span<const int32_t>(RDDrawContext&)> parts,
                     FunctionRef<void(RangeRecord&)> range, FunctionRef<void(RDView&)> record,
                     FunctionRef<int32_t(RDView&)> draw, bool boundingRange) {
  RDView* view = target(handle);
  if (!view) return 0;
  RDDrawContext& context = view->drawContext;
  if (isSettled(*view) ? context.skipDrawing : !settleState(*view)) return 0;

  int32_t now = 0, later = 0;
  const std::span<const int32_t> words = parts(context);
  for (const int32_t word : words) {
    if (word > 0 && !now) now = word;
    if (word < 0 && !later) later = -word;
  }
  if (!now && !later) return 0;
  if (later || isCapturing(*view)) {
    record(*view);
    if (isCapturing(*view)) return now ? now : later;
    for (const int32_t word : words) context.passNow(word);
    if (!now) return later;
  }

  ElementRecord element;
  const AtExit forget([&] { context.element = nullptr; });
  if (const BoundingRangeRecord* around = boundingRange ? coveringRange(*view) : nullptr) {
    ClipSetEntry* clipSet = view->currentList->pen(*view).clipSet;
    prepareElement(context, clipSet, nullptr);
    context.element = &element;
    context.insideView = around->insideView;
    context.subPixel = around->subPixel;
    const float width = context.halfWidth() + 1;
    if (context.damageRecord && around->rectValid && width > around->regionTolerance) {
      accumulateRegion(context, view->currentList->shownIn(*view).ranges.top(), width);
    }
    if (!around->visible) return 0;
  } else {
    range(element);
    DisplayList& list = *view->currentList;
    if (!enterElement(*view, element, element.origin.z, *list.pen(*view).clipSet, nullptr,
                      list.shownIn(*view).ranges.top()))
      return 0;
  }
  const WholeSides sides(*view);
  return draw(*view);
}

}  // namespace

int32_t displayNow(RDView* view, std::initializer_list<int32_t PassSwitches::*> switches,
                   FunctionRef<void(RangeRecord&)> range, FunctionRef<void(RDView&)> record,
                   FunctionRef<int32_t(RDView&)> draw, bool boundingRange) {
  std::array<int32_t, 4> words{};
  const auto parts = [&](RDDrawContext& context) {
    size_t n = 0;
    for (int32_t PassSwitches::*part : switches) words[n++] = part ? context.pass.*part : 0;
    return std::span<const int32_t>(words.data(), n);
  };
  return displayParts(view, parts, range, record, draw, boundingRange);
}

int32_t displayNow(RDView* view, FunctionRef<int32_t(RDDrawContext&)> part, FunctionRef<void(RangeRecord&)> range,
                   FunctionRef<void(RDView&)> record, FunctionRef<int32_t(RDView&)> draw, bool boundingRange) {
  int32_t word = 0;
  const auto parts = [&](RDDrawContext& context) {
    word = part(context);
    return std::span<const int32_t>(&word, 1);
  };
  return displayParts(view, parts, range, record, draw, boundingRange);
}

void rdi_displayElement(RDView* view, RDElement* element) { displayElement(view, element, nullptr, nullptr); }
void rdi_displayElementZ(RDView* view, RDElement* element, double z) { displayElement(view, element, nullptr, &z); }
void rdi_displaySubElement(RDView* view, RDElement* element, uintptr_t key) {
  displayElement(view, element, &key, nullptr);
}
void rdi_displaySubElementZ(RDView* view, RDElement* element, uintptr_t key, double z) {
  displayElement(view, element, &key, &z);
}

void rdi_setCaptureElementID(RDView* handle, uint32_t id) {
  if (RDView* view = target(handle)) view->immediateElementId = id;
}

int32_t rdi_showProgress(RDView* handle) {
  RDView* view = target(handle);
  if (!view) return 14;
  if (settings().benchtest || settings().stopwatch || isCapturing(*view) || exporting(*view)) return 0;
  const RDWindowContext* window = windowOf(view);
  if (!window) return 14;
  if (!window->window) return 0;
  return window->frameKind ? showProgress(*view) : 12;
}

void rdi_displayLocateCursor(RDView* handle, const double* centre, double radius) {
  RDView* view = switchable(handle, paint::Capture | paint::Plot);
  if (!view || !centre) return;
  RDDrawContext& context = view->drawContext;
  RDRenderState& state = view->renderState;
  const double place[] = {centre[0] - state.viewport.x, centre[1] - state.viewport.y};
  flushImmediateElement(*view);
  const bool pixels = !context.pixelMode, overlaid = view->asked & paint::Overlay;
  if (pixels) state.enterPixelView(), context.pixelMode = true;
  const Restore pass(context.passKind, PassKind::AtOnce);
  if (!overlaid) setDepthState(context, true, false);
  const uint16_t attributes = state.attributes;
  const bool plain = (attributes & (ModeBit::Wireframe | ModeBit::Monochrome)) == ModeBit::Wireframe;
  if (!plain) {
    state.attributes = ModeBit::Wireframe | ModeBit::Textures;
    if (settings().monochrome) state.attributes |= ModeBit::Monochrome;
    applyAttributes(state, view->asked);
  }
  {
    const Restore own(context.immediateHighlight, false);  // its colours let through what it points at
    DisplayList& list = *view->currentList;
    const Restore pen(list.pen(*view));
    list.pen(*view).clipSet = list.clips.base;
    const double angle = 0;
    const auto circle = [&](const MatSymb* looks, double r, int32_t filled) {
      list.pen(*view).matSymb = looks;
      rdi_displayArcEllipse2d(view, 0, place, &angle, nullptr, r, r, nullptr, nullptr, filled, 0);
    };
    const MatSymb* dark = rd_defineMatSymb(0x64000000, 0xA5FFFFFF, 1, 0);
    circle(dark, radius, 1);
    circle(dark, radius + 1, 0);
    circle(rd_defineMatSymb(0x14FFFFFF, 0xA5FFFFFF, 1, 0), radius, 0);
  }
  context.symbology = nullptr;
  if (!plain) {
    state.attributes = attributes;
    applyAttributes(state, view->asked);
  }
  flushImmediateElement(*view);
  if (!overlaid) setDepthState(context, windowOf(view)->depthWrite, windowOf(view)->depthTest);
  if (pixels) context.pixelMode = false, state.restoreDefinition();
}

int32_t rdi_selectViewlet(RDView* view, RDView* viewlet, int32_t flag) {
  if (!isLive(view)) return 13;
  if (viewlet == view) viewlet = nullptr;
  if (viewlet == view->currentViewlet) return 0;
  if ((viewlet && !rd_haveViewlet(view, viewlet)) || ViewInUse::of(view)) return 13;
  if (isCapturing(*view)) switchImmediateViewlet(*view, viewlet);
  if (!view->windowContext) return 0;
  if (view->windowContext->frameKind) {
    // What waits for a later paint would be drawn over the viewlet.
    RDView* const previous = target(view);
    flushImmediateElement(*previous);
    if (viewlet && !walkOf(*previous).later.empty()) paintDeferredPasses(openPaintOf(*previous), true);
    return switchFrameViewlet(*view, viewlet, flag != 0);
  }
  if (!viewlet) {
    view->currentViewlet = nullptr;
    return 0;
  }
  const int32_t status = layoutViewlets(*view, viewlet);
  view->currentViewlet = status == 0 ? viewlet : nullptr;
  return status;
}
