// One frame of a view: its back end, its begin and end, and what of the window it may paint.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "paint/walk.h"

// Binds the view to its window's back end and opens the window's frame. 0 or a status; then no frame is open.
int32_t bindFrame(const Paint& paint, uint32_t flags);
// Binds a plot for a tile: 0, 115 outside the view box, or the status of the binding.
int32_t beginPlotPaint(const Paint& paint, uint32_t flags, const double* origin, const double* size);
// The first frame that a paint has of a view, in what the window's frame may paint.
void beginFrame(const Paint& paint);
// What a viewlet shows has the exposure of its parent.
void inheritTone(const RDView& view, RDView& viewlet);
// Returns 0, or 12 when the window's buffers were lost.
int32_t endFrame(const Paint& paint);
// Ends the open one of a paint that an exception has left, without what it has still to draw.
void breakOffFrame(RDView& view);

// Attaches the effects object in an FxMode.
void bindEffects(RDDrawContext& context, int32_t mode);
void releaseEffects(RDDrawContext& context);

// What the window's frame may paint. On a plot the buffers show a tile.
void setPaintRect(RDWindowContext& window, const Rect& area, const Rect& tile = {});
// What of the window's clip rectangle belongs to a view or viewlet: the limit for what fills or clears the whole of it.
Rect ownArea(const RDView& view, const RDWindowContext& window);
