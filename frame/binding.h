// Binds a frame of a view to the back end that draws it.
#pragma once

#include <cstdint>

#include "frame/window_context.h"

struct RDView;

// Chooses the window's back end, makes its buffers and points the view's draw context at them. `request` are
// pictures, the window alone stands for a full frame in it; the frame is taken out of them, and `frameKind` says which
// it is, or 0. `asked` are bits of paint. Returns 0, 12 when nothing was bound, 52 before rd_init.
int32_t bindGlib(RDView& view, uint32_t asked, uint32_t& request, uint32_t& frameKind);
// Makes the buffers that the window's back end needs, for one who writes into them: 0, or 12.
int32_t selectRasterizer(RDWindowContext& window, bool wantSaved, bool wantAlpha);
// Points the view's draw context at the back end and surface of its window, or at none.
void bindTarget(RDView& view, bool on);
// The kind of device that paints a window, 11 or 9, or would paint one; else 0.
int32_t acceleratorOf(const RDWindowContext* window);
