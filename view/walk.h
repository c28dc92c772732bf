// The walk over a view's display entries and what its users share: paints, deferred passes, locate, single records.
#pragma once

#include <cstdint>

#include "base/function_ref.h"
#include "view/view.h"

struct DisplayEntry;
struct DisplayList;

// Tells the host how a paint goes on. The callback answers 0 to continue.
struct Progress {
  int32_t (*callback)() = nullptr;
  int64_t deadline = 0;  // in ticks of counter(): the callback is not called before
};

// Visits the entries after `previous` (null: from the head), dead ones without a record are reclaimed on the way. The
// visitor gets the entry and the one before it, and returns false to stop. The list may change during a visit when the
// visitor leaves its place in the list's paint cursor.
void forEachEntry(DisplayList& list, DisplayEntry* previous, FunctionRef<bool(DisplayEntry& entry)> visit);

// Draws the entries of the current list: 0, or 100 when the host or a stop request ended it; the bookmark then says
// where the next paint goes on.
int32_t traverseElements(RDView* view, RDWindowContext* window, Progress* progress);
// Draws what was deferred to the pass that the draw context is set to. Without a window no stop request is heeded.
int32_t traversePass(RDView* view, RDWindowContext* window, Progress* progress);

// Sets everything up for one record outside a walk; 0 when it is not to be drawn.
uint32_t prepareRecord(RDView* view, ElementRecord* record);
// Draws a transparent element at once, through a stencil mask of its own shape.
void drawElementNow(RDView* view, ElementRecord* element, const double* depth);

// Marks the slots of the current list that deferred entries go to, once a paint.
void requestDeferredSlots(RDView* view);
// The symbology that an element is drawn with: merged with the highlight when asked, colour indices resolved, never null.
const MatSymb* resolveSymbology(const RDDrawContext& context, const MatSymb* symbology, bool highlight);
