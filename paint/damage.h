// The region of a window that elements drew in.
#pragma once

#include <optional>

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
// The pixels of the window that it covers, if any.
std::optional<Rect> damagedRect(const RDView& view);
Rect pixelsOf(const DamageRecord& region, const RDRenderState& state);
