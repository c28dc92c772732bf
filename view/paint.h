// Paints of a view: one frame, its deferred passes, and what the paint entries share.
#pragma once

#include <cstdint>

#include "rendara/view.h"
#include "view/view.h"
#include "view/walk.h"

struct RDWindowContext;

// A number of the host as a pixel: cut toward zero and held in range; NaN is 0.
int32_t toPixel(double value);

// Whether a slot of a list holds entries.
bool slotHasContent(const DisplayList& list, uint32_t slot);
// Limits drawing to the pixels of the display context's clip, for clips with very many planes.
bool setRasterClip(RDRenderState& state, bool on);
