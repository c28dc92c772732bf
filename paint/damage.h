// The region of a window where its picture has changed.
#pragma once

#include "base/vec.h"

struct BoundingRangeRecord;
struct DamageRecord;
struct RDDrawContext;
struct RDRenderState;
struct RDView;
struct RDWindowContext;

// It grows from here on, if the host wants to know it.
void startDamage(RDView& view, RDWindowContext& window, const Rect& area);
// Grows it by a range widened by some pixels.
void accumulateRegion(RDDrawContext& context, BoundingRangeRecord* range, float width);
// The pixels of the window that it covers.
Rect pixelsOf(const DamageRecord& region, const RDRenderState& state);
