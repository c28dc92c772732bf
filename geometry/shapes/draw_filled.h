// What of a planar area is drawn in this pass, and in which order its fill and its outline follow each other.
#pragma once

#include <cstdint>

#include "base/function_ref.h"
#include "view/draw_context.h"

struct FillDecision {
  bool outline = false, fill = false;
  bool boundary = false;   // of a flat area without fill
  bool cutEdges = false;   // also the edges that a clip cuts into the area
  bool triangles = false;  // bare triangles, and nothing else
  explicit operator bool() const { return outline || fill || boundary || cutEdges || triangles; }
};

// `fill` is the fill word of the geometry, `flat` tells whether it has 2-D points.
FillDecision decideFill(RDDrawContext& context, int16_t fill, bool flat);

// Draws both in the order that edge passes ask for. `outline` is called with the outline's pass and may be called
// twice; `fill` once.
void drawFilledArea(RDDrawContext& context, const FillDecision& decision, FunctionRef<void()> outline,
                    FunctionRef<void()> fill);
