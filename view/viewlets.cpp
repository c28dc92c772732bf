// Viewlets: views inside a rectangle of their parent's window, placed by a point of the parent's world.

#include <algorithm>
#include <cmath>
#include <utility>

#include "displaylist/display_list.h"
#include "draw/projection.h"
#include "frame/window_context.h"
#include "rendara/displaylist.h"
#include "rendara/view.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/modes.h"
#include "view/view.h"

namespace {

// A viewlet lies on the page as its view does.
void takePage(const RDRenderState& state, RDRenderState& inner) {
  inner.plotRotated = state.plotRotated;
  inner.plotAspect = state.plotAspect;
  inner.plotMirror = state.plotMirror;
  std::copy_n(state.plotMatrix, 4, inner.plotMatrix);
  std::copy_n(state.plotInverse, 4, inner.plotInverse);
  inner.plotScale = state.plotScale;
  inner.plotBound = state.plotBound;
  if (inner.backgroundKind & 1) {
    std::copy_n(state.background, 4, inner.background);
    inner.backgroundKind = state.backgroundKind | 1;
  } else {
    inner.background[3] = 1;
  }
}

// Places one viewlet; false when its origin is not in front of the view.
bool placeViewlet(const RDView& view, RDView& viewlet) {
  const RDRenderState& state = view.renderState;
  RDRenderState& inner = viewlet.renderState;
  const Vec3d v = inView(state.def, *view.currentList->clips.base, inner.viewletOrigin);
  if (!(v.z <= -double(state.def.near))) return false;

  const double scale = state.def.perspective ? -double(state.def.distance) / v.z : 1.0;
  const ViewDefinition& box = inner.def;
  const double w = inner.viewletSize[0] * scale;
  const double steepness = (double(box.yMax) - box.yMin) / (double(box.xMax) - box.xMin);  // of its own view
  const double h = inner.viewletSize[1] > 0 ? inner.viewletSize[1] * scale : w * steepness;
  const double ox = w * box.xMin / (double(box.xMin) - box.xMax);
  const double oy = h * box.yMin / (double(box.yMin) - box.yMax);
  Vec2d middle = {ox - w / 2 + v.x * scale, oy - h / 2 + v.y * scale};
  if (state.plotRotated) middle = turned(state.plotMatrix, middle);
  // Scrolls move viewlets by whole pixels, also over the left and upper edge and when the view is a trifle off.
  const double up = settings().matchd11 ? 0.5 : 1.0 / 1024;
  const double left = (middle.x - ox - state.def.xMin) * state.pixelsPerUnit[0];
  const double top = (state.def.yMax - (h - oy + middle.y)) * state.pixelsPerUnit[1];
  // Far-off places stay in a range where rectangles can still be added up.
  const auto far = [](double pixels) { return std::clamp(toPixel(pixels), -(1 << 24), 1 << 24); };
  inner.viewport.x = far(state.viewport.x + std::floor(left + up));
  inner.viewport.y = far(state.viewport.y + std::floor(top + up));
  inner.viewport.w = std::max(far(w * state.pixelsPerUnit[0] + 0.5), 0);
  inner.viewport.h = std::max(far(h * state.pixelsPerUnit[1] + 0.5), 0);
  if (settings().matchd11 && inner.viewDefined == 1) {
    const auto [p0, p1, p2, p3, fraction] = inner.lastFrustum;
    inner.defineFrustum(p0, p1, p2, p3, fraction, inner.view2d, false);
  }
  return true;
}

// A page may show the viewlet turned, and its view with it.
void cutAtParent(const RDRenderState& state, RDRenderState& inner) {
  const Rect &around = state.viewport, &port = inner.viewport;
  Vec2f offset{float(around.x - port.x) + float(around.w - port.w) / 2,
               float(port.y - around.y) + float(port.h - around.h) / 2};
  if (inner.plotRotated) offset = turned(inner.plotInverse, offset);
  const auto part = [](float pixels, int32_t size) {
    return std::clamp(pixels / float(std::max(size, 1)) + 0.5f, 0.0f, 1.0f);
  };
  const float w = float(around.w) / 2, h = float(around.h) / 2;
  inner.seen.from = {part(offset.x - w, port.w), part(-offset.y - h, port.h)};
  inner.seen.to = {part(offset.x + w, port.w), part(-offset.y + h, port.h)};
}

// Makes the parent current again when the viewlet is, in an open frame or capture too.
void leaveFrame(RDView& viewlet) {
  RDView& view = *viewlet.parent;
  if (view.currentViewlet != &viewlet) return;
  if (isCapturing(view)) switchImmediateViewlet(view, nullptr);
  if (view.windowContext && view.windowContext->frameKind) switchFrameViewlet(view, nullptr, false);
  view.currentViewlet = nullptr;
}

}  // namespace

int32_t layoutViewlets(RDView& view, const RDView* asked) {
  if (!view.firstViewlet) return 0;
  view.drawContext.preparedEntry = nullptr;  // the view may have been defined anew
  int32_t status = 0;
  forEachViewlet(view, [&](RDView& viewlet) {
    takePage(view.renderState, viewlet.renderState);  // which may have come after the viewlet
    if (viewlet.renderState.viewDefined == 0) viewlet.renderState.installDefaultView();
    if (!placeViewlet(view, viewlet) && &viewlet == asked) status = 16;
    followViewport(viewlet.renderState);
    cutAtParent(view.renderState, viewlet.renderState);
    savePlanes(viewlet.renderState);
  });
  return status;
}

void switchImmediateViewlet(RDView& view, RDView* viewlet) {
  RDView* const previous = view.currentViewlet;
  flushImmediateElement(*(previous ? previous : &view));
  if (previous) {
    previous->asked = 0;
    if (previous->altSelected && previous->currentList == previous->altList.get()) {
      rd_selectMainList(previous);
      previous->altSelected = false;
    }
  }
  view.currentViewlet = viewlet;
  if (!viewlet) return;
  if (view.renderState.listAttributes & ListBit::AltLists) {
    rd_selectAltList(viewlet);
    viewlet->altSelected = true;
  }
  if (!viewlet->currentList->captureCache) viewlet->currentList->captureCache = view.currentList->captureCache;
  viewlet->asked = view.asked;
  applyAttributes(viewlet->renderState, viewlet->asked);
  viewlet->drawContext.resetPaint();
  if (viewlet->renderState.listAttributes & ListBit::Sorted) viewlet->currentList->requestSortedSlot(0);
}

int32_t rd_attachViewlet(RDView* view, RDView* viewlet, const double* origin, double width, double height,
                         RDElement* frame, const float* background) {
  // A viewlet has no viewlets of its own, so no circle can arise.
  if (!isLive(view) || !view->windowContext || view->parent || !isLive(viewlet) || viewlet == view ||
      viewlet->firstViewlet || !origin || ViewInUse::of(viewlet))
    return 13;
  const Vec3d place = {origin[0], origin[1], origin[2]};
  const bool moves = viewlet->parent == view && !(viewlet->renderState.viewletOrigin == place);
  auto watched = frame ? watch(frame) : nullptr;
  if (viewlet->parent)
    leaveFrame(*viewlet);
  else
    closeOpenFrame(*viewlet);
  viewlet->windowContext.reset();  // from now on it is painted in the view's
  const RDRenderState& state = view->renderState;
  RDRenderState& inner = viewlet->renderState;
  inner.viewletFrame = std::move(watched);
  inner.collapseDepth = false;
  inner.viewletOrigin = place;
  inner.viewletSize[0] = float(width);
  inner.viewletSize[1] = float(height);
  inner.attachedInCapture = isCapturing(*view) && !view->currentList->head;
  inner.viewport = {0, 0, referenceWidth, referenceWidth};
  inner.pixelsPerUnit[0] = inner.pixelsPerUnit[1] = 1.0f;

  inner.backgroundKind = 1;
  if (background) setBackground(inner, background);
  takePage(state, inner);
  if (inner.listAttributes & ListBit::Unset) inner.listAttributes = state.listAttributes;
  attachTo(*viewlet, view);
  if (moves) view->windowContext->shown.stale.add(state.viewport);  // where it was, too

  if (view->windowContext->frameKind && view->asked & paint::Stepwise) {
    if (const int32_t status = layoutViewlets(*view, viewlet)) {
      attachTo(*viewlet, nullptr);
      return status;
    }
  }
  return 0;
}

void rd_detachViewlet(RDView* view, RDView* viewlet) {
  if (!isLive(view) || isCapturing(*view)) return;
  const bool later = ViewInUse::of(view);
  if (!later && view->currentViewlet && (!viewlet || viewlet == view->currentViewlet))
    leaveFrame(*view->currentViewlet);
  forEachViewlet(*view, [&](RDView& each) {
    if (viewlet && viewlet != &each) return;
    each.detachPending = later;
    if (later) return;
    forgetModes(each.renderState);
    // The caches that a capture shared with the parent stay there.
    const auto leave = [](const std::shared_ptr<DisplayList>& own, const std::shared_ptr<DisplayList>& parents) {
      if (own && parents && own != parents && own->captureCache == parents->captureCache) own->captureCache = nullptr;
    };
    leave(each.mainList, view->mainList);
    leave(each.altList, view->altList);
    releasePaintState(each, false);
    attachTo(each, nullptr);
    if (each.deletePending) destroyView(&each);
  });
}

RDView* rd_getNextViewlet(RDView* view) {
  if (!isLive(view)) return nullptr;
  RDView* next = view->parent ? view->nextSibling : view->firstViewlet;
  while (next && next->detachPending) next = next->nextSibling;
  return next;
}

int32_t rd_haveViewlet(RDView* view, RDView* viewlet) {
  return isLive(view) && isLive(viewlet) && viewlet->parent == view && !viewlet->detachPending;
}

int32_t rd_collapseViewletZ(RDView* view, int32_t on) {
  if (RDView* const place = target(view)) place->renderState.collapseDepth = on != 0;
  return on;
}
