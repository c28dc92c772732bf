#include "displaylist/builder.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "displaylist/display_list.h"
#include "displaylist/geom.h"
#include "kernel/regions/region_tessellator.h"
#include "resources/symbology.h"

namespace {

// What of a record belongs to its symbology; the rest names the element and stays.
struct Contents {
  static constexpr uint16_t flagMask = ElementFlag::Open | ElementFlag::OwnSymbology | ElementFlag::Highlighted |
                                       ElementFlag::HasIcon | ElementFlag::HasImage;
  uint16_t flags = 0;
  SymbologyKey symbologyKey = 0;
  const MatSymb* matSymb = nullptr;
  RDGeom* geometry = nullptr;
  Vec3f rangeMin, rangeMax;
  bool hasAreas = false;
};

Contents contentsOf(const ElementRecord& r) {
  return {uint16_t(r.flags & Contents::flagMask),
          r.symbologyKey,
          r.matSymb,
          r.geometry,
          r.rangeMin,
          r.rangeMax,
          r.hasAreas != 0};
}

void setContents(ElementRecord& r, const Contents& c) {
  r.symbologyKey = c.symbologyKey;
  r.matSymb = c.matSymb;
  r.geometry = c.geometry;
  r.rangeMin = c.rangeMin;
  r.rangeMax = c.rangeMax;
  r.hasAreas = c.hasAreas;
  r.flags = (r.flags & ~Contents::flagMask) | c.flags;
}

void swapContents(ElementRecord& a, ElementRecord& b) {
  const Contents kept = contentsOf(a);
  setContents(a, contentsOf(b));
  setContents(b, kept);
}

// What views list follows the contents.
void exchangeContents(ElementRecord* a, ElementRecord* b) {
  swapContents(*a, *b);
  exchangeRecords(a, b);
}

// Moves what the head holds into a record behind it, so that the head can take the next symbology.
void startRun(ElementRecord* head) {
  ElementRecord* record = head->cache->newSubElementRecord(*head);
  record->next = std::exchange(head->next, record);
  exchangeContents(head, record);
  head->flags |= record->flags & ElementFlag::Highlighted;
}

// The head takes over the record behind it, whose place is given back: a symbology that got nothing is no part of the
// element.
void replaceEmptyHead(ElementRecord* head, ElementRecord* by) {
  exchangeContents(head, by);
  ElementRecord* before = head;
  while (before->next != by) before = before->next;
  before->next = std::exchange(by->next, nullptr);
  head->cache->deleteRecords(by);
}

// The newest symbology stands first while an element is built. Painted are the blank ones first, then the others in the
// order in which they last got geometry. A reopened element's head held the oldest: it does again when nothing was
// added to it, that is when `reopened` is still the newest of its geometry.
void orderRecords(ElementRecord* head, const RDGeom* reopened) {
  if (!head->next) return;
  size_t count = 0;
  for (const ElementRecord* record = head; record; record = record->next) ++count;
  std::vector<ElementRecord*> order;
  order.reserve(count);
  for (ElementRecord& record : records(head)) order.push_back(&record);
  const auto untouched = std::find_if(order.begin(), order.end(),
                                      [=](const ElementRecord* r) { return reopened && r->geometry == reopened; });
  if (untouched != order.end()) std::rotate(untouched, untouched + 1, order.end());

  const auto isSolid = [](const ElementRecord* r) { return !(r->matSymb && r->matSymb->flags & symb::Blank); };
  const auto solid = std::find_if(order.begin(), order.end(), isSolid);
  if (solid != order.end()) {
    std::swap(order.front(), *solid);
    std::stable_partition(order.begin(), order.end(), isSolid);
  }
  std::reverse(order.begin(), order.end());

  if (order.front() != head) {  // the host's handle stays in front
    exchangeContents(head, order.front());
    std::swap(order.front(), *std::find(order.begin(), order.end(), head));
  }
  for (size_t i = 0; i < order.size(); ++i) order[i]->next = i + 1 < order.size() ? order[i + 1] : nullptr;
}

// Smooth lines blend with what is there: a solid on which they lie comes before them, whichever was added first.
void putSolidsFirst(ElementRecord& record, const std::unordered_set<const RDGeom*>& known) {
  RDGeom *solids = nullptr, *others = nullptr, **endOfSolids = &solids, **endOfOthers = &others;
  RDGeom* geometry = record.geometry;
  for (; geometry && !known.contains(geometry); geometry = geometry->next) {
    RDGeom**& end = isSolid(*geometry) ? endOfSolids : endOfOthers;
    *end = geometry, end = &geometry->next;
  }
  *endOfSolids = geometry;
  if (others) {
    while (*endOfSolids && isSolid(**endOfSolids)) endOfSolids = &(*endOfSolids)->next;
    *endOfOthers = std::exchange(*endOfSolids, others);
  }
  record.geometry = solids;
}

// What the head holds may get more from now on.
void openHead(ElementRecord* head) {
  if (head->isOpen()) return;
  head->flags |= ElementFlag::Open;
  if (head->geometry) head->builder->known.insert(head->geometry);
}

}  // namespace

void dropNewestGeometry() {
  const auto [head, geometry] = std::exchange(newestGeometry, {});
  if (cacheOfElement(head) && head->geometry == geometry) head->geometry = geometry->next;
}

void OpenElementState::setPlacement(const double* m) {
  const bool hasPlane = originSet && head->is2d();  // that of its first point
  if (hasPlane) depth = origin.z;
  hasPlacement = m != nullptr;
  if (!m) return;
  placement = {{{m[0], m[1], m[2]}, {m[4], m[5], m[6]}, {m[8], m[9], m[10]}}};
  placementOffset = {m[3], m[7], m[11]};
  if (originSet) placementOffset -= origin;
  if (hasPlane) placementOffset.z = -placement[2].z * depth;
}

void OpenElementState::setOrigin(Vec3d p) {
  originSet = true;
  if (!hasPlacement) {
    origin = p;
    return;
  }
  origin = placement * p + placementOffset;
  placementOffset -= origin;
}

double OpenElementState::growGrid(const Vec3d& size, bool movesOrigin, double coarsest) {
  const auto shiftOf = [](double step) { return 0x1.8p52 * step; };
  const double widest = std::max({size.x, size.y, size.z});
  if (!std::isnormal(float(widest))) return 0;
  // As fine as floats are at that distance. The factor keeps the sizes that hosts like away from the next step.
  const double step = std::ldexp(1, std::ilogb(1.4 * widest) - 23);
  if (step > coarsest || cornerGrid > shiftOf(coarsest)) return 0;
  cornerGrid = std::max(cornerGrid, shiftOf(step));
  if (!movesOrigin) return cornerGrid;
  const double shift = shiftOf(0x1p8 * step);  // for what comes later and makes the element larger
  Vec3d onGrid = (origin + Vec3d{shift, shift, shift}) - Vec3d{shift, shift, shift};
  if (head->is2d()) onGrid.z = origin.z;                         // the depth of all of it
  head->rangeMin = head->rangeMax = to<float>(origin - onGrid);  // of the points, not of the origin
  placementOffset += origin - onGrid, origin = onGrid;
  return cornerGrid;
}

RegionTessellator& OpenElementState::resetCollectors() {
  if (!tessellator) tessellator = std::make_shared<RegionTessellator>();
  tessellator->reset();
  return *tessellator;
}

void OpenElementState::dropConstruct() {
  construct = {};
  openSurface = nullptr;
  openSweep = nullptr;
}

int32_t endElement(ElementRecord* head) {
  Cache* cache = cacheOfElement(head);
  if (!cache || !head->builder || head->builder->construct.isOpen()) return 0;
  bool stays = head->builder->expanded;
  for (const ElementRecord& record : records(head)) stays |= record.geometry != nullptr;
  const RDGeom* const reopened = head->builder->reopened;
  const std::unordered_set<const RDGeom*> known = std::move(head->builder->known);
  if (!head->geometry && head->next) replaceEmptyHead(head, head->next);
  for (ElementRecord& record : records(head)) {
    record.origin = head->builder->origin;
    record.originSet = head->builder->originSet;
    if (!record.isOpen()) continue;
    if (!++record.changes) forgetClipVisibility();  // a count that comes round tells nothing any more
    for (RDGeom* g = record.geometry; g && !record.hasAreas && !known.contains(g); g = g->next)
      record.hasAreas = hasAreas(*g);
  }
  cache->closeBuilder(head);
  if (!stays) {
    cache->deleteElement(head);
    return 0;
  }
  orderRecords(head, reopened);
  head->facesChanged = true;  // another one may be painted last, or be blank
  for (ElementRecord& record : records(head)) {
    if (record.isOpen() && !head->is2d()) putSolidsFirst(record, known);
    record.flags &= ~ElementFlag::Open;
  }
  changeGroupsOf(head);
  return 1;
}

void expandElement(ElementRecord* head, const double* transform) {
  Cache* cache = cacheOfElement(head);
  if (!cache || head->flags & (ElementFlag::Open | ElementFlag::SubElement | ElementFlag::DeletePending)) return;
  cache->openBuilder(head, head->is2d() ? head->origin.z : 0, nullptr);
  head->builder->origin = head->origin;
  head->builder->originSet = head->originSet;
  head->builder->expanded = true;
  head->builder->reopened = head->geometry;
  head->builder->setPlacement(transform);
  openHead(head);
  changeGroupsOf(head);
  // As when it was built, the newest symbology first, but the head's is the one that grows.
  for (ElementRecord* rest = std::exchange(head->next, nullptr); rest;) {
    ElementRecord* record = std::exchange(rest, rest->next);
    record->next = std::exchange(head->next, record);
  }
}

ElementRecord* recordOf(ElementRecord* head, SymbologyKey key) {
  if (head->symbologyKey == key) return head;
  auto& others = head->builder->behindHead;
  constexpr uint32_t few = 8;  // many hosts reopen an element for one of its parts
  if (!others && ++head->builder->searches < few) {
    ElementRecord* record = head->next;
    while (record && record->symbologyKey != key) record = record->next;
    return record;
  }
  if (!others) {
    std::unordered_map<SymbologyKey, ElementRecord*> found;
    for (ElementRecord* record = head->next; record; record = record->next) found[record->symbologyKey] = record;
    others = std::move(found);
  }
  const auto found = others->find(key);
  return found == others->end() ? nullptr : found->second;
}

void setElementSymbology(ElementRecord* head, SymbologyKey key, const MatSymb* symbology, bool own) {
  OpenElementState* builder = builderOf(head);
  if (!builder || builder->construct.isOpen()) return;
  if (head->symbologyKey != key) {
    const bool isKept = head->geometry;  // a symbology that got nothing is replaced
    const SymbologyKey last = head->symbologyKey;
    ElementRecord* const earlier = recordOf(head, key);
    auto others = std::exchange(builder->behindHead, std::nullopt);  // when memory runs out they are searched anew
    if (earlier) {
      isKept ? exchangeContents(head, earlier) : replaceEmptyHead(head, earlier);
    } else {
      if (isKept) startRun(head);
      head->flags = (head->flags & ~ElementFlag::OwnSymbology) | (own ? ElementFlag::OwnSymbology : 0);
    }
    openHead(head);
    if (others) {
      others->erase(key);
      if (isKept) (*others)[last] = earlier ? earlier : head->next;
      builder->behindHead = std::move(others);
    }
  }
  head->symbologyKey = key;
  head->matSymb = symbology;
}

void setElementWireMode(ElementRecord* head, bool noHiddenEdges, bool noVisibleEdges) {
  if (!cacheOfElement(head)) return;
  using namespace ElementFlag;
  uint16_t bits = noHiddenEdges == noVisibleEdges ? 0 : noHiddenEdges ? WantNoHiddenEdges : WantNoVisibleEdges;
  uint16_t mask = WantNoHiddenEdges | WantNoVisibleEdges;
  if (!(head->flags & Held)) {  // what is being painted keeps its looks
    mask |= NoHiddenEdges | NoVisibleEdges;
    if (bits) bits |= noHiddenEdges ? NoHiddenEdges : NoVisibleEdges;
  }
  for (ElementRecord& record : records(head)) record.flags = (record.flags & ~mask) | bits;
}

namespace {

// What is begun in it is lost.
void closeForDeletion(ElementRecord* head) {
  if (OpenElementState* builder = builderOf(head)) builder->dropConstruct();
  endElement(head);  // which deletes an empty element
}

}  // namespace

void deleteElement(ElementRecord* head) {
  closeForDeletion(head);
  if (Cache* cache = cacheOfElement(head)) cache->deleteElement(head);
}

void deleteSubElement(ElementRecord* head, SymbologyKey key) {
  closeForDeletion(head);
  Cache* cache = cacheOfElement(head);
  if (!cache || cache->isTransientTarget || head->flags & (ElementFlag::SubElement | ElementFlag::DeletePending))
    return;

  auto& parts = cache->parts;
  const bool known = parts.knows(head, head, [=](auto add) {
    for (ElementRecord* part = head->next; part; part = part->next) add(part->symbologyKey, part);
  });
  ElementRecord* before = head;
  if (head->symbologyKey != key) {
    if (known)
      before = parts.before(key).value_or(nullptr);
    else
      while (before && !(before->next && before->next->symbologyKey == key)) before = before->next;
    if (!before) return;
  } else if (head->next) {  // the handle stays: it takes over another record, or an empty one
    exchangeContents(head, head->next);
    key = head->symbologyKey;
  } else {  // empty, the element keeps its places in views, and captures what they have
    head->next = cache->newSubElementRecord(*head);
    swapContents(*head, *head->next);
    if (head->captured) exchangeRecords(head, head->next, true);
    changeGroupsOf(head);
  }
  ElementRecord* const removed = std::exchange(before->next, before->next->next);
  if (known) parts.remove(key, before->next ? std::optional(before->next->symbologyKey) : std::nullopt);
  removed->next = nullptr;
  head->facesChanged = true;
  cache->deleteRecords(removed);
}

Mat3d quaternionToAxes(const double* q) {
  const double w = q[0], x = q[1], y = q[2], z = q[3];
  const double s = w * w + x * x + y * y + z * z;
  if (!(s > 0)) return {};
  return {{{(w * w + x * x - y * y - z * z) / s, 2 * (x * y - w * z) / s, 2 * (x * z + w * y) / s},
           {2 * (x * y + w * z) / s, (w * w - x * x + y * y - z * z) / s, 2 * (y * z - w * x) / s},
           {2 * (x * z - w * y) / s, 2 * (y * z + w * x) / s, (w * w - x * x - y * y + z * z) / s}}};
}
