// Whether a clip cuts the element that is drawn: where it does not, the element stays whole, also what of it lies in
// the plane.
#pragma once

struct ClipPlane;
struct Placement;
struct RDDrawContext;

// Of the whole element, also while one of its characters is drawn.
const Placement& elementPlacement(const RDDrawContext& context);

// Beyond a plane in view coordinates, by more than the tolerance.
bool reachesBeyond(const RDDrawContext& context, const ClipPlane& plane, double tolerance);
