// Tone terms of a view: measured on its float image, or estimated from its lights.
#pragma once

#include <cstdint>

#include "frame/window_context.h"

struct RDRenderState;

// Derives the tone terms once a frame, from an estimate of the scene when nothing was measured or given.
void ensureToneMap(RDRenderState& state);
// Measures the float image of a window that has a frame, where the view lies in it.
void calcLuminance(RDRenderState& state, const RDWindowContext& window);
// After a metered paint.
void updateLuminance(RDRenderState& state, RDWindowContext& window);
// Maps the frame's float image to its 32-bit picture.
void toneMapFrame(RDRenderState& state, RDFrameBuffers& frame);
