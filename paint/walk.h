// The walk over a view's display entries and what its users share: paints, deferred passes, locate, single records.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "view/kept.h"
#include "view/view.h"

struct BoundingRangeRecord;
struct RDGeom;
struct DisplayEntry;
struct DisplayList;
struct EntryGroup;

// Asks the host whether a paint goes on. The callback answers 0 to continue.
struct Progress {
  int32_t (*callback)() = nullptr;
  int64_t deadline = 0;  // of counter(): the callback is not called before
};

// The paint of one view or viewlet, as those hand it on that paint its elements.
struct Paint {
  RDView& view;
  RDWindowContext* window;  // whose stop requests it heeds, if any
  uint32_t asked;           // bits of paint
  Progress* progress = nullptr;

  PaintWalk& walk() const { return walkOf(view, asked); }
};
// The one that is open in a view, for calls of the host that go on with it.
inline Paint openPaintOf(RDView& view) { return {view, windowOf(&view), view.asked}; }

enum class Walk {
  Next,
  Reread,  // the list may have changed: the place was set before
  Stop,
};
// Visits the entries after a place (null: from the head) that are not hidden, and reclaims dead ones on the way.
// `wanted` says which of a group need a visit: a bit for each of the first 64, or 0 for none at all. The list keeps the
// place valid.
void forEachEntry(DisplayList& list, DisplayEntry*& place, FunctionRef<uint64_t(EntryGroup&)> wanted,
                  FunctionRef<Walk(DisplayEntry&)> visit);

// Draws the entries of the current list: 0, or 100 when the host or a stop request ended it; the view's walk then says
// where the next paint goes on.
int32_t traverseElements(const Paint& paint);
// Draws what was deferred to the pass that the draw context is set to.
int32_t traversePass(const Paint& paint);

// A partial frame looks for elements between sides of its own, but cuts what it draws at the view's while this lives:
// lines and their dashes come out as in the whole.
class WholeSides {
 public:
  explicit WholeSides(RDView& view);
  ~WholeSides() { swap(); }
  WholeSides(const WholeSides&) = delete;
  WholeSides& operator=(const WholeSides&) = delete;

 private:
  void swap();
  RDRenderState* state_;  // null when nothing is to be done
};

// What of an element is drawn.
struct Part {
  enum Kind {
    All,
    Texts,
    // How vector output hands it to the host. What is no path comes as a picture: images, icons, and what has a
    // texture. The host makes a picture transparent as a whole: where icons differ in that, they come apart.
    Paths,
    Pictures,
    Icons,
    Places,  // of images that the host has
    // What belongs to both.
    Outlines,  // of pictures, with the edges: paths
    Borders,   // of paths, which lie on them: pictures
  };
  Kind kind;
  RDGeom *first, *end;  // of the element's geometry; null: from its first one, to its last one

  constexpr Part(Kind k, RDGeom* from = nullptr, RDGeom* to = nullptr) : kind(k), first(from), end(to) {}
  constexpr operator Kind() const { return kind; }
  RDGeom* firstOf(const ElementRecord& record) const { return first ? first : record.geometry; }
};
bool isText(RDGeom& geometry);
bool isImage(RDGeom& geometry);  // or an icon
bool isPicture(const RDDrawContext& context, RDGeom& geometry);
bool showsFill(const RDDrawContext& context, RDGeom& geometry);
bool isTexturedFill(const RDDrawContext& context, RDGeom& geometry);
bool isTexturedBorder(const RDDrawContext& context, RDGeom& geometry);
Part::Kind wayToHost(const RDDrawContext& context, RDGeom& geometry);
bool isOfPart(const Part& part, const RDDrawContext& context, RDGeom& geometry);
inline bool belongsTo(const Part& part, const RDDrawContext& context, RDGeom& geometry) {
  return part == Part::All || isOfPart(part, context, geometry);
}

// Draws the geometry of a record that is set up.
void drawGeometry(RDView& view, const ElementRecord& record, const Part& part = Part::All);

// Images of many levels, in entries whose record is flagged HasImage. First the host is asked for the tiles that are
// missing; false when it took the entry away meanwhile, or the whole list. The place of the walk moves with it.
bool askForTiles(RDView& view, DisplayEntry& entry, DisplayEntry*& place);
void drawImageTiles(RDView& view, DisplayEntry& entry, MultiResImage& image);
// Draws the geometry of such an entry, which is set up.
void drawWithImages(RDView& view, DisplayEntry& entry, const Part& part = Part::All);

// Sets everything up for one record outside a walk, at a depth of its own when one is given and it is flat; false when
// it is not to be drawn.
bool prepareRecord(RDView* view, ElementRecord* record, const double* depth = nullptr);
// Draws the records of an element from a blank one on: the blank areas cover only what the rest leaves free.
void drawElementNow(RDView* view, ElementRecord* from, const double* depth);

// Switches filled clips so that the one of a clip set is on.
void followClipSet(RDView& view, const ClipSetEntry& clipSet);
bool isHighlighted(const DisplayEntry& entry);
// The state bits that a highlighted element asks for, unless a constant colour is in force.
uint32_t overrideRequest(const RDDrawContext& context, bool highlighted);
// Placement, range and clip of an element at a depth: false when it cannot be seen. An entry keeps its classification
// against the clip.
bool enterElement(RDView& view, ElementRecord& record, double z, ClipSetEntry& clipSet, DisplayEntry* entry,
                  BoundingRangeRecord* around);
bool enterElement(RDView& view, DisplayEntry& entry);
