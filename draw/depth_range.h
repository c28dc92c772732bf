// Where in depth things are drawn.
#pragma once

struct RDDrawContext;

// Draws on the far plane, with or without a depth test.
void resetDepthOffset(RDDrawContext& context, bool normalTest);
// Draws in the scene, on top of it (not tested), or behind it (not in the scene).
void setDepthState(RDDrawContext& context, bool inScene, bool depthTested);
// Pins drawing to the depth of the context's `depthOffset`.
void applyDepthOffset(RDDrawContext& context);
