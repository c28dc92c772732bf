// The region of a window that elements drew in.
#pragma once

#include <optional>

#include "base/vec.h"

struct DamageRecord;
struct RDRenderState;
struct RDView;
struct RDWindowContext;

// It grows from here on, if the host wants to know it.
void startDamage(RDView& view, RDWindowContext& window, const Rect& area);
// The pixels of the window that it covers, if any.
std::optional<Rect> damagedRect(const RDView& view);
Rect pixelsOf(const DamageRecord& region, const RDRenderState& state);
