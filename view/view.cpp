#include "view/view.h"
#include "frame/binding.h"
#include "frame/graphics_context.h"
#include "resources/symbology.h"

#include <unordered_set>
#include <utility>

#include "display/display_context.h"
#include "displaylist/display_list.h"
#include "frame/window_context.h"
#include "rendara/displaylist.h"
#include "rendara/frame.h"
#include "rendara/view.h"
#include "resources/image.h"
#include "resources/texture.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/modes.h"
#include "view/trim.h"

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

// Does what a host asked for while the view was in use.
void endPending(RDView& view) {
  forEachViewlet(view, [&](RDView& viewlet) {
    if (viewlet.detachPending) rd_detachViewlet(&view, &viewlet);
  });
  if (view.deletePending) destroyView(&view);
}

bool deleteAllLater = false;
bool captureActive = false;

}  // namespace

RDView::RDView() {
  renderState.drawContext = &drawContext;
  drawContext.renderState = &renderState;
  renderState.noBoundingRanges = settings().nobrange;
  liveViews().insert(this);
}

RDView::~RDView() {
  forEachViewlet(*this, [](RDView& viewlet) { delete &viewlet; });
  freeViewTransientTextures(this);
  forgetTileValues(&renderState);
  forgetLists(*this);
  delete drawContext.displayContext;
  liveViews().erase(this);
}

bool isLive(const RDView* view) { return view && liveViews().contains(view); }

RDView* target(RDView* view) {
  if (!isLive(view)) return nullptr;
  return view->currentViewlet ? view->currentViewlet : view;
}

RDView* firstTopLevelView() { return firstView; }

void forEachView(FunctionRef<void(const RDView&)> visit) {
  for (const RDView* view : liveViews()) visit(*view);
}

void attachTo(RDView& view, RDView* parent) {
  leaveChain(view);
  view.parent = parent;
  view.renderState.seen = {};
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
  freeUnheldElements();
}

ViewInUse::ViewInUse(RDView* view) : view_(view), outer_(innermostUse) { innermostUse = this; }

ViewInUse::~ViewInUse() {
  innermostUse = outer_;
  if (isLive(view_) && !of(view_)) endPending(view_->parent ? *view_->parent : *view_);
  if (!innermostUse && std::exchange(deleteAllLater, false)) rd_deleteAll();
  trimResources();
}

bool ViewInUse::of(const RDView* view) {
  for (const ViewInUse* use = innermostUse; use; use = use->outer_)
    if (isLive(use->view_) && topOf(use->view_) == topOf(view)) return true;
  return false;
}

bool ViewInUse::any() { return innermostUse != nullptr; }

void prepareView(RDView& view) {
  rd_selectMainList(&view);
  applyAttributes(view.renderState, 0);
  view.drawContext.displayContext = new DisplayContext(view.drawContext);
}

RDView* rd_createView() {
  auto view = std::make_unique<RDView>();
  prepareView(*view);
  view->next = firstView;
  return firstView = view.release();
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
  deleteTextureView();
}

bool postponeDeleteAll() {
  if (!innermostUse) return false;
  deleteAllLater = true;
  for (RDView* view = firstView; view; view = view->next)
    if (RDWindowContext* const window = view->windowContext.get()) window->stop = true;
  return true;
}

std::unique_ptr<TextureRecord> newTransientRasterTexture(int32_t rowBytes, int32_t width, int32_t height, bool alpha,
                                                         uint32_t format, const void* texels) {
  auto texture = std::make_unique<TextureRecord>();
  texture->kind = TextureKind::TransientRaster;
  const TextureRecord::Source source{.rowBytes = rowBytes,
                                     .width = width,
                                     .height = height,
                                     .storageWidth = storageSize(width),
                                     .storageHeight = storageSize(height),
                                     .alpha = alpha,
                                     .format = format,
                                     .texels = texels};
  return texture->load(source) ? std::move(texture) : nullptr;
}

TextureRecord* keepTransientTexture(RDView& view, std::unique_ptr<TextureRecord> texture) {
  texture->next = view.transientTextures;
  return view.transientTextures = texture.release();
}

void freeViewTransientTextures(RDView* view) {
  while (TextureRecord* texture = view->transientTextures) {
    view->transientTextures = texture->next;
    delete texture;
  }
}

bool captureInProgress() { return captureActive; }

void setCaptureInProgress(bool on) { captureActive = on; }

Cache* findCaptureCache() {
  if (!captureInProgress()) return nullptr;
  for (const RDView* view = firstTopLevelView(); view; view = view->next) {
    if (isCapturing(*view)) return view->currentList->captureCache.get();
  }
  return nullptr;
}

void closeOpenFrame(RDView& view) {
  RDView& top = view.parent ? *view.parent : view;
  if (top.asked & paint::Stepwise && !ViewInUse::of(&top)) rdi_endPaint(&top);
}

void rd_deleteAll() {
  if (postponeDeleteAll()) return;
  deleteAllViews();
  deleteAllCaches();
  deleteAllDefinitions();
}

const char* rd_getContextStr(RDView* view) {
  const RDInternalContext* const context = graphicsContext();
  return context && isLive(view) && view->windowContext ? context->description.c_str() : nullptr;
}

int32_t rd_isContextAccelerated(RDView* view) { return acceleratorOf(isLive(view) ? windowOf(view) : nullptr); }

DisplayList* listOf(RDView* view) {
  RDView* to = target(view);
  return to ? to->currentList : nullptr;
}
