// What a host does with the display lists of a view: elements, clips and symbology tables.
#include "displaylist/builder.h"
#include "displaylist/clip_buffer.h"
#include "displaylist/display_list.h"
#include "rendara/displaylist.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

// What has been drawn at once belongs under the clip set that is current now.
DisplayList* listToPush(RDView* view) {
  RDView* to = target(view);
  if (!to || !to->currentList) return nullptr;
  flushImmediateElement(*to);
  return to->currentList;
}

// The clip set under which a live view lists and draws now.
ClipSetEntry*& clipSetOf(RDView* view) {
  const RDView& to = *target(view);
  return to.currentList->pen(to).clipSet;
}

// Nothing may be drawn at once any more in a clip that goes. The host of an export may end those that it has pushed
// amid an element.
void leaveClip(RDView& view) {
  if (!view.drawContext.vectorMode) switchClipSet(view, nullptr);
}

DisplayList* listToPopAll(RDView* view) {
  DisplayList* const list = listToPush(view);
  if (!list) return list;
  RDView& to = *target(view);
  if (list->pen(to).clipSet == list->clips.base) return list;
  if (to.drawContext.activeClipSet) leaveClip(to);
  return list;
}

// Whether entries lie under the clips that a host names. Of an element with thousands of instances one is meant mostly.
class ClipFilter {
 public:
  ClipFilter(const DisplayList& list, const uint32_t* ids) : ids_(ids && *ids ? ids : nullptr) {
    if (ids_) only_ = list.clips.onlySet(ids_);
  }
  bool operator()(const DisplayEntry& entry) const {
    return !ids_ || (only_ ? entry.clipSet == *only_ : clipSetMatchesIds(entry.clipSet, ids_));
  }
  // The one clip set under which they lie, if there is no other; null when there is none.
  const std::optional<const ClipSetEntry*>& only() const { return only_; }
  // Visits the entries of an element that lie there.
  void forEachOf(DisplayList& list, uint32_t id, FunctionRef<void(DisplayEntry&)> visit) const {
    if (only_) return list.forEachUnder(id, *only_, visit);
    list.forEachOf(id, [&](DisplayEntry& entry) {
      if ((*this)(entry)) visit(entry);
    });
  }

 private:
  const uint32_t* ids_;
  std::optional<const ClipSetEntry*> only_;
};

}  // namespace

// Caches, whose elements a capture may keep.

RDCache* rd_createTransientCache(void) { return createTransientCache(findCaptureCache()); }

void rd_resetCache(RDCache* cache) {
  if (!isLive(cache) || cache->owned || cache->inPaint) return;
  if (!DeletionsWait::now() && !captureInProgress()) cache->reset();
}

// Elements in views.

void rd_selectMainList(RDView* view) {
  if (!isLive(view)) return;
  if (!view->mainList) view->mainList = std::make_shared<DisplayList>();
  if (view->currentList != view->mainList.get()) view->renderState.tone.current = 0;  // it has other lights
  view->currentList = view->mainList.get();
}

void rd_selectAltList(RDView* view) {
  if (!isLive(view)) return;
  if (!view->mainList) rd_selectMainList(view);
  if (!view->altList) view->altList = std::make_shared<DisplayList>(view->mainList);
  const DisplayList& from = *view->mainList;
  DisplayList& to = *view->altList;
  const auto copied = [&](const ClipSetEntry* entry) { return entry ? to.clips.copyChain(entry) : nullptr; };
  const Pen& pen = view->mainList->pen(*view);
  Pen& own = to.pen(*view);
  to.clips.popAllToBase(own.clipSet);
  if (ClipSetEntry* const current = copied(pen.clipSet)) own.clipSet = current;
  to.lights.clear();
  for (const LightRecord* light = from.lights.head(); light; light = light->next)
    to.lights.append(*light)->clipSet = copied(light->clipSet);
  own.matSymb = pen.matSymb;
  for (const auto& [key, symbology] : from.currentMultiMatTable->entries)
    if (key == 0 && to.currentMultiMatTable == &to.ownMultiMatTable)
      own.matSymb = symbology;
    else
      to.currentMultiMatTable->setEntry(key, symbology);
  view->renderState.tone.current = 0;
  view->currentList = &to;
}

void rd_assignElementToView(RDView* view, RDElement* element, uint32_t flags) {
  RDView* to = target(view);
  if (!to || !to->currentList || !cacheOfElement(element)) return;
  DisplayList& list = *to->currentList;
  const uint32_t slot = list.currentSlot;  // another one while a paint calls the host
  list.selectSlot(0);
  if (!list.head && to->renderState.listAttributes & ListBit::Sorted) list.requestSortedSlot(0);
  assignElementToList(*to, element, element->id, nullptr, nullptr,
                      flags & (AssignFlag::Hidden | AssignFlag::Highlighted));
  list.selectSlot(slot);
}

int32_t rd_checkElementIDInView(RDView* view, uint32_t id, const uint32_t* clip_ids) {
  DisplayList* const list = listOf(view);
  if (!list) return 0;
  int32_t found = 0;
  ClipFilter(*list, clip_ids).forEachOf(*list, id, [&](const DisplayEntry&) { found = 1; });
  return found;
}

int32_t rd_findElemHInView(RDView* view, uint32_t id, const uint32_t* clip_ids, uint32_t maximum,
                           RDElement** elements) {
  DisplayList* const list = listOf(view);
  if (!list) return 0;
  uint32_t n = 0;
  ClipFilter(*list, clip_ids).forEachOf(*list, id, [&](const DisplayEntry& entry) {
    if (entry.record->flags & ElementFlag::SubElement) return;
    if (elements && n < maximum) elements[n] = entry.record;
    ++n;
  });
  return int32_t(n);
}

int32_t rd_selectElementIDsInView(RDView* view, uint32_t count, const uint32_t* ids, const uint32_t* clip_ids,
                                  uint32_t flags) {
  DisplayList* const list = listOf(view);
  if (!list) return 0;
  int32_t changed = 0;
  const ClipFilter chosen(*list, clip_ids);
  for (uint32_t i = 0; ids && i < count; ++i)
    chosen.forEachOf(*list, ids[i], [&](DisplayEntry& entry) {
      list->changeGroupOf(entry);
      entry.select(flags);
      changed = 1;
    });
  if (changed) list->alter();
  return changed;
}

int32_t rd_removeElementIDFromView(RDView* view, uint32_t id, const uint32_t* clip_ids) {
  RDView* to = target(view);
  if (!to || !to->currentList) return 0;
  DisplayList& list = *to->currentList;
  const ClipFilter matches(list, clip_ids);
  const auto chosen = [&](const DisplayEntry& entry) { return entry.id == id && matches(entry); };
  list.removeFromPaints(id, chosen);  // nor is it drawn in a later pass
  return matches.only() ? list.removeUnder(id, *matches.only()) != nullptr : list.remove(id, chosen);
}

// Clips.

void rd_defineClip(RDView* view, uint32_t id, const ClipDefinitionPiece* definition) {
  if (DisplayList* list = listOf(view)) list->clips.defineBoundary(*clipSetOf(view), id, definition, nullptr);
}
void rd_defineClipFill(RDView* view, uint32_t id, RDElement* element) {
  DisplayList* list = listOf(view);
  if (list && cacheOfElement(element)) list->clips.defineBoundary(*clipSetOf(view), id, nullptr, element);
}
void rd_defineTransClip(RDView* view, uint32_t id, int32_t frame_mode, const double* transform, double depth_offset,
                        const ClipDefinitionPiece* definition) {
  if (DisplayList* list = listOf(view))
    list->clips.define(*clipSetOf(view), id, {uint16_t(frame_mode), transform, depth_offset, definition, nullptr});
}
void rd_defineTransClipFill(RDView* view, uint32_t id, int32_t frame_mode, const double* transform, double depth_offset,
                            RDElement* element) {
  if (DisplayList* list = listOf(view))
    list->clips.define(
        *clipSetOf(view), id,
        {uint16_t(frame_mode), transform, depth_offset, nullptr, cacheOfElement(element) ? element : nullptr});
}

int32_t rd_pushTransClip(RDView* view, uint32_t id) {
  DisplayList* list = listToPush(view);
  return list && list->clips.push(clipSetOf(view), id);
}
void rd_popTransClip(RDView* view) {
  DisplayList* list = listToPush(view);
  if (!list) return;
  RDView& to = *target(view);
  ClipSetEntry* entry = clipSetOf(view);
  if (entry != list->clips.base && entry->fillSource == entry && to.drawContext.activeClipSet == entry) leaveClip(to);
  list->clips.pop(clipSetOf(view));
}
void rd_popAll(RDView* view) {
  if (DisplayList* list = listToPopAll(view)) list->clips.popAllToBase(clipSetOf(view));
}
void rd_defineRootTransform(RDView* view, const double* transform) {
  if (DisplayList* list = listToPopAll(view)) list->clips.defineRootTransform(transform);
}
int32_t rd_highlightTransClip(RDView* view, uint32_t id, int32_t on) {
  DisplayList* list = listOf(view);
  return list && list->clips.highlight(id, on != 0);
}

void rdi_pushTransClip(RDView* view, int32_t frame_mode, const double* transform, double depth_offset,
                       const ClipDefinitionPiece* definition) {
  if (DisplayList* list = listToPush(view))
    list->clips.pushTemporary(clipSetOf(view), {uint16_t(frame_mode), transform, depth_offset, definition, nullptr});
}
void rdi_pushTransClipFill(RDView* view, int32_t frame_mode, const double* transform, double depth_offset,
                           RDElement* element) {
  DisplayList* list = listToPush(view);
  if (!list) return;
  ElementRecord* copy = cacheOfElement(element) ? list->bounds().copyElement(*element) : nullptr;
  list->clips.pushTemporary(clipSetOf(view), {uint16_t(frame_mode), transform, depth_offset, nullptr, copy});
}

int32_t rd_checkIntersectClipSet(RDView* view, const double* point, const double* direction) {
  RDView* to = target(view);
  if (!to || !to->currentList || !point) return 0;
  const Vec3d p = {point[0], point[1], point[2]};
  const Vec3d r = direction ? Vec3d{direction[0], direction[1], direction[2]} : Vec3d{};
  return meetsClipSet(to->renderState, *clipSetOf(view), p, r);
}
uint32_t rd_getSizeCurrentClipSet(RDView* view) {
  DisplayList* list = listOf(view);
  return list ? clipBufferSize(clipSetOf(view)->planeSets) : 0;
}
ClipDefinitionPiece* rd_getCurrentClipSet(RDView* view, uint32_t size, void* buffer) {
  RDView* to = target(view);
  if (!to || !to->currentList || !buffer) return nullptr;
  return writeClipBuffer(to->renderState.def, clipSetOf(view)->planeSets, size, buffer);
}

// Symbology tables.

void rd_selectMultiMatTable(RDView* view, RDMultiMatTable* table) {
  DisplayList* list = listOf(view);
  if (list && (!table || isLive(table))) list->currentMultiMatTable = table ? table : &list->ownMultiMatTable;
}
