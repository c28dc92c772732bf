// What a host drew at once and what waits for a later pass or belongs to a capture.
#pragma once

#include <cstdint>

#include "displaylist/element.h"
#include "displaylist/entries.h"
#include "draw/view_record.h"

// The element that takes what is drawn at once and cannot be painted now.
ElementRecord* openImmediateElement3d(RDView& view);
ElementRecord* openImmediateElement2d(RDView& view, double z);
// Closes it and lists it.
void flushImmediateElement(RDView& view);
// Lists a finished element for the capture, or for the later passes that its parts asked for.
void recordElement(RDView& view, ElementRecord* element, uint32_t captureId, const SymbologyKey* key,
                   const double* depth);

// How far a view has come in its current list: in its window, in a part that is painted anew, or in an export, as the
// mode of the paint says. What a host draws over a stopped paint is apart from what that has left.
PaintWalk& walkOf(const RDView& view, uint32_t mode);
inline PaintWalk& walkOf(const RDView& view) { return walkOf(view, view.asked); }
// Whether the window's view still has something for the last passes.
inline bool hasLaterPasses(const RDView& view) { return !walkOf(view, 0).later.empty(); }

// The textures of what a host drew at once go, unless some of it waits for later passes: in the list that is not
// selected, too.
void freeDrawnTextures(RDView& view);

// What the lists of a view know of it ends.
void forgetLists(const RDView& view);

// Makes these the later slots of the current list, and marks those that deferred entries go to.
void requestDeferredSlots(RDView& view, LaterPasses& later);
// What the host has drawn over a stopped paint, and not shown yet, comes with the later passes of that.
void joinStoppedPaint(RDView& view);
// Drops what the paint has left for its later passes; with a cache reset also what was drawn at once for them.
void releasePaintState(RDView& view, PaintWalk& walk, bool resetCaches);
inline void releasePaintState(RDView& view, bool resetCaches) { releasePaintState(view, walkOf(view), resetCaches); }
