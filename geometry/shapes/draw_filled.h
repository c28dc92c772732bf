// What of a planar area is drawn in this pass, and in which order its fill and its outline follow each other.
#pragma once

#include <cstdint>

#include "base/function_ref.h"
#include "base/vec.h"

struct RDDrawContext;

struct FillDecision {
  bool outline = false, fill = false;
  bool boundary = false;  // of a flat area, as a thin line without fill
  bool cutEdges = false;  // also the edges that a clip cuts into the area
  explicit operator bool() const { return outline || fill || boundary; }
};

// `fill` is the fill word of the geometry, `flat` tells whether it has 2-D points.
FillDecision decideFill(RDDrawContext& context, int16_t fill, bool flat);

// The outline lies over the fill. `area` draws the faces, and the edges that a clip cuts into it. The normal is that of
// the area.
void drawFilledArea(RDDrawContext& context, const FillDecision& decision, const Vec3f& normal,
                    FunctionRef<void()> outline, FunctionRef<void(bool edges, bool faces)> area);
