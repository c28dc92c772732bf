// Filled clips, which an element marks in the stencil, and clips that are cut out pixel by pixel.

#include "paint/clip_switch.h"

#include "base/cut_polygon.h"
#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/cache.h"
#include "displaylist/display_list.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "paint/clip_area.h"
#include "paint/furniture.h"
#include "paint/walk.h"
#include "system/settings.h"

namespace {

// Draws the whole view, as far as a clip leaves it when one is given, in no look of its own.
void drawPlainView(RDDrawContext& context, DisplayContext* clip) {
  const Restore wireframe(context.renderState->wireframeDisplay, 1);
  const Restore symbology(context.symbology, nullptr);
  drawFarQuad(context, clip);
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
  context.forgetSymbology();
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

using OpenClip = RDDrawContext::OpenClip;

// What a filled clip is for the things that are drawn in it. What is hidden is neither found nor casts a shadow, and
// lines that wait for faces are sent when all paths have ended.
OpenClip::Form formOf(const RDView& view) {
  const RDDrawContext& context = view.drawContext;
  const RDRenderState& state = view.renderState;
  const bool inVolumePass = state.phongDisplay && context.shadowPass == ShadowPass::Volume;
  if (context.locate.mode || inVolumePass || state.listAttributes & ListBit::PlaneClips) return OpenClip::Planes;
  if (context.vectorMode)
    return state.exports.clip && !(context.fx && context.fx->keepsLines()) ? OpenClip::Path : OpenClip::Planes;
  return context.glib ? OpenClip::Area : OpenClip::None;
}

// Puts the planes of an area before those of the areas around it.
bool addPlanes(RDView& view, const ClipSetEntry& clip, std::vector<Vec3f> faces) {
  constexpr uint32_t outermost = 0x7FFFFFFE;  // before the groups of all clip sets
  RDDrawContext& context = view.drawContext;
  PlaneSet* const around = context.openPlanes;
  PlaneSet* const planes = planesAround(view, clip, std::move(faces), around ? around->groupId - 1 : outermost);
  if (!planes) return false;
  PlaneSet* last = planes;
  while (last->next) last = last->next;
  last->next = around;
  context.openPlanes = planes;
  if (!around) context.lastOpenPlanes = last;
  return true;
}

// Whether one of these triangles shows in the part of the view to which its side planes limit it.
bool showsAny(const RDRenderState& view, std::span<const Vec3f> triangles) {
  for (; triangles.size() >= 3; triangles = triangles.subspan(3)) {
    std::vector<Vec3f> face(triangles.begin(), triangles.begin() + 3);
    for (size_t side = 0; side < 4; ++side)
      face = cutPolygon(face, [&](const Vec3f& p) { return float(distance(view.planes[side], p)); });
    if (!face.empty()) return true;
  }
  return false;
}

// Within those that are open. False when nothing is seen through it.
bool openClip(RDView& view, ClipSetEntry& clip, OpenClip::Form form) {
  RDDrawContext& context = view.drawContext;
  ClipSetEntry*& current = view.currentList->pen(view).clipSet;  // the host's own again when it is sent a path
  context.openClips.push_back({&clip, form, context.openPlanes});
  bool shows = false;
  if (form == OpenClip::Path) {
    const Restore mask(context.drawingClipMask, true);
    shows = drawAsClipPath(view, [&] {
      const Restore clipSet(current, &clip);
      if (cacheOfElement(clip.clip->definingElement)) drawRecords(view, clip.clip->definingElement);
    });
  } else {
    const Restore clipSet(current, &clip);
    if (std::vector<Vec3f> faces = clipFaces(view, clip); !faces.empty()) {
      if (form == OpenClip::Area) context.glib->beginClipArea(faces);
      const bool nearCursor = !context.locate.mode || showsAny(view.renderState, faces);
      shows = form == OpenClip::Area || (nearCursor && addPlanes(view, clip, std::move(faces)));
    }
  }
  if (!shows) context.openClips.pop_back();
  return shows;
}

void closeClip(RDView& view) {
  RDDrawContext& context = view.drawContext;
  const OpenClip clip = context.openClips.back();
  context.openClips.pop_back();
  if (clip.form == OpenClip::Area) context.glib->endClipArea();
  if (clip.form == OpenClip::Path) view.renderState.exports.popState();
  if (clip.form != OpenClip::Planes) return;
  if (!clip.around)
    context.lastOpenPlanes->next = nullptr, context.lastOpenPlanes = nullptr;  // the planes of a clip set follow
  while (context.openPlanes != clip.around)
    view.currentList->clips.fillPlanes.giveBack(std::exchange(context.openPlanes, context.openPlanes->next));
}

bool openAll(RDView& view, ClipSetEntry* clip, OpenClip::Form form) {
  const auto& open = view.drawContext.openClips;
  return !clip || (!open.empty() && open.back().entry == clip) ||
         (openAll(view, clip->fillAround, form) && openClip(view, *clip, form));
}

}  // namespace

PlaneSet* cuttingPlanes(const RDDrawContext& context, PlaneSet* own) {
  if (!context.openPlanes) return own;
  context.lastOpenPlanes->next = own;
  return context.openPlanes;
}

void popClipStates(const RDRenderState& state, uint32_t& depth) {
  for (; depth > 0; --depth) state.exports.popState();
}

void switchClipSet(RDView& view, ClipSetEntry* to) {
  RDDrawContext& context = view.drawContext;
  if (context.rasterClipOn) setRasterClip(view.renderState, false);  // it lies within the others
  const OpenClip::Form form = formOf(view);
  const auto stays = [&](const OpenClip& open) {
    const ClipSetEntry* clip = to;
    while (clip && clip != open.entry) clip = clip->fillAround;
    return clip && open.form == form;
  };
  while (!context.openClips.empty() && !stays(context.openClips.back())) closeClip(view);
  {
    BoundingRangeRecord* const ranges = view.currentList->shownIn(view).ranges.exchangeTop(nullptr);
    const AtExit showRanges([&] { view.currentList->shownIn(view).ranges.exchangeTop(ranges); });
    context.skipDrawing = form != OpenClip::None && !openAll(view, to, form);
  }
  forgetElementState(context);
  context.activeClipSet = to;
}

int32_t drawViewletFrame(RDView& view, const RDView& viewlet) {
  ElementRecord* const frame = *viewlet.renderState.viewletFrame;
  if (!cacheOfElement(frame)) return 0;
  RDDrawContext& context = view.drawContext;
  DisplayList& list = *view.currentList;
  int32_t drawn = 0;
  {
    BoundingRangeRecord* const ranges = list.shownIn(view).ranges.exchangeTop(nullptr);
    const AtExit showRanges([&] { list.shownIn(view).ranges.exchangeTop(ranges); });
    const Restore marked(context.drawingFrame, true);
    forgetElementState(context);
    const auto draw = [&] {
      const Restore pen(list.pen(view), Pen{.clipSet = list.clips.base});
      drawn = drawRecords(view, frame);
    };
    if (context.vectorMode)
      context.clipStateDepth = drawAsClipPath(view, draw);
    else
      draw();
  }
  forgetElementState(context);
  return drawn;
}

void leaveClips(RDView& view) {
  if (view.drawContext.rasterClipOn) setRasterClip(view.renderState, false);
  if (view.drawContext.activeClipSet) switchClipSet(view, nullptr);
}

void keepToTurnedBox(RDView& view, bool on) {
  RDDrawContext& context = view.drawContext;
  const bool framesViewlet = view.windowContext && view.frame.isShaped;
  if (!view.renderState.plotRotated || !context.glib || framesViewlet) return;
  if (on) context.glib->removeStencilBits(StencilBit::ViewBox);
  context.glib->setupStencil(StencilBit::ViewBox, on ? RDGlib::Sets : 0);
  drawPlainView(context, nullptr);
  context.glib->endStencil(StencilBit::ViewBox);
}

bool setRasterClip(RDRenderState& state, bool on) {
  RDDrawContext& context = *state.drawContext;
  DisplayContext& clip = *context.displayContext;
  if (!on) {
    if (std::exchange(context.rasterClipOn, false)) context.glib->endClipArea();
    return false;
  }
  constexpr uint32_t fewPlanes = 32;  // which cut well
  if (context.rasterClipOn) return true;
  if (!settings().rasterclip || clip.complexity() <= fewPlanes) return false;
  if (!context.glib || !context.fx || context.locate.mode || context.vectorMode || context.meterPass ||
      context.drawingClipMask)
    return false;
  // Planes cut the volumes of shadows: what is cut in another way would lie in its own one.
  if (context.lineOrder != LineOrder::AsDrawn) return false;
  const Restore mode(clip.clipMode, uint32_t(Visibility::Crossing));
  const Restore none(context.element, nullptr);  // it holds for all under the clip, however far they reach
  std::vector<Vec3f> faces;
  context.fx->collectFaces(faces, [&] { drawPlainView(context, &clip); });
  context.glib->beginClipArea(faces);
  return context.rasterClipOn = true;
}
