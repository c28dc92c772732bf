// The walk that paints a display list, entry by entry, and leaves for later passes what cannot be drawn yet.
#include <algorithm>
#include <cstddef>
#include <span>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/display_list.h"
#include "draw/depth_range.h"
#include "draw/look.h"
#include "draw/picture_run.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "frame/window_context.h"
#include "kelvor/rdkelvor.h"
#include "paint/clip_switch.h"
#include "paint/hosts_turn.h"
#include "paint/looks.h"
#include "paint/page_order.h"
#include "paint/placement.h"
#include "paint/ranges.h"
#include "paint/walk.h"
#include "platform/floats.h"
#include "platform/os.h"
#include "resources/color_table.h"
#include "resources/symbology.h"
#include "resources/texture.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/modes.h"

namespace {

// In DisplayContext::clipMode and the codes of clipVisibility: a clip cuts the element.
constexpr uint32_t cutBit = 0x10000000;

constexpr uint64_t all = ~uint64_t(0);  // entries of a group

bool hasTransparentColours(const ColorTable* table) {
  constexpr uint32_t opaque = 0xFFFFFF;
  return table && std::any_of(table->colors.begin(), table->colors.end(), [](uint32_t c) { return c > opaque; });
}

// In wireframe display an element can keep its edges to itself.
void setEdgeSwitches(RDDrawContext& context, const ElementRecord& record) {
  PassSwitches& pass = context.pass;
  if (context.renderState->wireframeDisplay && !context.locate.mode) {
    pass.visibleEdges = !(record.flags & ElementFlag::NoVisibleEdges);
    pass.hiddenEdges = !(record.flags & ElementFlag::NoHiddenEdges);
  } else {
    pass.hiddenEdges = pass.hiddenEdgeDefault;
  }
}

bool isDue(const Progress* progress) { return progress && progress->callback && counter() >= progress->deadline; }

// Asks the host, when it is time, and heeds what it or someone else has asked for.
bool stops(const Paint& paint) {
  const auto& [view, window, asked, progress] = paint;
  if (!window || settings().benchtest) return false;
  if (isDue(progress)) {
    const HostsTurn turn(view);
    view.drawContext.keptSurfaces.reset();  // the host may change elements
    // The mode that it sets is not for the elements that have their own.
    const auto exchange = [&] {
      if (view.renderState.ownMode) exchangeModes(view.renderState, asked);
    };
    exchange();
    const AtExit back(exchange);
    if (callHost(progress->callback)) {
      window->stop = 1;
    } else {
      progress->deadline = counter() + ticksPerSecond / 2;
    }
    if (view.drawContext.immediateElement) flushImmediateElement(view);
  }
  return window->stop;
}

void deferEntry(RDView& view, const DisplayEntry& entry) {
  RDDrawContext& context = view.drawContext;
  requestDeferredSlots(view, walkOf(view).later);
  for (uint32_t slot = 1; slot < EntrySlots::count; ++slot) {
    if (context.pass.requests[slot]) view.currentList->addToSlot(view, entry, slot);
    context.pass.requests[slot] = 0;
  }
}

// These have a pass of their own, whatever the lines and fills beside them need.
bool hasPictures(const ElementRecord& record) {
  if (record.flags & (ElementFlag::HasIcon | ElementFlag::HasImage)) return true;
  GeomByType kind;
  for (RDGeom* geometry = record.geometry; geometry; geometry = geometry->next)
    if (const GeomCode code = geometry->classify(kind); code == GeomCode::Mosaic || code == GeomCode::ImageTile)
      return true;
  return false;
}

// Whether nothing of an element is for now: choosePasses gives the pass that all of it waits for.
bool waitsAsWhole(const ElementRecord& record, int32_t pass) { return pass < 0 && pass >= -3 && !hasPictures(record); }

// One walk: over the main queue, or over a later pass.
class Traversal {
 public:
  Traversal(const Paint& paint, bool later, bool fromHead)
      : paint_(paint),
        view_(paint.view),
        context_(view_.drawContext),
        state_(view_.renderState),
        list_(*view_.currentList),
        walk_(paint.walk()),
        slot_(list_.currentSlot),
        place_(slot_ ? list_.paintCursor : walk_.at),
        later_(later),
        shows_(!later && !context_.vectorMode && !(paint.asked & (paint::Plot | paint::Export)) &&
               context_.shadowPass != ShadowPass::Volume) {
    list_.selectPasses(walk_.later);
    if (fromHead) place_ = nullptr;
    if (slot_ == 0 && !later) walk_.from = place_;
    // No light falls twice on what was there before.
    if (slot_ == 0 && context_.shadowPass == ShadowPass::Lit) place_ = walk_.from;
    if (shows_ && !place_ && !(paint.asked & (paint::Part | paint::NoPresent))) std::ranges::fill(shown_.seen, 0);
  }

  int32_t run() {
    if (context_.vectorMode) return sendPage();
    const auto wanted = [this, choosy = passesEntries()](EntryGroup& group) { return choosy ? wantedOf(group) : all; };
    forEachEntry(list_, place_, wanted, [this](DisplayEntry& entry) {
      if (entry.record->flags & ElementFlag::HasImage) {
        drawPictures();  // the host may delete their texture
        if (!askForTiles(view_, entry, place_)) return comeBack();
      }
      draw(entry);
      return finish(entry);
    });
    drawPictures();
    if (!aborted_ && !later_) place_ = list_.tail;
    return aborted_ ? 100 : 0;
  }

 private:
  int32_t sendPage() {
    PageOrder page(view_, place_, [this](DisplayEntry& entry, const Part& part) { draw(entry, part); });
    const Restore now(page_, &page);
    page.send([this] {
      aborted_ = stops(paint_);
      comeBack();
      return !aborted_;
    });
    return aborted_ ? 100 : 0;
  }

  // Whether in this walk all that an element can do out of sight is told by its group. Only the main queue has groups.
  bool passesEntries() const {
    if (context_.shadowPass == ShadowPass::Volume) return true;
    return !context_.vectorMode && !context_.meterPass && !state_.ownMode && !list_.captureCache &&
           !(state_.viewAttributes & ViewBit::SoftLines) && !(state_.edge.hiddenOptions & EdgeOption::Width);
  }

  // Which entries of a group need a visit, as forEachEntry takes it.
  uint64_t wantedOf(EntryGroup& group) {
    if (context_.shadowPass == ShadowPass::Volume) return mayCastShadow(group, context_) ? all : 0;
    const ClipSetEntry* clipSet = group.clipSet;
    // What is painted later in a part of the window is seen there.
    if (group.leavesMarks && !(paint_.asked & paint::Part)) return all;
    if (clipSet->fillSource || clipSet->stateBits & ClipState::Highlighted) return all;
    if (group.indexed && hasTransparentColours(context_.colourTable)) return all;
    uint64_t wanted = entriesInView(group, context_);
    if (wanted && !context_.edgesOn && !context_.damageRecord && !(state_.viewAttributes & ViewBit::SoftBoundaries) &&
        coversWholePixels() && liesBetweenPixels(group, context_))
      if (const EntryBoxes* const boxes = DisplayList::boxesOf(group)) {
        wanted &= ~boxes->faces;
        if (shows_) shown_.see(group);  // a click finds what lies near it
      }
    return wanted;
  }

  // Whether a face shows only where it covers the corner of a pixel.
  bool coversWholePixels() const {
    return context_.softTarget && !state_.wireframeDisplay && !context_.vectorMode &&
           context_.shadowPass != ShadowPass::Volume && !context_.solidOnly();
  }
  // Whether an element is too small to be seen.
  bool isLost(const ElementRecord& record) const {
    const PassSwitches& pass = context_.pass;
    if (!context_.betweenPixels || pass.visibleEdges || pass.hiddenEdges || pass.boundary || !coversWholePixels())
      return false;
    for (RDGeom* geometry = record.geometry; geometry; geometry = geometry->next)
      if (!isFaces(*geometry)) return false;
    return true;
  }

  // What the looks of single icons depend on.
  struct IconLook {
    const MatSymb* symbology = nullptr;  // null: the element is something else
    const ClipSetEntry* clipSet = nullptr;
    uint32_t priority = 0;
    bool highlighted = false;
    bool operator==(const IconLook&) const = default;
  };
  IconLook iconLookOf(const DisplayEntry& entry) const {
    const ElementRecord& record = *entry.record;
    if (!(record.flags & ElementFlag::HasIcon) || !record.geometry || record.geometry->next || context_.vectorMode ||
        context_.shadowPass || state_.ownMode || list_.captureCache)
      return {};
    GeomByType kind;
    if (record.geometry->classify(kind) != GeomCode::Icon) return {};
    return {entry.matSymb, entry.clipSet, entry.priority & ~uint32_t(EntryFlag::ClipMask | EntryFlag::NewKey),
            (record.flags & ElementFlag::Highlighted) != 0};
  }
  // Those that wait, before anything else changes how they look or is drawn.
  void drawPictures() {
    if (pictures_.empty()) return;
    const WholeSides sides(view_);
    pictures_.draw(context_);
  }

  // Lists that paint in turn keep nothing for later but highlights over everything else.
  bool waitsOnTop() const {
    return !later_ && state_.order != ListOrder::ByDepth && state_.highlightToOverlay &&
           context_.requestedState & state::Override && !(paint_.asked & paint::Export);
  }

  void draw(DisplayEntry& entry, const Part& part = Part::All) {
    const IconLook look = part == Part::All ? iconLookOf(entry) : IconLook{};  // pictures for the host wait for none
    const IconLook last = std::exchange(lastIcon_, {});
    const bool goesOn = look.symbology && look == last;
    if (!goesOn) drawPictures();
    ElementRecord& record = *entry.record;
    ClipSetEntry& clipSet = *entry.clipSet;
    if (later_ && !context_.shadowPass &&
        (context_.passKind == PassKind::Soft || context_.passKind >= PassKind::Blend)) {
      record.flags &= static_cast<uint16_t>(~ElementFlag::Held);
    }
    followClipSet(view_, clipSet);
    if (context_.skipDrawing || (!state_.wireframeDisplay && entry.matSymb->flags & symb::WireframeOnly)) return;
    if (shows_) shown_.see(entry);
    if (state_.ownMode && entry.passByte != state_.mode) selectMode(state_, entry.passByte, paint_.asked);

    takeLooks(context_, entry);
    if (paint_.asked & paint::Export && entry.id != context_.entryGroup) { context_.requestedState |= state::NewGroup; }

    uint32_t* const requests = context_.pass.requests;
    if (waitsOnTop()) {
      requests[overlaySlot] = 1;
      return deferEntry(view_, entry);
    }
    const int32_t pass = goesOn ? iconPass_ : context_.choosePasses();
    lastIcon_ = look, iconPass_ = pass;
    if (page_ && page_->turn().textsFollow) context_.pass.text = 0;
    if (part == Part::Pictures && state_.exports.curves && context_.fillTexture)  // they follow as paths
      context_.pass.outline = context_.pass.filledOutline = 0;
    if (part == Part::Borders) context_.pass.fill = 0;
    const bool defersWhole = !later_ && waitsAsWhole(record, pass);
    if (defersWhole) {
      requests[-pass] = 1;
      deferEntry(view_, entry);
    }
    if (!later_ && (!pass || defersWhole)) return;

    context_.entryGroup = entry.id;
    if (!enterElement(view_, entry)) return;
    const bool isOnTop = page_ && page_->turn().layer == PageTurn::overAll;
    const int32_t step = isOnTop ? std::numeric_limits<int32_t>::max() : entry.layer();
    // Where elements lie in layers, what is farther away may cover what casts a shadow.
    if (context_.shadowPass != ShadowPass::Volume)
      walk_.frontLayer = std::max(walk_.frontLayer, step);
    else if (step < walk_.frontLayer)
      context_.fx->setShadowOption(true);
    if (!context_.ignoreDepthOffset && step != context_.depthOffset) {
      context_.depthOffset = step;
      if (!context_.vectorMode) applyDepthOffset(context_);
    }
    if (isLost(record)) return;
    if (!later_) walk_.followsLines |= walk_.later.queues[softSlot - 1].head != nullptr;
    for (uint32_t slot = 1; slot < EntrySlots::count; ++slot) requests[slot] = 0;
    if (part == Part::All && page_ && page_->sendPictures(entry, part)) return;
    const Restore taker(context_.pictures, look.symbology ? &pictures_ : nullptr);
    if (record.flags & ElementFlag::HasImage)
      drawWithImages(view_, entry, part);
    else
      drawGeometry(view_, record, part);
    if (!later_ && (requests[softSlot] || requests[transparentSlot] || requests[overlaySlot])) {
      deferEntry(view_, entry);
    }
  }

  Walk finish(DisplayEntry& entry) {
    if (!entry.queueNext) return Walk::Next;
    // The host may change the list while it is asked; the list keeps the place valid.
    place_ = &entry;
    if (isDue(paint_.progress)) drawPictures();
    aborted_ = stops(paint_);
    return aborted_ ? Walk::Stop : comeBack();
  }

  // The host may have painted another view with this list.
  Walk comeBack() {
    list_.selectPasses(walk_.later);
    list_.selectSlot(slot_);
    return Walk::Reread;
  }

  const Paint paint_;
  RDView& view_;
  RDDrawContext& context_;
  RDRenderState& state_;
  DisplayList& list_;
  PaintWalk& walk_;
  const uint32_t slot_;
  DisplayEntry*& place_;
  const bool later_;
  const bool shows_;  // in the window, where the host clicks
  ShownList& shown_ = list_.shownIn(view_);
  bool aborted_ = false;
  PictureRun pictures_;  // of icons that look like the last one
  IconLook lastIcon_;
  int32_t iconPass_ = 0;
  PageOrder* page_ = nullptr;  // of vector output
};

// With what follows it: its groups of faces, or its first points.
void fetchAhead(const RDGeom* next, size_t lines) {
  for (size_t line = 0; line < lines; ++line) __builtin_prefetch(reinterpret_cast<const std::byte*>(next) + 64 * line);
}
// Records lie scattered once a drawing was edited, and so does what they hold: half of a walk would be waiting for
// them.
void fetchAhead(const DisplayEntry& next) {
  if (next.queueNext) __builtin_prefetch(next.queueNext->record);
  if (next.record) fetchAhead(next.record->geometry, 5);
  __builtin_prefetch(next.matSymb);
}
// Those of the entries of a group that are wanted: one entry ahead is too late where the visits are short.
void fetchRecords(const EntryGroup& group, uint64_t wanted) {
  for (const DisplayEntry* entry = group.first; wanted && entry != group.last; entry = entry->queueNext, wanted >>= 1)
    if (wanted & 1) __builtin_prefetch(entry->record);
}

}  // namespace

void forEachEntry(DisplayList& list, DisplayEntry*& place, FunctionRef<uint64_t(EntryGroup&)> wanted,
                  FunctionRef<Walk(DisplayEntry&)> visit) {
  DisplayEntry* previous = place;
  DisplayEntry* entry = previous ? previous->queueNext : list.head;
  uint64_t bits = all;   // of the next entries in their group
  uint32_t changes = 0;  // of the group when they were found
  const auto choose = [&](EntryGroup& group) {
    list.measure(group);
    bits = wanted(group), changes = group.changes;
    return bits != 0;
  };
  const auto pass = [&] { bits = uint64_t(int64_t(bits) >> 1); };  // where there are more than 64, none is left out
  if (EntryGroup* const group = entry ? list.groupOf(*entry) : nullptr; group && entry != group->first)
    if (choose(*group))
      for (const DisplayEntry* before = group->first; before != entry; before = before->queueNext) pass();
  while (entry) {
    if (EntryGroup* group = list.groupOf(*entry)) {
      if (entry == group->first) {
        for (; group; group = list.groupAfter(*group)) {
          if (choose(*group)) break;
          previous = group->last;
        }
        if (!group) return;
        entry = group->first;
        fetchRecords(*group, bits);
      } else if (group->changes != changes) {
        bits = all;
      } else if (!bits) {
        previous = group->last;
        entry = previous->queueNext;
        continue;
      }
    }
    if (entry->queueNext) fetchAhead(*entry->queueNext);
    if (entry->isDead()) {
      entry = list.removeAfter(previous);
      continue;
    }
    const bool passes = entry->isHidden() || !(bits & 1);
    pass();
    const Walk next = passes ? Walk::Next : visit(*entry);
    if (next == Walk::Stop) return;
    previous = next == Walk::Reread ? place : entry;
    entry = previous ? previous->queueNext : list.head;
  }
}

WholeSides::WholeSides(RDView& view) {
  const RDDrawContext& context = view.drawContext;
  const bool partial = view.frame.isPart && !(view.asked & paint::Export);
  const bool usual = !context.pixelMode && !context.locate.mode;
  state_ = partial && usual ? &view.renderState : nullptr;
  swap();
}

void WholeSides::swap() {
  if (state_) std::swap_ranges(state_->planes, state_->planes + 4, state_->savedPlanes);
}

void drawGeometry(RDView& view, const ElementRecord& record, const Part& part) {
  const WholeSides sides(view);
  for (RDGeom* geometry = part.firstOf(record); geometry != part.end; geometry = geometry->next) {
    if (geometry->next) fetchAhead(geometry->next, 3);
    if (belongsTo(part, view.drawContext, *geometry)) geometry = geometry->drawRun(view.drawContext);
  }
}

void followClipSet(RDView& view, const ClipSetEntry& clipSet) {
  RDDrawContext& context = view.drawContext;
  if (clipSet.fillSource != context.activeClipSet) switchClipSet(view, clipSet.fillSource);
}

bool isHighlighted(const DisplayEntry& entry) {
  return entry.priority & EntryFlag::Highlighted || entry.record->flags & ElementFlag::Highlighted ||
         entry.clipSet->stateBits & ClipState::Highlighted;
}

uint32_t overrideRequest(const RDDrawContext& context, bool highlighted) {
  const uint32_t constant = context.requestedState & state::ConstantColour;
  if (constant || !highlighted) return constant;
  return context.renderState->highlightSymbology ? uint32_t(state::Override) : uint32_t(state::Highlighted);
}

bool enterElement(RDView& view, DisplayEntry& entry) {
  return enterElement(view, *entry.record, originOf(entry).z, *entry.clipSet, &entry, nullptr);
}

bool enterElement(RDView& view, ElementRecord& record, double z, ClipSetEntry& clipSet, DisplayEntry* entry,
                  BoundingRangeRecord* around) {
  RDDrawContext& context = view.drawContext;
  context.element = &record;
  context.partAlone = entry && entry->alone;
  setEdgeSwitches(context, record);
  const double origin[] = {record.origin.x, record.origin.y, record.is2d() ? z + clipSet.depthOffset : z};
  prepareElement(context, &clipSet, origin);

  if (context.locate.mode)
    context.insideView = context.subPixel = false;
  else if (!(context.shadowPass == ShadowPass::Volume ? mayCastShadow(record, context)
                                                      : classifyRange(record, context, around)))
    return false;
  context.displayContext->clipMode = 0;
  if (PlaneSet* planes = cuttingPlanes(context, clipSet.planeSets); planes && !setRasterClip(view.renderState, true)) {
    const bool icons = record.flags & ElementFlag::HasIcon;  // whose size changes with the view
    uint32_t clip = 0;
    if (entry && !context.openPlanes && !icons) {
      clip = clipVisibility(view.renderState, *entry);
    } else if (context.pixelMode) {
      clip = Visibility::Crossing;  // the planes of the clip set lie where the root transform places them
    } else {
      RangeRecord range = icons ? withIcons(record, context) : record;
      range.origin.z = z;
      ClipSetEntry cut = clipSet;
      cut.planeSets = planes;
      clip = classifyRangeInClip(view.renderState, range, cut, context.symbology ? *context.symbology : defaultMatSymb);
    }
    // Of wide lines beside a filled clip the cursor may find a part.
    if (clip == Visibility::Outside && context.locate.mode && context.openPlanes) clip = Visibility::Crossing;
    if (clip == Visibility::Outside) return false;
    context.displayContext->clipMode = clip & cutBit;
    if (clip & cutBit && context.shadowPass == ShadowPass::Volume) seeWholeRange(record, context);
  }
  return true;
}

int32_t traverseElements(const Paint& paint) {
  int32_t status = 0;
  const bool fromHead = paint.asked & (paint::NoPresent | paint::FromHead);
  if (paint.asked & paint::MainQueue) status = Traversal(paint, false, fromHead).run();
  leaveClips(paint.view);
  // Lines that waited for the faces may take as long as all before them.
  const RDDrawContext& context = paint.view.drawContext;
  const bool asks = paint.progress && paint.asked & paint::MainQueue && context.softTarget && !context.shadowPass;
  while (asks && !status && context.softTarget->paintSomeLines())
    if (stops(paint)) status = 100;
  return status;
}

int32_t traversePass(const Paint& paint) {
  RDDrawContext& context = paint.view.drawContext;
  DisplayList& list = *paint.view.currentList;
  const uint32_t slot = context.deferredPass;
  list.selectPasses(paint.walk().later);
  context.symbology = nullptr;
  const bool inOrder = slot == overlaySlot || (slot == softSlot && paint.view.renderState.sortsGlass());
  const Restore level(context.overlayLevel, context.overlayLevel + inOrder);

  list.selectSlot(slot);
  const int32_t status = Traversal(paint, true, true).run();
  leaveClips(paint.view);
  for (uint32_t& request : context.pass.requests) request = 0;
  return status;
}

bool prepareRecord(RDView* view, ElementRecord* record, const double* depth) {
  RDDrawContext& context = view->drawContext;
  const RDRenderState& state = view->renderState;
  DisplayList& list = *view->currentList;
  if (!context.fx || view->frame.isOutside) return false;  // no frame, locate or export of this very view is open

  const Pen& pen = list.pen(*view);
  ClipSetEntry& clipSet = *pen.clipSet;
  const MatSymb* symbology = nullptr;  // clips and frames are solid, whatever their elements look like
  const bool highlighted = context.immediateHighlight || record->flags & ElementFlag::Highlighted ||
                           clipSet.stateBits & ClipState::Highlighted;
  const uint32_t request = overrideRequest(context, highlighted && !context.solidOnly());
  if (!context.drawingClipMask) {
    followClipSet(*view, clipSet);
    if (context.skipDrawing) return false;
  }
  if (!context.solidOnly()) {
    const auto shown = symbologyOf(list, pen, *record);
    if (!shown || (!state.wireframeDisplay && (*shown)->flags & symb::WireframeOnly)) return false;
    symbology = *shown;
  }
  useSymbology(context, resolveSymbology(context, symbology, request & state::Override));
  context.resolvedList.merge = ~pen.overrideMask;  // immediate geometry resolves its own again
  context.requestedState = request;
  if (const int32_t pass = context.locate.mode ? 1 : context.choosePasses(); waitsAsWhole(*record, pass)) {
    context.pass.requests[-pass] = 1;
    return false;
  }
  const double z = depth && record->is2d() ? *depth : record->origin.z;
  const bool visible = enterElement(*view, *record, z, clipSet, nullptr, list.shownIn(*view).ranges.top());
  if (visible && view->asked & paint::IntoTexture) {  // a drawing becomes a texture
    const uint32_t flags = context.symbology->flags;
    if (flags & (symb::LineWhite | symb::FillWhite)) context.whites |= ColorBlock::HasWhite;
    if (flags & (symb::LineTableWhite | symb::FillTableWhite)) context.whites |= ColorBlock::HasTableWhite;
  }
  return visible;
}

void drawElementNow(RDView* view, ElementRecord* from, const double* depth) {
  constexpr int mask = StencilBit::BlankArea;
  constexpr auto noColour = RDGlib::Colourless::BlankArea;
  RDDrawContext& context = view->drawContext;
  RDGlib& glib = *context.glib;
  context.stencilDrawState = 3;
  glib.endStencil(mask);
  const bool covers = !(context.requestedState & state::Override);
  if (covers) glib.beginNoColorPass(noColour);
  for (ElementRecord& record : records(from)) {
    if (!prepareRecord(view, &record, depth)) continue;
    if (context.stencilDrawState == 3 && !(context.symbology->flags & symb::Blank)) {
      glib.endNoColorPass(noColour);
      glib.setupStencil(mask, 0);
      context.stencilDrawState = 4;
    }
    drawGeometry(*view, record);
  }
  glib.endStencil(mask);
  glib.endNoColorPass(noColour);
  context.stencilDrawState = 0;
}
