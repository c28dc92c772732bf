// Where in depth things are drawn.
#pragma once

#include <cmath>

struct RDDrawContext;

// Draws behind everything, with or without a depth test.
void resetDepthOffset(RDDrawContext& context, bool normalTest);
// Draws in the scene, on top of it (not tested), or behind it (not in the scene).
void setDepthState(RDDrawContext& context, bool inScene, bool depthTested);
// Draws in the layer of the context's `depthOffset`.
void applyDepthOffset(RDDrawContext& context);

// Before and behind what a view shows so much of the range of depths stays free.
constexpr float depthMargin(bool flatView) { return flatView ? 0x1p-22f : 0x1p-15f; }

// The depth that a pixel has of its own: what is laid before or behind all others has a whole number added to it.
inline float ownDepth(float depth) { return depth >= 0 && depth <= 1 ? depth : depth - (std::ceil(depth) - 1); }
