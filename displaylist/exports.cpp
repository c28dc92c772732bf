// The exported functions of display lists: they check the handles, find the list and make one call.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "displaylist/builder.h"
#include "displaylist/display_list.h"
#include "rendara/displaylist.h"
#include "rendara/resources.h"
#include "resources/symbology.h"

namespace {

ElementRecord* beginElement(Cache* cache, uint32_t id, const double* transform, uint16_t flags, double depth) {
  if (!isLive(cache)) return nullptr;
  // From here on both the record and its builder come from the target, so an element begun on this
  // cache lives in the other one.
  if (cache->transientTarget) cache = cache->transientTarget;
  ElementRecord* head = cache->newElementRecord(id);
  head->flags = ElementFlag::Open | flags;
  cache->openBuilder(head, depth, transform);
  return head;
}

}  // namespace

// Caches.

RDCache* rd_createCache(int32_t hashed) { return createCache(hashed != 0); }

void rd_deleteCache(RDCache* cache) { deleteCache(cache); }

RDElement* rd_findElementByID(RDCache* cache, uint32_t id) { return isLive(cache) ? cache->find(id) : nullptr; }

void rd_filterAndThinPolys(RDCache* cache, double tolerance, int32_t on) {
  if (!isLive(cache)) return;
  // A tolerance of 0, below 0 or NaN switches thinning off whatever `on` says, and the stored
  // tolerance then becomes 0: `on` = 1 with -2 gives false and 0.
  cache->thinSwitch = on && tolerance > 0;
  cache->thinTolerance = cache->thinSwitch ? float(tolerance) : 0;
}

void rd_setMeshMaxSmoothAngle(RDCache* cache, double angle) {
  // The angle is in radians and held within 0 to pi, where the cosine only falls, from 1 to -1.
  // Without the upper limit 3 pi / 2 would give 0, the same as pi / 2. Negative angles and NaN
  // count as 0 and give 1.
  if (isLive(cache)) cache->smoothCosine = float(std::cos(angle > 0 ? std::min(angle, std::numbers::pi) : 0));
}

// Elements.

RDElement* rd_beginElement(RDCache* cache, uint32_t id, const double* transform) {
  return beginElement(cache, id, transform, 0, 0);
}
RDElement* rd_beginElement2d(RDCache* cache, uint32_t id, const double* transform, double depth) {
  return beginElement(cache, id, transform, ElementFlag::TwoD, depth);
}
int32_t rd_endElement(RDElement* element) { return endElement(element); }
void rd_expandElement(RDElement* element, const double* transform) { expandElement(element, transform); }
void rd_setPlacementTransform(RDElement* element, const double* transform) {
  OpenElementState* builder = builderOf(element);
  // Ignored when the element has no builder, and while its construct is open.
  if (builder && !builder->construct.isOpen()) builder->setPlacement(transform);
}

void rd_setElemMatSymb(RDElement* element, const RDMatSymb* handle) {
  const MatSymb* const symbology = liveMatSymb(handle);
  // The key is the symbology's own address, so setting the same one again gives the same key. Of
  // the three setters here, this one alone passes true.
  setElementSymbology(element, reinterpret_cast<SymbologyKey>(symbology), symbology, true);
}
void rd_setMatSymbIndex(RDElement* element, uintptr_t index) { setElementSymbology(element, index, nullptr, false); }
void rd_setSubElemMatSymb(RDElement* element, uintptr_t key, const RDMatSymb* symbology) {
  setElementSymbology(element, key, liveMatSymb(symbology), false);
}

int32_t rd_highlightElement(RDElement* element, int32_t on) {
  if (!cacheOfElement(element)) return 0;
  int32_t changed = 0;
  for (ElementRecord& record : records(element)) {
    if (((record.flags & ElementFlag::Highlighted) != 0) != (on != 0)) {
      // Flipping is enough, as the test above found the bit unlike the wanted state. With records
      // 1 and 3 of three highlighted, switching off clears both and returns 1; a second call
      // returns 0 and leaves the groups alone.
      record.flags ^= ElementFlag::Highlighted;
      changed = 1;
    }
    if (on) break;  // but what a symbology was given while it was on, or took along, ends here
  }
  if (changed) changeGroupsOf(element);
  return changed;
}
void rd_setElemWireMode(RDElement* element, int32_t no_hidden_edges, int32_t no_visible_edges) {
  setElementWireMode(element, no_hidden_edges != 0, no_visible_edges != 0);
}
void rd_deleteElement(RDElement* element) { deleteElement(element); }
void rd_deleteSubElement(RDElement* element, uintptr_t key) { deleteSubElement(element, key); }

int32_t rd_findElemMatSymbMaxCI(ElementRecord* element) {
  // Stays -1 for an element without a cache, and when no record carries a symbology.
  int32_t largest = -1;
  if (!cacheOfElement(element)) return largest;
  for (const ElementRecord& record : records(static_cast<const ElementRecord*>(element)))
    if (record.matSymb) largest = std::max(largest, record.matSymb->colorIndex);
  return largest;
}

// Symbology tables.

RDMultiMatTable* rd_createMultiMatTable(void) { return createMultiMatTable(); }
void rd_deleteMultiMatTable(RDMultiMatTable* table) { deleteMultiMatTable(table); }
