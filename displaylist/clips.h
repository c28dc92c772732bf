// Clips and transforms: definitions by id, the tree of clip sets that elements are listed under, and its planes.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "base/handles.h"
#include "base/vec.h"
#include "displaylist/element.h"
#include "displaylist/record_pool.h"
#include "rendara/displaylist.h"

struct ClipSetEntry;
struct DisplayList;
struct RDRenderState;
struct ViewDefinition;

// One plane of a clip. A chain is read as groups of pieces: planes of one piece bound a convex region, a group is the
// union of its pieces, and the clip is what all groups share.
struct PlaneSet {
  Vec3d point, normal;  // the unit normal points inside
  PlaneSet* next = nullptr;
  uint32_t groupId = 0, pieceId = 0;
  uint32_t attribute = 0;   // 1 shared with a neighbouring piece, above that a pair of opposite planes
  uint32_t references = 1;  // chains of inner clip sets go on into those of outer ones
  uint32_t stamp = 0;       // differs for every chain that was ever made for a clip set
  bool bare = false;        // no edge is drawn where it cuts
  bool facesView = false;   // of a clip set with a frame mode: keeps its direction on the screen, around its place
  Vec3d place;
};
using PlaneSetPool = RecordPool<PlaneSet, 100>;

// Where a plane lies in the world, in a view that it may face.
struct WorldPlane {
  Vec3d point, normal;
};
WorldPlane inWorld(const ViewDefinition& view, const PlaneSet& plane);

struct ClipTransform {
  Mat3d axes;  // x, y and z axis, one a row
  Vec3d translation;

  Vec3d vector(Vec3d v) const { return axes[0] * v.x + axes[1] * v.y + axes[2] * v.z; }
  Vec3d point(Vec3d p) const { return vector(p) + translation; }
  // At most so much longer than in its own coordinates is what it places.
  double scale() const { return std::sqrt(dot(axes[0], axes[0]) + dot(axes[1], axes[1]) + dot(axes[2], axes[2])); }
  // From the host's 4 x 4 doubles by rows, of which three rows count.
  static ClipTransform fromRows(const double* m);
};

namespace ClipFlag {
enum : uint16_t { Defined = 0x1, Highlighted = 0x2, Temporary = 0x8 };
}

struct ClipRecord {
  ClipTransform transform;
  double depthOffset = 0;
  PlaneSet* planeSets = nullptr;             // in the clip's own frame
  ElementRecord* definingElement = nullptr;  // of a filled clip: its geometry is the boundary
  uint16_t frameMode = 0;  // not 0: the clip's own axes hold, on the screen, whatever its parent's and the view's are
  uint16_t clipFlags = 0;
  uint32_t clipId = 0;
  ClipSetEntry* entries = nullptr;
};

namespace ClipState {
enum : uint16_t { Highlighted = 0x2, InUse = 0x10, Captured = 0x20 };
}

// A clip under its parents.
struct ClipSetEntry {
  ClipTransform transform;  // of the whole chain
  double depthOffset = 0;
  PlaneSet* planeSets = nullptr;  // its own planes, then the parent's
  uint16_t frameMode = 0;
  uint16_t stateBits = 0;
  uint16_t changes : 15 = 0;  // counts evaluations
  uint32_t stamp = 0;         // of the last one: no other has it, of any clip set
  ClipSetEntry* parent = nullptr;
  ClipSetEntry *firstChild = nullptr, *nextSibling = nullptr;
  ClipSetEntry* nextOfClip = nullptr;
  ClipRecord* clip = nullptr;
  ClipSetEntry* fillSource = nullptr;  // the nearest entry, itself or above, whose clip is filled
  ClipSetEntry* fillAround = nullptr;  // of a filled one: the next above it, in which it lies

  bool isTemporary() const { return clip && clip->clipFlags & ClipFlag::Temporary; }
  // Those of the chain without the root transform, which places the world and not the pixels of a window.
  ClipTransform transformOfPixels() const;
  std::vector<PlaneSet> planesOfPixels() const;
};

// What a filled clip leaves open in a view, in the plane of the picture.
struct OpenArea {
  struct Corner {
    Vec3d at;
    bool isOutline;  // the side to the next corner, else another part lies behind it
  };
  std::vector<Vec3f> faces;                // that it was made from
  std::optional<float> near;               // in perspective they were cut off there
  std::vector<std::vector<Corner>> parts;  // convex, counter-clockwise
};

// What a clip is defined by, beside its id.
struct ClipDefinition {
  uint16_t frameMode = 0;
  const double* transform = nullptr;
  double depthOffset = 0;
  const ClipDefinitionPiece* pieces = nullptr;
  ElementRecord* element = nullptr;
};

// The clip sets of one display list.
class ClipTree {
 public:
  explicit ClipTree(DisplayList& list) : list_(list) { reset(); }
  ClipTree(const ClipTree&) = delete;
  ClipTree& operator=(const ClipTree&) = delete;

  ClipSetEntry root, rootTransform;
  ClipSetEntry* base = nullptr;  // one of the two roots
  PlaneSetPool fillPlanes;       // of filled clips that are made of planes for a paint
  // Of filled clips, for the view that asked last: clicks and pages come back to them thousands of times.
  std::unordered_map<const ClipSetEntry*, OpenArea> openAreas;

  void reset();

  // What follows works on the clip set that a view has come to.
  //
  // Another boundary for a defined clip, or a whole definition; refused while temporary clips are pushed.
  void defineBoundary(const ClipSetEntry& current, uint32_t id, const ClipDefinitionPiece* pieces,
                      ElementRecord* element);
  void define(const ClipSetEntry& current, uint32_t id, const ClipDefinition& definition);
  bool push(ClipSetEntry*& current, uint32_t id);
  void pushTemporary(ClipSetEntry*& current, const ClipDefinition& definition);
  void pop(ClipSetEntry*& current);
  void popAllToBase(ClipSetEntry*& current);
  // That without temporary clips, which do not outlive a paint.
  ClipSetEntry* lasting(ClipSetEntry* current);

  // All views come back to the root.
  void defineRootTransform(const double* transform);
  bool highlight(uint32_t id, bool on);

  // Drops the temporary clips that were popped while entries of later passes used them: those are gone now.
  void dropPopped();
  // The same chain of clips in this tree.
  ClipSetEntry* copyChain(const ClipSetEntry* entry);
  // Composes transform and planes of an entry and of all below it.
  void evaluate(ClipSetEntry* entry);
  // Counts how often one that entries may have was altered.
  uint32_t changes() const { return changes_; }
  // The clip set whose way to the root meets the ids of a zero-terminated list, from a clip of the first one on; or
  // null.
  ClipSetEntry* findSet(const uint32_t* ids) const;
  // The only clip set that meets the ids; null when none does, nothing when there may be several.
  std::optional<const ClipSetEntry*> onlySet(const uint32_t* ids) const;
  // Forget defining elements that are about to be freed: those of a chain marked so, or whatever is chosen.
  void forgetElement(const ElementRecord* chain);
  void forgetElements(FunctionRef<bool(const ElementRecord&)> gone);

 private:
  ClipRecord* find(uint32_t id) const;
  ClipRecord* findOrMake(uint32_t id);
  ClipRecord* findOrCopy(uint32_t id);
  void copyClip(ClipRecord& clip, const ClipRecord& source);
  void set(ClipRecord& clip, const ClipDefinition& definition);
  void setBoundary(ClipRecord& clip, const ClipDefinitionPiece* pieces, ElementRecord* element);
  void setElement(ClipRecord& clip, ElementRecord* element);
  void loseElement(ClipRecord& clip);
  void forgetTemporary(FunctionRef<bool(const ElementRecord&)> gone);
  ClipSetEntry* enter(ClipRecord* clip, ClipSetEntry* parent);
  ClipRecord* temporaryCopy(const ClipRecord& source);
  ClipSetEntry* enterTemporary(ClipRecord* clip, ClipSetEntry* parent);
  void drop(ClipSetEntry* temporary);
  static ClipSetEntry* nextBelow(const ClipSetEntry* top, const ClipSetEntry* entry);
  template <class F>
  static void forEachBelow(ClipSetEntry* top, F f);
  void alter();
  static void inheritHighlight(ClipSetEntry& entry);
  void evaluateClip(ClipRecord& clip);
  void evaluateOne(ClipSetEntry& entry);
  void release(PlaneSet* chain);

  DisplayList& list_;
  RecordPool<ClipRecord, 100> clips_;
  RecordPool<ClipSetEntry, 100> entries_;
  PlaneSetPool planes_;
  std::unordered_map<uint32_t, ClipRecord*> ids_;
  std::set<std::pair<const ElementRecord*, ClipRecord*>> bounds_;  // elements, and the lasting clips they define
  ClipRecord rootClip_, rootTransformClip_;
  ClipSetEntry* popped_ = nullptr;  // temporary ones in use, by nextSibling
  uint32_t changes_ = 0;
};

// Where a point of a clip set's own world lies in a view.
Vec3d inView(const ViewDefinition& view, const ClipSetEntry& entry, Vec3d point);

// How a range with lines of this look lies to a clip set: a code of Visibility. What reaches out by rounding alone is
// still inside.
uint32_t classifyRangeInClip(const RDRenderState& view, const RangeRecord& range, const ClipSetEntry& entry,
                             const MatSymb& lines);

// A box along the axes of the world.
struct WorldBox {
  Vec3d low, high;
  bool isEmpty() const { return !(low.x <= high.x && low.y <= high.y && low.z <= high.z); }
};
// The box around what a clip set leaves of another one.
WorldBox boxInClip(const ViewDefinition& view, const WorldBox& box, const ClipSetEntry& entry);
// The same in any view, for a box along the axes of a space that is placed in the world. What lies little beyond a clip
// may show, lines with a width in the world as far as `beyond`.
WorldBox boxInClip(const ClipTransform& space, const WorldBox& box, const ClipSetEntry& entry, double beyond);

// Whether a line, or with a zero direction a point, meets the clip set between the view's near and far plane.
bool meetsClipSet(const RDRenderState& view, const ClipSetEntry& entry, Vec3d point, Vec3d direction);

// Whether the ids of a zero-terminated list occur, in order, on the way from a clip set to its root.
bool clipSetMatchesIds(const ClipSetEntry* entry, const uint32_t* ids);
// Writes the ids on that way, and a zero when there is room.
void clipSetIds(const ClipSetEntry* entry, size_t capacity, uint32_t* ids);
