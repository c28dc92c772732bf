// The passes after the main one: soft, transparent and overlaid parts of elements, from their own slots.

#include "paint/passes.h"

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "draw/depth_range.h"
#include "draw/rdglib.h"
#include "frame/depth.h"
#include "frame/window_context.h"
#include "paint/background.h"
#include "paint/clip_switch.h"
#include "paint/frame.h"
#include "paint/looks.h"
#include "paint/paint.h"
#include "system/settings.h"
#include "view/kept.h"

namespace {

bool hasBackdrop(const RDView& view) {
  return view.renderState.backdrop ||
         (view.renderState.backgroundKind & 1 && view.parent && view.parent->renderState.backdrop);
}

int32_t drawPass(const Paint& paint, uint32_t kind) {
  paint.view.drawContext.passKind = kind;
  return traversePass(paint);
}

int32_t paintSlots(const Paint& paint, InLights light) {
  RDView& view = paint.view;
  RDWindowContext& window = *paint.window;
  RDDrawContext& context = view.drawContext;
  const RDRenderState& state = view.renderState;
  DisplayList& list = *view.currentList;
  RDGlib& glib = *context.glib;
  if (list.queue(1).head || list.queue(2).head || list.queue(3).head) list.shownIn(view).glass = true;
  int32_t status = 0;

  if (list.queue(1).head || list.queue(2).head) glib.beginLaterPasses();
  glib.depthTestNormal();
  setDepthState(context, true, true);
  if (list.queue(1).head) {
    context.deferredPass = 1;
    glib.beginSoftPass();
    status = drawPass(paint, PassKind::Soft);
    glib.endPass();
  }
  if (list.queue(2).head) {
    // Where nothing was drawn, lines must not blend with an empty pixel. A viewlet's own background is drawn.
    const bool emptyPixels = view.windowContext || state.backgroundKind & 1;
    const bool overBackground = status == 0 && !context.immediateHighlight && !(paint.asked & paint::Export) &&
                                emptyPixels && !hasBackdrop(view) &&
                                (state.wireframeDisplay || state.hiddenLineDisplay);
    // Those of the host are not empty, but where a part has been painted anew.
    const Rect hosts = paint.asked & paint::Part ? Rect() : window.shown.hosts;
    const auto fillView = [&](bool faded) {
      const Restore clip(window.clipRect, ownArea(view, window));
      paintFullViewPass(view, hosts, faded);
    };
    if (overBackground) context.passKind = PassKind::AtOnce;
    if (overBackground) fillView(true);
    context.deferredPass = 2;
    const auto depths = [&] {
      const Restore again(context.drawsAgain, true);
      glib.beginMultiplyPass();
      int32_t drawn = drawPass(paint, PassKind::Multiply);
      glib.beginDepthOnlyPass();
      if (!drawn) drawn = drawPass(paint, PassKind::DepthOnly);
      if (overBackground) fillView(false);
      glib.endNoColorPass(RDGlib::Colourless::DepthPass);
      return drawn;
    };
    const auto colours = [&] {
      const Restore again(context.drawsAgain, false);
      glib.beginEqualDepthBlendPass();
      const int32_t drawn = drawPass(paint, PassKind::Blend);
      glib.endPass();
      return drawn;
    };
    const AtExit end([&] { context.keptSurfaces.reset(); });
    const int32_t later = light({depths, colours});
    if (!status) status = later;
    if (!settings().benchtest && window.stop && list.queue(3).head) status = 100;
  }
  if (list.queue(3).head && status == 0) {
    context.deferredPass = 3;
    const OwnDepth depth(view);
    glib.depthTestOn();
    glib.depthWriteOn();
    keepListOrder(view);
    status = drawPass(paint, PassKind::AtOnce);
  }
  context.passKind = PassKind::None;
  glib.depthTestOn();
  glib.depthWriteOn();
  setDepthState(context, window.depthWrite, window.depthTest);
  return status;
}

}  // namespace

int32_t paintDeferredPasses(const Paint& paint, bool resetScratch, InLights light) {
  RDView& view = paint.view;
  leaveClips(view);
  int32_t status = 0;
  LaterPasses& later = paint.walk().later;
  if (!later.empty() && paint.window && view.drawContext.glib) {
    view.currentList->selectPasses(later);
    const EntryModes modes(paint, true);
    status = paintSlots({view, paint.window, paint.asked}, light);
  }
  releasePaintState(view, paint.walk(), resetScratch);
  return status;
}
