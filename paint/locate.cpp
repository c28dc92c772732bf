// Which element lies under a point of the window: drawn with an effects object that tests instead of painting.
#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/display_list.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "frame/window_context.h"
#include "paint/clip_switch.h"
#include "paint/frame.h"
#include "paint/looks.h"
#include "paint/ranges.h"
#include "paint/walk.h"
#include "platform/floats.h"
#include "rendara/view.h"
#include "resources/symbology.h"
#include "view/modes.h"

namespace {

// The pixels around the cursor in which the view can be seen.
Rect apertureOf(const RDView& view, const double* point, double radius) {
  const auto x = static_cast<float>(point[0]), y = static_cast<float>(point[1]), r = static_cast<float>(radius);
  const int32_t left = toPixel(x - r - 0.5f), top = toPixel(y - r - 0.5f);
  const Rect around{left, top, toPixel(x + r + 0.5f) - left + 1, toPixel(y + r + 0.5f) - top + 1};
  const Rect inView = intersection(around, view.renderState.viewport);
  const RDWindowContext* const window = windowOf(&view);
  return window ? intersection(inView, {0, 0, window->width, window->height}) : inView;
}

// How far a row of pixels goes from a place on it or beside it.
float farthest(float from, int32_t first, int32_t count) {
  const float low = static_cast<float>(first);
  return std::max(std::abs(from - low), std::abs(from - (low + static_cast<float>(count))));
}

// While it lives, drawing in the view locates. A view with an open frame or capture cannot, nor one that locates;
// beside the view there is nothing to find.
class LocateMode {
 public:
  LocateMode(RDView& view, const double* point, double radius, bool surfaces)
      : view_(view),
        box_(apertureOf(view, point, radius)),
        ready_(isFree(view) && box_.w > 0 && box_.h > 0),
        inUse_(&view) {
    if (!ready_) return;
    RDRenderState& state = view.renderState;
    RDDrawContext& context = view.drawContext;
    const Rect& port = state.viewport;
    const auto x = static_cast<float>(point[0]), y = static_cast<float>(point[1]);
    state.setSidePlanes(box_);
    view.asked = 0;
    context.resetPaint();
    applyAttributes(state, paint::WhiteOut);  // an overlay leaves its own
    context.edgesOn = false;
    context.pass = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, {}};
    context.pass.visibleEdges = context.pass.hiddenEdgeDefault = state.wireframeDisplay != 0;

    context.locate = {};
    context.locate.aperture = {(x - static_cast<float>(port.x)) / state.pixelsPerUnit[0] + state.def.xMin,
                               state.def.yMax - (y - static_cast<float>(port.y)) / state.pixelsPerUnit[1],
                               -state.def.distance};
    context.locate.reach = std::hypot(farthest(x, box_.x, box_.w) / state.pixelsPerUnit[0],
                                      farthest(y, box_.y, box_.h) / state.pixelsPerUnit[1]);
    context.locate.ray = state.def.perspective ? normalized(context.locate.aperture) : Vec3f{0, 0, 1};
    context.locate.mode = LocateBit::Edges;
    if (!state.wireframeDisplay) context.locate.mode |= LocateBit::Faces;
    if (surfaces) context.locate.mode |= LocateBit::Normals;
    bindEffects(context, FxMode::Locate);
    view.frame = {};
  }
  ~LocateMode() {
    if (!ready_) return;
    leaveClips(view_);
    releaseEffects(view_.drawContext);
    view_.renderState.restoreViewBounds();
    view_.drawContext.displayContext->reset();
    view_.drawContext.locate.mode = 0;
    view_.drawContext.resetPaint();
  }
  LocateMode(const LocateMode&) = delete;
  LocateMode& operator=(const LocateMode&) = delete;

  explicit operator bool() const { return ready_; }

 private:
  static bool isFree(const RDView& view) {
    const RDWindowContext* window = windowOf(&view);
    return !(window && window->frameKind) && !isCapturing(view) && !ViewInUse::of(&view);
  }

  RDView& view_;
  const Rect box_;
  const bool ready_;
  const ViewInUse inUse_;
};

// A viewlet is seen only where its frame is.
bool isInFrame(RDView& view, const double* point, double radius) {
  if (!view.parent || !view.renderState.viewletFrame) return true;
  const LocateMode mode(*view.parent, point, radius, false);
  if (mode) drawViewletFrame(*view.parent, view);
  return mode && view.parent->drawContext.locate.hitElement;
}

// The first entry after the bookmark that is hit, of those that the view shows; the bookmark is then set to it.
DisplayEntry* locateWalk(RDView& view) {
  RDDrawContext& context = view.drawContext;
  DisplayList& list = *view.currentList;
  ShownList& shown = list.shownIn(view);
  DisplayEntry* hit = nullptr;
  const auto wanted = [&](EntryGroup& group) { return list.shows(shown, group) ? entriesInView(group, context) : 0; };
  forEachEntry(list, shown.bookmark, wanted, [&](DisplayEntry& entry) {
    if (!shown.sees(entry)) return Walk::Next;
    if (!view.renderState.wireframeDisplay && entry.matSymb->flags & symb::WireframeOnly) return Walk::Next;
    ElementRecord& record = *entry.record;
    followClipSet(view, *entry.clipSet);
    if (context.skipDrawing) return Walk::Next;
    takeLooks(context, entry);
    context.entryGroup = entry.id;
    if (!enterElement(view, entry)) return Walk::Next;
    const bool isNear = classifyRange(record, context);
    context.insideView = context.subPixel = false;
    if (!isNear) return Walk::Next;
    context.locate.hitElement = nullptr;
    for (RDGeom* geometry = record.geometry; geometry; geometry = geometry->next) geometry->draw(context);
    if (!context.locate.hitElement) return Walk::Next;
    hit = &entry;
    return Walk::Stop;
  });
  if (hit) shown.bookmark = hit;
  return hit;
}

// What the forms of rdi_locate* differ in.
struct Request {
  const double* depth = nullptr;  // of two-dimensional records
  bool surfaces = false;
  RDLocateCallback callback = nullptr;
  void* argument = nullptr;
};

// From view coordinates back to the world.
Vec3d worldVector(const ViewDefinition& def, Vec3f v) {
  const auto component = [&](int i) { return def.rows[0][i] * v.x + def.rows[1][i] * v.y + def.rows[2][i] * v.z; };
  return {component(0), component(1), component(2)};
}

int32_t locateRecords(RDView* handle, ElementRecord* element, const double* point, double radius, int32_t maximum,
                      double* points, double* normals, uint32_t* ids, const Request& request) {
  RDView* view = target(handle);
  if (!view || !cacheOfElement(element) || !point || !isInFrame(*view, point, radius)) return 0;
  const LocateMode mode(*view, point, radius, request.surfaces);
  if (!mode) return 0;
  const DeletionsWait wait;  // the callback may delete it
  RDDrawContext& context = view->drawContext;
  const ViewDefinition& def = view->renderState.def;
  int32_t count = 0;
  float nearest = 0;
  for (ElementRecord& record : records(element)) {
    if (!prepareRecord(view, &record, request.depth)) continue;
    context.locate.hitElement = nullptr;
    context.locate.hitNormal = {};
    for (RDGeom* geometry = record.geometry; geometry; geometry = geometry->next) {
      geometry->draw(context);
      if (!request.callback) continue;
      if (callHost(request.callback, request.argument) || !cacheOfElement(&record)) return 0;
      if (record.flags & ElementFlag::DeletePending) return 0;
      if (!prepareRecord(view, &record, request.depth)) break;  // the host may have drawn, or changed the view
    }
    if (!context.locate.hitElement) continue;

    const float depth = context.locate.hitPoint.z;
    if (count == 0) {
      nearest = depth;
    } else if (maximum == 1 && depth > nearest) {
      nearest = depth;
      count = 0;
    }
    if (count < maximum) {
      const auto i = static_cast<size_t>(count) * 3;
      const Vec3d p = worldVector(def, context.locate.hitPoint) + Vec3d{def.origin[0], def.origin[1], def.origin[2]};
      const Vec3d n = normalized(worldVector(def, context.locate.hitNormal));
      for (size_t axis = 0; axis < 3; ++axis) {
        if (points) points[i + axis] = p[axis];
        if (normals) normals[i + axis] = n[axis];
      }
      const bool own = record.flags & ElementFlag::OwnSymbology;
      if (ids) ids[count] = own ? 0 : static_cast<uint32_t>(record.symbologyKey & 0x7FFFFFFF);
    }
    ++count;
  }
  return count;
}

}  // namespace

RDElement* rd_locate(RDView* handle, const double* point, double radius, uint32_t clipCount, uint32_t* clips,
                     uint32_t* id) {
  RDView* view = target(handle);
  if (!view || !point || !isInFrame(*view, point, radius)) return nullptr;
  const LocateMode mode(*view, point, radius, false);
  if (!mode) return nullptr;
  const DisplayEntry* const hit = locateWalk(*view);
  if (!hit) return nullptr;
  if (id) *id = hit->id;
  if (clipCount && clips) clipSetIds(hit->clipSet, clipCount, clips);
  return hit->record->handle();
}

int32_t rdi_locateElement(RDView* view, RDElement* element, const double* point, double radius, int32_t maximum,
                          double* points, uint32_t* ids) {
  return locateRecords(view, element, point, radius, maximum, points, nullptr, ids, {});
}

int32_t rdi_locateElementZ(RDView* view, RDElement* element, double z, const double* point, double radius,
                           int32_t maximum, double* points, uint32_t* ids) {
  return locateRecords(view, element, point, radius, maximum, points, nullptr, ids, {.depth = &z});
}

int32_t rdi_locateElementCB(RDView* view, RDElement* element, const double* point, double radius, int32_t maximum,
                            double* points, RDLocateCallback callback, void* argument) {
  return locateRecords(view, element, point, radius, maximum, points, nullptr, nullptr,
                       {.callback = callback, .argument = argument});
}

int32_t rdi_locateElementZCB(RDView* view, RDElement* element, double z, const double* point, double radius,
                             int32_t maximum, double* points, uint32_t* ids, RDLocateCallback callback,
                             void* argument) {
  return locateRecords(view, element, point, radius, maximum, points, nullptr, ids,
                       {.depth = &z, .callback = callback, .argument = argument});
}

int32_t rdi_locateSurface(RDView* view, RDElement* element, const double* point, double radius, int32_t maximum,
                          double* points, double* normals, uint32_t* ids) {
  return locateRecords(view, element, point, radius, maximum, points, normals, ids, {.surfaces = true});
}

int32_t rdi_locateSurfaceCB(RDView* view, RDElement* element, const double* point, double radius, int32_t maximum,
                            double* points, double* normals, uint32_t* ids, RDLocateCallback callback, void* argument) {
  return locateRecords(view, element, point, radius, maximum, points, normals, ids,
                       {.surfaces = true, .callback = callback, .argument = argument});
}
