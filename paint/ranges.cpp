#include "paint/ranges.h"

#include <algorithm>
#include <cmath>

#include "base/packed.h"
#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/display_list.h"
#include "draw/colour.h"
#include "draw/pixel_margin.h"
#include "draw/project.h"
#include "draw/rdfx.h"
#include "frame/window_context.h"
#include "paint/damage.h"
#include "paint/placement.h"
#include "paint/walk.h"
#include "resources/symbology.h"
#include "view/view.h"

namespace {

// Unlike std::clamp it takes a value that is not a number for the lower bound.
Packed limit(Packed value, Packed low, Packed high) { return _mm_min_ps(_mm_max_ps(value, low), high); }

// Of a comparison of x, y and z.
bool any(Packed mask) { return _mm_movemask_ps(mask) & 7; }
bool all(Packed mask) { return (_mm_movemask_ps(mask) & 7) == 7; }

bool isFinite(Packed p) { return all(_mm_cmpeq_ps(p - p, Packed{})); }

Vec3d magnitudes(Vec3d v) { return {std::abs(v.x), std::abs(v.y), std::abs(v.z)}; }

// What of a vector leads down, and up. An endless one may hold no numbers: they count as up.
Packed downOf(Packed v) { return _mm_min_ps(v, Packed{}); }
Packed upOf(Packed v) { return _mm_max_ps(Packed{}, v); }
Vec3f upOf(Vec3f v) { return {std::max(v.x, 0.0f), std::max(v.y, 0.0f), std::max(v.z, 0.0f)}; }

// A range in view coordinates: a corner and the three edges that leave it.
struct ViewBox {
  Packed corner, edges[3];
  Packed low, high;  // bounds of its corners

  ViewBox(const RangeRecord& range, const Placement& placement) {
    const PackedTurn toView(placement.rotation);
    const Vec3f size = range.rangeMax - range.rangeMin;
    const Vec3f first = placement.toView(range.rangeMin);
    corner = Packed{first.x, first.y, first.z, 0};
    edges[0] = toView.x * size.x, edges[1] = toView.y * size.y, edges[2] = toView.z * size.z;
    low = corner + downOf(edges[0]) + downOf(edges[1]) + downOf(edges[2]);
    high = corner + upOf(edges[0]) + upOf(edges[1]) + upOf(edges[2]);
  }
  Packed at(bool x, bool y, bool z) const {
    Packed p = corner;
    if (x) p += edges[0];
    if (y) p += edges[1];
    if (z) p += edges[2];
    return p;
  }
  void copyCorners(Vec3f (&corners)[8]) const {
    for (uint32_t i = 0; i < 8; ++i) store(corners[i], at((i + 1) & 2, i & 2, i & 4));
  }
  float nearDepth() const { return -high[2]; }
  float farDepth() const { return -low[2]; }
};

// In pixels, of lines with a width in the world.
float leastHalfWidth(const RDRenderState& view) {
  return view.viewAttributes & ViewBit::LeastWidth ? view.minLineWidth : 0;
}

// How far a line reaches beyond the geometry: in pixels or in units, whichever is more.
struct Margin {
  float pixels = 1.5f, units = 0;

  explicit Margin(const RDDrawContext& context) {
    const MatSymb* symbology = context.symbology;
    if (!symbology) return;
    pixels = std::max(context.halfWidth(), halfEdgeWidth(context));
    if (symbology->flags & symb::WorldWidth) {
      pixels = std::max(pixels, leastHalfWidth(*context.renderState));
      units = std::max(symbology->startHalfWorldWidth, symbology->endHalfWorldWidth) * context.unitScale();
    }
    ++pixels;
    if (symbology->extSymbology) pixels *= 4, units *= 4;  // mitres and caps
  }
  float inView(const RDRenderState& view, const ViewBox& box) const {
    const float depth = view.def.perspective ? std::min(box.farDepth(), view.def.far) / view.def.distance : 1;
    return std::max(units, pixels * depth * pixelSize(view));
  }
  float inPixels(const RDRenderState& view, const ViewBox& box) const {
    const float depth = view.def.perspective ? view.def.distance / std::max(box.nearDepth(), view.def.near) : 1;
    return std::max(units * depth * view.pixelsPerUnit[0], pixels);
  }
};

// Left, top, right and bottom in pixels of the window.
using PixelBox = Packed;

constexpr PixelBox everything{-HUGE_VALF, -HUGE_VALF, HUGE_VALF, HUGE_VALF};

// What a box covers of the window before a page is turned; everything when it reaches the eye or is endless.
PixelBox projectUpright(const RDRenderState& view, const ViewBox& box) {
  const ViewDefinition& def = view.def;
  if (!isFinite(box.high - box.low) || (def.perspective && !(box.nearDepth() >= def.near))) return everything;
  Packed low = box.low, high = box.high;
  if (def.perspective) {
    low = _mm_set1_ps(HUGE_VALF), high = -low;
    for (uint32_t i = 0; i < 8; ++i) {
      const Packed p = box.at(i & 1, i & 2, i & 4), onPlane = p * (def.distance / -p[2]);
      low = _mm_min_ps(onPlane, low), high = _mm_max_ps(onPlane, high);
    }
  }
  const float left = float(view.viewport.x), top = float(view.viewport.y);
  const float x = view.pixelsPerUnit[0], y = -view.pixelsPerUnit[1];
  const Packed corners = {low[0], high[1], high[0], low[1]}, origin = {def.xMin, def.yMax, def.xMin, def.yMax};
  return (corners - origin) * Packed{x, y, x, y} + Packed{left, top, left, top};
}
PixelBox project(const RDRenderState& view, const ViewBox& box) {
  return view.plotRotated ? everything : projectUpright(view, box);
}

// Faces cover the pixels whose corner they contain: none where there is no such corner.
bool liesBetweenPixels(const PixelBox& box) {
  constexpr float rounding = 1 / 32.0f;
  const auto isBetween = [](float low, float high) {
    return high - low < 1 && std::ceil(low - rounding) > std::floor(high + rounding);
  };
  return isBetween(box[0], box[2]) || isBetween(box[1], box[3]);
}

enum class Place { Outside, Across, Inside };

// How a box lies to the planes of a view: outside one of them or inside all, in both cases by more than the margin.
Place placeOf(const ViewBox& box, const Plane (&planes)[6], bool perspective, float margin) {
  if (!perspective) {  // they are the sides of a box
    const Packed low = {planes[1].point.x, planes[3].point.y, planes[5].point.z};
    const Packed high = {planes[0].point.x, planes[2].point.y, planes[4].point.z};
    const auto isFar = [far = _mm_set1_ps(margin)](Packed beyond) { return _mm_cmpgt_ps(beyond, far); };
    if (any(isFar(box.low - high)) || any(isFar(low - box.high))) return Place::Outside;
    return all(isFar(high - box.high)) && all(isFar(box.low - low)) ? Place::Inside : Place::Across;
  }
  const Vec3f corner = unpacked(box.corner);
  const Mat3f edges = {{unpacked(box.edges[0]), unpacked(box.edges[1]), unpacked(box.edges[2])}};
  bool inside = true;
  for (const Plane& plane : planes) {
    const float d = distance(plane, corner);
    // How far the other corners lie ahead of the first one along the normal, and behind it.
    const Vec3f reach = edges * plane.normal, ahead = upOf(reach), behind = upOf(-reach);
    if (d + (ahead.x + ahead.y + ahead.z) < -margin) return Place::Outside;
    inside &= d - (behind.x + behind.y + behind.z) > margin;
  }
  return inside ? Place::Inside : Place::Across;
}

PixelBox withinViewport(const PixelBox& box, float margin, const Rect& viewport) {
  const float x = float(viewport.x), y = float(viewport.y), right = x + float(viewport.w), end = y + float(viewport.h);
  const Packed low = {x, y, x, y}, high = {right - 1, end - 1, right, end};
  return limit(box + Packed{-margin, -margin, margin, margin}, low, high);
}

void grow(DamageRecord& damage, const PixelBox& box) {
  const bool first = !std::exchange(damage.valid, true);
  damage.x0 = first ? box[0] : std::min(damage.x0, box[0]);
  damage.y0 = first ? box[1] : std::min(damage.y0, box[1]);
  damage.x1 = first ? box[2] : std::max(damage.x1, box[2]);
  damage.y1 = first ? box[3] : std::max(damage.y1, box[3]);
}

}  // namespace

RangeRecord withIcons(RangeRecord range, const RDDrawContext& context) {
  for (const RDGeom* geometry = range.geometry; geometry; geometry = geometry->next)
    geometry->extendRange(context, range.rangeMin, range.rangeMax);
  return range;
}

// With its icons, if there are any.
static ViewBox wholeBox(const RangeRecord& range, const RDDrawContext& context) {
  if (range.flags & ElementFlag::HasIcon) return {withIcons(range, context), context.placement};
  return {range, context.placement};
}

Extent extentOf(const RangeRecord& range, const RDDrawContext& context) {
  const RDRenderState& view = *context.renderState;
  // An icon stands upright before the eye, as deep as its point.
  const ViewBox deep(range, context.placement);
  const ViewBox wide = wholeBox(range, context);
  const auto sound = [](float low, float high) {
    return std::isfinite(high - low) ? Extent::Reach{low, high} : Extent::Reach{-HUGE_VALF, HUGE_VALF};
  };
  const auto reach = [&](const ViewBox& box, const Vec3f& direction) {
    float low = dot(unpacked(box.corner), direction), high = low;
    for (const Packed& edge : box.edges) {
      const float step = dot(unpacked(edge), direction);
      (step < 0 ? low : high) += step;
    }
    return sound(low, high);
  };
  const Mat3f axes = transposed(to<float>(view.def.rows));
  const PixelBox seen = projectUpright(view, wide);  // also on a page that shows the view turned
  return {sound(seen[0], seen[2]),
          sound(seen[1], seen[3]),
          {reach(deep, {0, 0, -1}), reach(wide, axes[0]), reach(wide, axes[1]), reach(wide, axes[2])}};
}

bool classifyRange(const RangeRecord& range, RDDrawContext& context, BoundingRangeRecord* around) {
  const RDRenderState& view = *context.renderState;
  context.insideView = !view.rangeCulling;
  context.subPixel = context.betweenPixels = false;
  if (!view.rangeCulling) return true;

  const Margin margin(context);
  const ViewBox box = wholeBox(range, context);
  if (around && around->insideView) {
    context.insideView = true;
    context.subPixel = around->subPixel;
    if (context.damageRecord && around->rectValid)
      if (const float width = margin.inPixels(view, box); width > around->regionTolerance) {
        accumulateRegion(context, around, width);
        around->regionTolerance = width;
      }
    return around->visible;
  }

  const float t = margin.inView(view, box);
  Place place = placeOf(box, view.planes, view.def.perspective, t);
  if (place == Place::Outside) return false;
  // What only the repainted part cuts is drawn as in the whole.
  const bool part = view.sidePlaneRect != view.viewport && !context.pixelMode;
  if (part) place = placeOf(box, view.savedPlanes, view.def.perspective, t);
  context.insideView = place == Place::Inside;

  const PixelBox bare = project(view, box);
  context.subPixel = bare[2] - bare[0] < 1 && bare[3] - bare[1] < 1;
  context.betweenPixels = liesBetweenPixels(bare);
  if (context.damageRecord)
    grow(*context.damageRecord, withinViewport(projectUpright(view, box), margin.inPixels(view, box), view.viewport));
  return true;
}

bool isPartBeside(const Vec3f& low, const Vec3f& high, const RDDrawContext& context) {
  const RDRenderState& view = *context.renderState;
  if (context.insideView || !view.rangeCulling || context.shadowPass == ShadowPass::Volume) return false;
  RangeRecord part;
  part.rangeMin = low, part.rangeMax = high;
  const ViewBox box(part, context.placement);
  const float depth = view.def.perspective ? std::min(box.farDepth(), view.def.far) / view.def.distance : 1;
  const float edges = float(std::max(context.edge.width, context.edge.hiddenWidth)) * depth * pixelSize(view);
  const float margin = Margin(context).inView(view, box) + edges;
  const auto isOutside = [&](const Plane(&planes)[6]) {
    return placeOf(box, planes, view.def.perspective, margin) == Place::Outside;
  };
  // Of a repainted part either the sides in use or the saved ones tell.
  return isOutside(view.planes) || (!context.pixelMode && isOutside(view.savedPlanes));
}

bool isPartBeside(const PointArray& points, const RDDrawContext& context) {
  if (context.insideView || points.size() == 0) return false;
  const FloatBox box = floatBounds(points);
  return isPartBeside(box.min, box.max, context);
}

bool mayCastShadow(const RangeRecord& range, RDDrawContext& context) {
  context.insideView = true;  // nothing of it may be missing
  context.subPixel = context.betweenPixels = false;
  Vec3f corners[8];
  ViewBox(range, context.placement).copyCorners(corners);
  return context.fx->testCasterBox(corners);
}

void seeWholeRange(const RangeRecord& range, RDDrawContext& context) {
  Vec3f corners[8];
  ViewBox(range, context.placement).copyCorners(corners);
  context.displayContext->setupViewVolume(corners);
}

namespace {

// Of a group's entries those whose farthest corner along a direction, which is given for a step of the boxes, lies
// below a limit. The first step begins at 0.
uint64_t entriesBelow(const EntryBoxes& boxes, const Vec3f& along, float limit) {
  const uint8_t* place[3];
  for (size_t k = 0; k < 3; ++k) place[k] = along[k] > 0 ? boxes.high[k] : boxes.low[k];
  alignas(16) uint8_t below[EntryBoxes::most];
  for (size_t i = 0; i < EntryBoxes::most; ++i) {
    const float farthest = along.x * float(place[0][i]) + along.y * float(place[1][i]) + along.z * float(place[2][i]);
    below[i] = farthest < limit ? 0xFF : 0;
  }
  uint64_t bits = 0;
  for (size_t i = 0; i < EntryBoxes::most; i += 16)
    bits |= uint64_t(_mm_movemask_epi8(_mm_load_si128(reinterpret_cast<const __m128i*>(below + i)))) << i;
  return bits;
}

// How far its lines and edges reach beside their middle, in pixels. The view may highlight some.
float halfWidthOf(const EntryGroup& group, const RDRenderState& view) {
  int32_t lines = std::max(group.width, 1);
  if (view.highlightSymbology && view.highlightMerge & merge::Width)
    lines = std::max(lines, view.highlightSymbology->width);
  const float width = std::max(view.lineScale * float(lines), float(view.edge.width) / 2);
  return group.worldHalfWidth > 0 ? std::max(width, leastHalfWidth(view)) : width;
}

// The box of a group as a range that is placed, with what lifts its flat elements.
RangeRecord place(const EntryGroup& group, RDDrawContext& context) {
  prepareElement(context, group.clipSet, &group.centre.x);
  RangeRecord range;
  range.rangeMax = to<float>(group.half + Vec3d{0, 0, std::abs(double(group.clipSet->depthOffset))});
  range.rangeMin = -range.rangeMax;
  return range;
}

}  // namespace

uint64_t entriesInView(EntryGroup& group, RDDrawContext& context) {
  constexpr uint64_t all = ~uint64_t(0);
  const RDRenderState& view = *context.renderState;
  if (!group.bounded || !view.rangeCulling) return all;
  prepareElement(context, group.clipSet, nullptr);
  const Mat3d& turn = context.placement.rotationD;
  const Vec3d centre = turn * group.centre + context.placement.translation, &half = group.half;
  const double lift = std::abs(group.clipSet->depthOffset);  // of what is flat

  const float depth = view.def.perspective ? view.def.far / view.def.distance : 1;
  const float pixels = std::max(halfWidthOf(group, view), group.iconReach) + 1.5f;
  const double line = std::max(group.worldHalfWidth * context.unitScale(), pixels * depth * pixelSize(view));
  // Ranges of elements are compared as floats.
  const double rounding = 4e-6 * (dot(magnitudes(centre), {1, 1, 1}) + 2 * length(half) + lift);
  uint64_t seen = all;
  for (const Plane& plane : view.planes) {
    const Vec3d normal = to<double>(plane.normal), along = transposed(turn) * normal;
    const double middle = dot(normal, centre - to<double>(plane.point)), reach = dot(magnitudes(along), half);
    const double beside = -(line + rounding + std::abs(along.z) * lift);
    if (middle + reach < beside) return 0;
    if (middle - reach >= beside) continue;
    const EntryBoxes* const boxes = DisplayList::boxesOf(group);
    if (!boxes) continue;
    const Vec3d step = {along.x * half.x, along.y * half.y, along.z * half.z};
    seen &= ~entriesBelow(*boxes, to<float>(step * (1 / 127.5)), float(beside - (middle - dot(along, half))));
  }
  const uint64_t entries = group.count < EntryBoxes::most ? (uint64_t(1) << group.count) - 1 : all;
  return seen & entries ? seen : 0;
}

Extent::Reach depthsOf(const EntryGroup& group, RDDrawContext& context) {
  if (!group.bounded) return {-HUGE_VALF, HUGE_VALF};
  const ViewBox box(place(group, context), context.placement);
  return {box.nearDepth(), box.farDepth()};
}

// Whether it has anything but lines and texts.
static bool hasAreasBesideTexts(DisplayList& list) {
  const auto hasArea = [](const DisplayEntry& entry) {
    if (entry.isDead()) return false;
    if (entry.record->isOpen() || entry.clipSet->fillSource) return true;
    for (RDGeom* geometry = entry.record->geometry; geometry; geometry = geometry->next)
      if (!isText(*geometry) && hasAreas(*geometry)) return true;
    return false;
  };
  for (EntryGroup* group = list.head ? list.groupOf(*list.head) : nullptr; group; group = list.groupAfter(*group)) {
    list.measure(*group);
    if (!group->hasAreas) continue;
    for (const DisplayEntry* entry = group->first;; entry = entry->queueNext) {
      if (hasArea(*entry)) return true;
      if (entry == group->last) break;
    }
  }
  return false;
}

bool mayLinesComeFirst(DisplayList& list, RDDrawContext& context, bool onPaper) {
  context.depthsWait = false;
  if (context.renderState->order == ListOrder::Sorted) return hasAreasBesideTexts(list);
  constexpr size_t crowd = 2000;  // of lines alone, where nobody sees whose soft side lies over whose
  const AtExit end([&] { context.preparedEntry = nullptr; });
  float near = HUGE_VALF, far = -near;
  bool hasAreas = false, isFlat = true;
  size_t count = 0;
  for (EntryGroup* group = list.head ? list.groupOf(*list.head) : nullptr; group; group = list.groupAfter(*group)) {
    list.measure(*group);
    const Extent::Reach depths = depthsOf(*group, context);
    near = std::min(near, depths.low), far = std::max(far, depths.high), hasAreas |= group->hasAreas;
    isFlat = std::isfinite(near) && far - near <= 4e-6f * std::abs(near);
    if (hasAreas && !isFlat) return context.depthsWait = true;
    count += size_t(group->count);
  }
  context.depthsWait = !isFlat && !onPaper;
  return !isFlat && count < crowd;
}

float reachOfLines(DisplayList& list, RDDrawContext& context) {
  const AtExit end([&] { context.preparedEntry = nullptr; });
  const RDRenderState& view = *context.renderState;
  float widest = 0;
  for (EntryGroup* group = list.head ? list.groupOf(*list.head) : nullptr; group; group = list.groupAfter(*group)) {
    list.measure(*group);
    float reach = halfWidthOf(*group, view);
    if (reach <= widest && group->worldHalfWidth == 0) continue;
    prepareElement(context, group->clipSet, nullptr);
    if (group->worldHalfWidth > 0) {
      const float nearest = view.def.perspective ? std::max(depthsOf(*group, context).low, view.def.near) : 0;
      const float perUnit = view.pixelsPerUnit[0] * (nearest > 0 ? view.def.distance / nearest : 1);
      reach = std::max(reach, float(group->worldHalfWidth * context.unitScale()) * perUnit);
    }
    if (reach > widest && entriesInView(*group, context)) widest = reach;
  }
  return widest;
}

bool liesBetweenPixels(const EntryGroup& group, RDDrawContext& context) {
  const RDRenderState& view = *context.renderState;
  if (!group.bounded || !view.rangeCulling) return false;
  return liesBetweenPixels(project(view, ViewBox(place(group, context), context.placement)));
}

bool mayCastShadow(const EntryGroup& group, RDDrawContext& context) {
  return !group.bounded || mayCastShadow(place(group, context), context);
}

bool pointInRange3d(const double* r, const double* p) {
  return r && r[0] <= p[0] && p[0] <= r[3] && r[1] <= p[1] && p[1] <= r[4] && r[2] <= p[2] && p[2] <= r[5];
}
bool pointInRange2d(const double* r, const double* p) {
  return r && r[0] <= p[0] && p[0] <= r[2] && r[1] <= p[1] && p[1] <= r[3];
}

namespace {

bool ignoresRanges(const RDView& view) { return view.renderState.noBoundingRanges || isCapturing(view); }

int32_t push(RDView& view, const RangeRecord& range) {
  DisplayList& list = *view.currentList;
  RDDrawContext& context = view.drawContext;
  Vec3d origin = range.origin;
  if (range.is2d()) origin.z += list.pen(view).clipSet->depthOffset;
  prepareElement(context, list.pen(view).clipSet, &origin.x);

  DamageRecord region;
  BoundingRangeRecord& top = *list.shownIn(view).ranges.push();
  {
    Restore symbology(context.symbology, &defaultMatSymb);
    Restore damage(context.damageRecord, &region);
    Restore part(view.renderState.sidePlaneRect, view.renderState.viewport);  // it need not show all of the group
    top.visible = classifyRange(range, context);
  }
  top.insideView = context.insideView;
  top.subPixel = context.subPixel;
  top.rectValid = region.valid;
  top.screenRect[0] = region.x0;
  top.screenRect[1] = region.y0;
  top.screenRect[2] = region.x1;
  top.screenRect[3] = region.y1;
  ViewBox(range, context.placement).copyCorners(top.corners);
  if (context.displayContext && context.displayContext->rangeMode())
    context.displayContext->setupViewVolume(top.corners);
  return top.insideView ? 1 : top.visible ? 0 : -1;
}

}  // namespace

int32_t pushBoundingRange3d(RDView& view, const double* range) {
  if (ignoresRanges(view)) return 1;
  RangeRecord record;
  record.set3d(range);
  return push(view, record);
}

int32_t pushBoundingRange2d(RDView& view, const double* range, double depth) {
  if (ignoresRanges(view)) return 1;
  RangeRecord record;
  record.set2d(range, depth);
  return push(view, record);
}

void popBoundingRange(RDView& view) {
  RangeStack& ranges = view.currentList->shownIn(view).ranges;
  if (ignoresRanges(view) || !ranges.top()) return;
  ranges.pop();
  DisplayContext* display = view.drawContext.displayContext;
  if (!display || !display->rangeMode()) return;
  display->releaseRangeRecords();
  if (const BoundingRangeRecord* top = ranges.top()) display->setupViewVolume(top->corners);
}

int32_t rdi_pushBoundingRange(RDView* view, const double* range) {
  return listOf(view) && range ? pushBoundingRange3d(*target(view), range) : -1;
}
int32_t rdi_pushBoundingRange2d(RDView* view, const double* range, double depth) {
  return listOf(view) && range ? pushBoundingRange2d(*target(view), range, depth) : -1;
}
void rdi_popBoundingRange(RDView* view) {
  if (listOf(view)) popBoundingRange(*target(view));
}
void rdi_clearBoundingRange(RDView* view) {
  if (DisplayList* list = listOf(view)) list->shownIn(*target(view)).ranges.clear();
}
