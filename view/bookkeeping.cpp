// What is left to paint, the ids in a view, and its attribute words.

#include <utility>

#include "displaylist/display_list.h"
#include "frame/window_context.h"
#include "rendara/view.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

ShownList& shownBy(const RDView& view) { return view.currentList->shownIn(view); }

bool hasUnpainted(const RDView& view) {
  const DisplayList& list = *view.currentList;
  const ShownList& shown = shownBy(view);
  if (shown.unmarked) return list.head;
  return shown.whole.at != list.tail || shown.whole.isStopped() || !shown.missed.empty();
}

}  // namespace

void rd_bookmark(RDView* view, uint32_t viewlets, uint32_t on) {
  if (!isLive(view) || ViewInUse::of(view)) return;  // a paint keeps its place there
  const auto forEachMeant = [&](FunctionRef<void(const RDView&)> f) {
    f(*view);
    if (viewlets && view->windowContext) forEachViewlet(*view, f);
  };
  // What was unpainted before a search is so after it, whether the host has asked for anything or not.
  bool takesBack = false;
  forEachMeant([&](const RDView& each) {
    ShownList& shown = shownBy(each);
    takesBack = std::exchange(shown.unmarked, !on) || takesBack;
    shown.bookmark = on ? shown.whole.at : nullptr;
  });
  if (!on || takesBack) return;
  forEachMeant([](const RDView& each) {
    ShownList& shown = shownBy(each);
    shown.bookmark = shown.whole.at = each.currentList->tail;
    shown.whole.begun = shown.whole.done = true;
    shown.missed.clear();
  });
}

int32_t rd_needsPaint(RDView* view) {
  if (!isLive(view)) return 0;
  bool needed = hasUnpainted(*view);
  if (const RDWindowContext* const window = view->windowContext.get()) {
    needed = needed || window->shown.owes() || !window->canGoOn();
    forEachViewlet(*view, [&](RDView& viewlet) { needed = needed || hasUnpainted(viewlet); });
  }
  return needed;
}

int32_t rd_findElementIDsInView(RDView* view, const uint32_t* clips, uint32_t kind, uint32_t maximum, uint32_t* ids) {
  if (!isLive(view)) return 0;
  DisplayList& list = *view->currentList;
  const uint32_t wanted = kind == 1 ? EntryFlag::Hidden : kind == 2 ? EntryFlag::Highlighted : 0u;
  uint32_t count = 0;
  DisplayEntry*& bookmark = list.shownIn(*view).bookmark;
  DisplayEntry* previous = bookmark;
  DisplayEntry* entry = previous ? previous->queueNext : list.head;
  while (entry) {
    if (entry->isDead()) {
      entry = list.removeAfter(previous);
      continue;
    }
    const bool chosen = (entry->priority & (EntryFlag::Hidden | EntryFlag::Highlighted)) == wanted;
    if (chosen && (!clips || clipSetMatchesIds(entry->clipSet, clips))) {
      if (maximum && ids) ids[count] = entry->id;
      if (++count == maximum) {
        if (!ViewInUse::of(view)) bookmark = entry;
        break;
      }
    }
    previous = entry;
    entry = entry->queueNext;
  }
  return int32_t(count);
}

uint32_t rd_getViewAttributes(RDView* view) {
  const RDView* const place = target(view);
  return place ? place->renderState.viewAttributes : 0;
}

uint32_t rd_setViewAttributes(RDView* view, uint32_t attributes) {
  RDView* const place = target(view);
  if (!place) return 0;
  flushImmediateElement(*place);
  const RDWindowContext* const window = windowOf(place);
  if (place->asked || (window && window->frameKind)) attributes &= ~(ViewBit::SoftLines | ViewBit::InOrder);
  place->renderState.modeChanged = true;
  place->renderState.viewAttributes = attributes;
  return attributes;
}

uint32_t rd_getDispListAttributes(RDView* view) {
  return isLive(view) ? view->renderState.listAttributes & ~ListBit::Unset : 0;
}

intptr_t rd_setDispListAttributes(RDView* view, uint32_t attributes) {
  if (isLive(view)) view->renderState.listAttributes = attributes;
  return reinterpret_cast<intptr_t>(view);
}
