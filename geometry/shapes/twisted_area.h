// Areas whose outline lies in no plane.
#pragma once

struct OpenElementState;

// Spans a ruled surface over the outline in the element's tessellator. False when it lies in a plane, or is more than
// one loop: then nothing is added.
bool addTwistedArea(OpenElementState& builder);
