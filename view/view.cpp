#include "view/view.h"

#include <unordered_set>
#include <utility>

#include "display/display_context.h"
#include "displaylist/display_list.h"
#include "system/settings.h"
#include "frame/window_context.h"
#include "rendara/displaylist.h"
#include "rendara/frame.h"
#include "rendara/view.h"
#include "resources/texture.h"
#include "paint/paint.h"

namespace {

RDView* firstView = nullptr;
ViewInUse* innermostUse = nullptr;

// Every view there is, viewlets too: handles are looked up here before they are read.
std::unordered_set<const RDView*>& liveViews() {
  static auto* const views = new std::unordered_set<const RDView*>;
  return *views;
}

const RDView* topOf(const RDView* view) {
  while (view->parent) view = view->parent;
  return view;
}

// Takes a view out of the chain that starts at `link`.
bool unlink(RDView*& link, RDView& view, RDView* RDView::*next) {
  for (RDView** at = &link; *at; at = &((*at)->*next)) {
    if (*at != &view) continue;
    *at = view.*next;
    view.*next = nullptr;
    return true;
  }
  return false;
}

// Takes a view out of the chain that it is in.
void leaveChain(RDView& view) {
  if (!view.parent) {
    unlink(firstView, view, &RDView::next);
    return;
  }
  if (view.parent->currentViewlet == &view) view.parent->currentViewlet = nullptr;
  unlink(view.parent->firstViewlet, view, &RDView::nextSibling);
}

bool deleteAllLater = false;

}  // namespace

RDView::RDView() {
  renderState.drawContext = &drawContext;
  drawContext.renderState = &renderState;
  renderState.noBoundingRanges = settings().nobrange;
  liveViews().insert(this);
}

RDView::~RDView() {
  forEachViewlet(*this, [](RDView& viewlet) { delete &viewlet; });
  freeViewTransientTextures(this, true);
  delete drawContext.displayContext;
  liveViews().erase(this);
}

bool isLive(const RDView* view) { return view && liveViews().contains(view); }

RDView* target(RDView* view) {
  if (!isLive(view)) return nullptr;
  return view->currentViewlet ? view->currentViewlet : view;
}

RDWindowContext* windowOf(const RDView* view) {
  for (; view; view = view->parent)
    if (view->windowContext) return view->windowContext.get();
  return nullptr;
}

RDView* firstTopLevelView() { return firstView; }

void attachTo(RDView& view, RDView* parent) {
  leaveChain(view);
  view.parent = parent;
  if (parent) {
    RDView** end = &parent->firstViewlet;
    while (*end) end = &(*end)->nextSibling;
    *end = &view;
  } else {
    view.next = firstView;
    firstView = &view;
  }
}

void destroyView(RDView* view) {
  leaveChain(*view);
  delete view;
}

ViewInUse::ViewInUse(RDView* view) : view_(view), outer_(innermostUse) { innermostUse = this; }

ViewInUse::~ViewInUse() {
  innermostUse = outer_;
  if (isLive(view_) && !view_->parent && view_->deletePending && !of(view_)) destroyView(view_);
  if (!innermostUse && std::exchange(deleteAllLater, false)) rd_deleteAll();
}

bool ViewInUse::of(const RDView* view) {
  for (const ViewInUse* use = innermostUse; use; use = use->outer_)
    if (isLive(use->view_) && topOf(use->view_) == topOf(view)) return true;
  return false;
}

RDView* rd_createView() {
  auto* const view = new RDView;
  view->next = firstView;
  firstView = view;
  rd_selectMainList(view);
  view->renderState.applyAttributes(0);
  view->drawContext.displayContext = new DisplayContext(view->drawContext);
  return view;
}

void rd_deleteView(RDView* view) {
  if (!isLive(view)) return;
  // A viewlet goes with the next reset of its parent, a view that is being painted at the end of the paint.
  if (view->parent || ViewInUse::of(view)) {
    view->deletePending = true;
    if (RDWindowContext* const window = windowOf(view); window && !view->parent) window->stop = true;
    return;
  }
  closeOpenFrame(*view);
  destroyView(view);
}

void deleteAllViews() {
  for (RDView *view = firstView, *next; view; view = next) {
    next = view->next;
    rd_deleteView(view);
  }
}

bool postponeDeleteAll() {
  if (!innermostUse) return false;
  deleteAllLater = true;
  for (RDView* view = firstView; view; view = view->next)
    if (RDWindowContext* const window = view->windowContext.get()) window->stop = true;
  return true;
}
