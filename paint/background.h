// What a frame has around its elements: at the back end, behind them, and over them.
#pragma once

#include <cstdint>

struct Paint;
struct Rect;
struct RDView;

// Begins a frame of a view or viewlet: viewport, clears, projection, effects, backdrop and grid.
void paintBackground(const Paint& paint, const Rect& area);
// Ends it.
void finishFramePasses(const Paint& paint);
// Draws lie over a lighter background where nothing else was drawn, until it gets its own colour back. Those of
// the host stay as they are.
void paintFullViewPass(RDView& view, const Rect& hosts, bool faded);
// From here on things are drawn over the scene.
void setOverlay(RDView& view);
// Takes it back at the end of a frame, if it was begun.
void endOverlay(RDView& view);
