// Filled clips, which an element marks in the stencil, and clips that are cut out pixel by pixel.

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/cache.h"
#include "displaylist/display_list.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "paint/clip_area.h"
#include "paint/paint.h"

namespace {

// Marks the pixels of the view, as far as a clip leaves them when one is given, or takes the marks back. While they are
// on, only marked pixels are drawn.
void markView(RDRenderState& state, int bit, bool on, DisplayContext* clip) {
  RDDrawContext& context = *state.drawContext;
  {
    const Restore wireframe(state.wireframeDisplay, 1);
    const Restore symbology(context.symbology, nullptr);
    if (on) context.glib->removeStencilBits(bit);
    context.glib->setupStencil(bit, on);
    drawFarQuad(context, clip);
    context.glib->endStencil(bit);
  }
}

// Draws all records of an element with the view's current symbology; returns how many geometries were drawn.
int32_t drawRecords(RDView& view, ElementRecord* head) {
  int32_t count = 0;
  for (ElementRecord& record : records(head)) {
    if (!prepareRecord(&view, &record)) continue;
    for (RDGeom* geometry = record.geometry; geometry; geometry = geometry->next, ++count)
      geometry->draw(view.drawContext);
  }
  return count;
}

void forgetElementState(RDDrawContext& context) {
  context.element = nullptr;
  context.preparedEntry = nullptr;
  context.symbology = nullptr;
  context.resolvedList = {};
  context.clipDirty = true;
}

RDDrawContext* clipPathOf = nullptr;  // whose paths are collected

}  // namespace

uint32_t drawAsClipPath(RDView& view, FunctionRef<void()> draw) {
  RDDrawContext& context = view.drawContext;
  const Restore quiet(context.exportState, 1u);
  const Restore owner(clipPathOf, &context);
  context.plot = {};
  {
    const Restore exports(view.renderState.exports);
    view.renderState.exports.curves = {};
    view.renderState.exports.polygons.function = [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
      auto& path = clipPathOf->plot;
      for (int32_t i = 0; i < count; ++i) {
        path.ops.push_back(ops[i]);
        for (int n = ops[i] == 'h' ? 0 : ops[i] == 'c' ? 3 : 1; n > 0; --n, points += 2)
          path.points.push_back({points[0], points[1]});
      }
    };
    draw();
  }
  if (context.plot.points.empty()) return 0;
  view.renderState.exports.clip(int32_t(context.plot.ops.size()), context.plot.ops.data(), &context.plot.points[0].x,
                                int32_t(context.entryGroup));
  return 1;
}

namespace {

// The area of a filled clip, as planes of the world.
void collectClipPlanes(RDView& view, ClipSetEntry& clip) {
  RDDrawContext& context = view.drawContext;
  context.clipOverride = context.clipProxy = planesAround(view, clipFaces(view, clip));
  while (context.clipProxy && context.clipProxy->next) context.clipProxy = context.clipProxy->next;
}

void releasePlaneSets(RDView& view) {
  RDDrawContext& context = view.drawContext;
  PlaneSet* const last = std::exchange(context.clipProxy, nullptr);
  PlaneSet* plane = std::exchange(context.clipOverride, nullptr);
  if (last) last->next = nullptr;
  while (plane) view.currentList->clips.fillPlanes.giveBack(std::exchange(plane, plane->next));
}

}  // namespace

PlaneSet* cuttingPlanes(const RDDrawContext& context, const ClipSetEntry& clipSet) {
  if (!context.clipOverride) return clipSet.planeSets;
  context.clipProxy->next = clipSet.planeSets;
  return context.clipOverride;
}

void popClipStates(const RDRenderState& state, uint32_t& depth) {
  for (; depth > 0; --depth) state.exports.popState();
}

void switchClipSet(RDView& view, ClipSetEntry* entry, bool on) {
  RDDrawContext& context = view.drawContext;
  const bool inVolumePass = view.renderState.phongDisplay && context.shadowPass == ShadowPass::Volume;
  const bool asPath = context.vectorMode && view.renderState.exports.clip;
  context.skipDrawing = false;
  if (asPath && context.fx) context.fx->sendLines();
  if (asPath && !on) popClipStates(view.renderState, context.clipStateDepth);
  // What is hidden is neither found nor casts a shadow.
  const bool withoutMarks = context.locate.mode || inVolumePass;
  const bool cuts = withoutMarks || view.renderState.listAttributes & ListBit::PlaneClips;
  releasePlaneSets(view);
  const bool marks = context.vectorMode ? cuts || (asPath && on) : withoutMarks || context.glib;
  if (!marks) {
    context.activeClipSet = on ? entry : nullptr;
    return;
  }

  ElementRecord* const boundary = entry && entry->clip ? entry->clip->definingElement : nullptr;
  int32_t drawn = 0;
  {
    const Restore clipSet(view.currentList->clips.current, entry);
    BoundingRangeRecord* const ranges = view.currentList->ranges.exchangeTop(nullptr);
    const AtExit showRanges([&] { view.currentList->ranges.exchangeTop(ranges); });
    const Restore mask(context.drawingClipMask, true);
    const auto draw = [&] {
      if (cacheOfElement(boundary)) drawn = drawRecords(view, boundary);
    };
    if (cuts) {
      if (on) collectClipPlanes(view, *entry);
      drawn = context.clipOverride != nullptr;
    } else if (asPath) {
      context.clipStateDepth = drawAsClipPath(view, draw);
      drawn = int32_t(context.clipStateDepth);
    } else {
      if (on) context.glib->removeStencilBits(StencilBit::FilledClip);
      context.glib->setupStencil(StencilBit::FilledClip, on);
      draw();
      context.glib->endStencil(StencilBit::FilledClip);
    }
  }
  forgetElementState(context);
  context.activeClipSet = on ? entry : nullptr;
  context.skipDrawing = on && drawn == 0;
}

int32_t drawViewletFrame(RDView& view, const RDView& viewlet) {
  ElementRecord* const frame = viewlet.renderState.viewletFrame;
  if (!cacheOfElement(frame)) return 0;
  RDDrawContext& context = view.drawContext;
  DisplayList& list = *view.currentList;
  int32_t drawn = 0;
  {
    const Restore clipSet(list.clips.current, &list.clips.root);
    BoundingRangeRecord* const ranges = list.ranges.exchangeTop(nullptr);
    const AtExit showRanges([&] { list.ranges.exchangeTop(ranges); });
    const Restore symbology(list.currentMatSymb, nullptr);
    const Restore override(list.overrideMatSymb, nullptr);
    const Restore marked(context.drawingFrame, true);
    forgetElementState(context);
    if (context.vectorMode)
      context.clipStateDepth = drawAsClipPath(view, [&] { drawn = drawRecords(view, frame); });
    else
      drawn = drawRecords(view, frame);
  }
  forgetElementState(context);
  return drawn;
}

void leaveClips(RDView& view) {
  if (view.drawContext.activeClipSet) switchClipSet(view, view.drawContext.activeClipSet, false);
  if (view.drawContext.rasterClipOn) setRasterClip(view.renderState, false);
}

void keepToTurnedBox(RDView& view, bool on) {
  const bool framesViewlet = view.windowContext && view.paintMode & paint::ViewletFrame;
  if (view.renderState.plotRotated && view.drawContext.glib && !framesViewlet)
    markView(view.renderState, StencilBit::ViewBox, on, nullptr);
}

bool setRasterClip(RDRenderState& state, bool on) {
  RDDrawContext& context = *state.drawContext;
  DisplayContext& clip = *context.displayContext;
  if (!context.glib || context.locate.mode || context.vectorMode || context.meterPass ||
      context.shadowPass == ShadowPass::Volume || (on && !clip.rangeMode()))
    return false;
  const Restore mode(clip.clipMode, on ? uint32_t(Visibility::Crossing) : 0u);
  markView(state, StencilBit::RasterClip, on, on ? &clip : nullptr);
  context.rasterClipOn = on;
  return on;
}
