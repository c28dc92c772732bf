// What a window still owes its host. Elements that can go on top of the picture are painted when it is their turn; for
// all others their place becomes stale, and is painted anew, cut to it, once the rest is done.

#include "paint/progress.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "draw/edge_rule.h"
#include "draw/projection.h"
#include "frame/window_context.h"
#include "paint/lights.h"
#include "paint/looks.h"
#include "paint/paint.h"
#include "paint/placement.h"
#include "paint/ranges.h"
#include "resources/symbology.h"
#include "view/kept.h"

namespace {

constexpr int32_t besideSoft = 2;  // pixels that change with one in a softened picture

template <class F>
bool anyPlace(RDView& view, F f) {
  bool any = false;
  forEachPlace(view, [&](RDView& place) { any = any || f(place); });
  return any;
}

// How many pixels the lines that may be seen in an area lie around the middles that ask the faces.
int32_t reachOfLines(RDView& view, const Rect& area) {
  constexpr float most = 10000, atCorners = 1.5f, strayed = 3;
  RDRenderState& state = view.renderState;
  view.drawContext.resetPaint();
  state.setSidePlanes(area);
  const AtExit whole([&] { state.restoreViewBounds(); });
  return int32_t(std::min(atCorners * reachOfLines(*view.currentList, view.drawContext) + strayed, most));
}

ShownList& shownBy(const RDView& view) { return view.currentList->shownIn(view); }

// To the first element.
void leadBack(PaintWalk& walk) { walk.at = nullptr, walk.begun = walk.done = false; }

void beginWalk(RDView& view, PaintWalk& walk) {
  releasePaintState(view, walk, true);
  walk.lines = nullptr, walk.painted = nullptr;
  leadBack(walk);
}

// The window has nothing of the list that is not selected: once it is, all of it is to be painted.
void forgetOtherList(const RDView& view) {
  const std::shared_ptr<DisplayList>& other = view.currentList == view.mainList.get() ? view.altList : view.mainList;
  ShownList* const shown = other ? other->knownBy(view) : nullptr;
  if (shown) leadBack(shown->whole);
}

bool isOver(const PaintWalk& walk) { return walk.begun && walk.done; }
// Whether the paint of the whole window has not come to its end yet.
bool isStopped(RDView& view) {
  return anyPlace(view, [](RDView& place) { return !isOver(shownBy(place).whole); });
}

// Where the entries lie that a view has not shown yet: those that were missed, and all after the painted ones.
void addPlaces(RDView& view, const ShownList& shown, bool appended, AreaList& areas) {
  DisplayList& list = *view.currentList;
  RDDrawContext& context = view.drawContext;
  const Rect& own = view.renderState.viewport;
  if (shown.missed.size() == ShownList::mostMissed || showsShadows(view) || !view.renderState.rangeCulling)
    return areas.add(own);
  // Lines are seen where their middles are: what hides these changes all their breadth.
  const int32_t changed = view.renderState.showsEdges() ? reachOfLines(view, own) : 1;
  const int32_t beside = changed + (windowOf(&view)->isSoftened() ? besideSoft : 0);
  context.resetPaint();
  DamageRecord region;
  const Restore damage(context.damageRecord, &region);
  const auto add = [&](DisplayEntry& entry) {
    if (entry.isDead() || entry.isHidden()) return;
    const ElementRecord& record = *entry.record;
    takeLooks(context, entry);
    const Vec3d origin = liftedOrigin(entry);
    prepareElement(context, entry.clipSet, &origin.x);
    region.valid = false;
    classifyRange(record, context);
    if (!region.valid) return;
    const int32_t x = toPixel(region.x0) - beside, y = toPixel(region.y0) - beside;
    areas.add(intersection({x, y, toPixel(region.x1) + 1 + beside - x, toPixel(region.y1) + 1 + beside - y}, own));
  };
  for (const auto& [id, clipSet] : shown.missed)
    list.forEachOf(id, [&](DisplayEntry& entry) {
      if (entry.clipSet == clipSet) add(entry);
    });
  if (!appended) return;
  for (DisplayEntry* e = shown.whole.at ? shown.whole.at->queueNext : list.head; e; e = e->queueNext) {
    if (!areas.empty() && contains(areas.back(), own)) return;
    add(*e);
  }
}

// Whether elements that were assigned since may lie behind soft sides, which are to mix with them. Of a crowd nobody
// sees that.
bool comeBehind(RDView& view, const ShownList& shown) {
  constexpr size_t crowd = 1000;
  DisplayList& list = *view.currentList;
  RDDrawContext& context = view.drawContext;
  if (!shown.soft || !shown.whole.at) return false;
  std::vector<DisplayEntry*> added;
  for (DisplayEntry* e = shown.whole.at->queueNext; e; e = e->queueNext) {
    if (added.size() == crowd) return false;
    if (!e->isDead() && !e->isHidden()) added.push_back(e);
  }
  if (added.empty()) return false;
  context.resetPaint();
  float nearest = HUGE_VALF;
  for (EntryGroup* group = list.groupOf(*list.head); group; group = list.groupAfter(*group)) {
    list.measure(*group);
    nearest = std::min(nearest, depthsOf(*group, context).low);
  }
  const float rounding = 4e-6f * std::abs(nearest);
  return std::ranges::any_of(added, [&](const DisplayEntry* e) {
    const Vec3d origin = liftedOrigin(*e);
    prepareElement(context, e->clipSet, &origin.x);
    return e->layer() != 0 || !(extentOf(*e->record, context).along[0].high <= nearest + rounding);
  });
}

// Makes stale where elements lie that would come too late on top of the picture, or all new ones.
void findStale(RDView& view, bool all) {
  std::vector<RDView*> places;
  forEachPlace(view, [&](RDView& place) { places.push_back(&place); });
  AreaList found;
  const bool ours = isEmpty(view.windowContext->shown.hosts);
  bool covered = false;  // by something that has been painted
  for (size_t i = places.size(); i-- > 0;) {
    RDView& place = *places[i];
    ShownList& shown = shownBy(place);
    if (!shown.whole.begun) continue;
    if (std::exchange(shown.altered, false) && showsShadows(place)) found.add(place.renderState.viewport);
    DisplayEntry* const tail = place.currentList->tail;
    const RDRenderState& state = place.renderState;
    // A device paints lines when all faces of a frame are there, but keeps the order of what is flat.
    const bool linesLast = view.windowContext->device() && !state.view2d && !state.wireframeDisplay;
    const bool finished = linesLast || view.windowContext->isSoftened() || showsShadows(place) || state.showsEdges();
    const bool late =
        shown.whole.done && ours && (all || shown.glass || covered || finished || comeBehind(place, shown));
    const bool appended = late && shown.whole.at != tail;
    if (appended || !shown.missed.empty()) addPlaces(place, shown, appended, found);
    if (appended) shown.whole.at = tail;
    if (appended && !shown.unmarked) shown.bookmark = tail;
    shown.missed.clear();
    covered = true;
  }
  for (const Rect& area : found) view.windowContext->shown.stale.add(intersection(area, view.renderState.viewport));
}

// The host said that nothing counts as painted: all comes once more.
void heedBookmarks(RDView& view) {
  forEachPlace(view, [](RDView& place) {
    ShownList& shown = shownBy(place);
    if (!std::exchange(shown.unmarked, false)) return;
    releasePaintState(place, true);
    shown.whole.at = nullptr;
  });
}

// Goes on with what of the window was begun anew, or begins it.
int32_t renew(RDView& view, const PaintJob& job, Rect area, bool begin) {
  ShownPicture& picture = view.windowContext->shown;
  const bool stopped = isStopped(view);
  if (begin) {
    // What waits for the last passes would come over the part once more.
    if (!stopped && anyPlace(view, hasLaterPasses)) {
      const uint32_t flags = (job.flags & ~picture::Dynamic) | picture::Full;
      if (const int32_t status = paintView(view, paint::FromHead, {flags})) {
        picture.stale.add(area);
        return status;
      }
    }
    if (!stopped) findStale(view, true);
    if (!isEmpty(picture.begun))
      picture.stale.add(withMargin(view, picture.begun, picture.margin));  // what was begun there is lost
    picture.stale.remove(area);
    picture.begun = area, picture.margin = marginOf(view, area);
  }
  const Rect around = withMargin(view, area, picture.margin);
  const double origin[] = {double(around.x), double(around.y)}, size[] = {double(around.w), double(around.h)};
  const uint32_t mode = paint::MainQueue | paint::Part | (begin ? paint::Restart : 0u);
  const int32_t status = paintView(view, mode, {job.flags, origin, size, job.progress});
  const bool goesOn = anyPlace(view, [](RDView& place) {
    const PaintWalk& part = shownBy(place).part;
    return !part.begun || part.at != place.currentList->tail || part.lines;
  });
  if (status == 100 && goesOn && !picture.startsOver) return status;
  if (!begin) view.windowContext->damage.note(around);  // beside the part it shows again what it had
  picture.begun = {};
  const bool over = !anyPlace(view, [](RDView& place) { return !isOver(shownBy(place).part); });
  // What the paint of the whole window has still to come to will lie over it.
  if (!over || stopped) picture.stale.add(over ? area : around);
  if (!stopped) findStale(view, true);  // what came meanwhile
  return status;
}

int32_t paintOwed(RDView& view, const PaintJob& job) {
  ShownPicture& picture = view.windowContext->shown;
  const Rect window = view.renderState.viewport, asked = requestRect(view.renderState, job.origin, job.size);
  const auto restart = [&] { return paintView(view, paint::MainQueue | paint::Restart, job); };
  if (!shownBy(view).whole.begun || !view.windowContext->pictureFits())
    return asked == window ? restart() : paintPart(view, job, asked);
  heedBookmarks(view);
  if (asked != window) {
    if (isStopped(view)) return paintPart(view, job, asked);
    findStale(view, true);
    AreaList areas;
    for (const Rect& area : picture.stale) areas.add(intersection(area, asked));
    if (areas.empty()) return paintView(view, paint::MainQueue, job);
    for (const Rect& area : areas)
      if (const int32_t status = paintPart(view, job, area)) return status;
    return 0;
  }
  if (!isEmpty(picture.begun))
    if (const int32_t status = renew(view, job, picture.begun, false)) return status;
  findStale(view, false);
  const bool more = isStopped(view) ||
                    anyPlace(view, [](RDView& place) { return shownBy(place).whole.at != place.currentList->tail; });
  if (more || picture.stale.empty())
    if (const int32_t status = paintView(view, paint::MainQueue, job)) return status;
  for (const Rect& area : AreaList(picture.stale)) {
    const int32_t status = area == window ? restart() : paintPart(view, job, area);
    picture.mends = status == 100;
    if (status || area == window) return status;
  }
  return 0;
}

}  // namespace

int32_t marginOf(RDView& view, const Rect& area) {
  int32_t margin = view.windowContext->isSoftened() ? besideSoft : 0;
  forEachPlace(view, [&](RDView& place) {
    if (place.renderState.showsEdges()) margin = std::max({margin, edgeRule::margin, reachOfLines(place, area)});
  });
  return margin;
}

Rect withMargin(RDView& view, const Rect& area, int32_t margin) {
  const int32_t m = isEmpty(area) ? 0 : margin;
  return intersection({area.x - m, area.y - m, area.w + 2 * m, area.h + 2 * m}, view.renderState.viewport);
}

int32_t marginOfTile(RDView& view, const Rect& tile) {
  const bool hasDepth = anyPlace(view, [](RDView& place) { return !place.renderState.view2d; });
  return marginOf(view, tile) + (hasDepth ? edgeRule::marginOverGlass : 0);
}

void beginAnew(RDView& view) {
  forEachPlace(view, [](RDView& place) {
    ShownList& shown = shownBy(place);
    beginWalk(place, shown.part);
    beginWalk(place, shown.whole);
    shown.glass = shown.soft = shown.altered = shown.unmarked = false;
    shown.missed.clear();
    forgetOtherList(place);
  });
  view.windowContext->shown.beginAnew();
}

void startOver(const Paint& paint, bool stopped) {
  const RDView& view = paint.view;
  paint.walk().at = view.currentList->tail;
  const RDView& top = view.parent ? *view.parent : view;
  ShownPicture& picture = top.windowContext->shown;
  picture.startsOver = stopped;
  if (!(paint.asked & paint::Part))
    picture.stale.add(intersection(view.renderState.viewport, top.renderState.viewport));
}

void beginBlank(RDView& view) {
  beginAnew(view);
  PaintWalk& walk = shownBy(view).whole;
  walk.begun = walk.done = true;
}

void beginPart(RDView& view) {
  forEachPlace(view, [](RDView& place) { beginWalk(place, shownBy(place).part); });
  view.windowContext->shown.startsOver = false;
}

int32_t paintPart(RDView& view, const PaintJob& job, const Rect& area) { return renew(view, job, area, true); }

int32_t paintOn(RDView& view, const PaintJob& job) {
  const int32_t status = paintOwed(view, job);
  if (status != 100) view.windowContext->shown.mends = false;
  return status;
}

int32_t timeOfStep(RDView& view, int32_t milliseconds, bool restart) {
  ShownPicture& picture = view.windowContext->shown;
  const auto isEdited = [](RDView& place) { return !shownBy(place).missed.empty(); };
  if (!restart && (picture.startsOver || (picture.mends && anyPlace(view, isEdited))))
    milliseconds = std::max(milliseconds, 2 * std::min(picture.hadMilliseconds, 1 << 20) + 1);
  return picture.hadMilliseconds = milliseconds;
}
