#include "displaylist/clips.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>
#include <vector>

#include "displaylist/clip_buffer.h"
#include "displaylist/display_list.h"
#include "draw/paint_mode.h"

namespace {

// Draw contexts tell by the stamp whether a clip set is the one they compiled last, whatever list it is in.
uint32_t nextStamp() {
  static std::atomic<uint32_t> stamp = 0;
  return ++stamp;
}

// A plane's unit normal goes by the inverse, for a scale of its own along an axis would tilt it. A transform that
// flattens has no inverse.
Vec3d turnedNormal(const ClipTransform& transform, Vec3d n) {
  const auto& [x, y, z] = transform.axes.row;
  const double volume = dot(x, cross(y, z)), size = std::max({length(x), length(y), length(z)});
  if (!(std::abs(volume) > 1e-14 * size * size * size)) return normalized(transform.vector(n));
  return normalized((cross(y, z) * n.x + cross(z, x) * n.y + cross(x, y) * n.z) * (volume < 0 ? -1.0 : 1.0));
}

}  // namespace

ClipTransform ClipTransform::fromRows(const double* m) {
  if (!m) return {};
  return {{{{m[0], m[4], m[8]}, {m[1], m[5], m[9]}, {m[2], m[6], m[10]}}}, {m[3], m[7], m[11]}};
}

void ClipTree::reset() {
  clips_.clear();
  entries_.clear();
  openAreas.clear();
  planes_.clear();
  ids_.clear();
  bounds_.clear();
  popped_ = nullptr;
  rootClip_ = rootTransformClip_ = {};
  root = rootTransform = {};
  root.clip = &rootClip_;
  rootTransform.clip = &rootTransformClip_;
  base = &root;
}

ClipRecord* ClipTree::find(uint32_t id) const {
  const auto found = ids_.find(id);
  return found == ids_.end() ? nullptr : found->second;
}

ClipRecord* ClipTree::findOrMake(uint32_t id) {
  ClipRecord*& clip = ids_[id];
  if (!clip) {
    clip = clips_.take();
    clip->clipId = id;
  }
  return clip;
}

void ClipTree::setElement(ClipRecord& clip, ElementRecord* element) {
  if (clip.clipFlags & ClipFlag::Temporary || clip.definingElement == element) {
    clip.definingElement = element;
    return;
  }
  if (element) bounds_.insert({element, &clip});
  if (clip.definingElement) bounds_.erase({clip.definingElement, &clip});
  clip.definingElement = element;
}

// An alternate list takes over the clips that its main list knows.
ClipRecord* ClipTree::findOrCopy(uint32_t id) {
  ClipRecord* clip = find(id);
  if (clip || !list_.sourceList) return clip;
  const ClipRecord* source = list_.sourceList->clips.find(id);
  if (!source) return nullptr;
  clip = findOrMake(id);
  copyClip(*clip, *source);
  return clip;
}

void ClipTree::copyClip(ClipRecord& clip, const ClipRecord& source) {
  clip.transform = source.transform;
  clip.depthOffset = source.depthOffset;
  clip.frameMode = source.frameMode;
  clip.clipFlags |= source.clipFlags;
  setElement(clip, source.definingElement);
  PlaneSet** end = &clip.planeSets;
  for (const PlaneSet* plane = source.planeSets; plane; plane = plane->next) {
    *end = planes_.take(*plane);
    (*end)->next = nullptr;
    end = &(*end)->next;
  }
}

void ClipTree::setBoundary(ClipRecord& clip, const ClipDefinitionPiece* pieces, ElementRecord* element) {
  while (clip.planeSets) planes_.giveBack(std::exchange(clip.planeSets, clip.planeSets->next));
  setElement(clip, element);
  if (element) element->flags |= ElementFlag::Listed, element->cache->listed = true;
  if (!pieces) return;
  clip.planeSets = compileClip(pieces, planes_);
}

void ClipTree::evaluateClip(ClipRecord& clip) {
  for (ClipSetEntry* entry = clip.entries; entry; entry = entry->nextOfClip) evaluate(entry);
}

void ClipTree::defineBoundary(const ClipSetEntry& current, uint32_t id, const ClipDefinitionPiece* pieces,
                              ElementRecord* element) {
  ClipRecord* clip = current.clip->clipId == id ? current.clip : find(id);
  if (!clip || !(clip->clipFlags & ClipFlag::Defined)) return;
  const bool temporary = clip->clipFlags & ClipFlag::Temporary;
  if (!temporary && current.isTemporary()) return;
  if (temporary && element) element = list_.bounds().copyElement(*element);
  ElementRecord* const before = temporary ? clip->definingElement : nullptr;
  setBoundary(*clip, pieces, element);
  evaluateClip(*clip);
  if (before) before->cache->deleteElement(before);
}

void ClipTree::define(const ClipSetEntry& current, uint32_t id, const ClipDefinition& definition) {
  if (current.isTemporary()) return;
  ClipRecord* clip = findOrMake(id);
  clip->clipFlags |= ClipFlag::Defined;
  set(*clip, definition);
  evaluateClip(*clip);
}

void ClipTree::set(ClipRecord& clip, const ClipDefinition& definition) {
  clip.transform = ClipTransform::fromRows(definition.transform);
  clip.frameMode = definition.frameMode;
  clip.depthOffset = definition.depthOffset;
  setBoundary(clip, definition.pieces, definition.element);
}

// The entry of a clip under a parent, made when there is none. Either may have thousands where the other has few.
ClipSetEntry* ClipTree::enter(ClipRecord* clip, ClipSetEntry* parent) {
  ClipSetEntry* child = parent->firstChild;
  for (ClipSetEntry* entry = clip->entries; entry && child; entry = entry->nextOfClip, child = child->nextSibling) {
    if (entry->parent == parent) return entry;
    if (child->clip == clip) return child;
  }
  ClipSetEntry* entry = entries_.take();
  entry->clip = clip;
  entry->parent = parent;
  entry->nextOfClip = std::exchange(clip->entries, entry);
  entry->nextSibling = std::exchange(parent->firstChild, entry);
  evaluate(entry);
  return entry;
}

bool ClipTree::push(ClipSetEntry*& current, uint32_t id) {
  ClipRecord* clip = findOrCopy(id);
  if (!clip) clip = findOrMake(id);
  // What lies under a temporary one ends with it.
  current = current->isTemporary() ? enterTemporary(temporaryCopy(*clip), current) : enter(clip, current);
  return clip->clipFlags & ClipFlag::Defined;
}

void ClipTree::pushTemporary(ClipSetEntry*& current, const ClipDefinition& definition) {
  ClipRecord* clip = clips_.take();
  clip->clipFlags = ClipFlag::Defined | ClipFlag::Temporary;
  set(*clip, definition);
  current = enterTemporary(clip, current);
}

ClipRecord* ClipTree::temporaryCopy(const ClipRecord& source) {
  ClipRecord* clip = clips_.take();
  clip->clipFlags = ClipFlag::Temporary;
  clip->clipId = source.clipId;
  copyClip(*clip, source);
  // The host may delete its element, or the other list its copy.
  if (source.definingElement) clip->definingElement = list_.bounds().copyElement(*source.definingElement);
  return clip;
}

ClipSetEntry* ClipTree::enterTemporary(ClipRecord* clip, ClipSetEntry* parent) {
  ClipSetEntry* entry = entries_.take();
  entry->clip = clip;
  entry->parent = parent;
  clip->entries = entry;
  evaluate(entry);
  return entry;
}

void ClipTree::pop(ClipSetEntry*& current) {
  if (current == base) return;
  ClipSetEntry* entry = std::exchange(current, current->parent ? current->parent : base);
  if (!entry->isTemporary() || !entry->parent) return;  // without a parent it was popped before
  const uint16_t uses = entry->stateBits & (ClipState::InUse | ClipState::Captured);
  if (!uses) return drop(entry);
  for (ClipSetEntry* fill = entry->fillSource; fill; fill = fill->fillAround) fill->stateBits |= uses;
  entry->parent = nullptr;
  if (!(uses & ClipState::Captured)) entry->nextSibling = std::exchange(popped_, entry);
}

void ClipTree::drop(ClipSetEntry* temporary) {
  ClipRecord* clip = temporary->clip;
  while (clip->planeSets) planes_.giveBack(std::exchange(clip->planeSets, clip->planeSets->next));
  release(temporary->planeSets);
  if (ElementRecord* const bounds = clip->definingElement) bounds->cache->deleteElement(bounds);
  clips_.giveBack(clip);
  openAreas.erase(temporary);
  entries_.giveBack(temporary);
}

void ClipTree::dropPopped() {
  while (popped_) drop(std::exchange(popped_, popped_->nextSibling));
}

void ClipTree::popAllToBase(ClipSetEntry*& current) {
  while (current != base && current->isTemporary()) pop(current);
  current = base;
}

void ClipTree::defineRootTransform(const double* transform) {
  ClipSetEntry* const next = transform ? &rootTransform : &root;
  list_.forEachPen([&](Pen& pen) {
    if (pen.clipSet) popAllToBase(pen.clipSet), pen.clipSet = next;
  });
  base = next;
  if (!transform) return;
  rootTransformClip_.transform = ClipTransform::fromRows(transform);
  evaluate(&rootTransform);
}

bool ClipTree::highlight(uint32_t id, bool on) {
  ClipRecord* clip = findOrCopy(id);
  if (!clip || ((clip->clipFlags & ClipFlag::Highlighted) != 0) == on) return false;
  clip->clipFlags ^= ClipFlag::Highlighted;
  alter();
  for (ClipSetEntry* entry = clip->entries; entry; entry = entry->nextOfClip) forEachBelow(entry, inheritHighlight);
  return true;
}

ClipSetEntry* ClipTree::lasting(ClipSetEntry* entry) {
  if (!entry->isTemporary()) return entry;
  ClipSetEntry* const parent = entry->parent ? lasting(entry->parent) : base;
  ClipRecord* const clip = entry->clip->clipId ? find(entry->clip->clipId) : nullptr;
  return clip ? enter(clip, parent) : parent;
}

ClipSetEntry* ClipTree::copyChain(const ClipSetEntry* entry) {
  std::vector<ClipRecord*> chain;
  for (; entry->parent; entry = entry->parent) chain.push_back(entry->clip);
  ClipSetEntry* copy = base;
  while (!chain.empty()) {
    const ClipRecord* source = chain.back();
    chain.pop_back();
    if (source->clipFlags & ClipFlag::Temporary) {
      copy = enterTemporary(temporaryCopy(*source), copy);
    } else {
      ClipRecord* clip = findOrCopy(source->clipId);
      if (!clip) return nullptr;
      copy = enter(clip, copy);
    }
  }
  return copy;
}

// What follows an entry among all below another one, each after its parent; null at the end.
ClipSetEntry* ClipTree::nextBelow(const ClipSetEntry* top, const ClipSetEntry* entry) {
  if (entry->firstChild) return entry->firstChild;
  while (entry != top && !entry->nextSibling) entry = entry->parent;
  return entry == top ? nullptr : entry->nextSibling;
}

// Visits an entry and all below it.
template <class F>
void ClipTree::forEachBelow(ClipSetEntry* top, F f) {
  for (ClipSetEntry* entry = top; entry; entry = nextBelow(top, entry)) f(*entry);
}

void ClipTree::alter() {
  ++changes_;
  list_.alter();
}

void ClipTree::inheritHighlight(ClipSetEntry& entry) {
  const bool on = entry.clip->clipFlags & ClipFlag::Highlighted ||
                  (entry.parent && entry.parent->stateBits & ClipState::Highlighted);
  entry.stateBits = (entry.stateBits & ~ClipState::Highlighted) | (on ? ClipState::Highlighted : 0);
}

static ClipTransform within(const ClipTransform& parent, const ClipRecord& clip) {
  ClipTransform transform = clip.transform;
  if (clip.frameMode == 0)
    for (size_t axis = 0; axis < 3; ++axis) transform.axes[axis] = parent.vector(clip.transform.axes[axis]);
  transform.translation = parent.point(clip.transform.translation);
  return transform;
}

static void place(PlaneSet& plane, const PlaneSet& source, const ClipTransform& transform) {
  plane.normal = turnedNormal(transform, source.normal);
  plane.point = plane.normal * dot(plane.normal, transform.point(source.point));
  plane.pieceId = source.pieceId;
  plane.attribute = source.attribute;
  plane.place = transform.translation;
}

ClipTransform ClipSetEntry::transformOfPixels() const {
  return parent ? within(parent->transformOfPixels(), *clip) : ClipTransform();
}

std::vector<PlaneSet> ClipSetEntry::planesOfPixels() const {
  std::vector<PlaneSet> planes;
  for (const ClipSetEntry* entry = this; entry->parent; entry = entry->parent) {
    const ClipTransform placed = entry->transformOfPixels();
    const auto groupId = uint32_t(planes.size());
    for (const PlaneSet* source = entry->clip->planeSets; source; source = source->next) {
      PlaneSet& plane = planes.emplace_back();
      place(plane, *source, placed);
      plane.groupId = groupId, plane.facesView = entry->frameMode != 0;
    }
  }
  for (size_t i = 1; i < planes.size(); ++i) planes[i - 1].next = &planes[i];
  return planes;
}

void ClipTree::evaluate(ClipSetEntry* entry) {
  forEachBelow(entry, [this](ClipSetEntry& e) { evaluateOne(e); });
}

void ClipTree::evaluateOne(ClipSetEntry& entry) {
  const ClipRecord& clip = *entry.clip;
  const ClipSetEntry* parent = entry.parent;
  inheritHighlight(entry);
  entry.stamp = nextStamp();
  if (entry.changes && !entry.isTemporary()) alter();
  if (!++entry.changes) list_.forgetClipVisibility(), ++entry.changes;  // 0 means that it is new
  entry.transform = parent ? within(parent->transform, clip) : clip.transform;
  entry.depthOffset = clip.depthOffset;
  entry.frameMode = clip.frameMode;
  entry.fillSource = clip.definingElement ? &entry : nullptr;
  entry.fillAround = entry.fillSource && parent ? parent->fillSource : nullptr;
  PlaneSet* const old = std::exchange(entry.planeSets, nullptr);
  uint32_t groupId = 0;
  if (parent) {
    if (clip.frameMode == 0) entry.frameMode = parent->frameMode;
    entry.depthOffset += parent->depthOffset;
    if (!entry.fillSource) entry.fillSource = parent->fillSource;
    if ((entry.planeSets = parent->planeSets)) {
      ++entry.planeSets->references;
      groupId = entry.planeSets->groupId + 1;
    }
  }
  release(old);

  const uint32_t stamp = clip.planeSets ? nextStamp() : 0;
  for (const PlaneSet* source = clip.planeSets; source; source = source->next) {
    PlaneSet* plane = planes_.take();
    place(*plane, *source, entry.transform);
    plane->groupId = groupId;
    plane->stamp = stamp;
    plane->facesView = entry.frameMode != 0;
    plane->next = std::exchange(entry.planeSets, plane);
  }
}

// Gives back the planes that no other clip set goes on into.
void ClipTree::release(PlaneSet* chain) {
  while (chain && --chain->references == 0) planes_.giveBack(std::exchange(chain, chain->next));
}

void ClipTree::forgetElement(const ElementRecord* chain) {
  for (const ElementRecord& record : records(chain)) {
    if (!(record.flags & ElementFlag::Free)) continue;
    for (auto bound = bounds_.lower_bound({&record, nullptr}); bound != bounds_.end() && bound->first == &record;)
      loseElement(*(bound++)->second);
  }
  forgetTemporary([](const ElementRecord& record) { return (record.flags & ElementFlag::Free) != 0; });
}

void ClipTree::forgetElements(FunctionRef<bool(const ElementRecord&)> gone) {
  for (auto bound = bounds_.begin(); bound != bounds_.end();) {
    const auto& [element, clip] = *bound++;
    if (gone(*element)) loseElement(*clip);
  }
  forgetTemporary(gone);
}

void ClipTree::loseElement(ClipRecord& clip) {
  setElement(clip, nullptr);
  evaluateClip(clip);
}

void ClipTree::forgetTemporary(FunctionRef<bool(const ElementRecord&)> gone) {
  list_.forEachPen([&](const Pen& pen) {
    for (ClipSetEntry* entry = pen.clipSet; entry; entry = entry->parent)
      if (entry->isTemporary() && entry->clip->definingElement && gone(*entry->clip->definingElement)) {
        entry->clip->definingElement = nullptr;
        evaluate(entry);
      }
  });
}

ClipSetEntry* ClipTree::findSet(const uint32_t* ids) const {
  const ClipRecord* const clip = find(*ids);
  ClipSetEntry* entry = clip ? clip->entries : nullptr;
  while (entry && !clipSetMatchesIds(entry, ids)) entry = entry->nextOfClip;
  return entry;
}

std::optional<const ClipSetEntry*> ClipTree::onlySet(const uint32_t* ids) const {
  // It lies below one of each id. Of some there may be thousands, of others few: the walks go side by side.
  struct Walk {
    const ClipSetEntry *top, *at, *found = nullptr;
  };
  std::vector<Walk> walks;
  for (const uint32_t* id = ids; *id; ++id) {
    const ClipRecord* const clip = find(*id);
    if (!clip || !clip->entries) return nullptr;
    walks.push_back({clip->entries, clip->entries});
  }
  for (size_t i = 0;; i = (i + 1) % walks.size()) {
    auto& [top, at, found] = walks[i];
    if (!at) return found;
    if (at->clip->clipId == *ids && clipSetMatchesIds(at, ids)) {
      if (found || at->firstChild) return std::nullopt;
      found = at;
    }
    at = nextBelow(top, at);
    if (!at) at = top = top->nextOfClip;
  }
}

bool clipSetMatchesIds(const ClipSetEntry* entry, const uint32_t* ids) {
  for (; *ids && entry; entry = entry->parent)
    if (entry->clip->clipId == *ids) ++ids;
  return *ids == 0;
}

void clipSetIds(const ClipSetEntry* entry, size_t capacity, uint32_t* ids) {
  size_t n = 0;
  for (; entry && n < capacity; entry = entry->parent)
    if (entry->clip->clipId) ids[n++] = entry->clip->clipId;
  if (n < capacity) ids[n] = 0;
}
