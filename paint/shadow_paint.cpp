// Paints a view whose lights cast shadows: first what all other lights reach, then for each of these the volumes that
// lie in its shadow, and its light on the rest.

#include <algorithm>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/display_list.h"
#include "draw/depth_range.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "frame/depth.h"
#include "frame/window_context.h"
#include "paint/clip_switch.h"
#include "paint/lights.h"
#include "paint/passes.h"
#include "paint/progress.h"
#include "view/kept.h"

namespace {

size_t countCasting(const LightRecord* light) {
  size_t n = 0;
  for (; light; light = light->next) n += light->castsShadows != 0;
  return n;
}

// Counts the volumes in the shadow of a light, and marks the pixels that it reaches.
int32_t paintShadowVolumes(const Paint& paint, LightRecord& light) {
  RDDrawContext& context = paint.view.drawContext;
  const Restore kind(context.passKind, PassKind::AtOnce);  // everything casts, whenever it is drawn
  const Restore slot(context.deferredPass, 0u);
  const Restore culling(paint.view.renderState.rangeCulling, false);  // also what lies beside the view
  setDepthState(context, true, true);
  const Restore oneLayer(context.ignoreDepthOffset, true);
  context.fx->shadowVolumePass(&light);
  const int32_t status = traversePass(paint);
  context.fx->endShadowVolumes();
  context.displayContext->releaseRangeRecords();
  context.glib->markLit(light);
  return status;
}

// Adds a light to the pixels that it reaches: to the main queue, or to what shows through.
int32_t paintLitPass(const Paint& paint, LightRecord& light) {
  RDDrawContext& context = paint.view.drawContext;
  const bool deferred = context.shadowSlot != 0;
  const Restore kind(context.passKind, deferred ? PassKind::Blend : PassKind::None);
  const Restore slot(context.deferredPass, context.shadowSlot);
  setDepthState(context, true, true);
  context.fx->shadowFinalPass(&light);
  const AtExit end([&] { context.glib->endShadowFinalPass(); });
  if (deferred) context.glib->beginEqualDepthBlendPass();
  const int32_t status = traversePass(paint);
  if (deferred) context.glib->endPass();
  return status;
}

// Lines come when all lights have shone on the areas: this marks what of them lies below areas that follow them.
int32_t markCoveredLines(const Paint& paint) {
  RDDrawContext& context = paint.view.drawContext;
  context.glib->clearMarks(StencilBit::Covered);
  const OwnDepth depth(paint.view, true);
  const Restore order(context.lineOrder, LineOrder::Marked);
  const Restore kind(context.passKind, PassKind::None);
  const Restore slot(context.deferredPass, 0u);
  setDepthState(context, true, true);
  return traversePass(paint);
}

void finishShadowPasses(RDView& view) {
  view.drawContext.fx->endShadows();
  setDepthState(view.drawContext, true, true);
}

// Paints something in the light of those that cast no shadows, then adds each of the others. A back end that lights
// pixels later gets it once, and of each of these lights only the volumes: of glass as soon as its depths are there.
int32_t paintInEachLight(const Paint& paint, uint32_t slot, const PaintSteps& steps) {
  RDDrawContext& context = paint.view.drawContext;
  const AtExit finish([&] { finishShadowPasses(paint.view); });
  const Restore shadowSlot(context.shadowSlot, slot);
  const bool once = context.glib->lightsInMerge();
  once ? context.glib->beginShadows() : context.fx->beginShadowPass();
  const AtExit forget([&] { context.keptSurfaces.reset(); });
  const Restore again(context.drawsAgain, !once);
  int32_t status = once ? steps.first() : steps();
  for (LightRecord* light = context.lights.head(); light && status == 0; light = light->next) {
    if (!light->castsShadows) continue;
    context.drawsAgain = (once && slot) || countCasting(light->next) > 0;
    status = paintShadowVolumes(paint, *light);
    if (status == 0 && !once) status = paintLitPass(paint, *light);
  }
  return status == 0 && once ? steps.last() : status;
}

}  // namespace

bool showsShadows(const RDView& view) {
  const RDRenderState& state = view.renderState;
  if (!(state.attributes & ModeBit::Phong)) return false;
  // Shadows need the depths that other lists do without.
  return orderOf(view) == ListOrder::ByDepth && countCasting(lightsFor(view).head()) > 0;
}

int32_t paintWithShadows(const Paint& paint) {
  RDView& view = paint.view;
  RDDrawContext& context = view.drawContext;
  DisplayList& list = *view.currentList;
  const size_t times = context.glib->lightsInMerge() ? 1 : countCasting(context.lights.head()) + 1;
  const Restore share(view.renderState.lightShare, 1 / float(times));
  const Restore lines(context.lineOrder, LineOrder::AfterLight);
  leaveClips(view);  // one of what was only measured may be cut out pixel by pixel
  paint.walk().frontLayer = 0, paint.walk().followsLines = false;
  const DisplayEntry* painted = nullptr;
  const auto elements = [&] {
    const int32_t first = traverseElements(paint);
    painted = list.tail;
    return first;
  };
  int32_t status = paintInEachLight(paint, 0, {elements, [] { return 0; }});
  const Restore slot(context.shadowSlot, softSlot);
  const Restore order(context.linesMayWait, true);  // with texts, which lie over them
  if (status == 0 && paint.walk().followsLines && !view.renderState.linesWait())
    status = markCoveredLines(paint), context.lineOrder = LineOrder::Kept;
  if (status == 0)
    status = paintDeferredPasses(
        paint, false, [&](const PaintSteps& steps) { return paintInEachLight(paint, transparentSlot, steps); });
  else
    releasePaintState(view, paint.walk(), false);
  paint.walk().at = list.tail;
  // What the host added meanwhile has been in some of the passes only.
  if (status || list.tail != painted) startOver(paint, status != 0);
  return status;
}
