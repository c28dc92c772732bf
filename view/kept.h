// What a host drew at once and what waits for a later pass or belongs to a capture.
#pragma once

#include <cstdint>

#include "displaylist/element.h"
#include "draw/view_record.h"

// The element that takes what is drawn at once and cannot be painted now.
ElementRecord* openImmediateElement3d(RDView& view);
ElementRecord* openImmediateElement2d(RDView& view, double z);
// Closes it and lists it.
void flushImmediateElement(RDView& view);
// Lists a finished element for the capture, or for the later passes that its parts asked for.
void recordElement(RDView& view, ElementRecord* element, uint32_t captureId, SymbologyKey key, const double* depth);

// Marks the slots of the current list that deferred entries go to, once a paint.
void requestDeferredSlots(RDView* view);
// Drops what the last frame kept; with a cache reset also its deferred entries.
void releasePaintState(RDView& view, bool resetCaches);
