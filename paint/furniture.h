// What surrounds the elements of a frame: backdrop, window grid, and the quad over the whole view.
#pragma once

#include <cstdint>

class DisplayContext;
struct RDDrawContext;
struct RDView;

void drawBackdrop(RDView& view);
void drawGrid(RDView& view, const float* colour);
// A quad over the whole view at its far end.
void drawFarQuad(RDDrawContext& context, DisplayContext* clip);

// A 512 x 512 image of balls; returns its texture id.
uint32_t makeTestBackdrop();
void installTestBackdrop(RDView& view);
