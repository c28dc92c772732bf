// Paints of a view: the progress question, one frame, its deferred passes, and what the paint entries share.
#pragma once

#include <cstdint>

#include "rendara/view.h"
#include "view/view.h"

struct DisplayEntry;

// Asks the host now and then whether a paint goes on.
struct Progress {
  RDProgressCallback callback = nullptr;
  int64_t deadline = 0;  // of counter()

  // A deadline that lies some milliseconds ahead.
  Progress(RDProgressCallback ask, int64_t milliseconds);
  // After each element: asks the host once the deadline has come. An answer of 0 moves it half a second ahead.
  bool stops();
};

// Marks the slots for later passes in the current list, once a paint.
void requestDeferredSlots(RDView& view);
// Puts an entry into the slot of each later pass that its parts asked for (pass.requests), and forgets the requests.
void deferEntry(RDView& view, const DisplayEntry& entry);
// Whether a slot of the current list holds entries.
bool slotHasContent(const DisplayList& list, int slot);
// Limits drawing to the pixels of the display context's clip, for clips with very many planes.
bool setRasterClip(RDRenderState& state, bool on);
